#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "addressing/surface_layout.h"

namespace mmd {

/// Lays out surfaces for the rest of the system, which has other codes for formats and tile modes than the
/// addressing library: those of `HwFormat` and of the host.
class SurfaceAddressingHolder {
public:
    /// Without a library, ComputeLayout always fails.
    explicit SurfaceAddressingHolder(std::unique_ptr<SurfaceAddressingLib> library = nullptr)
        : library_(std::move(library)) {}

    /// Lays out a surface of one sample and slice. `systemFormat` is a HwFormat, `systemTileMode` the host's
    /// code of the wanted tile mode, and `usedTileMode` becomes that of the chosen one. Also writes the tile
    /// parameters into the bits of `descriptorWord`, part of the surface's descriptor for the GPU, that are
    /// meant for them. Returns false if the surface can't be laid out.
    bool ComputeLayout(uint32_t width, uint32_t height, uint32_t systemFormat, uint32_t systemTileMode,
                       bool display, bool displayMinPitch, SurfaceLayoutOutput& layout,
                       uint32_t& descriptorWord, uint32_t& usedTileMode) const;

private:
    std::unique_ptr<SurfaceAddressingLib> library_;
};

}  // namespace mmd
