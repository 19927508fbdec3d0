/*
 * Maps a measured number of modules to a symbol size. For ECC 200, one or two passes rank the
 * whole table by weighted distance from the truncated estimate, the second pass with the axes
 * swapped for upright rectangles. The hint from failed attempts can call for that second pass and
 * can settle a draw. ECC 000 to 140 needs no table: the rounded estimate is the answer.
 */
#include "deblur/matrix/datamatrix_size_choice.h"

#include <cmath>
#include <cstddef>
#include <vector>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using matrixcore::datamatrix::DMVersion;
using Versions = std::vector<OVRef<DMVersion>>;

// One pass over the table of sizes, as they are or lying on their side.
struct Pass {
    Pass(const Versions& versions, const DataMatrixSizeQuery& query, bool isTransposed) : isTransposed(isTransposed) {
        const float rows = std::trunc(query.estimate[isTransposed ? 1 : 0]);
        const float columns = std::trunc(query.estimate[isTransposed ? 0 : 1]);
        for (size_t i = 0; i < versions.size(); ++i) {
            const DMVersion& version = *versions[i];
            const float score = std::abs(float(version.symbolSizeColumns) - columns) * query.weights[1] +
                                std::abs(float(version.symbolSizeRows) - rows) * query.weights[0];
            if (score < bestScore) {
                bestScore = score;
                best = std::ptrdiff_t(i);
                // A tie belongs to the best score so far, so a better one drops it.
                tie = kNone;
            } else if (score == bestScore && (IsSquare(version) || !IsSquare(*versions[size_t(best)]))) {
                // Reached by a square, or by a rectangle while the best is one too. For 11 by 11,
                // both 10 by 10 and 12 by 12 score 2; the first stays the best and the second
                // becomes the tie.
                tie = std::ptrdiff_t(i);
            }
        }
    }
    static bool IsSquare(const DMVersion& version) { return version.symbolSizeRows == version.symbolSizeColumns; }

    static constexpr std::ptrdiff_t kNone = -1;
    bool isTransposed;
    float bestScore = 288;  // both sides of the largest size
    std::ptrdiff_t best = 0, tie = kNone;
};

DataMatrixSize SizeOf(const OVRef<DMVersion>& version, bool isTransposed) {
    // Only the module counts are swapped; the version still describes the lying symbol.
    const int rows = version->symbolSizeRows, columns = version->symbolSizeColumns;
    return {isTransposed ? ModuleCounts{columns, rows} : ModuleCounts{rows, columns}, version};
}

DataMatrixSizeChoice ChooseOddSquare(const std::array<float, 2>& estimate) {
    DataMatrixSizeChoice choice{.isFound = true};
    choice.size.modules = {MathUtils::round(estimate[0]), MathUtils::round(estimate[1])};
    choice.isExact = choice.size.modules[0] == choice.size.modules[1] && choice.size.modules[0] % 2 != 0;
    return choice;
}

}  // namespace

DataMatrixSizeChoice ChooseSymbolSize(const DataMatrixSizeQuery& query) {
    constexpr float kMostModules = 150;
    const auto& [rows, columns] = query.estimate;
    // Written as negations so that NaN is refused too.
    if (!(rows >= 1 && rows < kMostModules) || !(columns >= 1 && columns < kMostModules)) return {};
    if (query.isEcc000To140) return ChooseOddSquare(query.estimate);

    const Versions versions = DMVersion::getAllVersions();
    const bool hintStands = query.hint[1] > 0 && 2 * query.hint[1] < query.hint[0];
    Pass pass(versions, query, false);
    // An estimate counts as upright when it is more than twice as tall as wide: 48 by 16 is, as 32
    // < 48. On equal scores the swapped pass wins.
    if (hintStands || 2 * columns < rows) {
        const Pass transposed(versions, query, true);
        if (transposed.bestScore <= pass.bestScore) pass = transposed;
    }
    // The score comes from the truncated estimate, so 40.9 by 40 also counts as exact.
    DataMatrixSizeChoice choice{.isFound = true, .isExact = pass.bestScore == 0};
    if (pass.tie != Pass::kNone && query.wantsAlternative) {
        const size_t next = size_t(pass.best) + 1;
        if (next < versions.size() && SizeOf(versions[next], pass.isTransposed).modules == query.hint) {
            pass.best = std::ptrdiff_t(next);
        } else {
            choice.alternative = SizeOf(versions[size_t(pass.tie)], false);
        }
    }
    choice.size = SizeOf(versions[size_t(pass.best)], pass.isTransposed);
    return choice;
}

std::vector<DataMatrixSize> GetDataMatrixSizes() {
    std::vector<DataMatrixSize> sizes;
    for (const OVRef<DMVersion>& version : DMVersion::getAllVersions()) {
        sizes.push_back(SizeOf(version, false));
        if (!Pass::IsSquare(*version)) sizes.push_back(SizeOf(version, true));
    }
    return sizes;
}

}  // namespace orvane::lvx
