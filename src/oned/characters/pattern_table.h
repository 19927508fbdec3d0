#pragma once

#include <algorithm>
#include <array>

#include "oned/characters/fragment_decoder.h"

namespace orvane::lvx {

// Module counts of a code's characters, row after row. Written as in print: a digit for each element, a space between
// rows.
template <int Rows, int Elements>
class PatternTable {
public:
    consteval explicit PatternTable(const char* text) {
        int filled = 0;
        for (; *text; ++text) {
            if (*text != ' ') mModules[filled++] = *text - '0';
        }
        if (filled != Rows * Elements) throw "a row has another length";
    }

    constexpr const int* Row(int row) const { return mModules.data() + row * Elements; }
    constexpr OnedFragmentParams Describe() const { return {mModules.data(), Rows, Elements}; }

    int Find(const int* modules) const {  // -1 when no row equals the modules
        for (int row = 0; row < Rows; ++row) {
            if (std::equal(modules, modules + Elements, Row(row))) return row;
        }
        return -1;
    }
    // The row whose elements of `modules` modules are those of the mask (bit i for element i), from `first` on.
    constexpr int FindByElements(int modules, unsigned mask, int first = 0) const {
        for (int row = first; row < Rows; ++row) {
            if (MaskOf(row, modules) == mask) return row;
        }
        return -1;
    }
    constexpr unsigned MaskOf(int row, int modules) const {
        unsigned mask = 0;
        for (int i = 0; i < Elements; ++i) mask |= Row(row)[i] == modules ? 1u << i : 0;
        return mask;
    }

private:
    std::array<int, Rows * Elements> mModules{};
};

// Rows for CheckStopPosition: the elements of each six-element character that can be its widest and narrowest bar and
// space.
template <int Rows>
class RankTable {
public:
    consteval explicit RankTable(const PatternTable<Rows, 6>& patterns) {
        for (int row = 0; row < Rows; ++row) {
            for (int rank = 0; rank < 4; ++rank) {
                FillRank(patterns.Row(row) + rank / 2, rank / 2, rank % 2 == 0, mRanks.data() + 12 * row + 3 * rank);
            }
        }
    }
    constexpr const int* Row(int row) const { return mRanks.data() + 12 * row; }

private:
    static constexpr void FillRank(const int* modules, int firstElement, bool isWidest, int* rank) {
        int extreme = modules[0], holders = 0;
        for (int i : {2, 4}) extreme = isWidest ? std::max(extreme, modules[i]) : std::min(extreme, modules[i]);
        rank[1] = rank[2] = -1;
        for (int i : {0, 2, 4}) {
            if (modules[i] != extreme) continue;
            if (holders++ == 0) rank[1] = firstElement + i;
            rank[2] = firstElement + i;
        }
        rank[0] = holders == 3 ? -1 : holders == 2 ? 0 : 1;
    }

    std::array<int, 12 * Rows> mRanks{};
};

}  // namespace orvane::lvx
