/*
 * Makes short text keys from bytes, and keeps such a key in each setting once it has been
 * calculated.
 */
#include "platform/base/hash.h"

#include <cstdio>
#include <functional>
#include <string_view>

namespace orvane {

std::string GenerateHashId(const char* bytes, std::size_t length) {
    char text[64];
    // On a 64-bit platform 16 hex digits, a dash and at most 20 digits of length make 37
    // characters, which fit. std::hash promises equal results only within one run, so don't store
    // the key.
    std::snprintf(text, sizeof text, "%016zx-%zu", std::hash<std::string_view>()({bytes, length}), length);
    return text;
}

std::string OVHashAlgorithm::GenerateHash(const std::string& text) { return GenerateHashId(text.data(), text.size()); }

const std::string& ICalcHash::GetModeHash() const { return mModeHash; }

void ICalcHash::SetModeHash(const std::string& hash) { mModeHash = hash; }

const std::string& ICalcHash::SetString(const std::string& text) { return mText = text; }

const std::string& CalcModeHash(ICalcHash& setting) {
    // Calculated on first use. A setting changed afterwards keeps its old hash until SetModeHash
    // empties it.
    if (setting.GetModeHash().empty()) setting.SetModeHash(OVHashAlgorithm::GenerateHash(setting.GetHashText()));
    return setting.GetModeHash();
}

}  // namespace orvane
