#pragma once

#include <array>
#include <optional>

#include "localization/locators/scans/direct_scan_hit_code.h"
#include "localization/locators/scans/direct_scan_locator_base.h"

namespace orvane::lvx {

// A start or stop pattern on a row. Its widest bar, which lies at the outer end, is left out of the span.
struct StartStopPattern {
    DirectScanHitCode code = DirectScanHitCode::kNothing;
    int first = 0, last = 0;  // x
};

// Eight runs from x on, the widest of them at one end.
StartStopPattern JudgePDF417StartStop(const std::array<int, 8>& runs, int x);

// Finds PDF417 codes by the column of their start or stop patterns.
class LVXPDF417DirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    bool LocateFromPattern(const StartStopPattern& pattern, int row, int widestRun);

private:
    struct Column;
    StartStopPattern FindStartStopOnRow(int row, int fromX, int toX, bool startsWithInk, int widestRun) const;
    std::optional<Column> FindColumn(const StartStopPattern& pattern, int row, int widestRun) const;
    bool VerifyWideBar(DirectScanHitCode code) const;
    bool FitWideBarEdge(int edge, int distance, int angle, float expectedWidth) const;
    bool CheckRowsDifferBeyondPattern() const;
};

}  // namespace orvane::lvx
