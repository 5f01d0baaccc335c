#include "frontend/d3d9/display_plane.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "gpu/command_scope.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "services/escape_block.h"

// The host is the driver's Direct3D 9 part. Escapes are messages that it sends on to the kernel-mode driver.

namespace mmd {
namespace {

/// Calls one of the host's overlay callbacks. Returns false if it fails or is missing.
template <typename Record>
bool CallHost(MmdllHostRecord::OverlayCall call, const GpuDevice& device, Record& record) {
    return call && call(device.HostDevice(), &record) == 0;
}

template <typename T>
std::array<uint32_t, sizeof(T) / sizeof(uint32_t)> DwordsOf(const T& record) {
    return std::bit_cast<std::array<uint32_t, sizeof(T) / sizeof(uint32_t)>>(record);
}

/// For requests to show, move, flip or hide the plane, which reach the driver through the host. All set this
/// flag, except flips in other modes than `PlaneMode::InStream`. Only the host knows what it means.
constexpr EscapeOptions kWithFlag{.flag = true};

uint32_t PitchInDwords(const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R8G8B8A8); }

/// Translates why the driver hasn't flipped. Whether it has locked the plane for a moment or earlier flips
/// are pending (`kFull`), the caller has to try again later.
DisplayPlane::Answer ReadBusy(uint32_t busy) {
    if (busy & OverlayFlipAnswer::kLocked) return DisplayPlane::Answer::Busy;
    if (busy & OverlayFlipAnswer::kWaiting) return DisplayPlane::Answer::Waiting;
    return busy & OverlayFlipAnswer::kFull ? DisplayPlane::Answer::Busy : DisplayPlane::Answer::Failed;
}

}  // namespace

uint32_t DisplayPlane::GetOverlayFourcc(SurfaceFormat format) {
    using enum SurfaceFormat;
    using Code = std::pair<SurfaceFormat, uint32_t>;
    constexpr Code kCodes[] = {
        {RGB565, 2},  // the driver has numbers for formats without a four-character code
        {ARGB1555, 3},
        {AYUV2101010, 0x2AAA},
        {NV12, Fourcc("NV12")},
        {YV12, Fourcc("YV12")},
        {YUY2, Fourcc("YUY2")},
        {UYVY, Fourcc("UYVY")},
        {AYUV8888, Fourcc("AYUV")},
        {EAPI, Fourcc("EAPI")},  // no surface is made in this format, of which only the code is known
        {P010, Fourcc("P010")},
    };
    const auto* const code = std::ranges::find(kCodes, format, &Code::first);
    // All other formats get the library's own number, such as 1 for XRGB8888.
    return code != std::end(kCodes) ? code->second : static_cast<uint32_t>(format);
}

// The ring: the surfaces that the plane shows in turn.

Status DisplayPlane::Create(const PlaneRequest& request) {
    // First hide the plane if an earlier user has given it up, and the display refused to hide it.
    if (isHideDue_ && !IsFree()) return Status::Failed;
    PlaneRequest ring = request;
    ring.isShown = isShown_;  // surfaces on the display aren't replaced
    const Status status = plane_.Create(ring);
    if (status != Status::Ok) return status;
    ++uses_;
    mode_ = request.mode;
    isHdr_ = request.tenBits;
    sentColors_ = {};
    using Record = OverlayAbilitiesRecord;
    // The driver expects 12, which is also the `kind` of an `OverlayFlipRecord`.
    if (const auto answer = Ask<Record>(device_, driver_escape::kOverlayAbilities, Record{.reserved4 = 12}))
        abilities_ = answer->abilities;
    return Status::Ok;
}

Status DisplayPlane::CreateForSource(uint32_t sourceId, PlaneRequest request) {
    constexpr uint32_t kFirst = 0xFFFFFFFF;
    const auto target = InfoOf(device_).GetDisplayTarget(sourceId != kFirst ? sourceId : 0);
    if (!target) return Status::Failed;
    request.width = target->width;
    request.height = target->height;
    request.desktopBits = target->bitsPerPixel;
    return Create(request);
}

Status DisplayPlane::CreateForHost(SurfaceFormat format) {
    const DisplaySize size = InfoOf(device_).GetMaxTargetSize();
    return Create({.format = format,
                   .width = size.width,
                   .height = size.height,
                   .fewestSurfaces = 3,  // one is shown, one waits, one is drawn
                   .mode = PlaneMode::Host});
}

void DisplayPlane::Release() {
    if (uses_ != 0 && --uses_ == 0) plane_.Release();
}

