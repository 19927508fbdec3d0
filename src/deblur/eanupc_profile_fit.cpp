/*
 * Tests the digits of a decided grid against the grey profile by blurring the bar pattern and
 * comparing it with the mean value of each module. The constructor copies the colours, measures
 * the modules and then fits one blur and two grey levels to the whole symbol. Each digit is then
 * swapped for every pattern in turn under that fixed fit, so the fit has to come first.
 */
#include "deblur/eanupc_profile_fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "oned/fragment_ean_upc.h"

namespace orvane::lvx {

namespace {

constexpr int kReach = 4;  // modules over which the blur spreads a bar

// How much of a bar is seen in the modules beside it.
using Spread = std::array<double, 2 * kReach + 1>;

// Gaussian mass between k - 0.5 and k + 0.5 modules from the bar's centre. With a sigma of 0.2 the
// bar's own module keeps about 0.988 of it.
Spread SpreadOf(double sigmaModules) {
    const auto shareBelow = [&](double x) { return 0.5 * std::erfc(-x / (sigmaModules * std::sqrt(2.0))); };
    Spread spread;
    for (int k = -kReach; k <= kReach; ++k) spread[k + kReach] = shareBelow(k + 0.5) - shareBelow(k - 0.5);
    return spread;
}

class ProfileFit {
public:
    explicit ProfileFit(const EanUpcGrid& grid) : grid(grid) {
        for (int m = 0; m < grid.Size(); ++m) {
            bars.push_back(grid.ColourAt(m) == 1);
            measured.push_back(MeanValue(m));
        }
        FitBlur();
    }

    bool IsBestDigit(const ModuleRange& digit, bool isLeft);

private:
    double MeanValue(int m) const;
    double Expected(int m) const;
    void FitBlur();
    double Misfit(const ModuleRange& digit) const;

    const EanUpcGrid& grid;
    std::vector<char> bars;
    std::vector<double> measured;
    Spread spread{};
    double paper = 0, contrast = 0;
};

double ProfileFit::MeanValue(int m) const {
    double sum = 0;
    // The end pixel is exclusive: 10 to 13 averages pixels 10, 11 and 12. An empty module still
    // reads its start pixel, so the divisor is at least 1.
    const int first = grid.modules[m].startPixel, last = std::max(first, grid.modules[m].endPixel - 1);
    for (int i = first; i <= last; ++i) sum += grid.ValueAt(i);
    return sum / (last - first + 1);
}

double ProfileFit::Expected(int m) const {
    double value = 0;
    // Starting at -m keeps m + k at 0 or above; beyond the grid everything counts as space.
    for (int k = std::max(-kReach, -m); k <= kReach && m + k < grid.Size(); ++k) {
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
        const int n = grid.Size();
        for (int m = 0; m < n; ++m) {
            const double expected = Expected(m);
            x += expected;
            y += measured[m];
            xx += expected * expected;
            xy += expected * measured[m];
            yy += measured[m] * measured[m];
        }
        // Least squares line through (expected, measured) in closed form. A pattern without
        // variation gets slope 0 instead of a division by zero.
        const double spreadOfX = xx - x * x / n, slope = spreadOfX > 0 ? (xy - x * y / n) / spreadOfX : 0;
        const double misfit = yy - y * y / n - slope * slope * spreadOfX;
        // Spread, contrast and paper must come from the same sigma, so a losing sigma puts the
        // earlier spread back.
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
    // Blur carries a digit's change into its neighbours. There is no range check, so two modules
    // must exist on both sides.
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
        // Left digits begin with a space, right ones with a bar: widths 3, 2, 1, 1 give 0001101 on
        // the left and 1110010 on the right.
        bool isBar = !isLeft;
        for (int width : widths) {
            std::fill_n(bars.begin() + m, width, isBar);
            m += width;
            isBar = !isBar;
        }
        least = std::min(least, Misfit(digit));
    }
    // The next digit's misfit reads these modules too, so the trial pattern must not stay.
    std::copy(own.begin(), own.end(), bars.begin() + digit.first);
    // With a misfit of 10, the digit fails only if some pattern gets below 8.
    return least >= kClearlyBetter * misfit;
}

}  // namespace

bool ExplainsProfile(const EanUpcGrid& grid) {
    ProfileFit fit(grid);
    for (int section = 0; section < EanUpcSectionCount(grid.format); ++section) {
        if (!IsEanUpcDigit(section, grid.format)) continue;
        if (!fit.IsBestDigit(EanUpcSectionModuleRange(section, grid.format), IsEanUpcLeftDigit(section, grid.format)))
            return false;
    }
    return true;
}

}  // namespace orvane::lvx
