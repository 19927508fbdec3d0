#pragma once

namespace orvane::lvx {

// Builds the tables that all decoders share. Each would be built when it is first used, but then it would count in the
// time limit of the first page.
void BuildSharedTables();

}  // namespace orvane::lvx
