#pragma once

#include <array>
#include <cstdint>

#include "gpu/blit_module.h"
#include "gpu/gpu_block_list.h"
#include "services/status.h"

namespace mmd {

class HwSurface;
class GpuDevice;

/// A picture of one or two planes that may end before its planes do, and the part of it that is shown. All
/// count its own pixels.
struct SampledPicture {
    uint32_t width = 0;
    uint32_t height = 0;
    SurfaceRect from{};
};

/// A video with an overlay on an RGB target, in one draw.
struct OverlayWork {
    const HwSurface& target;
    const HwSurface& luma;
    const HwSurface& chroma;
    const HwSurface& overlay;  ///< AYUV
    SurfaceRect to{};          ///< of both pictures
    SampledPicture video{};
    std::array<uint32_t, 2> chromaSize{};
    SampledPicture over{};
    uint32_t borderColor = 0;                     ///< around the video: Y, U and V from the third byte down
    std::array<std::array<float, 4>, 3> toRgb{};  ///< rows of the video's matrix
    float gamma = 1;
};
Status RunOverlayPass(GpuDevice& device, const OverlayWork& work);

}  // namespace mmd
