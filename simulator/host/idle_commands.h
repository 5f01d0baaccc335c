/*
 * Swaps entries of the host's callback table for stubs that hand out one scratch buffer and ignore
 * what is committed, and puts the saved table back on destruction. The table is held by reference,
 * so it must outlive the object.
 */
#pragma once

#include <array>
#include <cstdint>

#include "module/process_state.h"

namespace sim {

/// While it lives, the host accepts all commands and drops them: for measurements of the library's own time.
class IdleCommands {
public:
    explicit IdleCommands(mmd::HostCallbacks& host) : host_(host), before_(host) {
        // Static, so that the lambdas need no captures and can serve as plain function pointers.
        // Every acquire gets these same 0x4000 words, without a lock.
        static std::array<uint32_t, 0x4000> buffer;
        host.HostAcquireCommandBuffer = [](mmd::HostHandle, mmd::HostHandle, uint32_t, uint32_t) -> void* {
            return buffer.data();
        };
        host.HostGetCommandBufferSize = [](mmd::HostHandle, mmd::HostHandle) {
            return uint32_t{buffer.size()};
        };
        host.HostCommitCommandBuffer = [](mmd::HostHandle, mmd::HostHandle, uint32_t) {};
        host.HostReleaseCommandBuffer = [](mmd::HostHandle, mmd::HostHandle) {};
        host.HostAddAllocationRefEx2 = [](mmd::HostHandle, const mmd::HostAllocationRef64*) { return 1u; };
        host.HostAddAllocationRefEx = [](mmd::HostHandle, const mmd::HostAllocationRef*) { return 1u; };
        host.HostQueryContextInfo = nullptr;
    }
    IdleCommands(const IdleCommands&) = delete;
    IdleCommands& operator=(const IdleCommands&) = delete;
    ~IdleCommands() { host_ = before_; }

private:
    mmd::HostCallbacks& host_;
    const mmd::HostCallbacks before_;
};

}  // namespace sim
