/*
 * Sorts an image's traced contours into bars, columns, other blobs and solid blobs, and fills the
 * image's block lists from them. ClassifyContours clears the old results, lets one ContourSorter
 * judge the contours on one or more threads, joins the slices, and then runs the searches that
 * take the whole scene: light bars, joined stacks, bars with company and finders. The threads
 * share the sorter, which Sort leaves unchanged, and each slice has its own SortedContours. Slices
 * must be joined in contour order, because FindSolidBlob does a binary search on the result.
 */
#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "platform/base/threadpoolmanager.h"
#include "platform/imaging/bar_blocks.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/datamatrix_corner.h"
#include "platform/imaging/finder_blocks.h"

namespace orvane {
namespace {

// Bits of the formats that a list of blocks serves.
constexpr uint64_t kQrFormats = 0x44000000, kDataMatrix = 0x8000000, kAztec = 0x10000000, kMaxiCode = 0x20000000;
// Both masks hold the bit 0x80000000, so a request with that bit alone turns on the jagged bars as
// well as the DataBar list.
constexpr uint64_t kDataBarAndComposite = 0x8003F800, kMicroPdf417AndComposite = 0x80080000;

// What the contours of a slice of the image's list are.
struct SortedContours {
    std::vector<Bar> bars;
    std::vector<CodeConnBlock> columns;  // marked blocks and jagged bars
    // Contours of length 10 or more that are no bars; FindBarsOfJoinedStacks searches them after
    // the sorting.
    std::vector<ContourMeasure> otherBlobs;
    std::vector<SolidBlob> solidBlobs;

    // The other slice must hold the later contours, or solidBlobs loses its ascending order. Blobs
    // are moved, since each carries its own corners and sides.
    void Append(SortedContours&& other) {
        bars.insert(bars.end(), other.bars.begin(), other.bars.end());
        columns.insert(columns.end(), other.columns.begin(), other.columns.end());
        otherBlobs.insert(otherBlobs.end(), other.otherBlobs.begin(), other.otherBlobs.end());
        std::move(other.solidBlobs.begin(), other.solidBlobs.end(), std::back_inserter(solidBlobs));
    }
};

class ContourSorter {
public:
    ContourSorter(const ContourScene& scene, const OVContourImg& image, float minDataMatrixRatio)
        : mScene(scene),
          mFormats(image.formatMask),
          mMinDataMatrixRatio(minDataMatrixRatio),
          mMayLackSides(image.mayLackSides),
          mMayBeBent(image.mayBeBent) {}

    // A mask of 0 asks for every format.
    bool Wants(uint64_t formats) const { return mFormats == 0 || (mFormats & formats) != 0; }

    void Sort(int32_t contour, SortedContours& out) const {
        constexpr std::size_t kLeastPoints = 6;
        constexpr int kLeastSide = 4;
        constexpr double kLeastLengthOfOthers = 10;
        const TracedBorder& border = mScene.borders[contour];
        // Both borders belong to the contour: left 10 and right 12 give a side of 3, which is too
        // small.
        const int side = std::max(border.right - border.left, border.bottom - border.top) + 1;
        if (border.IsHole() || mScene.points[contour].size() < kLeastPoints || side < kLeastSide) return;

        const std::vector<int32_t> hull = FindHull(mScene.points[contour]);
        const ContourMeasure measure = MeasureContour(mScene, contour, hull);
        // A bar goes no further, so it is never also another blob or a column.
        if (const std::optional<Bar> bar = FindBar(mScene, measure)) {
            out.bars.push_back(*bar);
            // What is left of a finder may be a side that no dark module joins.
            if (mMayLackSides) AppendSolidBlob(measure, FindSides(contour, hull), out);
            return;
        }
        // This test follows the one for bars, so a bar shorter than 10 still reaches out.bars.
        if (measure.length < kLeastLengthOfOthers) return;
        out.otherBlobs.push_back(measure);
        const std::vector<StraightSide> sides = FindSides(contour, hull);
        AppendSolidBlob(measure, sides, out);
        if (const std::optional<CodeConnBlock> column = FindMarkedBlock(mScene, measure, sides)) {
            out.columns.push_back(*column);
        } else if (Wants(kMicroPdf417AndComposite)) {
            // Tried only without a marked block, so a contour adds at most one column.
            if (const std::optional<CodeConnBlock> bar = FindJaggedBar(mScene, measure)) out.columns.push_back(*bar);
        }
    }

private:
    std::vector<StraightSide> FindSides(int32_t contour, const std::vector<int32_t>& hull) const {
        return FindStraightSides(mScene.points[contour], hull, LeastShareOfSide(mMinDataMatrixRatio));
    }

    void AppendSolidBlob(const ContourMeasure& measure, const std::vector<StraightSide>& sides,
                         SortedContours& out) const {
        if (!Wants(kDataMatrix)) return;
        std::vector<SolidCorner> corners = FindSolidCorners(sides, measure.length, mMinDataMatrixRatio);
        std::vector<StraightSide> loneSides;
        if (mMayLackSides) loneSides = FindSolidSides(sides);
        // In an image that may be bent, a blob stays even without a corner or lone side.
        if (corners.empty() && loneSides.empty() && !mMayBeBent) return;
        out.solidBlobs.push_back(
            {measure.contour, measure.length, measure.width, std::move(corners), std::move(loneSides)});
    }

