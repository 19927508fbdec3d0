#pragma once

#include <array>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_records.h"
#include "pipeline/code_area_records.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Lines of one probe position: the whole line, and short ones over its start and its end.
enum DataBarLineKind { DBL_WHOLE = 0, DBL_AT_START = 1, DBL_AT_END = 2 };

struct DataBarProbeEntry {
    std::array<OV_BinaryImageProbeLine, 3> lines;  // by DataBarLineKind
    std::array<int, 3> offsets{};                  // of their point indices, so that finders of all three compare
    int position = 0;                              // pixels from the first edge of the scan
};

// One scan of a quadrilateral for GS1 DataBar finders. The lines run from edge 3 to edge 1.
struct DataBarScanRecord {
    DataBarScanRecord(const OVMatrix* image, const OV_Quad& quad, float moduleSize, bool wideModule);

    const OVMatrix* image;  // binary, borrowed
    OV_Quad quad;
    float height;                                  // across the lines
    float moduleSize;                              // pixels, -1 = unknown
    bool wideModule;                               // specks can't be modules
    const OV_Quad* referenceQuad = nullptr;        // the scan that this one was cut from
    const CodeAreaGroupInfo* groupInfo = nullptr;  // where finders were seen before
    std::vector<DataBarProbeEntry> lines;
};

std::vector<DataBarProbeEntry> LayDataBarProbeLines(const DataBarScanRecord& scan, const OV_Quad& quad);

// Appends the finders that several of the lines show. True when there is one.
bool FindFinderItems(const DataBarScanRecord& scan, const std::vector<DataBarProbeEntry>& entries, DataBarLineKind kind,
                     std::vector<DataBarFinderItem>& items);

}  // namespace orvane::lvx
