/*
 * Fits a rectangle of a given angle around four points by measuring them along and across that
 * angle.
 */
#include "platform/base/ovrotatedrect.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "platform/base/angles.h"

namespace orvane {

OVRotatedRect::OVRotatedRect(float x, float y, float w, float h, float degrees)
    : centreX(x), centreY(y), width(w), height(h), angle(degrees) {}

OVRotatedRect::OVRotatedRect(const OVQuadPoints& points, int degrees) {
    if (degrees == INT_MIN) degrees = 0;  // an angle that was never set
    const double radians = ToRadians(degrees % 360);
    const double cosine = std::cos(radians), sine = std::sin(radians);
    double along[4], across[4];
    for (int i = 0; i < 4; ++i) {
        along[i] = points[i].x * cosine + points[i].y * sine;
        across[i] = points[i].y * cosine - points[i].x * sine;
    }
    // The extremes give the size: at 90 degrees along is y and across is -x, so a 10 by 4 box is 4
    // wide.
    const auto [alongLow, alongHigh] = std::minmax_element(along, along + 4);
    const auto [acrossLow, acrossHigh] = std::minmax_element(across, across + 4);
    const double alongMiddle = (*alongLow + *alongHigh) / 2, acrossMiddle = (*acrossLow + *acrossHigh) / 2;
    // Turns the middle of the extremes back into image coordinates.
    centreX = static_cast<float>(alongMiddle * cosine - acrossMiddle * sine);
    centreY = static_cast<float>(alongMiddle * sine + acrossMiddle * cosine);
    width = static_cast<float>(*alongHigh - *alongLow);
    height = static_cast<float>(*acrossHigh - *acrossLow);
    // The angle is kept as given, so 450 stays 450.
    angle = static_cast<float>(degrees);
}

}  // namespace orvane
