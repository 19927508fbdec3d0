#include "oned/goods_code_view.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <vector>

#include "oned/add_on_matching.h"
#include "oned/ean_upc_modules.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using Modules = std::vector<uint8_t>;
using Corners = std::array<OVPoint_<float>, 4>;  // clockwise from the top left one of the printed code

constexpr int kSamplesPerModule = 4;

// The code's surroundings, upright: its corners lie whole modules and rows from the edges.
class UprightPicture {
public:
    struct Layout {
        int modules, rows;  // of the code
        int modulesBefore, modulesBehind, rowsAround;
    };

    UprightPicture(const OVMatrix& picture, const OVMatrix& pictureToRegion, const Corners& code, const Layout& layout)
        : mLayout(layout) {
        const float left = layout.modulesBefore * kSamplesPerModule - 0.5f, top = layout.rowsAround - 0.5f;
        const float right = left + layout.modules * kSamplesPerModule, bottom = top + layout.rows;
        const Corners upright{{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
        const OVRef<OVMatrix> toUpright = OVTransform::GetPerspectiveTransform(code, upright);
        mToRegion = *toUpright;
        OVMatrix transform(pictureToRegion);
        OVTransform::AddPrespectiveMatToOperateMat(transform, *toUpright);
        const int columns = (layout.modulesBefore + layout.modules + layout.modulesBehind) * kSamplesPerModule;
        auto upcoming = MakeOVRefOfObject<OVMatrix>();
        if (!mToRegion.Invert() ||
            !OVTransform::OVWarpPerspective(picture, *upcoming, transform, columns, layout.rows + 2 * layout.rowsAround,
                                            OVTransform::kLinear, OVTransform::kReplicate)) {
            return;
        }
        mPixels = OVColor::Gray(upcoming);
    }

    bool IsEmpty() const { return !mPixels || mPixels->empty(); }
    int GetRows() const { return mPixels->GetRows(); }

    // Ink along the rows from `first` to before `last`: the median of each column, so that a blot or a scratch over
    // fewer than half of the rows doesn't count.
    ModuleProfile GetProfile(int first, int last) const {
        const int columns = mPixels->GetCols(), count = last - first;
        ModuleProfile profile{std::vector<float>(columns + 1), kSamplesPerModule, 0};
        std::vector<uint8_t> column(count);
        for (int x = 0; x < columns; ++x) {
            for (int i = 0; i < count; ++i) column[i] = mPixels->ptr(first + i)[x];
            std::nth_element(column.begin(), column.begin() + count / 2, column.end());
            profile.sums[x + 1] = profile.sums[x] + (255 - column[count / 2]);
        }
        return profile;
    }

    // From modules and rows of the code.
    OVPoint_<float> ToRegion(float module, float row) const {
        std::vector<OVPoint_<float>> upright{
            {(mLayout.modulesBefore + module) * kSamplesPerModule - 0.5f, mLayout.rowsAround + row - 0.5f}},
            region;
        OVTransform::OVPerspectiveTransform(upright, region, &mToRegion);
        return region.empty() ? OVPoint_<float>() : region.front();
    }

private:
    Layout mLayout;
    OVMatrix mToRegion;
    OVRef<OVMatrix> mPixels;
};

// How well bars and paper follow the modules: 1 = entirely.
float Correlate(const ModuleProfile& profile, const Modules& modules, float first, float scale) {
    const float count = static_cast<float>(modules.size());
    float sum = 0, squares = 0, inkSum = 0, bars = 0, before = profile.GetSum(first);
    for (size_t i = 0; i < modules.size(); ++i) {
        const float behind = profile.GetSum(first + (i + 1) * scale), ink = behind - before;
        before = behind;
        sum += ink;
        squares += ink * ink;
        inkSum += modules[i] != 0 ? ink : 0;
        bars += modules[i];
    }
    const float spread = (squares - sum * sum / count) * (bars - bars * bars / count);
    constexpr float kNoContrast = 1;
    return spread > kNoContrast ? (inkSum - sum * bars / count) / std::sqrt(spread) : 0;
}

struct Ends {
    float first = 0, scale = 1, correlation = 0;
};

// Both ends of the code on one row, searched around its supposed place.
class EndSearch {
public:
    EndSearch(const ModuleProfile& profile, const Modules& modules) : mProfile(profile), mModules(modules) {}

    Ends Find(const Ends& around, float reach, float leastScale, float largestScale) const {
        // A third of a module off, the narrow bars still overlap.
        constexpr float kStep = 0.35f;
        Ends best;
        for (float scale = leastScale; scale <= largestScale; scale += kStep / mModules.size()) {
            for (float shift = -reach; shift <= reach; shift += kStep) Try(around.first + shift, scale, best);
        }
        for (float step : {0.25f, 0.12f, 0.06f}) {
            const Ends middle = best;
            for (int i = -1; i <= 1; ++i) {
                for (int j = -1; j <= 1; ++j) {
                    Try(middle.first + i * step, middle.scale + (j - i) * step / mModules.size(), best);
                }
            }
        }
        return best;
    }

private:
    void Try(float first, float scale, Ends& best) const {
        const float correlation = Correlate(mProfile, mModules, first, scale);
        if (correlation > best.correlation) best = {first, scale, correlation};
    }

    const ModuleProfile& mProfile;
    const Modules& mModules;
};

// A straight line through most of the points.
struct Slant {
    float offset = 0, slope = 0;
    float At(float place) const { return offset + slope * place; }
};

float TakeMedian(std::vector<float>& values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

Slant FitSlant(const std::vector<float>& places, const std::vector<float>& values) {
    std::vector<float> slopes, offsets;
    for (size_t i = 0; i < places.size(); ++i) {
        for (size_t j = i + 1; j < places.size(); ++j) {
            slopes.push_back((values[j] - values[i]) / (places[j] - places[i]));
        }
    }
    Slant slant;
    if (!slopes.empty()) slant.slope = TakeMedian(slopes);
    for (size_t i = 0; i < places.size(); ++i) offsets.push_back(values[i] - slant.slope * places[i]);
    slant.offset = TakeMedian(offsets);
    return slant;
}

// Where a code is supposed, and how much of the length it may take.
struct Guess {
    Corners corners;
    float leastScale, largestScale;
};

// Moves both ends of the supposed place onto the first and the last bar. False when they aren't found.
bool AlignEnds(const OVMatrix& picture, const OVMatrix& pictureToRegion, const Modules& modules, const Guess& guess,
               Corners& corners) {
    constexpr int kBands = 9, kRowsPerBand = 3, kAround = 8;
    constexpr float kLeastCorrelation = 0.7f, kReach = 2;
    const UprightPicture upright(picture, pictureToRegion, guess.corners,
                                 {static_cast<int>(modules.size()), kBands * kRowsPerBand, kAround, kAround, 0});
    if (upright.IsEmpty()) return false;
    std::vector<ModuleProfile> bands;
    for (int i = 0; i < kBands; ++i) bands.push_back(upright.GetProfile(i * kRowsPerBand, (i + 1) * kRowsPerBand));

    // One band tells about how long the code is; two more stand in for it when it is damaged.
    Ends about;
    for (int band : {kBands / 2, kBands / 4, kBands * 3 / 4}) {
        about = EndSearch(bands[band], modules).Find({kAround}, kReach, guess.leastScale, guess.largestScale);
        if (about.correlation >= kLeastCorrelation) break;
    }
    if (about.correlation < kLeastCorrelation) return false;

    std::vector<float> places, firsts, lasts;
    for (int i = 0; i < kBands; ++i) {
        constexpr float kChange = 0.02f;
        const Ends ends =
            EndSearch(bands[i], modules).Find(about, kReach, about.scale - kChange, about.scale + kChange);
        if (ends.correlation < kLeastCorrelation) continue;
        places.push_back((i + 0.5f) * kRowsPerBand);
        firsts.push_back(ends.first - kAround);
        lasts.push_back(ends.first - kAround + ends.scale * modules.size());
    }
    if (places.empty()) return false;
    const Slant first = FitSlant(places, firsts), last = FitSlant(places, lasts);
    const float bottom = kBands * kRowsPerBand;
    corners = {upright.ToRegion(first.At(0), 0), upright.ToRegion(last.At(0), 0),
               upright.ToRegion(last.At(bottom), bottom), upright.ToRegion(first.At(bottom), bottom)};
    return true;
}

// The quad may end short of the code, or behind its add-on, whose lower bars then pull one of its corners in.
std::optional<Corners> FindCode(const OVMatrix& picture, const OVMatrix& pictureToRegion, const Modules& modules,
                                const OV_Quad& quad) {
    constexpr float kNearly = 0.05f, kShortest = 0.45f, kLongest = 1.12f;
    Corners supposed, found;
    for (int i = 0; i < 4; ++i) {
        supposed[i] = {static_cast<float>(quad.GetVertices()[i].x), static_cast<float>(quad.GetVertices()[i].y)};
    }
    const auto [topLeft, topRight, bottomRight, bottomLeft] = supposed;
    Corners alongBottom = supposed, alongTop = supposed;
    alongBottom[1] = {topLeft.x + bottomRight.x - bottomLeft.x, topLeft.y + bottomRight.y - bottomLeft.y};
    alongTop[2] = {bottomLeft.x + topRight.x - topLeft.x, bottomLeft.y + topRight.y - topLeft.y};
    for (const Guess& guess : {Guess{supposed, 1 - kNearly, 1 + kNearly}, Guess{alongBottom, kShortest, kLongest},
                               Guess{alongTop, kShortest, kLongest}}) {
        if (AlignEnds(picture, pictureToRegion, modules, guess, found)) return found;
    }
    return {};
}

struct RowRange {
    float first, last;
};

// The contrast between bars and spaces in a part of the modules.
float MeasureStep(const ModuleProfile& profile, const Modules& modules, int modulesBefore, int first, int last) {
    float ink[2] = {}, count[2] = {};
    for (int i = first; i < last; ++i) {
        ink[modules[i]] +=
            profile.GetMean(static_cast<float>(modulesBefore + i), static_cast<float>(modulesBefore + i + 1));
        ++count[modules[i]];
    }
    return ink[1] / std::max(count[1], 1.0f) - ink[0] / std::max(count[0], 1.0f);
}

// The rows that these bars cross, from the middle outwards; they end where half of the ink is left. Damage may hide
// some of them.
RowRange FindBars(const std::vector<ModuleProfile>& rows, const Modules& modules, int modulesBefore, int first,
                  int last) {
    constexpr float kLargestGap = 0.18f;  // of the rows
    const int count = static_cast<int>(rows.size()), middle = count / 2;
    std::vector<float> steps(count);
    for (int row = 0; row < count; ++row) steps[row] = MeasureStep(rows[row], modules, modulesBefore, first, last);
    std::vector<float> inner(steps.begin() + count / 3, steps.end() - count / 3);
    const float half = TakeMedian(inner) / 2;
    const int gap = static_cast<int>(kLargestGap * count);
    // Between the last row with bars and the next one, by their contrast.
    const auto findEnd = [&](int direction) {
        int end = middle;
        for (int row = middle; row >= 0 && row < count && std::abs(row - end) <= gap; row += direction) {
            if (steps[row] >= half) end = row;
        }
        const int next = end + direction;
        if (next < 0 || next >= count) return static_cast<float>(end);
        return end + direction * std::clamp((steps[end] - half) / std::max(steps[end] - steps[next], 1.0f), 0.0f, 1.0f);
    };
    return {findEnd(-1) + 0.5f, findEnd(1) + 0.5f};
}

// What ink and paper look like here, told by modules that are known: least squares over ink = paper + contrast * module
// + spilt * neighbours.
struct Contrast {
    float paper = 0, contrast = 0, spill = 0;
};

Contrast MeasureContrast(const ModuleProfile& profile, const Modules& modules, int modulesBefore) {
    double sums[3][4] = {};
    const int count = static_cast<int>(modules.size());
    for (int i = 0; i < count; ++i) {
        const double neighbours = (i > 0 ? modules[i - 1] : 0) + (i + 1 < count ? modules[i + 1] : 0);
        const double ink =
            profile.GetMean(static_cast<float>(modulesBefore + i), static_cast<float>(modulesBefore + i + 1));
        const double terms[] = {1, static_cast<double>(modules[i]), neighbours, ink};
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 4; ++column) sums[row][column] += terms[row] * terms[column];
        }
    }
    for (int pivot = 0; pivot < 3; ++pivot) {
        if (std::abs(sums[pivot][pivot]) < 1e-9) return {};
        for (int row = 0; row < 3; ++row) {
            if (row == pivot) continue;
            const double factor = sums[row][pivot] / sums[pivot][pivot];
            for (int column = pivot; column < 4; ++column) sums[row][column] -= factor * sums[pivot][column];
        }
    }
    const double paper = sums[0][3] / sums[0][0], own = sums[1][3] / sums[1][1], spilt = sums[2][3] / sums[2][2];
    const double contrast = own + 2 * spilt;
    if (contrast <= 0) return {};
    return {static_cast<float>(paper), static_cast<float>(contrast),
            static_cast<float>(std::clamp(spilt / contrast, 0.0, 0.33))};
}

// Ink from 0 to 1.
void Normalize(ModuleProfile& profile, const Contrast& contrast) {
    for (size_t i = 1; i < profile.sums.size(); ++i) {
        profile.sums[i] = (profile.sums[i] - i * contrast.paper) / contrast.contrast;
    }
    profile.spill = contrast.spill;
}

// Squared errors of seven modules if they were this digit.
float MeasureDigit(const ModuleProfile& profile, const Modules& modules, int modulesBefore, int firstModule,
                   const uint8_t* digit, int flip) {
    float error = 0;
    for (int i = 0; i < kDigitModules; ++i) {
        const int own = digit[i] ^ flip, module = modulesBefore + firstModule + i;
        const int before = i > 0 ? digit[i - 1] ^ flip : modules[firstModule - 1];
        const int behind = i + 1 < kDigitModules ? digit[i + 1] ^ flip : modules[firstModule + kDigitModules];
        const float expected = own + profile.spill * (before + behind - 2 * own);
        const float difference = profile.GetMean(static_cast<float>(module), static_cast<float>(module + 1)) - expected;
        error += difference * difference;
    }
    return error;
}

// A part of a longer code may pass for a UPC-E one.
bool HasQuietZones(const ModuleProfile& profile, const Modules& modules, int modulesBefore) {
    constexpr float kMostInk = 0.4f;
    constexpr int kModules = 2;
    const float first = static_cast<float>(modulesBefore), end = first + static_cast<float>(modules.size());
    return profile.GetMean(first - kModules, first) < kMostInk && profile.GetMean(end, end + kModules) < kMostInk;
}

GoodsCodeView::Digits CompareDigits(const ModuleProfile& profile, const Modules& modules, uint64_t format,
                                    int modulesBefore) {
    // A text whose check digit is right differs from the true one in two digits at least.
    constexpr int kOtherDigits = 2;
    constexpr float kClearLead = 0.12f, kSureLead = 0.1f;
    int others = 0;
    bool isSure = true;
    for (const DigitPlace& place : GetDigitPlaces(format)) {
        const uint8_t* read = modules.data() + place.firstModule;
        const float own = MeasureDigit(profile, modules, modulesBefore, place.firstModule, read, 0);
        float lead = std::numeric_limits<float>::max();
        for (int row = 0; row < (place.isOfSetC ? 10 : 20); ++row) {
            const uint8_t* digit = GetDigitModules()[row].data();
            const int flip = place.isOfSetC ? 1 : 0;
            const bool isRead =
                std::equal(read, read + kDigitModules, digit, [flip](int a, int b) { return a == (b ^ flip); });
            if (isRead) continue;
            lead = std::min(lead, MeasureDigit(profile, modules, modulesBefore, place.firstModule, digit, flip) - own);
        }
        if (lead < -kClearLead) ++others;
        if (lead < kSureLead) isSure = false;
    }
    if (others >= kOtherDigits || (format == BF_UPC_E && !HasQuietZones(profile, modules, modulesBefore))) {
        return GoodsCodeView::Digits::kOthers;
    }
    return isSure ? GoodsCodeView::Digits::kConfirmed : GoodsCodeView::Digits::kUnclear;
}

OVQuadPoints Round(const Corners& corners) {
    OVQuadPoints points;
    for (int i = 0; i < 4; ++i) points[i] = {MathUtils::round(corners[i].x), MathUtils::round(corners[i].y)};
    return points;
}

float Distance(const OVPoint_<float>& a, const OVPoint_<float>& b) { return std::hypot(a.x - b.x, a.y - b.y); }

// Printed 7 to 12 modules behind the code.
constexpr float kNearestAddOn = 5, kFarthestAddOn = 16;

// Reads the add-on on rows between the ends of the code's bars. Its own begin lower, below its digits.
MatchedAddOn FindAddOn(const UprightPicture& upright, const Contrast& contrast, float codeEnd, int firstRow,
                       int lastRow) {
    // All of its rows, or those that a blot leaves free.
    constexpr float kErrorWithoutDamage = 0.003f;
    constexpr float kParts[][2] = {{0.35f, 1}, {0.7f, 1}, {0.35f, 0.7f}, {0.5f, 0.85f}};
    MatchedAddOn best;
    for (const auto& [from, to] : kParts) {
        const int first = firstRow + static_cast<int>(from * (lastRow - firstRow));
        const int last = std::max(firstRow + static_cast<int>(to * (lastRow - firstRow)), first + 1);
        ModuleProfile profile = upright.GetProfile(first, last);
        Normalize(profile, contrast);
        const MatchedAddOn match = MatchAddOn(profile, codeEnd + kNearestAddOn, codeEnd + kFarthestAddOn);
        if (match.isSure() && best.isSure() && match.text != best.text) return {};
        if (match.isSure() && (!best.isSure() || match.error < best.error)) best = match;
        if (match.isSure() && match.error < kErrorWithoutDamage) return match;
    }
    return best;
}

}  // namespace

