/*
 * Locates the four corners of a symbol inside a zone of an 8-bit image. Top and bottom come from
 * walking row by row through the middle half of the image until no ink is met. Left and right come
 * from three scan rows: the outer edge of the bars is found first, then moved inward to a row
 * address pattern if one is recognised near it. The three columns are finally reduced to one, so
 * that a single disturbed row does not decide the result.
 */
#include "pdf417/micro_detector.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "pdf417/micro_structure.h"
#include "pdf417/symbol_decoding.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::kInk;

constexpr int kAddressElements = 6;

struct Columns {
    int first, last;  // the last one is outside
};

using ScanRows = std::array<int, 3>;

// The innermost of three columns, unless it stands apart from the others; columns grow inward.
int ChooseColumn(ScanRows columns) {
    // After sorting, the order is outermost to innermost, which holds for the right side too
    // because its columns arrive negated.
    std::sort(columns.begin(), columns.end());
    const auto [outermost, middle, innermost] = columns;
    // 10, 11 and 40 give gaps of 1 and 29, so 40 is dropped for 10; 10, 12 and 13 give 2 and 1, so
    // 13 is taken. Equal gaps also take the innermost.
    return middle - outermost < innermost - middle ? outermost : innermost;
}

// Works for one image and one zone, both held by reference, so they must outlive the object. The
// scan rows are fixed on construction and shared by the searches for left and right.
class CornerSearch {
public:
    CornerSearch(const OVMatrix& image, const MicroPDF417Zone& zone)
        : mImage(image), mZone(zone), mWidth(image.GetCols()), mHeight(image.GetRows()) {
        // A zone from 20 to 80 gives a middle of 50 and a distance of 12, hence rows 50, 38 and
        // 62.
        const int middle = (zone.top + zone.bottom) / 2, distance = (zone.bottom - zone.top) / 5;
        mRows = {middle, middle - distance, middle + distance};
        // The zone may reach beyond the image, and the rows are later used as pixel rows without
        // another check.
        for (int& row : mRows) row = std::clamp(row, 0, mHeight - 1);
    }

    PointSet Find() const {
        const int top = FindTop(), bottom = FindBottom();
        const int left = FindLeft();
        int right = FindRight(mWidth / 2 + mWidth / 4);
        // The image's border means that no edge was settled on from three quarters of the width. A
        // narrow composite part may end before that point, so the search is repeated from one
        // quarter.
        if (mZone.composite && right == mWidth - 1) right = FindRight(mWidth / 4);
        // An empty set tells detect() that there is no symbol, as top and bottom or left and right
        // have met or crossed.
        if (top >= bottom || left >= right) return {};
        PointSet corners;
        for (const auto& [x, y] : {std::pair{left, top}, {right, top}, {right, bottom}, {left, bottom}}) {
            corners.push_back(orvane::MakeOVRefOfObject<ResultPoint>(std::max(x, 0), std::max(y, 0)));
        }
        return corners;
    }

private:
    // Looks at the middle half of the row, columns 100 to 299 of 400, so that ink near the sides
    // does not count. Below 4 columns the band is empty and the answer is false.
    bool HasBar(int row) const {
        const unsigned char* pixels = mImage.ptr(row);
        const Columns band{mWidth / 2 - mWidth / 4, mWidth / 2 + mWidth / 4};
        return std::find(pixels + band.first, pixels + band.last, kInk) != pixels + band.last;
    }

    int FindTop() const {
        const int start = std::clamp((mZone.top + mZone.bottom) / 2, 0, mHeight - 1);
        int row = start;
        while (row >= 0 && HasBar(row)) --row;
        // The walk ends one row above the last one with a bar. When the starting row has none, the
        // minimum brings the result back to that row.
        return std::min(row + 1, start);
    }

    int FindBottom() const {
        constexpr int kMostExtraOfComposite = 5;
        const int fifth = (mZone.bottom - mZone.top) / 5;
        // Bars may run on past the zone by two modules, 5 rows for a module size of 2.5, or by a
        // fifth of the zone's height when the size is unknown.
        int extra = mZone.moduleSize > 0 ? static_cast<int>(std::lround(2 * mZone.moduleSize)) : fifth;
        // Below the composite part lies the linear code, whose bars would carry the walk on, so
        // the allowance is held to 5 rows at most.
        if (mZone.composite) extra = std::min({extra, fifth, kMostExtraOfComposite});
        const int start = mHeight / 2, limit = std::min(mZone.bottom + extra, mHeight - 1);
        int row = start;
        while (row <= limit && HasBar(row)) ++row;
        return std::max(row - 1, start);
    }

    // Outer edges of the bars beside the quiet zone, on each scan row; the image's border where none was met.
    ScanRows FindOuterEdges(int start, int step) const {
        const int border = step < 0 ? 0 : mWidth - 1;
        ScanRows edges;
        edges.fill(border);
        // Ends the scan a fifth of the width beyond the outermost edge, 80 columns of 400. While a
        // row still has the border as its value, the distance cannot become positive, so the scan
        // goes on until each row has met an edge.
        const auto isFarOut = [&](int column) {
            const auto [least, most] = std::minmax_element(edges.begin(), edges.end());
            return step < 0 ? *least - column >= mWidth / 5 : column - *most >= mWidth / 5;
        };
        for (int column = std::clamp(start, 1, std::max(mWidth - 2, 1)); column >= 0 && column < mWidth;
             column += step) {
            const int inside = column - step;
            for (size_t i = 0; i < mRows.size() && inside >= 0 && inside < mWidth; ++i) {
                const unsigned char* pixels = mImage.ptr(mRows[i]);
                // Going outward, ink followed by a blank pixel is an outer edge. Later ones
                // overwrite earlier ones, which leaves the outermost.
                if (pixels[column] != kInk && pixels[inside] == kInk) edges[i] = inside;
            }
            if (isFarOut(column)) break;
        }
        return edges;
    }

