#include "oned/databar/databar_element_string.h"

#include <algorithm>

#include "oned/databar/databar_values.h"
#include "oned/databar/gs1_field.h"

namespace orvane::lvx {
namespace {

constexpr int kNone = -1;

enum class Fields { NOTHING, GTIN, KILOGRAMS, POUNDS, PRICE, PRICE_WITH_CURRENCY, WEIGHT_AND_DATE };

// How a symbol packs its data. Positions are bits of the whole symbol, the linkage bit included.
struct Method {
    Fields fields;
    int first, length;  // compressed fields
    int general;        // where the other data begins
};

// Null when the bits end before the method is known.
const Method* FindMethod(const std::string& bits) {
    struct Entry {
        const char* header;
        Method method;
    };
    static constexpr Entry kEntries[] = {
        {"1", {Fields::GTIN, 4, 44, 48}},
        {"00", {Fields::NOTHING, 5, 0, 5}},
        {"0100", {Fields::KILOGRAMS, 5, 55, kNone}},
        {"0101", {Fields::POUNDS, 5, 55, kNone}},
        {"01100", {Fields::PRICE, 8, 42, 50}},
        {"01101", {Fields::PRICE_WITH_CURRENCY, 8, 52, 60}},
        {"0111", {Fields::WEIGHT_AND_DATE, 8, 76, kNone}},
    };
    const std::string header = bits.substr(std::min<size_t>(bits.size(), 1));
    const auto entry = std::find_if(std::begin(kEntries), std::end(kEntries),
                                    [&header](const Entry& candidate) { return header.starts_with(candidate.header); });
    return entry == std::end(kEntries) ? nullptr : &entry->method;
}

int ValueOf(const std::string& bits, int first, int count) {
    int value = 0;
    for (int i = first; i < first + count; ++i) value = 2 * value + (bits[i] == '1');
    return value;
}

std::string Padded(int value, size_t digits) {
    const std::string text = std::to_string(value);
    return std::string(digits - std::min(digits, text.size()), '0') + text;
}

// Fields in which some values stand for nothing.
class CompressedFields {
public:
    CompressedFields(const std::string& bits, const Method& method) : mBits(bits), mPosition(method.first) {}

    // The first of the 14 digits is a 9 unless the symbol has one of its own.
    bool AppendGtin(std::string& text, bool hasFirstDigit) {
        constexpr int kGroups = 4, kLargestDigit = 9, kLargestGroup = 999;
        const int firstDigit = hasFirstDigit ? Next(4) : kLargestDigit;
        if (firstDigit > kLargestDigit) return false;
        std::string digits = std::to_string(firstDigit);
        for (int i = 0; i < kGroups; ++i) {
            const int group = Next(10);
            if (group > kLargestGroup) return false;
            digits += Padded(group, 3);
        }
        text += "01" + digits + GtinCheckDigit(digits);
        return true;
    }

    void AppendKilograms(std::string& text) { text += "3103" + Padded(Next(15), 6); }

    // Two digits behind the point up to 99.99, three for heavier ones.
    void AppendPounds(std::string& text) {
        constexpr int kThreeDigits = 10000;
        const int weight = Next(15);
        text += weight < kThreeDigits ? "3202" + Padded(weight, 6) : "3203" + Padded(weight - kThreeDigits, 6);
    }

    void AppendPrice(std::string& text) { text += "392" + std::to_string(Next(2)); }

    bool AppendPriceWithCurrency(std::string& text) {
        constexpr int kLargestCurrency = 999;
        text += "393" + std::to_string(Next(2));
        const int currency = Next(10);
        text += Padded(currency, 3);
        return currency <= kLargestCurrency;
    }

    // `kind` chooses kilograms or pounds, and what the date means.
    bool AppendWeightAndDate(std::string& text, int kind) {
        static constexpr const char* kDates[] = {"11", "13", "15", "17"};
        constexpr int kLargestWeight = 999999, kDaysOfYear = 384, kDaysOfMonth = 32, kNoDate = 100;
        const int weight = Next(20), date = Next(16), year = date / kDaysOfYear;
        if (weight > kLargestWeight || year > kNoDate) return false;
        std::string digits = Padded(weight, 6);
        digits.insert(1, 1, '0');  // the first digit belongs to the identifier
        text += (kind % 2 == 0 ? "310" : "320") + digits;
        if (year == kNoDate) return true;
        text += kDates[kind / 2] + Padded(year, 2) + Padded(date % kDaysOfYear / kDaysOfMonth + 1, 2) +
                Padded(date % kDaysOfMonth, 2);
        return true;
    }

private:
    int Next(int count) {
        const int value = ValueOf(mBits, mPosition, count);
        mPosition += count;
        return value;
    }

    const std::string& mBits;
    int mPosition;
};

bool AppendFields(std::string& text, const std::string& bits, const Method& method) {
    constexpr int kKindPosition = 5, kKindBits = 3;
    if (method.fields == Fields::NOTHING) return true;
    CompressedFields fields(bits, method);
    if (!fields.AppendGtin(text, method.fields == Fields::GTIN)) return false;
    switch (method.fields) {
        case Fields::KILOGRAMS:
            fields.AppendKilograms(text);
            return true;
        case Fields::POUNDS:
            fields.AppendPounds(text);
            return true;
        case Fields::PRICE:
            fields.AppendPrice(text);
            return true;
        case Fields::PRICE_WITH_CURRENCY:
            return fields.AppendPriceWithCurrency(text);
        case Fields::WEIGHT_AND_DATE:
            return fields.AppendWeightAndDate(text, ValueOf(bits, kKindPosition, kKindBits));
        default:
            return true;
    }
}

}  // namespace

bool DecodeExpandedElementString(std::string& text, const std::string& bits) {
    const Method* method = FindMethod(bits);
    if (!method || static_cast<int>(bits.size()) < method->first + method->length) return false;
    if (!AppendFields(text, bits, *method)) return false;
    if (method->general != kNone) {
        DecodeGeneralPurposeField(text, bits, method->general, GPM_NUMERIC, false, nullptr);
    }
    return true;
}

}  // namespace orvane::lvx
