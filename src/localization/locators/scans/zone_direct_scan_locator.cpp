/*
 * Searches one row of the binary image for signs of barcodes and hands promising places to the
 * locator of the code family. RowScan cuts the row into runs of one colour, moves a window over
 * them and tries the families in a fixed order; the first locator that agrees ends the scan. The
 * returned code tells which family it was, and GetFamilyZone fetches the zone that this locator
 * holds. Locators exist only for the formats chosen at construction, so a null one means that its
 * family is skipped. The list of run starts belongs to the owner and is refilled by each scan.
 */
#include "localization/locators/scans/zone_direct_scan_locator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using Code = DirectScanHitCode;
constexpr int kRingRuns = 8;
constexpr int kLeastSpan = 15;  // ink must begin that far before the end of the span
constexpr float kClearPattern = 0.8f, kEvenRuns = 0.85f;

// One of these bits is enough for the constructor to create the linear locator.
constexpr uint64_t kDataBarFormats = BF_GS1_DATABAR | BF_GS1_COMPOSITE;
constexpr uint64_t kFormatsOfBarScans = kLinearFormatMask | kDataBarFormats | BF_PHARMACODE_ONE_TRACK;

// Likeness of five or seven runs to the bull's-eye of an Aztec code: 1:1:7:1:1 beside its centre, 1:1:1:5:1:1:1 a row
// on.
template <size_t kRuns>
float GetBullsEyeScore(const std::array<int, kRuns>& runs) {
    // Both forms add up to 11 modules: five runs leave 12 - 5 = 7 for the middle one, seven runs
    // leave 5.
    constexpr int kModules = 11, kMiddleModules = kModules + 1 - static_cast<int>(kRuns);
    int width = 0;
    for (int run : runs) width += run;
    const float unit = static_cast<float>(width) / kModules;
    float sum = 0;
    for (size_t i = 0; i < kRuns; ++i) {
        sum += WidthLikeness(static_cast<float>(runs[i]), i == kRuns / 2 ? kMiddleModules * unit : unit);
    }
    return sum / kRuns;
}

}  // namespace

// The runs of one row between two columns, from the first ink on.
class LVX_BarcodeZoneDirectScanLocator::RowScan {
public:
    RowScan(LVX_BarcodeZoneDirectScanLocator& owner, int row, int x0, int x1, bool rotated)
        : mOwner(owner),
          mBinary(*owner.mImage->GetBinaryImage()),
          mPixels(mBinary.ptr(row)),
          mStarts(owner.mRunStarts),
          mRow(row),
          mFirstX(x0),
          mLastX(x1),
          mRotated(rotated) {}

    // EvaluateRuns changes x: a column to go on from after a regular pattern, or -1 when the row
    // is done. That column lies behind the runs just passed, so the loop advances; if it is beyond
    // the span, CutRuns ends the scan.
    Code Run() {
        int x = mFirstX;
        while (true) {
            x = CutRuns(x);
            if (x < 0) return Code::kNothing;
            const Code code = EvaluateRuns(x);
            if (code != Code::kNothing || x < 0) return code;
        }
    }

private:
    struct Widest {
        int width = 0, index = 0;  // of equal ones the newest
    };

    // Fills the list of runs from the first ink on and answers where it begins, -1 when little is left of the span.
    int CutRuns(int x) {
        while (x <= mLastX && mPixels[x] != kInk) ++x;
        // In a span from 0 to 100, ink that begins at 84 is still examined, while at 85 the scan
        // ends.
        if (x - mFirstX >= mLastX - mFirstX - kLeastSpan) return -1;
        mStarts.clear();
        // Starting with 0 makes the first ink pixel open run 0. Ink therefore has the even
        // indices, on which IsInk relies.
        uint8_t colour = 0;
        for (int i = x; i <= mLastX; ++i) {
            if (mPixels[i] == colour) continue;
            colour = mPixels[i];
            mStarts.push_back(i);
        }
        // The closing entry gives the last run its width and is why RunCount is one less than the
        // size of the list.
        mStarts.push_back(mLastX + 1);
        mRunsSinceLinearTest = 0;
        return x;
    }

