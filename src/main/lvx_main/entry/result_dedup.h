#pragma once

#include "platform/imaging/sections/section_output.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// Leaves one result on each place and no more of a format than its specification expects, in the order that the task
// asks for.
void CleanAndOrderResults(SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task);

}  // namespace orvane::lvx
