#pragma once

#include <mutex>

#include "compute/host_window.h"
#include "platform/sync.h"

namespace mmd::compute {

/// A part of an object that an application has mapped, until it gives that back. Queues bring the contents
/// and take them back on whichever thread sends their commands.
class HostMap {
public:
    HostMap(MemObject& object, const ObjectPart& part, bool writes)
        : window_(object), part_(part), writes_(writes) {}
    HostMap(const HostMap&) = delete;
    HostMap& operator=(const HostMap&) = delete;
    ~HostMap() { End(); }

    /// A map whose turn is yet to come gets its address only. False without memory for it.
    bool Begin(bool isLater);
    /// Its turn. Maps may have ended before.
    bool Fetch();
    /// False when what was written doesn't get back.
    bool End();

    std::byte* Address() const { return address_; }
    uint64_t Pitch() const { return pitch_; }

private:
    platform::Mutex lock_;  ///< held by whoever moves the contents
    HostWindow window_;
    const ObjectPart part_;
    const bool writes_;
    std::byte* address_ = nullptr;
    uint64_t pitch_ = 0;
    bool isMapped_ = false;
};

}  // namespace mmd::compute
