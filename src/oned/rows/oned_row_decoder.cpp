/*
 * Cuts a scan line through the binary image into bars and spaces and keeps the list of units found
 * on them. A constructor fills mElements and covers them with a single gap unit; InsertUnit then
 * carves up that gap. Elements carry both pixel offsets and fine positions, and SetRowSpan with
 * its helpers recomputes them when the row's ends move, then starts the list afresh. The units
 * themselves live in the decoder's mUnits, so rows of one decoder share them and hold indexes,
 * with -1 for none. Merging elements renumbers them, so it belongs before the first insertion.
 */
#include "oned/rows/oned_row_decoder.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "oned/characters/unit_list.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/fine_units.h"
#include "oned/rows/narrow_runs.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/row_runs.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// A code area's module size below this isn't measured.
constexpr float kLeastModuleSize = 0.1f;

// Distances that tell whether a row still ends where it was measured.
constexpr int kEndToleranceModules = 2;

// Elements that a narrowed row keeps on either side, for patterns that start a little outside.
constexpr int kLeastExtraElements = 8;

// Zero stands for an unknown size. Callers either test for it or let a tolerance of so many
// modules shrink to nothing.
float ModuleSizeOf(const LVXOnedDecoderBase& decoder) {
    const LVX_CodeArea* area = decoder.mSource.area;
    return area && area->moduleSize > kLeastModuleSize ? area->moduleSize : 0;
}

// Half the modules that fit across the image: 800 columns at 4 pixels per module give 100 runs.
// The cap holds the figure down when modules are tiny.
int ExpectedRuns(const OVMatrix& image, float moduleSize) {
    constexpr int kWithoutModuleSize = 20, kMost = 512;
    if (moduleSize <= 0) return kWithoutModuleSize;
    return static_cast<int>(std::min<float>(image.GetCols() / moduleSize * 0.5f, kMost));
}

// A level line without neighbour tolerance is cut straight from its pixel row; a tilted or
// tolerant one needs the probe line. No image gives no elements, which the callers have to cope
// with.
std::vector<SegmentInfo> ProbeRuns(const OVMatrix* image, const OV_LineSegment& line, int neighbourTolerance,
                                   float moduleSize) {
    if (!image || image->empty()) return {};
    const OVPoint_<int> start = line.GetStartPoint(), end = line.GetEndPoint();
    if (start.y == end.y && neighbourTolerance == 0) return CutRow(*image, start.y, start.x, end.x);
    OV_BinaryImageProbeLine::ParameterObject parameters(image, line);
    parameters.specks = neighbourTolerance;
    parameters.expectedRuns = ExpectedRuns(*image, moduleSize);
    return std::move(OV_BinaryImageProbeLine(parameters, 0).GetSegmentInfoVector());
}

// Each start follows from the one before, so that rounding leaves no gaps.
void FillFinePositions(std::vector<SegmentInfo>& elements, int rowPixels) {
    int fineStart = elements.empty() ? 0 : ToFine(elements.front().startOffset, rowPixels);
    for (SegmentInfo& element : elements) {
        element.finerLength = ToFine(element.length, rowPixels);
        element.finerStart = fineStart;
        fineStart += element.finerLength;
    }
}

// The fine scale normally spans the line's horizontal extent. If the runs end less than two
// modules from there, their end becomes the scale instead: with 4 pixel modules, runs ending at
// 395 of 400 pixels are scaled by 395, while runs ending at 390 keep 400.
std::vector<SegmentInfo> CutElements(const OVMatrix* image, const OV_LineSegment& line, float moduleSize) {
    std::vector<SegmentInfo> elements = ProbeRuns(image, line, 0, moduleSize);
    int rowPixels = std::abs(line.GetStartPoint().x - line.GetEndPoint().x) + 1;
    if (moduleSize > 0 && !elements.empty()) {
        const int runsEnd = elements.back().startOffset + elements.back().length;
        if (std::abs(runsEnd - rowPixels) < kEndToleranceModules * moduleSize) rowPixels = runsEnd;
    }
    FillFinePositions(elements, rowPixels);
    return elements;
}

bool IsStart(const OnedUnit& unit) { return (unit.mKind & OUK_START) != 0; }
bool IsStop(const OnedUnit& unit) { return (unit.mKind & OUK_STOP) != 0; }

}  // namespace

