#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "addressing/surface_layout.h"

namespace mmd {

/// Lays out surfaces for the rest of the system, whose formats (`HwFormat`) and tile modes have other codes.
class SurfaceAddressingHolder {
public:
    /// Without a library, ComputeLayout always fails.
    explicit SurfaceAddressingHolder(std::unique_ptr<SurfaceAddressingLib> library = nullptr)
        : library_(std::move(library)) {}

    /// Lays out a surface of one sample and slice. `systemFormat` is a HwFormat; `systemTileMode` the host's
    /// code of the wanted tile mode, `usedTileMode` that of the chosen one. Also writes the tile parameters
    /// into `descriptorWord`, part of the surface's GPU descriptor. Returns false if it can't be laid out.
    bool ComputeLayout(uint32_t width, uint32_t height, uint32_t systemFormat, uint32_t systemTileMode,
                       bool display, bool displayMinPitch, SurfaceLayoutOutput& layout,
                       uint32_t& descriptorWord, uint32_t& usedTileMode) const;

private:
    std::unique_ptr<SurfaceAddressingLib> library_;
};

}  // namespace mmd
