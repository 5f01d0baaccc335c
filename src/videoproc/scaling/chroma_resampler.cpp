#include "videoproc/scaling/chroma_resampler.h"

#include <cmath>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {

/// Returns chroma in the centre of 2x2 pixels: the picture's own if it is there, or else a resampled copy.
const HwSurface& ChromaResampler::Centered(VideoSurface& picture, const TextureSize& shown,
                                           const ChromaSiting& siting, const VideoSurface& target) {
    constexpr float kLeast = 1.0f / 64;  // in pixels; less isn't visible
    const HwSurface& own = *FindPlane(picture, 1);
    if (std::fabs(siting.right) < kLeast && std::fabs(siting.below) < kLeast) return own;
    // The copy has 16 bits a sample, also for 8-bit pictures, to keep the fractions that resampling makes. If
    // there is no memory for it, a picture with slightly shifted chroma is better than none.
    if (EnsureChroma(device_, copy_, own.width, own.height, /*isDeep=*/true,
                     NeedsProtection(target, picture)) != Status::Ok)
        return own;
    const HwSurface& resampled = *copy_->MainPlane();
    return Move(resampled, picture, shown, siting) == Status::Ok ? resampled : own;
}

/// Resamples chroma from the centre to `siting`, in place: from a copy, as programs can't read and write the
/// same plane. `Move` goes from a siting to the centre, so it gets the opposite one.
Status ChromaResampler::Place(VideoSurface& picture, const TextureSize& shown, const ChromaSiting& siting) {
    if (siting == ChromaSiting::Middle) return Status::Ok;
    const HwSurface& own = *FindPlane(picture, 1);
    Status status = EnsureScratch(device_, centred_, picture.GetWidth(), picture.GetHeight(),
                                  picture.GetFormat(), picture.IsProtected());
    const SurfaceRect all{0, 0, static_cast<float>(own.width), static_cast<float>(own.height)};
    if (status == Status::Ok) status = ScalePlane(*FindPlane(*centred_, 1), own, all, all);
    return status == Status::Ok ? Move(own, *centred_, shown, {-siting.right, -siting.below}) : status;
}

/// Writes a picture's chroma to `target`, resampled from `siting` to the centre of 2x2 pixels.
Status ChromaResampler::Move(const HwSurface& target, VideoSurface& picture, const TextureSize& shown,
                             const ChromaSiting& siting) {
    const SurfaceRect all{0, 0, static_cast<float>(shown.width), static_cast<float>(shown.height)};
    return scaler_.ScaleChroma(target, picture, all, all, siting);
}

}  // namespace mmd
