#include "localization/broken_bar_rows.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "pipeline/format_groups.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

using Place = OVPoint_<double>;

constexpr double kSameCorner = 0.25;  // of the bars' length

// A row of bars as it was located. Places are shares: `along` runs from the first bar (0) to the last one (1) and
// beyond, `across` from one end of the bars to the other.
class BarRow {
public:
    explicit BarRow(const LVX_CodeArea& area) {
        const OVQuadPoints& vertices = area.GetVertices();
        for (int i = 0; i < 4; ++i) mCorners[i] = Place(vertices[i].x, vertices[i].y);
    }

    Place At(double along, double across) const {
        return Between(Between(mCorners[0], mCorners[1], along), Between(mCorners[3], mCorners[2], along), across);
    }
    double GetLength() const { return At(0, 0.5).DistanceTo(At(1, 0.5)); }
    double GetHeight() const { return At(0.5, 0).DistanceTo(At(0.5, 1)); }

    double FindAlong(const Place& place) const { return Project(place, At(0, 0.5), At(1, 0.5)); }
    double FindAcross(const Place& place) const {
        const double along = FindAlong(place);
        return Project(place, At(along, 0), At(along, 1));
    }

    BarRow Turned() const {
        BarRow turned(*this);
        for (int i = 0; i < 4; ++i) turned.mCorners[i] = mCorners[(i + 2) % 4];
        return turned;
    }

private:
    static double Project(const Place& place, const Place& start, const Place& end) {
        const double x = end.x - start.x, y = end.y - start.y, square = x * x + y * y;
        return square > 0 ? ((place.x - start.x) * x + (place.y - start.y) * y) / square : 0;
    }

    Place mCorners[4];
};

// What lies behind a row: a piece of the same row, or of the ends of its bars that a scratch has cut off.
struct Continuation {
    double start = 0, end = 0;  // along the row
    bool isWhole = false;       // its bars are as long as the row's
};

bool FindContinuation(const BarRow& row, const BarRow& piece, Continuation& found) {
    constexpr double kTolerance = 0.08, kLeastTolerance = 2;  // of the bars' length; pixels
    constexpr double kTilt = 0.02;                            // pixels across for each one along
    const double length = row.GetLength(), height = row.GetHeight();
    if (length < 1 || height < 1) return false;
    double least[2] = {1e9, 1e9}, most[2] = {-1e9, -1e9};  // along, across
    double tolerance = 0;
    for (const auto& [along, across] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}}) {
        const Place corner = piece.At(along, across);
        const double places[2] = {row.FindAlong(corner), row.FindAcross(corner)};
        for (int i = 0; i < 2; ++i) {
            least[i] = std::min(least[i], places[i]);
            most[i] = std::max(most[i], places[i]);
        }
        const double beyond = std::max(places[0] - 1, 0.0) * length;
        tolerance = std::max(tolerance, (std::max(kTolerance * height, kLeastTolerance) + kTilt * beyond) / height);
    }
    const double middle = (least[0] + most[0]) / 2;
    if (middle < 1 || least[1] < -tolerance || most[1] > 1 + tolerance) return false;
    const bool touchesOneEnd = least[1]<tolerance, touchesOther = most[1]> 1 - tolerance;
    found = {std::max(least[0], 1.0), most[0], touchesOneEnd && touchesOther};
    return touchesOneEnd || touchesOther;
}

int FindWidestSpace(const OVMatrix& binary, const Place& start, const Place& end) {
    const OV_BinaryImageProbeLine line({&binary, Rounded(start), Rounded(end)}, 0);
    int widest = 0;
    for (const SegmentInfo& run : line.GetSegmentInfoVector()) {
        if (run.colour == 0) widest = std::max(widest, run.length);
    }
    return widest;
}

// On some lines that miss the damage there is no space up to the end of the continuation that the row itself hasn't.
// Beside a code there is quiet paper.
bool HasBarsUpTo(const OVMatrix& binary, const BarRow& row, double end) {
    constexpr double kWidestSpace = 1.4;  // of the spaces in the row
    constexpr int kEnoughLines = 2, kRounding = 2;
    int lines = 0;
    for (double across : {0.12, 0.3, 0.5, 0.7, 0.88}) {
        const int own = FindWidestSpace(binary, row.At(0.02, across), row.At(0.98, across));
        lines += FindWidestSpace(binary, row.At(0.98, across), row.At(end, across)) <= kWidestSpace * own + kRounding;
    }
    return lines >= kEnoughLines;
}

bool MayBeBroken(const LVX_CodeArea& area) {
    constexpr size_t kFewestBars = 3;
    return area.formats.HasAnyFormat(BFG_LINEAR) && area.contourLocatorValues.size() >= kFewestBars;
}

void Join(LVX_CodeArea& area, const LVX_CodeArea& other, const Place (&corners)[4]) {
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) vertices[i] = Rounded(corners[i]);
    area.SetVertices(vertices);
    area.angle = area.GetOrientationAngle(360);
    area.formats.AddFormats(other.formats.groups);
    area.localizationConfidence = std::max(area.localizationConfidence, other.localizationConfidence);
    area.contourLocatorValues.insert(area.contourLocatorValues.end(), other.contourLocatorValues.begin(),
                                     other.contourLocatorValues.end());
}

bool JoinIfBroken(LVX_CodeArea& area, const LVX_CodeArea& other, const OVMatrix& binary) {
    const BarRow whole(area), piece(other);
    for (const BarRow& row : {whole, whole.Turned()}) {
        Continuation behind;
        if (!FindContinuation(row, piece, behind) || !HasBarsUpTo(binary, row, behind.end)) continue;
        Place ends[2] = {row.At(behind.end, 0), row.At(behind.end, 1)};
        if (behind.isWhole) {
            for (Place& end : ends) {
                for (const auto& [along, across] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}}) {
                    const Place corner = piece.At(along, across);
                    if (corner.DistanceTo(end) < kSameCorner * row.GetHeight()) end = corner;
                }
            }
        }
        Join(area, other, {row.At(0, 0), ends[0], ends[1], row.At(0, 1)});
        return true;
    }
    return false;
}

}  // namespace

void JoinBrokenRows(std::vector<OVRef<LVX_CodeArea>>& areas, const OVMatrix& binary) {
    for (size_t i = 0; i < areas.size(); ++i) {
        if (!MayBeBroken(*areas[i])) continue;
        for (size_t j = i + 1; j < areas.size();) {
            if (MayBeBroken(*areas[j]) && JoinIfBroken(*areas[j], *areas[i], binary)) {
                std::swap(areas[i], areas[j]);
            } else if (!MayBeBroken(*areas[j]) || !JoinIfBroken(*areas[i], *areas[j], binary)) {
                ++j;
                continue;
            }
            areas.erase(areas.begin() + static_cast<ptrdiff_t>(j));
            j = i + 1;  // the longer row may reach further pieces
        }
    }
}

}  // namespace orvane::lvx
