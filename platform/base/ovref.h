#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "platform/base/exported.h"

namespace ORVANE_EXPORTED orvane {
template <class U, class T>
concept PointingLike = std::is_convertible_v<U*, T*>;

// Holds a counted object: retains it on copy, releases it on reset and destruction.
template <class T>
class OVRef {
public:
    OVRef() noexcept = default;
    OVRef(std::nullptr_t) noexcept {}
    explicit OVRef(T* object) noexcept : mObject(object) { Retain(); }
    OVRef(const OVRef& other) noexcept : mObject(other.mObject) { Retain(); }
    OVRef(OVRef&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    template <PointingLike<T> U>
    OVRef(const OVRef<U>& other) noexcept : mObject(other.get()) {
        Retain();
    }
    ~OVRef() { Reset(); }

    // Each retains the new object before it lets go of the old one, which may own the new one.
    OVRef& operator=(const OVRef& other) noexcept {
        OVRef(other).Swap(*this);
        return *this;
    }
    OVRef& operator=(OVRef&& other) noexcept {
        OVRef(std::move(other)).Swap(*this);
        return *this;
    }
    OVRef& operator=(T* object) noexcept {
        OVRef(object).Swap(*this);
        return *this;
    }

    void Reset() noexcept {
        if (T* object = std::exchange(mObject, nullptr)) object->release();
    }
    void Swap(OVRef& other) noexcept { std::swap(mObject, other.mObject); }
    T* get() const noexcept { return mObject; }
    T* operator->() const noexcept { return mObject; }
    T& operator*() const noexcept { return *mObject; }
    explicit operator bool() const noexcept { return mObject != nullptr; }
    bool operator==(const OVRef& other) const noexcept { return mObject == other.mObject; }

private:
    void Retain() noexcept {
        if (mObject) mObject->retain();
    }

    T* mObject = nullptr;
};

template <class T, class... Args>
OVRef<T> MakeOVRefOfObject(Args&&... args) {
    return OVRef<T>(new T(std::forward<Args>(args)...));
}

// Empty when the object is no U.
template <class U, class T>
OVRef<U> OVRefCast(const OVRef<T>& ref) {
    return OVRef<U>(dynamic_cast<U*>(ref.get()));
}

}  // namespace orvane
