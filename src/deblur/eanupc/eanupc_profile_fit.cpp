#include "deblur/eanupc/eanupc_profile_fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "oned/characters/fragment_ean_upc.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/least_squares.h"

namespace orvane::lvx {

namespace {

constexpr int kReach = 4;  // modules over which the blur spreads a bar

// How much of a bar is seen in the modules beside it.
using Spread = std::array<double, 2 * kReach + 1>;

Spread SpreadOf(double sigmaModules) {
    const auto shareBelow = [&](double x) { return 0.5 * std::erfc(-x / (sigmaModules * std::sqrt(2.0))); };
    Spread spread;
    for (int k = -kReach; k <= kReach; ++k) spread[k + kReach] = shareBelow(k + 0.5) - shareBelow(k - 0.5);
    return spread;
}

class ProfileFit {
public:
    // A colour and a mean profile value for each module.
    ProfileFit(std::vector<char> bars, std::vector<double> measured)
        : bars(std::move(bars)), measured(std::move(measured)) {
        FitBlur();
    }

    bool IsBestDigit(const ModuleRange& digit, bool isLeft);

private:
    int Size() const { return static_cast<int>(bars.size()); }
    double Expected(int m) const;
    void FitBlur();
    double Misfit(const ModuleRange& digit) const;

    std::vector<char> bars;
    std::vector<double> measured;
    Spread spread{};
    double paper = 0, contrast = 0;
};

double MeanValue(const double* profile, int count, int first, int last) {
    double sum = 0;
    for (int i = first; i <= last; ++i) sum += profile[std::clamp(i, 0, count - 1)];
    return sum / (last - first + 1);
}

double ProfileFit::Expected(int m) const {
    double value = 0;
    for (int k = std::max(-kReach, -m); k <= kReach && m + k < Size(); ++k) {
        if (bars[m + k]) value += spread[k + kReach];
    }
    return value;
}

// The blur and the two grey levels with which the whole symbol comes nearest to the profile.
void ProfileFit::FitBlur() {
    double least = std::numeric_limits<double>::max();
    for (double sigma = 0.2; sigma < 1.6; sigma += 0.1) {
        const Spread kept = spread;
        spread = SpreadOf(sigma);
        double x = 0, y = 0, xx = 0, xy = 0, yy = 0;
        const int n = Size();
        for (int m = 0; m < n; ++m) {
            const double expected = Expected(m);
            x += expected;
            y += measured[m];
            xx += expected * expected;
            xy += expected * measured[m];
            yy += measured[m] * measured[m];
        }
        const double spreadOfX = xx - x * x / n, slope = spreadOfX > 0 ? (xy - x * y / n) / spreadOfX : 0;
        const double misfit = yy - y * y / n - slope * slope * spreadOfX;
        if (misfit >= least) {
            spread = kept;
            continue;
        }
        least = misfit;
        contrast = slope;
        paper = (y - slope * x) / n;
    }
}

double ProfileFit::Misfit(const ModuleRange& digit) const {
    constexpr int kBeside = 2;
    double sum = 0;
    for (int m = digit.first - kBeside; m <= digit.last + kBeside; ++m) {
        const double difference = paper + contrast * Expected(m) - measured[m];
        sum += difference * difference;
    }
    return sum;
}

bool ProfileFit::IsBestDigit(const ModuleRange& digit, bool isLeft) {
    constexpr double kClearlyBetter = 0.8;  // of the misfit; right digits stay above, measured with blur up to a module
    const std::vector<char> own(bars.begin() + digit.first, bars.begin() + digit.last + 1);
    const double misfit = Misfit(digit);
    double least = misfit;
    for (const int(&widths)[4] : GetEanUpcDigitPatterns()) {
        int m = digit.first;
        bool isBar = !isLeft;
        for (int width : widths) {
            std::fill_n(bars.begin() + m, width, isBar);
            m += width;
            isBar = !isBar;
        }
        least = std::min(least, Misfit(digit));
    }
    std::copy(own.begin(), own.end(), bars.begin() + digit.first);
    return least >= kClearlyBetter * misfit;
}

bool HasBestDigits(ProfileFit fit, uint64_t format) {
    for (int section = 0; section < EanUpcSectionCount(format); ++section) {
        if (!IsEanUpcDigit(section, format)) continue;
        if (!fit.IsBestDigit(EanUpcSectionModuleRange(section, format), IsEanUpcLeftDigit(section, format)))
            return false;
    }
    return true;
}

// Pixels where the modules begin, and where the last one ends. On a round or tilted label their width changes from end
// to end; a curve of third degree through the edges follows that, but not an element that was cut in the wrong place.
// Empty when the edges don't settle the curve.
std::vector<int> LayModules(const std::vector<int>& moduleCounts, const std::vector<double>& edges) {
    if (edges.size() != moduleCounts.size() + 1) return {};
    const int modules = std::accumulate(moduleCounts.begin(), moduleCounts.end(), 0);
    const auto powersAt = [modules](int module) {
        const double t = 2.0 * module / modules - 1;
        return std::array<double, 4>{1, t, t * t, t * t * t};
    };
    LeastSquares curve(4);
    for (size_t i = 0, module = 0; i < edges.size(); module += i < moduleCounts.size() ? moduleCounts[i] : 0, ++i) {
        curve.Add(powersAt(static_cast<int>(module)), edges[i]);
    }
    const std::vector<double> factors = curve.Solve(4);
    std::vector<int> borders;
    for (int m = 0; !factors.empty() && m <= modules; ++m) {
        const auto powers = powersAt(m);
        borders.push_back(MathUtils::round(std::inner_product(powers.begin(), powers.end(), factors.begin(), 0.0)));
    }
    return borders;
}

}  // namespace

bool ExplainsProfile(const EanUpcGrid& grid) {
    if (grid.profileCount <= 0) return false;
    std::vector<char> bars;
    std::vector<double> measured;
    for (int m = 0; m < grid.Size(); ++m) {
        const int first = grid.modules[m].startPixel, last = std::max(first, grid.modules[m].endPixel - 1);
        bars.push_back(grid.ColourAt(m) == 1);
        measured.push_back(MeanValue(grid.profile, grid.profileCount, first, last));
    }
    return HasBestDigits(ProfileFit(std::move(bars), std::move(measured)), grid.format);
}

bool ExplainsProfile(const OneD_Debluring& engine, const std::vector<int>& moduleCounts, uint64_t format,
                     bool isMirrored, const std::vector<double>& edges) {
    constexpr int kModulesOfUpcE = 51, kDigitsOfUpcE = 6, kDigitModules = 7;
    std::vector<char> bars;
    for (size_t i = 0; i < moduleCounts.size(); ++i) bars.insert(bars.end(), std::max(moduleCounts[i], 0), i % 2 == 0);
    const bool isUpcE = format == BF_UPC_E;
    const int modules = static_cast<int>(bars.size());
    if (modules != (isUpcE ? kModulesOfUpcE : ModuleCountOfFormat(format)) || engine.m_profileCount <= 0) return false;

    const std::vector<int> borders = LayModules(moduleCounts, edges);
    if (borders.empty()) return false;
    std::vector<double> measured;
    for (int m = 0; m < modules; ++m) {
        const int last = std::max(borders[m], borders[m + 1] - 1);
        measured.push_back(MeanValue(engine.m_profile, engine.m_profileCount, borders[m], last));
    }
    ProfileFit fit(std::move(bars), std::move(measured));
    if (isUpcE) {
        for (int i = 0, first = isMirrored ? 6 : 3; i < kDigitsOfUpcE; ++i, first += kDigitModules) {
            if (!fit.IsBestDigit({first, first + kDigitModules - 1}, !isMirrored)) return false;
        }
        return true;
    }
    return HasBestDigits(std::move(fit), format);
}

}  // namespace orvane::lvx
