#include "settings/barcode_format.h"

namespace orvane {

const char* GetBarcodeFormatName(BarcodeFormat value) {
    switch (value) {
        case BF_NONE:
            return "No Barcode Format";
        case BF_CODE_39:
            return "CODE_39";
        case BF_CODE_128:
            return "CODE_128";
        case BF_CODE_93:
            return "CODE_93";
        case BF_CODABAR:
            return "CODABAR";
        case BF_ITF:
            return "ITF";
        case BF_EAN_13:
            return "EAN_13";
        case BF_EAN_8:
            return "EAN_8";
        case BF_UPC_A:
            return "UPC_A";
        case BF_UPC_E:
            return "UPC_E";
        case BF_INDUSTRIAL_25:
            return "INDUSTRIAL_25";
        case BF_CODE_39_EXTENDED:
            return "CODE_39_EXTENDED";
        case BF_GS1_DATABAR_OMNIDIRECTIONAL:
            return "GS1_DATABAR_OMNIDIRECTIONAL";
        case BF_GS1_DATABAR_TRUNCATED:
            return "GS1_DATABAR_TRUNCATED";
        case BF_GS1_DATABAR_STACKED:
            return "GS1_DATABAR_STACKED";
        case BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL:
            return "GS1_DATABAR_STACKED_OMNIDIRECTIONAL";
        case BF_GS1_DATABAR_EXPANDED:
            return "GS1_DATABAR_EXPANDED";
        case BF_GS1_DATABAR_EXPANDED_STACKED:
            return "GS1_DATABAR_EXPANDED_STACKED";
        case BF_GS1_DATABAR_LIMITED:
            return "GS1_DATABAR_LIMITED";
        case BF_PATCHCODE:
            return "PATCHCODE";
        case BF_MICRO_PDF417:
            return "MICRO_PDF417";
        case BF_MSI_CODE:
            return "MSI_CODE";
        case BF_CODE_11:
            return "CODE_11";
        case BF_TWO_DIGIT_ADD_ON:
            return "TWO_DIGIT_ADD_ON";
        case BF_FIVE_DIGIT_ADD_ON:
            return "FIVE_DIGIT_ADD_ON";
        case BF_CODE_32:
            return "CODE_32";
        case BF_PDF417:
            return "PDF417";
        case BF_QR_CODE:
            return "QR_CODE";
        case BF_DATAMATRIX:
            return "DATAMATRIX";
        case BF_AZTEC:
            return "AZTEC";
        case BF_MAXICODE:
            return "MAXICODE";
        case BF_MICRO_QR:
            return "MICRO_QR";
        case BF_GS1_COMPOSITE:
            return "GS1_COMPOSITE";
        case BF_NONSTANDARD_BARCODE:
            return "NONSTANDARD_BARCODE";
        case BF_DOTCODE:
            return "DOTCODE";
        case BF_PHARMACODE_ONE_TRACK:
            return "PHARMACODE_ONE_TRACK";
        case BF_PHARMACODE_TWO_TRACK:
            return "PHARMACODE_TWO_TRACK";
        case BF_MATRIX_25:
            return "MATRIX_25";
        case BF_TELEPEN:
            return "TELEPEN";
        case BF_TELEPEN_NUMERIC:
            return "TELEPEN_NUMERIC";
        case BF_USPSINTELLIGENTMAIL:
            return "USPSINTELLIGENTMAIL";
        case BF_POSTNET:
            return "POSTNET";
        case BF_PLANET:
            return "PLANET";
        case BF_AUSTRALIANPOST:
            return "AUSTRALIANPOST";
        case BF_RM4SCC:
            return "RM4SCC";
        case BF_KIX:
            return "KIX";
        case BF_ONED:
            return "ONED";
        case BF_GS1_DATABAR:
            return "GS1_DATABAR";
        case BF_PHARMACODE:
            return "PHARMACODE";
        case BF_POSTALCODE:
            return "POSTALCODE";
        case BF_DEFAULT:
            return "Default Barcode Format";
        case BF_ALL:
            return "All Supported Code";
        default:
            return "Unknown";
    }
}

}  // namespace orvane
