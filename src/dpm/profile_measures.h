#pragma once

#include <utility>
#include <vector>

#include "dpm/dpm_records.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

// Measures of grey profiles and of lines in grey pictures. Axis 0 means lines of constant x, axis 1 of constant y.
namespace orvane::lvx {

// Lines

struct ScanLineContrast {
    float deviation = 0, twoClass = 0, mean = 0;
};
// Of the pixels at a position of the axis, from one coordinate of the other axis to another, both included.
ScanLineContrast MeasureScanLineContrast(const OVMatrix& grey, int axis, int position, int first, int last);

struct ValuesContrast {
    float twoClass = 0;  // between peaks and valleys
    float spread = 0;    // from the lowest valley to the highest peak
    float deviation = 0;
    float extreme = 0;  // between the largest and the smallest fifth
};
ValuesContrast MeasureValuesContrast(const std::vector<double>& values);
std::vector<double> ReadGreyLevels(const OVMatrix& grey, const OV_LineSegmentEnhanced& line);

// From here on, or below it, a line counts as contrasted.
struct ContrastLimits {
    float twoClass, deviation, extreme;
};
// Moves the probe pixel by pixel until contrast begins (or, if it is there at once, until it has ended). The number of
// steps; 0 when nothing changes or the probe leaves the picture.
int StepUntilContrastChange(const OVMatrix& grey, OV_LineSegmentEnhanced& probe, int steps, int direction,
                            const ContrastLimits& limits);
// The negative number of steps to the first line without contrast, 0 without one.
int StepUntilFlat(const OVMatrix& grey, OV_LineSegmentEnhanced& probe, int steps, int direction,
                  const ContrastLimits& limits);

// Module strips

// Of the line in the strip's middle, or at a quarter or three quarters of it, that varies most.
ValuesContrast MeasureBestInteriorLine(const OVMatrix& grey, const ModuleStrip& strip, int startShift, int endShift,
                                       int axis);
// Moves the ends of both lines to where the modules begin and end.
void RefineStripEnds(const OVMatrix& grey, ModuleStrip& strip, int axis, const std::pair<float, float>& pitch);
// Distance of the strips' lines at their starts and at their ends, among the first or among the last strips.
void EstimateLocalStripPitch(const std::vector<ModuleStrip>& strips, int axis, bool atEnd,
                             std::pair<float, float>& pitch);

// Valleys of a projection

// Whether a valley is a module, or together with its neighbour the two dark edges of one.
struct ProfileValleyStep {
    bool isStrip = false;
    bool isSecondDarker = false;
    int firstPosition = 0, secondPosition = 0;
    int nextValleyIndex = 0;  // of a strip: the last valley that belongs to it

    int DarkerPosition(bool second) const { return second ? secondPosition : firstPosition; }
};
// The profile's first valley. Adds the peak before it if there is none.
ProfileValleyStep ClassifyFirstValleyStep(const std::vector<double>& profile, ProfileExtremes& extremes,
                                          float contrast);
// False without peaks on both sides.
bool ClassifyValleyStep(const std::vector<double>& profile, const ProfileExtremes& extremes, int valleyIndex,
                        float contrast, ProfileValleyStep& step);
// Widens a strip until its lines lose their contrast.
void ExtendStripToContrastEdge(const OVMatrix& grey, ProfileValleyStep& step, int axis, const PointsExtent& code,
                               int pitch);

// Positions

// Runs of positions at even distances within the range, at least four or two fifths of all.
std::vector<std::vector<int>> GroupRegularPositions(const std::vector<int>& positions, int lowest, int highest);
// The middles between the positions, if lines there show much less contrast; else nothing.
std::vector<int> ChooseMidpointPositions(const OVMatrix& grey, const std::vector<int>& positions, int axis,
                                         const PointsExtent& code);

}  // namespace orvane::lvx
