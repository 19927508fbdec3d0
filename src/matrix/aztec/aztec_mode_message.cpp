/*
 * Packs the sampled bits into four-bit words, highest bit first, lets the Reed-Solomon decoder
 * correct the words in place, and writes the data words back as bits from index 0.
 */
#include "matrix/aztec/aztec_mode_message.h"

#include "main/lvx_img_readbarcode/reed_solomon.h"

namespace orvane::lvx {

bool CorrectAztecModeMessage(OVRef<matrixcore::BitArray>& bits, bool compact, int* wordsCorrected) {
    constexpr int kWordSize = 4;
    const int wordCount = compact ? 7 : 10, dataWordCount = compact ? 2 : 4;
    auto words = MakeOVRefOfObject<OVArray<int>>(wordCount);
    for (int i = 0; i < wordCount * kWordSize; ++i) {
        int& word = (*words)[i / kWordSize];
        word = word << 1 | int(bits->get(i));
    }
    int errors = 0;
    const matrixcore::ReedSolomonDecoder decoder{&matrixcore::GenericGF::AZTEC_PARAM};
    const bool corrected = decoder.decode(words, wordCount - dataWordCount, &errors);
    if (wordsCorrected) *wordsCorrected = errors;
    // The caller still needs the sampled bits: it inverts every other one and tries them again as
    // a rune.
    if (!corrected && compact) return false;

    bits->clear();
    for (int i = 0; corrected && i < dataWordCount * kWordSize; ++i) {
        if ((*words)[i / kWordSize] >> (kWordSize - 1 - i % kWordSize) & 1) bits->set(i);
    }
    return corrected;
}

}  // namespace orvane::lvx
