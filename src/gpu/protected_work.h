#pragma once

#include <utility>

#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

/// While it lives, graphics reads protected surfaces for this thread, and writes to nothing else. The work of
/// others beside it is done as theirs.
class ProtectedWork {
public:
    ProtectedWork(GpuDevice& device, bool isProtected) : device_(device), before_(Change(isProtected)) {}
    ProtectedWork(const ProtectedWork&) = delete;
    ProtectedWork& operator=(const ProtectedWork&) = delete;
    ~ProtectedWork() { Change(before_); }

private:
    /// At once, since the host may work in the same stream next.
    bool Change(bool isProtected) {
        const bool before = std::exchange(CommandWriter::ThreadWorksOnProtected(), isProtected);
        device_.MainWriter()->FollowThread();
        return before;
    }

    GpuDevice& device_;
    const bool before_;
};

}  // namespace mmd
