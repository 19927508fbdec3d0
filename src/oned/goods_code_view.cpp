#include "oned/goods_code_view.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "oned/goods_row.h"
#include "platform/base/mathutils.h"
#include "platform/base/median.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using Point = OVPoint_<float>;
using Edges = std::vector<float>;  // of one row

// How far the rows go on around a quad, as shares of its length and height, and how many cross it at most.
struct Reach {
    float before, behind, above;
    float mostRows;
};
// A code may begin a little before its quad, and end with an add-on that is longer than itself.
constexpr Reach kOwnPlace{0.2f, 1.5f, 0.5f, 64};
// The quad may be a part of it.
constexpr Reach kGlimpse{2, 2, 0, 24};

// The rows through a quad and its surroundings as a picture of their own.
class RowPicture {
public:
    RowPicture(const OVMatrix& picture, const OVMatrix& pictureToRegion, const OV_Quad& quad, Reach reach) {
        constexpr float kColumnsPerPixel = 2, kMostColumns = 2000, kFewestRows = 16;
        Point corners[4];
        for (int i = 0; i < 4; ++i) {
            corners[i] = {static_cast<float>(quad.GetVertices()[i].x), static_cast<float>(quad.GetVertices()[i].y)};
        }
        const Point along = (corners[1] - corners[0] + corners[2] - corners[3]) * 0.5f;
        const Point down = (corners[3] - corners[0] + corners[2] - corners[1]) * 0.5f;
        const Point start = (corners[0] + corners[3] - down) * 0.5f;
        const float length = std::hypot(along.x, along.y), height = std::hypot(down.x, down.y);
        if (!(length > 1) || !(height > 1)) return;
        const float columns = std::min(kColumnsPerPixel * length, kMostColumns);
        const int right = picture.GetCols() - 1, bottom = picture.GetRows() - 1;
        const OVQuadPoints pictureCorners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
        LimitToPicture(OVTransform::CalOperatePts(pictureCorners, &pictureToRegion), start, along, columns, reach);
        mRows = static_cast<int>(std::clamp(height, kFewestRows, reach.mostRows));
        mColumn = along * (1 / columns);
        mRow = down * (1.0f / mRows);
        mRowsAbove = static_cast<int>(reach.above * mRows);
        mOrigin = start - along * reach.before - mRow * mRowsAbove;
        mQuadStart = reach.before * columns;
        mQuadEnd = mQuadStart + columns;

        const Point upright[] = {{0, 0}, {columns, 0}, {columns, columns}, {0, columns}};
        const Point region[] = {ToRegion(0, 0), ToRegion(columns, 0), ToRegion(columns, columns), ToRegion(0, columns)};
        OVMatrix transform(pictureToRegion);
        OVTransform::AddPrespectiveMatToOperateMat(transform, *OVTransform::GetPerspectiveTransform(region, upright));
        mOutline = OV_Quad(OVTransform::CalOperatePts(pictureCorners, &transform));
        auto rows = MakeOVRefOfObject<OVMatrix>();
        if (OVTransform::OVWarpPerspective(picture, *rows, transform,
                                           static_cast<int>(columns * (reach.before + 1 + reach.behind)),
                                           mRows + 2 * mRowsAbove, OVTransform::kLinear, OVTransform::kReplicate)) {
            constexpr int kAcrossRows = 5;  // along the bars, where it lessens noise alone
            mPixels = OVBlur::blur(*OVColor::Gray(rows), 1, kAcrossRows);
            MeasureLeastStep();
        }
    }

    int CountRows() const { return mPixels && !mPixels->empty() ? mPixels->GetRows() : 0; }
    Point ToRegion(float column, float row) const { return mOrigin + mColumn * column + mRow * row; }

    int GetPixel(float column, int row) const {
        return mPixels->ptr(row)[std::clamp(MathUtils::round(column), 0, mPixels->GetCols() - 1)];
    }

