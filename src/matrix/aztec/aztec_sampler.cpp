#include "matrix/aztec/aztec_sampler.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_img_readbarcode/aztec_grid_fit.h"
#include "matrix/aztec/aztec_mode_message.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

using matrixcore::BitArray;
using matrixcore::ResultPoint;

namespace {

int ReadBits(const BitArray& bits, int first, int count) {
    int value = 0;
    for (int i = first; i < first + count; ++i) value = value << 1 | int(bits.get(i));
    return value;
}

}  // namespace

AztecSampler::AztecSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> secondImage, DecodeHints* hints)
    : LVXBarocdeModuleSampler(hints), imageWidth(binaryImage->GetCols()), imageHeight(binaryImage->GetRows()) {
    image_ = binaryImage;
    secondImage_ = secondImage;
}

OVRef<OVMatrix> AztecSampler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight,
                                              int columns, int) {
    const float near = 0.5f, far = float(columns) - 0.5f;
    const Corners grid = {{{near, near}, {far, near}, {near, far}, {far, far}}};
    Corners image;
    const Point points[] = {topLeft, topRight, bottomLeft, bottomRight};
    for (int i = 0; i < 4; ++i) image[i].Set(points[i]->getX(), points[i]->getY());
    return OVTransform::GetPerspectiveTransform(grid, image);
}

OVRef<AztecSamplerResult> AztecSampler::RunAztecSampler(const LVX_CodeArea& codeArea) {
    Begin(codeArea);
    Corners modeMessage;
    if (!WalkFromCentre(codeArea.aztec.corners, modeMessage) || !ReadModeMessage(modeMessage, false)) return {};
    return FinishResult(GetMatrixCornerPoints(modeMessage), modeMessage);
}

OVRef<AztecSamplerResult> AztecSampler::FitModuleGrid(const LVX_CodeArea& codeArea) {
    Begin(codeArea);
    Corners modeMessage;
    if (!FitFromOutline(codeArea.aztec.corners, modeMessage) || !ReadModeMessage(modeMessage, true)) return {};
    AztecGridFit fit(*image_, SquareOfRadius(float(nbCenterLayers)), modeMessage);
    const bool isFitted = fit.Fit(nbCenterLayers, GetHalfSide());
    return FinishResult(
        isFitted ? fit.ToImage(SquareOfRadius(float(GetHalfSide()) + 0.5f)) : GetMatrixCornerPoints(modeMessage),
        modeMessage);
}

OVRef<AztecSamplerResult> AztecSampler::FinishResult(Corners symbol, const Corners& modeMessage) const {
    std::rotate(symbol.begin(), symbol.begin() + shift, symbol.end());
    return MakeResult(symbol, compact && nbLayers > 0 ? nullptr : &modeMessage);
}

void AztecSampler::Begin(const LVX_CodeArea& codeArea) {
    codeAreaModuleSize = codeArea.moduleSize;
    nbLayers = nbDataBlocks = nbCenterLayers = 0;
    mirrored = false;
}

// The corners in the order of the symbol's own rows, and those of the bull's-eye where they are still needed.
OVRef<AztecSamplerResult> AztecSampler::MakeResult(const Corners& symbol, const Corners* modeMessage) const {
    auto points = MakeOVRefOfObject<OVArray<OVRef<ResultPoint>>>(modeMessage ? 8 : 4);
    for (size_t i = 0; i < points->size(); ++i) {
        const OVPoint_<float>& point = i < 4 ? symbol[i] : (*modeMessage)[i - 4];
        (*points)[i] = MakeOVRefOfObject<ResultPoint>(point.x, point.y);
    }
    auto result = MakeOVRefOfObject<AztecSamplerResult>(points, compact, nbDataBlocks, nbLayers, moduleSize);
    const int side = 2 * GetHalfSide() + 1;
    result->SetModuleGridSize(side, 0);
    result->mirrored = mirrored;
    result->isMessageSure = isMessageSure;
    if (nbLayers > 0) {
        const float n = float(side);
        result->SetTransform(OVTransform::GetPerspectiveTransform(Corners{{{0, 0}, {n, 0}, {n, n}, {0, n}}}, symbol));
    }
    return result;
}

// As it lies, mirrored or one after the other.
bool AztecSampler::ReadModeMessage(Corners& corners, bool isFitted) {
    const int mode = hints_ && hints_->specification ? hints_->specification->GetMirrorModeValue() : MM_BOTH;
    if (mode != MM_MIRROR && TryReading(corners, isFitted)) return true;
    if (mode == MM_NORMAL) return false;
    std::swap(corners[1], corners[3]);
    mirrored = TryReading(corners, isFitted);
    return mirrored;
}

// What passes for a rune is read again: it may be a compact symbol whose message was sampled askew. So is a message
// that took every correction there is: one in 200 spoilt ones passes for another symbol's.
bool AztecSampler::TryReading(Corners& corners, bool isFitted) {
    const bool isRead = ExtractParameters(corners) && (isFitted || (nbLayers > 0 && isMessageSure));
    return (isRead || RetryWithRefinedCorners(corners)) && (nbLayers > 0 || StandsAlone(corners));
}

