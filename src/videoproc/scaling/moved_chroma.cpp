#include "videoproc/scaling/moved_chroma.h"

#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/filter_weights.h"
#include "videoproc/scaling/plane_blit.h"

namespace mmd {

const HwSurface& MovedChroma::Of(VideoSurface& picture, const TextureSize& shown, float pixels,
                                 const VideoSurface& target) {
    constexpr float kLeast = 1.0f / 64;
    const HwSurface& own = *FindPlane(picture, 1);
    if (std::fabs(pixels) < kLeast) return own;
    // Halves mustn't be rounded here already. Beside its place is better than no picture.
    if (KeepRoom(device_, copy_, own.width, own.height, SurfaceFormat::R16G16B16A16F,
                 NeedsProtection(target, picture)) != Status::Ok)
        return own;
    const HwSurface& moved = *copy_->MainPlane();
    const Status status = device_.Get<ShaderLibrary>().HasProgram(passes::kScaleRgb.shader)
                              ? Draw(moved, own, ChromaSize(own, shown), pixels)
                              : scaler_.MoveChroma(moved, picture, shown, pixels);
    return status == Status::Ok ? moved : own;
}

Status MovedChroma::Draw(const HwSurface& moved, const HwSurface& chroma, const TextureSize& size,
                         float pixels) {
    if (!weights_) {
        const Status status = WriteCubicWeights(device_, weights_);
        if (status != Status::Ok) return status;
    }
    const SurfaceRect all{0, 0, static_cast<float>(size.width), static_cast<float>(size.height)};
    SurfaceRect from = all;
    from.left += pixels / 2;
    from.right += pixels / 2;
    return DrawByWeights(device_, passes::kScaleRgb,
                         {.targets = {&moved},
                          .images = {&chroma, weights_->MainPlane()},
                          .to = all,
                          .from = from,
                          .sizes = {size}});
}

}  // namespace mmd
