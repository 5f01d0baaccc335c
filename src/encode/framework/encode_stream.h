#pragma once

#include <cstdint>

#include "module/gpu_job_context.h"
#include "power/video_load_tracker.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// An encode session's use of an engine: opens the engine's context at the host, tells the kernel-mode driver
/// how much work to expect, and waits for fences. Closed with the object.
///
/// The driver sets the engine's clocks by that: by macroblocks per second (`SetWorkload`), and for sessions
/// on first-generation encoders also by a `demand`, 0 to 4 for the lowest to the highest clock level.
class EncodeStream {
public:
    EncodeStream(GpuDevice& device, EngineKind engine) : device_(device), engine_(engine) {}
    EncodeStream(const EncodeStream&) = delete;
    EncodeStream& operator=(const EncodeStream&) = delete;
    ~EncodeStream() { Close(); }

    /// Opens the engine's context, unless it is open, with command buffers as large as `request` says.
    Status Open(const EngineRequest& request);
    /// With command buffers as large as an `EncodeSubmitter` needs.
    Status Open();
    /// For sessions with a `demand`, of up to `VideoLoadTracker::kHighestDemand`.
    Status Open(uint32_t demand, const LoadPolicy& policy);
    Status SetDemand(uint32_t demand);
    void Close();
    bool IsOpen() const { return isOpen_; }

    EngineKind Engine() const { return engine_; }
    /// The number by which the engine's packets refer to this stream.
    uint32_t Id() const { return stream_.handle; }

    /// Tells the kernel-mode driver how many macroblocks a second the session encodes, or that it has ended.
    Status SetWorkload(uint32_t macroblocks);
    Status ClearWorkload();
    /// Sets the host's busy hint for the engine, which goes along with the next submission.
    void SetBusy(bool busy);

    /// Has the engine signal a fence after all work submitted so far, and sets `value` to the fence's value,
    /// unless the host refuses: a wait for it would never end. `NotSupported`: the host has no fences.
    Status SignalFence(uint32_t& value);
    /// Blocks until the engine has signalled `value`. Any thread may wait.
    Status WaitForFence(uint32_t value);

private:
    const GpuJobContext& Context() const;
    VideoLoadTracker& Loads() const;

    GpuDevice& device_;
    const EngineKind engine_;
    EngineStream stream_;
    bool isOpen_ = false, hasDemand_ = false;  ///< with a demand, `Loads()` has to close the stream
};

}  // namespace mmd
