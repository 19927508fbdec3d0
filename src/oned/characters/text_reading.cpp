/*
 * Reads a text into a record of its own, so that several choices can be tried on one decoder
 * before one is accepted. Decoding may change the decoder's format; ReadText records the new one
 * and switches back, and AcceptText applies the recorded one.
 */
#include "oned/characters/text_reading.h"

#include <algorithm>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

bool ReadText(LVXOnedDecoderBase& decoder, const std::vector<int>& choices, int givenScore, TextReading& reading) {
    const LVXIFragmentDecoder& fragment = *decoder.mFragmentDecoder;
    const uint64_t format = decoder.mBarcodeFormat;
    if (fragment.GetFactorOfChecks() > 0) decoder.mConfidenceFactor = fragment.GetFactorOfChecks();
    reading = {};
    reading.score = givenScore;
    const bool isRead = fragment.DecodeCharacters(&decoder, reading.text, reading.rawText, choices,
                                                  reading.moduleCounts, reading.flag, reading.score, reading.meanScore);
    // Format, check characters and factor are taken before ReadAs below switches the decoder back,
    // and also when decoding fails.
    reading.format = decoder.mBarcodeFormat;
    std::copy_n(decoder.mResultMarks, 2, reading.checkCharacters.begin());
    reading.confidenceFactor = decoder.mConfidenceFactor;
    if (reading.format != format) decoder.ReadAs(format);
    return isRead;
}

void AcceptText(LVXOnedDecoderBase& decoder, const TextReading& reading) {
    if (reading.format != decoder.mBarcodeFormat) decoder.ReadAs(reading.format);
    // ReadText leaves the factor of the latest attempt in the decoder, which may belong to another
    // text.
    decoder.mConfidenceFactor = reading.confidenceFactor;
}

}  // namespace orvane::lvx