// Swapping the points for a reversed row makes the cut itself run in reading order, so nothing
// later has to turn the elements round.
LVXOnedRowDecoder::LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, OVPoint_<int> start, OVPoint_<int> end, bool reversed)
    : mStartPoint(reversed ? end : start),
      mEndPoint(reversed ? start : end),
      mFormat(decoder->mBarcodeFormat),
      mDecoder(decoder) {
    const float moduleSize = ModuleSizeOf(*decoder);
    const auto cut = [&] { return CutElements(decoder->GetImage(), {mStartPoint, mEndPoint}, moduleSize); };
    // The cache key holds a single y and refers to the main image, so tilted rows and rows on the
    // alternative image are cut directly. The module size is part of the key because the fine
    // scale in CutElements depends on it.
    const bool isShared = decoder->mSource.rowCache && !decoder->mUseAltImage && start.y == end.y;
    mElements = isShared ? decoder->mSource.rowCache->GetElements(
                               decoder->mSource.image, {start.y, mStartPoint.x, mEndPoint.x, moduleSize}, cut)
                         : cut();
    CoverWithGap(0, static_cast<int>(mElements.size()) - 1);
}

// Takes the elements with the offsets and fine positions they already have. The points have to be
// in the same reading order as the elements, since nothing is swapped here.
LVXOnedRowDecoder::LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, int x1, int y1, int x2, int y2,
                                     const Elements& elements)
    : mRowNumber(0),
      mStartPoint(x1, y1),
      mEndPoint(x2, y2),
      mFormat(decoder->mBarcodeFormat),
      mDecoder(decoder),
      mElements(elements) {
    CoverWithGap(0, static_cast<int>(mElements.size()) - 1);
}

// Lays the row across a zone at a fraction of its height: position 0 joins the first two corners,
// 1 the last two. With left corners at y 10 and 50, position 0.25 starts the row at y 20. Both
// image and zone are read without a check, so neither may be null.
LVXOnedRowDecoder::LVXOnedRowDecoder(LVXOnedDecoderBase* decoder, const OVMatrix* image, const LVX_CodeArea* codeArea,
                                     bool reversed, float position)
    : mFormat(decoder->mBarcodeFormat), mDecoder(decoder) {
    const OVQuadPoints& corners = codeArea->GetVertices();
    const auto between = [position](const OVPoint_<int>& top, const OVPoint_<int>& bottom) {
        return OVPoint_<int>(static_cast<int>(top.x + position * (bottom.x - top.x)),
                             static_cast<int>(top.y + position * (bottom.y - top.y)));
    };
    OV_LineSegmentEnhanced line(between(corners[0], corners[3]), between(corners[1], corners[2]));
    // INT_MIN means that the zone has no angle of its own; the line then keeps the direction its
    // corners give.
    if (codeArea->GetAngle() != INT_MIN && codeArea->GetAngle() != line.GetAngle(360)) {
        line.Rotate(LSPA_FIRST, codeArea->GetAngle() - line.GetAngle(360));
    }
    constexpr double kStretch = 0.05;  // the zone may end within the code
    line.StretchLength(LSPA_MIDDLE, kStretch, LSLTM_FRACTION);
    // Has to follow the stretching, which can push the ends beyond the image.
    line.MakeLineInBounds(image->GetCols(), image->GetRows());
    if (reversed) line.SwapVertices();

    mElements = ProbeRuns(image, line, codeArea->linearHint ? 1 : 0, ModuleSizeOf(*decoder));
    // Drops the margins so that the row begins and ends with a bar. The size checks leave the last
    // element in place, so a row of nothing but paper keeps one element.
    if (mElements.size() > 1 && mElements.front().colour == kPaper) mElements.erase(mElements.begin());
    if (mElements.size() > 1 && mElements.back().colour == kPaper) mElements.pop_back();

    mStartPoint = line.GetStartPoint();
    mEndPoint = line.GetEndPoint();
    // The points follow the elements that remain, because GetPixelLength measures between them.
    if (!mElements.empty()) {
        mStartPoint = {mElements.front().startX, mElements.front().startY};
        mEndPoint = {mElements.back().endX, mElements.back().endY};
    }
    RestartAtFirstElement();
    CoverWithGap(0, static_cast<int>(mElements.size()) - 1);
}

