#include "platform/imaging/contour_tracer.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <numeric>

namespace orvane {
namespace {

using Point = OVPoint_<int>;

constexpr int32_t kNone = -1;
constexpr int32_t kFar = 1 << 30;

// A row's stretch of ink. Borders lead down along left ends and up along right ends, so that each end belongs to one
// border and the runs alone tell where it goes on.
struct InkRun {
    int32_t left, right;
    int32_t below = kNone,
            above = kNone;  // leftmost run touching from below, rightmost one from above, also at corners
    int32_t leftBorder = kNone, rightBorder = kNone;

    bool IsRowSeparator() const { return left > right; }
    bool IsSpeck() const { return left == right && below == kNone && above == kNone; }
};

// Stands between the rows and touches nothing, so that neighbours need no check for the row's end.
constexpr InkRun kRowSeparator{kFar, -kFar};

// One bit a pixel, the first pixel lowest; pixels are 0 or 255.
uint64_t PackPixels(const unsigned char* pixels) {
    static_assert(std::endian::native == std::endian::little);
    constexpr uint64_t kTopBits = 0x8080808080808080u, kGather = 0x0002040810204081u;
    uint64_t bits = 0;
    for (int i = 0; i < 8; ++i) {
        uint64_t eight;
        std::memcpy(&eight, pixels + 8 * i, 8);
        bits |= ((eight & kTopBits) * kGather >> 56) << (8 * i);
    }
    return bits;
}

void AppendRunsOfRow(const unsigned char* row, int columns, std::vector<InkRun>& runs) {
    constexpr int kPixelsPerWord = 64;
    uint64_t last = 0;  // colour of the pixel before the word
    int32_t start = kNone;
    for (int x = 0; x < columns; x += kPixelsPerWord) {
        uint64_t bits = 0;
        if (x + kPixelsPerWord <= columns) {
            bits = PackPixels(row + x);
        } else {
            unsigned char rest[kPixelsPerWord] = {};
            std::memcpy(rest, row + x, columns - x);
            bits = PackPixels(rest);
        }
        uint64_t changes = bits ^ (bits << 1 | last);
        last = bits >> (kPixelsPerWord - 1);
        for (; changes != 0; changes &= changes - 1) {
            const int32_t position = x + std::countr_zero(changes);
            if (start == kNone) {
                start = position;
            } else {
                runs.push_back({start, position - 1});
                start = kNone;
            }
        }
    }
    if (start != kNone) runs.push_back({start, columns - 1});
}

void LinkRows(std::vector<InkRun>& runs, int32_t upper, int32_t lower) {
    InkRun* up = &runs[upper];
    InkRun* down = &runs[lower];
    while (!up->IsRowSeparator() && !down->IsRowSeparator()) {
        if (up->left <= down->right + 1 && down->left <= up->right + 1) {
            if (up->below == kNone) up->below = static_cast<int32_t>(down - runs.data());
            down->above = static_cast<int32_t>(up - runs.data());
        }
        // The one that ends first can't touch anything further right.
        if (up->right < down->right) {
            ++up;
        } else {
            ++down;
        }
    }
}

}  // namespace

class BorderFollower {
public:
    BorderFollower(const OVMatrix& binary, TracedContours& out) : mOut(out) {
        const int rows = binary.GetRows();
        std::vector<int32_t> firstRunOfRow(rows);
        mRuns.reserve(std::size_t(rows) * 32);
        mRuns.push_back(kRowSeparator);
        for (int y = 0; y < rows; ++y) {
            firstRunOfRow[y] = static_cast<int32_t>(mRuns.size());
            AppendRunsOfRow(binary.ptr(y), binary.GetCols(), mRuns);
            mRuns.push_back(kRowSeparator);
            if (y > 0) LinkRows(mRuns, firstRunOfRow[y - 1], firstRunOfRow[y]);
        }
        for (int y = 0; y < rows; ++y) FollowBordersThatBeginIn(firstRunOfRow[y], y);
        for (const TracedBorder& border : mOut.mBorders) {
            if (border.IsHole()) mOut.mBorders[border.parent].inkPixels += border.inkPixels;
        }
        for (TracedBorder& border : mOut.mBorders) {
            if (border.IsHole()) border.inkPixels = 0;
        }
    }

private:
    void FollowBordersThatBeginIn(int32_t run, int y) {
        int32_t borderToTheLeft = kNone;
        for (; !mRuns[run].IsRowSeparator(); ++run) {
            if (mRuns[run].IsSpeck()) continue;
            if (mRuns[run].leftBorder == kNone) Follow(run, y, true, ParentOf(borderToTheLeft, true));
            if (mRuns[run].rightBorder == kNone) Follow(run, y, false, ParentOf(mRuns[run].leftBorder, false));
            borderToTheLeft = mRuns[run].rightBorder;
        }
    }

    // The border to the left surrounds the new one, or both lie in the same surroundings.
    int32_t ParentOf(int32_t borderToTheLeft, bool forOutline) const {
        if (borderToTheLeft == kNone) return kNone;
        const TracedBorder& neighbour = mOut.mBorders[borderToTheLeft];
        return neighbour.IsHole() == forOutline ? borderToTheLeft : neighbour.parent;
    }

