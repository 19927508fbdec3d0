/*
 * Keeps, for each module of a symbol, a list of the blocks that can tell its place in the image.
 * InitGridBlockMap comes first, as its block answers wherever no later one does.
 * AlignGridBlockToGridLines votes on where a block begins; RegisterGridBlock reads that place to
 * choose the cells it enters, so it has to be settled beforehand. ShrinkGridBlock moves a
 * registered block and takes it out of the cells it loses.
 */
#include "deblur/grid/grid_blocks.h"

#include <algorithm>
#include <utility>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kNoCell = -1;

// The pair of neighbouring lines around a place.
int FindCell(const std::vector<int>& lines, int place) {
    // The lines must ascend. With 0, 10, 20 a place of 10 is in cell 1, but 20 is in none, as no
    // line follows it.
    const auto next = std::upper_bound(lines.begin(), lines.end(), place);
    return next == lines.begin() || next == lines.end() ? kNoCell : int(next - lines.begin()) - 1;
}

// A reference on a border, moved by a third of a module into the corner module that it belongs to.
struct CornerModule {
    int place, module;
};
// A place on the last line would be in no cell, and a reference there names the module after the
// corner one. With lines from 0 to 80 and a third of 3, place 80 and module 32 become 77 and 31.
CornerModule MovedIntoCorner(const GridReference& reference, size_t axis, int third) {
    const int corner = reference.corner;
    const bool isAtEnd = axis == 0 ? corner >= 2 : corner == 1 || corner == 2;  // bottom, right
    const int place = axis == 0 ? reference.place.y : reference.place.x, module = reference.module[axis];
    return isAtEnd ? CornerModule{place - third, module - 1} : CornerModule{place + third, module};
}

class OffsetVotes {
public:
    void Add(int offset) {
        const auto known = std::find_if(mVotes.begin(), mVotes.end(), [&](auto& vote) { return vote.first == offset; });
        if (known == mVotes.end()) {
            mVotes.emplace_back(offset, 1);
        } else {
            ++known->second;
        }
    }
    // The first of equals.
    bool GetWinner(int& offset) const {
        const auto most =
            std::max_element(mVotes.begin(), mVotes.end(), [](auto& a, auto& b) { return a.second < b.second; });
        if (most == mVotes.end()) return false;
        offset = most->first;
        return true;
    }

private:
    std::vector<std::pair<int, int>> mVotes;
};

}  // namespace

std::array<bool, 2> AlignGridBlockToGridLines(GridBlock& block, const std::vector<GridReference>& references,
                                              bool onBorders) {
    std::array<bool, 2> isPlaced = {true, true};
    if (block.GetModuleCount(0) < 1 || block.GetModuleCount(1) < 1) return isPlaced;
    for (size_t axis = 0; axis < 2; ++axis) {
        const std::vector<int>& lines = block.lines[axis];
        const float pitch = float(lines.back() - lines.front()) / float(block.GetModuleCount(axis));
        const int third = MathUtils::round(pitch / 3);
        OffsetVotes votes;
        for (const GridReference& reference : references) {
            const CornerModule corner =
                onBorders ? MovedIntoCorner(reference, axis, third)
                          : CornerModule{axis == 0 ? reference.place.y : reference.place.x, reference.module[axis]};
            const int cell = FindCell(lines, corner.place);
            // Module 31 found in cell 7 votes for 24, the symbol's module at which the block's own
            // cell 0 would lie.
            if (cell != kNoCell) votes.Add(corner.module - cell);
        }
        isPlaced[axis] = votes.GetWinner(block.first[axis]);
    }
    return isPlaced;
}

// The block must begin at module 0 on both axes, so that no cell stays empty: GetBlockIndexAt
// takes the last entry without a check. A block without lines has a module count of -1, hence the
// floor of 0.
void GridBlockMap::InitGridBlockMap(GridBlock whole) {
    mCounts = {std::max(whole.GetModuleCount(0), 0), std::max(whole.GetModuleCount(1), 0)};
    mCells.assign(size_t(mCounts[0]) * size_t(mCounts[1]), {});
    mBlocks.clear();
    RegisterGridBlock(std::move(whole));
}

