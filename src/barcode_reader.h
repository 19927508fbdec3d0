#pragma once

// What an application includes to read barcodes without a framework.
#include "main/lvx_main/entry/legacy_reader.h"
#include "platform/base/errorcodes.h"