    int RunCount() const { return static_cast<int>(mStarts.size()) - 1; }
    // A run behind the last has width 0, so windows may reach past the end of the list.
    int WidthOf(int run) const { return run < RunCount() ? mStarts[run + 1] - mStarts[run] : 0; }
    // Clamps the end of the window but not its start, so `first` must not be greater than
    // RunCount().
    int WidthOf(int first, int count) const { return mStarts[std::min(first + count, RunCount())] - mStarts[first]; }
    static bool IsInk(int run) { return run % 2 == 0; }
    // The index counts from `first`, not from the start of the row.
    Widest WidestOf(int first, int count) const {
        Widest widest;
        for (int i = first; i < first + count; ++i) {
            if (WidthOf(i) >= widest.width) widest = {WidthOf(i), i - first};
        }
        return widest;
    }
    template <size_t kRuns>
    std::array<int, kRuns> RunsFrom(int first) const {
        std::array<int, kRuns> runs;
        for (size_t i = 0; i < kRuns; ++i) runs[i] = WidthOf(first + static_cast<int>(i));
        return runs;
    }

    // Looks at eight runs at a time. When a regular pattern without a code was passed, `next` tells where to go on;
    // else it becomes -1.
    Code EvaluateRuns(int& next) {
        constexpr int kFinderRuns = 5;
        next = -1;
        // Finder and postal patterns are tried from ink, module patterns from paper, the others
        // from both. An earlier check that finds something keeps the later ones from running.
        for (int first = 0; first + kFinderRuns <= RunCount(); ++first) {
            const Widest widestOfFive = WidestOf(first, 5), widestOfEight = WidestOf(first, kRingRuns);
            Code code = IsInk(first) ? CheckFinderPattern(first, widestOfFive) : Code::kNothing;
            // Behind the last run of the span only finder patterns and the rest of a linear code are looked for.
            const bool hasRunBehind = first + kRingRuns < RunCount();
            // With 20 runs, starts 0 to 11 have a run behind their window, 12 is the end, and 13
            // to 15 get just the finder check. A row of five to seven runs counts as its own end
            // at start 0.
            const bool isAtEnd = !hasRunBehind && (first + kRingRuns == RunCount() || first == 0);
            if (code == Code::kNothing && hasRunBehind) code = CheckPdf417(first, widestOfEight);
            if (code == Code::kNothing && hasRunBehind && IsInk(first)) code = CheckPostal(first);
            if (code == Code::kNothing && (hasRunBehind || isAtEnd)) code = CheckLinear(first, widestOfEight, isAtEnd);
            if (code == Code::kNothing && hasRunBehind && !IsInk(first)) {
                code = CheckModules(first, widestOfFive, next);
                // The list is of no more use here, as the caller cuts the runs anew from `next`.
                if (next >= 0) return code;
            }
            if (code != Code::kNothing) return code;
        }
        return Code::kNothing;
    }

    Code CheckFinderPattern(int first, const Widest& widest) {
        // The widest run has to be the middle one of the five, as in 1:1:3:1:1.
        if (widest.index != 2 || !(mOwner.mQr || mOwner.mMaxiCode) || !IsFinderPattern(first, widest)) {
            return Code::kNothing;
        }
        const int x = mStarts[first], width = WidthOf(first, 5);
        // QR goes first; when it refuses, MaxiCode gets the same runs. The last column passed is
        // inclusive.
        if (mOwner.mQr && mOwner.mQr->CheckAt(mRow, x, x + width - 1)) return Code::kQr;
        return CheckMaxiCode(first);
    }

    bool IsFinderPattern(int first, const Widest& widest) const {
        constexpr float kLeastMiddle = 0.74f;
        // The middle should take 3 of 7 parts, with 0.7 of a part allowed either way: widths 3, 3,
        // 9, 3, 3 give 9 / 21 = 0.43, between 0.33 and 0.53.
        const float share = static_cast<float>(widest.width) / WidthOf(first, 5);
        return share > 2.3f / 7 && share < 3.7f / 7 &&
               ScoreFinderRuns(RunsFrom<5>(first), kLeastMiddle) >= kClearPattern;
    }

