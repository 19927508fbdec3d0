/*
 * Checks that PixelPath reads the pixels that Pixelate lists, for lines of many directions moved
 * on either axis, with 0 outside of the image. One path object serves all lines, so offsets
 * wrongly kept from the line before would show.
 */
#include "main/lvx_barcodezoneformatdetection/edges/pixel_path.h"

#include <gtest/gtest.h>

#include <vector>

namespace orvane::lvx {
namespace {

OVMatrix Texture(int columns, int rows) {
    OVMatrix image(rows, columns, OVMatrix::k8U);
    for (int y = 0; y < rows; ++y) {
        // Neighbours differ by 7 across and 31 down, modulo 256, so a read that is off by one
        // pixel shows.
        for (int x = 0; x < columns; ++x) image.ptr(y)[x] = static_cast<uint8_t>(x * 7 + y * 31 + 1);
    }
    return image;
}

TEST(PixelPath, ReadsThePixelsOfTheMovedLine) {
    const OVMatrix image = Texture(700, 600);
    // The second line has the extent of the first and reuses its offsets. Others run backwards,
    // leave the image, lie wholly outside, hold a single pixel or are long enough to be read in
    // steps.
    const OV_LineSegmentEnhanced lines[] = {
        {{10, 20}, {90, 20}}, {{12, 27}, {92, 27}}, {{90, 20}, {10, 23}},     {{50, 90}, {47, 10}},
        {{30, 40}, {71, 81}}, {{5, 5}, {690, 300}}, {{-20, 300}, {60, 290}},  {{8, 595}, {12, 640}},
        {{3, 3}, {3, 3}},     {{300, 1}, {44, 2}},  {{-90, -10}, {-30, -10}}, {{0, 599}, {699, 0}},
    };
    PixelPath path;
    for (const OV_LineSegmentEnhanced& line : lines) {
        path.Draw(line, image);
        std::vector<OVPoint_<int>> pixels;
        line.Pixelate(pixels, 0, path.GetStep());
        ASSERT_EQ(path.GetCount(), static_cast<int>(pixels.size()));
        ASSERT_LE(path.GetCount(), PixelPath::kMostPixels);
        for (int axis : {0, 1}) {
            for (int offset : {0, 2, -5}) {
                PixelPath::Values values;
                path.Read(image, axis, offset, values);
                for (size_t i = 0; i < pixels.size(); ++i) {
                    OVPoint_<int> pixel = pixels[i];
                    pixel[axis] += offset;
                    ASSERT_EQ(values[i], image.isValidPoint(pixel) ? image.ptr(pixel.y)[pixel.x] : 0)
                        << "line from " << line.GetStartPoint().x << ", " << line.GetStartPoint().y << " at " << i;
                }
            }
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
