#pragma once

#include <array>
#include <cstdint>

#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

class AdapterInfo;

/// Hands out fence values that no open stream of the same engines still uses. An adapter's devices share it:
/// the decode engine knows its streams by these values.
class GpuJobFence {
public:
    explicit GpuJobFence(const AdapterInfo& info) : info_(info) {}

    /// Whether the library counts an engine's fences itself. Otherwise the kernel-mode driver does.
    bool IsTracked(EngineKind kind) const;

    /// The next value, in use until it is released; never 0. Kinds without tracking get the last value again.
    uint32_t NextValue(EngineKind kind);
    void Release(EngineKind kind, uint32_t value);

private:
    static constexpr size_t kStreams = 64;
    using Values = std::array<uint32_t, kStreams>;  // 0: free

    Values* ValuesOf(EngineKind kind);

    const AdapterInfo& info_;
    platform::Mutex lock_;
    uint32_t last_ = 0;
    Values decode_{};
    Values encode_{};
};

}  // namespace mmd