/// The driver knows the last flip that the display has done. If it doesn't answer, the surface counts as
/// free, so that the video goes on.
bool DisplayPlane::AcquireNext(size_t& buffer) const {
    const OverlayFlipsQuestion question{.isUnderlay = mode_ == PlaneMode::Underlay};
    const auto answer = Ask<OverlayFlipsAnswer>(device_, driver_escape::kFlipsDone, question);
    const auto pending = answer ? static_cast<int32_t>(state_.flip - answer->flip) : int32_t{0};
    const size_t count = GetBufferCount();
    if (count == 0 || pending >= static_cast<int32_t>(count) - 1) return false;
    buffer = (buffer + 1) % count;
    return true;
}

// State of the plane.

void DisplayPlane::SetRects(const SurfaceRect& destination) {
    state_.destination = {static_cast<int32_t>(destination.left), static_cast<int32_t>(destination.top),
                          static_cast<int32_t>(destination.right), static_cast<int32_t>(destination.bottom)};
    state_.changes |= OverlayState::kDestination;
}

void DisplayPlane::SetDestColorKey(std::optional<HostColorKey> key) {
    const auto [low, high] = key.value_or(HostColorKey{state_.destinationKeyLow, state_.destinationKeyHigh});
    if (state_.destinationKeyOn == key.has_value() && state_.destinationKeyLow == low &&
        state_.destinationKeyHigh == high)
        return;
    state_.destinationKeyOn = key.has_value();
    state_.destinationKeyLow = low;
    state_.destinationKeyHigh = high;
    state_.changes |= OverlayState::kDestinationKey;
}

void DisplayPlane::SetSourceColorKey(std::optional<HostColorKey> key) {
    const auto [low, high] = key.value_or(HostColorKey{state_.sourceKeyLow, state_.sourceKeyHigh});
    if (state_.sourceKeyOn == key.has_value() && state_.sourceKeyLow == low && state_.sourceKeyHigh == high)
        return;
    state_.sourceKeyOn = key.has_value();
    state_.sourceKeyLow = low;
    state_.sourceKeyHigh = high;
    state_.changes |= OverlayState::kSourceKey;
}

/// Takes over format, size and memory layout of the surface that is shown next.
void DisplayPlane::Describe(const VideoSurface& surface) {
    constexpr uint32_t kTileShapeBits = 0x7FFFFF00;
    const HwSurface& plane = *surface.MainPlane();
    state_.changes |= OverlayState::kPicture;
    state_.format = GetOverlayFourcc(surface.GetFormat());
    state_.width = surface.GetWidth();
    state_.height = surface.GetHeight();
    state_.pitch = PitchInDwords(plane);
    // The display gets the host's codes for the shape of tiles (`layoutWordA`) without the highest bit, and
    // with the tile mode in place of the lowest byte.
    state_.layout = (plane.GetHostTileMode() & 0xFF) | (plane.layoutWordA & kTileShapeBits);
}

/// `flag` says who shows the plane.
OverlayDescription DisplayPlane::MakeDescription(OverlayDescription::Flags flag) const {
    return {.sourceKeyOn = state_.sourceKeyOn,
            .sourceKeyHigh = state_.sourceKeyHigh,
            .sourceKeyLow = state_.sourceKeyLow,
            .destinationKeyOn = state_.destinationKeyOn,
            .destinationKeyHigh = state_.destinationKeyHigh,
            .destinationKeyLow = state_.destinationKeyLow,
            .format = state_.format,
            .width = state_.width,
            .height = state_.height,
            .pitch = state_.pitch,
            .flags = state_.flags | flag,
            .layout = state_.layout};
}

HostOverlayInfo DisplayPlane::MakeInfo(const VideoSurface& surface,
                                       const OverlayDescription& description) const {
    return {.allocation = surface.AllocationNumber(),
            .destination = state_.destination,
            .source = state_.destination,  // pictures are drawn at the place where the display shows them
            .description = &description};
}

// Showing.

/// Has the host or the driver begin to show the plane, with the ring's surface `buffer` on it.
DisplayPlane::Answer DisplayPlane::Show(size_t buffer) {
    const VideoSurface* const surface = GetBuffer(buffer);
    if (!surface) return Answer::Failed;
    Describe(*surface);
    if (IsHostMode()) {
        const OverlayDescription description = MakeDescription(OverlayDescription::kShownByHost);
        HostCreateOverlayRecord record{.displaySource = state_.displaySource,
                                       .info = MakeInfo(*surface, description)};
        if (record.info.allocation == 0 || !CallHost(Host().HostCreateOverlay, device_, record))
            return Answer::Failed;
        // The host now knows the picture's format and size, so the next flip needn't report them as changed.
        // The driver isn't told by `changes`, but by a flag of its own (`kFormatChanged`).
        state_.changes &= ~uint32_t{OverlayState::kPicture};
        hostOverlay_ = record.overlay;
    } else {
        const OverlayShowEscape request{.displaySource = state_.displaySource,
                                        .destination = state_.destination,
                                        .source = state_.destination,  // as in `MakeInfo`
                                        .description = MakeDescription(OverlayDescription::kShownByDriver)};
        if (!Ask<OverlayFlipAnswer>(device_, request.kCode, request, kWithFlag)) return Answer::Failed;
    }
    isShown_ = true;
    isMoveDue_ = false;
    return Answer::Done;
}

