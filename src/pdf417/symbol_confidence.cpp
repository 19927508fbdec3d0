/*
 * Rates a decoded symbol by comparing each codeword with what was seen in the image.
 * CodewordRating finds the bar pattern a codeword should have, scores measured element widths
 * against it and combines that with the codeword's share of the votes. CalcSymbolConfidence merges
 * the ratings into one number, and WeighCorrection then raises or lowers it by the error
 * correction level and by how much of its capacity was used. Codewords are expected row by row,
 * data columns only, in step with the vote matrix.
 */
#include "pdf417/symbol_confidence.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "oned/characters/fragment_decoder.h"
#include "pdf417/symbol_decoding.h"
#include "platform/imaging/ink.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::kInk;

constexpr int kModules = 17, kElements = 8;
using Elements = std::array<int, kElements>;

// Widths are scaled by 100 so that whole numbers keep two decimals of the module width: 35 pixels
// give 3500 / 17 = 205, not 2. The array is a copy, so the caller's widths stay as they were.
int ScoreElements(Elements widths, const Elements& expected) {
    constexpr int kScale = 100;
    const int total = std::accumulate(widths.begin(), widths.end(), 0);
    for (int& width : widths) width *= kScale;
    return orvane::lvx::ScoreWidthPattern(total * kScale / kModules, widths.data(), kElements, expected.data(), 0);
}

// One reading counts for less than several that agree.
int ShareAmong(int sum, size_t count) {
    // A single reading is divided by 3 as if two others had failed: 90 becomes 30, while two
    // readings of 90 give 180 / 2 = 90.
    const int divisor = static_cast<int>(std::min<size_t>(count, 3));
    return sum / (divisor <= 1 ? 3 : divisor);
}

// Runs from a bar on; false when the row ends before.
bool MeasureElements(const OVMatrix& image, int x, int y, Elements& widths) {
    if (x < 0 || x >= image.GetCols() || y < 1 || y >= image.GetRows()) return false;
    const unsigned char* pixels = image.ptr(y);
    widths.fill(0);
    int element = 0;
    for (; x < image.GetCols(); ++x) {
        // A colour change moves on to the next element, even ones being bars. The start of a ninth
        // run shows that the eighth is complete; the row may also end within the eighth.
        if ((pixels[x] == kInk) != (element % 2 == 0) && ++element == kElements) return true;
        ++widths[element];
    }
    return element == kElements - 1;
}

class CodewordRating {
public:
    CodewordRating(const CandidateRequest& request, const VoteMatrix& votes) : mRequest(request), mVotes(votes) {}

    int Rate(size_t index, const std::pair<int, int>& codeword) const {
        const int row = static_cast<int>(index) / mRequest.dataColumns;
        // Column 0 of the votes is passed over, so the first data codeword of a row is found in
        // column 1.
        const BarcodeValue& table = mVotes.Row(row)[static_cast<int>(index) % mRequest.dataColumns + 1];
        const auto [value, symbol] = codeword;
        int seenValue = value;
        // A value without positions was never seen at this place, so the widths must be taken
        // where another value was read. If there is none, the codeword rates 0.
        if (symbol <= 0 && !table.positions.count(value) && !FindSeenValue(table, seenValue)) return 0;
        const int pattern = FindPattern(table, value, symbol, seenValue, row);
        constexpr int kFirstSymbol = 0x10000;
        // A symbol begins with a bar, so bit 16 must be set; this also drops the 0 that stands for
        // no symbol.
        if (pattern < kFirstSymbol) return 0;
        const Elements expected = ElementsOfSymbol(pattern);
        const bool isMeasured = mRequest.measuredWidths && index < mRequest.measuredWidths->size();
        const int widthScore = isMeasured ? ScoreMeasured((*mRequest.measuredWidths)[index], table, expected)
                                          : ScoreInImage(table, seenValue, expected);
        // The geometric mean lets neither part make up for a failure of the other: 81 and 49 give
        // 63, but 81 and 0 give 0.
        return static_cast<int>(std::sqrt(static_cast<double>(widthScore) * CalcVoteShare(table, value, isMeasured)));
    }

private:
    // What the reading saw in place of a value that correction put there.
    static bool FindSeenValue(const BarcodeValue& table, int& value) {
        // The entry -1 ranks below any count, so it is chosen only when it stands alone, and then
        // there is no seen value.
        const auto best = std::max_element(table.votes.begin(), table.votes.end(), [](const auto& a, const auto& b) {
            return (a.first == -1 ? -1 : a.second.count) < (b.first == -1 ? -1 : b.second.count);
        });
        if (best == table.votes.end() || best->first == -1 || table.RankedValues().empty()) return false;
        value = best->first;
        return true;
    }

