/*
 * Cuts a straight line across an 8-bit image into runs of ink and paper. The constructor and Reset
 * take over the vertices and call Cut, which clips the line to the image, walks its pixels, and
 * completes or folds runs as the settings ask. Runs refer to the pixel list by offset, so a step
 * that adds pixels in front has to shift the starts behind them. Ends and lengths follow from the
 * starts, which is why FinishRuns comes last. ExtendProbeLine lengthens the line and cuts it anew.
 */
#include "platform/imaging/probe_line.h"

#include <algorithm>
#include <cmath>

#include "platform/imaging/ink.h"
#include "platform/imaging/row_runs.h"

namespace orvane {
namespace {

constexpr int kWholeLine = 10000;

// C++ division rounds towards zero, which is wrong for pixel numbers below 0: FloorDivide(-7, 2)
// is -(8 / 2) = -4, not -3. The divisor must be above 0.
std::int64_t FloorDivide(std::int64_t a, std::int64_t b) { return a >= 0 ? a / b : -((-a + b - 1) / b); }
std::int64_t CeilDivide(std::int64_t a, std::int64_t b) { return -FloorDivide(-a, b); }

// Exact, and faster than dividing whole numbers: no quotient comes near the next whole number by less than a part of
// the line.
int ToTenThousandths(std::int64_t offset, std::int64_t pixels) {
    // Adding `pixels` to the doubled product adds one half before the cast drops the fraction:
    // offset 2 of 3 gives 40003 / 6 = 6667.2, so 6667.
    return static_cast<int>(static_cast<double>(2 * offset * kWholeLine + pixels) / static_cast<double>(2 * pixels));
}

}  // namespace

// The pixels of a line, numbered from its first vertex: number i lies i / steps of the way to the second vertex.
// Numbers below 0 and above `steps` lie beyond the ends.
class OV_BinaryImageProbeLine::PixelPath {
public:
    PixelPath(const OVPoint_<int>& start, const OVPoint_<int>& end)
        : mStart(start), mX(std::int64_t{end.x} - start.x), mY(std::int64_t{end.y} - start.y) {
        // One step moves one pixel along the longer axis. The 1 keeps divisors above 0 when both
        // vertices are the same.
        mSteps = std::max<std::int64_t>({std::abs(mX), std::abs(mY), 1});
    }
    std::int64_t Steps() const { return mSteps; }
    bool IsFlat() const { return std::abs(mX) >= std::abs(mY); }
    bool IsLevel() const { return mY == 0; }
    OVPoint_<int> At(std::int64_t number) const {
        return {static_cast<int>(mStart.x + Offset(mX, number)), static_cast<int>(mStart.y + Offset(mY, number))};
    }

    // Narrows [first, last] to the pixels inside the image.
    bool ClipTo(const OVMatrix& image, std::int64_t& first, std::int64_t& last) const {
        // No image reaches that far, and the products below stay in range.
        constexpr std::int64_t kFarthest = 1 << 28;
        const auto isFar = [](std::int64_t v) { return std::abs(v) > kFarthest; };
        if (isFar(mStart.x) || isFar(mStart.y) || isFar(mX) || isFar(mY)) return false;
        // Both axes narrow the same range in turn, which leaves the numbers inside on both. After
        // a false the range may be half narrowed.
        return ClipAxis(mStart.x, mX, image.GetCols(), first, last) &&
               ClipAxis(mStart.y, mY, image.GetRows(), first, last);
    }

