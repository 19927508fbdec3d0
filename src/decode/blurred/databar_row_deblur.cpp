/*
 * Deblurs the rows of a stacked GS1 DataBar symbol, decodes them together and checks the text
 * against the grey profiles. RunDataBarRowDeblurTries is called once a row, in the order of the
 * rows, and adds module counts and a profile to one set of lists for each way of deblurring.
 * DecodeStackedDataBarRows then takes the set of one way; row i of the profiles has to belong to
 * row i of the decoded widths.
 */
#include "decode/blurred/databar_row_deblur.h"

#include <algorithm>
#include <optional>

#include "deblur/bars/profile_fit.h"
#include "decode/module_function_table.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

namespace {

// Each row shows the widths that the text has for it, and not the same ones as the row above: a zone that is only one
// printed row high is cut in two all the same.
bool AreRowsExplained(const std::vector<RowProfile>& rows, const std::vector<int>& widths) {
    constexpr int kRowWidths = 21;  // two characters and a finder
    std::vector<int> above;
    for (size_t i = 0; i < rows.size(); ++i) {
        if (widths.size() < (i + 1) * kRowWidths) return false;
        const auto begin = widths.begin() + i * kRowWidths;
        std::vector<int> row(begin, begin + kRowWidths);
        if (row == above) return false;
        above = row;
        const auto& [values, elements] = rows[i];
        // The guards share what the text leaves over: of 26 entries with the sentinel, 25 - 21 = 4
        // elements remain, so the text begins at element 2. Rows that are too short fail in
        // ExplainsDataBar.
        const int first = (static_cast<int>(elements.size()) - 1 - kRowWidths) / 2;
        if (ExplainsDataBar(values, elements, first, row)) continue;
        std::reverse(row.begin(), row.end());  // upside down
        if (!ExplainsDataBar(values, elements, first, row)) return false;
    }
    return true;
}

}  // namespace

bool ExplainsDataBar(std::span<const double> profile, const std::vector<OneDDeblurElement>& elements, int first,
                     const std::vector<int>& widths) {
    const int last = first + static_cast<int>(widths.size()) - 1, end = static_cast<int>(elements.size()) - 1;
    if (first < 0 || last >= end) return false;
    // A guard has elements of one module, two at most; the row is compared from bar to bar.
    const int firstBar = (first - 1) / 2 * 2, lastBar = std::min((last + 2) / 2 * 2, end - 1);
    // With 21 widths from element 2 of 25, `firstBar` is 0 and `lastBar` 24, so two ones are added
    // on both sides. With `first` 1 a single one goes in front, with 0 none.
    std::vector<int> counts(first - firstBar, 1);
    counts.insert(counts.end(), widths.begin(), widths.end());
    counts.insert(counts.end(), lastBar - last, 1);
    std::optional<ProfileFit> fit = ProfileFit::Lay(profile, counts, BordersOf(elements, firstBar, lastBar));
    return fit && fit->HasBestBorders();
}

bool RunDataBarRowDeblurTries(const OVRef<OVMatrix>& rowImage, LVX_CodeArea& area,
                              std::vector<DeblurredRows>& rowsByWay) {
    struct Way {
        EstimateMode estimateMode;
        FormatMethod method;
        bool keepsElements;
    };
    constexpr Way kWays[] = {{EstimateMode::kPlain, FormatMethod::kSinglePass, false},
                             {EstimateMode::kSplitting, FormatMethod::kNarrowWidths, true},
                             {EstimateMode::kSplitting, FormatMethod::kGreyClusters, true}};
    // Declared before the engine, which points to it, and so outlives it.
    std::vector<FormatDecodeStat> statistics(2);
    const auto engine = MakeOVRefOfObject<OneD_Debluring>(rowImage);
    engine->m_codeArea = &area;
    engine->m_decodeContext = &statistics;
    rowsByWay.resize(std::size(kWays));
    for (size_t i = 0; i < std::size(kWays); ++i) {
        engine->EstimateElements(kWays[i].estimateMode, kWays[i].keepsElements);
        DeblurredWidths widths =
            engine->DeblurOnedByFormat({.method = kWays[i].method, .wantedFormats = BF_GS1_DATABAR});
        // The ways before this one have already stored the row, so their lists are longer by one
        // then.
        if (widths.IsEmpty()) return false;
        rowsByWay[i].entries.push_back(std::move(widths.entries));
        rowsByWay[i].groups.push_back(std::move(widths.groups));
        // Copies, as the next way works on the same engine, which ends with this call.
        rowsByWay[i].profiles.push_back(
            {{engine->m_profile, engine->m_profile + engine->m_profileCount}, engine->m_elements});
    }
    return true;
}

OVRef<matrixcore::Result> DecodeStackedDataBarRows(DeblurredRows& rows, const LVX_CodeArea& area, DecodeHints& hints) {
    OVRef<matrixcore::Result> result;
    const auto decode = LVXModuleLoader::Instance().Table().DecodeStackedDataBarFromSegments;
    if (!decode) return result;
    // -1 = not known yet: the kind of finder then chooses between the two stacked formats, and
    // another kind leaves -1 for the decoder.
    int format = area.dataBar.format;
    if (format == -1 && area.dataBar.finderKind == 0) format = BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL;
    if (format == -1 && area.dataBar.finderKind == 1) format = BF_GS1_DATABAR_EXPANDED_STACKED;
    std::vector<int> sequence;
    decode(result, sequence, 0, rows.entries, rows.groups, format, &hints);
    const bool isExpanded = format == BF_GS1_DATABAR_EXPANDED_STACKED;  // its check value and finders say more
    if (result && !isExpanded && !AreRowsExplained(rows.profiles, result->moduleWidths)) return {};
    return result;
}

}  // namespace orvane::lvx
