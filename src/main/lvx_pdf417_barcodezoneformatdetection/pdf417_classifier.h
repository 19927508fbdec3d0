/*
 * Declares the classifier that decides whether a zone holds a PDF417 symbol. ComputeFeatures has
 * to run first; UpdateCodeArea then writes the outcome into the caller's area and tells by its
 * return value whether the format was found.
 */
#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_end_search.h"

namespace orvane::lvx {

// PDF417, by its start and stop patterns.
class PDF417Classifier : public SingleFormatClassifier {
public:
    PDF417Classifier(const OVMatrix* image, const LVX_CodeArea& codeArea);
    void ComputeFeatures() override;
    bool UpdateCodeArea(LVX_CodeArea& codeArea) override;

private:
    int MeanLength(int edge) const;
    void SearchEnds();
    void DropContradiction();
    bool IsOneRow() const;
    void DescribePatterns(PDF417PatternInfo& info) const;

    bool mClaimedPDF417;
    bool mReadAlongFirstEdge;
    PDF417Probing mProbing;
    std::vector<PDF417PatternHit> mHits;  // at most one an end
};

}  // namespace orvane::lvx
