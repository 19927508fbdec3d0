#pragma once

#include <vector>

namespace matrixcore::pdf417 {

// Arithmetic modulo a prime of which 3 is a primitive root; values are 0 to modulus - 1.
class ModulusGF {
public:
    explicit ModulusGF(int modulus);

    int Add(int a, int b) const { return (a + b) % modulus; }
    int Subtract(int a, int b) const { return (modulus + a - b) % modulus; }
    int Multiply(int a, int b) const {
        return a < 1 || b < 1 ? 0 : expTable[(logTable[a] + logTable[b]) % (modulus - 1)];
    }
    int Inverse(int a) const { return expTable[modulus - 1 - logTable[a]]; }      // of a value other than 0
    int Power(int exponent) const { return expTable[exponent % (modulus - 1)]; }  // of 3

    std::vector<int> expTable, logTable;
    int modulus;

    static const ModulusGF PDF417_GF;   // 929, also MicroPDF417
    static const ModulusGF DOTCODE_GF;  // 113
};

}  // namespace matrixcore::pdf417
