#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "deblur/bars/debluring_records.h"
#include "oned/characters/fragment_decoder.h"

namespace orvane::lvx {

// Bars and spaces in modules, blurred as the code is, laid beside the code's grey profile. Bars are high in it.
class ProfileFit {
public:
    // A colour and a mean profile value for each module.
    ProfileFit(std::vector<char> bars, std::vector<double> measured);
    // Module counts from a bar on, with the places in the profile where each element begins and the last one ends.
    // Nothing when these don't tell where the modules lie.
    static std::optional<ProfileFit> Lay(std::span<const double> profile, const std::vector<int>& counts,
                                         const std::vector<double>& borders);

    int Size() const { return static_cast<int>(bars.size()); }
    // Whether the profile is one of these bars at all. In other codes check characters fit some text by chance.
    bool LooksLikeProfile() const;
    // How far the profile lies from these modules and those beside them.
    double Misfit(int first, int count) const;
    // The same with other colours in place of the modules from `first` on.
    double MisfitWith(int first, std::span<const char> colours);
    // Whether no row of the table, which begins with a bar or a space, would do clearly better in place of the modules
    // from `first` on: leave no more than this share of their misfit.
    bool IsBestOf(const OnedFragmentParams& table, int first, bool beginsWithBar, bool isReversed, double share);
    // Whether no border between a bar and a space would do better one module aside.
    bool HasBestBorders();

private:
    static constexpr int kReach = 4;  // modules over which the blur spreads a bar

    double Expected(int m) const;
    void FitBlur();

    std::vector<char> bars;
    std::vector<double> measured;
    std::array<double, 2 * kReach + 1> spread{};  // how much of a bar is seen in the modules beside it
    double paper = 0, contrast = 0;
};

// Where each element from `first` to `last` begins, and the last one ends.
std::vector<double> BordersOf(const std::vector<OneDDeblurElement>& elements, int first, int last);

double MeanValue(std::span<const double> profile, int first, int last);  // beyond its ends it goes on as it ends

}  // namespace orvane::lvx
