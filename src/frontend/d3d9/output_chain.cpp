#include "frontend/d3d9/output_chain.h"

#include <utility>

#include "frontend/d3d9/dx9_device.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "platform/clock.h"

namespace mmd {
namespace {

using enum CompositionResult;
using Answer = DisplayPlane::Answer;

constexpr uint32_t kReserve = 2;  // the frame that is shown, and the one that is drawn

CompositionResult ResultOf(Answer answer) {
    return answer == Answer::Done      ? Ok
           : answer == Answer::Busy    ? Busy
           : answer == Answer::Waiting ? Waiting
                                       : Refused;
}

}  // namespace

OutputChain::OutputChain(Dx9GpuDevice& device) : device_(device) {}

OutputChain::~OutputChain() { Close(); }

platform::Locked<DisplayPlane> OutputChain::Plane() const { return device_.Get<DisplayPlane>(); }

CompositionResult OutputChain::Open(const OutputChainRequest& request) {
    request_ = request;
    const CompositionResult result = Begin();
    isOpen_ = result == Ok;
    return result;
}

void OutputChain::FollowDisplay() {
    const auto display = InfoOf(device_).GetDisplayTarget(request_.display);
    const bool isSame = display && display->width == display_.width && display->height == display_.height &&
                        display->rotation == display_.rotation;
    if (!isOpen_ || (isSame && length_ != 0)) return;
    const auto plane = Plane();
    if (length_ != 0) {
        if (plane->Hide() != Answer::Done) return;
        plane->Release();
        length_ = 0;
        leftOut_ += std::exchange(queued_, 0);  // `Present` passes over these frames
    }
    Begin();  // if it fails, `length_` stays 0, and the next frame tries again
}

/// Makes the plane's surfaces in the display's present size. Fails if something else has the plane.
CompositionResult OutputChain::Begin() {
    const auto plane = Plane();
    // There is only one plane. If it has surfaces, something else is going to show it.
    if (!plane->IsFree() || plane->GetBufferCount() != 0) return NoRoom;
    // With `tenBits`, AYUV8888 has ten bits for each component. `FieldPairs` gives each eye its own surface.
    const PlaneRequest ring{.format = request_.isDeep ? SurfaceFormat::AYUV8888 : SurfaceFormat::XRGB8888,
                            .fewestSurfaces = 3,  // one is shown, one waits, one is drawn
                            .mode = request_.hasPairs ? PlaneMode::FieldPairs : PlaneMode::Immediate,
                            .tenBits = request_.isDeep};
    if (plane->CreateForSource(request_.display, ring) != Status::Ok) return NoRoom;
    display_ = InfoOf(device_).GetDisplayTarget(request_.display).value_or(DisplayTarget{});
    length_ = static_cast<uint32_t>(plane->GetBufferCount());
    write_ = read_ = queued_ = 0;
    shownPlace_.reset();
    plane->SetSourceId(request_.display);
    plane->SetDestColorKey(HostColorKey{request_.desktopKey, request_.desktopKey});
    plane->SetSourceColorKey({});
    return Ok;
}

void OutputChain::Close() {
    isOpen_ = false;
    leftOut_ = 0;
    if (std::exchange(length_, 0) == 0) return;
    Plane()->GiveUp();
    queued_ = 0;
}

uint32_t OutputChain::MostQueued() const { return length_ > kReserve ? length_ - kReserve : 0; }

VideoSurface* OutputChain::NextSurface(bool second) const {
    return queued_ < MostQueued() ? Plane()->GetBuffer(write_, second) : nullptr;
}

void OutputChain::SetPicture(const SurfaceRect& place, const OverlayPresentation& presentation) {
    frames_[write_] = {place, presentation};
}

CompositionResult OutputChain::Queue() {
    if (Plane()->QueueFlip(write_) != Answer::Done) return Refused;
    write_ = (write_ + 1) % length_;
    ++queued_;
    return Ok;
}

CompositionResult OutputChain::Present(CompositionPresentation& presentation) {
    constexpr uint32_t kMostTries = 500;  // half a second
    if (presentation.size != sizeof(presentation)) return Invalid;
    CompositionResult result = Refused;
    if (queued_ != 0) {
        result = ShowNext(request_.neverWaits ? 1 : kMostTries);
    } else if (leftOut_ != 0) {
        --leftOut_;  // the frame was dropped for a changed display
        result = Ok;
    }
    presentation = {.queuedFrames = queued_};
    if (result == Ok && request_.tellsFlips) presentation.flip = Plane()->GetFlipValue();
    return result;
}

CompositionResult OutputChain::WaitIdle() {
    constexpr uint32_t kMostTries = 10'000;  // ten seconds, in case the display hangs
    if (!IsOpen()) return Refused;
    while (queued_ != 0) {
        const CompositionResult result = ShowNext(kMostTries);
        if (result != Ok) return result;
    }
    return Ok;
}

/// Shows the next frame, and asks the display up to `mostTries` times, once in a millisecond. A frame that
/// isn't shown stays the next one.
CompositionResult OutputChain::ShowNext(uint32_t mostTries) {
    constexpr platform::ms kPoll{1};
    const Frame& frame = frames_[read_];
    if (shownPlace_ != frame.place) Plane()->SetRects(frame.place);
    shownPlace_ = frame.place;
    if (!Plane()->IsShown() && Plane()->Show(read_) != Answer::Done) return Refused;
    CompositionResult result = Busy;
    for (uint32_t i = 0; i < mostTries; ++i) {
        if (i != 0) platform::Sleep(kPoll);
        result = ResultOf(Plane()->Flip(read_, frame.presentation));
        if (result != Busy && result != Waiting) break;
    }
    if (result != Ok) return result;
    read_ = (read_ + 1) % length_;
    --queued_;
    return Ok;
}

}  // namespace mmd
