#include "videoproc/frames/interim_frame.h"

#include <algorithm>

#include "gpu/surface_layout_policy.h"
#include "services/fixed_list.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compositor/compose_step.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

/// Makes the surfaces on which the frame is composed, before `Finish` copies it to the outputs.
Status InterimFrame::Begin(const Outputs& outputs, const std::optional<Size>& wanted, bool keepsPixels) {
    const SurfaceRect whole = WholeRect(*outputs[0]);
    const SurfaceFormat own = outputs[0]->GetFormat();
    // Keep the output's format if possible: NV12 would lose chroma resolution of RGB, and two bits of ten.
    const SurfaceFormat format =
        ComposedTargetOf(own) != programs::ComposedTarget::Other ? own : SurfaceFormat::NV12;
    Size size = wanted.value_or(Size{outputs[0]->GetWidth(), outputs[0]->GetHeight()});
    if (std::ranges::max(size) > SurfaceLayoutPolicy::kLargestSide) return Status::Failed;
    // 4:2:0 needs even sizes.
    if (wanted && IsTwoPlane420(format))
        for (uint32_t& side : size) side += side % 2;
    all_ = {0, 0, static_cast<float>(size[0]), static_cast<float>(size[1])};
    scale_ = {all_.right / whole.right, all_.bottom / whole.bottom};
    outputs_ = outputs;
    drawn_ = {};
    for (size_t eye = 0; eye < outputs.size() && outputs[eye]; ++eye) {
        VideoSurface& output = *outputs[eye];
        Status status = EnsureSurface(surfaces_[eye], output, size[0], size[1], format, output.IsProtected());
        if (status != Status::Ok) return status;
        drawn_[eye] = surfaces_[eye].get();
        // Blits don't convert packed pictures to NV12, so there it begins with black (Y, U and V).
        if (keepsPixels)
            status = format == own ? BlitSurface(*drawn_[eye], output, all_, WholeRect(output))
                                   : FillSurface(*drawn_[eye], 0x108080);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status InterimFrame::Finish(const SurfaceRect& changed, const std::optional<SurfaceRect>& video) {
    // Copy the video and the bars around it separately, so that they don't share chroma at its edges.
    FixedList<SurfaceRect, 5> parts{video ? Clipped(*video, changed) : changed};
    if (video)
        for (const SurfaceRect& band : BandsAround(parts[0], changed)) parts.push_back(band);
    for (size_t eye = 0; eye < outputs_.size() && outputs_[eye]; ++eye)
        for (const SurfaceRect& part : parts) {
            if (IsEmpty(part)) continue;
            const Status status = BlitSurface(*outputs_[eye], *drawn_[eye], part, Scaled(part, scale_));
            if (status != Status::Ok) return status;
        }
    return Status::Ok;
}

}  // namespace mmd
