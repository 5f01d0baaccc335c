#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "mmd/compute_records.h"

namespace mmd::compute {

/// What the calls of the compute runtime answer.
using CallStatus = ComputeStatus;

template <typename T>
class Ref;

/// An object of the compute runtime. It counts its users and keeps the object that it was made from: a use of
/// an object counts for all objects behind it as well. Applications hold objects by their address.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    void Retain();
    /// False when the last use has been given back already: the object is about to end.
    bool RetainIfUsed();
    /// The last one ends the object, and then whatever it alone has kept.
    void Release();
    uint32_t GetRefCount() const { return refCount_; }
    /// False once something that the object needs has gone with its owner. It can then only be released.
    virtual bool IsUsable() const { return true; }

    /// One of the uses is an application's from now on.
    void Lend() { ++lent_; }
    /// False when it has none. Whoever takes a use back releases it.
    bool TakeBack();
    bool IsLent() const { return lent_ != 0; }

    /// Null for addresses that stand for no object, or for one that has ended.
    static Object* Find(const void* address);
    /// For visits of all that were made from a device, and of the device itself: the one behind `last`, or
    /// the first. Null behind the last one.
    static Ref<Object> NextOf(const Object& device, const Object* last);

protected:
    /// The maker has the first use.
    explicit Object(Object* parent);
    virtual ~Object();

private:
    class Table;
    static Table table;

    const Object& Root() const;

    Object* const parent_;
    Object* next_ = nullptr;  ///< in the table
    std::atomic<uint32_t> refCount_ = 1;
    std::atomic<uint32_t> lent_ = 0;
};

/// What an application's handle names: null when that is an object of another kind, has ended or is of no use
/// any more.
template <typename T>
T* Resolve(Object* handle) {
    auto* const object = dynamic_cast<T*>(Object::Find(handle));
    return object && object->IsUsable() ? object : nullptr;
}

/// Holds one use of an object.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(const Ref& other) : Ref(Share(other.object_)) {}
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <typename U>
    Ref(Ref<U> other) : object_(other.Detach()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Ref() {
        if (object_) object_->Release();
    }

    /// Takes over the use that the caller has.
    static Ref Adopt(T* object) {
        Ref ref;
        ref.object_ = object;
        return ref;
    }
    /// Adds a use.
    static Ref Share(T* object) {
        if (object) object->Retain();
        return Adopt(object);
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    /// The use is the caller's from now on.
    T* Detach() { return std::exchange(object_, nullptr); }
    /// The use is an application's from now on.
    T* Lend() {
        if (object_) object_->Lend();
        return Detach();
    }

private:
    T* object_ = nullptr;
};

/// What a call that makes an object answers: the object, or why there is none.
template <typename T>
struct Result {
    Result(CallStatus failure) : status(failure) {}
    template <typename U>
    Result(Ref<U> made) : object(std::move(made)) {}

    Ref<T> object;
    CallStatus status = CallStatus::Success;
};

}  // namespace mmd::compute
