/*
 * Erodes, dilates, opens, closes, blurs and sharpens pictures, giving back a new matrix, or null
 * for an empty picture or a failed OpenCV call. Morphology builds the kernel and picks between two
 * routes: low, full columns on 8-bit pictures go through the row loops here, other kernels through
 * OpenCV. Both routes have to agree pixel for pixel, also for even kernels and at the picture's
 * edge.
 */
#include "platform/imaging/ov_blur.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

struct DarkerOf {
    uint8_t operator()(uint8_t a, uint8_t b) const { return std::min(a, b); }
};
struct LighterOf {
    uint8_t operator()(uint8_t a, uint8_t b) const { return std::max(a, b); }
};

// The rows under a kernel of one column whose anchor lies on row y.
struct Window {
    // Cutting the window at the picture's edge means that rows outside count neither as dark nor
    // as light. With 4 kernel rows and anchor 2, row 0 sees rows 0 to 1 and row 5 sees rows 3 to
    // 6.
    Window(const cv::Mat& image, int y, int kernelRows, int anchor)
        : first(std::max(0, y - anchor)), last(std::min(image.rows, y - anchor + kernelRows) - 1) {}
    int first, last;
};

// Takes two rows at a time, the last one twice if need be, for fewer passes over `joined`.
template <class RowAt, class Choose>
void JoinRows(const RowAt& rowAt, Window window, int bytes, uint8_t* joined, Choose choose) {
    // Repeating the last row is harmless because the minimum or maximum of a value with itself is
    // that value. A window of rows 0 to 3 takes 0, 1, 2 first and then 3 twice.
    const auto rowUpTo = [&](int y) -> const uint8_t* { return rowAt(std::min(y, window.last)); };
    const uint8_t *first = rowAt(window.first), *a = rowUpTo(window.first + 1), *b = rowUpTo(window.first + 2);
    for (int x = 0; x < bytes; ++x) joined[x] = choose(first[x], choose(a[x], b[x]));
    for (int y = window.first + 3; y <= window.last; y += 2) {
        a = rowAt(y);
        b = rowUpTo(y + 1);
        for (int x = 0; x < bytes; ++x) joined[x] = choose(joined[x], choose(a[x], b[x]));
    }
}

template <class Choose>
void JoinRowsOfImage(const cv::Mat& image, cv::Mat& out, int kernelRows, int anchor, Choose choose) {
    const auto rowOfImage = [&image](int y) { return image.ptr(y); };
    // `out` must not share pixels with `image`: rows already written would be read again for the
    // rows below them.
    out.create(image.size(), image.type());
    for (int y = 0; y < image.rows; ++y) {
        JoinRows(rowOfImage, {image, y, kernelRows, anchor}, image.cols * image.channels(), out.ptr(y), choose);
    }
}

// Both passes of opening or closing at once: of the first, only the rows that the second still needs are kept.
template <class First, class Second>
void JoinRowsTwice(const cv::Mat& image, cv::Mat& out, int kernelRows, int anchor, First first, Second second) {
    const int bytes = image.cols * image.channels();
    std::vector<uint8_t> kept(size_t(kernelRows) * bytes);
    const auto rowOfImage = [&image](int y) { return image.ptr(y); };
    // A ring of rows: row y overwrites row y - kernelRows. A window spans at most kernelRows rows,
    // so those it needs are all in different slots.
    const auto keptRow = [&](int y) { return &kept[size_t(y % kernelRows) * bytes]; };
    out.create(image.size(), image.type());
    for (int y = 0, next = 0; y < image.rows; ++y) {
        // The second pass uses the mirrored anchor. With 4 rows and anchor 2, the first pass looks
        // from y - 2 to y + 1 and the second from y - 1 to y + 2.
        const Window window(image, y, kernelRows, kernelRows - 1 - anchor);
        // `next` runs on from one y to the following one, so a row of the first pass is computed
        // once, just before it is first needed.
        for (; next <= window.last; ++next) {
            JoinRows(rowOfImage, {image, next, kernelRows, anchor}, bytes, keptRow(next), first);
        }
        JoinRows(keptRow, window, bytes, out.ptr(y), second);
    }
}

// A low kernel of one column closes the bars of every noisy binarization; OpenCV takes three times as long for it.
bool IsLowColumn(const cv::Mat& image, const cv::Mat& kernel) {
    constexpr int kMostRows = 9;
    return image.depth() == CV_8U && kernel.cols == 1 && kernel.rows <= kMostRows &&
           cv::countNonZero(kernel) == kernel.rows;
}

void ErodeOrDilate(bool dilate, const cv::Mat& image, cv::Mat& out, const cv::Mat& kernel, cv::Point anchor) {
    if (IsLowColumn(image, kernel)) {
        // A negative anchor means the kernel's middle, as it does in OpenCV; for 4 rows that is
        // row 2.
        const int row = anchor.y < 0 ? kernel.rows / 2 : anchor.y;
        if (dilate) {
            JoinRowsOfImage(image, out, kernel.rows, row, LighterOf());
        } else {
            JoinRowsOfImage(image, out, kernel.rows, row, DarkerOf());
        }
    } else if (dilate) {
        cv::dilate(image, out, kernel, anchor);
    } else {
        cv::erode(image, out, kernel, anchor);
    }
}

