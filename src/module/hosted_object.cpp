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

Ticket HostedObjects::Add(std::unique_ptr<HostedObject> object) {
    const std::scoped_lock lock(lock_);
    HostedObject& added = *object.release();
    added.keeper_ = this;
    added.older_ = newest_;
    if (newest_) newest_->newer_ = &added;
    newest_ = &added;
    return added.ticket_;
}

bool HostedObjects::GiveUp(HostedObject& object) {
    HostedObjects* const keeper = object.keeper_;
    if (!keeper) return false;
    const std::scoped_lock lock(keeper->lock_);
    keeper->Remove(object);
    return true;
}

void HostedObjects::Remove(HostedObject& object) {
    (object.newer_ ? object.newer_->older_ : newest_) = object.older_;
    if (object.older_) object.older_->newer_ = object.newer_;
    object.keeper_ = nullptr;
    object.older_ = object.newer_ = nullptr;
}

template <typename Condition>
void HostedObjects::EndWhere(Condition condition) {
    for (;;) {
        std::unique_lock lock(lock_);
        HostedObject* found = newest_;
        while (found && !condition(*found)) found = found->older_;
        const std::unique_ptr<HostedObject> object(found);
        if (!object) return;
        Remove(*object);
        // Its end may bring others here.
        lock.unlock();
    }
}

void HostedObjects::EndAll() {
    // Those with workers first: a worker may use an object that is still being made, which nobody keeps here
    // yet.
    EndWhere([](const HostedObject& object) { return object.HasWorker(); });
    EndWhere([](const HostedObject&) { return true; });
}

}  // namespace mmd