    Code CheckMaxiCode(int first) {
        const int centre = mStarts[first + 2] + WidthOf(first + 2) / 2;
        const bool isFound = mOwner.mMaxiCode && mOwner.mMaxiCode->CheckBullsEyeAt(centre, mRow, WidthOf(first, 5));
        return isFound ? Code::kMaxiCode : Code::kNothing;
    }

    Code CheckPdf417(int first, const Widest& widest) {
        // The start and stop patterns have their widest bar at one end, which comes last when the
        // code is read backwards. The reversed form begins with paper, so this check isn't limited
        // to ink.
        if (!mOwner.mPdf417 || (widest.index != 0 && widest.index != kRingRuns - 1)) return Code::kNothing;
        const StartStopPattern pattern = JudgePDF417StartStop(RunsFrom<kRingRuns>(first), mStarts[first]);
        if (pattern.code == Code::kNothing) return Code::kNothing;
        return mOwner.mPdf417->LocateFromPattern(pattern, mRow, widest.width) ? pattern.code : Code::kNothing;
    }

    // Compares four runs of one colour with their own mean. CheckPostal calls it for the bars and,
    // one run on, for the spaces.
    float EvennessOf(int first) const {
        float unit = 0, sum = 0;
        for (int i = 0; i < kRingRuns; i += 2) unit += WidthOf(first + i) / 4.0f;
        for (int i = 0; i < kRingRuns; i += 2) sum += WidthLikeness(static_cast<float>(WidthOf(first + i)), unit);
        return sum / 4;
    }

    Code CheckPostal(int first) {
        constexpr float kWidestBar = 0.3f;
        if (!mOwner.mPostal) return Code::kNothing;
        int ink = 0, widest = 0;
        for (int i = first; i < first + kRingRuns; i += 2) {
            ink += WidthOf(i);
            widest = std::max(widest, WidthOf(i));
        }
        // Four equal bars hold a quarter of the ink each, so 0.3 leaves little room: 3, 3, 3, 3
        // pass with 3 against 3.6, while 3, 3, 3, 5 fail with 5 against 4.2.
        if (kWidestBar * ink < widest || EvennessOf(first) < kEvenRuns || EvennessOf(first + 1) < kEvenRuns) {
            return Code::kNothing;
        }
        const int x = mStarts[first];
        if (!mOwner.mPostal->Locate(mRow, x, x + WidthOf(first, kRingRuns) - 1)) return Code::kNothing;
        const OVQuadPoints& vertices = mOwner.mPostal->currentZone->GetVertices();
        // A zone that lies wholly to the left of the span is refused, although the locator
        // accepted it.
        return std::any_of(vertices.begin(), vertices.end(), [this](const auto& v) { return v.x >= mFirstX; })
                   ? Code::kPostal
                   : Code::kNothing;
    }

    // Now and then while the runs may belong to a code, and where such a stretch ends.
    Code CheckLinear(int first, const Widest& widest, bool isAtEnd) {
        constexpr int kLeastWideRun = 10, kTestEvery = 16, kTestStackedEvery = 8;
        constexpr float kWideShare = 0.35f;
        // Leaves before the counter is touched, so it stays 0 without a linear locator.
        if (!mOwner.mLinear) return Code::kNothing;
        // A run that is wide both in pixels and as a share of the window marks the end of a
        // possible code.
        const bool isWide = widest.width >= kLeastWideRun && widest.width >= kWideShare * WidthOf(first, kRingRuns);
        bool isDue = false;
        if (!isWide && !isAtEnd) {
            ++mRunsSinceLinearTest;
            // The counter isn't reset by a test within a stretch. After 40 narrow windows there
            // were tests at 16 and 32, and the wide run behind them causes a third, since 40 is a
            // fitting length.
            isDue = mRunsSinceLinearTest % (mOwner.mLinear->IsStacked() ? kTestStackedEvery : kTestEvery) == 0;
        } else {
            isDue = HasLinearLength(mRunsSinceLinearTest);
            mRunsSinceLinearTest = 0;
        }
        return isDue ? TryOneDFromRuns(first) : Code::kNothing;
    }
    static bool HasLinearLength(int runs) { return runs >= 10 && runs <= 310; }