// Counts positions anew from the first element left. Lengths 10, 5 and 5 starting at pixel 30 get
// the offsets 0, 10 and 15 and the fine starts 0, 5000 and 7500. The second loop needs the
// complete pixel sum as its scale, so the two can't be joined.
void LVXOnedRowDecoder::RestartAtFirstElement() {
    const int firstPixel = mElements.empty() ? 0 : mElements.front().startOffset;
    int pixels = 0, index = 0;
    for (SegmentInfo& element : mElements) {
        element.index = index++;
        element.startOffset -= firstPixel;
        element.endOffset -= firstPixel;
        pixels += element.length;
    }
    for (SegmentInfo& element : mElements) {
        element.finerLength = ToFine(element.length, pixels);
        element.finerStart = ToFine(element.startOffset, pixels);
    }
}

// Replaces the whole list by one new gap unit. For a row without elements the range is 0 to -1,
// which later code sees as an empty span.
void LVXOnedRowDecoder::CoverWithGap(int first, int last) {
    mSpanFirst = first;
    mSpanLast = last;
    constexpr size_t kUsualUnits = 8;
    mUnitList.reserve(kUsualUnits);
    mUnitList.assign(1, AddGap(*mDecoder, first, last));
}

// Returns true only if the list has changed. A unit must lie wholly within one listed unit; one
// that reaches across a border is turned down, as is a second start or stop. An empty list takes
// nothing.
bool LVXOnedRowDecoder::InsertUnit(LVXOnedDecoderBase* decoder, int unitIndex) {
    const OnedUnit& unit = decoder->mUnits[unitIndex];
    const auto unitAt = [decoder](int index) -> OnedUnit& { return decoder->mUnits[index]; };
    if (mUnitList.empty() || (IsStart(unit) && IsStart(unitAt(mUnitList.front()))) ||
        (IsStop(unit) && IsStop(unitAt(mUnitList.back())))) {
        return false;
    }
    const auto place = std::find_if(mUnitList.begin(), mUnitList.end(), [&](int index) {
        return unitAt(index).mFirstElement <= unit.mFirstElement && unit.mLastElement <= unitAt(index).mLastElement;
    });
    if (place == mUnitList.end()) return false;

    OnedUnit& target = unitAt(*place);
    // A gap can be split anywhere, but a unit already read gives way only to one with exactly its
    // range.
    if (target.mKind != OUK_GAP) {
        const auto hasSameRange = [&unit](const OnedUnit& other) {
            return other.mFirstElement == unit.mFirstElement && other.mLastElement == unit.mLastElement;
        };
        if (!hasSameRange(target)) return false;
        // The two characters of one ITF window share their elements and stand side by side.
        if ((target.mKind & OUK_PAIR_FIRST) && (unit.mKind & OUK_PAIR_SECOND)) {
            // The search finds the first unit of the pair, so the place after it has to be checked
            // for a second one already listed.
            const auto next = place + 1;
            if (next != mUnitList.end() && unitAt(*next).mKind == unit.mKind && hasSameRange(unitAt(*next))) {
                return false;
            }
            mUnitList.insert(next, unitIndex);
            return true;
        }
        if ((target.mKind & OUK_PAIR_SECOND) && (unit.mKind & OUK_PAIR_FIRST)) {
            mUnitList.insert(place, unitIndex);
            return true;
        }
        // The same reading again brings just its score, higher or lower, and the list stays as it
        // is. A listed score of 0 is kept.
        if (target.mKind == unit.mKind) {
            if (target.mScore != 0) target.mScore = unit.mScore;
            return false;
        }
    }
    SplitListedUnit(*decoder, mUnitList, static_cast<int>(place - mUnitList.begin()), unitIndex);
    return true;
}

