#pragma once

#include <cstdint>
#include <span>

#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class DxxDevice;
class DxxVideoSurface;

/// A surface that an engine is going to use. The host alone knows what the two values mean.
struct ResidentSurface {
    const DxxVideoSurface* surface = nullptr;
    uint32_t value = 0;
    uint8_t flag = 0;
};

/// Has the host keep surfaces in GPU memory while an engine works with them. A host without that has them
/// there always.
class DxxResidencyModule {
public:
    explicit DxxResidencyModule(const DxxDevice& device) : device_(device) {}

    /// The host has engines wait for each other only where they use what it keeps, so it is asked twice.
    Status MakeResident(EngineKind engine, std::span<const ResidentSurface> surfaces) const;
    Status Evict(EngineKind engine, std::span<const ResidentSurface> surfaces) const;

private:
    const DxxDevice& device_;
};

/// Keeps surfaces in GPU memory for as long as it lives, and they stay in their list. A host that refuses has
/// them there or hasn't.
class ResidentWhile {
public:
    ResidentWhile(const DxxResidencyModule& module, EngineKind engine,
                  std::span<const ResidentSurface> surfaces)
        : module_(module),
          engine_(engine),
          surfaces_(surfaces),
          isResident_(module.MakeResident(engine, surfaces_) == Status::Ok) {}
    ResidentWhile(const ResidentWhile&) = delete;
    ResidentWhile& operator=(const ResidentWhile&) = delete;
    ~ResidentWhile() {
        if (isResident_) module_.Evict(engine_, surfaces_);
    }

private:
    const DxxResidencyModule& module_;
    const EngineKind engine_;
    const std::span<const ResidentSurface> surfaces_;
    const bool isResident_;
};

}  // namespace mmd