    // Walks on from one number; pointer and coordinates stay together.
    class Walker {
    public:
        // Starts on `number`, which must be inside the image because a pointer is formed from it.
        // The division in Offset goes on as a running remainder, so the walker meets the same
        // pixels as At. From (0,0) to (4,2) the divisor is 8, the advance 4 and the first
        // remainder 4; the steps reach (1,1), (2,1), (3,2) and (4,2).
        Walker(const PixelPath& path, const OVMatrix& image, std::int64_t number)
            : mPoint(path.At(number)),
              mPixel(image.ptr(mPoint.y) + mPoint.x),
              mIsFlat(path.IsFlat()),
              mDivisor(2 * path.mSteps) {
            const std::int64_t minor = std::abs(mIsFlat ? path.mY : path.mX);
            mAdvance = 2 * minor;
            mRest = 2 * minor * number + path.mSteps;
            mRest -= FloorDivide(mRest, mDivisor) * mDivisor;
            const int stepX = path.mX < 0 ? -1 : 1, stepY = path.mY < 0 ? -1 : 1;
            const std::ptrdiff_t row = static_cast<std::ptrdiff_t>(image.GetStep()) * stepY;
            mMajorStep = mIsFlat ? OVPoint_<int>(stepX, 0) : OVPoint_<int>(0, stepY);
            mMinorStep = mIsFlat ? OVPoint_<int>(0, stepY) : OVPoint_<int>(stepX, 0);
            mMajorBytes = mIsFlat ? stepX : row;
            mMinorBytes = mIsFlat ? row : stepX;
        }
        OVPoint_<int> Point() const { return mPoint; }
        bool IsInk() const { return *mPixel != 0; }
        void Advance() {
            mPixel += mMajorBytes;
            mPoint.x += mMajorStep.x;
            mPoint.y += mMajorStep.y;
            mRest += mAdvance;
            // mAdvance is at most mDivisor, so the remainder passes mDivisor at most once per step
            // and one subtraction is enough.
            if (mRest < mDivisor) return;
            mRest -= mDivisor;
            mPixel += mMinorBytes;
            mPoint.x += mMinorStep.x;
            mPoint.y += mMinorStep.y;
        }
        // The last step was diagonal, and the neighbours that both of its pixels share are ink.
        bool CrossedInk() const { return mRest < mAdvance && mPixel[-mMajorBytes] != 0 && mPixel[-mMinorBytes] != 0; }
        OVPoint_<int> CrossedPixel() const { return {mPoint.x - mMinorStep.x, mPoint.y - mMinorStep.y}; }

        // Lists the pixels from here on while their colour stays the same, `most` at most, and stands on the next one
        // then. With `stopsAtCrossedInk` a run of paper ends there too.
        std::int64_t ListRun(OVPoint_<int>* list, std::int64_t most, bool stopsAtCrossedInk) {
            const bool isInk = IsInk(), looksForInk = stopsAtCrossedInk && !isInk;
            std::int64_t count = 0;
            for (;;) {
                list[count++] = mPoint;
                // Returns before stepping on, as the next pixel may be outside the image. `most`
                // must be at least 1: one pixel is listed before the check.
                if (count == most) return count;
                Advance();
                if (IsInk() != isInk || (looksForInk && CrossedInk())) return count;
            }
        }

    private:
        OVPoint_<int> mPoint, mMajorStep, mMinorStep;
        const unsigned char* mPixel;
        bool mIsFlat;
        std::ptrdiff_t mMajorBytes, mMinorBytes;
        std::int64_t mDivisor, mAdvance, mRest;
    };

private:
    // The size is rounded first and signed afterwards, so lines to the left mirror those to the
    // right: distances 2 and -2 over 4 steps give 1 and -1 for number 1.
    std::int64_t Offset(std::int64_t distance, std::int64_t number) const {
        const std::int64_t size = FloorDivide(2 * std::abs(distance) * number + mSteps, 2 * mSteps);
        return distance < 0 ? -size : size;
    }

