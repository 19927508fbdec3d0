/*
 * Cuts each module out of the code image along measured lines and warps it into a square of mPitch
 * pixels, shifted by one cell to leave room for the margin. The borders of a module have to be
 * found before it is drawn, because its source box comes from the line indices kept in its place.
 * That one box serves the warp, the ink count that decides the colour and the grey sample. Margin
 * cells have no lines of their own, so their boxes are extrapolated from the nearest module.
 */
#include <algorithm>

#include "deformation/engine/cell_warp.h"
#include "deformation/splitter/module_splitter.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

// The upright image, with a margin of one module, and the colours of the modules.
namespace orvane::lvx {
namespace {

OVQuadPoints CornersOf(int left, int top, int right, int bottom) {
    return {OVPoint_<int>(left, top), {right, top}, {right, bottom}, {left, bottom}};
}

}  // namespace

bool ModuleSplitter::RenderUprightImage(OVMatrix& outImage) {
    mModuleMatrix = MakeOVRefOfObject<matrixcore::BitMatrix>(mColumns, mRows);
    mModuleSamples = MakeOVRefOfObject<OVMatrix>(mRows, mColumns, OVMatrix::k8U);
    for (int row = 0; row < mRows; ++row) {
        // Asked once a row; a false return leaves the matrices and the image partly filled.
        if (IsTimeUp()) return false;
        for (int column = 0; column < mColumns; ++column) {
            if (!FindBordersOf(column, row)) return false;
            DrawModule(column, row, outImage);
        }
    }
    // With 10 columns and a pitch of 8 the code spans 8 to 88 in x.
    mCorners = CornersOf(mPitch, mPitch, (mColumns + 1) * mPitch, (mRows + 1) * mPitch);
    return true;
}

// Modules that were placed beside others don't know their borders yet.
bool ModuleSplitter::FindBordersOf(int column, int row) {
    ModulePlace& place = Place(column, row);
    if (place.index.x >= 0) return true;
    for (int axis : {0, 1}) {
        const Scan& scan = mScans[axis][axis == 0 ? row : column];
        if (place.centre[axis] >= 0 || column == 0) {
            const int centre = MathUtils::truncate(place.centre[axis]);
            // Lines are sorted by position, so the one before this point is the last before the
            // centre: lines at 10, 20 and 30 with centre 24 give index 1. A centre ahead of the
            // first line gets 0; an empty scan gets -1, which makes the method fail.
            const auto behind = std::partition_point(
                scan.begin(), scan.end(), [centre](const ModuleLineEntry& entry) { return entry.position < centre; });
            place.index[axis] = scan.empty() ? -1 : std::max(int(behind - scan.begin()) - 1, 0);
        } else {
            // The left neighbour must already have its index, so columns have to be visited from
            // left to right. An empty scan gives -1 here too.
            place.index[axis] = std::min(Place(column - 1, row).index[axis], int(scan.size()) - 1);
        }
    }
    return place.index.x >= 0 && place.index.y >= 0;
}

// The module's box in the code image; a negative or too great column or row means the margin beside the code.
OVQuadPoints ModuleSplitter::CellOf(int column, int row) const {
    const OVPoint_<int> wanted(column, row);
    const OVPoint_<int> module(std::clamp(column, 0, mColumns - 1), std::clamp(row, 0, mRows - 1));
    const ModulePlace& place = Place(module.x, module.y);
    OVPoint_<int> first, end;
    for (int axis : {0, 1}) {
        const Scan& scan = mScans[axis][module[1 - axis]];
        const int index = place.index[axis];
        int from = scan[index].position;
        int to =
            index + 1 < std::ssize(scan) ? scan[index + 1].position : MathUtils::truncate(float(from) + mModuleSize);
        // A cell left of the code ends where the module starts: a start of 40 and a size of 12.5
        // give 27 to 40. Clipping to the picture can then leave it narrower or empty.
        if (wanted[axis] < module[axis]) {
            to = from;
            from = MathUtils::truncate(float(from) - mModuleSize);
        } else if (wanted[axis] > module[axis]) {
            from = to;
            to = MathUtils::truncate(float(to) + mModuleSize);
        }
        first[axis] = std::clamp(from, 0, Last(axis));
        end[axis] = std::clamp(to, 0, Last(axis));
    }
    return CornersOf(first.x, first.y, end.x, end.y);
}

void ModuleSplitter::DrawCell(int column, int row, OVMatrix& outImage) const {
    const int x = (column + 1) * mPitch, y = (row + 1) * mPitch;
    const OVRef<OVMatrix> transform =
        OVTransform::GetPerspectiveTransform(CellOf(column, row), CornersOf(x, y, x + mPitch, y + mPitch));
    WarpCellByPerspective(*mCodeImage, outImage, *transform, x, y, x + mPitch, y + mPitch);
}

void ModuleSplitter::DrawModule(int column, int row, OVMatrix& outImage) {
    DrawCell(column, row, outImage);
    const OVQuadPoints cell = CellOf(column, row);
    const OVPoint_<int>&first = cell[0], &end = cell[2];
    int ink = 0;
    for (int y = first.y; y < end.y; ++y) {
        const uint8_t* pixels = mBinaryImage->ptr(y);
        ink += int(std::count(pixels + first.x, pixels + std::max(end.x, first.x), kInk));
    }
    mModuleSamples->ptr(row)[column] = mCodeImage->ptr((first.y + end.y) / 2)[(first.x + end.x) / 2];
    // Strictly more than half: of 100 pixels, 50 leave the module light and 51 make it dark. An
    // empty box stays light.
    if (2 * ink > (end.x - first.x) * (end.y - first.y)) mModuleMatrix->set(column, row);
}

void ModuleSplitter::MeasureSpareCorners() {
    const int right = mColumns - 1, bottom = mRows - 1;
    mSpareCorners = {CellOf(0, 0)[0], CellOf(right, 0)[1], CellOf(right, bottom)[2], CellOf(0, bottom)[3]};
}

void ModuleSplitter::DrawMargin(OVMatrix& outImage) const {
    // These two rows include the four corner cells, so the loop over the sides leaves them out.
    for (int column = -1; column <= mColumns; ++column) {
        DrawCell(column, -1, outImage);
        DrawCell(column, mRows, outImage);
    }
    for (int row = 0; row < mRows; ++row) {
        DrawCell(-1, row, outImage);
        DrawCell(mColumns, row, outImage);
    }
}

}  // namespace orvane::lvx
