#pragma once

#include <cstdint>
#include <vector>

#include "localization/locators/scans/fast_scan_runs.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/parameters/image_mode_settings.h"

namespace orvane::lvx {

// A piece of a row, or any path of pixels.
class ScanLine {
public:
    ScanLine(int row, int firstX, int endX) : mRow(row), mFirstX(firstX), mCount(endX > firstX ? endX - firstX : 0) {}
    explicit ScanLine(std::vector<OVPoint_<int>> path)
        : mPath(std::move(path)), mCount(static_cast<int>(mPath.size())) {}

    bool IsPath() const { return !mPath.empty(); }
    int GetLength() const { return mCount; }
    OVPoint_<int> At(int i) const { return IsPath() ? mPath[i] : OVPoint_<int>(mFirstX + i, mRow); }

private:
    std::vector<OVPoint_<int>> mPath;
    int mRow = 0, mFirstX = 0, mCount = 0;
};

// The grey image that a fast scan reads line by line, as it is or turned by 90 degrees counter-clockwise. Only lines
// that are looked at are made binary, by their own mean: 0 = ink.
class FastScanImage {
public:
    FastScanImage(const OVRef<OVMatrix>& grey, const OV_BinarizationModeSetting& setting, bool isTurned);

    int GetWidth() const { return mWidth; }
    int GetHeight() const { return mHeight; }
    bool IsTurned() const { return mIsTurned; }

    // Of large images only every second, third .. row is looked at.
    int GetRowStep() const { return mRowStep; }
    int GetLastRow() const { return AlignDown(mHeight - 1); }
    int AlignDown(int row) const { return row / mRowStep * mRowStep; }
    int AlignUp(int row) const { return (row + mRowStep - 1) / mRowStep * mRowStep; }

    RunList GetRuns(const ScanLine& line) const;
    // By a window that fits the modules as well: narrow bars between wide ones come out.
    RunList GetMergedRuns(const ScanLine& line, float moduleSize) const;
    // The runs of the code at a column, within a piece of a row.
    RunList GetZoneRunsOnLine(int row, int firstX, int endX, int targetX, float moduleSize) const;

private:
    using Pixels = std::vector<uint8_t>;
    uint8_t GetGrey(const OVPoint_<int>& p) const {
        return mIsTurned ? mGrey->ptr(p.x)[mHeight - 1 - p.y] : mGrey->ptr(p.y)[p.x];
    }
    Pixels ReadGrey(const ScanLine& line) const;
    Pixels BinarizeLine(const ScanLine& line, int halfWindow) const;
    RunList CutRuns(const ScanLine& line, const Pixels& binary) const;

    OVRef<OVMatrix> mGrey;
    bool mIsTurned;
    int mWidth, mHeight, mRowStep;
    int mHalfWindow, mCompensation;
};

}  // namespace orvane::lvx