    bool ClipAxis(std::int64_t start, std::int64_t distance, int size, std::int64_t& first, std::int64_t& last) const {
        // Offsets from `low` to `high` keep the coordinate inside.
        const std::int64_t low = distance < 0 ? start - size + 1 : -start,
                           high = distance < 0 ? start : size - 1 - start;
        if (distance == 0) return low <= 0 && high >= 0 && first <= last;
        const std::int64_t advance = 2 * std::abs(distance);
        // Solves the rounding in Offset for the number: the first whose offset reaches `low`, and
        // the one before the first that reaches `high` + 1. With start -3, distance 10, 10 steps
        // and size 5, low is 3 and high 7; first becomes ceil(50 / 20) = 3 and last ceil(150 / 20)
        // - 1 = 7, the coordinates 0 and 4.
        first = std::max(first, CeilDivide(2 * mSteps * low - mSteps, advance));
        last = std::min(last, CeilDivide(2 * mSteps * (high + 1) - mSteps, advance) - 1);
        return first <= last;
    }

    OVPoint_<int> mStart;
    std::int64_t mX, mY, mSteps;
};

// Outside the image, or without one, a pixel reads as 0, which counts as paper. IsSpeck and the
// completion of runs rely on this at the borders.
int OV_ImageProbeLineBase::GetPixelColorSafe(int x, int y) const {
    return image_ && image_->isValidPoint({x, y}) ? image_->ptr(y)[x] : 0;
}

bool OV_ImageProbeLineBase::IsValidInImgRange() const {
    return image_ && !IsOutOfBounds(image_->GetCols(), image_->GetRows());
}

OV_BinaryImageProbeLine::OV_BinaryImageProbeLine(const ParameterObject& settings, int closeDiagonals)
    : mSettings(settings) {
    image_ = settings.image;
    SetVertices(settings.start, settings.end);
    Reset(closeDiagonals);
}

void OV_BinaryImageProbeLine::Reset(int closeDiagonals) {
    mCloseDiagonals = closeDiagonals;
    mAddedPixels = 0;
    GetVertices(mSettings.start, mSettings.end);
    Cut();
}

// The line is continued as it was walked, so the pixels and runs before the old end stay.
void OV_BinaryImageProbeLine::ExtendProbeLine(int n) {
    if (!image_ || image_->empty() || n < 1 || mSettings.start == mSettings.end) return;
    const PixelPath path(mSettings.start, mSettings.end);
    std::int64_t first = path.Steps() + mAddedPixels, last = first + n;
    const std::int64_t oldEnd = first;
    // A changed `first` means that the present end is outside the image, a `last` equal to it that
    // there is no room. With 10 steps, n = 5 and 3 pixels left before the border, last is 13 and
    // mAddedPixels becomes 3.
    if (!path.ClipTo(*image_, first, last) || first != oldEnd || last == oldEnd) return;
    // Includes earlier extensions. mSettings.end keeps its value, because a path to the new end
    // could round to other pixels.
    mAddedPixels = static_cast<int>(last - path.Steps());
    SetEndPoint(path.At(last));
    Cut();
}

void OV_BinaryImageProbeLine::Cut() {
    pixels_.clear();
    mRuns.clear();
    mSuppressedPixels.clear();
    mWalkedPixels = mInkPixels = 0;
    if (!image_ || image_->empty() || image_->type() != OVMatrix::k8U) return;

    const PixelPath path(mSettings.start, mSettings.end);
    const bool isOnePixel = mSettings.start == mSettings.end;
    // PixelPath has at least one step, which would list the single pixel twice.
    const std::int64_t steps = isOnePixel ? 0 : path.Steps();
    // Window bounds become pixel numbers: 200 steps with 2500 and 7500 give 50 and 150. Added
    // pixels move just the far one.
    const std::int64_t windowFirst = std::llround(static_cast<double>(steps) * mSettings.windowBegin / kWholeLine);
    const std::int64_t windowLast =
        std::llround(static_cast<double>(steps) * mSettings.windowEnd / kWholeLine) + mAddedPixels;
    std::int64_t first = windowFirst, last = windowLast;
    if (!path.ClipTo(*image_, first, last)) return;
    if (!mSettings.wantsRuns) {
        CountInk(path, first, last);
        return;
    }

    const bool reachedEnd = CollectRuns(path, first, last);
    if (mRuns.empty()) return;
    // Where the image's border cut the beginning, or pixels were skipped to find the first colour,
    // no ink in front belongs to the run.
    const bool beginsAtStart = first == windowFirst && pixels_[0] == path.At(first);
    if (mSettings.completesFirstRun && beginsAtStart) CompleteFirstRun(path, first - 1);
    if (mSettings.completesLastRun && reachedEnd && last == windowLast) CompleteLastRun(path, last + 1);
    if (mSettings.foldsThinGaps) FoldThinGaps();
    FinishRuns();
}

void OV_BinaryImageProbeLine::CountInk(const PixelPath& path, std::int64_t first, std::int64_t last) {
    // Skipped pixels don't count as walked: a step of 3 over numbers 0 to 7 reads 0, 3 and 6, so
    // mWalkedPixels is 3.
    const int step = std::max(mSettings.pixelStep, 1);
    PixelPath::Walker walker(path, *image_, first);
    for (std::int64_t number = first;;) {
        mInkPixels += walker.IsInk();
        ++mWalkedPixels;
        if (number + step > last) return;
        for (int i = 0; i < step; ++i, ++number) walker.Advance();
    }
}

// False when the walk ended before the last pixel.
bool OV_BinaryImageProbeLine::CollectRuns(const PixelPath& path, std::int64_t first, std::int64_t last) {
    constexpr std::int64_t kUsualRuns = 32;
    constexpr int kAnyColour = 2, kKeepsSpecks = 2;
    const std::int64_t count = last - first + 1;
    const std::size_t mostRuns = std::max(mSettings.mostRuns, 0);
    const bool foldsSpecks = mSettings.specks >= 1, closesDiagonals = mCloseDiagonals == 1;
    // The short way needs settings that can't change the outcome: a level line has no diagonal
    // steps, and `count` pixels can't hold more than `count` runs.
    if (path.IsLevel() && !foldsSpecks && mSettings.firstColour == kAnyColour &&
        mostRuns >= static_cast<std::size_t>(count)) {
        CollectRunsOfRow(path.At(first), path.At(last));
        return true;
    }
    mRuns.reserve(std::clamp<std::int64_t>(mSettings.expectedRuns, std::min(count, kUsualRuns), count));
    // `next` points into this buffer, so it must not be reallocated during the walk. A diagonal
    // step may add one crossed pixel, hence twice the room.
    pixels_.resize(closesDiagonals ? 2 * count : count);
    OVPoint_<int>* const listed = pixels_.data();
    OVPoint_<int>* next = listed;

    PixelPath::Walker walker(path, *image_, first);
    std::int64_t left = count;
    const auto stepOn = [&] {
        if (--left > 0) walker.Advance();
    };
    int runColour = -1;
    while (left > 0) {
        const int colour = walker.IsInk() ? kInk : kPaper;
        if (runColour < 0 && mSettings.firstColour != kAnyColour && mSettings.firstColour != colour) {
            stepOn();
            continue;
        }
        // A speck is listed as part of the current run but counted in its own colour, so folding
        // doesn't change the share of ink.
        if (runColour >= 0 && colour != runColour && foldsSpecks && IsSpeck(walker.Point(), path.IsFlat())) {
            if (mSettings.specks == kKeepsSpecks) mSuppressedPixels.push_back(walker.Point());
            *next++ = walker.Point();
            mInkPixels += colour == kInk;
            stepOn();
            continue;
        }
        if (colour != runColour) {
            if (mRuns.size() >= mostRuns) break;
            StartRun(colour, next - listed);
            runColour = colour;
        } else if (closesDiagonals && colour == kPaper && walker.CrossedInk()) {
            // Ink touching across a diagonal step becomes a run of one pixel, with a new paper run
            // behind it. Both must fit, otherwise the walk ends here.
            if (mRuns.size() + 2 > mostRuns) break;
            StartRun(kInk, next - listed);
            *next++ = walker.CrossedPixel();
            ++mInkPixels;
            StartRun(kPaper, next - listed);
        }
        // At crossed ink ListRun stops without a change of colour, so the next round takes the
        // branch above that inserts the pixel.
        const std::int64_t length = walker.ListRun(next, left, closesDiagonals);
        next += length;
        left -= length;
        if (colour == kInk) mInkPixels += static_cast<int>(length);
    }
    pixels_.resize(next - listed);
    return left == 0;
}

// Most lines lie along a row of the image, and want all of its runs.
void OV_BinaryImageProbeLine::CollectRunsOfRow(OVPoint_<int> from, OVPoint_<int> to) {
    const int count = std::abs(to.x - from.x) + 1, step = from.x <= to.x ? 1 : -1;
    pixels_.resize(count);
    OVPoint_<int>* const listed = pixels_.data();
    for (int i = 0; i < count; ++i) listed[i] = {from.x + i * step, from.y};

    mRuns = CutRow(*image_, from.y, from.x, to.x);
    // Reads the lengths before FinishRuns sets them, so CutRow has to supply them.
    for (const SegmentInfo& run : mRuns) mInkPixels += run.colour == kInk ? run.length : 0;
}

void OV_BinaryImageProbeLine::StartRun(int colour, std::ptrdiff_t offset) {
    SegmentInfo& run = mRuns.emplace_back();
    run.startOffset = static_cast<int>(offset);
    run.colour = colour;
}

// A pixel between two of the other colour across the line.
bool OV_BinaryImageProbeLine::IsSpeck(OVPoint_<int> pixel, bool isFlat) const {
    const int dx = isFlat ? 0 : 1, dy = isFlat ? 1 : 0;
    const bool runIsInk = mRuns.back().colour == kInk;
    return (GetPixelColorSafe(pixel.x - dx, pixel.y - dy) != 0) == runIsInk &&
           (GetPixelColorSafe(pixel.x + dx, pixel.y + dy) != 0) == runIsInk;
}

// Walks back from the window's beginning while there is ink, so that a bar cut by the window gets
// its full width, within as many pixels as the line has steps.
void OV_BinaryImageProbeLine::CompleteFirstRun(const PixelPath& path, std::int64_t before) {
    if (mRuns[0].colour != kInk) return;
    std::vector<OVPoint_<int>> added;
    for (std::int64_t i = 0; i < path.Steps(); ++i) {
        const OVPoint_<int> pixel = path.At(before - i);
        if (GetPixelColorSafe(pixel.x, pixel.y) == 0) break;
        added.push_back(pixel);
    }
    // Collected backwards, so inserted in reverse. The first run keeps its start at 0 and grows;
    // later ones move: with 3 pixels added, a start of 5 becomes 8.
    pixels_.insert(pixels_.begin(), added.rbegin(), added.rend());
    mInkPixels += static_cast<int>(added.size());
    for (std::size_t i = 1; i < mRuns.size(); ++i) mRuns[i].startOffset += static_cast<int>(added.size());
}

void OV_BinaryImageProbeLine::CompleteLastRun(const PixelPath& path, std::int64_t behind) {
    if (mRuns.back().colour != kInk) return;
    for (std::int64_t i = 0; i < path.Steps(); ++i) {
        const OVPoint_<int> pixel = path.At(behind + i);
        if (GetPixelColorSafe(pixel.x, pixel.y) == 0) return;
        pixels_.push_back(pixel);
        ++mInkPixels;
    }
}

// Drops paper runs of one pixel between ink, together with the ink behind them. The ink in front
// then reaches to the next start that is left: starts 0, 4, 5, 9 for ink, paper, ink, paper become
// 0 and 9. The gap's pixel stays in the list but isn't counted as ink.
void OV_BinaryImageProbeLine::FoldThinGaps() {
    std::size_t kept = 1;  // runs [0, kept) stay
    for (std::size_t i = 1; i < mRuns.size(); ++i) {
        const bool isThinGap =
            mRuns[i].colour == kPaper && i + 1 < mRuns.size() && mRuns[i + 1].startOffset - mRuns[i].startOffset == 1;
        if (isThinGap) {
            ++i;  // the ink behind the gap continues the ink before it
        } else {
            mRuns[kept++] = mRuns[i];
        }
    }
    mRuns.resize(kept);
}

// Everything that follows from the runs' starts.
void OV_BinaryImageProbeLine::FinishRuns() {
    mWalkedPixels = static_cast<int>(pixels_.size());
    for (std::size_t i = 0; i < mRuns.size(); ++i) {
        SegmentInfo& run = mRuns[i];
        run.index = static_cast<int>(i);
        run.endOffset = (i + 1 < mRuns.size() ? mRuns[i + 1].startOffset : mWalkedPixels) - 1;
        run.length = run.endOffset - run.startOffset + 1;
        run.startX = pixels_[run.startOffset].x;
        run.startY = pixels_[run.startOffset].y;
        run.endX = pixels_[run.endOffset].x;
        run.endY = pixels_[run.endOffset].y;
    }
    CalcNormalizedValueInSegmentInfoForOneDClassifier(true);
}

OV_BinaryImageProbeLine::SegmentVec OV_BinaryImageProbeLine::GetSortedSegmentInfoVector() const {
    SegmentVec sorted = mRuns;
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const SegmentInfo& a, const SegmentInfo& b) { return a.length > b.length; });
    return sorted;
}

