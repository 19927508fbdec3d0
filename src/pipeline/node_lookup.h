#pragma once

#include "platform/imaging/steps/step_templates.h"

namespace orvane::lvx {

// The nearest node of a class above the given one; null when there is none.
template <class PN>
PN* GetNode(const ParameterNodeBase* node) {
    if (!node) return nullptr;
    for (const auto& [unitType, ancestor] : node->GetRequiredNodes()) {
        if (auto* found = dynamic_cast<PN*>(ancestor)) return found;
    }
    return nullptr;
}

}  // namespace orvane::lvx
