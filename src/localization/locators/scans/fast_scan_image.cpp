/*
 * Turns single lines of a grey image into runs of ink and paper. Each pixel is held against the
 * mean of a window that slides along its line, and equal neighbours are then cut into runs. When
 * the module size is known, the line is made binary twice, by the usual window and by one sized to
 * the modules, and a merge settles the pixels on which the two disagree. No line leaves anything
 * behind, so lines may be asked for in any order.
 */
#include "localization/locators/scans/fast_scan_image.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr uint8_t kBlack = 0, kWhite = 255;  // grey levels

struct GreyMean {
    float sum = 0;
    int count = 0;
    float Get(float fallback) const { return count > 0 ? sum / count : fallback; }
};

// Settles where two binary forms of a line contradict each other.
class LineMerge {
public:
    using Pixels = std::vector<uint8_t>;

    LineMerge(const Pixels& grey, const Pixels& byDefault, const Pixels& byModule, float moduleSize, bool isPath)
        : mGrey(grey),
          mByModule(byModule),
          mMerged(byDefault),
          mIsOpen(grey.size()),
          mModuleSize(moduleSize),
          mIsPath(isPath) {
        // Black and white pixels leave no doubt.
        for (size_t i = 0; i < grey.size(); ++i) {
            // Where both forms agree, the merged line already holds the answer; only
            // contradictions can stay open.
            if (byDefault[i] == byModule[i]) continue;
            mIsOpen[i] = grey[i] != kBlack && grey[i] != kWhite;
            if (!mIsOpen[i]) mMerged[i] = grey[i] == kBlack ? kInk : kPaper;
        }
    }

    // Goes from left to right, so a stretch can lean on those settled before it. What stays open
    // waits for SettleRest, which needs the totals of the whole line. The result is moved out, so
    // an object can run only once.
    Pixels Run() {
        const int length = static_cast<int>(mGrey.size());
        for (int first = 0; first < length;) {
            if (!mIsOpen[first]) {
                ++first;
                continue;
            }
            int end = first;
            while (end < length && mIsOpen[end]) ++end;
            SettleStretch(first, end);
            first = end;
        }
        SettleRest();
        return std::move(mMerged);
    }

private:
    void Fill(int first, int end, const std::function<uint8_t(int)>& colourAt) {
        for (int i = first; i < end; ++i) {
            mMerged[i] = colourAt(i);
            mIsOpen[i] = false;
        }
    }

    // Counts settled pixels only. For a stretch from 10 to 12, exclusive, and a reach of 2.5,
    // these are pixels 8 and 9 before it and 12 and 13 behind it.
    GreyMean MeanBeside(int first, int end, float reach, uint8_t colour) const {
        GreyMean mean;
        const int length = static_cast<int>(mGrey.size());
        const auto add = [&](int from, int to) {
            for (int i = std::max(from, 0); i < std::min(to, length); ++i) {
                if (mIsOpen[i] || mMerged[i] != colour) continue;
                mean.sum += mGrey[i];
                ++mean.count;
            }
        };
        add(static_cast<int>(std::ceil(first - reach)), first);
        add(end, static_cast<int>(std::floor(end + reach)));
        return mean;
    }

    void SettleStretch(int first, int end) {
        const int length = static_cast<int>(mGrey.size());
        // Run passes stretches of full extent, so the pixels at `first - 1` and `end` are settled
        // and their colours can be relied on here.
        const bool hasBefore = first > 0, hasBehind = end < length;
        const bool isWhole = !hasBefore && !hasBehind,
                   isEdge = hasBefore && hasBehind && mMerged[first - 1] != mMerged[end];
        // Without neighbours, or between two colours, there is no single colour to extend, so the
        // window sized to the modules decides pixel by pixel.
        if (isWhole || isEdge) return Fill(first, end, [this](int i) { return mByModule[i]; });

        const uint8_t colour = hasBefore ? mMerged[first - 1] : mMerged[end];
        const float sum = std::accumulate(mGrey.begin() + first, mGrey.begin() + end, 0.0f);
        if (!BelongsTo(colour, first, end, sum / (end - first))) return;
        GreyMean& filled = colour == kInk ? mFilledInk : mFilledPaper;
        filled.sum += sum;
        filled.count += end - first;
        Fill(first, end, [colour](int) { return colour; });
    }

