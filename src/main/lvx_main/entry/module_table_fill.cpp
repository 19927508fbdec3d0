#include "main/lvx_main/entry/module_table_fill.h"

#include "deblur/deblur_entries.h"
#include "localization/locators/direct_scan_services.h"
#include "main/lvx_img_readbarcode/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/micro_qr_sampler.h"
#include "matrix/aztec/aztec_entries.h"
#include "oned/linear_services.h"

namespace orvane::lvx {

void FillModuleFunctionTable(ModuleFunctionTable& table) {
    table.DecodeStackedDataBarFromSegments = DecodeStackedDataBarFromSegments;
    table.MeasureScanRowProfile = MeasureScanRowProfile;
    table.CreateAndDestroyOnedDecoder = CreateAndDestroyOnedDecoder;
    table.CreateAztecSampler = CreateAztecSampler;
    table.RunAztecSamplerEntry = RunAztecSamplerEntry;
    table.RefitAztecSymbolEntry = RefitAztecSymbolEntry;
    table.LocateAztecReferenceGridEntry = LocateAztecReferenceGridEntry;
    table.SampleAztecGrid = SampleAztecGrid;
    table.SampleAztecGridByCellsEntry = SampleAztecGridByCellsEntry;
    table.GetAztecParameters = GetAztecParameters;
    table.DecodeAztecSymbol = DecodeAztecSymbol;
    table.RunDecodeMicroQR = matrixcore::qrcode::RunDecodeMicroQR;
    table.SampleMicroQRCode = SampleMicroQRCode;
    table.DirectScanSetQRContext = DirectScanSetQRContext;
    table.DirectScanGetOneDExcludedRegions = DirectScanGetOneDExcludedRegions;
    table.DirectScanClearHits = DirectScanClearHits;
    table.DirectScanScanRows = DirectScanScanRows;
    table.DirectScanGetHitCodeArea = DirectScanGetHitCodeArea;
    table.DirectScanGetDataMatrixOrientation = DirectScanGetDataMatrixOrientation;
    table.RunDeblurQRCode = RunDeblurQRCode;
    table.RunDeblurMicroQRCode = RunDeblurMicroQRCode;
}

}  // namespace orvane::lvx
