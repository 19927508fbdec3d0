#pragma once

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/qr_structure.h"

namespace orvane::lvx {

// Decides by finder and timing patterns, those the locator has found and those it finds itself.
class QRCodeClassifier : public SingleFormatClassifier {
public:
    // The task setting may be null.
    QRCodeClassifier(const OVMatrix* image, const LVX_CodeArea& codeArea,
                     const LVX_BarcodeReaderTaskSetting* taskSetting);
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

private:
    void TakeOverRecords(const LVX_CodeArea& codeArea);
    bool IsChanceData(const FinderPatternRecord& found, int corner) const;
    void SearchMissingFinders();
    bool FindEvidence();
    bool FindThreeFinders();
    bool FindFindersAndTimings();
    bool FindWeightedChain();
    bool HasSquareFinders() const;
    int CountFindersFrom(int corner) const;  // among three corners
    void ExcludeDataMatrix(LVX_CodeArea& codeArea) const;

    const LVX_BarcodeReaderTaskSetting* mTaskSetting;
    bool mIsNewGroup;  // the zone was taken neither for a QR nor for a Micro QR code
    QRStructure mStructure;
    bool mHasEvidence = false;
    int mMissingCorner = 0;  // without finder pattern
};

}  // namespace orvane::lvx
