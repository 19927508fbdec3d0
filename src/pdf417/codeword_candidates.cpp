/*
 * Turns the votes for each codeword of a PDF417 symbol into a decoded result. Votes come from the
 * caller or are gathered from a detection; the ranked values then fill the codewords, empty places
 * become erasures, places with several values become candidates, and the candidate search corrects
 * and decodes the whole. The first and last columns of the vote matrix lie outside the data, which
 * is why it is two wider than the data columns and reading starts at column 1. After a failure the
 * detection may also be checked for being upside down.
 */
#include "pdf417/codeword_candidates.h"

#include <algorithm>

#include "pdf417/candidate_search.h"
#include "pdf417/pdf417_bit_stream.h"
#include "pdf417/pdf417_types.h"
#include "pdf417/symbol_confidence.h"
#include "pipeline/decode_hints.h"

namespace matrixcore::pdf417 {
namespace {

// Level 0 has 2 check words, level 8 has 512.
int CountCheckWords(int ecLevel) { return 1 << (ecLevel + 1); }

// The first codeword tells how many there are, which the symbol's size tells as well.
bool SettleLengthDescriptor(BarcodeValue& first, int expected) {
    constexpr int kClearMajority = 60;
    const std::vector<RankedValue> ranked = first.RankedValues();
    if (ranked.empty()) {
        if (expected < 1 || expected > kMostCodewords) return false;
        first.AddVote(expected, 0, -1, -1);
        return true;
    }
    const int best = ranked.front().value;
    // Three of 5 votes, 60 percent, still yield to the expected count; 2 of 3 don't.
    if (first.VotePercent(best) <= kClearMajority && best != expected) first.TransferVotes(best, expected);
    return true;
}

CodewordDoubts ReadMatrix(const CandidateRequest& request, VoteMatrix& votes, CodewordReadings& readings,
                          CodewordVector& codewords) {
    CodewordDoubts doubts;
    for (int row = 0; row < request.rows; ++row) {
        for (int column = 1; column <= request.dataColumns; ++column) {
            // With 3 data columns, row 2 and column 1 give index 6.
            const size_t index = static_cast<size_t>(row) * request.dataColumns + column - 1;
            const std::vector<RankedValue> ranked =
                votes.Row(row)[column].RankedValues(&readings.readPositions->Row(row)[column]);
            readings.valueVotes->Row(row)[column] = ranked;
            if (ranked.empty()) {
                if (request.emptyCounts) ++(*request.emptyCounts)[column];
                // A value the codeword held beforehand is kept and only loses its symbol. The
                // first codeword is no erasure either, since its count follows from the symbol's
                // size.
                if (codewords[index].first == 0 && index > 0) {
                    doubts.erasures.push_back(static_cast<int>(index));
                } else {
                    codewords[index].second = 0;
                }
                continue;
            }
            doubts.Add(index, ranked, codewords);
        }
    }
    doubts.SortCandidates();
    return doubts;
}

CorrectionRequest MakeCorrectionRequest(const CandidateRequest& request) {
    const int checkWords = CountCheckWords(request.ecLevel);
    // Keeps a reference to the request, so it must not outlive it.
    const auto decode = [&request, checkWords](CodewordVector& corrected) {
        // The length can still be 0 after the correction; 50 codewords with 8 check words then
        // hold 42.
        if (corrected[0].first == 0) corrected[0].first = static_cast<int>(corrected.size()) - checkWords;
        return DecodePDF417BitStream(corrected, request.ecLevel, 0, false, request.composite);
    };
    return {checkWords, CR_NONE, decode, request.hints};
}

// The middle row number of the first indicators, seen from the top or the bottom.
int CalcTypicalRow(const std::vector<OVRef<Codeword>>& codewords, bool isFromTop) {
    constexpr int kLeastCount = 5;
    // A tenth of the column, but 5 at least: 100 codewords give 10.
    const size_t wanted = std::max<size_t>(kLeastCount, codewords.size() / 10);
    std::vector<int> rows;
    for (size_t i = 0; i < codewords.size() && rows.size() < wanted; ++i) {
        const Codeword* codeword = codewords[isFromTop ? i : codewords.size() - 1 - i].get();
        if (codeword && codeword->IsValid()) rows.push_back(codeword->rowNumber);
    }
    // Missing rows are filled up with 0, which keeps the middle index valid and pulls the median
    // down: 7 and 8 alone become 0, 0, 0, 7, 8 with 0 in the middle.
    rows.resize(wanted);
    std::sort(rows.begin(), rows.end());
    return rows[wanted / 2];
}

bool SeemsUpsideDown(const DetectionResult& detection) {
    const OVRef<DetectionResultColumn>& left = detection.columns.front();
    const OVRef<DetectionResultColumn>& column = left && !left->codewords.empty() ? left : detection.columns.back();
    // Row numbers that are smaller at the bottom than at the top mean a turned symbol.
    return column && CalcTypicalRow(column->codewords, false) < CalcTypicalRow(column->codewords, true);
}

}  // namespace

OVRef<DecoderResult> DecodeCodewordCandidates(const CandidateRequest& request, CodewordReadings& readings,
                                              CodewordVector& codewords) {
    const int rows = request.rows, columns = request.dataColumns + 2;
    if (rows < 1 || request.dataColumns < 1 || request.ecLevel < 0 || request.ecLevel > 8) return {};
    // Keeps votes gathered here alive until the end; `votes` only points to them.
    OVRef<VoteMatrix> ownVotes;
    VoteMatrix* votes = request.votes;
    if (request.detection) {
        ownVotes = orvane::MakeOVRefOfObject<VoteMatrix>(rows, columns);
        votes = ownVotes.get();
        const int expected = request.dataColumns * rows - CountCheckWords(request.ecLevel);
        if (!FillVotes(*request.detection, rows, *votes) || !SettleLengthDescriptor(votes->Row(0)[1], expected)) {
            return {};
        }
    }
    if (!votes || votes->rows < rows || votes->columns < columns) return {};

    readings.valueVotes = orvane::MakeOVRefOfObject<ValueVotes>(rows, columns);
    readings.readPositions = orvane::MakeOVRefOfObject<ReadPositions>(rows, columns);
    // Values that are there already survive, and ReadMatrix falls back on them where no vote
    // ranks.
    codewords.resize(static_cast<size_t>(rows) * request.dataColumns);
    if (request.emptyCounts) request.emptyCounts->assign(columns, 0);
    const CodewordDoubts doubts = ReadMatrix(request, *votes, readings, codewords);
    // Done before the search, as the correction covers the length too.
    if (codewords[0].first == 0) {
        codewords[0].first = std::max(0, static_cast<int>(codewords.size()) - CountCheckWords(request.ecLevel));
    }
    const OVRef<DecoderResult> result = SearchCandidates(MakeCorrectionRequest(request), doubts, codewords);
    // The search has put the corrected codewords in place by now.
    if (result) result->score = result->rawScore = CalcSymbolConfidence(request, *votes, codewords, *result);
    return result;
}

OVRef<DecoderResult> DecodePDF417CodewordMatrix(const OVRef<OVMatrix>& image, const PointSet& points,
                                                DetectionResult& detection, CodewordVector& codewords,
                                                PDF417DecodeInfo& decodeInfo, orvane::lvx::DecodeHints* hints) {
    CandidateRequest request;
    request.image = image;
    request.rows = detection.metadata->rowCount;
    request.dataColumns = detection.columnCount;
    request.ecLevel = detection.metadata->ecLevel;
    request.hints = hints;
    request.detection = &detection;
    request.composite = detection.composite;
    CodewordReadings readings;
    const OVRef<DecoderResult> result = DecodeCodewordCandidates(request, readings, codewords);
    // Handed over after a failure too; null when the request was refused before reading.
    decodeInfo.valueVotes = readings.valueVotes;
    decodeInfo.readPositions = readings.readPositions;
    if (!result && (points[PV_START_INNER_TOP] || points[PV_STOP_INNER_TOP])) {
        decodeInfo.upsideDown = SeemsUpsideDown(detection);
    }
    return result;
}

}  // namespace matrixcore::pdf417