namespace {

// The element whose edge lies at x, else the space nearest to it around the place where x is passed; -1 none.
template <class EdgeX>
int FindElementAtX(const std::vector<SegmentInfo>& elements, int x, const EdgeX& edgeX) {
    // An exact edge wins at once, whatever its colour. The two passes are separate so that an
    // exact match further along isn't beaten by an element that merely contains x.
    const int count = static_cast<int>(elements.size());
    for (int i = 0; i < count; ++i) {
        if (edgeX(elements[i]) == x) return i;
    }
    int passed = -1;
    for (int i = 0; i < count && passed < 0; ++i) {
        // In a reversed row startX is greater than endX, so the bounds have to be sorted first.
        const auto [low, high] = std::minmax(elements[i].startX, elements[i].endX);
        if (x >= low && x <= high) passed = i;
    }
    int nearest = -1;
    // Looks at the element passed and its two neighbours. If x lies on no element, passed is still
    // -1, the loop doesn't run and the result is -1.
    for (int i = std::max(passed - 1, 0); passed >= 0 && i <= std::min(passed + 1, count - 1); ++i) {
        if (elements[i].colour != kPaper) continue;
        if (nearest < 0 || std::abs(edgeX(elements[i]) - x) < std::abs(edgeX(elements[nearest]) - x)) nearest = i;
    }
    return nearest;
}

}  // namespace

// Moves the row's ends to new points, given in either order, and refits the elements between them.
// If no element is found at an end, or they come in the wrong order, the old span and its
// positions stay, but the points and the list are still renewed.
void LVXOnedRowDecoder::SetRowSpan(OVPoint_<int> start, OVPoint_<int> end, bool reversed, bool keepEndFlags) {
    mStartAnywhere = mStopAnywhere = true;
    if (!keepEndFlags) mStartUnit = mStopUnit = mMiddleGuardUnit = -1;
    if (end.x < start.x) std::swap(start, end);
    if (reversed) std::swap(start, end);  // from here on in reading order

    const auto startXOf = [](const SegmentInfo& element) { return element.startX; };
    const auto endXOf = [](const SegmentInfo& element) { return element.endX; };
    const int first = FindElementAtX(mElements, start.x, startXOf);
    const int last = FindElementAtX(mElements, end.x, endXOf);
    const auto [fineFirst, fineLast] = mDecoder->GetScanWindow();
    const int fineSpan = fineLast - fineFirst;
    // In a narrowed window an end that hasn't moved is taken to the inner edge of its margin, so
    // that the paper doesn't count towards the scale. The comparison needs the old points, which
    // is why they are overwritten further down.
    if (fineSpan != kFineRowLength && !mElements.empty()) {
        if (start == mStartPoint && mElements.front().colour == kPaper) start.x = mElements.front().endX;
        if (end == mEndPoint && mElements.back().colour == kPaper) end.x = mElements.back().startX;
    }
    if (first >= 0 && last >= first && fineSpan > 0) {
        const int outside = fineSpan == kFineRowLength ? CountPixelsOutside(first, last, start.x, end.x) : 0;
        // Decides between cutting and rescaling. With modules of 4 pixels the limit is 8, so 15
        // pixels outside mean a cut. With an unknown module size a single pixel is enough.
        if (outside > kEndToleranceModules * ModuleSizeOf(*mDecoder)) {
            CutSpan(first, last, start.x, end.x);
        } else if (first != mSpanFirst || last != mSpanLast) {
            RescaleSpan(first, last, start.x, end.x, fineFirst, fineLast);
        }
    }

    mStartPoint = start;
    mEndPoint = end;
    mUnitList.clear();
    // A span of fewer than two elements leaves the list empty, and InsertUnit then refuses every
    // unit.
    if (mSpanLast <= mSpanFirst) return;
    mUnitList.push_back(AddGap(*mDecoder, mSpanFirst, mSpanLast));
    // Only start and stop return to the list; a middle guard that was kept is remembered by its
    // index alone.
    for (int unit : {mStartUnit, mStopUnit}) {
        if (unit >= 0) InsertUnit(mDecoder, unit);
    }
}

// Pixels of the outer elements that lie beyond the anchors.
int LVXOnedRowDecoder::CountPixelsOutside(int first, int last, int startX, int endX) const {
    // Elements that stop short of an anchor count as 0 and can't offset an overhang at the other
    // end. Anchors 100 and 300 with elements from 90 to 305 give 10 + 5 = 15.
    const int direction = startX <= endX ? 1 : -1;
    return std::max(direction * (startX - mElements[first].startX), 0) +
           std::max(direction * (mElements[last].endX - endX), 0);
}

