/*
 * Decides in which order decode units run. CompareDecodeUnits ranks two units by direction
 * confidence, then binarization key, then format, and ReorderDecodeUnits changes a finished list
 * in place so that one family of formats does not hold up the others.
 */
#include "decode/units/decode_unit_order.h"

#include <algorithm>
#include <iterator>
#include <tuple>

#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr uint64_t kPreferredFormats[] = {
    BF_CODE_39,
    BF_CODE_128,
    BF_ITF,
    BF_UPC_A,
    BF_EAN_13,
    BF_EAN_8,
    BF_UPC_E,
    BF_CODE_93,
    BF_CODABAR,
    BF_INDUSTRIAL_25,
    BF_GS1_DATABAR_OMNIDIRECTIONAL,
    BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL,
    BF_GS1_DATABAR_EXPANDED,
    BF_GS1_DATABAR_EXPANDED_STACKED,
    BF_GS1_DATABAR_LIMITED,
    BF_PDF417,
    BF_MICRO_PDF417,
    BF_QR_CODE,
    BF_MICRO_QR,
    BF_DATAMATRIX,
    BF_AZTEC,
    BF_MAXICODE,
};

// Formats without a place of their own come first.
int PlaceOfFormat(uint64_t format) {
    // A format that is not listed shares place 0 with the first entry, so the two tie.
    const auto* place = std::find(std::begin(kPreferredFormats), std::end(kPreferredFormats), format);
    return place == std::end(kPreferredFormats) ? 0 : static_cast<int>(place - kPreferredFormats);
}

// Needs to <= from. The units in between each shift back by one and keep their order.
void MoveForward(std::vector<MultiThreadUnit>& units, int from, int to) {
    std::rotate(units.begin() + to, units.begin() + from, units.begin() + from + 1);
}

// The units behind a run of EAN/UPC units take turns with those of the run.
void SpreadEanUpcUnits(std::vector<MultiThreadUnit>& units) {
    const int last = static_cast<int>(units.size()) - 1;
    int runStart = -1, runEnd = -1;
    for (int i = 0; i <= last; ++i) {
        if (units[i].unitFormat & kEanUpcFormats) {
            if (runStart < 0) runStart = i;
            runEnd = i;
            continue;
        }
        // A run has one gap fewer than it has units, and each gap takes one unit from behind. In
        // EEEXYZ, X moves from 3 to 1 and Y from 4 to 3, which gives EXEYEZ. A run at the end of
        // the list is left alone.
        for (int k = 0; runStart >= 0 && k < runEnd - runStart && runEnd + 1 + k <= last; ++k) {
            MoveForward(units, runEnd + 1 + k, runStart + 1 + 2 * k);
        }
        runStart = runEnd = -1;
    }
}

// The unit that slides into the place of a moved one stays there.
void MovePharmacodeUnitsBack(std::vector<MultiThreadUnit>& units) {
    for (auto unit = units.begin(); unit != units.end(); ++unit) {
        if (unit->unitFormat & BF_PHARMACODE_ONE_TRACK) std::rotate(unit, unit + 1, units.end());
    }
}

}  // namespace

bool CompareDecodeUnits(const MultiThreadUnit& a, const MultiThreadUnit& b) {
    if (a.directionConfidence != b.directionConfidence) return a.directionConfidence > b.directionConfidence;
    return std::make_tuple(a.binIndex, PlaceOfFormat(a.unitFormat)) <
           std::make_tuple(b.binIndex, PlaceOfFormat(b.unitFormat));
}

void ReorderDecodeUnits(std::vector<MultiThreadUnit>& units) {
    // Spreading goes first, since it may pull a pharmacode unit forward: EEP becomes EPE and then
    // EEP again. The other way round would end with EPE.
    SpreadEanUpcUnits(units);
    MovePharmacodeUnitsBack(units);
}

}  // namespace orvane::lvx
