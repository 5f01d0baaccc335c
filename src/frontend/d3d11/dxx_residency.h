#pragma once

#include <cstdint>
#include <span>

#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class DxxDevice;
class DxxVideoSurface;

/// A surface that an engine is going to use, as the host wants to know it.
struct ResidentSurface {
    const DxxVideoSurface* surface = nullptr;
    /// Number of slices that the engine uses. But decoders pass the slice's index, and CPU copies and the
    /// compute runtime 0, because hosts expect that.
    uint32_t slices = 0;
    uint8_t isInput = 0;  ///< 1: the engine only reads it
};

/// Has the host keep surfaces in GPU memory while engines use them. Hosts without these callbacks always do.
class DxxResidencyModule {
public:
    explicit DxxResidencyModule(const DxxDevice& device) : device_(device) {}

    /// Hosts also synchronise engines by these calls, so a host that refuses is asked twice.
    Status MakeResident(EngineKind engine, std::span<const ResidentSurface> surfaces) const;
    Status Evict(EngineKind engine, std::span<const ResidentSurface> surfaces) const;

private:
    const DxxDevice& device_;
};

/// Keeps surfaces in GPU memory while this object lives. `surfaces` must live as long. If the host refuses,
/// the work goes on: the surfaces may be in GPU memory all the same.
class ResidencyScope {
public:
    ResidencyScope(const DxxResidencyModule& module, EngineKind engine,
                   std::span<const ResidentSurface> surfaces)
        : module_(module),
          engine_(engine),
          surfaces_(surfaces),
          isResident_(module.MakeResident(engine, surfaces_) == Status::Ok) {}
    ResidencyScope(const ResidencyScope&) = delete;
    ResidencyScope& operator=(const ResidencyScope&) = delete;
    ~ResidencyScope() {
        if (isResident_) module_.Evict(engine_, surfaces_);
    }

private:
    const DxxResidencyModule& module_;
    const EngineKind engine_;
    const std::span<const ResidentSurface> surfaces_;
    const bool isResident_;
};

}  // namespace mmd
