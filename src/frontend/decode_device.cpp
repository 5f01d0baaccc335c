#include "frontend/decode_device.h"

#include <utility>

#include "decode/decode_caps.h"
#include "gpu/command_scope.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "services/driver_escapes.h"
#include "services/escape_block.h"
#include "services/trace.h"

namespace mmd {

Status DecodeDevice::Create(const DecodeStreamInfo& info) {
    if (const Status status = session_.CreateSubmitter(info); status != Status::Ok) return status;
    return CreateCodecDecoder(info);
}

Status DecodeDevice::CreateCodecDecoder(const DecodeStreamInfo& info, bool opensStreamLater) {
    const Status status = session_.CreateDecoder(info, opensStreamLater);
    if (status != Status::Ok) TraceFailure(TraceCategory::Decoding);
    return status;
}

/// Opens the engine's stream, and returns success while a thread still creates the codec decoder. If no
/// thread can start, creates it here.
Status ThreadedDecodeDevice::Create(const DecodeStreamInfo& info) {
    if (const Status status = Session().CreateSubmitter(info); status != Status::Ok) return status;
    constexpr bool kOpensStreamLater = true;
    info_ = info;
    isPromised_ = isCreating_ = worker_.Start([this](ThreadControl&) {
        // Only the host's own thread may submit commands, which releasing a surface would do without `scope`.
        const MakesSurfacesOnly scope;
        CreateCodecDecoder(info_, kOpensStreamLater);
    });
    return isCreating_ ? Status::Ok : CreateCodecDecoder(info);
}

void ThreadedDecodeDevice::Destroy() {
    worker_.Stop();
    isPromised_ = isCreating_ = false;
    session_.Destroy();
}

DecodeSession& ThreadedDecodeDevice::Session() {
    if (!isPromised_) return session_;
    if (std::exchange(isCreating_, false)) worker_.Stop();
    if (!session_.IsInitialized()) {
        // The thread has failed, perhaps because memory was short for a moment: try again.
        session_.Destroy();
        if (DecodeDevice::Create(info_) != Status::Ok) return session_;  // the next call tries again
    }
    isPromised_ = false;
    if (marksDecoded_) session_.SetMarkDecoded(*marksDecoded_);
    if (notifiesHost_) session_.SetHostNotify(*notifiesHost_);
    return session_;
}

/// Options don't wait for the thread: `Session` sets them later.
Status ThreadedDecodeDevice::SetMarkDecoded(bool mark) {
    if (!isPromised_) return session_.SetMarkDecoded(mark);
    marksDecoded_ = mark;
    return Status::Ok;
}

Status ThreadedDecodeDevice::SetHostNotify(bool notify) {
    if (!isPromised_) return session_.SetHostNotify(notify);
    notifiesHost_ = notify;
    return Status::Ok;
}

Status ThreadedDecodeDevice::EndFrame() {
    const Status status = Session().EndFrame();
    if (framesAwaited_ < environment_.caps.GetStartupSyncFrames()) {
        WaitForOutput();
        ++framesAwaited_;
    }
    return status;
}

void ThreadedDecodeDevice::WaitForOutput() {
    if (VideoSurface* const output = session_.GetOutputSurface()) WaitUntilIdle(*output);
}

bool ForbidsDecoding(DriverEscapes& driver) {
    // Requests without parameters have only the first 20 bytes of the frame (`DriverRequestFrame::kShort`).
    using Answer = DecodePermissionAnswer;
    const auto answer = Ask<Answer>(driver, DriverRequest<20>(driver_request::kDecodePermission));
    return answer && answer->isValid & 1 && (answer->forbidden & Answer::kForbidden) == Answer::kForbidden;
}

}  // namespace mmd
