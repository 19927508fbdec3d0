#include "pdf417/codeword_candidates.h"

#include <algorithm>

#include "pdf417/modulus_correction.h"
#include "pdf417/pdf417_bit_stream.h"
#include "pdf417/row_numbers.h"
#include "pdf417/symbol_confidence.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovdatapriorselector.h"

namespace matrixcore::pdf417 {
namespace {

constexpr int kMostCodewords = 928;

int CountCheckWords(int ecLevel) { return 1 << (ecLevel + 1); }
bool IsStopped(const orvane::lvx::DecodeHints* hints) { return hints && hints->skip; }

// Each scanned codeword votes for its value in its row; one without a row where it would stand by its height.
bool FillVotes(DetectionResult& detection, int rows, VoteMatrix& votes) {
    constexpr int kCodewordsBetweenPolls = 3;
    AdjustRowNumbers(detection);
    DetectionResultColumn *left = detection.columns.front().get(), *right = detection.columns.back().get();
    if (!detection.micro && left && right) FillIndicatorRowGaps(*left, *right, rows);
    const int boxHeight = detection.box->maxY - detection.box->minY;
    const int rowHeight = detection.rowHeight >= 1 ? detection.rowHeight : boxHeight / rows;
    for (size_t column = 0; column < detection.columns.size(); ++column) {
        if (!detection.columns[column]) continue;
        int ordinal = 0;
        for (const OVRef<Codeword>& codeword : detection.columns[column]->codewords) {
            if (++ordinal % kCodewordsBetweenPolls == 0 && IsStopped(detection.hints)) return false;
            if (!codeword) continue;
            const int row = codeword->rowNumber;
            if (row >= 0 && row < rows) {
                votes.Row(row)[column].AddVote(codeword->value, codeword->symbol, codeword->startX, codeword->imageRow);
            } else if (rowHeight >= 1) {
                votes.Row(std::min(ordinal / rowHeight, rows - 1))[column].AddVote(
                    codeword->symbol, -1, codeword->startX, codeword->imageRow);
            }
        }
    }
    return true;
}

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
    if (first.VotePercent(best) <= kClearMajority && best != expected) first.TransferVotes(best, expected);
    return true;
}

// A codeword with several values.
struct Candidate {
    size_t codeword;
    std::vector<int> values;  // best first
    int priority;             // votes of the second
};

struct MatrixReading {
    std::vector<int> erasures;
    std::vector<Candidate> candidates;  // the most doubtful first
    size_t mostValues = 0;
};

MatrixReading ReadMatrix(const CandidateRequest& request, VoteMatrix& votes, CodewordReadings& readings,
                         CodewordVector& codewords) {
    MatrixReading reading;
    for (int row = 0; row < request.rows; ++row) {
        for (int column = 1; column <= request.dataColumns; ++column) {
            const size_t index = static_cast<size_t>(row) * request.dataColumns + column - 1;
            const std::vector<RankedValue> ranked =
                votes.Row(row)[column].RankedValues(&readings.readPositions->Row(row)[column]);
            readings.valueVotes->Row(row)[column] = ranked;
            if (ranked.empty()) {
                if (request.emptyCounts) ++(*request.emptyCounts)[column];
                if (codewords[index].first == 0 && index > 0) {
                    reading.erasures.push_back(static_cast<int>(index));
                } else {
                    codewords[index].second = 0;
                }
                continue;
            }
            codewords[index] = {ranked.front().value, ranked.front().symbol};
            reading.mostValues = std::max(reading.mostValues, ranked.size());
            if (ranked.size() == 1) continue;
            Candidate candidate{index, {}, ranked[1].votes};
            for (const RankedValue& value : ranked) candidate.values.push_back(value.value);
            reading.candidates.push_back(std::move(candidate));
        }
    }
    std::stable_sort(reading.candidates.begin(), reading.candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.priority > b.priority; });
    return reading;
}

// Tries the best values, then others in their place: one at a time, then beside sets that are held fixed.
class CandidateSearch {
public:
    CandidateSearch(const CandidateRequest& request, const MatrixReading& reading, CodewordVector& codewords)
        : mRequest(request), mReading(reading), mCodewords(codewords) {}

    OVRef<DecoderResult> Run() {
        constexpr int kMostToCorrect = 925;
        const int count = static_cast<int>(mCodewords.size()), checkWords = CountCheckWords(mRequest.ecLevel);
        if (count < 3 || checkWords > count || static_cast<int>(mReading.erasures.size()) > checkWords - 2 ||
            count > kMostToCorrect) {
            return {};
        }
        OVRef<DecoderResult> result = Attempt();
        if (!result && !mReading.candidates.empty()) result = SearchLevel(0);
        return result;
    }

private:
    static constexpr int kMostFailures = 102;

    bool IsOver() const { return mFailures >= kMostFailures || IsStopped(mRequest.hints); }

