/*
 * Finds where the lines of the reference grid cross in the image and samples the symbol cell by
 * cell between these crossings, so that each cell gets its own perspective. LocateReferenceGrid
 * starts from the bull's-eye corners, has GridWalk step outwards from crossing to crossing, and
 * stores the places in the symbol's own order. SampleByReferenceGrid reads gridLineCount and these
 * points, so it has to run after a successful search. The search also needs the shift that the
 * last reading of a mode message left in the sampler.
 */
#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/aztec/aztec_refit.h"
#include "matrix/aztec/aztec_sampler.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

// Full-range symbols have a grid of single modules in turn dark and light, in every 16th row and column from the
// middle. It shows where the modules of a curved symbol lie.
namespace orvane::lvx {
namespace {

constexpr int kGridDistance = 16;  // modules

using Point = OVPoint_<float>;

OVPoint_<int> MiddleOf(const matrixcore::ResultPoint& a, const matrixcore::ResultPoint& b) {
    return {MathUtils::truncate((a.getX() + b.getX()) / 2), MathUtils::truncate((a.getY() + b.getY()) / 2)};
}

// A row and a column of the reference grid about the place where they cross. Lines lead from high numbers to low ones.
struct Crossing {
    struct Line {
        OV_LineSegmentEnhanced segment;
        float moduleSize;
    };
    Line lines[2];
    Point place;

    // To the next crossing along one of the lines; it still has to be found exactly.
    void MoveAlong(int line, int direction) {
        const OV_LineSegmentEnhanced& segment = lines[line].segment;
        // Crossings are 16 modules apart, and half of the segment comes off that way: modules of 5
        // pixels and a segment of 50 give 16 * 5 - 25 = 55.
        const int distance =
            MathUtils::truncate(kGridDistance * lines[line].moduleSize - float(segment.GetPixelLength() / 2));
        const OVPoint_<int> target = segment.CalcTranslatedPoint(direction, distance);
        for (Line& moved : lines) moved.segment.TranslateToPoint(target, LSPA_MIDDLE);
    }
};

class GridWalk {
public:
    GridWalk(const OVMatrix& image, int lineCount)
        : mImage(image), mLineCount(lineCount), mPlaces(size_t(lineCount) * lineCount) {}

    // From the middle, where the lines are known roughly.
    bool Run(Crossing& centre) {
        const int middle = mLineCount / 2;
        if (!FindGridCrossing(centre)) return false;
        Store(centre, {middle, middle});
        // Each block holds the crossings on one side of a line through the centre.
        struct Block {
            int line, direction, outerDirection;
        };
        // The blocks lie round the centre like a pinwheel and take no crossing twice. With five
        // lines, each has 2 * 3 = 6 crossings: the first block columns 0 to 1 of rows 0 to 2, the
        // second columns 2 to 4 of rows 0 to 1. Four blocks and the centre make 25.
        constexpr Block kBlocks[] = {{0, LSTD_FORWARD, LSTD_FORWARD},
                                     {1, LSTD_FORWARD, LSTD_BACKWARD},
                                     {0, LSTD_BACKWARD, LSTD_BACKWARD},
                                     {1, LSTD_BACKWARD, LSTD_FORWARD}};
        return std::all_of(std::begin(kBlocks), std::end(kBlocks), [&](const Block& block) {
            return WalkBlock(centre, block.line, block.direction, block.outerDirection);
        });
    }

    const Point& PlaceAt(int column, int row) const { return mPlaces[size_t(row) * mLineCount + column]; }

private:
    using Index = std::array<int, 2>;  // column, row

    static int StepOf(int direction) { return direction == LSTD_FORWARD ? -1 : 1; }
    void Store(const Crossing& crossing, Index at) { mPlaces[size_t(at[1]) * mLineCount + at[0]] = crossing.place; }

