#pragma once

namespace orvane::lvx {

// What a scanned row has led to. PDF417 codes are found by their start or stop pattern, read forwards or backwards.
enum class DirectScanHitCode {
    kLinear = 0,
    kQr = 1,
    kPdf417Start = 2,
    kPdf417Stop = 3,
    kPdf417StartReversed = 4,
    kPdf417StopReversed = 5,
    kAztec = 6,
    kDataMatrix = 7,
    kMaxiCode = 8,
    kPostal = 9,
    kNothing = 10,
};

}  // namespace orvane::lvx
