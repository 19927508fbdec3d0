#pragma once

#include <span>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"

// How MicroPDF417 symbols and the composite component CC-A are built. A row: left row-address pattern, data codewords
// with a centre pattern among three and four of them, right pattern, a bar. Inner columns are the data columns with the
// centre pattern. A CC-A symbol of three data columns has no left pattern.
namespace matrixcore::pdf417 {

constexpr int kRowAddresses = 52, kRowAddressModules = 10;

struct MicroPDF417Size {
    int rows, checkWords;
    int left, centre, right;  // row addresses of the first row; 0 = none
    int PackStarts() const { return left << 16 | centre << 8 | right; }
};

std::span<const MicroPDF417Size> GetMicroPDF417Sizes(int dataColumns, bool ccA);  // empty without such columns

constexpr int CountDataColumns(int innerColumns) { return innerColumns > 2 ? innerColumns - 1 : innerColumns; }
constexpr int GetCentreColumn(int innerColumns) { return innerColumns > 2 ? innerColumns - 2 : -1; }  // counted from 1

// Left start << 16 | centre start << 8 | right start; those of the last size where the rows fit none.
int GetMicroPDF417RowAddressStarts(int innerColumns, int rows, bool ccA);

// 1 to 52 for ten modules; 0 when they are no row address. Centre patterns begin with a bar of one module.
int FindRowAddress(int pattern);

// The modules of a decoded symbol, a row for each of its rows. Detection and votes may be missing; the detection's row
// addresses go before the given ones.
OVRef<BitMatrix> BuildMicroPDF417ModuleMatrix(const DetectionResult* detection, const ValueVotes* votes,
                                              const CodewordVector& codewords, int innerColumns, int rows,
                                              int rapStarts);
void RebuildMicroPDF417ModuleMatrix(OVRef<BitMatrix>& out, const DetectionResult* detection, const ValueVotes* votes,
                                    const CodewordVector& codewords, int innerColumns, int rows, int rapStarts);

}  // namespace matrixcore::pdf417
