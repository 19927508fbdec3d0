#include "deblur/eanupc/eanupc_profile_fit.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "deblur/bars/profile_fit.h"
#include "oned/characters/fragment_ean_upc.h"

namespace orvane::lvx {

namespace {

bool IsBestDigit(ProfileFit& fit, int first, bool isLeft) {
    constexpr double kClearlyBetter = 0.8;  // right digits stay above, measured with blur up to a module
    const auto& patterns = GetEanUpcDigitPatterns();
    const OnedFragmentParams digits{patterns[0], static_cast<int>(std::size(patterns)),
                                    static_cast<int>(std::size(patterns[0]))};
    return fit.IsBestOf(digits, first, !isLeft, false, kClearlyBetter);
}

bool HasBestDigits(ProfileFit& fit, const EanUpcLayout& layout) {
    if (!fit.LooksLikeProfile()) return false;
    for (int section = 0; section < EanUpcSectionCount(layout.format); ++section) {
        if (!IsEanUpcDigit(section, layout)) continue;
        const int first = EanUpcSectionModuleRange(section, layout).first;
        if (!IsBestDigit(fit, first, IsEanUpcLeftDigit(section, layout))) return false;
    }
    return true;
}

}  // namespace

bool ExplainsProfile(const EanUpcGrid& grid) {
    if (grid.profileCount <= 0) return false;
    const std::span profile(grid.profile, grid.profileCount);
    std::vector<char> bars;
    std::vector<double> measured;
    for (int m = 0; m < grid.Size(); ++m) {
        const int first = grid.modules[m].startPixel, last = std::max(first, grid.modules[m].endPixel - 1);
        bars.push_back(grid.ColourAt(m) == 1);
        measured.push_back(MeanValue(profile, first, last));
    }
    ProfileFit fit(std::move(bars), std::move(measured));
    return HasBestDigits(fit, grid.layout);
}

bool ExplainsProfile(std::span<const double> profile, const std::vector<int>& moduleCounts, uint64_t format,
                     bool isMirrored, const std::vector<double>& borders) {
    std::optional<ProfileFit> fit = ProfileFit::Lay(profile, moduleCounts, borders);
    return fit && fit->Size() == ModuleCountOfFormat(format) && HasBestDigits(*fit, {format, isMirrored});
}

}  // namespace orvane::lvx
