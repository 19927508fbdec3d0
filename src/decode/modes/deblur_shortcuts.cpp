/*
 * Picks a direct way to read a localized zone and hands a usable result to the processor.
 * TryDeblurShortcuts chooses by what the zone carries: a DPM binary image, then scan rows together
 * with the localization mode, then postal points. A DirectReading made for that one call does the
 * work through references into the wrapper, so wrapper, processor and contour image must outlive
 * it. A way that reads nothing simply returns, and the caller still gets true. The fast-scan way
 * also writes to the zone, which can lose its linear classification.
 */
#include "decode/modes/deblur_shortcuts.h"

#include <algorithm>
#include <utility>

#include "decode/blurred/run_width_decoding.h"
#include "decode/modes/deblur_mode_loop.h"
#include "decode/modes/direct_attempts.h"
#include "decode/units/decode_unit.h"
#include "oned/postal/multi_state_entry.h"
#include "oned/scans/direct_scan_decoders.h"
#include "pipeline/decode_stage_helpers.h"
#include "pipeline/decoded_barcode.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// One zone of the loop, read without its modes.
class DirectReading {
public:
    DirectReading(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage)
        : mWrapper(wrapper),
          mProcessor(processor),
          mZone(*wrapper.localizedBarcode),
          mContourImage(contourImage),
          mFormats(wrapper.formats) {}

    void ReadPartMark() {
        const OVRef<LVX_CodeArea> codeArea = mZone.CopyCodeArea();
        if (!codeArea) return;
        std::vector<OVRef<matrixcore::Result>> results;
        TryDecodeDPM(mZone.dpmBinaryImage, mZone.dpmGrayImage, mContourImage.get(), codeArea, results);
        // The list starts empty and TryDecodeDPM appends at most one result, so the first is the
        // only one.
        if (!results.empty()) HandBack(results.front(), mZone.dpmBinaryImage);
    }

    void ReadFastScanRows() {
        // The rows are bare run widths, so the result has no place in the image until PlaceInZone
        // gives it one.
        OVRef<matrixcore::Result> result = DecodeRows();
        if (!result) return;
        OVLog::m_instance.WriteTextLog(9, "DecodeSuccess In scandirectly");
        PlaceInZone(*result);
        HandBackIfSure(result);
    }

    void ReadScanLines() {
        // No PlaceInZone here: the decoder gets the image and the code area itself.
        HandBackIfSure(DecodeDirectScanOned(mZone.GetLocatedImage().get(), *mWrapper.codeAreaInfo->codeArea, mFormats,
                                            *mWrapper.formatSpecifications));
    }

    void ReadPostalBars() {
        DecodeHints hints;
        hints.formats = mFormats;
        hints.specification = FindUnitFormatSpecification(mFormats, *mWrapper.formatSpecifications);
        hints.specifications = mWrapper.formatSpecifications;
        hints.contourImage = mContourImage;
        OVRef<matrixcore::Result> result;
        DecodePostalAlongPresetLines(result, mZone.GetLocatedImage().get(), mWrapper.codeAreaInfo->codeArea.get(),
                                     &hints);
        if (result) HandBack(result, mZone.GetLocatedImage());
    }

private:
    void HandBack(const OVRef<matrixcore::Result>& result, const OVRef<OVMatrix>& image) {
        HandBackResult(mWrapper, mProcessor, result, image, mZone.GetLocatedTransform());
    }

    // EAN-13 codes are easily misread.
    void HandBackIfSure(const OVRef<matrixcore::Result>& result) {
        constexpr int kSureEan13 = 50;
        // An EAN-13 result of confidence 49 is dropped and one of 50 goes through; other formats
        // pass whatever their confidence.
        if (!result || ((result->format & kEan13Formats) && result->confidence < kSureEan13)) return;
        HandBack(result, mZone.GetLocatedImage());
    }