    // Beyond its border the picture goes on as it ends there.
    bool IsInPicture(float column, int row) const {
        return mOutline.IsPointInQuadrilateral({MathUtils::round(column), row});
    }

    // An equal code may stand beside this one.
    bool IsInQuad(float first, float last) const {
        constexpr float kLeastShare = 0.1f;
        if (first > last) std::swap(first, last);
        return std::min(last, mQuadEnd) - std::max(first, mQuadStart) > kLeastShare * (last - first);
    }

    // Where light and dark meet on a row: halfway between the extremes around, as light may change along the code.
    // Blur makes narrow elements pale: the more neighbours tell what ink and paper look like, the more of it is borne.
    Edges FindEdges(int y, const std::vector<int>& extremes, size_t neighbours) const {
        const uint8_t* row = mPixels->ptr(y);
        Edges edges;
        for (size_t i = 0; i + 1 < extremes.size(); ++i) {
            const int from = extremes[i], to = extremes[i + 1];
            if (std::abs(row[to] - row[from]) < mLeastStep) continue;
            const float level = FindLevel(row, extremes, i, neighbours);
            int x = from + 1;
            while ((row[x] < level) == (row[from] < level)) ++x;
            edges.push_back(x - (row[x] - level) / (row[x] - row[x - 1]));
        }
        return edges;
    }

    // Places of the lightest and the darkest pixels of a row in turn.
    std::vector<int> FindExtremes(int y) const {
        const uint8_t* row = mPixels->ptr(y);
        std::vector<int> extremes{0};
        int latest = 0, direction = 1;
        for (int x = 1; x < mPixels->GetCols(); ++x) {
            const int gain = (row[x] - row[latest]) * direction;
            if (gain > -mLeastStep) {
                if (gain >= 0) latest = x;
                continue;
            }
            extremes.push_back(latest);
            latest = x;
            direction = -direction;
        }
        extremes.push_back(latest);
        return extremes;
    }

private:
    // There is nothing to see beyond the picture. Whole columns are left out: the others stay where they are.
    static void LimitToPicture(const OVQuadPoints& corners, const Point& start, const Point& along, float columns,
                               Reach& reach) {
        const float squaredLength = along.x * along.x + along.y * along.y;
        float before = 0, behind = 0;  // to the farthest corners
        for (const OVPoint_<int>& corner : corners) {
            const Point offset = Point{static_cast<float>(corner.x), static_cast<float>(corner.y)} - start;
            const float place = (offset.x * along.x + offset.y * along.y) / squaredLength;
            before = std::max(before, -place);
            behind = std::max(behind, place - 1);
        }
        const auto limit = [columns](float& length, float toCorner) {
            constexpr float kMargin = 8;  // columns
            length -= std::max(std::floor((length - toCorner) * columns - kMargin), 0.0f) / columns;
        };
        limit(reach.before, before);
        limit(reach.behind, behind);
    }

    void MeasureLeastStep() {
        constexpr float kLeastStep = 0.1f;  // of the contrast between the quad's upper and lower side
        int darkest = 255, lightest = 0;
        for (int y = mRowsAbove; y < mRowsAbove + mRows; ++y) {
            const auto [low, high] = std::minmax_element(mPixels->ptr(y), mPixels->ptr(y) + mPixels->GetCols());
            darkest = std::min<int>(darkest, *low);
            lightest = std::max<int>(lightest, *high);
        }
        mLeastStep = std::max(static_cast<int>(kLeastStep * (lightest - darkest)), 1);
    }

    // Between an extreme and the next one.
    static float FindLevel(const uint8_t* row, const std::vector<int>& extremes, size_t i, size_t neighbours) {
        const auto [low, high] = std::minmax(row[extremes[i]], row[extremes[i + 1]]);
        int darkest = low, lightest = high;
        for (size_t j = i - std::min(i, neighbours); j < std::min(i + 2 + neighbours, extremes.size()); ++j) {
            darkest = std::min<int>(darkest, row[extremes[j]]);
            lightest = std::max<int>(lightest, row[extremes[j]]);
        }
        const float level = (darkest + lightest) / 2.0f;
        return level > low && level < high ? level : (low + high) / 2.0f;
    }

