/*
 * Prepares pictures for barcode reading: cuts a quad out and draws it upright with a border, turns
 * colour to grey, stretches faint contrast, inverts, chooses a scale, and finds and smooths fine
 * texture. The steps don't call one another, apart from small helpers; the caller chains them, for
 * instance by handing the run length from DetectTexture to RemoveTexture. Steps that take a
 * setting and a grey picture return the same object when there is nothing to do, so callers must
 * not assume that they own a fresh copy.
 */
#include "platform/imaging/ov_image_process.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/image_limits.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_matrix_cv.h"
#include "platform/imaging/ov_transform.h"

namespace orvane {
namespace {

// Readers need light pixels beyond the code's edge.
int ChooseBorder(int asked, int width, int height) {
    // A border of 0 is respected; a negative one asks for an eighth of the shorter side, within 10
    // to 32. A code of 200 by 120 gets 15, one of 40 by 40 gets 10.
    return asked >= 0 ? asked : std::clamp(std::min(width, height) / 8, 10, 32);
}

double Distance(const OVPoint_<int>& a, const OVPoint_<int>& b) {
    return std::hypot(double(b.x) - a.x, double(b.y) - a.y);
}

// How many times larger than the drawn rectangle the quad is, on its smallest side.
int GetReduction(const OVQuadPoints& quad, int width, int height) {
    // Opposite edges differ in a slanted view and the shorter one decides, so that its end of the
    // code isn't reduced below the drawn size. Edges of 300 and 280 drawn 100 wide give 2.8, which
    // is cut to 2.
    const double across = std::min(Distance(quad[0], quad[1]), Distance(quad[3], quad[2])) / width;
    const double down = std::min(Distance(quad[0], quad[3]), Distance(quad[1], quad[2])) / height;
    return static_cast<int>(std::min({across, down, double{kMaxImageSide}}));
}

struct Span {
    int start, length;
};

// Grows the span by a reduced pixel at each end and to whole reduced pixels, as far as the picture reaches.
Span AlignToReduction(int start, int length, int factor, int imageSide) {
    // Rounds the length up to whole reduced pixels and adds two more. Length 10 at factor 4
    // becomes 20, so a span from 7 to 16 grows to 3 to 22.
    const int wanted = (length + 3 * factor - 1) / factor * factor;
    // The factor must not exceed the picture's side, or nothing would be left here. The length
    // stays a multiple of it, so the reduced picture has no partly covered last pixel.
    const int possible = std::min(wanted, imageSide / factor * factor);
    return {std::clamp(start - factor, 0, imageSide - possible), possible};
}

// Pixel centres: the first pixel of a reduced picture stands for the middle of the first `factor` pixels.
OVRef<OVMatrix> GetReducedToSource(const OVRect_<int>& view, double factor) {
    const double middle = (factor - 1) / 2;
    // With a view starting at 8 and a factor of 4, reduced pixel 2 maps to 4 * 2 + 8 + 1.5 = 17.5,
    // the middle of source pixels 16 to 19.
    const double values[9] = {factor, 0, view.x + middle, 0, factor, view.y + middle, 0, 0, 1};
    return OVTransform::CreateOperateMatFromValue(values);
}

// Drawing a much larger quad pixel by pixel would skip most of the picture and keep its noise.
bool WarpReduced(const OVMatrix& source, const OVMatrix& sourceToOut, int factor, OVMatrix& out, int width,
                 int height) {
    OVMatrix outToSource(sourceToOut);
    if (!outToSource.Invert()) return false;
    // Working back from the output finds the part of the source that it draws from, so the rest of
    // a large picture needn't be reduced. A transform without an inverse has ended the call by
    // now.
    const OVRect_<int> region = OVTransform::GetSourceOfWarp(source, outToSource, width, height);
    const Span columns = AlignToReduction(region.x, region.width, factor, source.GetCols());
    const Span rows = AlignToReduction(region.y, region.height, factor, source.GetRows());
    const OVRect_<int> part(columns.start, rows.start, columns.length, rows.length);
    OVMatrix reduced;
    if (!OVTransform::Scale(OVMatrix(source, part, false), reduced, 1.0 / factor, 1.0 / factor, OVTransform::kArea)) {
        return false;
    }
    const OVRef<OVMatrix> reducedToOut = GetReducedToSource(part, factor);
    // The matrix starts as reduced to source; adding the source's own transform makes it lead from
    // the reduced picture straight to the output, which is what the warp expects.
    OVTransform::AddPrespectiveMatToOperateMat(*reducedToOut, sourceToOut);
    return OVTransform::OVWarpPerspective(reduced, out, *reducedToOut, width, height, OVTransform::kLinear,
                                          OVTransform::kReplicate);
}

// The reduced picture's darkest and lightest level, until their distance reaches `enough`.
void GetLevelRange(const cv::Mat& grey, int enough, double& darkest, double& lightest) {
    constexpr int kReduction = 4, kStripRows = 64;
    darkest = 255;
    lightest = 0;
    // Stopping early makes clear pictures cheap, but the two levels are then those of the strips
    // seen so far. They are the whole picture's extremes only if their distance stayed below
    // `enough`.
    for (int top = 0; top < grey.rows && lightest - darkest < enough; top += kStripRows) {
        const cv::Mat strip = grey.rowRange(top, std::min(top + kStripRows, grey.rows));
        // A last strip of fewer than 4 rows still needs one row in the reduced picture, as resize
        // rejects an empty size.
        const cv::Size size(std::max(1, grey.cols / kReduction), std::max(1, strip.rows / kReduction));
        cv::Mat reduced;
        cv::resize(strip, reduced, size, 0, 0, cv::INTER_AREA);
        double low, high;
        cv::minMaxLoc(reduced, &low, &high);
        darkest = std::min(darkest, low);
        lightest = std::max(lightest, high);
    }
}

// Dots of a single pixel are levelled out in the reduced picture. Noise of a faint one doesn't reach as far.
bool HasClearPixels(const OVMatrix& grey, double darkest, double lightest) {
    constexpr double kClearDistance = 100, kLeastShare = 0.001;  // specks are fewer
    // With levels from 120 to 150, pixels below 50 or above 220 count as clear. The limits at 0
    // and 255 make the test on that side match nothing.
    const uint8_t dark = static_cast<uint8_t>(std::max(lightest - kClearDistance, 0.0));
    const uint8_t light = static_cast<uint8_t>(std::min(darkest + kClearDistance, 255.0));
    // A picture of 1000 by 1000 needs 1000 such pixels, and the loop ends at the row in which they
    // are reached.
    const double enough = kLeastShare * grey.GetRows() * grey.GetCols();
    int clear = 0;
    for (int y = 0; y < grey.GetRows() && clear < enough; ++y) {
        const uint8_t* const row = grey.ptr(y);
        for (int x = 0; x < grey.GetCols(); ++x) clear += (row[x] < dark) | (row[x] > light);
    }
    return clear >= enough;
}

struct RunCount {
    int pixels = 0, runs = 0;
    double mean() const { return static_cast<double>(pixels) / runs; }
};

// Adds one line of pixels to the total, walking along a row with step 1 or down a column with the
// row step. Needs at least one pixel, since the first run is counted before the loop. The pixels 0
// 0 255 255 255 0 make 6 pixels in 3 runs, a mean of 2.
void CountRuns(const uint8_t* pixel, int count, size_t step, RunCount& total) {
    total.pixels += count;
    ++total.runs;
    for (int i = 1; i < count; ++i, pixel += step) total.runs += pixel[0] != pixel[step];
}

}  // namespace

// Draws the quad as an upright rectangle of the frame's size with a border around it. The corners
// must come in the order of `target`: top left, top right, bottom right, bottom left. `out` and
// the optional results are written after everything has succeeded, so a failure leaves them as
// they were.
bool OV_ImageProcess::BarcodeImgNormalized(const OVMatrix& source, const OVQuadPoints& quad, const UprightFrame& frame,
                                           OVMatrix& out, OVMatrix* sourceToOut, OVQuadPoints* newQuad) {
    const int width = frame.width, height = frame.height;
    if (source.empty() || width < 1 || height < 1) return false;
    const int64_t left = ChooseBorder(frame.borderX, width, height), top = ChooseBorder(frame.borderY, width, height);
    const int64_t fullWidth = width + 2 * left, fullHeight = height + 2 * top;
    // The sides are tested before their product, and all in 64 bits, so that a huge border can't
    // overflow its way past the limit.
    if (fullWidth > kMaxWarpPixels || fullHeight > kMaxWarpPixels || fullWidth * fullHeight > kMaxWarpPixels) {
        return false;
    }
    // Corners are pixel positions, not edges, hence the - 1: a width of 100 with a border of 12
    // runs from 12 to 111.
    const int x0 = left, y0 = top, x1 = x0 + width - 1, y1 = y0 + height - 1;
    const OVQuadPoints target = {OVPoint_<int>(x0, y0), {x1, y0}, {x1, y1}, {x0, y1}};
    const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(quad, target);

    const bool isTwoLevel = source.IsBinary();  // and stays so
    // A quad that is larger than the picture may be reduced to less than a pixel of it.
    const int reduction = std::min({GetReduction(quad, width, height), source.GetCols(), source.GetRows()});
    const OVRect_<int> whole(0, 0, fullWidth, fullHeight);
    // The part is given in coordinates of the whole output, border included.
    const OVRect_<int> part = frame.part.IsEmpty() ? whole : frame.part.ClippedTo(whole);
    OVMatrix drawn;
    // Averaging would put greys into a two-level picture, so that one is drawn directly, by
    // nearest pixel, however large the quad is.
    if (reduction >= 2 && !isTwoLevel) {
        if (!WarpReduced(source, *transform, reduction, drawn, fullWidth, fullHeight)) return false;
        // The reduced way draws the whole frame and cuts the part out afterwards, while the direct
        // way below shifts the transform and draws no more than the part.
        if (!frame.part.IsEmpty()) drawn = OVMatrix(drawn, part);
    } else {
        const int interpolation = isTwoLevel ? OVTransform::kNearest : OVTransform::kLinear;
        OVMatrix toPart = transform->Clone();
        OVTransform::AddShiftToOperateMat(toPart, part.x, part.y);
        if (!OVTransform::OVWarpPerspective(source, drawn, toPart, part.width, part.height, interpolation,
                                            OVTransform::kReplicate)) {
            return false;
        }
    }
    out = std::move(drawn);
    // Transform and quad refer to the whole frame even when a part was drawn; a position in `out`
    // is less by part.x and part.y.
    if (sourceToOut) *sourceToOut = transform->Clone();
    if (newQuad) *newQuad = target;
    return true;
}

// Gives the mean grey of each column over the rows asked for, both ends included. With `barsHigh`
// a dark bar makes a peak: a mean of 40 becomes 215.
OVRef<OVArray<double>> OV_ImageProcess::GetImgGrayProjection(const OVMatrix& grey, int firstColumn, int lastColumn,
                                                             int firstRow, int lastRow, bool barsHigh) {
    firstColumn = std::max(firstColumn, 0);
    lastColumn = std::min(lastColumn, grey.GetCols() - 1);
    firstRow = std::max(firstRow, 0);
    lastRow = std::min(lastRow, grey.GetRows() - 1);
    // The bounds have been cut to the picture by now. An unsuitable picture or a range outside it
    // gives an array of length 0, not null.
    const bool isEmpty = grey.type() != OVMatrix::k8U || firstColumn > lastColumn || firstRow > lastRow;
    OVRef<OVArray<double>> projection;
    OVArray<double>::Create(projection, isEmpty ? 0 : lastColumn - firstColumn + 1);
    if (isEmpty) return projection;

    std::vector<uint32_t> sums(projection->size());
    for (int row = firstRow; row <= lastRow; ++row) {
        const uint8_t* pixels = grey.ptr(row) + firstColumn;
        for (size_t x = 0; x < sums.size(); ++x) sums[x] += pixels[x];
    }
    const double rows = lastRow - firstRow + 1;
    for (size_t x = 0; x < sums.size(); ++x) {
        const double mean = sums[x] / rows;
        (*projection)[x] = barsHigh ? 255 - mean : mean;
    }
    return projection;
}

// Tells whether the grey levels span less than the given tenths of the full range. One pixel in 16
// is looked at, and the outermost 2 % at each end are left out, so that a few specks don't hide a
// weak contrast.
bool OV_ImageProcess::IsImgNeedGrayEqualized(const OVMatrix& grey, int tenths) {
    if (grey.empty() || grey.type() != OVMatrix::k8U) return false;
    constexpr int kSampling = 4;
    std::array<int, 256> counts{};
    int total = 0;
    for (int row = 0; row < grey.GetRows(); row += kSampling) {
        const uint8_t* pixels = grey.ptr(row);
        for (int x = 0; x < grey.GetCols(); x += kSampling, ++total) ++counts[pixels[x]];
    }
    const int cutOff = total / 50;  // 2 % at each end
    int low = 0, high = 255;
    // The counts add up to more than the cut-off, as at least one pixel was sampled, so both loops
    // stop within the table.
    for (int below = counts[low]; below <= cutOff; below += counts[++low]) {
    }
    for (int above = counts[high]; above <= cutOff; above += counts[--high]) {
    }
    // With 5 tenths the limit is 1280: levels from 60 to 180 give 1200 and count as weak, a
    // distance of 128 gives 1280 and doesn't.
    return (high - low) * 10 < tenths * 256;
}

// Measures the share of ink along a line and returns the index of the first pixel counted, or -1
// with `ratio` untouched. In mode 1 the ink at the line's start is skipped: ink, ink, white, ink,
// white returns 2 with a ratio of 1/3. A line of nothing but ink then gives -1.
int OV_ImageProcess::LineWRatio(const OVMatrix& binary, const OV_LineSegment& line, float& ratio, int mode) {
    constexpr int kSkipLeadingInk = 1;
    // With both ends inside the picture the pixels between them are inside too, so the lookups
    // below need no check of their own.
    if (binary.type() != OVMatrix::k8U || !binary.isValidPoint(line.GetStartPoint()) ||
        !binary.isValidPoint(line.GetEndPoint())) {
        return -1;
    }
    std::vector<OVPoint_<int>> pixels;
    OV_LineSegmentEnhanced(line.GetStartPoint(), line.GetEndPoint()).Pixelate(pixels);
    const auto isInk = [&](const OVPoint_<int>& p) { return binary.ptr(p.y)[p.x] == kInk; };

    auto first = pixels.begin();
    if (mode == kSkipLeadingInk) first = std::find_if_not(first, pixels.end(), isInk);
    if (first == pixels.end()) return -1;
    ratio = static_cast<float>(std::count_if(first, pixels.end(), isInk)) / (pixels.end() - first);
    return static_cast<int>(first - pixels.begin());
}

void OV_ImageProcess::ClearContourRange(OVMatrix& binary, ContourPoints contour) {
    if (binary.empty() || contour.empty()) return;
    std::vector<cv::Point> points;
    points.reserve(contour.size());
    for (const OVPoint_<int>& p : contour) points.emplace_back(p.x, p.y);
    cv::Mat image = AsMat(binary);
    // Sets the inside of the contour, its outline included, to 0. The polygon is closed by itself,
    // so the first point needn't be repeated at the end.
    GuardCv([&] { cv::fillPoly(image, std::vector<std::vector<cv::Point>>{std::move(points)}, cv::Scalar::all(0)); });
}

// Stretches the contrast of a faint grey picture and hands any other back as the same object, also
// when OpenCV fails. Faint means that the averaged levels lie 8 to less than 48 apart and too few
// single pixels stand out clearly from them.
OVRef<OVMatrix> OV_ImageProcess::PreprocessGrayImgByMode(const OV_GrayscaleEnhancementModeSetting& setting,
                                                         const OVRef<OVMatrix>& grey) {
    constexpr int kUnchanged = 0;
    // Fainter pictures hold nothing but noise; from the upper range on, stretching harms small modules.
    constexpr double kFaintest = 8, kClearEnough = 48, kStrongestStretch = 2.5;
    if (!grey || grey->type() != OVMatrix::k8U || grey->empty() || setting.GetMode() == kUnchanged) return grey;

    cv::Mat stretched;
    bool isFaint = false;
    const bool done = GuardCv([&] {
        double darkest, lightest;
        GetLevelRange(AsMat(*grey), kClearEnough, darkest, lightest);
        const double range = lightest - darkest;
        // The count of clear pixels comes last, as it may go through the whole picture and is
        // needed only for a range that is faint.
        isFaint = range >= kFaintest && range < kClearEnough && !HasClearPixels(*grey, darkest, lightest);
        if (!isFaint) return;
        // Below a range of 48 the quotient is over 5.3, so kStrongestStretch decides.
        const double factor = std::min(kStrongestStretch, 255 / range);
        // About the middle of the range, moved only so far that neither end is cut off.
        const double middle = (darkest + lightest) / 2, half = factor * range / 2;
        // Levels 100 to 140 have their middle at 120 and become 70 to 170. Levels 10 to 40 would
        // reach below 0 about their middle of 25, so it moves to 37.5 and they become 0 to 75.
        const double newMiddle = std::clamp(middle, half, 255 - half);
        // Smoothing has to come before the stretch, which would otherwise enlarge the noise by the
        // same factor as the bars.
        cv::GaussianBlur(AsMat(*grey), stretched, cv::Size(3, 3), 0);
        stretched.convertTo(stretched, CV_8U, factor, newMiddle - factor * middle);
    });
    return done && isFaint ? MakeOVRefOfObject<OVMatrix>(FromMat(stretched)) : grey;
}

// Makes grey by the first rule that applies: the three weights if none is negative and their sum
// is positive, then a single channel if a valid one is named, then the usual grey. Null and
// pictures without three channels go straight to OVColor::Gray.
OVRef<OVMatrix> OV_ImageProcess::ConversionToGrayImageByMode(const OV_ColourConversionModeSetting& setting,
                                                             const OVRef<OVMatrix>& colour) {
    if (!colour || colour->channels() != 3) return OVColor::Gray(colour);
    const int red = setting.GetRedChannelWeight(), green = setting.GetGreenChannelWeight(),
              blue = setting.GetBlueChannelWeight(), channel = setting.GetReferChannel();
    const double sum = double(red) + green + blue;
    cv::Mat grey;
    if (std::min({red, green, blue}) >= 0 && sum > 0) {
        // Ordered blue, green, red like the stored pixels. Dividing by the sum keeps white at 255:
        // weights 1, 2, 1 become 0.25, 0.5, 0.25.
        const cv::Matx13d weights(blue / sum, green / sum, red / sum);
        if (!GuardCv([&] { cv::transform(AsMat(*colour), grey, weights); })) return nullptr;
    } else if (channel >= 0 && channel <= 2) {  // red, green, blue; stored the other way round
        if (!GuardCv([&] { cv::extractChannel(AsMat(*colour), grey, 2 - channel); })) return nullptr;
    } else {
        return OVColor::Gray(colour);
    }
    return MakeOVRefOfObject<OVMatrix>(FromMat(grey));
}

OVRef<OVMatrix> OV_ImageProcess::GrayscaleTransformedImageByMode(const OV_GrayscaleTransformationModeSetting& setting,
                                                                 const OVRef<OVMatrix>& grey) {
    constexpr int kInverted = 1;
    return grey && setting.GetMode() == kInverted ? OVColor::InvertColor(*grey) : grey;
}

// Halves or doubles the chosen edge until it passes the threshold, so the factor is a power of
// two. Reducing 5000 to at most 2300 goes by 2500 to 1250 and gives 0.25; enlarging 300 to at
// least 1000 goes by 600 to 1200 and gives 4.
double OV_ImageProcess::CalcImageScaleFactor(const OV_ImageScaleSetting& setting, int width, int height) {
    constexpr int kReduce = 0, kEnlarge = 1;
    const int64_t threshold = setting.GetEdgeLengthThreshold();
    int64_t edge = setting.GetReferenceEdge() != 0 ? std::max(width, height) : std::min(width, height);
    // An edge of 0 would be doubled for ever, and a threshold of 0 or less asks for nothing.
    if (threshold < 1 || edge < 1) return 1;
    double factor = 1;
    if (setting.GetScaleType() == kReduce) {
        for (; edge > threshold; edge /= 2) factor /= 2;
    } else if (setting.GetScaleType() == kEnlarge) {
        for (; edge < threshold; edge *= 2) factor *= 2;
    }
    return factor;
}

// Looks for fine texture, such as a printing screen, over most of a two-level picture. The picture
// is divided into 16 by 16 fields, and in each the mean run length is taken along 4 rows and 4
// columns. `meanRunLength` covers the textured fields alone and stays 0 when the answer is false.
bool OV_ImageProcess::DetectTexture(const OVMatrix& binary, float& meanRunLength) {
    constexpr int kFields = 16, kLinesInField = 4, kLeastSide = 256;
    constexpr double kLongestRun = 3.0, kLeastShare = 0.7;
    meanRunLength = 0;
    if (binary.type() != OVMatrix::k8U || std::min(binary.GetCols(), binary.GetRows()) < kLeastSide) return false;

    // The least side of 256 makes a field at least 16 pixels wide and high. The remainder at the
    // right and bottom isn't looked at: 1000 pixels give fields of 62 and leave 8 over.
    const int width = binary.GetCols() / kFields, height = binary.GetRows() / kFields;
    int texturedFields = 0;
    RunCount textured;
    for (int field = 0; field < kFields * kFields; ++field) {
        const int left = field % kFields * width, top = field / kFields * height;
        RunCount across, down;
        for (int line = 0; line < kLinesInField; ++line) {
            // Lines lie in the middle of equal quarters of the field: at a height of 16 they are
            // rows 2, 6, 10 and 14.
            const int row = top + (2 * line + 1) * height / (2 * kLinesInField);
            const int column = left + (2 * line + 1) * width / (2 * kLinesInField);
            CountRuns(binary.ptr(row) + left, width, 1, across);
            CountRuns(binary.ptr(top) + column, height, binary.GetStep(), down);
        }
        // Runs must be short both ways. Bars are short across but long along themselves, so a
        // field of them isn't taken for texture.
        if (across.mean() >= kLongestRun || down.mean() >= kLongestRun) continue;
        ++texturedFields;
        textured.pixels += across.pixels + down.pixels;
        textured.runs += across.runs + down.runs;
    }
    // At least 180 of the 256 fields are needed. Having passed this, `textured` holds runs, so its
    // mean doesn't divide by zero.
    if (texturedFields < kLeastShare * kFields * kFields) return false;
    meanRunLength = static_cast<float>(textured.mean());
    return true;
}

OVRef<OVMatrix> OV_ImageProcess::RemoveTexture(const OVRef<OVMatrix>& grey, float meanRunLength) {
    constexpr double kSigmaOfRun = 0.75;
    // Written as a negation so that NaN is turned away too. A length of 0, as DetectTexture leaves
    // it when it finds nothing, returns the picture itself.
    if (!grey || grey->empty() || !(meanRunLength > 0)) return grey;
    cv::Mat smooth;
    // The blur follows the texture's size: a mean run of 2 gives a sigma of 1.5, from which OpenCV
    // derives the kernel for the empty size.
    if (!GuardCv([&] { cv::GaussianBlur(AsMat(*grey), smooth, cv::Size(), kSigmaOfRun * meanRunLength); })) return grey;
    return MakeOVRefOfObject<OVMatrix>(FromMat(smooth));
}

}  // namespace orvane
