#pragma once

#include <memory>

#include "mmd/host_handle.h"
#include "platform/sync.h"

namespace mmd {

class HostedObjects;

/// Something that the host makes on a device: a surface, a decoder. It has one owner: the host, on whose
/// behalf the device keeps it, or somebody within the library. All others hold its ticket, which finds
/// nothing once the object has ended.
class HostedObject {
public:
    HostedObject();
    HostedObject(const HostedObject&) = delete;
    HostedObject& operator=(const HostedObject&) = delete;
    virtual ~HostedObject();

    Ticket GetTicket() const { return ticket_; }
    /// Whether it may have a thread that works with further objects of the device.
    virtual bool HasWorker() const { return false; }

private:
    friend class HostedObjects;

    const Ticket ticket_;
    HostedObjects* keeper_ = nullptr;  ///< null unless the host owns the object
    HostedObject* older_ = nullptr;    ///< its neighbours there
    HostedObject* newer_ = nullptr;
};

HostedObject* FindHostedObject(Ticket ticket);

/// For tickets from outside, which may stand for anything: null if it isn't a `T`.
template <typename T>
T* Find(Ticket ticket) {
    return dynamic_cast<T*>(FindHostedObject(ticket));
}

/// A pointer to an object that somebody else owns: null from the object's end on.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(T* object) : ticket_(object ? object->GetTicket() : Ticket::None) {}

    T* Get() const { return static_cast<T*>(FindHostedObject(ticket_)); }
    T* operator->() const { return Get(); }
    explicit operator bool() const { return Get() != nullptr; }
    Ticket GetTicket() const { return ticket_; }
    /// Whether both were made from the same object, which may have ended.
    bool operator==(const Ref&) const = default;

private:
    Ticket ticket_ = Ticket::None;
};

/// What the host has made on a device and not yet destroyed. The device's destructor ends it all as its first
/// step, since the objects need a whole device to end. Any thread may add and take.
class HostedObjects {
public:
    HostedObjects() = default;
    HostedObjects(const HostedObjects&) = delete;
    HostedObjects& operator=(const HostedObjects&) = delete;

    /// The object is the host's from now on, under this ticket.
    Ticket Add(std::unique_ptr<HostedObject> object);
    /// The host gives the object up, to be destroyed or to be the library's own. Null when it isn't the
    /// host's: it has ended, or belongs to the library.
    template <typename T>
    static std::unique_ptr<T> Take(Ticket ticket) {
        T* const object = Find<T>(ticket);
        return std::unique_ptr<T>(object && GiveUp(*object) ? object : nullptr);
    }
    /// Ends what the host has left: first what has workers, then the newest.
    void EndAll();

private:
    template <typename Condition>
    void EndWhere(Condition condition);
    static bool GiveUp(HostedObject& object);
    void Remove(HostedObject& object);  // with lock_ held

    platform::Mutex lock_;
    HostedObject* newest_ = nullptr;
};

}  // namespace mmd
