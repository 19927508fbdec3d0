#pragma once

// Classes and functions that other libraries use: namespace ORVANE_EXPORTED orvane { ... }
#define ORVANE_EXPORTED [[gnu::visibility("default")]]
