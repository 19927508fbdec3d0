#pragma once

// What the framework finds by name; all else of the module stays hidden.
#define LVX_EXPORT extern "C" __attribute__((visibility("default")))
#define LVX_EXPORT_CLASS __attribute__((visibility("default")))