void GridBlockMap::RegisterGridBlock(GridBlock block) {
    const int index = int(mBlocks.size());
    ModuleCounts start, end;
    for (size_t axis = 0; axis < 2; ++axis) {
        start[axis] = std::max(block.first[axis], 0);
        end[axis] = std::min(block.first[axis] + block.GetModuleCount(axis), mCounts[axis]);
        block.coveredFrom[axis] = start[axis] - block.first[axis];
        block.coveredTo[axis] = end[axis] - block.first[axis];
    }
    for (int row = start[0]; row < end[0]; ++row) {
        for (int column = start[1]; column < end[1]; ++column) {
            Cell& cell = mCells[size_t(row) * size_t(mCounts[1]) + size_t(column)];
            // Entering right behind block 0 pushes older blocks to the back, where GetBlockIndexAt
            // looks: 0, then 0 1, then 0 2 1, so block 1 keeps the module.
            cell.insert(cell.empty() ? cell.begin() : cell.begin() + 1, index);
        }
    }
    mBlocks.push_back(std::move(block));
}

void GridBlockMap::ShrinkGridBlock(int index, const ModuleCounts& shift) {
    // Block 0 is left as it is, since it has to stay in each cell.
    if (index < 1 || index >= std::ssize(mBlocks)) return;
    GridBlock& block = mBlocks[size_t(index)];
    ModuleCounts from, to;  // modules of the symbol covered before
    for (size_t axis = 0; axis < 2; ++axis) {
        from[axis] = block.first[axis] + block.coveredFrom[axis];
        to[axis] = block.first[axis] + block.coveredTo[axis];
    }
    for (size_t axis = 0; axis < 2; ++axis) {
        const size_t other = 1 - axis;
        // The sum of first and covered stays the same, so the shift reaches no new module; the
        // loops then cut off what the block has no lines for. Three modules from 1 on, shifted by
        // 1, give first 2 and covered -1 to 2; module 1 is withdrawn and 0 to 2 remains.
        block.first[axis] += shift[axis];
        block.coveredFrom[axis] -= shift[axis];
        block.coveredTo[axis] -= shift[axis];
        for (; block.coveredFrom[axis] < 0; ++block.coveredFrom[axis]) {
            WithdrawLine(index, axis, block.first[axis] + block.coveredFrom[axis], from[other], to[other]);
        }
        for (; block.coveredTo[axis] > block.GetModuleCount(axis); --block.coveredTo[axis]) {
            WithdrawLine(index, axis, block.first[axis] + block.coveredTo[axis] - 1, from[other], to[other]);
        }
    }
}

void GridBlockMap::WithdrawLine(int index, size_t axis, int line, int from, int to) {
    for (int i = from; i < to; ++i) {
        const int row = axis == 0 ? line : i, column = axis == 0 ? i : line;
        if (!Contains(row, column)) continue;
        Cell& cell = mCells[size_t(row) * size_t(mCounts[1]) + size_t(column)];
        // The search skips block 0's entry. Axis 1 still runs over the rows covered before axis 0
        // was cut, so the index may be gone already.
        const auto entry = std::find(cell.begin() + 1, cell.end(), index);  // a block enters a cell once
        if (entry != cell.end()) cell.erase(entry);
    }
}

// The module must lie within the symbol. Its end line exists too, as a block is listed only where
// it has both lines.
PixelRect GridBlockMap::GetModuleCellBounds(int row, int column) const {
    const GridBlock& block = mBlocks[size_t(GetBlockIndexAt(row, column))];
    const size_t y = size_t(row - block.first[0]), x = size_t(column - block.first[1]);
    return {block.lines[0][y], block.lines[0][y + 1], block.lines[1][x], block.lines[1][x + 1]};
}

}  // namespace orvane::lvx