// A rune has no data that would confirm it. But it has no data layers around it either, unlike a compact symbol whose
// damaged message passes for that of a rune.
bool AztecSampler::StandsAlone(const Corners& modeMessage) const {
    constexpr int kRing = 6, kMostDark = 12;  // of 48 modules
    const AztecGridFit grid(*image_, SquareOfRadius(float(nbCenterLayers)), modeMessage);
    int dark = 0;
    for (int i = -kRing; i < kRing; ++i) {
        dark += grid.IsDark(i, -kRing) + grid.IsDark(kRing, i) + grid.IsDark(-i, kRing) + grid.IsDark(-kRing, -i);
    }
    return dark <= kMostDark;
}

bool AztecSampler::ExtractParameters(const Corners& corners) {
    const int size = 2 * nbCenterLayers + 1;
    OVRef<BitArray> sides[4];
    for (int i = 0; i < 4; ++i) sides[i] = SampleLine(corners[i], corners[(i + 1) % 4], size);
    if (!FindOrientation(sides)) return false;

    // Between the corner modules, from the marked side on. A line of the reference grid halves a full-range side.
    auto message = MakeOVRefOfObject<BitArray>(compact ? 28 : 40);
    int next = 0;
    for (int side = 0; side < 4; ++side) {
        for (int i = 2; i < size - 2; ++i) {
            if (!compact && i == nbCenterLayers) continue;
            if (sides[(side + shift) % 4]->get(i)) message->set(next);
            ++next;
        }
    }

    int corrected = 0;
    if (CorrectAztecModeMessage(message, compact, &corrected)) {
        const int mostCorrected = compact ? 2 : 3;
        isMessageSure = corrected < mostCorrected;
        const int layerBits = compact ? 2 : 5, codewordBits = compact ? 6 : 11;
        nbLayers = ReadBits(*message, 0, layerBits) + 1;
        nbDataBlocks = ReadBits(*message, layerBits, codewordBits) + 1;
        return true;
    }
    if (!compact) return false;

    // The message of a rune is printed with every other bit inverted.
    auto rune = MakeOVRefOfObject<BitArray>(message->size);
    for (uint64_t i = 0; i < message->size; ++i) {
        if (message->get(i) != (i % 2 == 0)) rune->set(i);
    }
    // Two wrong words could still be corrected, but then one in 200 spoilt messages would pass for a rune.
    constexpr int kMostCorrected = 1;
    if (!CorrectAztecModeMessage(rune, compact, &corrected) || corrected > kMostCorrected) return false;
    nbLayers = 0;
    nbDataBlocks = ReadBits(*rune, 0, 8);
    return true;
}

// Only one side has dark modules at both ends. The modules next to them tell a mirrored symbol, whose message may pass
// for another one when it is read backwards.
bool AztecSampler::FindOrientation(const OVRef<BitArray> (&sides)[4]) {
    for (shift = 0; shift < 4; ++shift) {
        const BitArray& side = *sides[shift];
        const int last = int(side.size) - 1;
        if (side.get(0) && side.get(last)) return side.get(1) || !side.get(last - 1);
    }
    return false;
}

OVRef<BitArray> AztecSampler::SampleLine(const OVPoint_<float>& from, const OVPoint_<float>& to, int size) {
    auto bits = MakeOVRefOfObject<BitArray>(size);
    moduleSize = static_cast<float>(from.DistanceTo(to)) / float(size - 1);
    for (int i = 0; i < size; ++i) {
        const float share = float(i) / float(size - 1);
        const int x = MathUtils::round(from.x + share * (to.x - from.x));
        const int y = MathUtils::round(from.y + share * (to.y - from.y));
        if (image_->ptr(std::clamp(y, 0, imageHeight - 1))[std::clamp(x, 0, imageWidth - 1)] != 0) bits->set(i);
    }
    return bits;
}

// Modules from the middle one to the border, without the middle one.
int AztecSampler::GetHalfSide() const {
    return compact ? 2 * nbLayers + 5 : 2 * nbLayers + 7 + (2 * nbLayers + 6) / 15;
}

// Along the diagonals of the bull's-eye, then onto the border that is there.
AztecSampler::Corners AztecSampler::GetMatrixCornerPoints(const Corners& modeMessage) const {
    const float ratio = float(GetHalfSide() - nbCenterLayers) / float(2 * nbCenterLayers);
    const auto reach = [ratio](float from, float to) {
        const int distance = MathUtils::truncate(to - from);
        return ratio * float(distance > 0 ? distance + 1 : distance - 1);
    };
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<float>&corner = modeMessage[i], &opposite = modeMessage[(i + 2) % 4];
        vertices[i].Set(MathUtils::round(corner.x + reach(opposite.x, corner.x)),
                        MathUtils::round(corner.y + reach(opposite.y, corner.y)));
    }
    if (mirrored) std::swap(vertices[1], vertices[3]);

    auto area = MakeOVRefOfObject<LVX_CodeArea>(imageWidth, imageHeight);
    area->SetVertices(vertices);
    area->moduleSize = moduleSize;
    CodeAreaEdgeSet edges(area.get());
    CodeAreaBoundDetector(&edges, image_.get(), image_.get(), nullptr, BF_AZTEC, nullptr, {}).AdjustBoundsBySmallStep();
    Corners corners;
    for (int i = 0; i < 4; ++i) {
        corners[i].Set(float(area->GetVertices()[i].x), float(area->GetVertices()[i].y));
    }
    if (mirrored) std::swap(corners[1], corners[3]);
    return corners;
}

}  // namespace orvane::lvx
