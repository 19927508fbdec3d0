/*
 * Reads the ring around an Aztec bull's-eye: first which way the symbol is turned, then its mode
 * message. The orientation is chosen from grey values alone, since the colours of its marks have
 * to be known before they can be handed over as fixed patterns. It then decides where the message
 * starts and which way round it is read, and the corrected message yields the layers and data
 * codewords.
 */
#include "deblur/matrix/aztec_centre.h"

#include <algorithm>

#include "matrix/aztec/aztec_mode_message.h"

namespace orvane::lvx {
namespace {

constexpr int kMarks = 12;
using Positions = std::array<std::pair<int, int>, kMarks>;

// Three a corner, clockwise from the top left.
Positions GetMarkPositions(const AztecKind& kind, int centre) {
    const int ring = kind.GetModeRing(), near = centre - ring, far = centre + ring;
    return {{{near + 1, near},
             {near, near},
             {near, near + 1},
             {near, far - 1},
             {near, far},
             {near + 1, far},
             {far - 1, far},
             {far, far},
             {far, far - 1},
             {far, near + 1},
             {far, near},
             {far - 1, near}}};
}

// Upright, the top left corner has three dark marks, the next ones two, one and none.
std::array<bool, kMarks> GetDarkMarks(int orientation, bool isMirrored) {
    // Adding 3 to an index moves a mark one corner clockwise: orientation 1 turns mark 4 into 7.
    // The mirrored set has upright mark i at (2 - i) modulo 12, so 4 becomes 10 and the top left
    // corner keeps its three dark marks.
    constexpr int kUpright[6] = {0, 1, 2, 4, 5, 6}, kMirrored[6] = {2, 8, 9, 10, 0, 1};
    std::array<bool, kMarks> isDark{};
    for (const int mark : isMirrored ? kMirrored : kUpright) isDark[size_t((mark + 3 * orientation) % kMarks)] = true;
    return isDark;
}

// Six marks are dark and six light in each pattern, so an even shift in brightness cancels out.
// The highest sum of light minus dark greys wins, the earlier pattern on a draw. Without a
// threshold, even a flat image gets an orientation.
void FindOrientation(const ImageModuleInfo& modules, const Positions& positions, AztecCentre& symbol) {
    int best = 0;
    bool isFirst = true;
    for (const bool isMirrored : {false, true}) {
        for (int orientation = 0; orientation < 4; ++orientation) {
            const std::array<bool, kMarks> isDark = GetDarkMarks(orientation, isMirrored);
            int score = 0;
            for (size_t i = 0; i < kMarks; ++i) {
                const int grey = modules.GetGreyValue(positions[i].first, positions[i].second);
                score += isDark[i] ? -grey : grey;
            }
            if (!isFirst && score <= best) continue;
            isFirst = false;
            best = score;
            symbol.orientation = orientation;
            symbol.isMirrored = isMirrored;
        }
    }
}

// Offsets from the centre, clockwise from the top left; a reference grid's line cuts the sides of large symbols.
ModulePositions GetMessagePositions(const AztecKind& kind) {
    const int ring = kind.GetModeRing();
    ModulePositions positions;
    for (int side = 0; side < 4; ++side) {
        // Leaves out the corner marks: compact symbols have 7 places a side, 28 in all, full-range
        // ones 5 on either side of the reference line, 40 in all.
        for (int i = 2 - ring; i <= ring - 2; ++i) {
            if (kind.isFullRange && i == 0) continue;
            constexpr int kRowSigns[4] = {0, 1, 0, -1}, kColumnSigns[4] = {1, 0, -1, 0};
            const int row = side == 0 ? -ring : side == 2 ? ring : i * kRowSigns[side];
            const int column = side == 1 ? ring : side == 3 ? -ring : i * kColumnSigns[side];
            positions.emplace_back(row, column);
        }
    }
    return positions;
}

int ReadNumber(const matrixcore::BitArray& bits, int from, int count) {
    int number = 0;
    for (int i = from; i < from + count; ++i) number = 2 * number + bits.get(uint64_t(i));
    return number;
}

}  // namespace

AztecOrientationMarks::AztecOrientationMarks(const AztecKind& kind, int centre, const AztecCentre& symbol) {
    const Positions positions = GetMarkPositions(kind, centre);
    const std::array<bool, kMarks> isDark = GetDarkMarks(symbol.orientation, symbol.isMirrored);
    for (size_t i = 0; i < kMarks; ++i) (isDark[i] ? dark : light).push_back(positions[i]);
}

bool ReadAztecCentre(ImageModuleInfo& modules, const AztecKind& kind, AztecCentre& symbol) {
    const int centre = modules.GetRows() / 2, ring = kind.GetModeRing();
    if (centre < ring || std::min(modules.GetRows(), modules.GetColumns()) <= centre + ring) return false;
    FindOrientation(modules, GetMarkPositions(kind, centre), symbol);
    const AztecOrientationMarks marks(kind, centre, symbol);
    modules.MarkAztecFixedPatterns(kind.isFullRange, marks.dark, marks.light);
    modules.AssignModuleVotes(modules.MeasureAztecGreyLevels());
    modules.ResolveUncertainModules();

    const ModulePositions positions = GetMessagePositions(kind);
    // Mirrored messages run anticlockwise, as a step of count - 1 modulo count that keeps the
    // index from going negative. A compact one at orientation 0 starts at 27, the top of the left
    // side, and goes on to 26.
    const int count = int(positions.size()), step = symbol.isMirrored ? count - 1 : 1;
    int next = symbol.orientation * count / 4;
    if (symbol.isMirrored) next = (next + count - 1) % count;
    auto bits = MakeOVRefOfObject<matrixcore::BitArray>(uint64_t(count));
    for (int i = 0; i < count; ++i, next = (next + step) % count) {
        const auto& [row, column] = positions[size_t(next)];
        if (modules.GetStatus(centre + row, centre + column) == MCS_DARK) bits->set(uint64_t(i));
    }
    if (!CorrectAztecModeMessage(bits, !kind.isFullRange)) return false;
    // Both numbers are stored less one, the highest bit first: layer bits 01 in a compact symbol
    // mean two layers.
    const int layerBits = kind.isFullRange ? 5 : 2, codewordBits = kind.isFullRange ? 11 : 6;
    symbol.layers = ReadNumber(*bits, 0, layerBits) + 1;
    symbol.dataCodewords = ReadNumber(*bits, layerBits, codewordBits) + 1;
    return true;
}

}  // namespace orvane::lvx
