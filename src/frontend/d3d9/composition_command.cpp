#include "frontend/d3d9/composition_command.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/host_picture.h"
#include "frontend/host_result.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/traced.h"
#include "videoproc/frames/caps/composition_caps.h"

namespace mmd {
namespace {

/// The record in a call, or the one `offset` bytes further on.
template <typename Record>
Record& At(CompositionCall& call, size_t offset = 0) {
    return *reinterpret_cast<Record*>(call.record.data() + offset);
}

}  // namespace

CompositionCommand::CompositionCommand(Dx9GpuDevice& device)
    : ExtensionDevice(device), session_(device), overlay_(device), display_(device) {}

uint32_t CompositionCommand::Execute(const HostExtensionBlit& blit) try {
    auto* const call = static_cast<CompositionCall*>(blit.data);
    // A call of another size has another layout: it succeeds, but nothing is written to it.
    if (call && call->size == sizeof(*call)) {
        call->result = CompositionResult::NoRoom;  // stays if memory runs out
        call->result = Run(*call, blit);
    }
    return host_result::kOk;
} catch (const std::bad_alloc&) {
    session_.FailFrame();
    return host_result::kOutOfMemory;
}

/// Finds the surfaces of the blit's samples, and passes them to the function that the call wants.
CompositionResult CompositionCommand::Run(CompositionCall& call, const HostExtensionBlit& blit) {
    using enum CompositionFunction;
    const std::span<VideoSurface*> found = SurfacesOf(blit);
    const auto pictures = found.first(std::min<size_t>(found.size(), CompositionStreams::kMost));
    for (VideoSurface* const picture : pictures)
        if (picture) NoteChromaSiting(*picture);
    switch (call.function) {
        case QueryCaps: return Describe(At<CompositionQuery>(call));
        case CompositionFunction::Open:
            return OpenSession(At<CompositionOpening>(call),
                               At<CompositionOpened>(call, sizeof(CompositionOpening)));
        case CompositionFunction::SetOutput: {
            // The record's number for the surface only says whether there is one: it comes with the blit.
            const auto& output = At<CompositionOutput>(call);
            return SetTarget(output, output.surface != 0 && !found.empty() ? found[0] : nullptr);
        }
        case SetStreams:
        case SetSecondStreams:
            return session_.SetStreams(At<CompositionStreams>(call),
                                       /*view=*/call.function == SetStreams ? 0 : 1, pictures);
        case CompositionFunction::Blt: return Compose(At<CompositionRequest>(call));
        case Present: return overlay_.Present(At<CompositionPresentation>(call));
        case WaitIdle: return Finish();
    }
    return CompositionResult::Invalid;
}

/// Tells the application what can be composed, and which stereo modes its display has.
CompositionResult CompositionCommand::Describe(CompositionQuery& query) {
    if (query.query != CompositionQuery::kQuery || query.caps.size != sizeof(query.caps))
        return CompositionResult::Invalid;
    query.caps = DescribeComposition(Device());
    const bool hasOverlay = (query.caps.flags & CompositionCaps::kHasOverlay) != 0;
    if (hasOverlay && query.caps.stereoModes.count != 0) ListStereoModes(Device(), query.window, query.caps);
    return CompositionResult::Ok;
}

/// Opens the session and, if the application wants it, the overlay: the display's plane for video. Some
/// stereo modes also need a display that takes a picture for each eye (`hasPairs`). If the display refuses
/// that, the overlay stays open until the application opens the session again, or destroys this device.
CompositionResult CompositionCommand::OpenSession(const CompositionOpening& opening,
                                                  CompositionOpened& opened) {
    using Opening = CompositionOpening;
    constexpr uint32_t kToOverlay = Opening::kDrawsToOverlay, kToHost = Opening::kDrawsToHostSurfaces;
    // An application chooses one of both outputs. The session refuses to open if both flags are set.
    const bool toOverlay =
        (opening.flags & (kToOverlay | kToHost)) == kToOverlay && InfoOf(Device()).Hardware().hasOverlays;
    // The session needn't know of the overlay: it draws on its surfaces as on those of an application.
    Opening adapted = opening;
    if (toOverlay) adapted.flags = (opening.flags & ~(kToOverlay | Opening::kTellsFlips)) | kToHost;
    CompositionResult result = session_.Open(adapted, opened, /*hasPairs=*/toOverlay);
    if (result != CompositionResult::Ok) return TraceRefusal(TraceCategory::VideoProcessing, result);
    overlay_.Close();
    display_.MoveTo(DisplaySourceOf(opening.window));
    if (!toOverlay) return result;
    const bool isStereo = (opening.flags & Opening::kStereo) != 0;
    const bool hasPairs = isStereo && NeedsTwoPictures(opening.stereoMode);
    // Both views of a stereo frame can only be combined into one picture in 8-bit RGB.
    isDeep_ = (!isStereo || hasPairs) && HasDeepOverlay(Device());
    result = overlay_.Open({.display = DisplaySourceOf(opening.window),
                            .desktopKey = opening.desktopKey,
                            .isDeep = isDeep_,
                            .hasPairs = hasPairs,
                            .neverWaits = (opening.flags & Opening::kNeverWaits) != 0,
                            .tellsFlips = (opening.flags & Opening::kTellsFlips) != 0});
    opened.queuedFrames = overlay_.MostQueued();
    if (result == CompositionResult::Ok && hasPairs && !display_.StartPairs())
        result = CompositionResult::Refused;
    return result;
}

/// Begins a frame on the application's surface or, while the overlay is open, on its next free one. If there
/// is none (`isFull`), the session refuses the frame. It also refuses interlaced frames, which only the
/// display can show, so it isn't told of that flag.
CompositionResult CompositionCommand::SetTarget(const CompositionOutput& output, VideoSurface* target) {
    if (!overlay_.IsOpen())
        return session_.SetOutput(output, target, {.beginsWithRed = target && target->TenBitsBeginWithRed()});
    if (output.surface != 0) return CompositionResult::Invalid;
    overlay_.FollowDisplay();
    VideoSurface *const next = overlay_.NextSurface(), *const otherEye = overlay_.NextSurface(true);
    for (VideoSurface* const picture : {next, otherEye})
        if (picture) NoteChromaSiting(*picture);
    CompositionOutput adapted = output;
    adapted.flags &= ~uint32_t{CompositionOutput::kInterlaced};
    const CompositionResult result = session_.SetOutput(
        adapted, next,
        {.second = otherEye, .rotation = overlay_.GetRotation(), .isFull = !next, .isDeep = isDeep_});
    if (result != CompositionResult::Ok) return result;
    constexpr uint32_t kFieldBits = CompositionOutput::kInterlaced | CompositionOutput::kNotInterlaced;
    OverlayPresentation presentation{.isInterlaced =
                                         (output.flags & kFieldBits) == CompositionOutput::kInterlaced};
    if (isDeep_ && (output.flags & CompositionOutput::kHasLightData) != 0 && output.lightData)
        std::memcpy(presentation.metadata.emplace().data(), output.lightData, sizeof(*presentation.metadata));
    overlay_.SetPicture(ToSurfaceRect(session_.GetPlace()), presentation);
    return result;
}

/// Composes the frame, unless the application gives it up (`kDrawsNothing`), and queues it for the overlay.
CompositionResult CompositionCommand::Compose(const CompositionRequest& request) {
    const CompositionResult result = session_.Blit(request);
    if ((request.flags & CompositionRequest::kDrawsNothing) != 0) return result;
    // The refresh rate suits the video, so it is requested even if this frame has failed.
    display_.SuitRate(session_.GetRate());
    return result == CompositionResult::Ok && overlay_.IsOpen() ? overlay_.Queue() : result;
}

/// Waits until the overlay has shown all frames. Videos that follow have nothing to do with the earlier ones.
CompositionResult CompositionCommand::Finish() {
    if (!session_.HasBegun()) return CompositionResult::Refused;
    const CompositionResult result = overlay_.WaitIdle();
    if (result == CompositionResult::Ok) session_.EndVideos();
    return result;
}

}  // namespace mmd