    int mLeastStep = 1;  // from light to dark
    int mRows = 0;       // between the quad's upper and lower side
    int mRowsAbove = 0;  // as many as below
    float mQuadStart = 0, mQuadEnd = 0;
    Point mOrigin, mColumn, mRow;
    OV_Quad mOutline;  // of the whole picture
    OVRef<OVMatrix> mPixels;
};

// The text that most rows agree on; empty when too few do. A blot may turn one digit of an add-on into another on
// nearly half of them.
std::string Vote(const std::vector<GoodsRow>& rows, std::string GoodsRow::*text) {
    constexpr int kLeastRows = 3;
    std::map<std::string, int> votes;
    int all = 0;
    for (const GoodsRow& row : rows) {
        if ((row.*text).empty()) continue;
        ++votes[row.*text];
        ++all;
    }
    for (const auto& [candidate, count] : votes) {
        if (count >= kLeastRows && 2 * count > all) return candidate;
    }
    return {};
}

// A straight line through most of the points.
struct Slant {
    float offset = 0, slope = 0;
    float At(float place) const { return offset + slope * place; }
};

// Equal codes may stand side by side: only the rows through one of them count.
void KeepOneCode(std::vector<GoodsRow>& rows, const std::string& text) {
    std::vector<float> places;
    for (const GoodsRow& row : rows) {
        if (row.text == text) places.push_back(row.first);
    }
    const float place = MedianOf(places);
    for (GoodsRow& row : rows) {
        if (row.text != text || std::abs(row.first - place) > std::abs(row.last - row.first) / 2) row = {};
    }
}

Slant FitSlant(const std::vector<Point>& points) {
    std::vector<float> slopes, offsets;
    for (size_t i = 0; i < points.size(); ++i) {
        for (size_t j = i + 1; j < points.size(); ++j) {
            const Point step = points[j] - points[i];
            if (step.x != 0) slopes.push_back(step.y / step.x);
        }
    }
    Slant slant;
    if (!slopes.empty()) slant.slope = MedianOf(slopes);
    for (const Point& point : points) offsets.push_back(point.y - slant.slope * point.x);
    if (!offsets.empty()) slant.offset = MedianOf(offsets);
    return slant;
}

// Through a place on the rows that have the text.
Slant FitSlant(const std::vector<GoodsRow>& rows, std::string GoodsRow::*text, const std::string& wanted,
               float GoodsRow::*place) {
    std::vector<Point> points;
    for (size_t y = 0; y < rows.size(); ++y) {
        if (rows[y].*text == wanted) points.push_back({static_cast<float>(y), rows[y].*place});
    }
    return FitSlant(points);
}

// The upper and the lower side of a code: where its bars end.
class BarEnds {
public:
    BarEnds(const RowPicture& picture, const std::vector<Edges>& edges, const std::vector<GoodsRow>& rows,
            const std::string& text, const Slant& first, const Slant& last)
        : mPicture(picture), mFirst(first), mLast(last) {
        for (int y = 0; y < static_cast<int>(rows.size()); ++y) {
            if (rows[y].text == text) mRows.push_back(y);
        }
        const int middle = mRows[mRows.size() / 2];
        const GoodsRow& model = rows[middle];
        const float* edge = edges[middle].data() + model.firstEdge;
        for (size_t i = 0; i + 1 < model.edgeCount; ++i) {
            mElements.push_back(((edge[i] + edge[i + 1]) / 2 - model.first) / (model.last - model.first));
        }
    }

    Slant FindSide(int direction) const {
        std::vector<Point> ends;
        for (size_t bar = 0; bar + 1 < mElements.size(); bar += 2) {
            const float row = FindEnd(bar, direction);
            ends.push_back({FindColumn(bar, row), row});
        }
        return FitSlant(ends);
    }

private:
    float FindColumn(size_t element, float row) const {
        const float first = mFirst.At(row);
        return first + mElements[element] * (mLast.At(row) - first);
    }

