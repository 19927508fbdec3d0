/*
 * Checks a row of bars and spaces against the grey profile it is laid over. Lay spreads the
 * modules over the pixels, averages the profile within each one and builds a ProfileFit, whose
 * constructor fits blur, paper level and contrast once. The later questions compare misfits under
 * that one fit: whether the profile resembles the row at all, whether another pattern would do
 * better, or a border moved by one module. MisfitWith changes the stored colours for a moment, so
 * no other thread may use the object meanwhile.
 */
#include "deblur/bars/profile_fit.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "platform/base/mathutils.h"
#include "platform/imaging/least_squares.h"

namespace orvane::lvx {
namespace {

// Pixels where the modules begin, and where the last one ends. On a round or tilted label their width changes from end
// to end; a curve of third degree through the elements' borders follows that, but not an element that was cut in the
// wrong place. Empty when these don't settle the curve.
std::vector<int> LayModules(const std::vector<int>& counts, const std::vector<double>& elementBorders) {
    if (elementBorders.size() != counts.size() + 1) return {};
    const int modules = std::accumulate(counts.begin(), counts.end(), 0);
    const auto powersAt = [modules](int module) {
        // Module numbers are mapped to -1 to 1 so that their powers stay small: of 4 modules, 0
        // goes to -1, 2 to 0 and 4 to 1.
        const double t = 2.0 * module / modules - 1;
        return std::array<double, 4>{1, t, t * t, t * t * t};
    };
    LeastSquares curve(4);
    int module = 0;
    for (size_t i = 0; i < elementBorders.size(); ++i) {
        curve.Add(powersAt(module), elementBorders[i]);
        if (i < counts.size()) module += counts[i];
    }
    const std::vector<double> factors = curve.Solve(4);
    std::vector<int> borders;
    for (int m = 0; !factors.empty() && m <= modules; ++m) {
        const auto powers = powersAt(m);
        const double place = std::inner_product(powers.begin(), powers.end(), factors.begin(), 0.0);
        borders.push_back(MathUtils::round(static_cast<float>(place)));
    }
    return borders;
}

}  // namespace

std::vector<double> BordersOf(const std::vector<OneDDeblurElement>& elements, int first, int last) {
    std::vector<double> borders;
    for (int i = first; i <= last; ++i) borders.push_back(elements[i].start);
    borders.push_back(elements[last].end);
    return borders;
}

double MeanValue(std::span<const double> profile, int first, int last) {
    const int end = static_cast<int>(profile.size()) - 1;
    double sum = 0;
    // Both ends count: over the values 10, 20, 30, places 1 to 4 give (20 + 30 + 30 + 30) / 4 =
    // 27.5. The profile must not be empty, nor last lie before first.
    for (int i = first; i <= last; ++i) sum += profile[std::clamp(i, 0, end)];
    return sum / (last - first + 1);
}

ProfileFit::ProfileFit(std::vector<char> bars, std::vector<double> measured)
    : bars(std::move(bars)), measured(std::move(measured)) {
    FitBlur();
}

std::optional<ProfileFit> ProfileFit::Lay(std::span<const double> profile, const std::vector<int>& counts,
                                          const std::vector<double>& elementBorders) {
    const bool isRow = std::all_of(counts.begin(), counts.end(), [](int count) { return count > 0; });
    if (profile.empty() || counts.empty() || !isRow) return {};
    const std::vector<int> borders = LayModules(counts, elementBorders);
    if (borders.empty()) return {};
    std::vector<char> bars;
    for (size_t i = 0; i < counts.size(); ++i) bars.insert(bars.end(), counts[i], i % 2 == 0);
    std::vector<double> measured;
    for (size_t m = 0; m < bars.size(); ++m) {
        // The next module's first pixel is left out: borders 10 and 14 cover pixels 10 to 13. A
        // module that rounding left without width still reads one pixel.
        measured.push_back(MeanValue(profile, borders[m], std::max(borders[m], borders[m + 1] - 1)));
    }
    return ProfileFit(std::move(bars), std::move(measured));
}

double ProfileFit::Expected(int m) const {
    double value = 0;
    // Modules beyond either end add nothing and so count as paper.
    for (int k = std::max(-kReach, -m); k <= kReach && m + k < Size(); ++k) {
        if (bars[m + k]) value += spread[k + kReach];
    }
    return value;
}

// The blur and the two grey levels with which the whole code comes nearest to the profile.
void ProfileFit::FitBlur() {
    double least = std::numeric_limits<double>::max();
    for (double sigma = 0.2; sigma < 1.6; sigma += 0.1) {
        // Expected reads the member spread, so a trial is written there and taken back when it
        // does no better.
        const auto kept = spread;
        const auto shareBelow = [sigma](double x) { return 0.5 * std::erfc(-x / (sigma * std::sqrt(2.0))); };
        // The share of a Gaussian that falls k modules away: at a sigma of 0.5 about 0.68 stays in
        // the module itself and 0.16 reaches each neighbour.
        for (int k = -kReach; k <= kReach; ++k) spread[k + kReach] = shareBelow(k + 0.5) - shareBelow(k - 0.5);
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
        // A straight line is fitted through measured over expected values. Its slope is the
        // contrast, its height at zero the paper level; expected values that don't vary give a
        // slope of 0.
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

double ProfileFit::Misfit(int first, int count) const {
    constexpr int kBeside = 2;
    double sum = 0;
    // Blur carries a changed colour into its neighbours, so two modules on each side count too: 7
    // modules from 10 on take in 8 to 18. The result is a sum, so only equal ranges compare.
    for (int m = std::max(0, first - kBeside); m < std::min(Size(), first + count + kBeside); ++m) {
        const double difference = paper + contrast * Expected(m) - measured[m];
        sum += difference * difference;
    }
    return sum;
}

bool ProfileFit::LooksLikeProfile() const {
    constexpr double kMostDeviation = 0.15;  // share of the contrast; scratched codes stay below
    // A contrast of 100 allows a root mean square below 15; without contrast nothing passes.
    return std::sqrt(Misfit(0, Size()) / Size()) < kMostDeviation * std::abs(contrast);
}

double ProfileFit::MisfitWith(int first, std::span<const char> colours) {
    const auto place = bars.begin() + first;
    // The colours are copied in unchecked, so the caller has to make sure that they end within the
    // row.
    const std::vector<char> own(place, place + colours.size());
    std::copy(colours.begin(), colours.end(), place);
    const double misfit = Misfit(first, static_cast<int>(colours.size()));
    std::copy(own.begin(), own.end(), place);
    return misfit;
}

bool ProfileFit::IsBestOf(const OnedFragmentParams& table, int first, bool beginsWithBar, bool isReversed,
                          double share) {
    const int elements = table.elementsPerPattern;
    std::vector<char> colours;
    for (int row = 0; row < table.patternCount; ++row) {
        const int* counts = table.patternTable + row * elements;
        colours.clear();
        for (int i = 0; i < elements; ++i) {
            colours.insert(colours.end(), counts[isReversed ? elements - 1 - i : i], (i % 2 == 0) == beginsWithBar);
        }
        const int count = static_cast<int>(colours.size());
        // The length is tested first, before MisfitWith writes into the row. With a share of 0.8
        // and an own misfit of 100, a pattern that comes to 79 refuses the modules, while one
        // equal to them gives 100 again and passes.
        if (first + count > Size() || MisfitWith(first, colours) < share * Misfit(first, count)) return false;
    }
    return true;
}

bool ProfileFit::HasBestBorders() {
    for (int m = 0; m < Size(); ++m) {
        const bool isFirst = m > 0 && bars[m - 1] != bars[m], isLast = m + 1 < Size() && bars[m + 1] != bars[m];
        if (isFirst == isLast) continue;  // inside an element, or the only module of one
        const char other = !bars[m];
        // Changing the outermost module of an element moves its border by one: 1 1 0 becomes 1 0
        // 0.
        if (MisfitWith(m, {&other, 1}) < Misfit(m, 1)) return false;
    }
    return true;
}

}  // namespace orvane::lvx
