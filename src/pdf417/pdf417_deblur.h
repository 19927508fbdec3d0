#pragma once

#include "platform/base/ovobjectbase.h"

class PDF417_Deblur : public orvane::OVObjectBase {};
