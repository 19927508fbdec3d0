/*
 * Looks for a fragment decoder in the table of linear formats first, then among those for DataBar.
 */
#include "oned/databar_fragment_base.h"
#include "oned/linear_formats.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectFragmentDecoder(uint64_t format) {
    const LinearFormat* row = FindLinearFormat(format);
    return row && row->fragment ? &row->fragment() : SelectDataBarFragmentDecoder(format);
}

}  // namespace orvane::lvx