    // Looks for a row address among the first runs from the edge inward; the column where its outer end lies, or the
    // edge itself. On the right the closing bar comes first.
    int FindRowAddressFrom(int row, int edge, int step) const {
        constexpr int kMostPixelsOutward = 3, kMostSlides = 5;
        const unsigned char* pixels = mImage.ptr(row);
        const auto isInside = [&](int column) { return step > 0 ? column < mWidth / 2 : column > mWidth / 2; };
        const size_t elements = step > 0 ? kAddressElements : kAddressElements + 1;
        int column = edge;
        if (step > 0) {
            for (int i = 0; i < kMostPixelsOutward && column > 0 && pixels[column - 1] == kInk; ++i) --column;
        }
        while (isInside(column) && pixels[column] != kInk) column += step;

        int outerEnd = column;
        std::vector<int> widths;
        for (int slides = 0; slides <= kMostSlides;) {
            while (widths.size() < elements) {
                const unsigned char colour = pixels[column];
                const int start = column;
                while (isInside(column) && pixels[column] == colour) column += step;
                // Reaching the image's middle may have cut the run short, so its width is not
                // used.
                if (!isInside(column)) return edge;
                widths.push_back(std::abs(column - start));
            }
            // On the right the runs were gathered leftward, closing bar first. Taking six from the
            // back drops that bar and puts the address in left-to-right order.
            const std::vector<int> address =
                step > 0 ? widths : std::vector<int>(widths.rbegin(), widths.rbegin() + kAddressElements);
            if (IsRowAddressPattern(address)) return outerEnd;
            // Moves on by a bar and a space together, so that the window begins on a bar again.
            // From 40 with widths 4 and 6 the outer end becomes 50 on the left side; on the right
            // it moves as far the other way.
            outerEnd += step * (widths[0] + widths[1]);
            widths.erase(widths.begin(), widths.begin() + 2);
            ++slides;
        }
        return edge;
    }

    int FindLeft() const {
        constexpr int kColumnsWithoutLeftPattern = 3;
        ScanRows columns = FindOuterEdges(mWidth / 2 - mWidth / 4, -1);
        // With three composite columns there is no row address on the left, so the plain edges of
        // the bars are used.
        if (!mZone.composite || mZone.compositeColumns != kColumnsWithoutLeftPattern) {
            for (size_t i = 0; i < columns.size(); ++i) columns[i] = FindRowAddressFrom(mRows[i], columns[i], 1);
        }
        return ChooseColumn(columns);
    }

    int FindRight(int start) const {
        ScanRows columns = FindOuterEdges(start, 1);
        // Negated so that the columns grow inward as ChooseColumn expects: 390, 388 and 300 become
        // -390, -388 and -300, and 390 is chosen.
        for (size_t i = 0; i < columns.size(); ++i) columns[i] = -FindRowAddressFrom(mRows[i], columns[i], -1);
        return -ChooseColumn(columns);
    }

    const OVMatrix& mImage;
    const MicroPDF417Zone& mZone;
    const int mWidth, mHeight;
    ScanRows mRows;
};

}  // namespace

// Expects the widths from left to right, beginning with a bar. The cheap tests on pixel widths
// come first and spare most of the sampling and lookup for runs that cannot fit.
bool IsRowAddressPattern(const std::vector<int>& widths) {
    constexpr int kLeastQuality = 45;
    constexpr float kLeastElement = 0.6f;
    if (widths.size() != kAddressElements) return false;
    const float module = static_cast<float>(std::accumulate(widths.begin(), widths.end(), 0)) / kRowAddressModules;
    // Rounded to whole pixels: a module of 3 gives 2.3, hence 2, and a 1-pixel element is refused.
    const int least = static_cast<int>(kLeastElement * module + 0.5f);
    if (*std::min_element(widths.begin(), widths.end()) < least || widths[0] < module) return false;
    int quality = 0;
    const std::vector<int> counts = SampleModuleCounts(widths, true, &quality);
    return quality >= kLeastQuality && counts[0] >= 2 && FindRowAddress(PatternOfModuleCounts(counts)) > 0;
}

// Null for an image that is missing, empty or not 8-bit, and when no corners are found. Otherwise
// the result shares the image and holds one set of corners, clockwise from the upper left.
OVRef<PDF417DetectorResult> MicroPDF417Detector::detect(const OVRef<OVMatrix>& image, const MicroPDF417Zone& zone) {
    constexpr int kLogLevel = 9;
    if (!image || image->empty() || image->type() != OVMatrix::k8U) return {};
    if (orvane::AllowLogging(kLogLevel, orvane::LOG_MODE_TEXT)) {
        orvane::OVLog::m_instance.WriteTextLog(kLogLevel, "MicroPDF417Detector::detect, iw %d, ih %d, border %d, %d",
                                               image->GetCols(), image->GetRows(), zone.top, zone.bottom);
    }
    const PointSet corners = CornerSearch(*image, zone).Find();
    if (corners.empty()) return {};
    auto result = orvane::MakeOVRefOfObject<PDF417DetectorResult>();
    result->image = image;
    result->pointSets.push_back(corners);
    return result;
}

}  // namespace matrixcore::pdf417
