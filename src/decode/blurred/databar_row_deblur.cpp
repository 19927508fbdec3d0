#include "decode/blurred/databar_row_deblur.h"

#include "decode/module_function_table.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

bool RunDataBarRowDeblurTries(const OVRef<OVMatrix>& rowImage, LVX_CodeArea& area, int row,
                              std::vector<DeblurredRows>& rowsByWay) {
    struct Way {
        int estimateMode, method;
        bool keepsElements;
    };
    constexpr Way kWays[] = {{0, 0, false}, {1, 1, true}, {1, 4, true}};
    const uint64_t formats = BF_GS1_DATABAR;
    std::vector<FormatDecodeStat> statistics(2);
    const auto engine = MakeOVRefOfObject<OneD_Debluring>(rowImage);
    engine->m_codeArea = &area;
    engine->m_decodeContext = &statistics;
    rowsByWay.resize(std::size(kWays));
    for (size_t i = 0; i < std::size(kWays); ++i) {
        engine->m_estimateMode = kWays[i].estimateMode;
        engine->EstimateElements(kWays[i].keepsElements);
        engine->m_formatMethod = kWays[i].method;
        engine->m_targetFormat = 0;
        engine->m_direction = 0;
        std::vector<DeblurredElementInfo> elements;
        uint32_t isTwoWidth = 0;
        int moduleSize = 0;
        if (engine->DeblurOnedByFormat(&area, &isTwoWidth, &rowsByWay[i].entries.emplace_back(),
                                       &rowsByWay[i].groups.emplace_back(), &elements, &moduleSize, &formats, row,
                                       nullptr) != 0)
            return false;
    }
    return true;
}

OVRef<matrixcore::Result> DecodeStackedDataBarRows(DeblurredRows& rows, const LVX_CodeArea& area, DecodeHints& hints) {
    OVRef<matrixcore::Result> result;
    const auto decode = LVXModuleLoader::Instance().Table().DecodeStackedDataBarFromSegments;
    if (!decode) return result;
    int format = area.dataBar.format;
    if (format == -1 && area.dataBar.finderKind == 0) format = BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL;
    if (format == -1 && area.dataBar.finderKind == 1) format = BF_GS1_DATABAR_EXPANDED_STACKED;
    std::vector<int> sequence;
    decode(result, sequence, 0, rows.entries, rows.groups, format, &hints);
    return result;
}

}  // namespace orvane::lvx