// A tilted row may enter the symbol from above, in the middle of a space that begins far before it: the row's positions
// then count from where the symbol's edge would be.
void LVXOnedRowDecoder::CutSpan(int first, int last, int startX, int endX) {
    // Pixel offsets may become negative, but fine positions are clamped to the row. With anchors
    // at 100 and 299, an element of 30 pixels from x 80 gets the offsets -20 to 9, the fine start
    // 0 and the fine length of its 10 inner pixels, 500.
    const int direction = startX <= endX ? 1 : -1, rowPixels = std::abs(startX - endX) + 1;
    for (int i = first; i <= last; ++i) {
        SegmentInfo& element = mElements[i];
        element.startOffset = direction * (element.startX - startX);
        element.endOffset = element.startOffset + element.length - 1;
        element.finerStart = ToFine(std::clamp(element.startOffset, 0, rowPixels), rowPixels);
        element.finerLength = ToFine(std::clamp(element.endOffset + 1, 0, rowPixels), rowPixels) - element.finerStart;
    }
    mSpanFirst = first;
    mSpanLast = last;
}

// Gives the elements between the anchors the fine range between the two values, and the row that span.
void LVXOnedRowDecoder::RescaleSpan(int first, int last, int startX, int endX, int fineA, int fineB) {
    // Needs a window wider than 0, which SetRowSpan checks, since the span is a divisor below.
    const auto [fineFirst, fineLast] = mDecoder->GetScanWindow();
    const int fineSpan = fineLast - fineFirst;
    const bool isWholeRow = fineSpan == kFineRowLength;
    const int anchorPixels = std::abs(startX - endX) + 1;
    const int elementPixels = std::abs(mElements[first].startX - mElements[last].startX) + mElements[last].length;
    const float moduleSize = ModuleSizeOf(*mDecoder);
    // The anchors set the scale if there is no zone or if the elements fall at least two modules
    // short of them. With 4 pixel modules and 400 anchor pixels, 380 element pixels are scaled by
    // 400, but 396 by 396.
    const bool usesAnchors =
        !mDecoder->mSource.area ||
        (elementPixels <= anchorPixels && anchorPixels - elementPixels >= kEndToleranceModules * moduleSize);
    const int basePixels = usesAnchors ? anchorPixels : elementPixels;

    // In a narrowed window this is the width that the part before it would have at the same scale:
    // 300 pixels for the window 2000 to 7000 put 120 pixels before it.
    int pixel = isWholeRow ? std::abs(mElements[first].startX - startX)
                           : ScaleRounded(basePixels, fineA, std::max(fineSpan, 1));
    const int firstFine = isWholeRow ? ToFine(pixel, basePixels) : fineA;
    int passedPixels = 0;
    for (int i = first; i <= last; ++i) {
        SegmentInfo& element = mElements[i];
        element.startOffset = pixel;
        element.endOffset = pixel + element.length - 1;
        // Start and end are both scaled from the running pixel sum, so neighbours meet exactly and
        // rounding errors don't add up.
        element.finerStart = firstFine + ScaleRounded(passedPixels, fineSpan, basePixels);
        passedPixels += element.length;
        element.finerLength = firstFine + ScaleRounded(passedPixels, fineSpan, basePixels) - element.finerStart;
        pixel += element.length;
    }
    mSpanFirst = first;
    mSpanLast = last;
    if (isWholeRow) return;

    // The pixels a whole row would have at the window's scale; half of the surplus is the reach on
    // either side. A window of 5000 with 300 pixels gives 600, so 150 each way. The 64 bit product
    // avoids overflow on long rows.
    const int rowPixels = static_cast<int>(static_cast<int64_t>(elementPixels) * kFineRowLength / fineSpan);
    WidenSpan((rowPixels - elementPixels) / 2, fineSpan, basePixels, fineB);
}

