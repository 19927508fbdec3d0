/*
 * Supplies the steps of the splitter that depend on QR codes. `InitGrid` binarises the image, lets
 * the sampler propose grids, puts the preferred one first and copies its size, transform and
 * alignment points into the base class. `TryDecodeSamplerGrid` then tries up to two of these grids
 * as they are. If the borders have to be followed, `AnchorLines` ties the scans to the three
 * finder patterns, and `ReadModules` decodes the matrix that came of it. Both ways of reading end
 * in `Decode`.
 */
#include "deformation/splitter/qr_module_splitter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/qr_grid_sampling.h"
#include "main/lvx_img_readbarcode/qr/qr_result.h"
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderModules = 7;

// How far the sizes between the alignment patterns are from the size of the whole grid.
float ModuleSizeSpread(const LVXSamplerResult& candidate) {
    // Each size counts with both its directions: (9, 11) and (10, 12) average 42 / 4 = 10.5, which
    // is 0.5 from a grid size of 10. Without local sizes the spread is 0, so such a candidate is
    // never displaced by another size.
    const std::vector<OVPoint_<float>>& sizes = candidate.localModuleSizes_;
    if (sizes.empty()) return 0;
    float sum = 0;
    for (const OVPoint_<float>& size : sizes) sum += size.x + size.y;
    return std::abs(sum / float(2 * sizes.size()) - candidate.GetModuleSize());
}

// Variants with the located corner in the place of an alignment pattern say nothing new of the grid.
bool HasLocatedCorner(const LVXSamplerResult& candidate) { return (candidate.candidateKey_ & 15) == 2; }

}  // namespace

// Each early return leaves the sizes at -1, which tells the base class that the code can't be
// split.
void QRModuleSplitter::InitGrid(const LVX_CodeArea& codeArea) {
    constexpr int kSmallestSide = 40, kFewestModules = 21;
    if (std::min(mCodeImage->GetCols(), mCodeImage->GetRows()) < kSmallestSide ||
        !BinariseCodeImage(codeArea.moduleSize)) {
        return;
    }
    LVXQRModuleSampler sampler(mBinaryImage, mCodeImage, &mContext, false);
    RunQRModuleSampling(sampler, mCandidates, codeArea, true, PM_WHOLE_BARCODE | PM_ALIGNMENT_PARTITION);
    // This must come before the choice, which dereferences the candidates unchecked.
    std::erase_if(mCandidates, [](const auto& candidate) { return !candidate || HasLocatedCorner(*candidate); });
    if (mCandidates.empty()) return;
    ChooseFirstCandidate();

    const LVXSamplerResult& first = *mCandidates.front();
    if (first.GetModuleColumns() < kFewestModules) return;
    // Written this way round, the test also catches a NaN.
    if (!(mModuleSize > 0)) mModuleSize = first.GetModuleSize();
    mColumns = mRows = first.GetModuleColumns();
    mGridTransform = first.GetTransform();
    mReferenceCount = int(matrixcore::qrcode::AlignmentPatternPositions(first.alignPatternTableID_).size());
    mReferencePoints = first.alignmentGridPoints_;
    mLocalModuleSizes = first.localModuleSizes_;
    // Only the two candidates that `TryDecodeSamplerGrid` looks at are sampled, hence after the
    // order is settled.
    for (size_t i = 0; i < std::min<size_t>(mCandidates.size(), 2) && !IsTimeUp(); ++i) {
        OVRef<OVMatrix> greyValues;
        SampleQRCandidate(sampler, mCandidates[i], greyValues, true);
    }
}

// The second way to place the grid comes first; of two sizes the one whose modules are more even.
void QRModuleSplitter::ChooseFirstCandidate() {
    if (mCandidates.size() < 2) return;
    const auto other = std::find_if(mCandidates.begin(), mCandidates.end(), [this](const auto& candidate) {
        return candidate->GetModuleColumns() != mCandidates.front()->GetModuleColumns();
    });
    // All candidates agree on the size, so only the order of the first two changes.
    if (other == mCandidates.end()) {
        std::swap(mCandidates[0], mCandidates[1]);
    } else if (ModuleSizeSpread(*mCandidates.front()) > ModuleSizeSpread(**other)) {
        std::swap(mCandidates.front(), *other);
    }
}

bool QRModuleSplitter::TryDecodeSamplerGrid(const LVX_CodeArea& codeArea, int scale) {
    // The result refers to the image before the enlargement: 12 pixels at a scale of 2 become 6.
    const int moduleSize = MathUtils::round(mModuleSize / float(scale));
    for (size_t i = 0; i < std::min<size_t>(mCandidates.size(), 2) && !IsTimeUp(); ++i) {
        const LVXSamplerResult& candidate = *mCandidates[i];
        // The corners have to be in place before `Decode`, as the result is made with those set at
        // that moment.
        if (!candidate.GetBitMatrix() || !TakeSamplerCorners(candidate, scale)) continue;
        mResult =
            Decode(codeArea, candidate.GetBitMatrix(), candidate.GetConfidence(), moduleSize, codeArea.GetAngle());
        if (mResult) return true;
    }
    return false;
}