DisplayPlane::Answer DisplayPlane::Hide() {
    if (!isShown_) return Answer::Done;
    if (IsHostMode()) {
        HostDestroyOverlayRecord record{hostOverlay_};
        // Where the host has no such call, the overlay ends with its surfaces.
        const auto destroy = Host().HostDestroyOverlay;
        if (destroy && !CallHost(destroy, device_, record)) return Answer::Failed;
        state_.flip = 0;  // the host counts the flips of the next overlay from the start
    } else {
        const EscapeBlock<32> request{32};  // only its own size, in bytes
        if (!Ask<OverlayFlipAnswer>(device_, driver_escape::kHideOverlay, request, kWithFlag))
            return Answer::Failed;
    }
    isShown_ = false;
    return Answer::Done;
}

void DisplayPlane::GiveUp() {
    isHideDue_ = Hide() != Answer::Done;
    if (!isHideDue_) Release();
}

bool DisplayPlane::IsFree() {
    if (isHideDue_) GiveUp();
    return !isShown_;
}

DisplayPlane::Answer DisplayPlane::UpdatePosition(size_t buffer) {
    if (FlipsWithoutCallback())
        return Answer::Done;  // `QueueFlip` has written the position after the picture
    const VideoSurface* const surface = GetBuffer(buffer);
    if (!surface) return Answer::Failed;
    if (IsHostMode()) {
        const OverlayDescription description = MakeDescription(OverlayDescription::kShownByHost);
        HostUpdateOverlayRecord record{.overlay = hostOverlay_, .info = MakeInfo(*surface, description)};
        const bool isKnown = record.info.allocation != 0;
        return isKnown && CallHost(Host().HostUpdateOverlay, device_, record) ? Answer::Done : Answer::Failed;
    }
    const OverlayMoveEscape request{.flip = lastFlips_[buffer],  // number of the picture that is shown there
                                    .destination = state_.destination,
                                    .description = MakeDescription(OverlayDescription::kShownByDriver)};
    const auto answer = Ask<OverlayFlipAnswer>(device_, request.kCode, request, kWithFlag);
    return answer ? Answer::Done : Answer::Failed;
}

// Flips.

/// Writes the flip's number, or all of the plane's state, after the commands that draw the picture, and
/// submits them. The display thus notices when the GPU has finished the picture. If commands were lost, the
/// next flip, which has another number, reports the same changes again.
DisplayPlane::Answer DisplayPlane::QueueFlip(size_t buffer) {
    constexpr uint32_t kMostDwords = 512;  // of the commands that are written here
    const VideoSurface* const surface = GetBuffer(buffer);
    if (!surface) return Answer::Failed;
    ++state_.flip;
    const uint32_t changes = state_.changes;
    const CommandLossWatch watch;
    const auto writer = device_.MainWriter();
    writer->BeginCommands(kMostDwords, /*wantPreamble=*/false);
    if (FlipsWithoutCallback()) {
        WriteFlipData(*surface->MainPlane());
    } else {
        WriteFlipMarker(*surface->MainPlane());
    }
    writer->EndCommands();
    writer->SubmitCommitted();
    if (const VideoSurface* const second = GetBuffer(buffer, /*second=*/true)) {
        writer->BeginCommands(kMostDwords, /*wantPreamble=*/false);
        // Only the host knows what the last value means, which is 1 for each surface of the second eye.
        second->MainPlane()->NotifyHost(state_.flip, field::kFlip, /*lastValue=*/1);
        writer->EndCommands();
        writer->SubmitCommitted();
    }
    if (watch.FailIfLost(Status::Ok) != Status::Ok) {
        state_.changes |= changes;
        return Answer::Failed;
    }
    lastFlips_[buffer] = state_.flip;
    return Answer::Done;
}

/// Writes the plane's state after the picture's commands, as data that the GPU skips, in the form that the
/// display can take. `NotifyHost` writes a reference to the surface that carries a number for the host. By
/// these references the host finds the data, so they need exactly the numbers here, in this order.
void DisplayPlane::WriteFlipData(const HwSurface& plane) {
    const auto writer = device_.MainWriter();
    if (abilities_ & OverlayAbilitiesRecord::kTakesRecords) {
        plane.NotifyHost(1, field::kFlipRecord, 0);
        plane.NotifyHost(0, field::kFlipRecord, 0);
        writer->WriteNopData(0, DwordsOf(OverlayFlipRecord{.state = state_}));
    } else {
        plane.NotifyHost(12, field::kFlipState, 0);
        writer->WriteNopData(0, DwordsOf(state_));
    }
    state_.changes = 0;
}

