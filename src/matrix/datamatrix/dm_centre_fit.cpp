/*
 * Moves the four sides of a symbol's area from its outer border onto the middles of the border
 * modules, and builds the perspective transform to match. Each side takes the same path: project
 * one place per module, measure the runs of colour around it, take the middles and fit a line
 * through them. The two solid sides go first, because the places on the timing sides are projected
 * from them. A side that cannot be followed keeps its line, and isCentred tells the last transform
 * which sides moved.
 */
#include "matrix/datamatrix/dm_centre_fit.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// The values index GetEdges() and isCentred, so they have to keep the order of the area's edges.
enum Edge { kTop, kRight, kBottom, kLeft };  // the first two are the timing sides

using Pixel = OVPoint_<int>;
using Place = OVPoint_<float>;

// Both ends belong to the run. Negative coordinates mark an end that was not measured.
struct ColourRun {
    Pixel first{-1, -1}, last{-1, -1};

    // A run that was not measured gives 1, as both its ends are -1, so the ends have to be tested
    // first.
    int Length(int axis) const { return last[axis] - first[axis] + 1; }
    // Halves are dropped: a run from 10 to 17 has its middle at 13.
    int Middle(int axis) const { return (first[axis] + last[axis]) / 2; }
};

class CentreFit {
public:
    CentreFit(const OVMatrix& image, LVX_CodeArea& symbol, int columns, int rows)
        : image(image),
          symbol(symbol),
          columns(columns),
          rows(rows),
          pitch((symbol.GetEdges()[kTop].GetRealLength() / float(columns) +
                 symbol.GetEdges()[kRight].GetRealLength() / float(rows)) /
                2),
          reach(MathUtils::round(2 * pitch)),
          tooLong(MathUtils::round(1.5f * pitch)) {}

    // FitEdge replaces lines among the area's edges while MakeTransform reads its vertices, so
    // InitQuad has to run in between. The caller's area is changed too.
    OVRef<OVMatrix> Fit() {
        OVRef<OVMatrix> toImage = MakeTransform(0, 0, 0, 0);
        for (const int edge : {kBottom, kLeft}) FitEdge(edge, *toImage);
        // The timing sides are looked for from the centres of the solid ones.
        symbol.InitQuad();
        // The bottom and left lines are now taken to run through module middles: with 18 rows the
        // bottom vertices stand for 17.5 in the grid, while the top ones still stand for 0.
        toImage = MakeTransform(0, 0, 0.5f, 0.5f);
        for (const int edge : {kTop, kRight}) FitEdge(edge, *toImage);
        symbol.InitQuad();
        // A side that was not fitted still lies on the border, and half a module of inset would
        // shift the grid there.
        const auto inset = [this](int edge) { return isCentred[edge] ? 0.5f : 0.0f; };
        return MakeTransform(inset(kTop), inset(kRight), inset(kBottom), inset(kLeft));
    }

private:
    // The insets are those of the area's edges from the border of the grid, in modules.
    OVRef<OVMatrix> MakeTransform(float top, float right, float bottom, float left) const {
        const float farX = float(columns) - right, farY = float(rows) - bottom;
        // Goes round from the top left, in step with the vertices. For 18 by 18 modules with four
        // centred sides, the first is (0.5, 0.5) and the third (17.5, 17.5).
        const Place grid[] = {{left, top}, {farX, top}, {farX, farY}, {left, farY}};
        Place corners[4];
        for (int i = 0; i < 4; ++i) {
            corners[i].Set(float(symbol.GetVertices()[i].x), float(symbol.GetVertices()[i].y));
        }
        return OVTransform::GetPerspectiveTransform(grid, corners);
    }

    void FitEdge(int edge, const OVMatrix& toImage) {
        const std::vector<Pixel> modules = ListModules(edge, toImage);
        if (modules.empty()) return;
        std::vector<Pixel> centres =
            edge == kTop || edge == kRight ? FindTimingCentres(edge, modules) : FindSolidCentres(edge, modules);
        isCentred[edge] = FitLineThrough(centres, symbol.GetEdges()[edge]);
    }

