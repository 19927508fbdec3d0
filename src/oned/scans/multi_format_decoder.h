#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "pipeline/code_area.h"

// Scoring a zone as each format of a family, in an order in which early formats may rule out later ones.
namespace orvane::lvx {

struct FamilyFormat {
    uint64_t format;  // one format, or formats that are read as one
    float weight;     // of its scores against the others'
};

// Linear formats (BF_ONED), GS1 DataBar (BF_GS1_DATABAR), or for any other value both.
std::span<const FamilyFormat> GetFormatFamily(uint64_t familyMask);

// One entry for each format, with no confidence yet.
std::vector<FormatDecodeStat> MakeFormatEntries(std::span<const FamilyFormat> family);

void RuleOut(FormatDecodeStat& entry);  // in both directions

// A stacked symbol isn't read: how its rows read as GS1 DataBar Expanded tells. Without agreement of the rows its
// confidence is `unagreed`.
void ScoreStackedByExpanded(FormatDecodeStat& expanded, FormatDecodeStat& stacked, int pass, int unagreed);

}  // namespace orvane::lvx
