#pragma once

#include <vector>

#include "pdf417/codeword_candidates.h"
#include "pdf417/deblur/column_geometry.h"
#include "pdf417/deblur/grid_reading.h"
#include "pdf417/deblur/symbol_measures.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "pipeline/normalized_code_image.h"
#include "platform/imaging/contour_image.h"

// Reads a blurred PDF417 symbol by measurement: with what failed attempts have learnt, it looks for the columns and
// rows of codewords in the grey image and for the elements of each codeword.
class PDF417_Deblur : public orvane::OVObjectBase {
public:
    using DecodeInfos = std::vector<orvane::OVRef<matrixcore::PDF417DecodeInfo>>;
    using Reading = matrixcore::pdf417::GridReadingResult;

    PDF417_Deblur(orvane::lvx::DecodeHints* hints, const orvane::OVContourImg* contourImage)
        : m_hints(hints), m_contourImage(contourImage) {}

    // Votes the symbol's size. Answers the largest score of the attempts, 0 without any.
    float CollectVotes(const DecodeInfos& infos);
    // Where a pattern wasn't seen, a symbol that was read lays the zone's border there.
    virtual Reading Run(const orvane::OVMatrix& greyImage, orvane::lvx::LVX_CodeArea& codeArea);
    // What the attempts have read together.
    virtual Reading DecodeMergedCandidates();

    void SetDecodeInfos(const DecodeInfos* infos) { m_decodeInfos = infos; }
    void SetKnownVotes(const orvane::OVRef<matrixcore::ValueVotes>& votes) { m_knownVotes = votes; }
    matrixcore::pdf417::SymbolMeasures& GetSymbol() { return m_symbol; }
    int GetCandidateHint() const { return m_candidateHint; }

protected:
    virtual matrixcore::pdf417::Points GetPoints(const matrixcore::PDF417DecodeInfo& info, bool isStart) const;
    virtual Reading ReadGrid(const matrixcore::pdf417::SymbolPicture& picture, const std::vector<int>& boundaries,
                             const matrixcore::pdf417::RowLineGrid& grid);

    // An upright picture of the zone, enlarged when its codewords are small; false when there is none.
    bool PreparePicture(const orvane::OVMatrix& greyImage, const orvane::lvx::LVX_CodeArea& codeArea);
    // The steps of that. The lists may be null.
    bool DrawZone(const orvane::OVMatrix& greyImage, const orvane::lvx::LVX_CodeArea& codeArea,
                  orvane::lvx::PointLists* lists);
    bool EnlargeSmallCodewords();
    void KeepCornersInside();
    // The rows of the grid, counted by the votes or anew, and what the codewords say.
    Reading ReadRows(const std::vector<int>& boundaries, int intervalsBefore);
    matrixcore::pdf417::GridReadingRequest MakeRequest(const std::vector<int>& boundaries,
                                                       const matrixcore::pdf417::RowLineGrid& grid) const;

    matrixcore::pdf417::SymbolMeasures m_symbol;
    matrixcore::pdf417::SymbolPicture m_picture;
    int m_enlargement = 1;  // of the picture
    int m_candidateHint = -1;
    const DecodeInfos* m_decodeInfos = nullptr;
    orvane::OVRef<matrixcore::ValueVotes> m_knownVotes;
    orvane::lvx::DecodeHints* m_hints;
    const orvane::OVContourImg* m_contourImage;

private:
    // `isCounted`: earlier attempts told the number of rows.
    void TightenZone(orvane::lvx::LVX_CodeArea& codeArea, const std::vector<int>& boundaries, bool isCounted,
                     int bottomY) const;
};

// The same for MicroPDF417 and the composite component CC-A.
class MicroPDF417_Deblur : public PDF417_Deblur {
public:
    using PDF417_Deblur::PDF417_Deblur;
    void CollectVotes(const DecodeInfos& infos);
    Reading Run(const orvane::OVMatrix& greyImage, orvane::lvx::LVX_CodeArea& codeArea) override;
    Reading DecodeMergedCandidates() override;

protected:
    matrixcore::pdf417::Points GetPoints(const matrixcore::PDF417DecodeInfo& info, bool isStart) const override;
    Reading ReadGrid(const matrixcore::pdf417::SymbolPicture& picture, const std::vector<int>& boundaries,
                     const matrixcore::pdf417::RowLineGrid& grid) override;

private:
    Reading ReadByPatterns(const orvane::OVMatrix& greyImage, const orvane::lvx::LVX_CodeArea& codeArea);
    Reading ReadByWidth(const orvane::OVMatrix& greyImage, orvane::lvx::LVX_CodeArea& codeArea);
    Reading ReadAnew(const matrixcore::pdf417::SymbolPicture& picture);
    Reading ReadPicture();
    bool MeasureModules(const std::vector<int>& boundaries);
};

namespace matrixcore::pdf417 {

// Adds up what attempts of the same size have read. The columns with both row indicators.
OVRef<VoteMatrix> MergeDecodeInfoValues(const PDF417_Deblur::DecodeInfos& infos, int rows, int columns);

}  // namespace matrixcore::pdf417
