/*
 * Decodes the convolutional codes of the older Data Matrix levels by following up to 64 candidate
 * paths through the stream. After init, decode reads one symbol at a time and extends the paths by
 * each possible input, adding the number of differing bits to their metric. Paths that reach the
 * same state compete, and the lowest metric at the end gives the data. Slots are updated in place,
 * so mParked holds successors whose slot has yet to be extended, and skip keeps a path from taking
 * the same symbol twice.
 */
#include "matrix/datamatrix/convolutional_decoder.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace matrixcore::datamatrix {
namespace {

constexpr size_t kMostPaths = 64;
constexpr int32_t kWorstMetric = std::numeric_limits<int32_t>::max();

// In the order of the levels from ECC_050 on, since GetConvolutionalCode uses the distance from it
// as the index. ECC_000 has no row, and init keeps it away from the lookup.
constexpr ConvolutionalCode kCodes[] = {
    {12, 3, 4, {0x84B, 0x4A6, 0x3E4, 0xFD1}},
    {24, 2, 3, {0xA32B49, 0x61A4F8, 0xD46B11}},
    {16, 1, 2, {0xA7E1, 0xDA17}},
    {14, 1, 4, {0x224B, 0x267D, 0x3B57, 0x3B5F}},
};

// Stops at the worst metric, as going past it would overflow a signed integer.
int32_t Added(int32_t metric, int differences) {
    return metric > kWorstMetric - differences ? kWorstMetric : metric + differences;
}

}  // namespace

uint32_t ConvolutionalCode::OutputOf(uint32_t shifted) const {
    uint32_t output = 0;
    // Each output bit is the parity of the shifted bits under one mask, with the first mask giving
    // the highest bit.
    for (int i = 0; i < outputBits; ++i) output = output << 1 | (std::popcount(shifted & masks[i]) & 1);
    return output;
}

const ConvolutionalCode& GetConvolutionalCode(uint32_t level) { return kCodes[level - ECC_050]; }

void ConvolutionalCodeDecoder::init(const Bytes& stream, int headerBits, uint32_t level) {
    mStream = stream;
    mCode = level == ECC_000 ? nullptr : &GetConvolutionalCode(level);
    mPosition = headerBits;
    mPaths.assign(1, {});
    mPaths.reserve(kMostPaths);
    // Here skip means that nothing is parked; in mPaths it means that the path already includes
    // the current symbol.
    mParked.assign(kMostPaths, {.skip = true});
}

bool ConvolutionalCodeDecoder::ReadSymbol(uint32_t& symbol) {
    const int64_t bits = int64_t{8} * static_cast<int64_t>(mStream->size());
    if (mPosition >= bits) return false;
    symbol = 0;
    for (int i = 0; i < mCode->outputBits; ++i, ++mPosition) {
        // A last symbol that runs over the end is filled with zeros: of three bits with two left,
        // the third reads as 0.
        const bool isSet = mPosition < bits && (mStream->data()[mPosition / 8] >> (7 - mPosition % 8) & 1);
        symbol = symbol << 1 | (isSet ? 1 : 0);
    }
    return true;
}

ConvolutionalCodeDecoder::Bytes ConvolutionalCodeDecoder::decode() {
    // Without a code the stream is returned as it is, header bits included.
    if (!mCode) return mStream;
    for (uint32_t symbol; ReadSymbol(symbol);) {
        // Taken before the loop, because ExtendPath may append paths that already include this
        // symbol.
        const size_t count = mPaths.size();
        for (size_t slot = 0; slot < count; ++slot) ExtendPath(slot, symbol);
    }
    const auto best = std::min_element(mPaths.begin(), mPaths.end(),
                                       [](const Path& a, const Path& b) { return a.metric < b.metric; });
    const size_t bits = best->decisions.size() * static_cast<size_t>(mCode->inputBits);
    auto decoded = orvane::MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>((bits + 7) / 8));
    // Bits are set with OR below, so the bytes have to start at zero; unused bits of the last byte
    // stay 0.
    std::fill_n(decoded->data(), decoded->size(), 0);
    size_t position = 0;
    for (const uint8_t decision : best->decisions) {
        for (int bit = mCode->inputBits - 1; bit >= 0; --bit, ++position) {
            decoded->data()[position / 8] |= (decision >> bit & 1) << (7 - position % 8);
        }
    }
    return decoded;
}

