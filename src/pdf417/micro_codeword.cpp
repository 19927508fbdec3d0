/*
 * Reads one codeword, data or row address, from a single image row. The given column is aligned
 * and moved to the codeword's first run, and the run widths measured from there are turned into a
 * symbol and a value by lookup. Implausible widths end the attempt early with a codeword as it was
 * made. Position follows identification, and the comparison with expected widths comes last, since
 * it needs a search that names them.
 */
#include "pdf417/micro_codeword.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "pdf417/micro_structure.h"
#include "pdf417/symbol_decoding.h"
#include "pipeline/decode_hints.h"
#include "platform/imaging/ink.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::kInk;

constexpr int kDataModules = 17, kDataElements = 8, kAddressElements = 6;

// The pixel that the codeword's first run begins on, towards the left in both directions: a start that is more than the
// tolerance off then fails at once, where a look to the right would take up a later codeword.
int StepBackToFirstRun(const unsigned char* pixels, const CodewordSearch& search, int start) {
    // Clamping keeps the first pixel read inside the range, which the caller has checked is not
    // empty.
    int x = std::clamp(start, search.minColumn, search.maxColumn - 1);
    while (x >= search.minColumn && (pixels[x] == kInk) != search.leftToRight) --x;
    // One less than the first searched column when no pixel of the wanted colour was met.
    return x;
}

bool HasThinElement(const std::vector<int>& widths, int total, int modules) {
    constexpr float kLeastShare = 0.6f;
    // 34 pixels over 17 modules make 2 pixels a module, so the least is 1.2 and a 1-pixel element
    // fails.
    const float least = kLeastShare * static_cast<float>(total) / static_cast<float>(modules);
    return static_cast<float>(*std::min_element(widths.begin(), widths.end())) < least;
}

void IdentifyData(const std::vector<int>& widths, Codeword& codeword) {
    const CodewordPair pair = LookupCodewordBySymbol(DecodeSymbolValue(widths, nullptr));
    codeword.value = pair.value;
    codeword.symbol = pair.symbol;
    // A negative symbol means that the lookup failed; the cluster then keeps its default.
    if (pair.symbol >= 0) codeword.cluster = ClusterOfCounts(ElementsOfSymbol(pair.symbol));
}

bool IdentifyRowAddress(const std::vector<int>& widths, Codeword& codeword) {
    const int pattern = PatternOfModuleCounts(SampleModuleCounts(widths, true, nullptr));
    const int address = FindRowAddress(pattern);
    if (address == 0) return false;
    codeword.value = address;
    codeword.symbol = pattern;
    // Addresses 1, 2 and 3 give clusters 0, 3 and 6; address 4 starts again at 0.
    codeword.cluster = (address - 1) % 3 * 3;
    return true;
}

}  // namespace

bool MicroPDF417Context::IsStopped() const { return scanning.hints && scanning.hints->skip; }

void CodewordWidths::Include(int width) {
    // Must precede the maximum: IsKnown() reads that field, and the first width would otherwise be
    // compared with the initial 0.
    minimum = IsKnown() ? std::min(minimum, width) : width;
    maximum = std::max(maximum, width);
}

// Multiplying first loses less to truncation: 35 scaled by 2/3 gives 23, while dividing first
// would give 22.
CodewordWidths CodewordWidths::Scaled(int numerator, int denominator) const {
    return {minimum * numerator / denominator, maximum * numerator / denominator};
}

OVRef<Codeword> DetectMicroPDF417Codeword(const MicroPDF417Context& context, const OVMatrix& image,
                                          const CodewordSearch& search, int startColumn, int imageRow,
                                          MicroCodewordKind kind) {
    const auto invalid = [] { return orvane::MakeOVRefOfObject<Codeword>(); };
    CodewordSearch inside = search;
    inside.minColumn = std::max(search.minColumn, 0);
    inside.maxColumn = std::min(search.maxColumn, image.GetCols());
    if (imageRow < 0 || imageRow >= image.GetRows() || inside.minColumn >= inside.maxColumn) return invalid();

    const bool isData = kind == MicroCodewordKind::kData;
    const unsigned char* pixels = image.ptr(imageRow);
    const int aligned = AlignCodewordStart(context.scanning, pixels, image.GetCols(), inside, startColumn);
    const int start = StepBackToFirstRun(pixels, inside, aligned);
    std::vector<int> widths = MeasureElementWidths(pixels, inside, start, isData ? kDataElements : kAddressElements);
    const int total = std::accumulate(widths.begin(), widths.end(), 0);
    // Empty widths add up to 0 and stop here, before HasThinElement takes the smallest of them.
    if (total == 0 || HasThinElement(widths, total, isData ? kDataModules : kRowAddressModules)) return invalid();
    if (search.maxWidth > 0 && !HasAllowedWidth(context.scanning, search, total)) return invalid();

    // A leftward scan measures the runs from the right end, but the lookups take them from left to
    // right.
    if (!search.leftToRight) std::reverse(widths.begin(), widths.end());
    auto codeword = orvane::MakeOVRefOfObject<Codeword>();
    if (isData) {
        IdentifyData(widths, *codeword);
    } else if (!IdentifyRowAddress(widths, *codeword)) {
        return codeword;
    }
    // Leftward from column 99 with a total of 34, the codeword starts at 66 and ends at 100, one
    // past its last pixel.
    codeword->startX = search.leftToRight ? start : start + 1 - total;
    codeword->endX = codeword->startX + total;
    codeword->imageRow = imageRow;
    if (search.maxWidth <= 0) return codeword;
    const int tolerance = context.scanning.widthTolerance;
    codeword->widthInTolerance = total >= search.minWidth - tolerance && total <= search.maxWidth + tolerance;
    // Distance from the middle of the expected range: for widths 32 to 36, a total of 35 scores 1.
    codeword->score = std::fabs(static_cast<float>(total) - static_cast<float>(search.minWidth + search.maxWidth) / 2);
    return codeword;
}

}  // namespace matrixcore::pdf417
