#pragma once

#include <compare>
#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/base/spinlock.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// A zone is decoded as one format after the other, each along the same rows of the same binary images. What all of them
// need is made once and handed to the decoders of the zone, which may run side by side. The images must not change.
class ScanRowCache : public OVObjectBase {
public:
    using Elements = std::vector<SegmentInfo>;

    struct Row {
        int y, fromX, toX;
        float moduleSize;  // the row's fine positions depend on it
        auto operator<=>(const Row&) const = default;
    };

    // What `cut` makes of a row that nobody has asked for yet.
    template <class Cut>
    Elements GetElements(const OVRef<OVMatrix>& image, const Row& row, const Cut& cut) {
        if (const KeptElements known = FindElements(image.get(), row)) return *known;
        Elements elements = cut();
        KeepElements(image, row, elements);
        return elements;
    }
    OVRef<OVMatrix> CloseGaps(const OVRef<OVMatrix>& image, int kernelHeight);

private:
    using KeptElements = std::shared_ptr<const Elements>;  // copied outside the lock
    struct Picture {
        OVRef<OVMatrix> image;  // so that no other one takes its address
        std::map<Row, KeptElements> rows;
        std::map<int, OVRef<OVMatrix>> closed;  // by height of the kernel
    };

    KeptElements FindElements(const OVMatrix* image, const Row& row);
    void KeepElements(const OVRef<OVMatrix>& image, const Row& row, const Elements& elements);
    Picture& PictureOf(const OVRef<OVMatrix>& image);

    SpinLock mLock;  // held for a look-up
    std::map<const OVMatrix*, Picture> mPictures;
    size_t mElementCount = 0;
};

// Joins ink across gaps that are less than the kernel high.
OVRef<OVMatrix> CloseGaps(const OVMatrix& image, int kernelHeight);

}  // namespace orvane::lvx
