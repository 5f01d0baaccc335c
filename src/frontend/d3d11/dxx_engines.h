#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "module/gpu_job_context.h"

namespace mmd {

/// A Direct3D 11 host's number of the engine for each `EngineKind`. It depends on the engines of the GPU.
class DxxEngines {
public:
    /// An engine's numbers.
    struct Names {
        uint32_t type = 0;  ///< for contexts and fences
        uint32_t id = 0;    ///< for the kernel-mode driver
    };

    /// `present`: the host's numbers of the GPU's engines, 0 for unused entries (`adapter_b::kEngines`).
    explicit DxxEngines(std::span<const uint8_t> present);

    const Names& Of(EngineKind kind) const { return names_[static_cast<size_t>(kind)]; }
    /// Returns false for a kind of decoder that the GPU has no engine for, and true for all other kinds.
    bool IsListed(EngineKind kind) const;

private:
    std::array<Names, kEngineKindCount> names_;
};

}  // namespace mmd
