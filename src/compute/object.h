#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "mmd/compute_records.h"

namespace mmd::compute {

/// The result of a call to the compute runtime. The numbers are OpenCL's.
using CallStatus = ComputeStatus;

template <typename T>
class Ref;

/// An object of the compute runtime, which works as OpenCL does: devices, contexts, queues, memory, programs,
/// kernels and events. An object counts its uses, and keeps its parent, the object that it was made from:
/// each use also counts for all objects up to the device. Applications hold objects by their address.
///
/// Some of the uses are lent to applications. The runtime counts these apart, so that an application can't
/// release more than it has, and releases what is left when the device ends.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    void Retain();
    /// Adds a use, unless there is none left and the object is about to be deleted. Returns whether it did.
    bool RetainIfUsed();
    /// Ends a use. The last one deletes the object, then each parent that nothing else uses.
    void Release();
    uint32_t GetRefCount() const { return refCount_; }
    /// False once something that the object needs has gone with its owner. Then it can only be released.
    virtual bool IsUsable() const { return true; }

    /// Makes one of the uses an application's.
    void GiveToApplication() { ++applicationUses_; }
    /// Takes a use back from the application, for the caller to release. False if the application has none.
    bool TakeFromApplication();
    bool HasApplicationUses() const { return applicationUses_ != 0; }

    /// The object at an address that an application gave. Null if there is none, or it has ended.
    static Object* Find(const void* address);
    /// Visits the device and all objects made from it: the one after `last` (null: the first), or null.
    static Ref<Object> NextOf(const Object& device, const Object* last);

protected:
    /// The caller gets the first use.
    explicit Object(Object* parent);
    virtual ~Object();

private:
    class Table;
    static Table table;

    const Object& Root() const;

    Object* const parent_;
    Object* next_ = nullptr;  ///< next one in the same chain of the table of all objects
    std::atomic<uint32_t> refCount_ = 1;
    std::atomic<uint32_t> applicationUses_ = 0;
};

/// The object behind an application's handle. Null if it is of another kind, has ended or isn't usable.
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

    /// Takes over a use that the caller has.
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
    /// Hands the use over to the caller.
    T* Detach() { return std::exchange(object_, nullptr); }
    /// Hands the use over to an application.
    T* GiveToApplication() {
        if (object_) object_->GiveToApplication();
        return Detach();
    }

private:
    T* object_ = nullptr;
};

/// What a call returns that makes an object: the object, or why there is none.
template <typename T>
struct Result {
    Result(CallStatus failure) : status(failure) {}
    template <typename U>
    Result(Ref<U> made) : object(std::move(made)) {}

    Ref<T> object;
    CallStatus status = CallStatus::Success;
};

}  // namespace mmd::compute
