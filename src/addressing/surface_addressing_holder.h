#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "addressing/surface_layout.h"

namespace mmd {

/// The way in which the rest of the system asks for layouts: in its own format and tile-mode codes.
class SurfaceAddressingHolder {
public:
    /// Without a library every request fails.
    explicit SurfaceAddressingHolder(std::unique_ptr<SurfaceAddressingLib> library = nullptr)
        : library_(std::move(library)) {}

    /// Lays out a surface of one sample and slice. Updates the tile parameters in a surface descriptor's word
    /// and gives the tile mode that the surface really gets. False when the surface can't be laid out.
    bool ComputeLayout(uint32_t width, uint32_t height, uint32_t systemFormat, uint32_t systemTileMode,
                       bool display, bool displayMinPitch, SurfaceLayoutOutput& layout,
                       uint32_t& descriptorWord, uint32_t& usedTileMode) const;

private:
    std::unique_ptr<SurfaceAddressingLib> library_;
};

}  // namespace mmd
