#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "oned/postal/four_state_reading.h"

namespace orvane::lvx {

// Turns the bars of one four-state standard into text.
class LVXMultiFourStateBarcodeDecoder : public OVObjectBase {
public:
    explicit LVXMultiFourStateBarcodeDecoder(uint64_t format) : format(format) {}
    // `encodingTable` is that of Australia Post. A decoder that finds the code upside down turns the records and says
    // so.
    virtual bool DecodeStates(std::string& text, BarStates& records, const std::string& encodingTable,
                              bool& isUpsideDown) = 0;

    const uint64_t format;
    std::vector<int> confidences;  // of the characters
};

class LVXUSPSIntelligentMailDecoder : public LVXMultiFourStateBarcodeDecoder {
public:
    LVXUSPSIntelligentMailDecoder();
    bool DecodeStates(std::string& text, BarStates& records, const std::string& encodingTable,
                      bool& isUpsideDown) override;

private:
    bool DecodeIntelligentMailOnce(std::string& text, BarStates& records, bool isUpsideDown);
};

class LVXAustralianPostDecoder : public LVXMultiFourStateBarcodeDecoder {
public:
    LVXAustralianPostDecoder();
    bool DecodeStates(std::string& text, BarStates& records, const std::string& encodingTable,
                      bool& isUpsideDown) override;

private:
    bool AppendDigits(std::string& text, const BarStates& records, size_t first, size_t count);
    void AppendCustomerField(std::string& text, const BarStates& records, const std::string& encodingTable);
    void AppendAustralianPostParity(std::string& text, const BarStates& records, size_t firstBar);
};

// The Royal Mail 4-state customer code, or KIX, which has neither start and stop bars nor a check character.
class LVXUKRoyalMailDecoder : public LVXMultiFourStateBarcodeDecoder {
public:
    using LVXMultiFourStateBarcodeDecoder::LVXMultiFourStateBarcodeDecoder;
    bool DecodeStates(std::string& text, BarStates& records, const std::string& encodingTable,
                      bool& isUpsideDown) override;

private:
    bool RoyalMailBarsToText(std::string& text, const BarStates& records);
};

// Upside down: ascenders and descenders trade places, and the order turns round.
void TurnStates(BarStates& records);
void SwapStates(BarStates& records);  // the first half of that

}  // namespace orvane::lvx
