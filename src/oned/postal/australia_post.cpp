/*
 * Turns the bar states of an Australia Post code into text, once Reed-Solomon decoding has
 * repaired them. DecodeStates first has CorrectBars write the repaired states back, then reads
 * control digits, identifier, customer field and parity symbols from the same records by position.
 * Each part adds its characters to the text and one confidence per character or parity symbol; the
 * commas get none. The repair has to come first, since the other steps take the states as they
 * find them.
 */
#include <cstdio>
#include <string_view>

#include "main/lvx_img_readbarcode/reed_solomon.h"
#include "oned/postal/four_state_standards.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kParitySymbols = 4, kBarsOfSymbol = 3, kFrameBars = 4;
constexpr size_t kFirstSymbolBar = 2, kFirstIdentifierBar = 6, kFirstCustomerBar = 22;
// The customer field is what remains in the longer codes: 52 bars leave 16 and 67 leave 31, while
// the one bar left of 37 yields no text.
constexpr size_t kShortCode = 37, kBarsAroundCustomerField = 36;

// By the states of three bars.
constexpr std::string_view kCharacters = "ABC DEF#GHIabcdeJKLfMNOgPQRhijklSTUmVWXnYZ0opqrs123t456u789vwxyz";
static_assert(kCharacters.size() == 64);

// Needs states from 0 to 3, which keeps the value below 64 and so inside kCharacters. States 1, 2,
// 3 give 16 + 8 + 3 = 27, the letter h.
int SymbolOfBars(const BarStateRecord* bars) { return 16 * bars[0].state + 4 * bars[1].state + bars[2].state; }

// By the states of two bars; a tracker in front is 9 whatever follows. -1 = none.
int DigitOfBars(const BarStateRecord* bars) {
    if (bars[0].state == FS_TRACKER) return 9;
    return bars[1].state == FS_TRACKER ? -1 : 3 * bars[0].state + bars[1].state;
}

// The bars between the two frame pairs form the symbols, parity included: 37 bars make (37 - 4) /
// 3 = 11. With fewer than four bars the subtraction would wrap around, so DecodeStates checks the
// size before the call.
bool CorrectBars(BarStates& records) {
    const auto count = static_cast<std::ptrdiff_t>((records.size() - kFrameBars) / kBarsOfSymbol);
    auto symbols = MakeOVRefOfObject<OVArray<int>>(count);
    for (std::ptrdiff_t i = 0; i < count; ++i) {
        symbols->data()[i] = SymbolOfBars(&records[kFirstSymbolBar + static_cast<size_t>(i) * kBarsOfSymbol]);
    }
    int corrected = 0;
    const matrixcore::ReedSolomonDecoder decoder{&matrixcore::GenericGF::MAXICODE_FIELD_64};
    // Four parity symbols can repair up to two wrong ones. On failure the records keep the states
    // they came with, as the write-back follows later.
    if (!decoder.decode(symbols, kParitySymbols, &corrected)) return false;
    for (std::ptrdiff_t i = 0; i < count; ++i) {
        BarStateRecord* bars = &records[kFirstSymbolBar + static_cast<size_t>(i) * kBarsOfSymbol];
        const int symbol = symbols->data()[i];
        bars[0].state = symbol >> 4;
        bars[1].state = symbol >> 2 & 3;
        bars[2].state = symbol & 3;
    }
    return true;
}

}  // namespace

LVXAustralianPostDecoder::LVXAustralianPostDecoder() : LVXMultiFourStateBarcodeDecoder(BF_AUSTRALIANPOST) {}

bool LVXAustralianPostDecoder::DecodeStates(std::string& text, BarStates& records, const std::string& encodingTable,
                                            bool&) {
    constexpr size_t kControlDigits = 2, kIdentifierDigits = 8, kBarsFromParityToEnd = 14;
    confidences.clear();
    text.clear();
    if (records.size() < kShortCode || !CorrectBars(records)) return false;
    if (!AppendDigits(text, records, kFirstSymbolBar, kControlDigits)) return false;
    text += ',';
    if (!AppendDigits(text, records, kFirstIdentifierBar, kIdentifierDigits)) return false;
    if (records.size() > kShortCode) AppendCustomerField(text, records, encodingTable);
    // Counted from the end, so that the twelve parity bars stop just before the last frame pair:
    // in 37 bars they are 23 to 34.
    AppendAustralianPostParity(text, records, records.size() - kBarsFromParityToEnd);
    return true;
}

bool LVXAustralianPostDecoder::AppendDigits(std::string& text, const BarStates& records, size_t first, size_t count) {
    for (size_t i = first; i < first + 2 * count; i += 2) {
        // Lines of thin letters pass for trackers in a row; the code knows these as padding of its customer field only.
        const bool isPadding = records[i].state == FS_TRACKER && records[i + 1].state != FS_FULL;
        const int digit = DigitOfBars(&records[i]);
        if (digit < 0 || isPadding) return false;
        text += static_cast<char>('0' + digit);
        confidences.push_back((records[i].confidence + records[i + 1].confidence) >> 1);
    }
    return true;
}

void LVXAustralianPostDecoder::AppendCustomerField(std::string& text, const BarStates& records,
                                                   const std::string& encodingTable) {
    constexpr char kNoDigit = 10;
    const char table = encodingTable.empty() ? '\0' : encodingTable[0];
    const size_t bars = records.size() - kBarsAroundCustomerField;
    // 16 bars give five characters and 31 give ten; the bar left over is not read. A table other
    // than C or N adds no customer text.
    for (size_t i = 0; table == 'C' && i < bars / 3; ++i) {
        const BarStateRecord* triple = &records[kFirstCustomerBar + 3 * i];
        text += kCharacters[SymbolOfBars(triple)];
        confidences.push_back((triple[0].confidence + triple[1].confidence + triple[2].confidence) / 3);
    }
    for (size_t i = 0; table == 'N' && i < bars / 2; ++i) {
        const BarStateRecord* pair = &records[kFirstCustomerBar + 2 * i];
        const int digit = DigitOfBars(pair);
        // Unlike in AppendDigits, a pair without a digit does not fail the read. Its place is
        // held, so that the digits behind it keep their positions.
        text += digit < 0 ? kNoDigit : static_cast<char>('0' + digit);
        confidences.push_back((pair[0].confidence + pair[1].confidence) >> 1);
    }
}

void LVXAustralianPostDecoder::AppendAustralianPostParity(std::string& text, const BarStates& records,
                                                          size_t firstBar) {
    for (int i = 0; i < kParitySymbols; ++i) {
        const BarStateRecord* bars = &records[firstBar + static_cast<size_t>(i) * kBarsOfSymbol];
        char symbol[8];
        // Symbols 5, 17, 60 and 3 come out as ",05 17 60 03". Two digits are enough, as a symbol
        // is at most 63.
        std::snprintf(symbol, sizeof symbol, "%c%02d", i == 0 ? ',' : ' ', SymbolOfBars(bars));
        text += symbol;
        confidences.push_back((bars[0].confidence + bars[1].confidence + bars[2].confidence) / 3);
    }
}

}  // namespace orvane::lvx
