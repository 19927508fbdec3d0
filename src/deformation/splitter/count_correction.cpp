/*
 * Settles the stretches between borders whose length fits no whole number of modules.
 * ResolveMismatches takes the number from the neighbouring scans through MatchInNeighbour,
 * replaces the borders inside a stretch by evenly spaced ones and notes in fits how badly that
 * matched the measured length. CorrectCounts then uses those notes to bring each scan nearer to
 * its due number of borders. It has to run second, since it looks at the misfits.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deformation/splitter/module_splitter.h"
#include "platform/base/mathutils.h"

// How many modules lie in a stretch that fits no whole number? The scans beside it cross the same borders.
namespace orvane::lvx {

// A stretch resolved in one pass may speak for its neighbours in the next, so passes go on until
// one changes nothing. No stretch is resolved twice, which bounds their number.
void ModuleSplitter::ResolveMismatches(int axis, std::vector<Mismatches>& mismatches,
                                       std::vector<std::vector<IntervalFit>>& fits) {
    std::vector<Scan>& scans = mScans[axis];
    const int count = int(scans.size());
    bool hasChanged = true;
    for (int pass = 1; hasChanged; ++pass) {  // each resolves at least one stretch
        hasChanged = false;
        for (int s = 0; s < count; ++s) {
            if (s % 2 == 0 && IsTimeUp()) return;
            Scan& scan = scans[s];
            for (auto& [start, mismatch] : mismatches[s]) {
                if (mismatch.resolvedInPass > 0 || mismatch.end < 1) continue;
                const auto first = std::find_if(scan.begin(), scan.end(),
                                                [start = start](auto& entry) { return entry.position == start; });
                // The starting border may have been replaced while another stretch was resolved.
                if (first == scan.end()) continue;
                const int end = mismatch.end;
                const float cross = first->cross;
                const float moduleSize = LocalModuleSize(start, MathUtils::truncate(cross), axis);
                const float modules = float(end - start) / moduleSize;
                const Matched before =
                    s > 0 ? MatchInNeighbour(scans[s - 1], mismatches[s - 1], start, end, pass) : Matched();
                const Matched behind =
                    s + 1 < count ? MatchInNeighbour(scans[s + 1], mismatches[s + 1], start, end, pass) : Matched();
                const bool isTie = before.isTie || behind.isTie;
                // Neither neighbour has an opinion yet; a later pass may bring one.
                if (before.modules < 0 && behind.modules < 0 && !isTie) continue;

                // The scan before wins if its borders lie strictly closer to both ends taken
                // together. Otherwise a tie on either side lets the measured length decide, and
                // only without one does the scan behind count. At least 1 keeps the spacing below
                // from dividing by zero.
                const int chosen = std::max(1, before.cost < behind.cost ? before.modules
                                               : isTie                   ? MathUtils::round(modules)
                                                                         : behind.modules);
                // Borders are only marked here, so that the indices stay valid, and SortAndClean
                // takes them out. The loop relies on the scan being sorted.
                for (size_t i = size_t(first - scan.begin()) + 1; i < scan.size() && scan[i].position < end; ++i) {
                    scan[i].position = kRemoved;
                }
                for (int i = 1; i < chosen; ++i) {
                    // From 100 to 140 with 4 modules the new borders are 110, 120 and 130. The
                    // value of cross was copied before, because push_back may move the entry that
                    // first points to.
                    const int position = MathUtils::round(float(start) + float(i) * float(end - start) / float(chosen));
                    scan.push_back({position, cross, LO_RESOLVED});
                }
                SortAndClean(scan);
                fits[s].push_back({start, chosen, std::abs(float(chosen) - modules)});
                mismatch.resolvedInPass = pass;
                hasChanged = true;
            }
        }
    }
}

// The borders of a neighbouring scan that belong to the ends of a stretch, unless it is unsure of itself there.
ModuleSplitter::Matched ModuleSplitter::MatchInNeighbour(const Scan& neighbour, const Mismatches& mismatches, int start,
                                                         int end, int pass) const {
    Matched match;
    // FindNearestLine returns the later of two equally near borders, so only the one before it
    // needs a look: 15 between 10 and 20 is a tie.
    const auto isBetween = [&](int index, int position) {
        return index > 0 && position - neighbour[index - 1].position == neighbour[index].position - position;
    };
    const int first = FindNearestLine(neighbour, start);
    if (first < 0) return match;
    const int last = FindNearestLine(neighbour, end);
    match.isTie = isBetween(first, start) || isBetween(last, end);
    if (match.isTie || last <= first) return match;
    for (const auto& [otherStart, other] : mismatches) {
        if (otherStart >= end) break;
        // An overlapping stretch of the neighbour counts only if it was resolved in an earlier
        // pass. Those of the current pass are left out, so that a choice does not run on through
        // the scans in one sweep. The break above needs the stretches in ascending order.
        if (other.end > start && (other.resolvedInPass == 0 || other.resolvedInPass >= pass)) return match;
    }
    match.modules = last - first;
    match.cost = std::abs(neighbour[last].position - end) + std::abs(neighbour[first].position - start);
    return match;
}

// One scan that would exceed the limit ends the work for those after it. FitScans ignores the
// answer and looks only at the time.
bool ModuleSplitter::CorrectCounts(int axis, const std::vector<Mismatches>& mismatches,
                                   std::vector<std::vector<IntervalFit>>& fits) {
    for (int s = 0; s < std::ssize(mScans[axis]); ++s) {
        if (s % 2 == 0 && IsTimeUp()) return false;
        if (!CorrectCount(axis, s, mismatches[s], fits[s])) return false;
    }
    return true;
}

// A scan with a border too many or too few: the stretch that fitted worst and differs from a neighbour is wrong.
bool ModuleSplitter::CorrectCount(int axis, int index, const Mismatches& mismatches, std::vector<IntervalFit>& fits) {
    constexpr int kMostBorders = 300;
    std::vector<Scan>& scans = mScans[axis];
    Scan& scan = scans[index];
    // A row of n modules has n + 1 borders.
    const int target = ModulesAlong(axis) + 1;
    if (std::ssize(scan) == target) return true;
    // The stretches with the largest misfit come first, as their number is the most doubtful. Each
    // is visited once and changed by at most one module, so the scan may still miss its target at
    // the end, which is no failure here.
    std::stable_sort(fits.begin(), fits.end(), [](auto& a, auto& b) { return a.misfit > b.misfit; });
    for (IntervalFit& fit : fits) {
        if (std::ssize(scan) == target) return true;
        const auto mismatch = mismatches.find(fit.start);
        const auto first = std::find_if(scan.begin(), scan.end(),
                                        [&](const ModuleLineEntry& entry) { return entry.position == fit.start; });
        if (mismatch == mismatches.end() || first == scan.end()) continue;
        const int end = mismatch->second.end;
        const auto agrees = [&](int neighbour) {
            // A scan at the edge of the code has nobody to contradict it on that side.
            if (neighbour < 0 || neighbour >= std::ssize(scans)) return true;
            return FindNearestLine(scans[neighbour], end) - FindNearestLine(scans[neighbour], fit.start) == fit.modules;
        };
        if (agrees(index - 1) && agrees(index + 1)) continue;

        // With 23 borders where 22 are due, a stretch of 4 modules becomes one of 3, so two inner
        // borders replace three. A single module cannot be reduced and is passed over.
        const int modules = fit.modules + (std::ssize(scan) > target ? -1 : 1);
        if (modules < 1) continue;
        if (std::ssize(scan) + modules > kMostBorders) return false;
        const float cross = first->cross;
        for (ModuleLineEntry& entry : scan) {
            if (entry.position > fit.start && entry.position < end) entry.position = kRemoved;
        }
        for (int i = 1; i < modules; ++i) {
            const int position =
                MathUtils::truncate(float(fit.start) + float(i) * float(end - fit.start) / float(modules));
            scan.push_back({position, cross, LO_CORRECTED});
        }
        fit.modules = modules;
        SortAndClean(scan);
    }
    return true;
}

}  // namespace orvane::lvx