    DirectScanRunWindow MakeWindow(int first, bool doubtful) const {
        return {RunsFrom<kRingRuns>(first),
                WidthOf(first, DirectScanRunWindow::kRuns),
                0,
                mStarts[first],
                mRow,
                IsInk(first),
                doubtful};
    }

    // Bars and spaces of a code fill about the same room.
    Code TryOneDFromRuns(int first) {
        constexpr float kMostPairRatio = 5.0f, kDoubtfulPairRatio = 0.3125f;
        int ink = 0, paper = 0, badPairs = 0;
        bool isDoubtful = false;
        for (int i = first; i < first + DirectScanRunWindow::kRuns; i += 2) {
            const int bar = WidthOf(IsInk(first) ? i : i + 1), space = WidthOf(IsInk(first) ? i + 1 : i);
            ink += bar;
            paper += space;
            // Adding 1 avoids a division by zero and softens the ratio of thin runs. Bar 2 and
            // space 10 give 3 / 11 = 0.27, which is doubtful; bar 1 and space 10 give 0.18, a bad
            // pair.
            const float ratio = (bar + 1.0f) / (space + 1.0f);
            if (ratio > kMostPairRatio || ratio < 1 / kMostPairRatio) {
                ++badPairs;
            } else if (ratio < kDoubtfulPairRatio) {
                isDoubtful = true;
            }
        }
        // One bad pair is tolerated. The test for paper also protects the division below.
        if (badPairs >= 2 || paper == 0) return Code::kNothing;
        const float ratio = static_cast<float>(ink) / paper;
        // Ink 10 and paper 30 give 0.33, too little by itself but enough for a second look with
        // the runs before. Paper 50 gives 0.2 and is refused at once.
        if (ratio > 4.0f || ratio < 1 / 2.45f) {
            if (ratio > 5.0f || ratio < 1 / 4.05f || !IsBalancedWithRunsBefore(first, ink, paper))
                return Code::kNothing;
            isDoubtful = true;
        }
        // Doubt is passed on only for rotated scans; in others the window counts as sound.
        const bool isFound = mOwner.mLinear->Locate(MakeWindow(first, mRotated && (badPairs > 0 || isDoubtful)));
        return isFound ? Code::kLinear : Code::kNothing;
    }

    // With six more runs to the left, or as many as there are.
    bool IsBalancedWithRunsBefore(int first, int ink, int paper) const {
        // Walks over the pixels instead of the run list, so it can go left of the span, down to
        // column 0. If 12 ink and 6 paper are added to 10 and 30, the ratio rises from 0.33 to
        // 0.61 and passes.
        int x = mStarts[first] - 1;
        for (int run = 0; run < DirectScanRunWindow::kRuns && x >= 0; ++run) {
            const uint8_t colour = mPixels[x];
            for (; x >= 0 && mPixels[x] == colour; --x) ++(colour == kInk ? ink : paper);
        }
        const float ratio = static_cast<float>(ink) / paper;
        return ratio <= 4.0f && ratio >= 1 / (mRotated ? 2.0f : 2.7f);
    }

