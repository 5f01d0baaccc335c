#include "frontend/d3d9/overlay_mirror.h"

#include <algorithm>

#include "capability/control_panel.h"
#include "frontend/d3d9/display_plane.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/escape_block.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

OverlayMirror::OverlayMirror(GpuDevice& device) : device_(device) {}

OverlayMirror::~OverlayMirror() {
    Hide();
    if (isHideDue_) underlay_->AbandonSurfaces();
}

void OverlayMirror::Begin(const VideoSurface& picture) {
    constexpr uint32_t kMostWidth = 1024, kMostHeight = 768;  // larger videos are reduced to this
    Hide();
    format_ = picture.GetFormat();
    width_ = std::min(picture.GetWidth(), kMostWidth);
    height_ = std::min(picture.GetHeight(), kMostHeight);
    Notify(OverlayNotice::kOverlayCreated);
}

void OverlayMirror::Show(VideoSurface& picture) {
    const bool isWanted = PanelOf(device_).GetUserChoices().mirrorsOverlays;
    // `isHideDue_`: the driver has refused to hide the underlay. `Hide` tries again, and then clears it.
    if (!isWanted || isHideDue_) Hide();
    if (!isWanted || isHideDue_) return;
    if (!underlay_ && CreateUnderlay() != Status::Ok) return;
    if (!underlay_->AcquireNext(buffer_)) return;
    VideoSurface& buffer = *underlay_->GetBuffer(buffer_);
    // The driver finds the flip in the commands, and shows the surface without a further call.
    if (BlitSurface(buffer, picture) == Status::Ok) underlay_->QueueFlip(buffer_);
}

void OverlayMirror::Hide() {
    if (!underlay_) return;
    // If the driver refuses, the surfaces stay, and the next call tries again.
    isHideDue_ = !Notify(OverlayNotice::kUnderlayOff) && isShown_;
    if (isHideDue_) return;
    isShown_ = false;
    underlay_.reset();
}

/// Makes the underlay's surfaces, and has the driver switch it on.
Status OverlayMirror::CreateUnderlay() {
    const auto display = InfoOf(device_).GetDisplayTarget(0);
    if (!display) return Status::Failed;
    underlay_ = std::make_unique<DisplayPlane>(device_);
    buffer_ = 0;
    const Status status = underlay_->Create({.format = format_,
                                             .width = width_,
                                             .height = height_,
                                             .desktopBits = display->bitsPerPixel,
                                             .fewestSurfaces = 3,  // one is shown, one waits, one is drawn
                                             .mode = PlaneMode::Underlay});
    if (status != Status::Ok) {
        Hide();
        return status;
    }
    isShown_ = Notify(OverlayNotice::kUnderlayOn);
    return Status::Ok;
}

bool OverlayMirror::Notify(OverlayNotice::State state) {
    const VideoSurface* const first = underlay_ ? underlay_->GetBuffer(0) : nullptr;
    const OverlayNotice notice{.state = state,
                               .width = width_,
                               .height = height_,
                               .pitch = first ? first->MainPlane()->GetPitchInFormat(HwFormat::R8G8B8A8) : 0};
    return Ask<OverlayFlipAnswer>(device_, notice.kCode, notice).has_value();
}

}  // namespace mmd
