/*
 * Fills a table of function pointers with the module's services for locating, sampling, decoding
 * and deblurring codes. Code that calls through the table needs only the table's header and none
 * of the service headers included here. Nearly all slots are set one by one, each from a function
 * of the same name; the rest are left to FillPDF417DeblurEntries. The table has to be filled
 * before anything calls through it.
 */
#include "main/lvx_main/entry/module_table_fill.h"

#include "deblur/matrix/deblur_entries.h"
#include "decode/blurred/stacked_databar_rows.h"
#include "deformation/engine/cylinder_parser.h"
#include "dpm/dpm_decoder.h"
#include "localization/locators/scans/direct_scan_services.h"
#include "localization/marks/mark_matrix_localizer.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_sampler.h"
#include "main/lvx_maxicode_localization/maxicode_locator.h"
#include "matrix/aztec/aztec_entries.h"
#include "matrix/maxicode/maxicode_decoder.h"
#include "matrix/maxicode/maxicode_sampler.h"
#include "oned/linear_services.h"
#include "oned/postal/multi_state_entry.h"
#include "pdf417/micro_decoding.h"
#include "pdf417/micro_scanning.h"
#include "pdf417/micro_structure.h"
#include "pdf417/pdf417_deblur_entries.h"

namespace orvane::lvx {

// Only stores pointers and runs none of the services, so filling a table again puts the same
// values in. There is no lock here: the caller must see to it that no other thread uses the table
// meanwhile.
void FillModuleFunctionTable(ModuleFunctionTable& table) {
    // The slot's type has to match the function's signature, so a changed parameter list fails to
    // compile here and not at a distant call.
    table.DecodeStackedDataBarFromSegments = DecodeStackedDataBarFromSegments;
    table.MeasureScanRowProfile = MeasureScanRowProfile;
    table.CreateAndDestroyOnedDecoder = CreateAndDestroyOnedDecoder;
    table.DecodeMultiStateCode = DecodeMultiStateCode;
    table.CreateCylinderDeformationParser = CreateCylinderDeformationParser;
    table.RunCylinderDeformationParser = RunCylinderDeformationParser;
    table.GetCylinderDeformationResult = GetCylinderDeformationResult;
    // This function lives in a nested namespace and has to be named in full; the slot's name
    // doesn't show it.
    table.DecodeMaxiCode = matrixcore::maxicode::DecodeMaxiCode;
    table.CreateMaxiCodeSampler = CreateMaxiCodeSampler;
    table.RunMaxiCodeSampler = RunMaxiCodeSampler;
    table.LocateMaxiCodes = LocateMaxiCodes;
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
    table.DecodeMicroPDF417 = matrixcore::pdf417::DecodeMicroPDF417;
    table.DecodeMicroPDF417CodewordsSlot = matrixcore::pdf417::DecodeMicroPDF417CodewordsSlot;
    table.GetMicroPDF417RowAddressStarts = matrixcore::pdf417::GetMicroPDF417RowAddressStarts;
    table.RebuildMicroPDF417ModuleMatrix = matrixcore::pdf417::RebuildMicroPDF417ModuleMatrix;
    table.DirectScanSetQRContext = DirectScanSetQRContext;
    table.DirectScanGetOneDExcludedRegions = DirectScanGetOneDExcludedRegions;
    table.DirectScanClearHits = DirectScanClearHits;
    table.DirectScanScanRows = DirectScanScanRows;
    table.DirectScanGetHitCodeArea = DirectScanGetHitCodeArea;
    table.DirectScanGetDataMatrixOrientation = DirectScanGetDataMatrixOrientation;
    table.LocalizeCodeAreasByMarkMatrix = LocalizeCodeAreasByMarkMatrix;
    table.RunDeblurQRCode = RunDeblurQRCode;
    table.RunDeblurMicroQRCode = RunDeblurMicroQRCode;
    table.RunDeblurDataMatrix = RunDeblurDataMatrix;
    table.RunDeblurAztecCode = RunDeblurAztecCode;
    table.DecodeDPMCode = DecodeDPMCode;
    // Gets the whole table and sets its slots itself. As it runs last, its value would win for a
    // slot that is also set above.
    FillPDF417DeblurEntries(table);
}

}  // namespace orvane::lvx