    // Runs of about one module: rings of a bull's-eye, or a timing edge.
    Code CheckModules(int first, const Widest& widest, int& next) {
        const bool mayHaveRings = mOwner.mAztec || mOwner.mMaxiCode;
        if ((!mayHaveRings && !mOwner.mDataMatrix && !mOwner.mLinear) || widest.width <= 1) return Code::kNothing;
        // Wide runs may differ by a quarter, narrow ones by a fixed number of pixels: 16 allows 4,
        // 8 allows 3 and 4 allows 2.
        const int tolerance = widest.width >= 6 ? std::max(widest.width / 4, 3) : 2;
        const int width = WidthOf(first, 5);
        // Compares the widest run with the rounded mean of the five. For 3, 3, 21, 3, 3 that is 21
        // against 7 with a tolerance of 5, so the runs aren't modules of one size but may cross
        // the middle of a bull's-eye.
        if (std::abs(widest.width - static_cast<int>(width * 0.2f + 0.5f)) > tolerance) {
            return mayHaveRings ? CheckBullsEye(first, widest) : Code::kNothing;
        }
        for (int run : {first + 5, first + 6}) {
            if (std::abs(WidthOf(run) - widest.width) > tolerance) return Code::kNothing;
        }
        float likeness = 0;
        for (int i = 0; i < 5; ++i) likeness += WidthLikeness(static_cast<float>(WidthOf(first + i)), width / 5.0f);
        return likeness / 5 >= kEvenRuns ? CheckModuleTrain(first, widest.width, tolerance, next) : Code::kNothing;
    }

    Code CheckBullsEye(int first, const Widest& widest) {
        constexpr int kFinderModules = 7, kRingModules = 11;
        // Three shapes are accepted: a middle of 3 in 7 modules, of 7 in 11, or of 5 in 11 over
        // seven runs. The width stays 0 when none fits, which skips the Aztec check.
        const bool isFinder = widest.index == 2 && IsFinderPattern(first, widest);
        int width = 0, modules = 0;
        double stretch = 0.5;
        if (isFinder) {
            width = WidthOf(first, 5);
            modules = kFinderModules;
        } else if (widest.index == 2) {
            const float share = static_cast<float>(widest.width) / WidthOf(first, 5);
            if (share > 5.9f / kRingModules && share < 8.1f / kRingModules &&
                GetBullsEyeScore(RunsFrom<5>(first)) >= kClearPattern) {
                width = WidthOf(first, 5);
                modules = kRingModules;
                stretch = 0.7;
            }
        } else if (widest.index == 3) {
            const float share = static_cast<float>(widest.width) / WidthOf(first, 7);
            if (share > 3.9f / kRingModules && share < 6.1f / kRingModules &&
                GetBullsEyeScore(RunsFrom<7>(first)) >= kClearPattern) {
                width = WidthOf(first, 7);
                modules = kRingModules;
            }
        }
        if (mOwner.mAztec && width > 0) {
            const float moduleSize = static_cast<float>(width) / modules;
            // The middle of the columns covered: a start of 10 and a width of 7 give 13. A module
            // size of 3 reaches 12 rows up and down before the line is stretched.
            const int centre = (2 * mStarts[first] + width - 1) / 2, reach = static_cast<int>(4 * moduleSize + 0.5f);
            OV_LineSegmentEnhanced vertical({centre, mRow - reach}, {centre, mRow + reach});
            vertical.StretchLength(LSPA_MIDDLE, stretch, LSLTM_FRACTION);
            if (mOwner.mAztec->CheckBullsEye(vertical, moduleSize)) return Code::kAztec;
        }
        // MaxiCode is tried after Aztec has refused, and only for the shape with 3 of 7 modules.
        return isFinder ? CheckMaxiCode(first) : Code::kNothing;
    }

    ModuleTrain FollowTrain(int first, int module, int tolerance, int& deviation) const {
        ModuleTrain train;
        train.row = mRow;
        train.firstX = mStarts[first];
        for (int i = 0; i < ModuleTrain::kLeastRuns; ++i) train.runs.push_back(WidthOf(first + i));
        // Needs a start for the run behind the first kLeastRuns. CheckModules is reached only when
        // more than eight runs follow from `first`.
        int x = mStarts[first + ModuleTrain::kLeastRuns];
        const int columns = mBinary.GetCols();
        deviation = 0;
        // Goes on over the pixels to the edge of the image, so a train may end beyond the span
        // that was asked for.
        while (x < columns) {
            int end = x;
            while (end < columns && mPixels[end] == mPixels[x]) ++end;
            // One pixel more is allowed than for the first runs: with module 4 and tolerance 2 a
            // run of 7 still belongs to the train, and one of 8 ends it.
            if (std::abs(end - x - module) > tolerance + 1) break;
            train.runs.push_back(end - x);
            // Sums up only the runs added here, so CheckModuleTrain can compare it with their
            // number.
            deviation += std::abs(end - x - module);
            x = end;
        }
        train.lastX = x - 1;
        train.moduleSize = static_cast<float>(x - train.firstX) / train.runs.size();
        return train;
    }