/// Ends the picture's commands with a reference to the surface, which tells the display the flip's number. If
/// the driver shows the plane, and finds flips in the commands (`FlipsCarryState`), it also gets a bit that
/// stands for the display. Only the first six displays can have an overlay.
void DisplayPlane::WriteFlipMarker(const HwSurface& plane) {
    constexpr uint32_t kFirstDisplay = 0x40;  // the bit of display 0; the next ones follow
    uint32_t kind = field::kFlip, display = 0;
    if (IsHostMode()) {
        kind = field::kHostFlip;
    } else if (mode_ == PlaneMode::Underlay) {
        kind = field::kUnderlayFlip;
    } else if (FlipsCarryState()) {
        display = kFirstDisplay << (state_.displaySource & 31);
    }
    plane.NotifyHost(state_.flip, kind, display);
}

/// Shows another surface on the plane. If its rectangle or colour keys have changed, it is moved first:
///
///     the host has moved the plane        it shows the surface already, so no flip follows
///     a new move is refused               returns that failure, and the next flip repeats the move
///     the repeated move is refused again  flips all the same, so that the video goes on at the old place
DisplayPlane::Answer DisplayPlane::Flip(size_t buffer, const OverlayPresentation& presentation) {
    constexpr uint32_t kMoved =
        OverlayState::kSourceKey | OverlayState::kDestinationKey | OverlayState::kDestination;
    if (FlipsWithoutCallback()) return Answer::Done;  // `QueueFlip` has written all that the host needs
    const VideoSurface* const surface = GetBuffer(buffer);
    if (!surface) return Answer::Failed;
    const bool isNewMove = (state_.changes & kMoved) != 0;
    if (isNewMove || isMoveDue_) {
        const Answer answer = UpdatePosition(buffer);
        state_.changes &= ~kMoved;
        isMoveDue_ = answer != Answer::Done;
        if (isMoveDue_ && isNewMove) return answer;
        if (!isMoveDue_ && IsHostMode()) return answer;
    }
    if (!IsHostMode()) return FlipByDriver(buffer, presentation);
    const OverlayDescription description = MakeDescription(OverlayDescription::kShownByHost);
    HostFlipOverlayRecord record{
        .overlay = hostOverlay_, .allocation = surface->AllocationNumber(), .description = &description};
    const bool isKnown = record.allocation != 0;
    return isKnown && CallHost(Host().HostFlipOverlay, device_, record) ? Answer::Done : Answer::Failed;
}

/// Has the kernel-mode driver show the surface, with its colours and HDR metadata.
DisplayPlane::Answer DisplayPlane::FlipByDriver(size_t buffer, const OverlayPresentation& presentation) {
    // `OutputChain` uses these two modes, and tries again if the display is busy. Else the driver waits.
    const bool answersBusy = mode_ == PlaneMode::Immediate || mode_ == PlaneMode::FieldPairs;
    // Surfaces of ten-bit planes are AYUV8888 for the library, but have ten bits for each component.
    const SurfaceFormat format = isHdr_ ? SurfaceFormat::AYUV2101010 : GetBuffer(buffer)->GetFormat();
    const SentColors colors{.isHdr = isHdr_,
                            .colors = isHdr_ ? SentColors::kHdr : SentColors::kSdr,
                            .format = GetOverlayFourcc(format)};
    OverlayFlipEscape request{.isHdr = colors.isHdr,
                              .colors = colors.colors,
                              .flip = lastFlips_[buffer],
                              .format = colors.format,
                              .interlaced = presentation.isInterlaced,
                              .description = MakeDescription(OverlayDescription::kShownByDriver)};
    if (answersBusy) request.flags |= request.kAnswersBusy;
    if (isHdr_) request.flags |= request.kIsHdr;
    if (colors != sentColors_) request.flags |= request.kFormatChanged;
    if (isHdr_ && presentation.metadata) {
        request.flags |= request.kHasMetadata;
        std::ranges::copy(*presentation.metadata, request.metadata);
    }
    const auto answer = Ask<OverlayFlipAnswer>(device_, request.kCode, request,
                                               mode_ == PlaneMode::InStream ? kWithFlag : EscapeOptions{});
    if (!answer) return Answer::Failed;
    sentColors_ = colors;
    flipValue_ = answer->value;
    if (answersBusy && answer->busy != 0) return ReadBusy(answer->busy);
    return answer->status == 0 ? Answer::Done : Answer::Failed;
}

}  // namespace mmd
