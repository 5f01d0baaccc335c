#pragma once

#include <cstdint>

#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class MmdDeviceBase;

/// A session's use of an engine, whose clocks follow what its sessions demand. It ends with the object.
class EngineUse {
public:
    explicit EngineUse(MmdDeviceBase& device) : device_(device) {}
    EngineUse(const EngineUse&) = delete;
    EngineUse& operator=(const EngineUse&) = delete;
    ~EngineUse();

    /// Where settings keep everything from the engines, there is nothing to open.
    Status Open(EngineKind engine, uint32_t demand);
    Status SetDemand(uint32_t demand);
    /// Tells the driver how much there is to do, in macroblocks per second.
    Status ReportLoad(uint32_t load);

    EngineKind Engine() const { return engine_; }
    /// The engine's name for the session.
    uint32_t StreamId() const { return stream_.handle; }

private:
    MmdDeviceBase& device_;
    EngineKind engine_{};
    EngineStream stream_;
    bool isOpen_ = false;
};

}  // namespace mmd
