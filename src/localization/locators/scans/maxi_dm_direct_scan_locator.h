#pragma once

#include <array>
#include <cstdint>

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "localization/locators/scans/module_train.h"

namespace orvane::lvx {

// Confirms the bull's-eye of a MaxiCode around what a scanned row shows.
class LVXMaxicodeDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    bool CheckBullsEyeAt(int centreX, int row, int halfLength);
    // Tries the middle of every nine runs of the train.
    bool CheckModuleTrain(const ModuleTrain& train);

private:
    bool ConfirmBullsEye(const OV_LineSegmentEnhanced& segment);
};

// Finds DataMatrix codes by the module train that a timing edge shows on a scanned row.
class LVXDMDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    bool LocateFromTrain(const ModuleTrain& train);

    // How the edges of the last zone lie: a side code for each, as the edge detector takes it.
    std::array<uint8_t, 4> orientation{};

private:
    enum class EdgeKind { kUnknown, kAlternating, kSolid };
    struct Walk {
        OVPoint_<int> start;
        int direction;
        int shortest, longest;  // pixels
        EdgeKind wanted;
        bool endsInCorner;  // an alternating edge may end in the code's light corner; else it may begin there
    };
    struct ProbedEdge {
        EdgeKind kind = EdgeKind::kUnknown;
        OVPoint_<int> first, last;
    };
    ProbedEdge ProbeEdge(Walk walk, const ModuleTrain& train) const;
    bool MeasureAlternatingEdge(const Walk& walk, const ModuleTrain& train, ProbedEdge& edge) const;
};

}  // namespace orvane::lvx
