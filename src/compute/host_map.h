#pragma once

#include <mutex>

#include "compute/host_window.h"
#include "platform/sync.h"

namespace mmd::compute {

/// A part of a memory object that an application has mapped: its CPU reads or writes it at an address until
/// it unmaps it. The contents arrive when the command's turn in its queue comes, on the thread that sends the
/// queue's commands, and go back likewise.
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
