#include "module/hosted_object.h"

#include <mutex>

#include "module/process_state.h"

namespace mmd {

HostedObject* FindHostedObject(Ticket ticket) {
    const ProcessState* const state = ProcessState::Get();
    return state ? state->tickets.Find(ticket) : nullptr;
}

HostedObject::HostedObject() : ticket_(ProcessState::Get()->tickets.Issue(*this)) {}

HostedObject::~HostedObject() { ProcessState::Get()->tickets.Withdraw(ticket_); }

/// The list is linked through the objects, so that adding one can't fail.
Ticket HostedObjects::Add(std::unique_ptr<HostedObject> object) {
    const std::scoped_lock lock(lock_);
    HostedObject& added = *object.release();
    added.keeper_ = this;
    added.older_ = newest_;
    if (newest_) newest_->newer_ = &added;
    newest_ = &added;
    return added.ticket_;
}

/// Ends the host's ownership of an object. Returns false if the host doesn't own it.
bool HostedObjects::GiveUp(HostedObject& object) {
    HostedObjects* const keeper = object.keeper_;
    if (!keeper) return false;
    const std::scoped_lock lock(keeper->lock_);
    keeper->Remove(object);
    return true;
}

/// Takes the object out of the list.
void HostedObjects::Remove(HostedObject& object) {
    (object.newer_ ? object.newer_->older_ : newest_) = object.older_;
    if (object.older_) object.older_->newer_ = object.newer_;
    object.keeper_ = nullptr;
    object.older_ = object.newer_ = nullptr;
}

/// Each object is searched for from the beginning, as destroying one may change the list.
template <typename Condition>
void HostedObjects::EndWhere(Condition condition) {
    for (;;) {
        std::unique_lock lock(lock_);
        HostedObject* found = newest_;
        while (found && !condition(*found)) found = found->older_;
        const std::unique_ptr<HostedObject> object(found);
        if (!object) return;
        Remove(*object);
        // While it's destroyed, it may add or remove others.
        lock.unlock();
    }
}

void HostedObjects::EndThreads() {
    EndWhere([](const HostedObject& object) { return object.MustEndFirst(); });
}

void HostedObjects::EndAll() {
    EndThreads();  // first, as the threads may use objects that aren't in the list yet
    EndWhere([](const HostedObject&) { return true; });
}

}  // namespace mmd