// Adds elements on both sides of the window while they are within kLeastExtraElements of the
// anchor or start less than reachPixels from it. Elements between the anchors keep their
// positions.
void LVXOnedRowDecoder::WidenSpan(int reachPixels, int fineSpan, int basePixels, int fineB) {
    const int anchorFirst = mSpanFirst, anchorLast = mSpanLast;
    const int count = static_cast<int>(mElements.size());
    const auto isWanted = [&](int element, int anchor) {
        return std::abs(element - anchor) <= kLeastExtraElements ||
               std::abs(mElements[element].startX - mElements[anchor].startX) < reachPixels;
    };
    while (mSpanFirst > 0 && isWanted(mSpanFirst - 1, anchorFirst)) --mSpanFirst;
    while (mSpanLast < count - 1 && isWanted(mSpanLast + 1, anchorLast)) ++mSpanLast;

    // Runs outwards from the window, since each element is placed against the one after it. The
    // window's own scale applies, and starts that would fall before the row are held at 0.
    for (int i = anchorFirst - 1; i >= mSpanFirst; --i) {
        SegmentInfo& element = mElements[i];
        const SegmentInfo& next = mElements[i + 1];
        element.finerLength = ScaleRounded(element.length, fineSpan, basePixels);
        element.finerStart = std::max(next.finerStart - element.finerLength, 0);
        element.startOffset = next.startOffset - element.length;
        element.endOffset = next.startOffset - 1;
    }
    // Behind the window the remaining elements share what is left of the fine row, whatever their
    // scale: with fineB 7000 and 150 pixels left, an element of 15 pixels gets 300.
    int remainingPixels = 0;
    for (int i = anchorLast + 1; i <= mSpanLast; ++i) remainingPixels += mElements[i].length;
    int fineStart = fineB + 1;
    for (int i = anchorLast + 1; i <= mSpanLast; ++i) {
        SegmentInfo& element = mElements[i];
        element.finerStart = fineStart;
        element.finerLength = ScaleRounded(element.length, kFineRowLength - fineB, remainingPixels);
        element.startOffset = mElements[i - 1].endOffset + 1;
        element.endOffset = element.startOffset + element.length - 1;
        fineStart += element.finerLength;
    }
}

int LVXOnedRowDecoder::CountPixels(int firstElement, int lastElement) const {
    int pixels = 0;
    for (int i = firstElement; i <= lastElement; ++i) pixels += mElements[i].length;
    return pixels;
}

namespace {

// An element that took in others reaches from the first of them to the last.
void StretchOverMerged(const std::vector<SegmentInfo>& before, std::vector<SegmentInfo>& elements) {
    // Relies on merging to add up the lengths of neighbours and lose none. Parts are taken until
    // their sum reaches the merged length: of 10, 1, 10 and 6, the first three make up an element
    // of 21 and the next one begins at the 6.
    auto part = before.begin();
    for (SegmentInfo& element : elements) {
        if (part == before.end()) return;
        const SegmentInfo& first = *part;
        int length = 0;
        do {
            length += part++->length;
        } while (part != before.end() && length < element.length);
        const SegmentInfo& last = *(part - 1);
        element.startOffset = first.startOffset;
        element.finerStart = first.finerStart;
        element.startX = first.startX;
        element.startY = first.startY;
        element.endOffset = last.endOffset;
        element.endX = last.endX;
        element.endY = last.endY;
    }
}

}  // namespace

// Joins elements below the minimum for their colour and returns what the merging counted. The copy
// is needed because merging overwrites the parts whose edges StretchOverMerged has to look up.
int LVXOnedRowDecoder::MergeNarrowElements(int minSpace, int minBar) {
    const bool hasNarrow = std::any_of(mElements.begin(), mElements.end(), [=](const SegmentInfo& element) {
        return element.length < (element.colour == kPaper ? minSpace : minBar);
    });
    int merged = 0;
    if (hasNarrow) {
        const std::vector<SegmentInfo> before = mElements;
        merged = CountNarrowSegmentRuns(mElements, minSpace, minBar);
        StretchOverMerged(before, mElements);
    }
    int index = 0;
    for (SegmentInfo& element : mElements) element.index = index++;
    mSpanLast = index - 1;
    // Only a list with a single unit follows the new numbering. Several units would go on pointing
    // at the old elements.
    if (mUnitList.size() == 1) mDecoder->mUnits[mUnitList.front()].mLastElement = index - 1;
    return merged;
}

float LVXOnedRowDecoder::AverageWideSample(int kind, bool toFine) const { return AverageSample(WC_WIDE, kind, toFine); }