ConvolutionalCodeDecoder::Path ConvolutionalCodeDecoder::Extended(const Path& path, uint32_t input,
                                                                  uint32_t symbol) const {
    const uint32_t shifted = mCode->Shift(path.state, input);
    // The metric grows by the bits that differ: a symbol of 1011 against an output of 1001 costs
    // 1.
    Path extended{false, Added(path.metric, std::popcount(symbol ^ mCode->OutputOf(shifted))), path.length + 1,
                  path.decisions, mCode->NextState(shifted)};
    extended.decisions.push_back(static_cast<uint8_t>(input));
    return extended;
}

void ConvolutionalCodeDecoder::ExtendPath(size_t slot, uint32_t symbol) {
    // An earlier slot put this path here during the same round.
    if (mPaths[slot].skip) {
        mPaths[slot].skip = false;
        return;
    }
    // The slot may be taken by the first of its own successors.
    const Path path = mPaths[slot];
    const uint32_t inputs = 1u << mCode->inputBits;
    for (uint32_t input = 0; input < inputs; ++input) {
        Path candidate = Extended(path, input, symbol);
        if (input == 0) SettleParked(slot, candidate);
        PlaceCandidate(slot, input, path.length, std::move(candidate));
    }
    // The slot already holds a successor, either the first one or what was parked for it.
    if (mPaths[slot].length >= path.length + 1) return;
    Path& parked = mParked[slot];
    if (!parked.skip) {
        mPaths[slot] = parked;  // it may be the right one
        parked.skip = true;
        return;
    }
    // Nothing follows from this slot. Length 0 offers it to ReplaceWorst, and skip keeps the next
    // round from extending it.
    mPaths[slot].length = 0;
    mPaths[slot].metric = kWorstMetric;
    mPaths[slot].skip = true;
}

// What has waited for the slot takes it, or competes with the candidate of the same state.
void ConvolutionalCodeDecoder::SettleParked(size_t slot, Path& candidate) {
    Path& parked = mParked[slot];
    if (parked.skip) return;
    // With different states both live on: the parked path takes the slot and the candidate has to
    // find another place.
    if (parked.state != candidate.state) {
        mPaths[slot] = parked;
    } else if (parked.metric < candidate.metric) {
        candidate = parked;
    }
    parked.skip = true;
}

void ConvolutionalCodeDecoder::PlaceCandidate(size_t slot, uint32_t input, uint32_t length, Path candidate) {
    const auto equal = std::find_if(mPaths.begin(), mPaths.end(),
                                    [&candidate](const Path& path) { return path.state == candidate.state; });
    const auto found = static_cast<size_t>(equal - mPaths.begin());
    // For input 0 a match in its own slot is no rival, since that is the path being extended and
    // about to be replaced.
    if (equal != mPaths.end() && (input > 0 || found != slot)) {
        // A length other than the old one means that this slot isn't waiting to be extended from
        // the same step, so the better metric wins at once.
        if (equal->length != length) {
            if (candidate.metric >= equal->metric) return;
            *equal = std::move(candidate);
            // Later slots are still to be visited this round and must not take the symbol again.
            if (found > slot) equal->skip = true;
        } else if (mParked[found].skip || mParked[found].metric > candidate.metric) {
            // The path in that slot still has to produce its own successors, so the candidate
            // waits, and the cheapest one waiting is kept.
            mParked[found] = std::move(candidate);
        }
        return;
    }
    if (input == 0 && mPaths[slot].length < length + 1) {
        mPaths[slot] = std::move(candidate);
    } else if (mPaths.size() < kMostPaths) {
        mPaths.push_back(std::move(candidate));
    } else {
        ReplaceWorst(slot, length, std::move(candidate));
    }
}

// A slot that has fallen behind, or else the path that differs most.
void ConvolutionalCodeDecoder::ReplaceWorst(size_t slot, uint32_t length, Path candidate) {
    size_t victim = kMostPaths;
    int32_t worst = 0;
    for (size_t i = 0; i < mPaths.size(); ++i) {
        // A slot that has fallen behind is taken at once, whatever its metric.
        if (mPaths[i].length < length) {
            victim = i;
            worst = kWorstMetric;
            break;
        }
        if (mPaths[i].metric > worst) {
            victim = i;
            worst = mPaths[i].metric;
        }
    }
    // With no victim, or one that is no worse than the candidate, the candidate is dropped.
    if (victim == kMostPaths || candidate.metric >= worst) return;
    Path& parked = mParked[victim];
    // A cheaper path already waiting for the victim's slot goes before the candidate.
    mPaths[victim] = !parked.skip && parked.metric < candidate.metric ? parked : std::move(candidate);
    mPaths[victim].skip = victim > slot;
    parked.skip = true;
}

}  // namespace matrixcore::datamatrix
