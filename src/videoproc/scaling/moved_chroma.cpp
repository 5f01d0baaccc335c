#include "videoproc/scaling/moved_chroma.h"

#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

const HwSurface& MovedChroma::Of(VideoSurface& picture, float pixels) {
    constexpr float kLeast = 1.0f / 64;
    const HwSurface& own = *FindPlane(picture, 1);
    if (std::fabs(pixels) < kLeast) return own;
    // Halves mustn't be rounded here already. Beside its place is better than no picture.
    if (KeepRoom(device_, copy_, own.width, own.height, SurfaceFormat::R16G16B16A16F,
                 picture.IsProtected()) != Status::Ok)
        return own;
    const HwSurface& moved = *copy_->MainPlane();
    Status status = Status::Ok;
    if (device_.Get<ShaderLibrary>().HasProgram(passes::kMove.shader)) {
        const SurfaceRect all = WholeRect(own);
        SurfaceRect from = all;
        from.left += pixels / 2;
        from.right += pixels / 2;
        status =
            RunPass(device_, passes::kMove, {.targets = {&moved}, .images = {&own}, .to = all, .from = from});
    } else {
        status = scaler_.MoveChroma(moved, picture, pixels);
    }
    return status == Status::Ok ? moved : own;
}

}  // namespace mmd
