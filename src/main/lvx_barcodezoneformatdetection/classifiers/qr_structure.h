#pragma once

#include "pipeline/code_area_records.h"

namespace orvane::lvx {

enum class QREvidenceSource { kAbsent, kZone, kSearch };

struct QRFinderEntry {
    QREvidenceSource source = QREvidenceSource::kAbsent;
    FinderPatternRecord record;

    bool IsPresent() const { return source != QREvidenceSource::kAbsent; }
    // The corner of the pattern that points into the symbol.
    int GetInnerCorner() const { return source == QREvidenceSource::kZone ? record.cornerIndex : 2; }
};

struct QRTimingEntry {
    bool isPresent = false;
    bool isBetweenFinders = false;  // measured from one finder pattern to the next
    PatternLineRecord record;
};

// What is known of a QR code's patterns, by corner of its zone. Corner and edge numbers may run beyond 3.
struct QRStructure {
    // The timing pattern on the edge behind the corner, seen from it, or on the edge before it.
    QRTimingEntry& TimingAfter(int corner) { return timings[corner & 3][0]; }
    QRTimingEntry& TimingBefore(int corner) { return timings[corner & 3][1]; }
    const QRTimingEntry& TimingAfter(int corner) const { return timings[corner & 3][0]; }
    const QRTimingEntry& TimingBefore(int corner) const { return timings[corner & 3][1]; }
    const QRFinderEntry& Finder(int corner) const { return finders[corner & 3]; }
    int CountFinders() const {
        int count = 0;
        for (const QRFinderEntry& finder : finders) count += finder.IsPresent();
        return count;
    }
    bool HasTiming(int edge) const { return TimingAfter(edge).isPresent || TimingBefore(edge + 1).isPresent; }
    int CountTimingEdges() const { return HasTiming(0) + HasTiming(1) + HasTiming(2) + HasTiming(3); }

    QRFinderEntry finders[4];
    QRTimingEntry timings[4][2];
};

}  // namespace orvane::lvx