    static int FindPattern(const BarcodeValue& table, int value, int symbol, int seenValue, int row) {
        if (symbol > 0) return symbol;
        const auto votes = table.votes.find(value);
        if (seenValue == value && votes != table.votes.end() && votes->second.symbol > 0) return votes->second.symbol;
        // Rows take the clusters 0, 3 and 6 in turn: row 4 gives 4 % 3 * 3 = 3.
        return SymbolOfCodeword(value, row % 3 * 3);
    }

    static int ScoreMeasured(const Elements& widths, const BarcodeValue& table, const Elements& expected) {
        return widths[0] < 0 ? 0 : ShareAmong(ScoreElements(widths, expected), table.votes.size());
    }

    int ScoreInImage(const BarcodeValue& table, int value, const Elements& expected) const {
        constexpr size_t kSamples = 3;
        const auto found = table.positions.find(value);
        if (!mRequest.image || found == table.positions.end()) return 0;
        const BarcodeValue::Positions& positions = found->second;
        const size_t count = positions.size(), samples = std::min(count, kSamples);
        // First, middle and last position, to spread the samples: of seven, 0, 3 and 6. With fewer
        // than three, only the leading entries are used.
        const size_t chosen[kSamples] = {0, count < kSamples ? 1 : count / 2, count - 1};
        // Codewords that were read from the right lie one pixel farther left.
        const int shift = mRequest.detection && !mRequest.detection->leftToRight ? 1 : 0;
        int sum = 0;
        for (size_t i = 0; i < samples; ++i) {
            const auto& [x, y] = positions[chosen[i]];
            Elements widths;
            if (x >= 0 && MeasureElements(*mRequest.image, x + shift, y, widths)) {
                sum += ScoreElements(widths, expected);
            } else if (count >= kSamples) {
                // With three or more positions, one that can't be measured voids the score. With
                // fewer it merely adds nothing, but still counts in the divisor.
                return 0;
            }
        }
        return ShareAmong(sum, count);
    }

    int CalcVoteShare(const BarcodeValue& table, int value, bool isMeasured) const {
        // Votes expected for one codeword: a hint of 300 over 10 rows gives 30, so 24 votes make
        // 80 percent. The number of rows must not be zero.
        const int expected = mRequest.candidateHint / mRequest.rows;
        if (isMeasured || expected < 1) return table.VotePercent(value);
        const auto votes = table.votes.find(value);
        return votes == table.votes.end() ? 0 : votes->second.count * 100 / expected;
    }

    const CandidateRequest& mRequest;
    const VoteMatrix& mVotes;
};

// A symbol that needed nearly all of its check words may be a chance.
float WeighCorrection(int confidence, const CandidateRequest& request, const DecoderResult& result) {
    constexpr int kDoubtful = 30;
    const int checkWords = 1 << (request.ecLevel + 1);
    // The corrected errors include the erasures. An erasure uses up one check word and an error
    // two, as its place is unknown as well.
    const int erasures = result.getErasures(), errors = result.getErrorsCorrected() - erasures;
    const int reserve = errors < 3 ? 3 : 2;
    int level = request.ecLevel;
    // At level 2 there are 8 check words: 3 errors and 1 erasure use 7, more than 8 - 2 = 6, so
    // the level earns no bonus.
    if (erasures + 2 * errors > checkWords - reserve) {
        level = 0;
        if (confidence > kDoubtful) {
            confidence = static_cast<int>(static_cast<float>(confidence) * 0.6f);
            if (confidence > kDoubtful) level = -1;
        }
    }
    const auto base = static_cast<float>(confidence);
    // Works out as base + level * (100 - base) / 8: 60 at level 2 becomes 70. A doubtful 80 is
    // first cut to 48 and with level -1 ends at 41. The base must not be zero.
    return std::trunc((static_cast<float>(level) * (100.0f / base - 1.0f) * 0.125f + 1.0f) * base);
}

}  // namespace

float CalcSymbolConfidence(const CandidateRequest& request, const VoteMatrix& votes, const CodewordVector& codewords,
                           const DecoderResult& result) {
    constexpr int kLeast = 10;
    const CodewordRating rating(request, votes);
    int smallest = 100, sum = 0;
    for (size_t i = 0; i < codewords.size(); ++i) {
        const int rate = rating.Rate(i, codewords[i]);
        smallest = std::min(smallest, rate);
        sum += rate;
    }
    // There must be at least one codeword, or this divides by zero.
    const int mean = sum / static_cast<int>(codewords.size());
    // The weakest codeword weighs most: a smallest rating of 40 and a mean of 80 give about 54.
    const int confidence = static_cast<int>(0.65f * static_cast<float>(smallest) + 0.35f * static_cast<float>(mean));
    // The lower bound also keeps the division by the confidence in WeighCorrection defined.
    return WeighCorrection(std::max(confidence, kLeast), request, result);
}

}  // namespace matrixcore::pdf417
