/*
 * Finds the four borders of a MaxiCode symbol around a known bull's-eye centre. Tilts measured on
 * the grey picture set the direction of each border; a line with that tilt starts some modules
 * away from the centre and walks outwards over the binary picture until it has left the ink. The
 * four lines are then intersected. A straight symbol gives a crop rectangle, a tilted one a
 * perspective transform that spreads it over the picture.
 */
#include "matrix/maxicode/maxicode_borders.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "matrix/maxicode/maxicode_tilts.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/angles.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// What a line across the whole picture shows.
class LineProbe {
public:
    explicit LineProbe(const OVMatrix& binary) : mBinary(binary) {}

    int CountInk(const OV_LineSegmentEnhanced& line) {
        Read(line);
        return static_cast<int>(std::count(mPixels.begin(), mPixels.end(), kInk));
    }
    // The longest unbroken stretch of paper as a share of the line, 0 if the line has no pixels to
    // read.
    float LongestZeroRunRatio(const OV_LineSegmentEnhanced& line) {
        Read(line);
        int longest = 0, run = 0;
        for (uint8_t pixel : mPixels) {
            run = pixel == 0 ? run + 1 : 0;
            longest = std::max(longest, run);
        }
        return mPixels.empty() ? 0 : static_cast<float>(longest) / mPixels.size();
    }
    int CountModuleRuns(const OV_LineSegmentEnhanced& line, float pitch) {
        Read(line);
        int count = 0, run = 0;
        for (uint8_t pixel : mPixels) {
            if (pixel == kInk) {
                ++run;
                continue;
            }
            // With a pitch of 10, ink runs of 6 to 15 pixels count as modules. A run is only
            // counted when paper ends it, so one that reaches the end of the line is left out.
            count += run > MathUtils::truncate(0.5 * pitch) && run < MathUtils::truncate(1.5 * pitch + 1);
            run = 0;
        }
        return count;
    }

private:
    // Each query refills the same buffers, so the pixels of one line are gone once the next is
    // read. Fewer than two pixels inside the picture count as none.
    void Read(const OV_LineSegmentEnhanced& line) {
        mPixels.clear();
        OV_LineSegmentEnhanced whole;
        OVLineSegmentAlgorithm::FitLine(whole, {line.GetStartPoint(), line.GetEndPoint()}, mBinary.GetCols(),
                                        mBinary.GetRows());
        whole.Pixelate(mPoints);
        for (const OVPoint_<int>& p : mPoints) {
            if (mBinary.isValidPoint(p)) mPixels.push_back(mBinary.ptr(p.y)[p.x]);
        }
        if (mPixels.size() < 2) mPixels.clear();
    }

    const OVMatrix& mBinary;
    std::vector<OVPoint_<int>> mPoints;
    std::vector<uint8_t> mPixels;
};

// Moves a border line from the bull's-eye outwards until it leaves the symbol.
class BorderWalk {
public:
    // The walk goes in steps of one module across the border, while the pitch along it serves to
    // recognise modules on the line. The picture is held by reference and must outlive the walk.
    BorderWalk(const OVMatrix& binary, int outward, float pitchAcross, float pitchAlong)
        : mProbe(binary),
          mBinary(binary),
          mOutward(outward),
          mStep(std::max(1, MathUtils::truncate(pitchAcross))),
          mSymbolEnd(MathUtils::truncate(pitchAcross * 10)),
          mPitchAlong(pitchAlong) {}

    // Blank lines also occur inside a symbol, so an empty line counts as the end only after more
    // than ten modules, or if the lines half a step, one step and one and a half steps further out
    // are empty too. After eleven modules the walk stops in any case.
    OV_LineSegmentEnhanced Run(OV_LineSegmentEnhanced line) {
        constexpr float kMostlyPaper = 0.5f;
        const int limit = DistanceToImageBorder(line), far = mSymbolEnd * 11 / 10;
        for (int moved = mStep; moved < limit; moved += mStep) {
            Move(line, mStep);
            if (moved >= far) {
                const bool isOnModules =
                    mProbe.LongestZeroRunRatio(line) < kMostlyPaper && mProbe.CountModuleRuns(line, mPitchAlong) > 2;
                // A line that still shows modules and no long stretch of paper lies on the outer
                // row, so it moves one pixel further out.
                if (isOnModules) Move(line, 1);
                return line;
            }
            if (!IsEmpty(line)) continue;
            const bool isBehindSymbol =
                moved > mSymbolEnd ||
                (IsEmptyAhead(line, mStep / 2) && IsEmptyAhead(line, mStep) && IsEmptyAhead(line, 3 * mStep / 2));
            if (isBehindSymbol && StepBackToInk(line)) return line;
        }
        // Near the edge of the picture a whole step no longer fits. With a limit of 45 and a step
        // of 10, the loop stops at 40 and up to 4 single pixels remain.
        for (int rest = (limit - 1) % mStep; rest > 0 && !IsEmpty(line); --rest) Move(line, 1);
        return line;
    }

private:
    // Measured from the end of the line that lies further back, so a slanted line may go on until
    // its last end would leave the picture.
    int DistanceToImageBorder(const OV_LineSegmentEnhanced& line) const {
        const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
        switch (mOutward) {
            case 0:
                return mBinary.GetCols() - std::min(a.x, b.x);
            case 90:
                return mBinary.GetRows() - std::min(a.y, b.y);
            case 180:
                return std::max(a.x, b.x) + 1;
            default:
                return std::max(a.y, b.y) + 1;
        }
    }
    void Move(OV_LineSegmentEnhanced& line, int outwards) const { line.TranslateBasedOnAngle(mOutward, outwards); }
    // Empty allows for a few specks: with a step of 12, fewer than 3 ink pixels on the whole line.
    bool IsEmpty(const OV_LineSegmentEnhanced& line) { return mProbe.CountInk(line) * kInk < mStep * kInk / 4; }
    bool IsEmptyAhead(OV_LineSegmentEnhanced line, int distance) {
        Move(line, distance);
        return IsEmpty(line);
    }
    // False, a step further in, when there is none.
    bool StepBackToInk(OV_LineSegmentEnhanced& line) {
        // Goes back pixel by pixel to the first line with more than a quarter step of ink, then
        // one pixel out again, so that the border lies just outside the symbol.
        for (int i = 0; i < mStep; ++i) {
            Move(line, -1);
            if (mProbe.CountInk(line) * kInk <= mStep * kInk / 4) continue;
            Move(line, 1);
            return true;
        }
        return false;
    }

