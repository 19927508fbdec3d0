#include "deblur/grid/line_shade.h"

#include <algorithm>
#include <vector>

namespace orvane::lvx {
namespace {

class LineProbe {
public:
    LineProbe(const OVMatrix& greyImage, int position, LineDirection direction)
        : mImage(greyImage), mPosition(position), mIsRow(direction == LineDirection::kRow) {}

    // Brightest and darkest twentieth of samples in the lines up to `reach` away; false without samples.
    bool MeasureBand(int reach, int from, int to, int& low, int& high) const {
        const int step = std::max((to - from) / 10, 1);
        std::vector<uint8_t> samples;
        for (int line = mPosition - reach; line <= mPosition + reach; ++line) {
            for (int along = from; along <= to; along += step) {
                if (IsInside(line, along)) samples.push_back(PixelAt(line, along));
            }
        }
        if (samples.empty()) return false;
        std::sort(samples.begin(), samples.end());
        high = samples[size_t(0.95 * double(samples.size()))];
        low = samples[size_t(0.05 * double(samples.size()))];
        return true;
    }

    int SumOfThreeLines(int from, int end) const {
        int sum = 0;
        for (int line = mPosition - 1; line <= mPosition + 1; ++line) {
            for (int along = from; along < end; ++along) {
                if (IsInside(line, along)) sum += PixelAt(line, along);
            }
        }
        return sum;
    }

private:
    bool IsInside(int line, int along) const {
        return mImage.isValidPoint(mIsRow ? OVPoint_<int>(along, line) : OVPoint_<int>(line, along));
    }
    uint8_t PixelAt(int line, int along) const { return mIsRow ? mImage.ptr(line)[along] : mImage.ptr(along)[line]; }

    const OVMatrix& mImage;
    int mPosition;
    bool mIsRow;
};

}  // namespace

bool IsDarkLineAt(const OVMatrix& greyImage, int position, LineDirection direction, int from, int to) {
    const int span = to - from, module = span / 7;  // the line crosses a finder pattern
    if (span - 2 * module < 1) return false;
    const LineProbe probe(greyImage, position, direction);
    int low, high;
    if (!probe.MeasureBand(2 * module, from, to, low, high)) return false;
    const int mean = probe.SumOfThreeLines(from + module, to - module) / (3 * (span - 2 * module));
    return float(mean) < float(low) + float(high - low) * 0.5f;
}

bool IsLightLineAt(const OVMatrix& greyImage, int position, LineDirection direction, int from, int to, int moduleSize) {
    const int span = to - from - 2 * moduleSize;
    if (span < 1 || moduleSize < 0) return false;
    const LineProbe probe(greyImage, position, direction);
    int low, high;
    if (!probe.MeasureBand(2 * moduleSize, from, to, low, high)) return false;
    const int mean = probe.SumOfThreeLines(from + moduleSize, to - moduleSize) / (3 * span);
    return float(mean) > float(high) - float(high - low) * 0.2f;
}

}  // namespace orvane::lvx
