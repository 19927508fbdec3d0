/*
 * Decodes lines of element widths that are given directly instead of being read from an image.
 * Both entry points set the decoder's format, choose a fragment decoder and then share
 * DecodeLines, which loads the lines, measures their widths and decodes the rows. One tries a
 * single format in a given direction; the other goes through a table of formats in both directions
 * until a result has a wanted name.
 */
#include "oned/scans/direct_scan_decoders.h"

#include <algorithm>
#include <utility>

#include "oned/characters/add_on_text.h"
#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using ScanLines = std::vector<std::vector<int>>;

void TakeScanLines(LVXOnedDecoderBase& decoder, const ScanLines& lines, const ScanLineEnds& ends, bool reversed,
                   bool swapsEnds) {
    decoder.TakeLines(lines, reversed);
    for (size_t i = 0; i < lines.size(); ++i) {
        LVXOnedRowDecoder& row = *decoder.mRows[i];
        row.mStartPoint = ends[i][0];
        row.mEndPoint = ends[i][1];
        if (swapsEnds) std::swap(row.mStartPoint, row.mEndPoint);
    }
}

// The fragment decoder is chosen.
OVRef<matrixcore::Result> DecodeLines(LVXOnedDecoderBase& decoder, const ScanLines& lines, const ScanLineEnds& ends,
                                      bool reversed, bool swapsEnds, OnedAttempt* attempt) {
    // `ends` is indexed by line, so it needs at least as many entries.
    if (!decoder.mFragmentDecoder || lines.empty() || ends.size() < lines.size()) return {};
    decoder.FillFragmentParams();
    TakeScanLines(decoder, lines, ends, reversed, swapsEnds);
    // The widths are those of the rows, so the lines must be taken first, and decoding relies on
    // the samples.
    decoder.MeasureWidthSamples(true);
    return decoder.DecodeRows(reversed, attempt);
}

}  // namespace

OVRef<matrixcore::Result> DecodeOnedScanLinesOneFormat(LVXOnedDecoderBase& decoder, const ScanLines& scanLines,
                                                       const ScanLineEnds& ends, uint64_t format, bool reversed,
                                                       OnedAttempt* attempt) {
    // The combined Code 39 mask is read as plain Code 39.
    decoder.ReadAs(format == kCode39Formats ? uint64_t(BF_CODE_39) : format);
    decoder.GetFragmentDecoder(false);
    return DecodeLines(decoder, scanLines, ends, reversed, false, attempt);
}

OVRef<matrixcore::Result> DecodeOnedScanLinesAllFormats(LVXOnedDecoderBase& decoder, const ScanLines& scanLines,
                                                        const ScanLineEnds& ends, uint64_t formats) {
    static constexpr auto kTried = FormatsInTurn<&LinearFormat::directScan>();
    for (const LinearFormat* tried : kTried) {
        if (!(formats & tried->TriedFor(tried->directScan))) continue;
        for (bool reversed : {false, true}) {
            // Leaves only the inner loop; while the stop request stands, each later format ends
            // here too.
            if (decoder.IsStopRequested()) break;
            decoder.ReadAs(tried->format);
            decoder.GetFragmentDecoder(true);
            OVRef<matrixcore::Result> result = DecodeLines(decoder, scanLines, ends, reversed, reversed, nullptr);
            // A result under an unwanted name is dropped, and the search goes on.
            if (result && NameEanAsWanted(*result, formats)) return result;
        }
    }
    return {};
}

// A UPC-A code is an EAN-13 with a leading 0. If UPC-A is wanted, "0012345678905" becomes
// "012345678905"; an EAN-13 starting with 5 is then accepted only if EAN-13 is wanted too. Other
// formats pass unchanged.
bool NameEanAsWanted(matrixcore::Result& result, uint64_t formats) {
    if (result.format != BF_EAN_13) return true;
    if (!(formats & BF_UPC_A) || result.text.empty() || result.text[0] != '0') return (formats & BF_EAN_13) != 0;
    result.format = BF_UPC_A;
    SetTextWithAddOn(result, result.text.substr(1));
    // Attached parts are renamed in the same way, but an unwanted one doesn't reject the whole
    // result.
    for (const OVRef<matrixcore::Result>& part : result.attachedObjects) NameEanAsWanted(*part, formats);
    return true;
}

}  // namespace orvane::lvx
