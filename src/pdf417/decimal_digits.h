#pragma once

#include <string>
#include <vector>

namespace matrixcore::pdf417 {

// A decimal number of any length: 15 codewords of numeric compaction exceed every machine integer.
class DecimalDigits {
public:
    void MultiplyBy(unsigned factor);
    void Add(unsigned number);
    std::string ToText() const;  // "0" for zero

private:
    void Carry(unsigned carry, size_t from);

    std::vector<unsigned> mDigits;  // lowest first, without leading zeros
};

}  // namespace matrixcore::pdf417