    // The parameter first is a copy, so that each block starts from the same centre. One crossing
    // that isn't found ends the walk, since the next ones are searched from it.
    bool WalkBlock(Crossing first, int line, int direction, int outerDirection) {
        const int middle = mLineCount / 2;
        for (int outer = 0; outer <= middle; ++outer) {
            Index at;
            at[1 - line] = middle + outer * StepOf(outerDirection);
            if (outer > 0) first.MoveAlong(1 - line, outerDirection);
            Crossing crossing = first;
            for (int i = 1; i <= middle; ++i) {
                at[line] = middle + i * StepOf(direction);
                // From the second strip on, first already stands one step off the centre line,
                // because it was taken over at i == 1. Another move would skip a crossing.
                if (i > 1 || outer == 0) crossing.MoveAlong(line, direction);
                if (!FindGridCrossing(crossing)) return false;
                Store(crossing, at);
                if (i == 1) first = crossing;
            }
        }
        return true;
    }

    bool FindGridCrossing(Crossing& crossing) const {
        const auto isVisible = [this](const OV_LineSegment& line) {
            const auto isInside = [this](const OVPoint_<int>& p) {
                return p.x >= 0 && p.y >= 0 && p.x < mImage.GetCols() && p.y < mImage.GetRows();
            };
            return isInside(line.GetStartPoint()) || isInside(line.GetEndPoint());
        };
        // One end of each line inside the image is enough. A line with both ends outside is
        // refused, even if its middle is visible.
        if (!isVisible(crossing.lines[0].segment) || !isVisible(crossing.lines[1].segment)) return false;
        return FindGridLine(crossing.lines[0]) && FindGridLine(crossing.lines[1]) &&
               CalcLinesIntersection(crossing.lines[0].segment, crossing.lines[1].segment, crossing.place);
    }

    // The most regular one of the parallel lines, turned into its row of modules.
    bool FindGridLine(Crossing::Line& line) const {
        constexpr float kLeastReach = 8;
        const int axis = line.segment.GetLineDirectionStatus() == 0 ? 1 : 0;
        // Modules of 3 pixels give a reach of 8 and so 17 lines, modules of 6 pixels a reach of 12
        // and 25 lines.
        const int reach = MathUtils::truncate(std::max(2 * line.moduleSize, kLeastReach));
        std::vector<OV_LineSegment> parallels;
        std::vector<std::optional<RunRegularity>> measured;
        for (int offset = -reach; offset <= reach; ++offset) {
            OVPoint_<int> start = line.segment.GetStartPoint(), end = line.segment.GetEndPoint();
            start[axis] += offset;
            end[axis] += offset;
            OV_BinaryImageProbeLine::ParameterObject settings(&mImage, start, end);
            settings.completesFirstRun = settings.completesLastRun = true;
            const OV_BinaryImageProbeLine probe(settings, 0);
            parallels.emplace_back(start, end);
            // A refused line adds an empty entry, so that the chosen index fits both vectors.
            measured.push_back(MeasureRunRegularity(probe.GetSegmentInfoVector(), RunSelection::kAll));
        }
        const std::optional<size_t> chosen = ChooseRegularLine(measured);
        if (!chosen) return false;
        // The shifted lines all keep the old direction, so the chosen one still has to be turned
        // to follow a bend.
        const auto turned =
            FindBestProbeLine(mImage, parallels[*chosen], measured[*chosen]->moduleSize, axis, RunSelection::kAll);
        if (!turned) return false;
        line.segment = turned->line;
        line.moduleSize = turned->moduleSize;
        return true;
    }

