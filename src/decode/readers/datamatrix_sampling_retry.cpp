/*
 * Tries further ways to sample a symbol whose first sampling didn't decode. A newly located grid
 * is sampled first, then the same grid refined by tracing edges, then the refined size afresh if
 * it changed, and last the single regions. The steps share one sampler and work on the same
 * Reading, so each starts from what the one before has left there. A stop request is checked
 * between them.
 */
#include <algorithm>

#include "decode/readers/datamatrix_reader.h"
#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/datamatrix/dm_corner_detector.h"
#include "matrix/datamatrix/dm_edge_tracer.h"
#include "matrix/datamatrix/dm_sizes.h"

namespace orvane::lvx {
namespace {

// From the centres of the corner modules to the corners of the symbol. The points are clockwise from the top left.
void WidenCorners(const LVXSamplerResult& sampled, const OVMatrix& image) {
    // Half a module cut down to whole pixels, but at least 1: a size of 5 gives 2.
    const auto distance = float(int(std::max(sampled.GetModuleSize() * 0.5f, 1.0f)));
    const float right = float(image.GetCols() - 1), bottom = float(image.GetRows() - 1);
    const LVXSamplerResult::Points corners = sampled.GetCornerPoints();
    for (size_t i = 0; i < corners.size(); ++i) {
        // Points 1 and 2 are on the right, 2 and 3 at the bottom. With a distance of 2, (10, 10)
        // moves to (8, 8) and (50, 50) to (52, 52).
        const float x = corners[i]->getX() + (i == 1 || i == 2 ? distance : -distance);
        const float y = corners[i]->getY() + (i >= 2 ? distance : -distance);
        corners[i]->setX(std::clamp(x, 0.0f, right));
        corners[i]->setY(std::clamp(y, 0.0f, bottom));
    }
}

// Snapping works on copies and may change them; a size is allowed only if it comes back unchanged.
bool IsSizeAllowed(const LVXSamplerResult& sampled, const BarcodeSizeSettings* settings) {
    int columns = sampled.GetModuleColumns(), rows = sampled.GetModuleRows();
    return SnapToDataMatrixSize(settings, columns, rows) && columns == sampled.GetModuleColumns() &&
           rows == sampled.GetModuleRows();
}

}  // namespace

bool DataMatrixReader::RetryDataMatrixSampling(const Images& images, Reading& reading) {
    DMSampler sampler(images.binary, images.grey, hints, decodeContext, readsEcc000To140);
    // Must come before the next line, which replaces the result that holds these hints.
    if (reading.sampled) sampler.cornerList = reading.sampled->cornerHints_;
    reading.sampled = BuildDataMatrixSamplerResult(sampler, *codeArea);
    if (IsStopped()) return false;
    if (reading.sampled) {
        if (SampleAgain(sampler, images, reading)) {
            // Done only for grids from SampleAgain; those read by regions keep their corners.
            WidenCorners(*reading.sampled, *images.binary);
            return true;
        }
        if (IsStopped()) return false;
    }
    const bool mayReadByRegions = (partitionMask & PM_ALIGNMENT_PARTITION) && !readsEcc000To140;
    return mayReadByRegions && ReadByRegions(sampler, reading);
}

bool DataMatrixReader::SampleAgain(DMSampler& sampler, const Images& images, Reading& reading) {
    if (SampleAndDecode(sampler, images, reading)) return true;
    if (IsStopped()) return false;
    NoteTriedSize(*reading.sampled);
    RefineDataMatrixByEdgeTracing(sampler, *reading.sampled);
    if (IsStopped()) return false;
    // The size that the edges show may be one that wasn't asked for.
    const bool isNewSize = reading.sampled->gridSizeChanged_ && !readsEcc000To140;
    if (isNewSize && !IsSizeAllowed(*reading.sampled, codeArea->sizeSettings.get())) return false;
    if (SampleAlongTracedLines(sampler, reading)) return true;
    if (!reading.sampled->gridSizeChanged_ || IsStopped()) return false;
    // Noted before the last try, so that decode reports the refined size if this fails too.
    NoteTriedSize(*reading.sampled);
    return SampleAndDecode(sampler, images, reading);
}

bool DataMatrixReader::SampleAlongTracedLines(const DMSampler& sampler, Reading& reading) {
    LVXSamplerResult& sampled = *reading.sampled;
    const auto& [columnPoints, rowPoints] = sampled.GetGridLines();
    if (columnPoints.empty()) return false;
    OVRef<matrixcore::BitMatrix> modules;
    SampleGridByInverseMapping(modules, sampler.image_, sampled.GetModuleColumns(), sampled.GetModuleRows(),
                               sampled.GetTransform(), columnPoints, rowPoints);
    if (!modules) return false;
    // Stored before decoding, so that the result shows the modules that were really decoded.
    sampled.SetBitMatrix(modules);
    reading.decoded = DecodeModules(sampled);
    if (IsStopped()) reading.decoded.Reset();
    return bool(reading.decoded);
}

}  // namespace orvane::lvx
