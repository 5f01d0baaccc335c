#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// A frame that is finished elsewhere before its outputs get it: because the compositor can't draw on them,
/// because nobody may see its steps, or because it has fewer pixels than they.
class InterimFrame {
public:
    /// One for each eye.
    using Outputs = std::array<VideoSurface*, 2>;
    /// Across and down.
    using Size = std::array<uint32_t, 2>;

    explicit InterimFrame(GpuDevice& device) : device_(device) {}

    /// `size`: another one than the outputs have. `keepsPixels`: what isn't drawn stays as it was there.
    Status Begin(const Outputs& outputs, const std::optional<Size>& size, bool keepsPixels);

    // What to draw on, the part that a whole frame fills, and how large it is in comparison to an output.
    const Outputs& Drawn() const { return drawn_; }
    const SurfaceRect& All() const { return all_; }
    const std::array<float, 2>& Scale() const { return scale_; }

    /// Brings the changed part to the outputs. Around a film it keeps its chroma to itself.
    Status Finish(const SurfaceRect& changed, const std::optional<SurfaceRect>& film);
    /// Gives the memory back.
    void Drop() { surfaces_ = {}; }

private:
    GpuDevice& device_;
    std::array<OwnedSurface, 2> surfaces_;
    Outputs outputs_{}, drawn_{};
    SurfaceRect all_{};
    std::array<float, 2> scale_{1, 1};
};

}  // namespace mmd
