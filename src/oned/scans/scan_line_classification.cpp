/*
 * Ranks the linear format families by how well a set of scan lines matches them and returns up to
 * three formats for each of two passes, which differ in the flag handed to TakeLines. Run has to
 * come first: it fills one entry per family, using the same index for mEntries and mFamily.
 * TakeBest then sorts the entries, which breaks that pairing. The decoder passed in is working
 * state whose lines and format are overwritten as families are tried.
 */
#include <algorithm>

#include "oned/oned_decoder.h"
#include "oned/scans/multi_format_decoder.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

using ScanLines = std::vector<std::vector<int>>;

bool AreAddOnsWanted(const std::vector<LVX_BarcodeFormatSpecification*>* specifications) {
    return specifications && std::any_of(specifications->begin(), specifications->end(),
                                         [](const LVX_BarcodeFormatSpecification* specification) {
                                             return (specification->GetBarcodeFormatIds() & kEanUpcFormats) &&
                                                    specification->enableAddOnCode > 0;
                                         });
}

class LineClassification {
public:
    LineClassification(LVXOnedMultiFormatDecoder& decoder, const ScanLines& lines)
        : mDecoder(decoder),
          mLines(lines),
          mFamily(GetFormatFamily(BF_ONED | BF_GS1_DATABAR)),
          mEntries(MakeFormatEntries(mFamily)),
          mWithAddOns(AreAddOnsWanted(decoder.mFormatSpecifications)) {}

    void Run() {
        for (int pass = 0; pass < 2; ++pass) {
            mDecoder.TakeLines(mLines, pass == 1);
            for (size_t i = 0; i < mFamily.size(); ++i) {
                Score(i, pass);
                if (!IsDecisive(i, pass)) continue;
                // A decisive family at index 1 rules out entries 2 and up but leaves entry 0 with
                // its score. Returning here also skips a second pass that hasn't been made yet.
                std::for_each(mEntries.begin() + static_cast<std::ptrdiff_t>(i) + 1, mEntries.end(), RuleOut);
                return;
            }
        }
    }

    // Best first.
    std::vector<uint64_t> TakeBest(int pass) {
        constexpr size_t kMost = 3;
        // Equal confidences keep their order. The second call starts from the order the first one
        // left, so ties in pass 1 follow the ranking of pass 0.
        std::stable_sort(mEntries.begin(), mEntries.end(),
                         [pass](const FormatDecodeStat& a, const FormatDecodeStat& b) {
                             return a.confidences[pass] > b.confidences[pass];
                         });
        std::vector<uint64_t> formats;
        for (size_t i = 0; i < kMost && mEntries[i].confidences[pass] >= 1; ++i) {
            formats.push_back(mEntries[i].format == kEanUpcAFormats ? ChooseEan() : mEntries[i].format);
        }
        return formats;
    }

private:
    void Score(size_t i, int pass) {
        constexpr uint64_t kWidthsMeasured = BF_CODE_39 | BF_CODABAR | BF_ITF | BF_INDUSTRIAL_25;
        constexpr int kLeastMsiScore = 30;
        const uint64_t format = mFamily[i].format;
        FormatDecodeStat& entry = mEntries[i];
        if (format == kAddOnFormats && !mWithAddOns) return;
        if (format == BF_GS1_DATABAR_EXPANDED_STACKED) {
            // Scored from the entry before it, so Expanded must stand directly ahead of Expanded
            // Stacked in mFamily.
            ScoreStackedByExpanded(mEntries[i - 1], entry, pass, 0);
            return;
        }
        // While nothing has been measured (-1) the format is still tried. A finding from the first
        // pass counts in the second until the spaces are measured anew.
        if (format == BF_INDUSTRIAL_25 && mRegularity == 0) {
            RuleOut(entry);
            return;
        }
        mDecoder.TakeFormat(format);
        if (format & kWidthsMeasured) mDecoder.MeasureWidthSamples(true, true, &mRegularity);
        const int score = mDecoder.ScoreFormatOnRows(false, entry, mFamily[i].weight, pass == 1);
        if (format == BF_MSI_CODE && score < kLeastMsiScore) entry.confidences[pass] = 0;
    }

    bool IsDecisive(size_t i, int pass) const {
        constexpr size_t kWithTellingEnds = 3;
        constexpr int kSureScore = 90;
        return i < kWithTellingEnds && mEntries[i].confidences[pass] > kSureScore && (mFamily[i].format & BF_ONED);
    }

    uint64_t ChooseEan() const {
        // A bare EAN-8 has 43 elements and an EAN-13 has 59, so 50 tells them apart even with a
        // margin at both ends. Just the first line is counted.
        constexpr size_t kMostEan8Elements = 50;
        return mLines.front().size() <= kMostEan8Elements ? BF_EAN_8 : BF_EAN_13;
    }

    LVXOnedMultiFormatDecoder& mDecoder;
    const ScanLines& mLines;
    std::span<const FamilyFormat> mFamily;
    std::vector<FormatDecodeStat> mEntries;
    bool mWithAddOns;
    int mRegularity = -1;  // of the spaces: 0 irregular, 1 regular, -1 not measured
};

}  // namespace

std::pair<std::vector<uint64_t>, std::vector<uint64_t>> LVXOnedMultiFormatDecoder::DecodeOnedByScanLines(
    const std::vector<std::vector<int>>& scanLines) {
    if (scanLines.empty()) return {};
    LineClassification classification(*this, scanLines);
    classification.Run();
    std::vector<uint64_t> forward = classification.TakeBest(0);
    return {std::move(forward), classification.TakeBest(1)};
}

}  // namespace orvane::lvx