    // One place for each module of the side; empty when one lies outside the image.
    std::vector<Pixel> ListModules(int edge, const OVMatrix& toImage) const {
        const int count = edge == kTop || edge == kBottom ? columns : rows;
        std::vector<Place> grid, places;
        grid.reserve(count);
        for (int i = 0; i < count; ++i) {
            // Vertical sides are listed from the bottom up: with 18 rows, i = 0 gives 17.5. So
            // index 0 is the dark module at the solid end on both timing sides, which
            // FindTimingCentres relies on.
            const float along = float(i) + 0.5f, upwards = float(rows - 1 - i) + 0.5f;
            switch (edge) {
                case kTop:
                    grid.emplace_back(along, 0.0f);
                    break;
                case kRight:
                    grid.emplace_back(float(columns), upwards);
                    break;
                case kBottom:
                    grid.emplace_back(along, float(rows) - 0.5f);
                    break;
                default:
                    grid.emplace_back(0.5f, upwards);
            }
        }
        OVTransform::OVPerspectiveTransform(grid, places, &toImage);
        std::vector<Pixel> pixels;
        pixels.reserve(places.size());
        for (const Place& place : places) {
            pixels.emplace_back(MathUtils::round(place.x), MathUtils::round(place.y));
            // CentreAlong reads the pixel at a place without a bounds check and depends on this
            // test.
            if (!image.isValidPoint(pixels.back())) return {};
        }
        return pixels;
    }

    // The pixels of one colour around a place, along an axis. Empty when the place has another colour.
    std::optional<ColourRun> MeasureColourRun(const Pixel& place, int colour, int axis) const {
        const auto hasColour = [&](const Pixel& p) { return image.isValidPoint(p) && image.ptr(p.y)[p.x] == colour; };
        if (!hasColour(place)) return {};
        ColourRun run{place, place};
        for (const int step : {-1, 1}) {
            Pixel& end = step < 0 ? run.first : run.last;
            // Each end moves by at most reach - 1 pixels. With a pitch of 8 that is 15, so a run
            // cut off here has at least 16 pixels and is over the tooLong limit of 12.
            for (int i = 1; i < reach; ++i) {
                Pixel next = end;
                next[axis] += step;
                if (!hasColour(next)) break;
                end = next;
            }
        }
        return run;
    }

    std::vector<Pixel> FindSolidCentres(int edge, const std::vector<Pixel>& modules) const {
        const int across = edge == kBottom ? 1 : 0;
        std::vector<Pixel> centres;
        for (Pixel place : modules) {
            const std::optional<ColourRun> run = MeasureColourRun(place, kInk, across);
            // A run this long has merged with dark modules further in, and its middle says nothing
            // about the border module.
            if (!run || run->Length(across) >= tooLong) continue;
            // An even run has two middle pixels and the outer one is taken: 10 to 17 gives 14 at
            // the bottom, but 13 on the left.
            place[across] = run->Middle(across) + (edge == kBottom && run->Length(across) % 2 == 0);
            centres.push_back(place);
        }
        return centres;
    }

    // Dark and light modules take turns, from the dark one at the solid side on.
    std::vector<Pixel> FindTimingCentres(int edge, const std::vector<Pixel>& modules) const {
        const int along = edge == kTop ? 0 : 1, across = 1 - along;
        std::vector<ColourRun> runs(modules.size());
        for (size_t i = 0; i < modules.size(); ++i) {
            const int colour = i % 2 == 0 ? kInk : kPaper;
            const std::optional<Pixel> centre = CentreAlong(modules[i], colour, along);
            // The centre lies inside a run of this colour, so the measurement has a value.
            if (centre) runs[i] = *MeasureColourRun(*centre, colour, across);
        }
        CloseOpenEnds(edge, runs);

        std::vector<Pixel> centres;
        for (const ColourRun& run : runs) {
            // CloseOpenEnds may write a coordinate into a run that was never measured, so both
            // ends are tested.
            if (run.first.x < 0 || run.last.x < 0 || run.Length(across) >= tooLong) continue;
            Pixel centre = run.first;
            centre[across] = run.Middle(across) + (edge == kRight && run.Length(across) % 2 == 0);
            centres.push_back(centre);
        }
        return centres;
    }

    // Starts at the place itself or at a neighbour of the right colour, then moves to the middle
    // of the module along the side.
    std::optional<Pixel> CentreAlong(const Pixel& module, int colour, int along) const {
        const auto centre = [&](Pixel place) -> std::optional<Pixel> {
            const std::optional<ColourRun> run = MeasureColourRun(place, colour, along);
            if (!run || run->Length(along) >= tooLong) return {};
            place[along] = run->Middle(along);
            return place;
        };
        std::optional<Pixel> start;
        if (image.ptr(module.y)[module.x] == colour) {
            start = module;
        } else {
            start = FindNeighbour(module, [&](const Pixel& p) {
                return image.isValidPoint(p) && image.ptr(p.y)[p.x] == colour ? std::optional(p) : std::nullopt;
            });
        }
        if (!start) return {};
        const std::optional<Pixel> found = centre(*start);
        // A light module opens to the paper outside, where runs are endless.
        return found || colour == kInk ? found : FindNeighbour(*start, centre);
    }

