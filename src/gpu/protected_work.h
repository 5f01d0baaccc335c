#pragma once

#include <utility>

#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

/// While it lives, this thread's graphics commands work on protected surfaces: they can read them, and write
/// to nothing else. If `isProtected` is false, they work on unprotected ones. Other threads aren't affected.
class ProtectedWork {
public:
    ProtectedWork(GpuDevice& device, bool isProtected) : device_(device), before_(Change(isProtected)) {}
    ProtectedWork(const ProtectedWork&) = delete;
    ProtectedWork& operator=(const ProtectedWork&) = delete;
    ~ProtectedWork() { Change(before_); }

private:
    /// Changes this thread's state, and returns the one before. The graphics stream follows at once and not
    /// with its next sequence, as the host may write its own commands into the stream before that.
    bool Change(bool isProtected) {
        const bool before = std::exchange(CommandWriter::ThreadWorksOnProtected(), isProtected);
        device_.MainWriter()->MatchProtection();
        return before;
    }

    GpuDevice& device_;
    const bool before_;
};

}  // namespace mmd
