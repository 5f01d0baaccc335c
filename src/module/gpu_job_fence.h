#pragma once

#include <array>
#include <cstdint>

#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

class AdapterInfo;

/// Provides the numbers by which engines tell their open streams apart, called fence values. All devices of
/// an adapter share it, as they share the engines.
class GpuJobFence {
public:
    explicit GpuJobFence(const AdapterInfo& info) : info_(info) {}

    /// Whether the library provides an engine's fence values. If not, the kernel-mode driver does.
    bool IsTracked(EngineKind kind) const;

    /// Returns a value that no open stream has, and keeps it until `Release`. Never 0. Only if `IsTracked`.
    uint32_t NextValue(EngineKind kind);
    void Release(EngineKind kind, uint32_t value);

private:
    static constexpr size_t kStreams = 64;
    using Values = std::array<uint32_t, kStreams>;  ///< those in use; 0 marks a free entry

    Values* ValuesOf(EngineKind kind);

    const AdapterInfo& info_;
    platform::Mutex lock_;
    uint32_t last_ = 0;
    Values decode_{};
    Values encode_{};
};

}  // namespace mmd
