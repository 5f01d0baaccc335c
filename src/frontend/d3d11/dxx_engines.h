#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "module/gpu_job_context.h"

namespace mmd {

/// How a Direct3D 11 host names the engines behind a device's contexts. It follows from the engines that the
/// GPU has.
class DxxEngines {
public:
    struct Names {
        uint32_t type = 0;  ///< for contexts and streams
        uint32_t id = 0;    ///< for the kernel-mode driver
    };

    /// `present` lists the GPU's engines by the host's numbers, 0 where a place is free.
    explicit DxxEngines(std::span<const uint8_t> present);

    const Names& Of(EngineKind kind) const { return names_[static_cast<size_t>(kind)]; }
    /// False for a decoder's engine that the GPU doesn't have.
    bool IsListed(EngineKind kind) const;

private:
    std::array<Names, kEngineKindCount> names_;
};

}  // namespace mmd
