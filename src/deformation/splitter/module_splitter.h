#pragma once

#include <climits>
#include <map>
#include <optional>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Follows the borders between the modules of a bent matrix code whose size is known. Along the middle of every module
// row a scan meets the borders between columns, along every column those between rows; scans learn from their
// neighbours. In the end every module is drawn as an upright square and read. Used once.
class ModuleSplitter : public OVObjectBase {
public:
    // A grey code image; the module size is in its pixels. The context carries the time limit.
    ModuleSplitter(OVRef<OVMatrix> codeImage, float moduleSize, ModuleSplitterContext& context);

    // `scale`: how often the code image was enlarged. On true the code was read as it lies, and the zone got its
    // corners in the image before the enlargement; or there is an upright image, the zone lies in it, and the code may
    // have been read from it.
    bool Split(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage, int scale);
    const OVRef<matrixcore::Result>& GetResult() const { return mResult; }
    // Of the code in the code image, when it was split; else the first x is INT_MIN.
    const OVQuadPoints& GetSpareCorners() const { return mSpareCorners; }

protected:
    enum LineOrigin : int {
        LO_CORRECTED = -4,
        LO_RESOLVED = -3,
        LO_INTERPOLATED = -2,
        LO_IN_FINDER = -1,
        LO_VERIFIED = 0,  // greater values: guessed in that pass
    };
    struct ModuleLineEntry {
        int position;  // along the scan: x in the scan of a row, y in that of a column
        float cross;
        int origin;
    };
    using Scan = std::vector<ModuleLineEntry>;  // by position
    static constexpr int kRemoved = INT_MAX;    // position of an entry that goes with the next clean-up

    // Sets the size and the grid transform; sizes below 1 mean that the code can't be split.
    virtual void InitGrid(const LVX_CodeArea& codeArea) = 0;
    // Reads the grid that the sampler found; sets the result and the corners.
    virtual bool TryDecodeSamplerGrid(const LVX_CodeArea& codeArea, int scale) = 0;
    virtual OVRef<matrixcore::Result> ReadModules(const LVX_CodeArea& codeArea) = 0;
    virtual void AnchorLines(int /*axis*/) {}  // ties the scans to what the symbology fixes

    bool IsTimeUp() const { return lvx::IsTimeUp(&mContext); }
    bool BinariseCodeImage(float moduleSize);
    // Of a sampler's grid that decoded: its points move into the image before the enlargement.
    bool TakeSamplerCorners(const LVXSamplerResult& sampled, int scale);
    // With the corners as they are now; the angle is the code's in that image.
    OVRef<matrixcore::Result> MakeResult(const matrixcore::DecoderResult& decoded, uint64_t format,
                                         const OVRef<matrixcore::BitMatrix>& modules, int moduleSize, int angle) const;
    int GetMirrorMode() const;
    static int FindNearestLine(const Scan& scan, int position);  // -1 for an empty one
    static void SortAndClean(Scan& scan);
    int Last(int axis) const { return (axis == 0 ? mCodeImage->GetCols() : mCodeImage->GetRows()) - 1; }
    int ModulesAlong(int axis) const { return axis == 0 ? mColumns : mRows; }

    OVRef<OVMatrix> mCodeImage;
    const OVRef<OVMatrix> mBinaryImage;  // 255 = ink
    float mModuleSize;
    ModuleSplitterContext& mContext;
    int mColumns = -1, mRows = -1;
    OVRef<OVMatrix> mGridTransform;  // module coordinates to code image
    std::vector<Scan> mScans[2];     // of the module rows, of the module columns

    // QR only: alignment centres row by row, and the module sizes between them.
    int mReferenceCount = 0;  // on a side
    std::vector<OVPoint_<float>> mReferencePoints, mLocalModuleSizes;

    int mPitch = 0;  // pixels of a module in the upright image
    OVRef<matrixcore::BitMatrix> mModuleMatrix;
    OVRef<OVMatrix> mModuleSamples;  // grey level of each module
    OVQuadPoints mCorners{}, mSpareCorners{OVPoint_<int>(INT_MIN, INT_MIN)};
    OVRef<matrixcore::Result> mResult;

private:
    // A stretch of a scan whose width is no whole number of modules.
    struct Mismatch {
        int end;
        int resolvedInPass = 0;  // 0: not yet
    };
    using Mismatches = std::map<int, Mismatch>;  // by start
    struct IntervalFit {
        int start, modules;
        float misfit;
    };
    struct ModulePlace {
        OVPoint_<float> centre{-1, -1};
        OVPoint_<int> index{-1, -1};  // of the borders before it, in the scans of its row and its column
    };
    struct Matched {
        int modules = -1;
        int cost = INT_MAX;
        bool isTie = false;
    };

    bool FitScans(int axis);
    float LocalModuleSize(int along, int cross, int axis) const;
    OVQuadPoints WindowAround(int axis, int along, int cross, float halfAlong, float halfAcross) const;
    void MapScanLine(int axis, int scan, OVPoint_<int>& start, OVPoint_<int>& end) const;

    void EstimateScans(int axis);
    std::vector<OVPoint_<int>> TraceTransitions(OVPoint_<int> from, OVPoint_<int> to) const;
    void CollectScanEdges(const std::vector<OVPoint_<int>>& transitions, int axis, Scan& scan) const;
    std::optional<int> TestVerticalEdge(const OVQuadPoints& window) const;
    std::optional<int> TestHorizontalEdge(const OVQuadPoints& window) const;
    bool HasContrast(int axis, int edge, int cross, float halfWindow) const;

    void FillScanGaps(int axis);
    bool FillGapsOf(int axis, int scan, int pass, const std::vector<std::vector<int>>& previous,
                    std::vector<int>& inserted);
    void RegulariseScans(int axis, std::vector<Mismatches>& mismatches);
    void RegulariseScan(int axis, Scan& scan, Mismatches& mismatches) const;
    void DropGuesses(int axis, std::vector<Mismatches>& mismatches);

    void ResolveMismatches(int axis, std::vector<Mismatches>& mismatches, std::vector<std::vector<IntervalFit>>& fits);
    Matched MatchInNeighbour(const Scan& neighbour, const Mismatches& mismatches, int start, int end, int pass) const;
    bool CorrectCounts(int axis, const std::vector<Mismatches>& mismatches,
                       std::vector<std::vector<IntervalFit>>& fits);
    bool CorrectCount(int axis, int scan, const Mismatches& mismatches, std::vector<IntervalFit>& fits);

    bool BuildModuleGrid();
    void PlaceCompleteColumns(std::vector<int>& passes);
    bool PlaceOtherColumns(std::vector<int>& passes);
    bool CompleteScanEnds(int axis);
    float LastStepOf(const Scan& scan) const;

    bool RenderUprightImage(OVMatrix& outImage);
    bool FindBordersOf(int column, int row);
    void DrawModule(int column, int row, OVMatrix& outImage);
    void MeasureSpareCorners();
    void DrawMargin(OVMatrix& outImage) const;
    OVQuadPoints CellOf(int column, int row) const;
    void DrawCell(int column, int row, OVMatrix& outImage) const;
    void UpdateCodeArea(LVX_CodeArea& codeArea, const OVMatrix& outImage) const;
    ModulePlace& Place(int column, int row) { return mPlaces[size_t(row) * mColumns + column]; }
    const ModulePlace& Place(int column, int row) const { return mPlaces[size_t(row) * mColumns + column]; }

    std::vector<ModulePlace> mPlaces;  // row after row
};

}  // namespace orvane::lvx