// The second pass looks the other way, or an even kernel would shift the picture by a pixel.
void OpenOrClose(bool close, const cv::Mat& image, cv::Mat& out, const cv::Mat& kernel) {
    const cv::Point anchor(kernel.cols / 2, kernel.rows / 2);
    if (IsLowColumn(image, kernel)) {
        if (close) {
            JoinRowsTwice(image, out, kernel.rows, anchor.y, LighterOf(), DarkerOf());
        } else {
            JoinRowsTwice(image, out, kernel.rows, anchor.y, DarkerOf(), LighterOf());
        }
        return;
    }
    const cv::Point mirroredAnchor(kernel.cols - 1 - anchor.x, kernel.rows - 1 - anchor.y);
    cv::Mat mirrored, between;
    // Turning the kernel by half a turn matters for even crosses and ellipses, which are not
    // symmetrical about their anchor. A cross 4 wide with its upright in column 2 gets it in
    // column 1, where the mirrored anchor lies too.
    cv::flip(kernel, mirrored, -1);
    ErodeOrDilate(close, image, between, kernel, anchor);
    ErodeOrDilate(!close, between, out, mirrored, mirroredAnchor);
}

}  // namespace

OVRef<OVMatrix> OVBlur::Morphology(const OVMatrix& image, int operation, int shape, int kernelWidth, int kernelHeight) {
    if (image.empty()) return nullptr;
    // A rectangle twice as large as the picture covers all of it from any pixel, so a larger one
    // would change nothing but the cost. Sizes below 1 become 1.
    const cv::Size size(std::clamp(kernelWidth, 1, image.GetCols() * 2),
                        std::clamp(kernelHeight, 1, image.GetRows() * 2));
    // The range test relies on OVMORPH_ERODE being the lowest and OVMORPH_CLOSE the highest of the
    // operations. An unknown operation hands the picture back unchanged and is no failure.
    if (size.area() == 1 || operation < OVMORPH_ERODE || operation > OVMORPH_CLOSE) {
        return MakeOVRefOfObject<OVMatrix>(image);
    }
    cv::Mat changed;
    const bool done = GuardCv([&] {
        const int cvShape = shape == OVMORPH_CROSS     ? cv::MORPH_CROSS
                            : shape == OVMORPH_ELLIPSE ? cv::MORPH_ELLIPSE
                                                       : cv::MORPH_RECT;
        const cv::Mat kernel = cv::getStructuringElement(cvShape, size);
        if (operation == OVMORPH_OPEN || operation == OVMORPH_CLOSE) {
            OpenOrClose(operation == OVMORPH_CLOSE, AsMat(image), changed, kernel);
        } else {
            ErodeOrDilate(operation == OVMORPH_DILATE, AsMat(image), changed, kernel, cv::Point(-1, -1));
        }
    });
    return done ? MakeOVRefOfObject<OVMatrix>(FromMat(changed)) : nullptr;
}

OVRef<OVMatrix> OVBlur::blur(const OVMatrix& image, int kernelWidth, int kernelHeight) {
    // GaussianBlur accepts odd sizes only: 4 becomes 5, and 0 becomes 1. The sigma of 0 lets
    // OpenCV derive it from the size.
    const cv::Size size(std::max(kernelWidth, 1) | 1, std::max(kernelHeight, 1) | 1);
    cv::Mat blurred;
    if (image.empty() || !GuardCv([&] { cv::GaussianBlur(AsMat(image), blurred, size, 0); })) return nullptr;
    return MakeOVRefOfObject<OVMatrix>(FromMat(blurred));
}

OVRef<OVMatrix> OVBlur::Sharpen(const OVMatrix& image, int kernelWidth, int kernelHeight) {
    const cv::Size size(std::max(kernelWidth, 3) | 1, std::max(kernelHeight, 3) | 1);
    cv::Mat sharpened;
    const bool done = !image.empty() && GuardCv([&] {
        cv::Mat mean;
        cv::blur(AsMat(image), mean, size, cv::Point(-1, -1), cv::BORDER_REPLICATE);
        // Twice the picture less its local mean adds the difference from the mean to each pixel.
        // Beside an edge from 50 to 200, with 3 columns, the means are 100 and 150, so 50 becomes
        // 0 and 200 becomes 250. A kernel of one pixel would change nothing, hence the least size
        // of 3.
        cv::addWeighted(AsMat(image), 2, mean, -1, 0, sharpened);
    });
    return done ? MakeOVRefOfObject<OVMatrix>(FromMat(sharpened)) : nullptr;
}

}  // namespace orvane
