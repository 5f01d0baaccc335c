#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Surfaces on which a frame is composed before it is copied to its outputs: if the compositor can't write
/// their format, if the unfinished frame would be visible there, or if it is composed in another size.
class InterimFrame {
public:
    using Outputs = std::array<VideoSurface*, 2>;  ///< one for each eye
    using Size = std::array<uint32_t, 2>;          ///< width and height

    /// Makes the surfaces. `size`: empty for that of the outputs. `keepsPixels`: not all of the frame will be
    /// drawn, so they begin with what the outputs show.
    Status Begin(const Outputs& outputs, const std::optional<Size>& size, bool keepsPixels);

    // The surfaces to draw on, the part that a whole frame fills, and their pixels for one of an output.
    const Outputs& Drawn() const { return drawn_; }
    const SurfaceRect& All() const { return all_; }
    const std::array<float, 2>& Scale() const { return scale_; }

    /// Copies the changed part to the outputs. If `video` is set, that rectangle is copied separately from
    /// the bars around it, so that its edge doesn't take their chroma.
    Status Finish(const SurfaceRect& changed, const std::optional<SurfaceRect>& video);
    void Drop() { surfaces_ = {}; }  ///< frees the surfaces

private:
    std::array<OwnedSurface, 2> surfaces_;
    Outputs outputs_{}, drawn_{};
    SurfaceRect all_{};
    std::array<float, 2> scale_{1, 1};
};

}  // namespace mmd
