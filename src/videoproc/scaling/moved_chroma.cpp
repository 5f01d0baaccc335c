/*
 * Moves the chroma plane of a two-plane picture by a fraction of a pixel without changing its
 * size. Of gives programs a plane to read that has been moved by the siting, and Place goes the
 * opposite way, writing to the picture's own plane. Both go through Move, which draws with cubic
 * weights where the device has the shader and uses the scaler otherwise. The copy from Of is kept
 * in copy_, so it holds until the next call.
 */
#include "videoproc/scaling/moved_chroma.h"

#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

const HwSurface& MovedChroma::Of(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting,
                                 const VideoSurface& target) {
    constexpr float kLeast = 1.0f / 64;
    const HwSurface& own = *FindPlane(picture, 1);
    // Less than 1/64 of a pixel either way isn't worth a copy.
    if (std::fabs(siting.right) < kLeast && std::fabs(siting.below) < kLeast) return own;
    // Beside its place is better than no picture.
    if (KeepChroma(device_, copy_, own.width, own.height, NeedsProtection(target, picture)) != Status::Ok)
        return own;
    const HwSurface& moved = *copy_->MainPlane();
    return Move(moved, picture, shown, siting) == Status::Ok ? moved : own;
}

Status MovedChroma::Place(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting) {
    if (siting == ChromaSiting::Middle) return Status::Ok;
    const HwSurface& own = *FindPlane(picture, 1);
    // Move can't read the plane that it writes, so chroma is first copied to middle_. Nothing is
    // put into the luma plane of middle_.
    Status status = KeepRoom(device_, middle_, picture.GetWidth(), picture.GetHeight(), picture.GetFormat(),
                             picture.IsProtected());
    const SurfaceRect all{0, 0, static_cast<float>(own.width), static_cast<float>(own.height)};
    if (status == Status::Ok) status = ScalePlane(*FindPlane(*middle_, 1), own, all, all);
    // The signs are turned round, because chroma goes from the middle to its siting here.
    return status == Status::Ok ? Move(own, *middle_, shown, {-siting.right, -siting.below}) : status;
}

Status MovedChroma::Move(const HwSurface& target, VideoSurface& picture, const TextureSize& shown,
                         const ChromaSiting& siting) {
    const HwSurface& own = *FindPlane(picture, 1);
    if (device_.Get<ShaderLibrary>().HasProgram(passes::kScaleRgb.shader))
        return Draw(target, own, ChromaSize(own, shown), siting);
    // The scaler gets the size in pixels of luma, while Draw above gets that of the chroma plane.
    const SurfaceRect all{0, 0, static_cast<float>(shown.width), static_cast<float>(shown.height)};
    return scaler_.ScaleChroma(target, picture, all, all, siting);
}

Status MovedChroma::Draw(const HwSurface& moved, const HwSurface& chroma, const TextureSize& size,
                         const ChromaSiting& siting) {
    if (!weights_) {
        const Status status = WriteCubicWeights(device_, weights_);
        if (status != Status::Ok) return status;
    }
    const SurfaceRect all{0, 0, static_cast<float>(size.width), static_cast<float>(size.height)};
    // Siting counts pixels of luma, and a pixel of chroma is two of them wide: 0.5 to the right is
    // 0.25 here. Reading then starts at -0.25, which moves the content to the right. Both
    // rectangles have the same size, so nothing is scaled.
    const float x = siting.right / 2, y = siting.below / 2;
    const SurfaceRect from{-x, -y, all.right - x, all.bottom - y};
    return DrawByWeights(device_, passes::kScaleRgb,
                         {.targets = {&moved},
                          .images = {&chroma, weights_->MainPlane()},
                          .to = all,
                          .from = from,
                          .sizes = {size}});
}

}  // namespace mmd
