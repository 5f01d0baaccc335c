#include "frontend/d3d9/dx9_overlay.h"

#include <algorithm>
#include <array>
#include <mutex>

#include "capability/queue_pause.h"
#include "frontend/d3d9/display_plane.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/host_picture.h"
#include "frontend/d3d9/overlay_mirror.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using Answer = DisplayPlane::Answer;

/// Clips one dimension of the destination to `low` and `high`, and the source in proportion.
void Clip(float& start, float& end, float& sourceStart, float& sourceEnd, float low, float high) {
    const float from = std::clamp(start, low, high), to = std::clamp(end, low, high);
    const float scale = end != start ? (sourceEnd - sourceStart) / (end - start) : 0;
    if (to != end) sourceEnd = sourceStart + (to - start) * scale;
    if (from != start) sourceStart += (from - start) * scale;
    start = from;
    end = to;
}

/// The device's overlay that the display has refused to hide; null if there is none.
struct LeftOverlay : ForAnyThread {
    platform::Mutex lock;  ///< see `CallLock`
    Ref<Dx9Overlay> overlay;
};

bool IsEmpty(const SurfaceRect& rect) { return rect.left >= rect.right || rect.top >= rect.bottom; }

std::optional<HostColorKey> KeyIf(bool isOn, const HostColorKey& key) {
    return isOn ? std::optional(key) : std::nullopt;
}

}  // namespace

Dx9Overlay::Dx9Overlay(Dx9GpuDevice& device) : device_(device), frames_(device) {}

platform::Locked<DisplayPlane> Dx9Overlay::Plane() const { return device_.Get<DisplayPlane>(); }
platform::Locked<OverlayMirror> Dx9Overlay::Mirror() const { return device_.Get<OverlayMirror>(); }

Dx9Overlay::~Dx9Overlay() {
    if (!Hide()) Plane()->GiveUp();
}

platform::Mutex& Dx9Overlay::CallLock(GpuDevice& device) { return device.Get<LeftOverlay>().lock; }

bool Dx9Overlay::IsPlaneFree(GpuDevice& device) {
    const std::scoped_lock lock(CallLock(device));
    const auto plane = device.Get<DisplayPlane>();
    const Ref<Dx9Overlay> left = device.Get<LeftOverlay>().overlay;
    if (left && left->Hide()) HostedObjects::Take<Dx9Overlay>(left.GetTicket());
    return plane->IsFree();
}

void Dx9Overlay::HideLater() { device_.Get<LeftOverlay>().overlay = this; }

Status Dx9Overlay::Show(uint32_t displaySource, const HostOverlayPicture& picture) {
    displaySource_ = displaySource;
    picture_ = picture;
    // Features must not change while the picture is prepared. The pause is locked before the plane, which is
    // held from here on.
    const BlitPause pause(device_);
    const auto plane = Plane();
    if (!plane->IsFree()) return Status::Failed;
    const Status status = Begin();
    if (status != Status::Ok) Hide();
    return status;
}

/// Makes the plane's surfaces, and shows `picture_` on one.
Status Dx9Overlay::Begin() {
    Dx9VideoSurface* const surface =
        Dx9VideoSurface::FindForGpu(device_, picture_.resource, picture_.subresource);
    if (!surface) return Status::Failed;
    Mirror()->Begin(*surface);
    if (const Status status = Plane()->CreateForHost(surface->GetFormat()); status != Status::Ok)
        return status;
    usesPlane_ = true;
    SetPlace(picture_);
    Plane()->AcquireNext(backBuffer_);
    Plane()->SetSourceId(displaySource_);
    SetColorKeys(picture_);
    const Status status = Present(backBuffer_, /*isNext=*/true, picture_.resource, picture_.subresource);
    if (status != Status::Ok) return status;
    return Plane()->Show(backBuffer_) == Answer::Done ? Status::Ok : Status::Failed;
}

/// Shows a picture whose place, source rectangle or colour keys may differ from those of the last one.
Status Dx9Overlay::Update(const HostOverlayPicture& picture) {
    // If the display refuses to hide the plane, the picture is clipped at the old edge.
    if (IsBeyondPlane(picture)) Hide();
    if (!usesPlane_) return Show(displaySource_, picture);
    picture_ = picture;
    const std::array last{destination_, source_};
    SetPlace(picture);
    isMoved_ |= last != std::array{destination_, source_};
    SetColorKeys(picture);
    frames_.Restart();  // another video may begin, with which the last pictures mustn't be blended
    return Flip(picture.resource, picture.subresource);
}

/// Shows the next picture at the same place. `fields` says which field of it, if it is interlaced.
Status Dx9Overlay::Flip(HostHandle resource, uint32_t subresource, uint32_t fields) {
    picture_.resource = resource;
    picture_.subresource = subresource;
    if (!usesPlane_) return Show(displaySource_, picture_);
    const BlitPause pause(device_);
    size_t next = backBuffer_;
    const bool isNext = Plane()->AcquireNext(next);
    // If the display still uses all surfaces, the picture is skipped. After a move it is drawn over the last
    // one instead, which was drawn for the old place. Not so if the plane moves with a queued flip
    // (`FlipsWithoutCallback`), and thus still shows the old place.
    const bool replacesLast = !isNext && isMoved_ && !Plane()->FlipsWithoutCallback();
    if (isNext || replacesLast) {
        const Status status = Present(next, isNext, resource, subresource, fields);
        if (status != Status::Ok) return status;
        backBuffer_ = next;
        isMoved_ = false;
    }
    return Plane()->Flip(backBuffer_) == Answer::Done ? Status::Ok : Status::Failed;
}