    template <class Try>
    static std::optional<Pixel> FindNeighbour(const Pixel& place, const Try& attempt) {
        // Goes row by row from the top left, and the first success wins. The result is what the
        // attempt returns, which need not be the neighbour itself.
        for (int dy = -1; dy <= 1; ++dy) {
            for (int dx = -1; dx <= 1; ++dx) {
                if (dx == 0 && dy == 0) continue;
                if (const std::optional<Pixel> found = attempt({place.x + dx, place.y + dy})) return found;
            }
        }
        return {};
    }

    // Light modules run on into the paper outside, dark ones into dark modules further in. Their neighbours on the side
    // tell where they end.
    void CloseOpenEnds(int edge, std::vector<ColourRun>& runs) const {
        constexpr int kMostRounds = 32;
        const int across = edge == kTop ? 1 : 0;
        bool hasChanged = true;
        // A copied end may itself still be open and change later, so the rounds go on until
        // nothing changes.
        for (int round = 0; hasChanged && round < kMostRounds; ++round) {
            hasChanged = false;
            for (size_t i = 0; i < runs.size(); ++i) {
                const bool isDark = i % 2 == 0;
                // On the top side a dark run is open downwards, at its last pixel, and a light one
                // upwards, at its first. On the right side dark runs are open to the left and
                // light ones to the right.
                const auto openEnd = (edge == kTop) == isDark ? &ColourRun::last : &ColourRun::first;
                const auto otherEnd = (edge == kTop) == isDark ? &ColourRun::first : &ColourRun::last;
                if (!isDark && (runs[i].*otherEnd).x < 0) continue;
                if (runs[i].first.x >= 0 && runs[i].last.x >= 0 && runs[i].Length(across) < tooLong) continue;
                const ColourRun* neighbour = nullptr;
                if (i > 0 && (runs[i - 1].*openEnd).x >= 0) {
                    neighbour = &runs[i - 1];
                } else if (i + 1 < runs.size() && (runs[i + 1].*openEnd).x >= 0) {
                    neighbour = &runs[i + 1];
                }
                // Equal ends count as no change, or a run that stays too long would use up all the
                // rounds.
                if (!neighbour || (runs[i].*openEnd)[across] == (neighbour->*openEnd)[across]) continue;
                (runs[i].*openEnd)[across] = (neighbour->*openEnd)[across];
                hasChanged = true;
            }
        }
    }

    // Without the points that lie off it. False, and the line as it was, when too few remain.
    bool FitLineThrough(std::vector<Pixel>& points, OV_LineSegmentEnhanced& line) const {
        constexpr int kMostFits = 3;
        constexpr size_t kFewestPoints = 3;
        OV_LineSegmentEnhanced fitted;
        for (int i = 0; i < kMostFits; ++i) {
            if (points.size() < kFewestPoints ||
                !OVLineSegmentAlgorithm::FitLine(fitted, points, image.GetCols(), image.GetRows())) {
                return false;
            }
            // With a pitch of 8, points more than 4 pixels off the line are dropped before the
            // next fit.
            const auto isOff = [&](const Pixel& p) { return std::abs(fitted.CalcDistanceToPoint(p)) > 0.5f * pitch; };
            if (std::erase_if(points, isOff) == 0) break;
        }
        // The last round may drop points too, so they are counted once more.
        if (points.size() < kFewestPoints) return false;
        line = fitted;
        return true;
    }

    const OVMatrix& image;
    LVX_CodeArea& symbol;
    const int columns, rows;
    // Has to be declared before reach and tooLong, which are computed from it in the order of
    // declaration.
    const float pitch;  // of the modules, in pixels
    const int reach, tooLong;
    bool isCentred[4] = {};
};

}  // namespace

// The pitch is divided by both counts, so they have to be above zero.
OVRef<OVMatrix> FitGridToModuleCentres(const OVMatrix& binary, LVX_CodeArea& symbol, int columns, int rows) {
    return CentreFit(binary, symbol, columns, rows).Fit();
}

}  // namespace orvane::lvx