    OVRef<DecoderResult> Attempt() {
        const int checkWords = CountCheckWords(mRequest.ecLevel);
        constexpr int kMostCheckWords = 512, kSpareErasures = 3;
        if (IsStopped(mRequest.hints) || checkWords > kMostCheckWords ||
            static_cast<int>(mReading.erasures.size()) > checkWords / 2 + kSpareErasures) {
            return {};
        }
        CodewordVector corrected = mCodewords;
        int errors = 0;
        if (!ErrorCorrection(ModulusGF::PDF417_GF, CR_NONE).decode(corrected, checkWords, mReading.erasures, &errors)) {
            return {};
        }
        const int count = static_cast<int>(corrected.size());
        if (corrected[0].first == 0) corrected[0].first = count - checkWords;
        const OVRef<DecoderResult> result =
            DecodePDF417BitStream(corrected, mRequest.ecLevel, 0, false, mRequest.composite);
        if (!result) return {};
        result->setErrorCapacity(count);
        result->setErrorsCorrected(errors);
        result->setErasures(static_cast<int>(mReading.erasures.size()));
        result->setDataCodewords(count - checkWords);
        mCodewords = std::move(corrected);
        return result;
    }

    bool MayReplace(size_t candidate, size_t rank) const {
        return mReading.candidates[candidate].values.size() > rank &&
               std::find(mFixed.begin(), mFixed.end(), candidate) == mFixed.end();
    }

    // Each level takes its values one rank farther down.
    OVRef<DecoderResult> SearchLevel(size_t level) {
        const size_t rank = level + 1;
        for (size_t i = 0; i < mReading.candidates.size() && !IsOver(); ++i) {
            if (!MayReplace(i, rank)) continue;
            std::pair<int, int>& codeword = mCodewords[mReading.candidates[i].codeword];
            const std::pair<int, int> previous = codeword;
            codeword = {mReading.candidates[i].values[rank], 0};
            if (const OVRef<DecoderResult> result = Attempt()) return result;
            codeword = previous;
            ++mFailures;
        }
        const bool isDeepest = rank + 1 >= mReading.mostValues;
        return isDeepest ? OVRef<DecoderResult>() : SearchBesideFixedSets(level);
    }

    OVRef<DecoderResult> SearchBesideFixedSets(size_t level) {
        const size_t rank = level + 1;
        orvane::OVDataPriorSelector selector;
        selector.Init(static_cast<int>(mReading.candidates.size()));
        while (!IsOver() && !selector.UpdateFixedIndex()) {
            const std::vector<int>& set = selector.fixedIndexes;
            if (!std::all_of(set.begin(), set.end(), [&](int i) { return MayReplace(i, rank); })) continue;
            const CodewordVector previous = mCodewords;
            for (int i : set) {
                const Candidate& candidate = mReading.candidates[i];
                mCodewords[candidate.codeword] = {candidate.values[rank], 0};
                mFixed.push_back(i);
            }
            if (const OVRef<DecoderResult> result = SearchLevel(level + 1)) return result;
            mFixed.resize(mFixed.size() - set.size());
            mCodewords = previous;
        }
        return {};
    }

    const CandidateRequest& mRequest;
    const MatrixReading& mReading;
    CodewordVector& mCodewords;
    std::vector<size_t> mFixed;
    int mFailures = 0;
};

// The middle row number of the first indicators, seen from the top or the bottom.
int CalcTypicalRow(const std::vector<OVRef<Codeword>>& codewords, bool isFromTop) {
    constexpr int kLeastCount = 5;
    const size_t wanted = std::max<size_t>(kLeastCount, codewords.size() / 10);
    std::vector<int> rows;
    for (size_t i = 0; i < codewords.size() && rows.size() < wanted; ++i) {
        const Codeword* codeword = codewords[isFromTop ? i : codewords.size() - 1 - i].get();
        if (codeword && codeword->IsValid()) rows.push_back(codeword->rowNumber);
    }
    rows.resize(wanted);
    std::sort(rows.begin(), rows.end());
    return rows[wanted / 2];
}

bool SeemsUpsideDown(const DetectionResult& detection) {
    const OVRef<DetectionResultColumn>& left = detection.columns.front();
    const OVRef<DetectionResultColumn>& column = left && !left->codewords.empty() ? left : detection.columns.back();
    return column && CalcTypicalRow(column->codewords, false) < CalcTypicalRow(column->codewords, true);
}

}  // namespace

OVRef<DecoderResult> DecodeCodewordCandidates(const CandidateRequest& request, CodewordReadings& readings,
                                              CodewordVector& codewords) {
    const int rows = request.rows, columns = request.dataColumns + 2;
    if (rows < 1 || request.dataColumns < 1 || request.ecLevel < 0 || request.ecLevel > 8) return {};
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
    codewords.resize(static_cast<size_t>(rows) * request.dataColumns);
    if (request.emptyCounts) request.emptyCounts->assign(columns, 0);
    const MatrixReading reading = ReadMatrix(request, *votes, readings, codewords);
    if (codewords[0].first == 0) {
        codewords[0].first = std::max(0, static_cast<int>(codewords.size()) - CountCheckWords(request.ecLevel));
    }
    const OVRef<DecoderResult> result = CandidateSearch(request, reading, codewords).Run();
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
    decodeInfo.valueVotes = readings.valueVotes;
    decodeInfo.readPositions = readings.readPositions;
    if (!result && (points[PV_START_INNER_TOP] || points[PV_STOP_INNER_TOP])) {
        decodeInfo.upsideDown = SeemsUpsideDown(detection);
    }
    return result;
}

}  // namespace matrixcore::pdf417
