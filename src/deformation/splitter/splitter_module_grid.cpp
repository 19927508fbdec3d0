/*
 * Turns the borders in the row and column scans into a centre for each module. Columns whose own
 * scan is complete come first, and the others take their heights from a neighbour, spreading
 * outwards. Only then can scans with missing ends be completed, because the centres tell at which
 * end the borders are missing. Running out of time, an empty scan or the lack of any complete
 * column makes the whole step fail.
 */
#include <algorithm>

#include "deformation/splitter/module_splitter.h"
#include "platform/base/mathutils.h"

// From the borders in the scans to the place of every module.
namespace orvane::lvx {

bool ModuleSplitter::BuildModuleGrid() {
    mPlaces.assign(size_t(mColumns) * mRows, {});
    std::vector<int> passes(mColumns, -1);  // in which a column was placed; 0: from its own scan
    PlaceCompleteColumns(passes);
    return PlaceOtherColumns(passes) && CompleteScanEnds(0) && CompleteScanEnds(1);
}

void ModuleSplitter::PlaceCompleteColumns(std::vector<int>& passes) {
    for (int column = 0; column < mColumns; ++column) {
        const Scan& upright = mScans[1][column];
        // A column of `mRows` modules has one border more than modules; with any other count,
        // borders can't be assigned to rows by index.
        if (std::ssize(upright) != mRows + 1) continue;
        passes[column] = 0;
        for (int row = 0; row < mRows; ++row) {
            const Scan& level = mScans[0][row];
            ModulePlace& place = Place(column, row);
            place.centre.y = float(upright[row].position + upright[row + 1].position) * 0.5f;
            // Both borders of the module have to exist. At 40 and 51 the centre is 45.5. Modules
            // without them keep the index -1.
            if (column + 1 < std::ssize(level)) {
                place.centre.x = float(level[column].position + level[column + 1].position) * 0.5f;
                place.index = {column, row};
            } else if (column > 0) {  // behind the row's last border
                place.centre.x = std::min(Place(column - 1, row).centre.x + LastStepOf(level), float(Last(0)));
            }
        }
    }
}

float ModuleSplitter::LastStepOf(const Scan& scan) const {
    // A single border gives no step, so the general module size stands in.
    return scan.size() < 2 ? mModuleSize : float(scan.back().position - scan[scan.size() - 2].position);
}

// Beside a column that is placed already.
bool ModuleSplitter::PlaceOtherColumns(std::vector<int>& passes) {
    for (int pass = 1; std::find(passes.begin(), passes.end(), -1) != passes.end(); ++pass) {
        // With one complete column, fewer passes than columns are enough. Getting here means that
        // there was none to start from.
        if (pass > mColumns) return false;
        for (int column = 0; column < mColumns; ++column) {
            if (column % 2 == 0 && IsTimeUp()) return false;
            if (passes[column] >= 0) continue;
            const auto isPlaced = [&](int other) {
                // Columns placed in this same pass don't count, so placement advances evenly on
                // both sides: if only column 2 of 5 is complete, pass 1 places 1 and 3, pass 2
                // places 0 and 4.
                return other >= 0 && other < mColumns && passes[other] >= 0 && passes[other] < pass;
            };
            const int neighbour = isPlaced(column - 1) ? column - 1 : column + 1;
            if (!isPlaced(neighbour)) continue;
            for (int row = 0; row < mRows; ++row) {
                const Scan &level = mScans[0][row], &upright = mScans[1][neighbour];
                OVPoint_<float>& centre = Place(column, row).centre;
                const OVPoint_<float>& beside = Place(neighbour, row).centre;
                if (column + 1 < std::ssize(level)) {
                    centre.x = float((level[column].position + level[column + 1].position) / 2);
                } else {
                    const float step = LastStepOf(level);
                    centre.x = std::min(neighbour < column ? beside.x + step : beside.x - step, float(Last(0)));
                }
                // Only a neighbour from pass 0 has a complete scan to index by row; later ones
                // hand on the heights they were given.
                centre.y =
                    passes[neighbour] > 0 ? beside.y : float((upright[row].position + upright[row + 1].position) / 2);
            }
            passes[column] = pass;
        }
    }
    return true;
}

// Scans that lack nothing but borders at their ends get those, as evenly as there is room.
bool ModuleSplitter::CompleteScanEnds(int axis) {
    for (int s = 0; s < std::ssize(mScans[axis]); ++s) {
        Scan& scan = mScans[axis][s];
        if (scan.empty()) return false;
        // Negative when there are too many borders. Such a scan stays as it is, since the counts
        // below can't add up to it.
        const int missing = ModulesAlong(axis) + 1 - int(scan.size());
        if (missing == 0) continue;
        const auto centreAt = [&](int module) {
            return (axis == 0 ? Place(module, s) : Place(s, module)).centre[axis];
        };
        const int modules = ModulesAlong(axis);
        const ModuleLineEntry first = scan.front(), last = scan.back();
        // Modules whose centres lie outside the first or the last border each lack one border
        // there.
        int before = 0, behind = 0;
        while (before < modules && centreAt(before) < float(first.position)) ++before;
        while (behind < modules && centreAt(modules - 1 - behind) > float(last.position)) ++behind;
        // Otherwise some border is missing or surplus further inside, and adding to the ends would
        // shift the count.
        if (before + behind != missing) continue;
        const int usualStep = MathUtils::truncate(mModuleSize);
        // Measured before anything is appended, as new entries would change which ones are last.
        const int firstStep = scan.size() > 1 ? scan[1].position - first.position : usualStep,
                  lastStep = scan.size() > 1 ? last.position - scan[scan.size() - 2].position : usualStep;
        for (int i = 1; i <= before; ++i) {
            // With the first border at 15, two missing and a usual step of 10, the room allows
            // only 15 / 2 = 7, which gives 8 and 1. No border falls below 0 this way.
            const int step = std::min(first.position / before, firstStep);
            scan.push_back({first.position - i * step, first.cross, LO_RESOLVED});
        }
        for (int i = 1; i <= behind; ++i) {
            // The same at the other end, where the room reaches to the image's far side.
            const int step = std::min((Last(axis) + 1 - last.position) / behind, lastStep);
            scan.push_back({last.position + i * step, last.cross, LO_RESOLVED});
        }
        SortAndClean(scan);
    }
    return true;
}

}  // namespace orvane::lvx