    void Follow(int32_t startRun, int startRow, bool startsAtLeft, int32_t parent) {
        const int32_t id = static_cast<int32_t>(mOut.mBorders.size());
        TracedBorder border;
        border.parent = parent;
        border.level = parent == kNone ? 0 : mOut.mBorders[parent].level + 1;
        border.left = kFar;
        border.right = -kFar;
        border.top = border.bottom = startRow;

        BeginContour();
        Append({startsAtLeft ? mRuns[startRun].left : mRuns[startRun].right, startRow});
        int32_t run = startRun;
        int y = startRow;
        bool isAtLeft = startsAtLeft;
        do {
            InkRun& here = mRuns[run];
            const int x = isAtLeft ? here.left : here.right;
            border.left = std::min(border.left, x);
            border.right = std::max(border.right, x);
            border.bottom = std::max(border.bottom, y);
            if (isAtLeft) {
                here.leftBorder = id;
                border.enclosedPixels -= x;
                border.inkPixels += here.right - here.left + 1;
                LeadDown(run, y, isAtLeft);
            } else {
                here.rightBorder = id;
                border.enclosedPixels += x + 1;
                LeadUp(run, y, isAtLeft);
            }
        } while (run != startRun || isAtLeft != startsAtLeft);

        --mEnd;  // the way back ends on the first point
        if (border.IsHole()) {
            border.enclosedPixels = -border.enclosedPixels;
            --border.top;
            ++border.bottom;
        }
        mOut.mBorders.push_back(border);
        mOut.mPoints.emplace_back(mBegin, mEnd);
    }

    // From a left end to the next end of the border, with the points on the way and that end.
    void LeadDown(int32_t& run, int& y, bool& isAtLeft) {
        const InkRun& here = mRuns[run];
        if (here.below == kNone) {
            AppendRightward(here.left + 1, here.right, y);
            isAtLeft = false;
            return;
        }
        const InkRun& next = mRuns[here.below];
        const InkRun& neighbour = mRuns[run - 1];
        if (neighbour.right + 1 >= next.left) {  // both stand on the next run
            AppendLeftward(here.left - 1, neighbour.right + 1, y + 1);
            Append({neighbour.right, y});
            --run;
            isAtLeft = false;
            return;
        }
        AppendRightward(here.left + 1, next.left - 1, y);
        ++y;
        AppendLeftward(here.left - 1, next.left + 1, y);
        Append({next.left, y});
        run = here.below;
    }

    void LeadUp(int32_t& run, int& y, bool& isAtLeft) {
        const InkRun& here = mRuns[run];
        if (here.above == kNone) {
            AppendLeftward(here.right - 1, here.left, y);
            isAtLeft = true;
            return;
        }
        const InkRun& next = mRuns[here.above];
        const InkRun& neighbour = mRuns[run + 1];
        if (neighbour.left - 1 <= next.right) {  // both hang from the next run
            AppendRightward(here.right + 1, neighbour.left - 1, y - 1);
            Append({neighbour.left, y});
            ++run;
            isAtLeft = true;
            return;
        }
        AppendLeftward(here.right - 1, next.right + 1, y);
        --y;
        AppendRightward(here.right + 1, next.right - 1, y);
        Append({next.right, y});
        run = here.above;
    }

    void BeginContour() { mBegin = mEnd; }

    void Append(const Point& point) {
        if (mEnd == mLimit) Grow();
        *mEnd++ = point;
    }
    void AppendRightward(int first, int last, int y) {
        for (int x = first; x <= last; ++x) Append({x, y});
    }
    void AppendLeftward(int first, int last, int y) {
        for (int x = first; x >= last; --x) Append({x, y});
    }

    // A contour lies in one block, so its first points move along.
    void Grow() {
        constexpr std::size_t kPointsPerBlock = 1 << 17;
        const std::size_t begun = mEnd - mBegin, size = std::max(kPointsPerBlock, 4 * begun);
        mOut.mBlocks.push_back(std::make_unique_for_overwrite<std::byte[]>(size * sizeof(Point)));
        Point* const block = reinterpret_cast<Point*>(mOut.mBlocks.back().get());
        std::copy(mBegin, mEnd, block);
        mBegin = block;
        mEnd = block + begun;
        mLimit = block + size;
    }

    TracedContours& mOut;
    std::vector<InkRun> mRuns;
    Point *mBegin = nullptr, *mEnd = nullptr, *mLimit = nullptr;
};

TracedContours::TracedContours(const OVMatrix& binary, int maxContours) {
    if (binary.empty() || binary.type() != OVMatrix::k8U) return;
    BorderFollower(binary, *this);
    if (mPoints.size() > std::size_t(std::max(maxContours, 0))) KeepLongest(std::max(maxContours, 0));
}

void TracedContours::KeepLongest(std::size_t count) {
    std::vector<int32_t> order(mPoints.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](int32_t a, int32_t b) { return mPoints[a].size() > mPoints[b].size(); });
    order.resize(count);
    std::sort(order.begin(), order.end());

    std::vector<int32_t> newIndex(mPoints.size(), kNone);
    for (std::size_t i = 0; i < order.size(); ++i) {
        newIndex[order[i]] = static_cast<int32_t>(i);
        mPoints[i] = mPoints[order[i]];
        mBorders[i] = mBorders[order[i]];
        if (mBorders[i].parent != kNone) mBorders[i].parent = newIndex[mBorders[i].parent];
    }
    mPoints.resize(count);
    mBorders.resize(count);
}

}  // namespace orvane
