#include "decode/blurred/stacked_databar_rows.h"

#include <algorithm>

#include "deblur/bars/module_count_readings.h"
#include "oned/characters/module_count_runs.h"
#include "oned/oned_decoder.h"
#include "oned/results/result_assembly.h"

namespace orvane::lvx {
namespace {

using Sequence = std::vector<int>;

// A printed row of a stacked symbol as module counts. Some stretches have several readings.
class StoredRow {
public:
    StoredRow(const std::vector<ModuleCountEntry>& entries, const std::vector<CandidateGroup>& groups)
        : mEntries(entries), mGroups(groups) {}

    // The units of the first reading that the decoder accepts; empty when there is none.
    Sequence Decode(LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Edges& edges, bool reversed) const {
        constexpr int kMostReadings = 128;
        ModuleCountReadings readings(mEntries, mGroups);
        for (int i = 0; i < kMostReadings; ++i) {
            Sequence units = DecodeReading(decoder, edges, readings.GetCounts(), reversed);
            if (!units.empty()) return units;
            if (!readings.Advance()) break;
        }
        return {};
    }

private:
    Sequence DecodeReading(LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Edges& edges, std::vector<int> counts,
                           bool reversed) const {
        if (reversed) std::reverse(counts.begin(), counts.end());
        LVXOnedDecoderBase::Elements elements;
        int length = 0;
        ModuleCountsToScanSegments(counts, elements, length);
        decoder.TakeRows({});
        OVRef<matrixcore::Result> ignored;  // a row alone is no symbol
        OnedScanRange range;
        decoder.DecodeByScanLine(ignored, {elements, length, {&edges}}, decoder.mBarcodeFormat, range);
        return decoder.mUnitSequence;
    }

    const std::vector<ModuleCountEntry>& mEntries;
    const std::vector<CandidateGroup>& mGroups;
};

using StoredRows = std::vector<StoredRow>;

void Append(Sequence& sequence, const Sequence& units) { sequence.insert(sequence.end(), units.begin(), units.end()); }

// The text of the decoder's unit sequence. The symbol has no place in an image.
bool ReadSymbol(LVXOnedDecoder& decoder, OVRef<matrixcore::Result>& out) {
    constexpr int kCertain = 100;
    SequenceText text;
    if (!ReadSequence(decoder, {}, {}, false, text)) return false;
    OVRef<OVArray<unsigned char>> bytes;
    StringToByteArray(text.text, bytes);
    out = MakeOVRefOfObject<matrixcore::Result>(
        text.text, std::move(bytes), MakeOVRefOfObject<OVArray<unsigned char>>(0),
        std::vector<OVRef<matrixcore::ResultPoint>>(), decoder.mBarcodeFormat, matrixcore::ResultSize{0});
    out->setConfidence(kCertain);
    out->setModuleWidths(text.moduleCounts);
    return true;
}

void DecodeStackedOmnidirectional(OVRef<matrixcore::Result>& out, Sequence& sequence, const StoredRows& rows,
                                  DecodeHints* hints) {
    LVXDataBarStackedDecoder decoder({}, {.hints = hints, .format = BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL});
    for (bool reversed : {false, true}) {
        sequence.clear();
        const bool areAllRead = std::all_of(rows.begin(), rows.end(), [&](const StoredRow& row) {
            const Sequence units = row.Decode(decoder, {}, reversed);
            Append(sequence, units);
            return !units.empty();
        });
        if (!areAllRead) continue;
        decoder.JoinRowSequences({sequence});
        if (ReadSymbol(decoder, out)) return;
    }
}

// Rows of GS1 DataBar Expanded Stacked. Every second one may run from right to left: the finders tell.
class ExpandedStack {
public:
    ExpandedStack(const StoredRows& rows, DecodeHints* hints)
        : mRows(rows), mDecoder({}, {.hints = hints, .format = BF_GS1_DATABAR_EXPANDED_STACKED}) {}

