/*
 * Looks among the linear formats first; without a row or a fragment there, the DataBar selection
 * answers.
 */
#include "oned/characters/linear_formats.h"
#include "oned/databar/databar_fragment_base.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectFragmentDecoder(uint64_t format) {
    const LinearFormat* row = FindLinearFormat(format);
    return row && row->fragment ? &row->fragment() : SelectDataBarFragmentDecoder(format);
}

}  // namespace orvane::lvx