bool Dx9Overlay::Hide() {
    const auto plane = Plane();
    if (!usesPlane_) return true;
    Mirror()->Hide();
    if (plane->Hide() != Answer::Done) return false;
    usesPlane_ = false;
    plane->Release();
    return true;
}

/// Whether the plane doesn't cover the picture's new place, as displays have grown since the plane was made.
bool Dx9Overlay::IsBeyondPlane(const HostOverlayPicture& picture) const {
    const auto ring = Plane();
    const VideoSurface* const plane = ring->GetBuffer(0);
    const DisplaySize display = InfoOf(device_).GetMaxTargetSize();
    const auto isBeyond = [](int32_t end, uint32_t size, uint32_t now) {
        return size < now && end > static_cast<int32_t>(size);
    };
    return plane && (isBeyond(picture.destination.right, plane->GetWidth(), display.width) ||
                     isBeyond(picture.destination.bottom, plane->GetHeight(), display.height));
}

/// Sets source and destination of the next pictures, clipped to the display.
void Dx9Overlay::SetPlace(const HostOverlayPicture& picture) {
    const auto plane = Plane();
    destination_ = ToSurfaceRect(picture.destination);
    source_ = ToSurfaceRect(picture.source);
    if (const VideoSurface* const display = plane->GetBuffer(0)) {
        Clip(destination_.left, destination_.right, source_.left, source_.right, 0,
             static_cast<float>(display->GetWidth()));
        Clip(destination_.top, destination_.bottom, source_.top, source_.bottom, 0,
             static_cast<float>(display->GetHeight()));
    }
    plane->SetRects(destination_);
}

void Dx9Overlay::SetColorKeys(const HostOverlayPicture& picture) {
    const auto plane = Plane();
    plane->SetSourceColorKey(KeyIf(picture.flags & picture.kSourceKey, picture.sourceKey));
    plane->SetDestColorKey(KeyIf(picture.flags & picture.kDestinationKey, picture.destinationKey));
}

/// Draws the picture on a surface of the plane, and submits the commands. `isNext`: the surface isn't shown
/// yet, so its flip is queued after them. Fails if commands were lost.
Status Dx9Overlay::Present(size_t buffer, bool isNext, HostHandle resource, uint32_t subresource,
                           uint32_t fields) {
    using Request = HostFlipOverlayRequest;
    const auto plane = Plane();
    Dx9VideoSurface* const source = Dx9VideoSurface::FindForGpu(device_, resource, subresource);
    VideoSurface* const target = plane->GetBuffer(buffer);
    if (!source || !target) return Status::Failed;
    NoteChromaSiting(*source);
    const CommandLossWatch watch;
    VideoSurface* picture = source;
    // Graphics have no fields, whatever the application says.
    const bool isField =
        (fields & (Request::kEvenField | Request::kOddField)) != 0 && !IsRgb(source->GetFormat());
    if (!isField) frames_.EndFields();
    Status status = isField ? frames_.MakeFrame(picture, (fields & Request::kOddField) != 0) : Status::Ok;
    // Only RGB and deinterlaced NV12 may be blended with the last picture.
    if (status == Status::Ok &&
        (IsRgb(picture->GetFormat()) || (isField && IsNv12Layout(picture->GetFormat()))))
        status = frames_.Smooth(picture);
    if (status == Status::Ok && !IsEmpty(destination_)) status = Copy(*target, *picture);
    status = watch.FailIfLost(status);
    if (status == Status::Ok) Mirror()->Show(*picture);
    if (status == Status::Ok && isNext && plane->QueueFlip(buffer) != Answer::Done) status = Status::Failed;
    if (!isNext) device_.MainWriter()->SubmitCommitted();
    if (status != Status::Ok) frames_.Restart();      // their history may lack this picture
    DispatcherOf(device_).HandleQueuedEventsAsync();  // the host's events waited until the picture was drawn
    return status;
}

/// Scales and converts the picture to the plane's surface, up to standard definition with four taps, and NV12
/// that becomes RGB with the filter for video. Larger pictures are only scaled bilinearly.
Status Dx9Overlay::Copy(VideoSurface& target, VideoSurface& source) const {
    constexpr uint32_t kStandardDefinition = 768 * 576;
    const bool fourTaps =
        source.GetWidth() * source.GetHeight() <= kStandardDefinition && !destination_.HasSizeOf(source_);
    const auto parts = device_.Get<BlitResources>();
    const VideoScaler videoScaler{parts->scaler,
                                  {.filtersUnscaled = true}};  // also if only the clipped sizes differ
    const bool usesVideoScaler =
        fourTaps && source.GetFormat() == SurfaceFormat::NV12 && IsRgb(target.GetFormat());
    // The unclipped rectangles: the filters also read what lies beyond the display's edges.
    return BlitSurface(target, source, ToSurfaceRect(picture_.destination), ToSurfaceRect(picture_.source),
                       {.fourTaps = fourTaps, .videoScaler = usesVideoScaler ? &videoScaler : nullptr});
}

}  // namespace mmd