    // From a bar to the space behind it.
    float MeasureStep(size_t bar, int row) const {
        const float y = static_cast<float>(row);
        return static_cast<float>(mPicture.GetPixel(FindColumn(bar + 1, y), row) -
                                  mPicture.GetPixel(FindColumn(bar, y), row));
    }

    // Halfway between ink and paper. Damage may hide some rows before it.
    float FindEnd(size_t bar, int direction) const {
        constexpr float kLargestGap = 0.18f;  // of all rows
        std::vector<float> steps;
        for (int row : mRows) steps.push_back(MeasureStep(bar, row));
        const float half = MedianOf(steps) / 2;
        const int count = mPicture.CountRows(), gap = static_cast<int>(kLargestGap * count);
        const int middle = mRows[mRows.size() / 2];
        const auto measureShare = [&](int row) { return MeasureStep(bar, row) / half; };
        int end = middle;
        for (int y = middle; y >= 0 && y < count && std::abs(y - end) <= gap; y += direction) {
            if (!mPicture.IsInPicture(FindColumn(bar, static_cast<float>(y)), y)) break;
            if (measureShare(y) >= 1) end = y;
        }
        const int next = end + direction;
        if (next < 0 || next >= count) return static_cast<float>(end);
        const float own = measureShare(end), step = own - measureShare(next);
        return end + direction * (own > 1 && step > 0 ? std::min((own - 1) / step, 1.0f) : 0);
    }

    const RowPicture& mPicture;
    Slant mFirst, mLast;
    std::vector<int> mRows;        // that show the code
    std::vector<float> mElements;  // their middles, as shares of the code's length
};

struct RowReadings {
    std::vector<Edges> edges;
    std::vector<GoodsRow> rows;
};

RowReadings ReadRows(const RowPicture& picture, uint64_t formats) {
    RowReadings readings{std::vector<Edges>(picture.CountRows()), std::vector<GoodsRow>(picture.CountRows())};
    for (int y = 0; y < picture.CountRows(); ++y) {
        GoodsRow& best = readings.rows[y];
        const std::vector<int> extremes = picture.FindExtremes(y);
        for (size_t neighbours : {2, 8}) {
            Edges edges = picture.FindEdges(y, extremes, neighbours);
            const GoodsRow row = ReadGoodsRow(formats, edges);
            const bool isBetter = row.text.size() + row.addOn.size() > best.text.size() + best.addOn.size();
            if (!isBetter || !picture.IsInQuad(row.first, row.last)) continue;
            best = row;
            readings.edges[y] = std::move(edges);
        }
    }
    return readings;
}

// `isWhole`: whether the rows reach beyond the code's upper and lower side.
std::optional<GoodsCodeView> ViewRows(const RowPicture& picture, uint64_t formats, bool& isWhole) {
    auto [edges, rows] = ReadRows(picture, formats);
    GoodsCodeView view;
    view.text = Vote(rows, &GoodsRow::text);
    if (view.text.empty()) return {};
    KeepOneCode(rows, view.text);
    const auto model =
        std::find_if(rows.begin(), rows.end(), [&view](const GoodsRow& row) { return row.text == view.text; });
    view.format = model->format;
    view.modules = model->modules;

    const Slant first = FitSlant(rows, &GoodsRow::text, view.text, &GoodsRow::first);
    const Slant last = FitSlant(rows, &GoodsRow::text, view.text, &GoodsRow::last);
    const BarEnds ends(picture, edges, rows, view.text, first, last);
    const Slant top = ends.FindSide(-1), bottom = ends.FindSide(1);
    constexpr float kMargin = 2;
    const auto [highest, lowest] = std::minmax({top.At(first.offset), top.At(last.offset),  //
                                                bottom.At(first.offset), bottom.At(last.offset)});
    isWhole = highest > kMargin && lowest < static_cast<float>(picture.CountRows()) - kMargin;
    const auto cross = [&](const Slant& side, const Slant& end) {
        const float row = (end.offset + end.slope * side.offset) / (1 - end.slope * side.slope);
        const Point point = picture.ToRegion(side.At(row), row);
        return OVPoint_<int>(MathUtils::round(point.x), MathUtils::round(point.y));
    };
    const auto cornersBetween = [&](const Slant& left, const Slant& right) {
        return OVQuadPoints{cross(left, top), cross(right, top), cross(right, bottom), cross(left, bottom)};
    };
    view.corners = cornersBetween(first, last);

    view.addOnText = Vote(rows, &GoodsRow::addOn);
    if (view.addOnText.empty()) return view;
    view.addOnCorners = cornersBetween(FitSlant(rows, &GoodsRow::addOn, view.addOnText, &GoodsRow::addOnFirst),
                                       FitSlant(rows, &GoodsRow::addOn, view.addOnText, &GoodsRow::addOnLast));
    return view;
}