int OV_BinaryImageProbeLine::GetFirstSegmentColour() const { return mRuns.empty() ? -1 : mRuns[0].colour; }

// The share of ink, since nonzero pixels are ink here; 0 when nothing was walked.
float OV_BinaryImageProbeLine::CalcWhitePixelRatio() const {
    return mWalkedPixels == 0 ? 0.0f : static_cast<float>(mInkPixels) / static_cast<float>(mWalkedPixels);
}

// Lengths are differences of rounded borders, so they add up to the whole line.
void OV_BinaryImageProbeLine::CalcNormalizedValueInSegmentInfoForOneDClassifier(bool) {
    if (pixels_.empty()) return;
    const std::int64_t pixels = pixels_.size();
    for (SegmentInfo& run : mRuns) {
        run.finerStart = ToTenThousandths(run.startOffset, pixels);
        // Three runs of one pixel have the borders 0, 3333, 6667 and 10000, so the lengths 3333,
        // 3334 and 3333.
        run.finerLength = ToTenThousandths(std::int64_t{run.startOffset} + run.length, pixels) - run.finerStart;
    }
}

// Puts an empty run behind a line that ends in ink. Having no pixel of its own, it takes the
// coordinates of the last one.
void OV_BinaryImageProbeLine::ExtendSegmentInfoVector() {
    if (mRuns.empty() || mRuns.back().colour == kPaper || pixels_.empty()) return;
    SegmentInfo empty;
    empty.index = static_cast<int>(mRuns.size());
    empty.startOffset = static_cast<int>(pixels_.size());
    empty.endOffset = empty.startOffset - 1;
    empty.finerStart = kWholeLine;
    empty.startX = empty.endX = pixels_.back().x;
    empty.startY = empty.endY = pixels_.back().y;
    mRuns.push_back(empty);
}

void OV_BinaryImageProbeLine::MergeSegmentPreAndNext(SegmentVec& runs, int i) {
    if (i < 1 || i + 1 >= static_cast<int>(runs.size())) return;
    SegmentInfo& joined = runs[i - 1];
    const SegmentInfo& next = runs[i + 1];
    joined.length += runs[i].length + next.length;
    joined.finerLength += runs[i].finerLength + next.finerLength;
    joined.endOffset = next.endOffset;
    joined.endX = next.endX;
    joined.endY = next.endY;
    // `next` refers into the vector, so it has to be read before the erase. The runs behind move
    // up by two and need new indices.
    runs.erase(runs.begin() + i, runs.begin() + i + 2);
    for (std::size_t k = i; k < runs.size(); ++k) runs[k].index = static_cast<int>(k);
}

}  // namespace orvane
