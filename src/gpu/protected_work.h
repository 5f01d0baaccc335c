#pragma once

#include <utility>

#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

/// While it lives, this thread's graphics commands work on protected surfaces: they can read them, and write
/// to nothing else. If `isProtected` is false, they work on unprotected ones instead. Other threads' commands
/// aren't affected.
class ProtectedWork {
public:
    ProtectedWork(GpuDevice& device, bool isProtected) : device_(device), before_(Change(isProtected)) {}
    ProtectedWork(const ProtectedWork&) = delete;
    ProtectedWork& operator=(const ProtectedWork&) = delete;
    ~ProtectedWork() { Change(before_); }

private:
    /// Changes the graphics stream right away, as the host may write into it next. Returns the state before.
    bool Change(bool isProtected) {
        const bool before = std::exchange(CommandWriter::ThreadWorksOnProtected(), isProtected);
        device_.MainWriter()->MatchProtection();
        return before;
    }

    GpuDevice& device_;
    const bool before_;
};

}  // namespace mmd
