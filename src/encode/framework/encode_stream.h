#pragma once

#include <cstdint>

#include "module/gpu_job_context.h"
#include "power/video_load_tracker.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// A session's own stream of work on an encode engine; closed with the object.
class EncodeStream {
public:
    EncodeStream(GpuDevice& device, EngineKind engine) : device_(device), engine_(engine) {}
    EncodeStream(const EncodeStream&) = delete;
    EncodeStream& operator=(const EncodeStream&) = delete;
    ~EncodeStream() { Close(); }

    /// Does nothing while the stream is open.
    Status Open(const EngineRequest& request);
    Status Open();
    /// For sessions whose demand the engine's clocks follow.
    Status Open(uint32_t demand, const LoadPolicy& policy);
    Status SetDemand(uint32_t demand);
    void Close();
    bool IsOpen() const { return isOpen_; }

    EngineKind Engine() const { return engine_; }
    /// The engine's name for the session.
    uint32_t Id() const { return stream_.handle; }

    /// Tells the driver how much there is to do, in macroblocks per second, and that there is nothing more.
    Status SetWorkload(uint32_t load);
    Status ClearWorkload();
    void SetBusy(bool busy);

    /// Has the engine signal a new value once it is done with all work so far. Where the host refuses,
    /// `value` stays: who waited for the new one would wait for ever. `NotSupported`: the host has no fences.
    Status SignalFence(uint32_t& value);
    /// Sleeps until the engine gets there. Any thread may wait.
    Status WaitForFence(uint32_t value);

private:
    const GpuJobContext& Context() const;
    VideoLoadTracker& Loads() const;

    GpuDevice& device_;
    const EngineKind engine_;
    EngineStream stream_;
    bool isOpen_ = false, hasDemand_ = false;
};

}  // namespace mmd