    // Held by reference: the scene must outlive the sorter.
    const ContourScene& mScene;
    uint64_t mFormats;
    float mMinDataMatrixRatio;
    bool mMayLackSides, mMayBeBent;
};

SortedContours SortSlice(const OVContourImg& image, const ContourSorter& sorter, int begin, int end) {
    constexpr int kContoursBetweenChecks = 1024;
    SortedContours sorted;
    for (int contour = begin; contour < end; ++contour) {
        // The test goes by the contour's own index, so a slice from 500 to 1000 runs through
        // without a check. A stop returns what the slice has so far.
        if (contour % kContoursBetweenChecks == 0 && image.IsNeedExiting()) break;
        sorter.Sort(contour, sorted);
    }
    return sorted;
}

SortedContours SortInParallel(const OVContourImg& image, const ContourSorter& sorter, int threads) {
    constexpr int kLeastContoursPerThread = 500;
    const int contours = static_cast<int>(image.GetContourSet().size());
    // With 8 threads and 1700 contours this gives 3 slices; below 1000 contours there is just one.
    threads = std::min(threads, contours / kLeastContoursPerThread);
    if (threads < 2) return SortSlice(image, sorter, 0, contours);

    std::vector<SortedContours> slices(threads);
    std::vector<std::unique_ptr<Task>> tasks;
    for (int i = 0; i < threads; ++i) {
        int begin, end;
        ThreadPoolManager::GetTaskBeginEndId(i, threads, contours, begin, end);
        // Each task writes to its own element of slices, which already has its full size, so no
        // lock is needed. The index i is copied, because the loop goes on changing it.
        tasks.push_back(std::make_unique<FuncTask>(
            begin, end, [&, i](int, int first, int last) { slices[i] = SortSlice(image, sorter, first, last); }));
    }
    ThreadPoolManager::Instance().ExecuteOpencvParalTasks(tasks);
    SortedContours joined;
    for (SortedContours& slice : slices) joined.Append(std::move(slice));
    return joined;
}

void SortByContour(std::vector<CodeConnBlock>& blocks) {
    // Stable, so blocks of the same contour keep the order in which they were added.
    std::stable_sort(blocks.begin(), blocks.end(),
                     [](const CodeConnBlock& a, const CodeConnBlock& b) { return a.contourIndex < b.contourIndex; });
}

// Noise of a bad threshold: tens of thousands of short strokes that no code is made of.
void DropNoise(std::vector<Bar>& bars) {
    constexpr std::ptrdiff_t kMostShortBars = 20000;
    const auto isShort = [](const Bar& bar) { return bar.measure.length < 10; };
    // 20000 short bars still pass; with 20001 all of them go, and bars of length 10 or more stay.
    if (std::count_if(bars.begin(), bars.end(), isShort) > kMostShortBars) std::erase_if(bars, isShort);
}

}  // namespace

// Needs mSolidBlobs in ascending order of contour. Returns null for a contour that is no solid
// blob; the pointer lasts only until the list is refilled.
const SolidBlob* OVContourImg::FindSolidBlob(int32_t contour) const {
    const auto found = std::ranges::lower_bound(mSolidBlobs, contour, {}, &SolidBlob::contour);
    return found != mSolidBlobs.end() && found->contour == contour ? &*found : nullptr;
}

void OVContourImg::ClassifyContours(float minDataMatrixRatio) {
    const std::pair request(formatMask, minDataMatrixRatio);
    // The exchange stores the new request and returns the last one, so a repeated call with the
    // same mask and ratio keeps the lists as they are.
    if (std::exchange(mClassifiedFor, request) == request) return;
    for (auto* blocks : {&linearPdf417Blocks, &smallBlocks, &qrBlocks, &aztecBlocks, &dataBarBlocks, &maxiCodeBlocks}) {
        blocks->clear();
    }
    dataMatrixCandidates.clear();
    mSolidBlobs.clear();
    if (GetContourSet().empty()) return;

    const ContourScene scene(*GetBinaryImage(), GetTracedContours());
    const ContourSorter sorter(scene, *this, minDataMatrixRatio);
    SortedContours sorted = SortInParallel(*this, sorter, mThreads);
    // Comes before the lists are filled, so that noise reaches neither them nor the search for
    // DataBar.
    DropNoise(sorted.bars);
    for (const Bar& bar : sorted.bars) (IsSmallBar(bar) ? smallBlocks : linearPdf417Blocks).push_back(bar.block);
    linearPdf417Blocks.insert(linearPdf417Blocks.end(), sorted.columns.begin(), sorted.columns.end());
    mSolidBlobs = std::move(sorted.solidBlobs);
    for (const SolidBlob& blob : mSolidBlobs) dataMatrixCandidates.push_back(blob.contour);
    if (!IsNeedExiting()) AppendLightBars(scene, linearPdf417Blocks);

    if (sorter.Wants(kDataBarAndComposite) && !IsNeedExiting()) {
        const std::vector<Bar> stacked = FindBarsOfJoinedStacks(scene, sorted.otherBlobs, sorted.bars);
        for (const Bar& bar : stacked) linearPdf417Blocks.push_back(bar.block);
        // The stacked bars join the others first, so that BarsWithCompany gets them all together.
        sorted.bars.insert(sorted.bars.end(), stacked.begin(), stacked.end());
        dataBarBlocks = BarsWithCompany(scene, sorted.bars);
        SortByContour(dataBarBlocks);
    }
    SortByContour(linearPdf417Blocks);

    if (!sorter.Wants(kQrFormats | kAztec | kMaxiCode) || IsNeedExiting()) return;
    const FinderBlockSearch finders(scene);
    if (sorter.Wants(kQrFormats)) qrBlocks = finders.FindQrFinders();
    if (sorter.Wants(kAztec)) aztecBlocks = finders.FindAztecFinders();
    if (sorter.Wants(kMaxiCode)) maxiCodeBlocks = finders.FindBullseyes();
}

}  // namespace orvane
