/*
 * Joins an add-on's result into that of the main barcode, which then covers both areas and holds
 * both texts. The single results stay available behind the joined one in the list of extended
 * results.
 */
#include "main/lvx_main/entry/add_on_join.h"

#include <cstdlib>

#include "oned/characters/add_on_text.h"

namespace orvane::lvx {
namespace {

// Moves the code's edge from vertex 1 to vertex 2, parallel to itself, as far as the middle of the
// add-on's same edge. Vertices 0 and 3 stay, and the distance is cut to whole pixels.
OV_Quad WidenOverAddOn(const OV_Quad& code, const OV_Quad& addOn) {
    OV_LineSegmentEnhanced end(code.GetVertices()[1], code.GetVertices()[2]);
    const OV_LineSegmentEnhanced addOnEnd(addOn.GetVertices()[1], addOn.GetVertices()[2]);
    const int distance = std::abs(static_cast<int>(end.CalcDistanceToPoint(addOnEnd.GetMidPoint())));
    end.TranslateBasedOnDirection(LSTD_LEFT, distance);
    return OV_Quad(code.GetVertices()[0], end.GetStartPoint(), end.GetEndPoint(), code.GetVertices()[3]);
}

OVRef<ExtendedDecodeBarcodeObject> CopyExtended(const DecodeBarcodeObject& main, const DecodeBarcodeObject& owner,
                                                size_t index) {
    OVRef<OVSourceImageObject> source = main.GetSourceImageObject();
    OVRef<OVRegionImageInfo> info = owner.extendedResults.front()->GetRegionImageInfo();
    return MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(source, info, *owner.extendedResults[index]);
}

}  // namespace

void JoinAddOn(DecodeBarcodeObject& main, const DecodeBarcodeObject& addOn) {
    JoinAddOn(main, addOn, WidenOverAddOn(main, addOn));
}

void JoinAddOn(DecodeBarcodeObject& main, const DecodeBarcodeObject& addOn, const OV_Quad& whole) {
    if (main.extendedResults.empty() || addOn.extendedResults.empty()) return;  // made by the application
    const auto ownOfAddOn = CopyExtended(main, addOn, 0);
    // After an earlier join entry 0 is the joined result and entry 1 the main code's own. Both
    // copies must be made before main and its list change.
    const auto ownOfMain = CopyExtended(main, main, main.extendedResults.size() > 1 ? 1 : 0);
    main.SetVertices(whole.GetVertices());
    main.SetEdges();
    main.payload.text.append(1, kAddOnSeparator).append(addOn.payload.text);
    // The bytes are made from the joined text, so the text has to be extended first.
    main.SetBytesRef(MakeBytesWithoutSeparator(main.payload.text));

    constexpr int kResultItself = 0;
    OVRef<OVSourceImageObject> source = main.GetSourceImageObject();
    OVRef<OVRegionImageInfo> info = main.GetRegionImageInfo();
    // Built from main itself, hence only after its area, text and bytes are final.
    main.extendedResults = {MakeOVRefOfObject<ExtendedDecodeBarcodeObject>(source, info, main, kResultItself),
                            ownOfMain, ownOfAddOn};
}

}  // namespace orvane::lvx