    // Whether a stretch between pixels of one colour has that colour as well.
    bool BelongsTo(uint8_t colour, int first, int end, float stretch) const {
        constexpr float kBright = 200.0f;
        const float reach = mIsPath ? mModuleSize : std::max(mModuleSize / 2, 1.0f);
        float same = MeanBeside(first, end, reach, colour).Get(stretch);
        float other = 0;
        // Ink is inverted, so that for both colours a greater value means a clearer case.
        if (colour == kInk) {
            other = MeanBeside(first, end, 2 * mModuleSize, kPaper).Get(0);
            if (other == 0) other = kBright;
            stretch = 255 - stretch;
            same = 255 - same;
            other = 255 - other;
        }
        if (stretch > same) return true;
        const float difference = same - stretch, contrast = same - other;
        if (mIsPath) return same > 15 * difference;
        // On a row, paper no brighter than its neighbours stays open. Ink with neighbours at 40,
        // paper at 220 and a stretch of 60 becomes 215, 35 and 195: the difference of 20 fails the
        // first test, but the contrast of 180 exceeds both 40 and 52.5.
        return colour == kInk &&
               (same > 20 * difference || (contrast > 2 * difference && (contrast > 1.5f * other || same > kBright)));
    }

    void SettleRest() {
        constexpr int kLeastFilled = 11;
        const float darkest = mIsPath ? 55.0f : 0.0f, brightest = mIsPath ? 200.0f : 255.0f;
        // Limits come from the filled stretches if these have at least eleven pixels. The
        // fallbacks for rows, 0 and 255, are values that an open pixel never has, so they leave
        // the choice to the form made by module size.
        const float ink = mFilledInk.count >= kLeastFilled ? mFilledInk.Get(0) : darkest;
        const float paper = mFilledPaper.count >= kLeastFilled ? mFilledPaper.Get(0) : brightest;
        for (size_t i = 0; i < mGrey.size(); ++i) {
            if (mIsOpen[i]) mMerged[i] = mGrey[i] >= paper ? kPaper : mGrey[i] > ink ? mByModule[i] : kInk;
        }
    }

    const Pixels& mGrey;
    const Pixels& mByModule;
    Pixels mMerged;
    std::vector<bool> mIsOpen;
    const float mModuleSize;
    const bool mIsPath;
    GreyMean mFilledInk, mFilledPaper;
};

}  // namespace

// Width and height are those after turning. The row step is 1 for heights below 1024; 1080 rows
// give 2, and 1600 give 3.
FastScanImage::FastScanImage(const OVRef<OVMatrix>& grey, const OV_BinarizationModeSetting& setting, bool isTurned)
    : mGrey(grey),
      mIsTurned(isTurned),
      mWidth(isTurned ? grey->GetRows() : grey->GetCols()),
      mHeight(isTurned ? grey->GetCols() : grey->GetRows()),
      mRowStep(std::max(mHeight >> 9, 1)) {
    constexpr int kLeastHalfWindow = 10, kStandardCompensation = 10;
    const bool isLocal = setting.GetBinarizationMode() == BM_LOCAL;
    const int blockSize = isLocal ? std::min(mWidth - 1, setting.GetBlockSizeX()) : 0;
    // A block size below 2 makes no window. A 32nd of the width then serves to each side, 20
    // pixels for a width of 640, but at least 10.
    mHalfWindow = blockSize >= 2 ? blockSize / 2 : std::max(mWidth / 32, kLeastHalfWindow);
    mCompensation = isLocal ? setting.GetThresholdCompensation() : kStandardCompensation;
}

FastScanImage::Pixels FastScanImage::ReadGrey(const ScanLine& line) const {
    Pixels grey(line.GetLength());
    for (int i = 0; i < line.GetLength(); ++i) grey[i] = GetGrey(line.At(i));
    return grey;
}

