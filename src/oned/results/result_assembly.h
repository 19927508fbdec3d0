#pragma once

#include <string>
#include <vector>

#include "oned/oned_decoder_base.h"

// What the roads to a linear result have in common.
namespace orvane::lvx {

// False when the sequence is no text of its format. Of formats that are read alike the text names its own. Edges and
// elements belong to a deblurred line.
bool ReadSequence(LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Edges& edges,
                  const LVXOnedDecoderBase::Elements& elements, bool forceWidthCheck, SequenceText& out);

// The vertices of the zone where the bars lead out of the image.
OVQuadPoints LocateCornersInImage(LVXOnedDecoderBase& decoder, int elementCount, bool reversed, bool refine);

struct LinearResultShape {
    std::vector<OVRef<matrixcore::ResultPoint>> corners;
    matrixcore::ResultSize size;
};
// With the modules, check characters and start and stop characters of the code.
OVRef<matrixcore::Result> MakeLinearResult(LVXOnedDecoderBase& decoder, const SequenceText& text,
                                           const LinearResultShape& shape);

// The same for a single line without a place in the image, with the confidence of the text.
OVRef<matrixcore::Result> MakeScanLineResult(LVXOnedDecoderBase& decoder, const SequenceText& text, int lineLength,
                                             const OnedScanRange& range);

// Where the guards of an EAN/UPC code lie along the row.
void SetGuardRanges(const LVXOnedDecoderBase& decoder, matrixcore::Result& result);

// A zone may begin outside the image, a result doesn't.
std::vector<OVRef<matrixcore::ResultPoint>> ToResultPoints(const OVQuadPoints& corners);

}  // namespace orvane::lvx
