/*
 * Scans the rows of the window for a light, dark, light triple of runs, each about one module
 * wide, as found across the centre of an alignment pattern. A row hit is then checked along the
 * column and both diagonals through its middle, with the same ratio test. A hit that passes is
 * kept in possibleCenters, and the search ends once a later row hits near a kept one; failing
 * that, the first one kept is returned.
 */
#include "main/lvx_img_readbarcode/qr/alignment_finder.h"

#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "platform/imaging/ink.h"

namespace matrixcore::qrcode {

using orvane::kInk;
using orvane::kPaper;
using orvane::MakeOVRefOfObject;

namespace {

// Walks over pixels of one colour after the other in a fixed direction.
class PixelWalk {
public:
    PixelWalk(const OVMatrix& image, int x, int y, int stepX, int stepY)
        : image(image), x(x), y(y), stepX(stepX), stepY(stepY) {}

    bool isInside() const { return x >= 0 && x < image.GetCols() && y >= 0 && y < image.GetRows(); }
    // The walk stays on the first pixel it didn't count, so the next call goes on from there, and
    // isInside tells whether the run ended at the border.
    int count(uint8_t colour, int limit) {
        int pixels = 0;
        for (; pixels < limit && isInside() && image.ptr(y)[x] == colour; x += stepX, y += stepY) pixels++;
        return pixels;
    }
    int row() const { return y; }

private:
    const OVMatrix& image;
    int x, y;
    int stepX, stepY;
};

}  // namespace

OVRef<AlignmentPattern> AlignmentPatternFinder::find() {
    const int middleRow = startY + height / 2;
    // Rows go outwards from the middle as 0, -1, +1, -2, +2, each row of the window once.
    for (int n = 0; n < height; n++) {
        const int distance = (n + 1) / 2;
        const OVRef<AlignmentPattern> pattern = scanRow(n % 2 == 0 ? middleRow + distance : middleRow - distance);
        if (pattern) return pattern;
    }
    return possibleCenters.empty() ? OVRef<AlignmentPattern>() : possibleCenters.front();
}

OVRef<AlignmentPattern> AlignmentPatternFinder::scanRow(int row) {
    const uint8_t* pixels = image->ptr(row);
    const int end = startX + width;
    int x = startX;
    while (x < end && pixels[x] == kPaper) x++;

    enum { kBefore, kMiddle, kAfter } place = kBefore;
    Runs runs;
    for (; x < end; x++) {
        if (pixels[x] != kInk) {
            if (place == kMiddle) place = kAfter;
            (place == kBefore ? runs.before : runs.after)++;
        } else if (place == kAfter) {
            // The dark pixel at x closes the triple without being part of it.
            if (checkStateRatios(runs)) {
                const OVRef<AlignmentPattern> pattern = confirmCandidate(runs, row, x);
                if (pattern) return pattern;
            }
            // The light run that just ended may also be the one before the next centre, and x is
            // the first pixel of that centre.
            runs = {runs.after, 1, 0};
            place = kMiddle;
        } else {
            place = kMiddle;
            runs.middle++;
        }
    }
    // The edge of the window closes the last light run.
    return checkStateRatios(runs) ? confirmCandidate(runs, row, end) : OVRef<AlignmentPattern>();
}

// For a module size of 5, a run passes with 2 to 8 pixels and the total with 10 to 20. An empty
// run fails, so a triple that lacks a side is rejected.
bool AlignmentPatternFinder::checkStateRatios(const Runs& runs) const {
    const float mostRunDifference = float(moduleSize * 0.8);
    const float mostTotalDifference = float(moduleSize * 0.38 * 3);
    for (int run : {runs.before, runs.middle, runs.after}) {
        if (!(std::fabs(moduleSize - float(run)) < mostRunDifference)) return false;
    }
    return std::fabs(3 * moduleSize - float(runs.total())) < mostTotalDifference;
}

OVRef<AlignmentPattern> AlignmentPatternFinder::confirmCandidate(const Runs& runs, int row, int endColumn) {
    const int total = runs.total();
    // Centres are pixel indexes: runs of 5, 5 and 5 that end before column 48 cover 33 to 47 and
    // give 40 for both.
    const float xs[2] = {float(endColumn) - float(total + 1) * 0.5f,
                         float(endColumn - runs.after) - float(runs.middle + 1) * 0.5f};
    const int column = int(xs[1]);
    const int maxCount = 2 * int(float(total) / 3 + 0.5f);
    ColumnCheck check;
    if (!crossCheckColumn(row, column, maxCount, total, check)) return {};
    if (!crossCheckDiagonals(column, int(check.rows[1]), maxCount, total)) return {};

    const float foundModuleSize = float(total) / 3;
    for (const OVRef<AlignmentPattern>& seen : possibleCenters) {
        if (seen->isNearPattern(foundModuleSize, check.rows[1], xs[1])) {
            return seen->mergeEstimate(check.rows, xs, foundModuleSize);
        }
    }
    auto pattern = MakeOVRefOfObject<AlignmentPattern>(xs, check.rows, foundModuleSize);
    pattern->ringPoints->points[0] = check.ends[0];
    pattern->ringPoints->points[1] = check.ends[1];
    pattern->ringPoints->points[2] = {endColumn - total - 1, row};
    pattern->ringPoints->points[3] = {endColumn, row};
    possibleCenters.push_back(pattern);
    // A first sighting is only kept; the empty result makes the scan go on.
    return {};
}

bool AlignmentPatternFinder::crossCheckColumn(int startRow, int column, int maxCount, int originalTotal,
                                              ColumnCheck& out) const {
    // One over the limit, so that a run that is too long can be told from one that just fits.
    const int tooMany = maxCount + 1;
    Runs runs;
    PixelWalk up(*image, column, startRow, 0, -1);
    runs.middle = up.count(kInk, tooMany);
    if (!up.isInside() || runs.middle > maxCount) return false;
    runs.before = up.count(kPaper, tooMany);
    if (runs.before > maxCount) return false;

    PixelWalk down(*image, column, startRow + 1, 0, 1);
    runs.middle += down.count(kInk, tooMany - runs.middle);
    if (!down.isInside() || runs.middle > maxCount) return false;
    runs.after = down.count(kPaper, tooMany);
    if (runs.after > maxCount) return false;

    const int total = runs.total();
    // The totals must differ by less than 40%: with 15 in the row, 10 to 20 pass in the column.
    if (5 * std::abs(total - originalTotal) >= 2 * originalTotal || !checkStateRatios(runs)) return false;
    const int end = down.row();
    out.rows[0] = float(end) - float(total + 1) * 0.5f;
    out.rows[1] = float(end - runs.after) - float(runs.middle + 1) * 0.5f;
    out.ends[0] = {column, end - total - 1};
    out.ends[1] = {column, end};
    return true;
}

bool AlignmentPatternFinder::crossCheckDiagonals(int column, int row, int maxCount, int originalTotal) const {
    // Light runs may have fewer than lightLimit pixels.
    const auto measure = [&](int stepX, int stepY, int lightLimit, Runs& runs) {
        // `back` starts one step behind, so the start pixel is counted once. A diagonal step moves
        // one column, so an upright square gives as many pixels as along a row and the same ratios
        // apply.
        PixelWalk ahead(*image, column, row, stepX, stepY), back(*image, column - stepX, row - stepY, -stepX, -stepY);
        runs.middle = ahead.count(kInk, INT32_MAX);
        if (!ahead.isInside()) return false;
        runs.before = ahead.count(kPaper, lightLimit);
        if (runs.before >= lightLimit) return false;
        runs.middle += back.count(kInk, INT32_MAX - runs.middle);
        if (!back.isInside()) return false;
        runs.after = back.count(kPaper, lightLimit);
        return runs.after < lightLimit && std::abs(runs.total() - originalTotal) < originalTotal * 0.8 &&
               checkStateRatios(runs);
    };
    Runs rising, falling;
    if (!measure(1, -1, maxCount, rising) || !measure(-1, -1, maxCount + 1, falling)) return false;
    return std::abs(falling.total() - rising.total()) < rising.total() * 0.2;
}

}  // namespace matrixcore::qrcode
