#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/field_window.h"

namespace mmd {

/// Makes frames of fields with two neighbours on each side, and remembers what moved. For pictures with
/// chroma in pairs.
class FiveFieldDeinterlacer {
public:
    explicit FiveFieldDeinterlacer(MmdDeviceBase& device) : device_(device) {}

    /// The fields next to the present one have to be there.
    bool Knows(const FieldWindow& window) const;
    Status Deinterlace(VideoSurface& frame, const FieldWindow& window);
    void Restart();

private:
    struct Field;

    Status Prepare(uint32_t width, uint32_t height, uint32_t pitch);
    Status MakeLuma(const Field& field);
    Status MakeChroma(const Field& field) const;

    MmdDeviceBase& device_;
    OwnedSurface spread_;  ///< the frame as the present field alone would make it
    OwnedSurface motion_;  ///< a byte for four pixels
    OwnedSurface statistics_;
    std::array<std::array<OwnedSurface, 2>, 2>
        history_;  ///< for each parity: what moved last, and what moves
    uint32_t frames_ = 0;
};

}  // namespace mmd
