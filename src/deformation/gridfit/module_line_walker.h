#pragma once

#include <vector>

#include "deformation/engine/line_records.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Where ink must lie beside an alternating line inside the code: one module towards smaller or greater coordinates.
enum class SideProbe { kNone, kSmaller, kGreater };

// A way along a line of alternating modules. Coordinates of -1 along the axis play no part.
struct ModuleLineWalk {
    OVPoint_<int> start;
    int axis;  // 0 along x, 1 along y
    bool forward;
    SideProbe sideProbe = SideProbe::kNone;
    int stopGroup = GroupedLine::kNone;
    OVPoint_<int> target{-1, -1};
    OVPoint_<int> stopLimit{-1, -1};
};

struct ModuleLineTrace {
    bool endedNormally = false;
    std::vector<OVPoint_<int>> points;  // one for each change between ink and paper
    std::vector<int> groups;            // the grid line that crosses there, -1 none
};

ModuleLineTrace WalkModuleLine(const LineContext& context, const ModuleLineWalk& walk);

// Finds the grid line that runs along a finished walk and joins what continues it there; -1 when there is none. The
// group lies above or left of the walk's points, or on the other side.
int AttachTraceToGroup(LineContext& context, const std::vector<OVPoint_<int>>& points, bool onSmallerSide, bool atEnd,
                       int direction);

}  // namespace orvane::lvx
