/*
 * Grows QR codes from a newly found finder pattern. A queue of patterns is worked off: beyond each
 * promising side, untried lines are turned into further patterns, which join the queue, and the
 * best partner there is scored. Once two sides have good partners, neighbouring sides are tried as
 * the corner of a code. Patterns are addressed by index throughout, as the shared list can grow
 * and move in the middle of a step.
 */
#include <algorithm>

#include "localization/locators/lines/zone_line_locator.h"
#include "localization/shapes/bar_line_geometry.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

// From the newest finder pattern outwards: beyond each side further patterns are sought among the lines, until three
// make a code.
bool LVXBarcodeZoneLineLocator::AssembleQRCodeAreasFromLines(Areas& areas) {
    // Called right after a pattern was appended, so the list is not empty here.
    constexpr int kLinked = 75;
    if (mPatterns.back().used) return true;
    std::deque<int> queue{static_cast<int>(mPatterns.size()) - 1};
    while (!queue.empty()) {
        if (contourImage->IsNeedExiting()) return false;
        const int candidate = queue.front();
        queue.pop_front();
        // The list grows while a pattern is looked at.
        if (mPatterns[candidate].used || mPatterns[candidate].kind == QRPatternKind::kMicroQr) continue;
        // Sides scoring 80, 60 and 90 bring linked to 1, 1 and 2, so triples are first tried after
        // the third, and best ends at 90. Without a score of 75 or more it stays 0.
        int linked = 0, best = 0;
        bool isAssembled = false;
        for (int k = 0; k < 4 && !isAssembled; ++k) {
            const int side = mPatterns[candidate].sideOrder[k];
            if (mPatterns[candidate].sideScores[side] > 0) {
                const int score = ExpandFinderCandidateSide(areas, queue, candidate, side);
                linked += score >= kLinked;
                best = std::max(best, score >= kLinked ? score : 0);
            }
            for (int first = 0; linked >= 2 && first < 4 && !isAssembled; ++first) {
                isAssembled = AssembleTriple(areas, candidate, first);
            }
        }
        mPatterns[candidate].pairingScore = best;
    }
    return true;
}

// With the partners on one side of a pattern and on the next one.
bool LVXBarcodeZoneLineLocator::AssembleTriple(Areas& areas, int corner, int firstSide) {
    // Wraps from side 3 to side 0. Partners on opposite sides never form a pair, since the corner
    // pattern needs them on adjacent ones.
    const int secondSide = (firstSide + 1) % 4;
    const int first = mPatterns[corner].partners[firstSide], second = mPatterns[corner].partners[secondSide];
    // False lets the caller go on with other sides. Every later return is true, even without an
    // area, and ends the work on this corner.
    if (first < 0 || second < 0) return false;
    const int balance = LVXQRLocatorBase::CheckPatternTriple(mPatterns, corner, second, first);
    if (balance == LVXQRLocatorBase::kNoTriple) return false;
    mPatterns[corner].firstLinkedSide = firstSide;
    mPatterns[corner].secondLinkedSide = secondSide;
    for (const int index : {corner, first, second}) mPatterns[index].used = true;

    const AssembledQRPatternIndex triple{second, corner, first, balance};
    auto area = MakeOVRefOfObject<LVX_CodeArea>(mWidth, mHeight);
    mQr.BuildCodeAreaFromTriple(*area, triple, mPatterns);
    // A refused triple is undone completely: its patterns are free for other codes, and the
    // cleared partners keep the same combination from being read again.
    if (balance != 0 && !mQr.CheckNoInnerPattern(mPatterns, triple, area.get())) {
        for (const int index : {corner, first, second}) {
            QRPatternInfo& pattern = mPatterns[index];
            pattern.used = false;
            pattern.firstLinkedSide = pattern.secondLinkedSide = -1;
            std::fill(std::begin(pattern.partners), std::end(pattern.partners), -1);
        }
        return true;
    }
    area->localizationMode = LM_LINES;
    // If this fails, the area is dropped but its three patterns remain used.
    if (!mQr.MarkLinesInQuad(area->GetVertices(), LS_IN_FINDER, false)) return true;
    // Patterns centred inside the finished code belong to no other one, so they are kept from
    // becoming candidates.
    for (QRPatternInfo& pattern : mPatterns) {
        if (!pattern.used && IsPointInQuad(pattern.centre, area->GetVertices())) pattern.used = true;
    }
    areas.push_back(area);
    // IterateLinesToAssembleCode compares this count with the number of patterns to decide on its
    // second pass.
    ++mQrZones;
    return true;
}

// Tries the untouched lines beyond a side, and answers how well the best pattern there fits; -1 without any.
int LVXBarcodeZoneLineLocator::ExpandFinderCandidateSide(Areas& areas, std::deque<int>& queue, int candidate,
                                                         int side) {
    std::vector<OVPoint_<int>> cells;
    mQr.CollectPatternsInFan(mPatterns[candidate].probes[side], std::max(mWidth, mHeight) - 1, cells);
    for (const OVPoint_<int>& cell : cells) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            // Any mark means that the line has had its turn, so overlapping fans do not classify
            // it twice.
            if (StatusOf(entry.line) != 0) continue;
            if (contourImage->IsNeedExiting()) return -1;
            SeedNeighbours neighbours;
            const uint8_t kind = ClassifySeedLine(entry.line, neighbours, -1);
            // A bar edge gets only this mark; TrySeed picks it up from there when the walk reaches
            // the line.
            StatusOf(entry.line) |= kind;
            if (kind == LS_FINDER_SEED) {
                if (LocateFinderPattern(neighbours, entry.line))
                    queue.push_back(static_cast<int>(mPatterns.size()) - 1);
            } else if (kind == LS_L_SEED && mWantsDataMatrix) {
                LocateDataMatrix(areas, neighbours, entry.line);
            }
        }
    }
    // A second pass over the same cells, because the first may just have added patterns to the
    // index. The candidate itself can lie in the fan and must not become its own partner.
    std::vector<int> others;
    for (const OVPoint_<int>& cell : cells) {
        for (const int pattern : mPatternIndex->GetCell(cell.y, cell.x)) {
            if (pattern != candidate) others.push_back(pattern);
        }
    }
    if (others.empty()) return -1;
    return mQr.ScorePartnerAlongSide(std::move(others), mPatterns, candidate, side, true);
}

}  // namespace orvane::lvx