    LineProbe mProbe;
    const OVMatrix& mBinary;
    const int mOutward;  // degrees
    const int mStep;
    const int mSymbolEnd;  // pixels that a line of a whole symbol moves
    const float mPitchAlong;
};

class BorderFinder {
public:
    BorderFinder(const OVMatrix& binary, const OVPoint_<int>& centre, const OVPoint_<float>& pitch)
        : mBinary(binary), mCentre(centre), mPitch(pitch) {}

    // `rows` above (negative) or below the bull's-eye.
    OV_LineSegmentEnhanced FindRowBorder(int tilt, int rows) const {
        const double slope = TangentOf(tilt);
        const auto at = [&](int x) {
            return OVPoint_<int>(x, RoundFloat(mCentre.y + (x - mCentre.x) * slope + rows * mPitch.y));
        };
        return BorderWalk(mBinary, rows < 0 ? 270 : 90, mPitch.y, mPitch.x).Run({at(0), at(mBinary.GetCols() - 1)});
    }
    OV_LineSegmentEnhanced FindColumnBorder(int tilt, int columns) const {
        const double slope = TangentOf(tilt);
        const auto at = [&](int y) {
            // The minus sign makes a column border perpendicular to a row border of the same tilt,
            // as y grows downwards.
            return OVPoint_<int>(RoundFloat(mCentre.x - (y - mCentre.y) * slope + columns * mPitch.x), y);
        };
        return BorderWalk(mBinary, columns < 0 ? 180 : 0, mPitch.x, mPitch.y).Run({at(0), at(mBinary.GetRows() - 1)});
    }

private:
    static double TangentOf(int degrees) { return std::tan(ToRadians(degrees)); }
    static int RoundFloat(double value) { return MathUtils::round(static_cast<float>(value)); }

    const OVMatrix& mBinary;
    const OVPoint_<int> mCentre;
    const OVPoint_<float> mPitch;
};

}  // namespace

MaxiCodeBorders FitMaxiCodeBorders(const OVMatrix& grey, const OVMatrix& binary, const OVPoint_<int>& centre,
                                   const OVPoint_<float>& pitch) {
    const BorderTilts tilts = MeasureBorderTilts(grey, centre, pitch);
    const BorderFinder finder(binary, centre, pitch);
    // The walks start 7 rows above and below the centre, and 5 columns to the left and 6 to the
    // right of it, so the bull's-eye itself isn't crossed on the way out.
    const OV_LineSegmentEnhanced top = finder.FindRowBorder(tilts.top, -7),
                                 bottom = finder.FindRowBorder(tilts.bottom, 7);
    const OV_LineSegmentEnhanced left = finder.FindColumnBorder(tilts.left, -5),
                                 right = finder.FindColumnBorder(tilts.right, 6);

    std::array<OVPoint_<float>, 4> corners;  // top left, top right, bottom left, bottom right
    MaxiCodeBorders borders;
    // Without all four corners the borders are returned as constructed.
    if (!CalcLinesIntersection(top, left, corners[0]) || !CalcLinesIntersection(top, right, corners[1]) ||
        !CalcLinesIntersection(bottom, left, corners[2]) || !CalcLinesIntersection(bottom, right, corners[3])) {
        return borders;
    }

    const int width = grey.GetCols(), height = grey.GetRows();
    if (!tilts.IsStraight()) {
        constexpr float kMargin = 3;
        const float lastX = width - 1 - kMargin, lastY = height - 1 - kMargin;
        // Must keep the order of `corners`, since the transform pairs them by index. The symbol
        // then fills the picture up to a margin of 3 pixels.
        const std::array<OVPoint_<float>, 4> filled{
            {{kMargin, kMargin}, {lastX, kMargin}, {kMargin, lastY}, {lastX, lastY}}};
        borders.transform = OVTransform::GetPerspectiveTransform(corners, filled);
        borders.found = true;
        return borders;
    }
    // The right and bottom ends are exclusive, hence the + 1: a left corner at 12.4 and a right
    // one at 198.7 give x from 12 up to 199, a width of 187. Clamping to the picture can leave
    // nothing, which `found` then tells.
    const int x0 = std::max(0, MathUtils::truncate(corners[0].x)), y0 = std::max(0, MathUtils::truncate(corners[0].y));
    const int x1 = std::min(width, MathUtils::truncate(corners[1].x) + 1);
    const int y1 = std::min(height, MathUtils::truncate(corners[2].y) + 1);
    borders.crop = {x0, y0, x1 - x0, y1 - y0};
    borders.found = x1 > x0 && y1 > y0;
    return borders;
}

}  // namespace orvane::lvx