float LVXOnedRowDecoder::AverageNarrowSample(int kind, bool toFine) const {
    return AverageSample(WC_NARROW, kind, toFine);
}

// Mean over both colours (kind 2) or the first one (kind 0); -1 when nothing was measured. Industrial 2 of 5 has no
// wide spaces: what was measured as one for other formats is paper beside the code.
float LVXOnedRowDecoder::AverageSample(int column, int kind, bool toFine) const {
    if (kind != 0 && kind != 2) return -1;
    const int firstColumn = kind == 2 && mFormat == BF_INDUSTRIAL_25 ? column + 1 : column;
    float sum = 0;
    int count = 0;
    for (const auto& group : mDecoder->mWidths.samples) {
        // Kind 2 takes in the column and the one after it, kind 0 the column alone. Samples of 0
        // or less count neither in the sum nor in the divisor.
        for (int i = firstColumn; i <= column + kind / 2; ++i) {
            if (group[i] <= 0) continue;
            sum += group[i];
            ++count;
        }
    }
    if (count == 0) return -1;
    const float mean = sum / count;
    // A mean of 13 pixels on a row of 400 becomes 325 fine units.
    return toFine ? mean / GetPixelLength() * kFineRowLength : mean;
}

// Gives elementCount elements beside a second end unit fine positions at the local scale between
// the end units, instead of that of the whole row. Tags 0 and 2 work forwards from the left unit,
// 1 and 3 backwards from the right one.
void LVXOnedRowDecoder::RescaleBesideEnd(int elementCount, int tag) {
    if ((mFormat & kTelepenFormats) || (mEndStates[0] != kUnreadEnd && mEndStates[3] != kUnreadEnd)) {
        return;
    }
    const auto unitFor = [this](int end) -> const OnedUnit* {
        const int index = mSecondEndUnits[end];
        return index >= 0 ? &mDecoder->mUnits[index] : nullptr;
    };
    const OnedUnit* left = unitFor(tag == 2 ? 2 : 0);
    const OnedUnit* right = unitFor(tag == 1 ? 1 : 3);
    const SegmentInfo* before = left ? &mElements[left->mLastElement] : nullptr;
    const SegmentInfo* behind = right ? &mElements[right->mFirstElement] : nullptr;

    // Where an end has no unit, the border of the row takes its place, in fine units and in pixels
    // alike.
    const int fineFirst = before ? before->finerStart + before->finerLength + 1 : 0;
    const int fineLast = behind ? behind->finerStart - 1 : kFineRowLength;
    const int pixelFirst = before ? before->startOffset + before->length + 1 : 0;
    const int pixelLast = behind ? behind->startOffset - 1 : std::abs(mStartPoint.x - mEndPoint.x);
    const int firstElement = left ? left->mLastElement + 1 : mSpanFirst;
    const int lastElement = right ? right->mFirstElement - 1 : mSpanLast;
    // Leaves the row untouched if nothing lies between the ends or too few elements do. The loop
    // below depends on this to stay between them.
    if (pixelLast < pixelFirst || fineLast < fineFirst || lastElement - firstElement + 1 < elementCount) return;

    const float scale = static_cast<float>(fineLast - fineFirst + 1) / (pixelLast - pixelFirst + 1);
    const auto scaled = [scale](int pixels) { return static_cast<int>(std::lround(pixels * scale)); };
    const bool isForward = tag == 0 || tag == 2;
    const SegmentInfo* anchor = isForward ? before : behind;
    // Positions are measured from the anchor element, so offsets before it are negative. With a
    // scale of 25 and an anchor at pixel 100 and fine 4000, an element of 8 pixels at 92 starts at
    // 3800 and is 200 long.
    const int anchorPixel = anchor ? anchor->startOffset : 0, anchorFine = anchor ? anchor->finerStart : 0;
    const int from = isForward ? firstElement : lastElement - elementCount + 1;
    for (int i = from; i < from + elementCount; ++i) {
        SegmentInfo& element = mElements[i];
        element.finerStart = anchorFine + scaled(element.startOffset - anchorPixel);
        element.finerLength = scaled(element.length);
    }
}

}  // namespace orvane::lvx
