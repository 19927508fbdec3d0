/*
 * Gives arrays and vectors the common object base, so that OVRef can hold them. They differ in
 * what may change: OVArray keeps its size and its elements' addresses, while the others hold a
 * std::vector, whose elements move when it grows.
 */
#pragma once

#include <cassert>
#include <cstddef>
#include <memory>
#include <vector>

#include "platform/base/exported.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"

namespace ORVANE_EXPORTED orvane {
// A block of fixed size whose elements never move; not copyable.
template <class T>
class OVArray : public OVObjectBase {
public:
    // A negative count gives an empty array. The elements are value-initialized, so numbers start
    // at zero. mCount must stay declared before mItems, which is built from it.
    explicit OVArray(std::ptrdiff_t count)
        : mCount(count > 0 ? static_cast<std::size_t>(count) : 0), mItems(std::make_unique<T[]>(mCount)) {}
    static void Create(OVRef<OVArray>& out, std::ptrdiff_t count) { out = MakeOVRefOfObject<OVArray>(count); }
    T* data() noexcept { return mItems.get(); }
    const T* data() const noexcept { return mItems.get(); }
    std::size_t size() const noexcept { return mCount; }
    // The check is gone in builds with NDEBUG, so the caller must keep the index below size().
    T& operator[](std::size_t index) {
        assert(index < mCount);
        return mItems[index];
    }
    const T& operator[](std::size_t index) const {
        assert(index < mCount);
        return mItems[index];
    }

private:
    std::size_t mCount = 0;
    std::unique_ptr<T[]> mItems;
};

template <class T>
class OVVector : public OVObjectBase, public std::vector<T> {
public:
    using std::vector<T>::vector;
};

template <class T>
class Array : public OVObjectBase {
public:
    std::vector<T> values;
};

// A copied handle shares the array of the first.
template <class T>
class ArrayRef : public OVObjectBase {
public:
    ArrayRef() : mArray(MakeOVRefOfObject<Array<T>>()) {}
    // Const protects the handle, not the values: a change shows in every copy of the handle.
    std::vector<T>& values() const { return mArray->values; }

private:
    OVRef<Array<T>> mArray;
};

}  // namespace orvane
