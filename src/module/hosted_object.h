#pragma once

#include <memory>

#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd {

class HostedObjects;

/// Base of everything that the host creates on a device, such as surfaces and decoders. Each object has one
/// owner: the host, for which the device keeps it in its `HostedObjects`, or a part of the library. All
/// others have its ticket, which finds nothing once the object was destroyed.
class HostedObject {
public:
    HostedObject();
    HostedObject(const HostedObject&) = delete;
    HostedObject& operator=(const HostedObject&) = delete;
    virtual ~HostedObject();

    Ticket GetTicket() const { return ticket_; }
    /// Whether the object may have a thread that uses further objects of the device. A device that ends
    /// destroys such objects before the others.
    virtual bool MustEndFirst() const { return false; }

private:
    friend class HostedObjects;

    const Ticket ticket_;
    HostedObjects* keeper_ = nullptr;  ///< the device's list; null unless the host owns the object
    HostedObject* older_ = nullptr;    ///< neighbours in that list
    HostedObject* newer_ = nullptr;
};

/// Returns the object with this ticket, or null if it was destroyed.
HostedObject* FindHostedObject(Ticket ticket);

/// Returns the object with a ticket from the host. Null if it's of another type, or destroyed.
template <typename T>
T* Find(Ticket ticket) {
    return dynamic_cast<T*>(FindHostedObject(ticket));
}

/// A pointer to an object with another owner. It becomes null when the object is destroyed.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(T* object) : ticket_(object ? object->GetTicket() : Ticket::None) {}

    T* Get() const { return static_cast<T*>(FindHostedObject(ticket_)); }
    T* operator->() const { return Get(); }
    /// Unlike `Get`, safe while another thread destroys the object.
    explicit operator bool() const { return FindHostedObject(ticket_) != nullptr; }
    Ticket GetTicket() const { return ticket_; }
    /// Whether both refer to the same object, even if it was destroyed.
    bool operator==(const Ref&) const = default;

private:
    Ticket ticket_ = Ticket::None;
};

/// The objects that the host has created on a device and not destroyed yet. A device that ends destroys these
/// first, as objects need a complete device for their end. Any thread may add and take objects.
class HostedObjects {
public:
    HostedObjects() = default;
    HostedObjects(const HostedObjects&) = delete;
    HostedObjects& operator=(const HostedObjects&) = delete;

    /// Makes the host the object's owner, and returns the ticket by which it knows the object.
    Ticket Add(std::unique_ptr<HostedObject> object);
    /// Takes an object from the host, to destroy it or to make the library its owner. Returns null if the
    /// host doesn't own it, or if it was destroyed.
    template <typename T>
    static std::unique_ptr<T> Take(Ticket ticket) {
        T* const object = Find<T>(ticket);
        return std::unique_ptr<T>(object && GiveUp(*object) ? object : nullptr);
    }
    /// Destroys all objects that the host has left: first those with threads, then the newest.
    void EndAll();
    /// Destroys only those with threads (`MustEndFirst`).
    void EndThreads();

private:
    /// Destroys all objects for which `condition` is true, the newest first.
    template <typename Condition>
    void EndWhere(Condition condition);
    static bool GiveUp(HostedObject& object);
    void Remove(HostedObject& object);  // with lock_ held

    platform::Mutex lock_;
    HostedObject* newest_ = nullptr;
};

}  // namespace mmd
