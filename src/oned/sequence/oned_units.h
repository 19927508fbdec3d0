#pragma once

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "oned/oned_records.h"

namespace orvane::lvx {

// The units of one decoder. Rows of many elements make thousands of them, and each is large: growing doesn't move them,
// and their memory serves the thread's next decoder.
class OnedUnits {
public:
    OnedUnits() = default;
    OnedUnits(OnedUnits&& other) noexcept : mBlocks(std::move(other.mBlocks)), mCount(std::exchange(other.mCount, 0)) {}
    ~OnedUnits();

    OnedUnit& Add();
    void clear() { mCount = 0; }
    // Drops the units from `first` on, save one of them, which takes that place; -1 = save none. Returns where it
    // stands.
    int KeepOnly(int unit, int first);
    size_t size() const { return mCount; }
    OnedUnit& operator[](size_t index) { return mBlocks[index / kUnitsPerBlock][index % kUnitsPerBlock]; }
    const OnedUnit& operator[](size_t index) const { return mBlocks[index / kUnitsPerBlock][index % kUnitsPerBlock]; }

private:
    using Blocks = std::vector<std::unique_ptr<OnedUnit[]>>;
    static constexpr size_t kUnitsPerBlock = 64;

    static Blocks& GetSpareBlocks();

    Blocks mBlocks;
    size_t mCount = 0;
};

}  // namespace orvane::lvx