    // False when a row lacks one of its outer finders.
    bool DecodeRows() {
        for (const StoredRow& row : mRows) {
            Row& read = mRead.emplace_back();
            read.forwards = row.Decode(mDecoder, mEdges, false);
            if (mDecoder.mScanRows.empty()) return false;
            const LVXOnedRowDecoder& line = *mDecoder.mScanRows.front();
            if (line.mStartUnit < 0 || line.mStopUnit < 0) return false;
            read.leftFinder = mDecoder.mUnits[line.mStartUnit].mCandidates[0].mAuxValue;
            read.rightFinder = mDecoder.mUnits[line.mStopUnit].mCandidates[0].mAuxValue;
        }
        return true;
    }

    bool Read(bool isFirstReversed, Sequence& sequence, OVRef<matrixcore::Result>& out) {
        if (mRead.size() < 2 || !Chain(isFirstReversed, sequence)) return false;
        mDecoder.JoinRowSequences({sequence});
        mDecoder.RefineVotedSequence();
        return ReadSymbol(mDecoder, out);
    }

private:
    struct Row {
        Sequence forwards, backwards;
        int leftFinder = -1, rightFinder = -1;
    };

    const Sequence& GetUnits(size_t row, bool reversed) {
        Row& read = mRead[row];
        if (!reversed) return read.forwards;
        if (read.backwards.empty()) read.backwards = mRows[row].Decode(mDecoder, mEdges, true);
        return read.backwards;
    }

    bool Chain(bool isFirstReversed, Sequence& sequence) {
        sequence = GetUnits(0, isFirstReversed);
        if (sequence.empty()) return false;
        bool isReversed = isFirstReversed;
        for (size_t i = 1; i < mRead.size(); ++i) {
            const int previous = isReversed ? mRead[i - 1].leftFinder : mRead[i - 1].rightFinder;
            if (mDecoder.IsValidSegmentLayout(previous, mRead[i].leftFinder)) {
                isReversed = false;
            } else if (mDecoder.IsValidSegmentLayout(previous, mRead[i].rightFinder)) {
                isReversed = true;
            } else {
                return false;
            }
            const Sequence& units = GetUnits(i, isReversed);
            if (units.empty()) return false;
            Append(sequence, units);
        }
        return true;
    }

    const StoredRows& mRows;
    LVXDataBarExpandedStackedDecoder mDecoder;
    const LVXOnedDecoderBase::Edges mEdges = std::vector<DeblurredElementInfo>(1);  // the lengths are module counts
    std::vector<Row> mRead;
};

}  // namespace

void DecodeStackedDataBarFromSegments(OVRef<matrixcore::Result>& out, std::vector<int>& sequence, uint64_t,
                                      std::vector<std::vector<ModuleCountEntry>>& rows,
                                      std::vector<std::vector<CandidateGroup>>& candidates, int format,
                                      DecodeHints* hints) {
    const bool isExpanded = format == static_cast<int>(BF_GS1_DATABAR_EXPANDED_STACKED);
    if (rows.size() != candidates.size()) return;
    const auto collect = [&] {
        StoredRows stored;
        for (size_t i = 0; i < rows.size(); ++i) stored.emplace_back(rows[i], candidates[i]);
        return stored;
    };
    if (format == static_cast<int>(BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL)) {
        DecodeStackedOmnidirectional(out, sequence, collect(), hints);
    }
    // Top row first, then upside down.
    for (int attempt = 0; isExpanded && attempt < 2; ++attempt) {
        if (attempt == 1) {
            std::reverse(rows.begin(), rows.end());
            std::reverse(candidates.begin(), candidates.end());
        }
        const StoredRows stored = collect();
        ExpandedStack stack(stored, hints);
        if (!stack.DecodeRows()) return;
        for (bool isFirstReversed : {false, true}) {
            if (stack.Read(isFirstReversed, sequence, out)) out->setMirrored(attempt == 1);
        }
    }
}

}  // namespace orvane::lvx