    // What the rows look like, as the task names it.
    uint64_t NameAsWanted(uint64_t candidate) const {
        const bool isCode39 = (candidate & BF_CODE_39) != 0;
        const uint64_t variants = isCode39 ? kCode39Formats : candidate == BF_TELEPEN ? kTelepenFormats : candidate;
        const uint64_t wanted = mFormats & variants;
        // Wanted variants win over look-alikes: for EAN-13 rows, a task with both EAN-13 and UPC-A
        // gets EAN-13, and one with UPC-A alone gets UPC-A. The answer is 0 when the task wants
        // neither.
        if (wanted != 0) return wanted;
        const uint64_t readAlike = isCode39 ? BF_CODE_32 : candidate == BF_EAN_13 ? BF_UPC_A : BF_NONE;
        return mFormats & readAlike;
    }

    OVRef<matrixcore::Result> DecodeRows() {
        auto [forwards, backwards] = ClassifyDirectScanOnedFormats(mZone.scanRunLists, *mWrapper.formatSpecifications);
        OVRef<matrixcore::Result> result;
        int decodedElements = 0;
        for (std::vector<uint64_t>* candidates : {&forwards, &backwards}) {
            // Candidates that the task doesn't want become 0 but keep their place in the list.
            for (uint64_t& candidate : *candidates) candidate = NameAsWanted(candidate);
            result = DecodeDirectScanRows(mZone.scanRunLists, mZone.scanGroupIndices, *candidates,
                                          candidates == &backwards, *mWrapper.formatSpecifications, decodedElements);
            // A result that can't be named as the task wants is dropped, so the backwards
            // candidates still get their turn.
            if (result && !NameEanAsWanted(*result, mFormats)) result.Reset();
            if (result) break;
        }
        // Done with or without a result, since the count matters even when no code was found.
        MarkUnlessLegible(decodedElements);
        return result;
    }

    // Rows of which hardly anything could be read don't show a linear code.
    void MarkUnlessLegible(int decodedElements) {
        // Needs at least one row, which TryDeblurShortcuts has checked before it calls
        // ReadFastScanRows.
        const int elements = static_cast<int>(mZone.scanRunLists.front().size());
        // Under three tenths of the first row: of 40 runs, 11 decoded mark the zone (110 < 120)
        // and 12 don't.
        if (10 * decodedElements < 3 * elements) mZone.linearClassificationState = LCS_NOT_CLASSIFIED;
    }

    // The rows were measured apart from the image: the code lies where the zone does.
    void PlaceInZone(matrixcore::Result& result) const {
        OVQuadPoints corners = mWrapper.codeAreaInfo->codeArea->GetVertices();
        // A code read backwards stands on its head, so its corners begin two places further on: 0
        // 1 2 3 becomes 2 3 0 1.
        if (result.mirrored) std::rotate(corners.begin(), corners.begin() + 2, corners.end());
        result.resultPoints.clear();
        SetResultCornerPoints(result, corners);
        result.setModuleSize(mZone.GetModuleSize());
        // The angle is taken from the points that the result now carries, cut to whole pixels.
        for (int i = 0; i < 4; ++i) {
            corners[i] = {static_cast<int>(result.resultPoints[i]->getX()),
                          static_cast<int>(result.resultPoints[i]->getY())};
        }
        result.setOrientation(OV_Quad(corners).GetOrientationAngle(360));
    }

    DW_DeblurModes& mWrapper;
    DP_DeblurModes& mProcessor;
    LocalizedBarcodeObject& mZone;
    const OVRef<OVContourImg>& mContourImage;
    const uint64_t mFormats;
};

}  // namespace

bool TryDeblurShortcuts(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage) {
    const LocalizedBarcodeObject& zone = *wrapper.localizedBarcode;
    DirectReading reading(wrapper, processor, contourImage);
    // The order decides when a zone fits several ways: a DPM image wins over scan rows, and rows
    // of another localization mode don't keep postal points from being read.
    if (zone.dpmBinaryImage) {
        reading.ReadPartMark();
    } else if (!zone.scanRunLists.empty() && zone.localizationMode == LM_ONED_FAST_SCAN) {
        reading.ReadFastScanRows();
    } else if (!zone.scanRunLists.empty() && zone.localizationMode == LM_SCAN_DIRECTLY) {
        reading.ReadScanLines();
    } else if (!zone.postalPoints.empty()) {
        reading.ReadPostalBars();
    } else {
        return false;
    }
    return true;
}

}  // namespace orvane::lvx
