/*
 * Decides whether a zone holds bars and spaces by scanning lines across it, and along which edge
 * it is read. The constructor takes over what is already known of the zone; ComputeFeatures scans
 * in one direction and, if that goes badly, in the other; UpdateCodeArea turns the last scan into
 * groups, confidence, module size and angle. The scan record is the state between these two calls,
 * so they have to come in that order.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_classifier.h"

#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
OneDBarcodeClassifier::OneDBarcodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea,
                                             uint64_t enabledFormats)
    : SingleFormatClassifier(image, codeArea),
      enabledFormats(enabledFormats),
      fromLinearLocator(codeArea.formats.HasAnyFormat(BFG_LINEAR) && codeArea.localizationMode != LM_STATISTICS),
      directionDecided(codeArea.directionState != RD_UNKNOWN),
      readAlongFirstEdge(codeArea.directionState != RD_ALONG_SECOND_EDGE) {}

void OneDBarcodeClassifier::ComputeFeatures() {
    constexpr int kMostBadLines = 3;
    Scan();
    // A direction already decided is kept even if its scan was poor. Otherwise the fourth bad line
    // is enough to turn.
    if (directionDecided || mScan->badLineCount <= kMostBadLines) return;
    readAlongFirstEdge = false;  // lines along the bars show nothing
    Scan();
}

void OneDBarcodeClassifier::Scan() {
    mScan.emplace(image, OV_Quad(workArea, readAlongFirstEdge ? 0 : 3), fromLinearLocator, enabledFormats);
    if (directionDecided && readAlongFirstEdge) {
        // The zone's edge numbers match those of the scan only while its quadrilateral starts at
        // corner 0.
        for (int i = 0; i < 4; ++i) mScan->edgeSettled[i] = workArea.edgeBounds[i].status == 1;
    }
    mScan->LayProbeLines();
    if (mScan->HasBars()) mScan->Evaluate(true);
}

bool OneDBarcodeClassifier::UpdateCodeArea(LVX_CodeArea& codeArea) {
    // Without a scan the area stays as it was.
    if (!mScan) return false;
    codeArea.directionState = readAlongFirstEdge ? RD_ALONG_FIRST_EDGE : RD_ALONG_SECOND_EDGE;
    codeArea.linearClassificationState = mScan->twoDState;
    codeArea.linearRunCount = mScan->averageRunCount;
    // Cleared before the verdict, because RemoveLinear may set it again.
    codeArea.formats.RemoveFormats(BFG_LINEAR_UNDECIDED);
    OVLog::m_instance.WriteTextLog(9, "OneDBarcodeClassifier isOned %d", mScan->isOned);
    if (mScan->isOned) {
        AddLinear(codeArea);
    } else {
        RemoveLinear(codeArea.formats);
    }
    return mScan->isOned;
}

void OneDBarcodeClassifier::AddLinear(LVX_CodeArea& codeArea) const {
    constexpr int kMostRunsOfPDF417 = 10, kMostBarsOfPDF417 = 5;
    BarcodeFormatContainer& formats = codeArea.formats;
    formats.AddFormats(BFG_LINEAR);
    formats.SetConfidence(BFG_LINEAR, static_cast<uint8_t>(mScan->averageSimilarity));
    codeArea.linearCheckResult = mScan->barSequenceResult;
    codeArea.formatFilter = mScan->formatFilter;
    if (mScan->twoDState == LCS_EXCLUDES_MATRIX_CODES) {
        // PDF417 goes only when both averages are above their limits; with 10 runs or fewer it
        // stays possible.
        if (mScan->averageRunCount > kMostRunsOfPDF417 && mScan->averageBarCount > kMostBarsOfPDF417) {
            formats.RemoveFormats(BFG_PDF417);
        }
        formats.RemoveFormats(BFG_DATAMATRIX | BFG_QR | BFG_MICRO_PDF417);
    }
    codeArea.moduleSize = mScan->moduleSize;
    const OVQuadEdges& edges = codeArea.GetEdges();
    codeArea.SetAngle(
        readAlongFirstEdge
            ? codeArea.GetOrientationAngle(360)
            : OV_LineSegmentEnhanced(edges[0].CalcMiddlePointCoord(), edges[2].CalcMiddlePointCoord()).GetAngle(360));
}

// A uniform sequence may still be part of a code that the zone doesn't hold whole.
void OneDBarcodeClassifier::RemoveLinear(BarcodeFormatContainer& formats) const {
    constexpr int kFewRuns = 9;
    const bool isUniform = mScan->barSequenceResult == BSV_REFUSED;
    const bool hasManyRuns = mScan->averageRunCount > kFewRuns;
    // Uniform: up to 9 runs, linear stays beside undecided; with more it goes. Not uniform: linear
    // goes in either case, and with more than 9 runs DataBar does too.
    if (isUniform) formats.AddFormats(BFG_LINEAR_UNDECIDED);
    if (!isUniform || hasManyRuns) formats.RemoveFormats(BFG_LINEAR);
    if (!isUniform && hasManyRuns) formats.RemoveFormats(BFG_DATABAR);
}

}  // namespace orvane::lvx
