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

constexpr int kDigitModules = 7;

bool IsBestDigit(ProfileFit& fit, int first, bool isLeft) {
    constexpr double kClearlyBetter = 0.8;  // right digits stay above, measured with blur up to a module
    const auto& patterns = GetEanUpcDigitPatterns();
    return fit.IsBestOf({patterns[0], std::size(patterns), std::size(patterns[0])}, first, !isLeft, false,
                        kClearlyBetter);
}

bool HasBestDigits(ProfileFit& fit, uint64_t format) {
    for (int section = 0; section < EanUpcSectionCount(format); ++section) {
        if (!IsEanUpcDigit(section, format)) continue;
        const int first = EanUpcSectionModuleRange(section, format).first;
        if (!IsBestDigit(fit, first, IsEanUpcLeftDigit(section, format))) return false;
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
    return HasBestDigits(fit, grid.format);
}

bool ExplainsProfile(std::span<const double> profile, const std::vector<int>& moduleCounts, uint64_t format,
                     bool isMirrored, const std::vector<double>& borders) {
    constexpr int kModulesOfUpcE = 51, kDigitsOfUpcE = 6;
    std::optional<ProfileFit> fit = ProfileFit::Lay(profile, moduleCounts, borders);
    const bool isUpcE = format == BF_UPC_E;
    if (!fit || fit->Size() != (isUpcE ? kModulesOfUpcE : ModuleCountOfFormat(format))) return false;
    if (!isUpcE) return HasBestDigits(*fit, format);
    for (int i = 0, first = isMirrored ? 6 : 3; i < kDigitsOfUpcE; ++i, first += kDigitModules) {
        if (!IsBestDigit(*fit, first, !isMirrored)) return false;
    }
    return true;
}

}  // namespace orvane::lvx
