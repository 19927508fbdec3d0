/*
 * Remembers, for each image, the elements already cut from its rows and the closed images already
 * made from it. The lock covers only look-ups and insertions in the maps; cutting and closing run
 * outside it. Two threads may therefore do the same work at once, and then the first one to insert
 * wins.
 */
#include "oned/rows/scan_row_cache.h"

#include "platform/imaging/ov_blur.h"

namespace orvane::lvx {

OVRef<OVMatrix> CloseGaps(const OVMatrix& image, int kernelHeight) {
    return OVBlur::Morphology(image, OVMORPH_CLOSE, OVMORPH_RECT, 1, kernelHeight);
}

ScanRowCache::Picture& ScanRowCache::PictureOf(const OVRef<OVMatrix>& image) {
    Picture& picture = mPictures[image.get()];
    picture.image = image;
    return picture;
}

ScanRowCache::KeptElements ScanRowCache::FindElements(const OVMatrix* image, const Row& row) {
    const std::lock_guard guard(mLock);
    const auto picture = mPictures.find(image);
    if (picture == mPictures.end()) return nullptr;
    const auto known = picture->second.rows.find(row);
    return known == picture->second.rows.end() ? nullptr : known->second;
}

void ScanRowCache::KeepElements(const OVRef<OVMatrix>& image, const Row& row, const Elements& elements) {
    constexpr size_t kMostElements = 200000;  // some megabytes; only noise has as many
    const KeptElements kept = std::make_shared<const Elements>(elements);
    const std::lock_guard guard(mLock);
    // A row that would lift the total over the limit isn't kept; GetElements still returns what it
    // has cut.
    if (mElementCount + elements.size() > kMostElements) return;
    // Counts only a row that was really added, so one cut by two threads at once isn't counted
    // twice.
    if (PictureOf(image).rows.emplace(row, kept).second) mElementCount += elements.size();
}

OVRef<OVMatrix> ScanRowCache::CloseGaps(const OVRef<OVMatrix>& image, int kernelHeight) {
    {
        const std::lock_guard guard(mLock);
        const auto picture = mPictures.find(image.get());
        if (picture != mPictures.end()) {
            const auto known = picture->second.closed.find(kernelHeight);
            if (known != picture->second.closed.end()) return known->second;
        }
    }
    const OVRef<OVMatrix> closed = lvx::CloseGaps(*image, kernelHeight);
    const std::lock_guard guard(mLock);
    return PictureOf(image).closed.emplace(kernelHeight, closed).first->second;
}

}  // namespace orvane::lvx
