#include "oned/fragment_selection.h"

#include "oned/databar_fragment_base.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectFragmentDecoder(uint64_t format) {
    switch (format) {
        case BF_EAN_13:
        case BF_EAN_8:
        case BF_UPC_A:
        case BF_UPC_E:
        case kEanUpcAFormats:
            return &GetEanUpcFragment();
        case kAddOnFormats:
            return &GetAddOnFragment();
        case BF_CODE_128:
            return &GetCode128Fragment();
        case BF_CODE_39:
        case BF_CODE_39_EXTENDED:
        case BF_CODE_32:
        case BF_CODE_39 | BF_CODE_39_EXTENDED:
        case BF_CODE_39 | BF_CODE_32:
        case BF_CODE_39_EXTENDED | BF_CODE_32:
        case BF_CODE_39 | BF_CODE_39_EXTENDED | BF_CODE_32:
            return &GetCode39Fragment();
        case BF_CODE_93:
            return &GetCode93Fragment();
        case BF_CODABAR:
            return &GetCodabarFragment();
        case BF_ITF:
        case BF_INDUSTRIAL_25:
        case BF_MATRIX_25:
            return &GetTwoOfFiveFragment();
        case BF_CODE_11:
            return &GetCode11Fragment();
        case BF_MSI_CODE:
            return &GetMsiFragment();
        case BF_TELEPEN:
        case BF_TELEPEN_NUMERIC:
        case BF_TELEPEN | BF_TELEPEN_NUMERIC:
            return &GetTelepenFragment();
        default:
            return SelectDataBarFragmentDecoder(format);
    }
}

}  // namespace orvane::lvx