    Code CheckModuleTrain(int first, int module, int tolerance, int& next) {
        constexpr int kLeastOfDataMatrix = 3, kMostOfAztec = 41, kLeastOfMaxiCode = 2, kLeastOfLongTrain = 8;
        int deviation = 0;
        const ModuleTrain train = FollowTrain(first, module, tolerance, deviation);
        const int extra = train.GetExtraRuns();
        if (mOwner.mDataMatrix && extra >= kLeastOfDataMatrix && mOwner.mDataMatrix->LocateFromTrain(train)) {
            return Code::kDataMatrix;
        }
        if (mOwner.mAztec && extra <= kMostOfAztec && mOwner.mAztec->CheckModuleTrain(train)) return Code::kAztec;
        if (mOwner.mMaxiCode && extra >= kLeastOfMaxiCode && mOwner.mMaxiCode->CheckModuleTrain(train)) {
            return Code::kMaxiCode;
        }
        // The train didn't go on, so `next` stays -1 and the scan continues with the following
        // run.
        if (extra == 0) return Code::kNothing;
        // Regular means at most one pixel of deviation for each extra run on average. With 12
        // extra runs a deviation of 5 is regular, while 20 is not and may come from the bars of a
        // linear code.
        const bool isRegular = extra >= kLeastOfLongTrain && deviation <= extra;
        if (mOwner.mLinear && !isRegular && HasLinearLength(mRunsSinceLinearTest + extra)) {
            return mOwner.mLinear->Locate(MakeWindow(first, false)) ? Code::kLinear : Code::kNothing;
        }
        // Jumps over the whole train; otherwise the scan would begin a new train at its later runs
        // again.
        next = train.lastX + 1;
        return Code::kNothing;
    }

    LVX_BarcodeZoneDirectScanLocator& mOwner;
    const OVMatrix& mBinary;
    const uint8_t* mPixels;
    // Refers to the owner's list, so two scans of one owner must not run at the same time.
    std::vector<int>& mStarts;  // first columns of the runs, and of what follows them
    const int mRow, mFirstX, mLastX;
    const bool mRotated;
    // Narrow windows since the last wide one; CutRuns and wide runs set it back to 0.
    int mRunsSinceLinearTest = 0;
};

LVX_BarcodeZoneDirectScanLocator::LVX_BarcodeZoneDirectScanLocator(const OVRef<OVContourImg>& image, uint64_t formats,
                                                                   bool isOneDStacked,
                                                                   const BarcodeSizeSettings* sizeSettings)
    : mImage(image) {
    if (formats & (BF_QR_CODE | BF_MICRO_QR)) mQr = MakeOVRefOfObject<LVXQRDirectScanLocator>(image);
    if (formats & BF_PDF417) mPdf417 = MakeOVRefOfObject<LVXPDF417DirectScanLocator>(image);
    if (formats & kFormatsOfBarScans) {
        const LinearScanOptions options{(formats & (BF_PDF417 | BF_GS1_COMPOSITE)) != 0,
                                        (formats & kDataBarFormats) != 0, isOneDStacked};
        mLinear = MakeOVRefOfObject<LVX1DDirectScanLocator>(image, options);
    }
    if (formats & BF_DATAMATRIX) mDataMatrix = MakeOVRefOfObject<LVXDMDirectScanLocator>(image, sizeSettings);
    if (formats & BF_AZTEC) mAztec = MakeOVRefOfObject<LVXAztecDirectScanLocator>(image);
    if (formats & BF_MAXICODE) mMaxiCode = MakeOVRefOfObject<LVXMaxicodeDirectScanLocator>(image);
    // The postal locator depends on the format mask of the image, not on `formats` like the
    // others.
    if (image->formatMask & BF_POSTALCODE) mPostal = MakeOVRefOfObject<LVXPostCodeDirectScanLocator>(image);
}

