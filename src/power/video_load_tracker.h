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

/// How a device has the clocks of its encoders managed.
struct LoadPolicy {
    bool isManaged = true;
    bool perEngine = false;  ///< levels are asked for engine by engine, not for groups of them
};

/// The clocks that the kernel-mode driver is asked to keep up for the encoders of an adapter: those that the
/// most demanding stream of each group of engines needs. Streams come from all devices and threads.
class VideoLoadTracker {
public:
    static constexpr size_t kMaxStreams = 100;
    static constexpr uint32_t kHighestDemand = 4;

    /// Two clocks with the bounds between which the driver may choose.
    struct Level {
        uint32_t engine = 0, memory = 0;
        uint32_t lowestEngine = 0, lowestMemory = 0;
    };

    /// Opens the engine's context for one stream more. It is closed with what comes in `stream`.
    Status Open(GpuDevice& device, EngineKind engine, uint32_t demand, const LoadPolicy& policy,
                EngineStream& stream);
    void Close(GpuDevice& device, EngineKind engine, const EngineStream& stream);
    Status SetDemand(GpuDevice& device, const EngineStream& stream, uint32_t demand);
    /// Asks again, since the power state has changed.
    void Refresh(GpuDevice& device);

    /// From low to high. The first is for full power, the others are for the demands.
    std::optional<std::array<Level, 6>> Levels(GpuDevice& device);

private:
    struct Stream {
        GpuDevice* device;
        EngineKind engine;
        uint32_t handle;
        uint32_t demand;
        LoadPolicy policy;
    };

    // All with lock_ held.
    Status LoadLevels(GpuDevice& device);
    Status ApplyHighestLevel(GpuDevice& device, size_t group);
    Status RequestLevel(GpuDevice& device, const Stream& stream, const Level& level);

    platform::Mutex lock_;
    std::vector<Stream> streams_;
    std::array<uint32_t, 2> handles_{};  ///< of the groups' levels, from the driver
    std::optional<std::array<Level, 6>> levels_;
};

}  // namespace mmd
