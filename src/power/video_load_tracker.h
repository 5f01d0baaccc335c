#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "module/gpu_job_context.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// How clocks are requested for a device's encode engines.
struct LoadPolicy {
    bool isManaged = true;   ///< false: no clocks are requested
    bool perEngine = false;  ///< clocks are requested for single engines, not for groups of them
};

/// Requests clocks for the encode engines of an adapter from the kernel-mode driver. Each encoded stream has
/// a demand from 0 to 4, which stands for one of the driver's clock levels. The engines form two groups, and
/// each group gets the clocks of its most demanding stream. Any thread may call it.
class VideoLoadTracker {
public:
    static constexpr size_t kMaxStreams = 100;
    static constexpr uint32_t kHighestDemand = 4;

    /// Clocks to request, in units of 10 kHz, and the lowest ones that the driver may choose instead.
    struct Level {
        uint32_t engine = 0, memory = 0;
        uint32_t lowestEngine = 0, lowestMemory = 0;
    };

    /// Adds a stream with this demand, opens the engine's context for it, and raises the clocks if it needs
    /// more. `stream` identifies it in the other calls. After a failure, nothing is left of it.
    Status Open(GpuDevice& device, EngineKind engine, uint32_t demand, const LoadPolicy& policy,
                EngineStream& stream);
    void Close(GpuDevice& device, EngineKind engine, const EngineStream& stream);
    Status SetDemand(GpuDevice& device, const EngineStream& stream, uint32_t demand);
    /// Requests the clocks again, because the computer's power state has changed.
    void Refresh(GpuDevice& device);

    /// The clock levels, from low to high: the first for engines that run with full power, then those for
    /// demands 0 to 4. Empty if the driver doesn't report them.
    std::optional<std::array<Level, 6>> Levels(GpuDevice& device);

private:
    struct Stream {
        GpuDevice* device;
        EngineKind engine;
        uint32_t handle;  ///< of its `EngineStream`
        uint32_t demand;
        LoadPolicy policy;
    };

    // The callers of these hold `lock_`.
    Status LoadLevels(GpuDevice& device);
    Status ApplyHighestLevel(GpuDevice& device, size_t group);
    Status RequestLevel(GpuDevice& device, const Stream& stream, const Level& level);
    Status RequestForGroup(GpuDevice& device, size_t group, const Level& level);
    static Status RequestForEngine(const Stream& stream, const Level& level);

    platform::Mutex lock_;
    std::vector<Stream> streams_;
    std::array<uint32_t, 2> handles_{};           ///< the driver's power state for each group; 0 for none
    std::optional<std::array<Level, 6>> levels_;  ///< as `Levels` returns them; empty until they are needed
};

}  // namespace mmd