std::vector<LVXDirectScanLocatorBase*> LVX_BarcodeZoneDirectScanLocator::GetLocators() const {
    // The pointers don't own the locators. SetImage and ClearFamilyZones reach them through this
    // list, so a new family has to be added here too.
    std::vector<LVXDirectScanLocatorBase*> locators{mQr.get(),    mPdf417.get(),   mLinear.get(), mDataMatrix.get(),
                                                    mAztec.get(), mMaxiCode.get(), mPostal.get()};
    std::erase(locators, nullptr);
    return locators;
}

// The set of locators stays as the constructor chose it; only their image changes.
void LVX_BarcodeZoneDirectScanLocator::SetImage(const OVRef<OVContourImg>& image) {
    mImage = image;
    for (LVXDirectScanLocatorBase* locator : GetLocators()) locator->image = image;
}

DirectScanHitCode LVX_BarcodeZoneDirectScanLocator::ScanRows(int row, int x0, int x1, bool rotated) {
    // The span is cut to the image before it is tested: -5 to 700 becomes 0 to 639 at a width of
    // 640. A span wholly outside ends up with x0 > x1 and finds nothing.
    x0 = std::max(x0, 0);
    x1 = std::min(x1, mImage->GetWidth() - 1);
    if (row < 0 || row >= mImage->GetHeight() || x0 > x1) return Code::kNothing;
    return RowScan(*this, row, x0, x1, rotated).Run();
}

OVRef<LVX_CodeArea> LVX_BarcodeZoneDirectScanLocator::GetFamilyZone(DirectScanHitCode code) const {
    const LVXDirectScanLocatorBase* locator = nullptr;
    switch (code) {
        case Code::kLinear:
            locator = mLinear.get();
            break;
        case Code::kQr:
            locator = mQr.get();
            break;
        // The four results of PDF417 differ in pattern and direction but share one locator.
        case Code::kPdf417Start:
        case Code::kPdf417Stop:
        case Code::kPdf417StartReversed:
        case Code::kPdf417StopReversed:
            locator = mPdf417.get();
            break;
        case Code::kAztec:
            locator = mAztec.get();
            break;
        case Code::kDataMatrix:
            locator = mDataMatrix.get();
            break;
        case Code::kMaxiCode:
            locator = mMaxiCode.get();
            break;
        case Code::kPostal:
            locator = mPostal.get();
            break;
        case Code::kNothing:
            break;
    }
    // Empty for kNothing and for a family without a locator, so callers have to test the result.
    return locator ? locator->currentZone : OVRef<LVX_CodeArea>();
}

void LVX_BarcodeZoneDirectScanLocator::ClearFamilyZones() {
    for (LVXDirectScanLocatorBase* locator : GetLocators()) locator->ClearZones();
}

void LVX_BarcodeZoneDirectScanLocator::SetFoundRegions(const Regions* regions) {
    if (mQr) mQr->foundRegions = regions;
}

LVX_BarcodeZoneDirectScanLocator::Regions* LVX_BarcodeZoneDirectScanLocator::GetLinearBandList() {
    // The list is offered only when linear codes and PDF417 are both searched for. It is part of
    // the linear locator and must not be used after that is gone.
    return mLinear && mPdf417 ? &mLinear->excludedRegions : nullptr;
}

std::array<uint8_t, 4>* LVX_BarcodeZoneDirectScanLocator::GetDataMatrixEdgeFlags() {
    // Points into the Data Matrix locator, so writing through it changes the locator's own state;
    // null when that family isn't searched for.
    return mDataMatrix ? &mDataMatrix->orientation : nullptr;
}

}  // namespace orvane::lvx
