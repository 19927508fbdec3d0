/*
 * Answers false for any row and leaves the locator unchanged.
 */
#include "localization/locators/postal_direct_scan_locator.h"

namespace orvane::lvx {

bool LVXPostCodeDirectScanLocator::Locate(int, int, int) { return false; }

}  // namespace orvane::lvx
