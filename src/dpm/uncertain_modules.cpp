/*
 * Decodes a grid of modules in which some are uncertain, by trying values for them. The first
 * attempt has them all dark; after each failure an iterator supplies another combination, which is
 * written into the same flags, and a new bit matrix is built from these. It ends with the first
 * success, when the combinations run out or at the limit of attempts.
 */
#include "dpm/uncertain_modules.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovdataprioriterater.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Bounds the time: 10 uncertain modules already have 1024 combinations.
constexpr int kMostAttempts = 100;

OVRef<matrixcore::DecoderResult> Decode(const OVRef<matrixcore::BitMatrix>& bits, uint32_t formatGroup) {
    if (formatGroup == BFG_DATAMATRIX) return matrixcore::datamatrix::Decoder(MM_BOTH).decode(bits);
    return matrixcore::qrcode::Decoder(MM_BOTH, false).decode(bits, false);
}

}  // namespace

int ModuleMatrix::CountUncertain() const {
    return static_cast<int>(std::count_if(values.begin(), values.end(), [](uint8_t value) {
        return value == kUncertainModule || value == kUnjudgedModule;
    }));
}

DecodedModules DecodeDPMModuleGrid(const ModuleMatrix& modules, uint32_t formatGroup) {
    const bool isQR = formatGroup == BFG_QR;
    if (!isQR && formatGroup != BFG_DATAMATRIX) return {};
    // A QR symbol is square with an odd side: 21 by 21 goes on, 22 by 22 doesn't.
    if (isQR && (modules.rows != modules.columns || modules.rows % 2 == 0)) return {};
    std::vector<int> uncertain;
    std::vector<uint8_t> isDark(modules.values.size());
    std::vector<AmbiguousIndexValuesInfo> entries;
    for (size_t i = 0; i < modules.values.size(); ++i) {
        isDark[i] = modules.values[i] != kLightModule;
        if (modules.values[i] != kUncertainModule && modules.values[i] != kUnjudgedModule) continue;
        // Entries and `uncertain` grow together, so the i-th value of a combination belongs to
        // module uncertain[i].
        entries.push_back({{1, 0}, 10, static_cast<int>(uncertain.size())});  // dark, light
        uncertain.push_back(static_cast<int>(i));
    }

    OVDataPriorIterater combinations(2, entries);
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        const auto bits = MakeOVRefOfObject<matrixcore::BitMatrix>(modules.columns, modules.rows);
        for (size_t i = 0; i < isDark.size(); ++i) {
            if (isDark[i]) bits->set(i % modules.columns, static_cast<uint32_t>(i / modules.columns));
        }
        // The decoder may leave a mirrored symbol transposed.
        const auto read = MakeOVRefOfObject<matrixcore::BitMatrix>(modules.columns, modules.rows);
        // Both matrices have the same size and so the same number of words. The decoder works on
        // the copy; `bits` is returned as it was sampled.
        std::copy_n(bits->bits->data(), bits->wordCount, read->bits->data());
        if (const auto decoded = Decode(read, formatGroup)) return {decoded, bits, modules.quarterTurns};
        if (uncertain.empty() || !combinations.UpdateCurAmbiguousWordsArray()) break;
        const std::vector<int>& values = combinations.GetCurAmbiguousWordsArray();
        for (size_t i = 0; i < uncertain.size(); ++i) isDark[uncertain[i]] = static_cast<uint8_t>(values[i]);
    }
    return {};
}

}  // namespace orvane::lvx