void QRModuleSplitter::AnchorLines(int axis) {
    // First row or column of the patterns at the far side. In a code of 25 modules it is 18, so
    // the line with tag 3 of the bottom left pattern belongs to row scan 21.
    const int far = mRows - kFinderModules;
    for (int pattern = 0; pattern < 3; ++pattern) {
        // Patterns: top left, top right, bottom left.
        const int offset = pattern == (axis == 0 ? 2 : 1) ? far : 0;
        for (const auto& rings : mCandidates.front()->finderRingPoints_[2 * pattern + axis]) {
            if (IsTimeUp()) return;
            // Tags count from the pattern's first line. Negative ones and those beyond the scans
            // have no scan to tie.
            if (!rings || rings->tag < 0 || rings->tag + offset >= std::ssize(mScans[axis])) continue;
            AnchorScan(axis, *rings, mScans[axis][rings->tag + offset]);
        }
    }
}

// Borders on the rings of a finder pattern are sure, and so is what must lie between them.
void QRModuleSplitter::AnchorScan(int axis, const matrixcore::FinderPatternRingPoints& rings, Scan& scan) const {
    constexpr int kBorders[6] = {0, 1, 2, 5, 6, 7};  // modules from the pattern's first one
    // At least 3 pixels, and the comparison below is strict: modules of 10 allow a distance of 2,
    // modules of 20 one of 3.
    const int tolerance = MathUtils::truncate(std::max(mModuleSize / 5, 3.0f));
    int found[6] = {-1, -1, -1, -1, -1, -1};
    // Rings go from the outside in, and the first one without a point ends the search. Ring 0
    // fills slots 0 and 5, ring 1 slots 1 and 4, ring 2 slots 2 and 3.
    for (int ring = 0; ring < 3 && rings.points[2 * ring].x >= 0; ++ring) {
        for (int end : {0, 1}) {
            const int place = rings.points[2 * ring + end][axis], line = FindNearestLine(scan, place);
            if (line < 0 || std::abs(scan[line].position - place) >= tolerance) continue;
            scan[line].origin = LO_VERIFIED;
            found[end == 0 ? ring : 5 - ring] = line;
        }
    }
    int previous = -1;
    for (int slot = 0; slot < 6; ++slot) {
        if (found[slot] < 0) continue;
        if (previous >= 0) {
            const int first = found[previous], last = found[slot], modules = kBorders[slot] - kBorders[previous];
            // A copy, since adding entries below may move the scan's storage.
            const ModuleLineEntry from = scan[first];
            const float step = float(scan[last].position - from.position) / float(modules);
            // Outer borders at 100 and 170 are 7 modules apart. If there are not exactly six
            // entries between them, those go and 110, 120 up to 160 take their place. Two rings
            // that met the same entry, or entries in the wrong order, give no stretch to fill.
            if (last > first && last - first != modules) {
                for (int i = first + 1; i < last; ++i) scan[i].position = kRemoved;
                for (int i = 1; i < modules; ++i) {
                    scan.push_back(
                        {MathUtils::round(float(from.position) + float(i) * step), from.cross, LO_IN_FINDER});
                }
            }
        }
        previous = slot;
    }
    // Only here, because sorting or erasing earlier would invalidate the indices in `found`.
    SortAndClean(scan);
}

OVRef<matrixcore::Result> QRModuleSplitter::ReadModules(const LVX_CodeArea& codeArea) {
    // The matrix stems from the upright image, so its pitch is the module size and the angle is 0.
    return Decode(codeArea, mModuleMatrix, ScoreModuleMatrix(mModuleSamples, mModuleMatrix), mPitch, 0);
}

OVRef<matrixcore::Result> QRModuleSplitter::Decode(const LVX_CodeArea& codeArea,
                                                   const OVRef<matrixcore::BitMatrix>& modules, int samplingScore,
                                                   int moduleSize, int angle) const {
    // The decoder works on a copy, so that the result and its width come from the matrix as it was
    // sampled.
    matrixcore::qrcode::Decoder decoder(GetMirrorMode(), codeArea.qrModel1Enabled);
    // The decoder turns the matrix of a mirrored symbol over.
    const OVRef<matrixcore::DecoderResult> decoded =
        decoder.decode(MakeOVRefOfObject<matrixcore::BitMatrix>(*modules), false);
    if (!decoded) return {};
    const OVRef<matrixcore::Result> result = MakeResult(*decoded, BF_QR_CODE, modules, moduleSize, angle);
    matrixcore::qrcode::CompleteQRResult(*result, *decoded, int(modules->width), decoder.model1, samplingScore);
    return result;
}

}  // namespace orvane::lvx