std::optional<GoodsCodeView> ViewGoodsCode(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t format, const std::string& text,
                                           bool withAddOn) {
    const Modules modules = MakeEanUpcModules(format, text);
    if (modules.empty() || picture.empty()) return {};
    const std::optional<Corners> found = FindCode(picture, pictureToRegion, modules, quad);
    if (!found) return {};

    constexpr int kBefore = 2, kQuiet = 3, kLongestAddOn = 72, kFewestRows = 12, kMostRows = 80;
    const Corners& corners = *found;
    const int count = static_cast<int>(modules.size());
    const float moduleSize = (Distance(corners[0], corners[1]) + Distance(corners[3], corners[2])) / 2 / count;
    const float height = (Distance(corners[0], corners[3]) + Distance(corners[1], corners[2])) / 2;
    if (!(moduleSize > 0)) return {};
    const int rows = static_cast<int>(std::clamp(height / moduleSize, float{kFewestRows}, float{kMostRows}));
    const int around = rows / 2;
    const UprightPicture upright(picture, pictureToRegion, corners,
                                 {count, rows, kBefore, withAddOn ? kLongestAddOn : kQuiet, around});
    if (upright.IsEmpty()) return {};

    // The upper and the lower end of the bars, told by either half of them.
    std::vector<ModuleProfile> profiles;
    for (int row = 0; row < upright.GetRows(); ++row) profiles.push_back(upright.GetProfile(row, row + 1));
    const RowRange left = FindBars(profiles, modules, kBefore, 0, count / 2);
    const RowRange right = FindBars(profiles, modules, kBefore, count / 2, count);
    const auto lineThrough = [&](float atLeft, float atRight) {
        const float slope = (atRight - atLeft) / (count / 2.0f);
        return Slant{atLeft - slope * count / 4 - around, slope};
    };
    const Slant top = lineThrough(left.first, right.first), bottom = lineThrough(left.last, right.last);
    const float end = static_cast<float>(count);
    GoodsCodeView view;
    view.corners = Round({upright.ToRegion(0, top.At(0)), upright.ToRegion(end, top.At(end)),
                          upright.ToRegion(end, bottom.At(end)), upright.ToRegion(0, bottom.At(0))});
    const int firstRow = static_cast<int>(std::max(left.first, right.first));
    const int lastRow = std::max(static_cast<int>(std::min(left.last, right.last)), firstRow + 1);

    ModuleProfile profile = upright.GetProfile(firstRow, lastRow);
    const Contrast contrast = MeasureContrast(profile, modules, kBefore);
    if (!(contrast.contrast > 0)) return {};
    Normalize(profile, contrast);
    view.digits = CompareDigits(profile, modules, format, kBefore);
    if (!withAddOn) return view;

    const MatchedAddOn addOn = FindAddOn(upright, contrast, kBefore + end, firstRow, lastRow);
    if (!addOn.isSure()) return view;
    view.addOnText = addOn.text;
    const float first = addOn.firstModule - kBefore, last = first + addOn.modules;
    view.addOnCorners = Round({upright.ToRegion(first, top.At(first)), upright.ToRegion(last, top.At(last)),
                               upright.ToRegion(last, bottom.At(last)), upright.ToRegion(first, bottom.At(first))});
    return view;
}

}  // namespace orvane::lvx