// Ink is darker than the mean of the pixels around it. Beyond the image, and beyond a path, the line is mirrored.
FastScanImage::Pixels FastScanImage::BinarizeLine(const ScanLine& line, int halfWindow) const {
    const int length = line.GetLength();
    if (length == 0) return {};
    const int k = line.IsPath() ? std::min(halfWindow, length) : halfWindow;
    Pixels grey(length + 2 * k);
    for (int i = 0; i < static_cast<int>(grey.size()); ++i) {
        const int offset = i - k;
        if (offset >= 0 && offset < length) {
            grey[i] = GetGrey(line.At(offset));
            continue;
        }
        // Offset -1 mirrors to the first pixel and `length` to the last one. The clamp is for
        // windows that reach farther than a short piece of a row is long.
        const int mirrored = std::clamp(offset < 0 ? -1 - offset : 2 * length - 1 - offset, 0, length - 1);
        OVPoint_<int> p = line.At(mirrored);
        if (!line.IsPath()) {
            // Beside a piece of a row the image's own pixels are used while there are any, so that
            // cutting a row short doesn't shift the threshold at its ends.
            const int x = line.At(0).x + offset;
            if (x >= 0 && x < mWidth) p.x = x;
        }
        grey[i] = GetGrey(p);
    }

    const int window = 2 * k + 1;
    const float factor = 1.0f / window;
    int sum = std::accumulate(grey.begin(), grey.begin() + std::min<size_t>(window, grey.size()), 0);
    Pixels binary(length);
    for (int i = 0; i < length; ++i) {
        if (i > 0) sum += grey[i + 2 * k] - grey[i - 1];
        // With a mean of 120 and a compensation of 10, pixels below 110 are ink, so an even
        // surface stays paper.
        const int threshold = static_cast<int>(static_cast<float>(sum) * factor) - mCompensation;
        binary[i] = grey[i + k] < threshold ? kInk : kPaper;
    }
    return binary;
}

// Neighbouring runs differ in colour, and their ends are inclusive: pixels 3 to 7 give length 5
// and endOffset 7. An empty line gives no runs.
RunList FastScanImage::CutRuns(const ScanLine& line, const Pixels& binary) const {
    RunList runs;
    const int length = static_cast<int>(binary.size());
    for (int first = 0; first < length;) {
        int end = first;
        while (end < length && binary[end] == binary[first]) ++end;
        SegmentInfo& run = runs.emplace_back();
        run.index = static_cast<int>(runs.size()) - 1;
        run.length = end - first;
        run.startOffset = first;
        run.endOffset = end - 1;
        run.colour = binary[first];
        const OVPoint_<int> start = line.At(first), last = line.At(end - 1);
        run.startX = start.x;
        run.startY = start.y;
        run.endX = last.x;
        run.endY = last.y;
        first = end;
    }
    return runs;
}

RunList FastScanImage::GetRuns(const ScanLine& line) const { return CutRuns(line, BinarizeLine(line, mHalfWindow)); }

RunList FastScanImage::GetMergedRuns(const ScanLine& line, float moduleSize) const {
    constexpr double kModulesInWindow = 1.5;
    // Used as half a window: modules of 4 pixels give 6 to each side, 13 in all. If not even one
    // pixel comes out, both forms use the usual window and agree everywhere.
    const int moduleWindow = static_cast<int>(moduleSize * kModulesInWindow);
    const Pixels byDefault = BinarizeLine(line, mHalfWindow),
                 byModule = BinarizeLine(line, moduleWindow >= 1 ? moduleWindow : mHalfWindow);
    return CutRuns(line, LineMerge(ReadGrey(line), byDefault, byModule, moduleSize, line.IsPath()).Run());
}

RunList FastScanImage::GetZoneRunsOnLine(int row, int firstX, int endX, int targetX, float moduleSize) const {
    const ScanLine line(row, std::max(firstX, 0), std::min(endX, mWidth));
    return FindBarcodeSpan(GetMergedRuns(line, moduleSize), targetX);
}

}  // namespace orvane::lvx
