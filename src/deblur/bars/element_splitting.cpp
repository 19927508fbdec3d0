/*
 * Replaces one element by an odd number of shorter ones, either at its two inner edges or in even
 * steps. Both ways fill in pixel and fitted edges and leave it to ReplaceByPieces to derive
 * centre, width and extremum and to insert the pieces into m_elements. Elements behind move up, so
 * a caller has to advance its index and drop references into the vector. The symmetry test just
 * reads the profile.
 */
#include <algorithm>
#include <numeric>

#include "deblur/bars/oned_debluring.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Puts the pieces in the element's place. Their number is odd, so that bars stay bars behind them.
void OneD_Debluring::ReplaceByPieces(int index, std::vector<OneDDeblurElement>& pieces) {
    for (size_t k = 0; k < pieces.size(); ++k) {
        OneDDeblurElement& piece = pieces[k];
        piece.centrePos = (piece.startPos + piece.endPos) / 2;
        piece.chosenWidth = static_cast<float>(piece.FittedLength());
        FindElementExtremum(piece, (index + k) % 2 == 0);
    }
    m_elements[index] = pieces[0];
    m_elements.insert(m_elements.begin() + index + 1, pieces.begin() + 1, pieces.end());
}

void OneD_Debluring::SplitElementAtInnerEdges(int index, bool markSplit) {
    // A copy, because the slot is overwritten and the insertion may move the vector.
    const OneDDeblurElement old = m_elements[index];
    const int boundaries[4] = {old.start, old.innerEdgeFirst, old.innerEdgeSecond, old.end};
    std::vector<OneDDeblurElement> pieces(3);
    for (int k = 0; k < 3; ++k) {
        OneDDeblurElement& piece = pieces[k];
        piece.start = piece.savedStart = boundaries[k];
        piece.end = piece.savedEnd = boundaries[k + 1];
        piece.startPos = piece.start;
        piece.endPos = piece.end + 1;
        piece.moduleWidthAt = old.moduleWidthAt;
        piece.splitFromWide = markSplit;
        const double modules = old.moduleWidthAt > 0.1 ? piece.Width() / old.moduleWidthAt : 0;
        // At 4 pixels per module, 9 pixels are 2.25 modules and count as 1, while 12 count as 3.
        piece.baseModuleCount = piece.chosenModuleCount =
            modules >= 2.5 ? MathUtils::round(static_cast<float>(modules)) : 1;
    }
    // The outer pieces keep the sub-pixel edges of the old element.
    pieces.front().startPos = old.startPos;
    pieces.front().savedStart = old.savedStart;
    pieces.back().endPos = old.endPos;
    pieces.back().savedEnd = old.savedEnd;
    ReplaceByPieces(index, pieces);
}

// Into one-module elements.
void OneD_Debluring::SplitElementEvenly(int index) {
    const OneDDeblurElement old = m_elements[index];
    // Made odd and at least 3: a base count of 4 gives 3 pieces, 5 gives 5.
    const int count = std::max(old.baseModuleCount - (old.baseModuleCount % 2 == 0 ? 1 : 0), 3);
    const int step = old.Width() / count;
    if (step < 1) return;
    std::vector<OneDDeblurElement> pieces(count);
    for (int k = 0; k < count; ++k) {
        OneDDeblurElement& piece = pieces[k];
        piece.start = old.start + k * step;
        // The last piece takes the remainder: 17 pixels in 3 pieces become 5, 5 and 7.
        piece.end = k + 1 == count ? old.end : piece.start + step - 1;
        piece.savedStart = piece.start - 1;
        piece.savedEnd = piece.end;
        piece.startPos = piece.start;
        piece.endPos = piece.end + 1;
        piece.moduleWidthAt = old.moduleWidthAt;
        piece.splitFromWide = true;
        piece.baseModuleCount = piece.chosenModuleCount = 1;
    }
    ReplaceByPieces(index, pieces);
}

// Whether the grey mass is balanced around the element's middle.
bool OneD_Debluring::CheckElementSymmetry(int index) const {
    const OneDDeblurElement& element = m_elements[index];
    const int middle = (element.start + element.end) / 2;
    const double left = std::accumulate(m_profile + element.start, m_profile + middle, 0.0);
    const double right = std::accumulate(m_profile + middle + 1, m_profile + element.end + 1, 0.0);
    // The middle pixel belongs to neither side. Elements of one or two pixels have an empty left
    // side and fail.
    return left > 0 && right >= 0.75 * left && right <= 1.3 * left;
}

}  // namespace orvane::lvx
