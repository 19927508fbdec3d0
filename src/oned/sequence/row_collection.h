#pragma once

#include "oned/oned_decoder.h"

namespace orvane::lvx {

// Whether the units that two ends of the sequence stand on touch.
bool AnchorsMeet(LVXOnedDecoderBase& decoder, const OnedPositionRecord& first, const OnedPositionRecord& second);

// The middle guard of an EAN/UPC code on which the rows of the pass agree; -1 = none. It is looked for everywhere
// (side -1) or beside the end where the sequence stands from its start (0) or from its stop (3).
int FindAgreedMiddleGuard(LVXOnedDecoder& decoder, int side);

// Lets the unit sequence grow from its two ends towards each other, and from the middle guard of an EAN/UPC code once
// the rows agree on one. Stops early when the time is up.
class SequenceGrowth {
public:
    explicit SequenceGrowth(LVXOnedDecoder& decoder) : mDecoder(decoder), mStart(EndAt(0)), mStop(EndAt(3)) {}

    void GrowFromEnds();
    void GrowFromMiddleGuard();  // when there is one
    void GrowWithNewestRow();
    void GrowFromPendingEnds();  // what single rows found, once there are no more rows

    void ReturnToEnds();  // the outer ends stand where they did before they grew

    // Where that is: on the start and the stop unit.
    const OnedPositionRecord& GetStart() const { return mStart; }
    const OnedPositionRecord& GetStop() const { return mStop; }

private:
    OnedPositionRecord& EndAt(int tag) const { return mDecoder.mEnds[tag].position; }
    bool HaveMet(int tag, int otherTag) const { return AnchorsMeet(mDecoder, EndAt(tag), EndAt(otherTag)); }
    void SeedMiddleGuard();
    void GrowHalves(bool isLeftDone, bool isRightDone);
    void GrowUnlessMet();

    LVXOnedDecoder& mDecoder;
    OnedPositionRecord mStart, mStop;
    bool mHasMiddleGuard = false;
};

}  // namespace orvane::lvx
