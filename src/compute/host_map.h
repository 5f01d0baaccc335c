#pragma once

#include "compute/host_window.h"
#include "platform/sync.h"

namespace mmd::compute {

/// A part of a memory object that an application has mapped, to read or write at an address until it unmaps
/// it. Contents arrive and go back at the commands' turn in their queue, on the thread that sends these.
class HostMap {
public:
    HostMap(MemObject& object, const ObjectPart& part, bool writes)
        : window_(object), part_(part), writes_(writes) {}
    HostMap(const HostMap&) = delete;
    HostMap& operator=(const HostMap&) = delete;
    ~HostMap() { End(); }

    /// Finds the address. With `isLater`, the contents arrive by Fetch. Returns false without memory.
    bool Begin(bool isLater);
    /// Brings the contents to the address, unless the map has ended before.
    bool Fetch();
    /// Ends the map. Returns false if what the application has written doesn't get back.
    bool End();

    std::byte* Address() const { return address_; }
    uint64_t Pitch() const { return pitch_; }

private:
    platform::Mutex lock_;  ///< held while the contents are moved
    HostWindow window_;
    const ObjectPart part_;
    const bool writes_;  ///< the application writes
    std::byte* address_ = nullptr;
    uint64_t pitch_ = 0;
    bool isMapped_ = false;
};

}  // namespace mmd::compute
