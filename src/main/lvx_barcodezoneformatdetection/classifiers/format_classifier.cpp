/*
 * Narrows the format groups of a zone by running one classifier for each judged group that is
 * still possible. Classify first drops all groups when the quadrilateral can't be an outline, then
 * lets each classifier measure and write its verdict into the shared code area, so the order of
 * groups matters. Two helpers stand apart: one counts scan lines with few runs, the other walks
 * over pixels to tell thin strokes from wider shapes.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"

#include <algorithm>
#include <queue>

#include "main/lvx_barcodezoneformatdetection/classifiers/aztec_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/qr_classifier.h"
#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_classifier.h"

namespace orvane::lvx {
namespace {

bool CanBeCodeOutline(const OV_Quad& quad) {
    constexpr double kLargestRatioOfOppositeEdges = 2;
    const OVQuadEdges& edges = quad.GetEdges();
    if (!quad.IsConvex()) return false;
    // All four edges are compared with their opposites, so the limit holds both ways: 40 against
    // 80 passes, 40 against 81 doesn't.
    for (int i = 0; i < 4; ++i) {
        const OV_LineSegmentEnhanced &edge = edges[i], &next = edges[(i + 1) & 3], &opposite = edges[(i + 2) & 3];
        if (edge.GetRealLength() > kLargestRatioOfOppositeEdges * opposite.GetRealLength()) return false;
        // Zero means that two neighbouring edges lie on one line, so the outline has no real
        // corner between them.
        if (OV_LineSegmentEnhanced::CalcVectorCrossProductOfTwoLines(edge, next) == 0) return false;
    }
    return true;
}

}  // namespace

SingleFormatClassifier::SingleFormatClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea)
    : image(image), workArea(codeArea) {}

BarcodeFormatClassifier::BarcodeFormatClassifier(const OVMatrix* image, LVX_CodeArea* codeArea, uint64_t barcodeFormats,
                                                 const LVX_BarcodeReaderTaskSetting* taskSetting)
    : mImage(image), mCodeArea(codeArea), mBarcodeFormats(barcodeFormats), mTaskSetting(taskSetting) {}

void BarcodeFormatClassifier::Classify(OVRef<OVObjectBase>, BarcodeFormatContainer allowed) {
    if (!CanBeCodeOutline(*mCodeArea)) {
        mCodeArea->formats.ClearFormats();
        return;
    }
    // A classifier may exclude the groups behind it.
    for (uint32_t group : {BFG_LINEAR, BFG_PDF417, BFG_DATAMATRIX, BFG_AZTEC, BFG_QR, BFG_DATABAR}) {
        // Read anew for each group, because a classifier before it may have removed the group.
        if (!(allowed.GetCommonFormats(mCodeArea->formats) & group)) continue;
        // Made only now, since the base class copies the area: the copy has to hold what earlier
        // classifiers wrote.
        const OVRef<SingleFormatClassifier> classifier = CreateSingleFormatClassifier(group);
        classifier->ComputeFeatures();
        classifier->UpdateCodeArea(*mCodeArea);
    }
}

OVRef<SingleFormatClassifier> BarcodeFormatClassifier::CreateSingleFormatClassifier(uint32_t group) const {
    switch (group) {
        case BFG_LINEAR:
            return MakeOVRefOfObject<OneDBarcodeClassifier>(mImage, *mCodeArea, mBarcodeFormats);
        case BFG_PDF417:
            return MakeOVRefOfObject<PDF417Classifier>(mImage, *mCodeArea);
        case BFG_DATAMATRIX:
            return MakeOVRefOfObject<DataMatrixClassifier>(mImage, mCodeArea, mTaskSetting);
        case BFG_AZTEC:
            return MakeOVRefOfObject<AztecCodeClassifier>(mImage, *mCodeArea);
        case BFG_QR:
            return MakeOVRefOfObject<QRCodeClassifier>(mImage, *mCodeArea, mTaskSetting);
        // From Classify, only BFG_DATABAR gets here.
        default:
            return MakeOVRefOfObject<DataBarClassifier>(mImage, *mCodeArea, mBarcodeFormats);
    }
}

// The area serves only as the object to be held; what gets judged is the area that the classifier
// was built with.
void ClassifyCodeAreaFormats(BarcodeFormatClassifier& classifier, const OVRef<LVX_CodeArea>& area, uint32_t groupMask) {
    classifier.Classify(area, BarcodeFormatContainer(static_cast<int>(groupMask)));
}

// Whoever changes the lines must make the cached count negative again, or the old one is returned.
// An empty list counts as 0, which is cached too.
int CountSparseScanLines(const std::vector<OV_BinaryImageProbeLine>& lines, int& cachedCount) {
    constexpr size_t kFewestRuns = 5;
    if (cachedCount < 0) {
        cachedCount =
            static_cast<int>(std::count_if(lines.begin(), lines.end(), [](const OV_BinaryImageProbeLine& line) {
                return line.GetSegmentInfoVector().size() < kFewestRuns;
            }));
    }
    return cachedCount;
}

// Walks from the seed to its neighbours of the same colour. A thin stroke leads three pixels away, or ends, without
// ever widening.
bool IsThinStrokePixel(const OVMatrix& image, const OVPoint_<int>& seed) {
    constexpr int kReach = 3, kWindow = 2 * kReach + 1;
    constexpr int kMostBesideSeed = 5, kMostBesideOthers = 2, kMostExpanding = 3;
    constexpr OVPoint_<int> kNeighbours[] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};
    struct Step {
        OVPoint_<int> offset;  // from the seed
        int depth;
    };
    const int colour = image.ptr(seed.y)[seed.x];
    bool isVisited[kWindow][kWindow] = {};
    isVisited[kReach][kReach] = true;
    int expanding[kReach] = {};
    std::queue<Step> steps;
    // Breadth first: a step three pixels away comes up only when all nearer ones have been
    // expanded without breaking a limit, so it settles the answer. As it isn't expanded itself,
    // offsets stay within the window.
    for (steps.push({{0, 0}, 0}); !steps.empty(); steps.pop()) {
        const Step step = steps.front();
        if (step.depth >= kReach) return true;
        int found = 0;
        for (const OVPoint_<int>& neighbour : kNeighbours) {
            const OVPoint_<int> offset(step.offset.x + neighbour.x, step.offset.y + neighbour.y);
            const OVPoint_<int> point(seed.x + offset.x, seed.y + offset.y);
            bool& wasHere = isVisited[offset.y + kReach][offset.x + kReach];
            if (wasHere || !image.isValidPoint(point) || image.ptr(point.y)[point.x] != colour) continue;
            wasHere = true;
            steps.push({offset, step.depth + 1});
            // Only pixels not seen before count. In a solid area the seed already finds a sixth
            // neighbour and fails; on a line it finds two, and each of those finds one more.
            if (++found > (step.depth == 0 ? kMostBesideSeed : kMostBesideOthers)) return false;
        }
        if (found > 0 && ++expanding[step.depth] > kMostExpanding) return false;
    }
    return true;
}

}  // namespace orvane::lvx
