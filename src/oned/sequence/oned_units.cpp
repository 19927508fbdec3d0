#include "oned/sequence/oned_units.h"

#include <algorithm>

namespace orvane::lvx {

OnedUnits::~OnedUnits() {
    constexpr size_t kMostSpareBlocks = 64;
    Blocks& spare = GetSpareBlocks();
    for (std::unique_ptr<OnedUnit[]>& block : mBlocks) {
        if (spare.size() < kMostSpareBlocks) spare.push_back(std::move(block));
    }
}

OnedUnit& OnedUnits::Add() {
    if (mCount == mBlocks.size() * kUnitsPerBlock) {
        Blocks& spare = GetSpareBlocks();
        if (spare.empty()) spare.push_back(std::make_unique<OnedUnit[]>(kUnitsPerBlock));
        mBlocks.push_back(std::move(spare.back()));
        spare.pop_back();
    }
    return *std::construct_at(&(*this)[mCount++]);  // units own nothing: the one that stood there needs no farewell
}

int OnedUnits::KeepOnly(int unit, int first) {
    if (unit > first) {
        (*this)[first] = (*this)[unit];
        (*this)[first].mIndex = first;
    }
    mCount = std::min(mCount, static_cast<size_t>(unit < 0 ? first : first + 1));
    return unit < 0 ? -1 : first;
}

OnedUnits::Blocks& OnedUnits::GetSpareBlocks() {
    thread_local Blocks blocks;
    return blocks;
}

}  // namespace orvane::lvx
