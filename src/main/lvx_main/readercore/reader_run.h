#pragma once

#include <vector>

#include "main/lvx_main/entry/text_result.h"
#include "platform/base/ovref.h"
#include "platform/imaging/graph/dependency_graph.h"

namespace orvane::lvx {

// Runs one image through the graph, whose tasks have their objects and which has a data pool. What was found before a
// time limit or a failure counts.
std::vector<OwnedTextResult> DecodeLMRImg(OVDependencyGraph& graph, const OVRef<OVMatrix>& image);

}  // namespace orvane::lvx