GoodsRow ReadForwards(uint64_t formats, const Edges& edges) { return ReadGoodsRow(formats, edges); }

// Read from the end to the start, which then lies behind the end.
GoodsRow ReadBackwards(uint64_t formats, const Edges& edges) {
    Edges mirrored(edges.rbegin(), edges.rend());
    for (float& edge : mirrored) edge = -edge;
    GoodsRow row = ReadGoodsRow(formats, mirrored);
    row.first = -row.first;
    row.last = -row.last;
    return row;
}

GoodsRow ReadEitherWay(const RowPicture& picture, int y, uint64_t formats) {
    const std::vector<int> extremes = picture.FindExtremes(y);
    for (size_t neighbours : {2, 8}) {
        const Edges edges = picture.FindEdges(y, extremes, neighbours);
        for (const auto read : {ReadForwards, ReadBackwards}) {
            const GoodsRow row = read(formats, edges);
            if (!row.text.empty() && picture.IsInQuad(row.first, row.last)) return row;
        }
    }
    return {};
}

}  // namespace

std::optional<OV_Quad> FindGoodsCodeAround(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t formats) {
    const RowPicture glimpse(picture, pictureToRegion, quad, kGlimpse);
    std::vector<GoodsRow> rows;
    for (int y = 0; y < glimpse.CountRows(); ++y) rows.push_back(ReadEitherWay(glimpse, y, formats));
    const std::string text = Vote(rows, &GoodsRow::text);
    if (text.empty()) return {};
    KeepOneCode(rows, text);
    const float first = FitSlant(rows, &GoodsRow::text, text, &GoodsRow::first).At(glimpse.CountRows() / 2.0f);
    const float last = FitSlant(rows, &GoodsRow::text, text, &GoodsRow::last).At(glimpse.CountRows() / 2.0f);
    float top = 0, bottom = static_cast<float>(glimpse.CountRows());
    if (first > last) std::swap(top, bottom);
    const auto cornerAt = [&glimpse](float column, float row) {
        const Point point = glimpse.ToRegion(column, row);
        return OVPoint_<int>(MathUtils::round(point.x), MathUtils::round(point.y));
    };
    return OV_Quad(cornerAt(first, top), cornerAt(last, top), cornerAt(last, bottom), cornerAt(first, bottom));
}

std::optional<GoodsCodeView> ViewGoodsCode(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t formats) {
    constexpr int kMostLooks = 5;  // each reaches twice as far up and down
    std::optional<GoodsCodeView> view;
    bool isWhole = false;
    for (int look = 0; look < kMostLooks && !isWhole; ++look) {
        const RowPicture rows(picture, pictureToRegion, view ? OV_Quad(view->corners) : quad, kOwnPlace);
        std::optional<GoodsCodeView> next = ViewRows(rows, formats, isWhole);
        if (!next) break;
        view = std::move(next);
    }
    return view;
}

}  // namespace orvane::lvx
