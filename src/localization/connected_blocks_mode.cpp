#include "localization/connected_blocks_mode.h"

#include <algorithm>

namespace orvane::lvx {

// Takes all the ink of the region for one QR code.
void LocateByConnectedBlocks(DP_CandidateBarcodeZones& zones) {
    const OVRef<OVMatrix>& image = zones.zoneImage;
    if (!image) return;
    int left = image->GetCols(), right = -1, top = image->GetRows(), bottom = -1;
    for (int y = 0; y < image->GetRows(); ++y) {
        const unsigned char *row = image->ptr(y), *end = row + image->GetCols();
        const unsigned char* first = std::find(row, end, 255);
        if (first == end) continue;
        const unsigned char* last = end;
        while (*--last != 255) {
        }
        left = std::min(left, static_cast<int>(first - row));
        right = std::max(right, static_cast<int>(last - row));
        top = std::min(top, y);
        bottom = y;
    }
    if (right < 0) return;

    const auto area = MakeOVRefOfObject<LVX_CodeArea>(image->GetCols(), image->GetRows());
    area->SetVertices({{{left, top}, {right, top}, {right, bottom}, {left, bottom}}});
    area->formats.AddFormats(BFG_QR);
    area->sourceImage = image;
    zones.GetEntityData(false)->push_back(area);
}

}  // namespace orvane::lvx