    const OVMatrix& mImage;
    const int mLineCount;
    std::vector<Point> mPlaces;
};

// Where the symbol's own row and column lie on the walk, whose columns lead towards the first side of the bull's-eye.
std::pair<int, int> WalkPosition(int shift, int row, int column, int last) {
    // The bull's-eye corners are stored without the turn by shift that the symbol's corners get,
    // so it is made up for here. With five lines, the crossing at row 0, column 0 is at walk
    // column 4, row 0 for shift 0, at 4, 4 for shift 1 and at 0, 4 for shift 2. The middle one
    // stays at 2, 2.
    switch (shift) {
        case 0:
            return {last - row, column};
        case 1:
            return {last - column, last - row};
        case 2:
            return {row, last - column};
        default:
            return {column, row};
    }
}

}  // namespace

// When a crossing isn't found, the result keeps the grid it had: it is written only after the
// whole walk.
bool AztecSampler::LocateReferenceGrid(AztecSamplerResult& first) const {
    constexpr size_t kPointsWithBullseye = 8;
    constexpr double kLonger = 10;  // modules
    const LVXSamplerResult::Points points = first.GetCornerPoints();
    if (points.size() != kPointsWithBullseye) return false;
    const auto middleOfSide = [&](int side) { return MiddleOf(*points[4 + side], *points[4 + (side + 1) % 4]); };
    const float startSize = first.GetModuleSize();
    Crossing centre;
    for (int line : {0, 1}) {
        OV_LineSegmentEnhanced segment(middleOfSide(line), middleOfSide(line + 2));
        segment.StretchLength(LSPA_MIDDLE, kLonger * startSize, LSLTM_PIXELS);
        centre.lines[line] = {segment, startSize};
    }

    // The middle line and those that fit on either side: side 151 gives 150 / 32 = 4, so 9 lines.
    // The first is module 75 % 16 = 11 with its centre at 11.5, the fifth is 11 + 64 = 75, the
    // middle module.
    const int side = first.GetModuleColumns(), lineCount = 1 + 2 * ((side - 1) / (2 * kGridDistance));
    GridWalk walk(*image_, lineCount);
    if (!walk.Run(centre)) return false;

    first.gridLineCount = lineCount;
    first.referenceGridPoints.clear();
    const int firstModule = side / 2 % kGridDistance;
    const auto moduleAt = [&](int line) { return float(kGridDistance * line + firstModule) + 0.5f; };
    for (int row = 0; row < lineCount; ++row) {
        for (int column = 0; column < lineCount; ++column) {
            const auto [walkColumn, walkRow] = WalkPosition(shift, row, column, lineCount - 1);
            first.referenceGridPoints.push_back({{moduleAt(column), moduleAt(row)}, walk.PlaceAt(walkColumn, walkRow)});
        }
    }
    return true;
}

bool AztecSampler::SampleByReferenceGrid(AztecSamplerResult& result, OVRef<OVMatrix>& moduleGrey) const {
    const int side = result.GetModuleColumns(), lines = result.gridLineCount;
    auto modules = MakeOVRefOfObject<matrixcore::BitMatrix>(side, side);
    if (secondImage_ && !secondImage_->empty()) {
        moduleGrey = MakeOVRefOfObject<OVMatrix>(side, side, secondImage_->type());
    }

    // The modules from one line of the grid up to the next one; the outer cells reach to the border.
    struct Span {
        int first, count;
    };
    // A line's own modules go to the cell before it, so that none is sampled for two cells. With
    // side 151 and 9 lines, cell 0 takes modules 0 to 27, the next six take 16 each, and the last
    // one takes the 27 from 124 on. The grid is square, so the x of its first row serves for rows
    // too.
    const auto spanOf = [&](int cell) {
        const auto behindLine = [&](int line) { return int(result.referenceGridPoints[line].module.x) + 1; };
        const int first = cell == 0 ? 0 : behindLine(cell);
        return Span{first, (cell == lines - 2 ? side : behindLine(cell + 1)) - first};
    };
    for (int row = 0; row + 1 < lines; ++row) {
        for (int column = 0; column + 1 < lines; ++column) {
            Corners grid, image;
            // Both quads must list the corners the same way round, or the transform would twist
            // the cell.
            const int corners[4] = {row * lines + column, (row + 1) * lines + column, (row + 1) * lines + column + 1,
                                    row * lines + column + 1};
            for (int i = 0; i < 4; ++i) {
                grid[i] = result.referenceGridPoints[corners[i]].module;
                image[i] = result.referenceGridPoints[corners[i]].image;
            }
            const Span x = spanOf(column), y = spanOf(row);
            OVRef<matrixcore::BitMatrix> sampled;
            int confidence = 0;
            // The cells come together in modules, which all calls share; sampled and confidence
            // are dropped after each one.
            SampleModuleGrid(*this, sampled, image_, moduleGrey,
                             {x.count, y.count, OVTransform::GetPerspectiveTransform(grid, image), x.first, y.first},
                             {.tolerateOutside = true}, &confidence, modules);
        }
    }
    constexpr int kNotMeasured = 100;
    const bool hasGrey = secondImage_ && !secondImage_->empty();
    result.SetConfidence(hasGrey ? ScoreModuleMatrix(moduleGrey, modules) : kNotMeasured);
    result.SetBitMatrix(modules);
    return true;
}

}  // namespace orvane::lvx
