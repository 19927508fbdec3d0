#pragma once

namespace orvane {

// Stages that the barcode module has. The platform knows them by name only, to read the sections that hold them.
enum BarcodeStageType : int {
    BST_LOCALIZE_CANDIDATE_BARCODES = 22,
    BST_RESIST_DEFORMATION = 24,
    BST_COMPLEMENT_BARCODE = 25,
    BST_SCALE_BARCODE_IMAGE = 26,
    BST_DECODE_BARCODES = 27,
};

}  // namespace orvane
