#include "decode/codecs/jpeg_decode_submitter.h"

#include <utility>

#include "decode/decode_caps.h"
#include "decode/decode_submission.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "services/trace.h"

namespace mmd {
namespace {

Status ReadMessage(VideoSurface& message, JpegPicture& picture) {
    SurfaceLock lock(message, VideoSurface::kDoNotFlush);
    picture = JpegPicture::FromMessage(lock.Bytes());
    return lock.Unlock();
}

}  // namespace

JpegDecodeSubmitter::JpegDecodeSubmitter(const DecodeEnvironment& environment)
    : EngineSubmitter(environment, environment.caps.Has(DecodeFeature::SecondEngine) ? EngineKind::NewJpeg
                                                                                     : EngineKind::Jpeg) {}

/// Has the engine decode a picture into its target. Fails if the CPU has locked the target. Messages that
/// aren't for a picture, but open or close the stream, are ignored.
Status JpegDecodeSubmitter::Submit(const DecodeSubmission& submission, bool isPicture) {
    VideoSurface* const message = submission[DecodeBuffer::Message];
    if (!IsInitialized() || !message) return Status::Failed;
    if (!isPicture) return Status::Ok;
    JpegPicture picture;
    if (const Status status = ReadMessage(*message, picture); status != Status::Ok) return status;
    VideoSurface* const target = submission[DecodeBuffer::Target];
    if (!target) return Status::Ok;  // there is nothing to decode into
    if (IsLockedByCpu(target)) return Status::Failed;
    // Another stream may have made a CPU-readable copy of the target. It won't be valid any more.
    target->SetCpuPicture(nullptr);

    // Tools tell by the tag what a job does.
    const uint32_t tag = environment_.caps.Has(DecodeFeature::NewerJobTags) ? pass_tag::kDecodeJpegNewer
                                                                            : pass_tag::kDecodeJpeg;
    const auto writer = Writer();  // keeps it locked from the first command until `RunJob` submits them
    const Status status =
        RunJob(WriteJob(submission, picture), tag, {&target, 1}, submission[DecodeBuffer::Bitstream]);
    if (status == Status::Ok) MarkTarget(*target);
    return status;
}

/// Writes the engine's commands without submitting them. False if a buffer has no memory, or space runs out.
bool JpegDecodeSubmitter::WriteJob(const DecodeSubmission& submission, const JpegPicture& picture) const {
    constexpr uint32_t kBudget = 200;  // dwords that the commands may take
    const auto writer = Writer();
    writer->BeginCommands(kBudget, /*wantPreamble=*/true);
    VideoSurface* const bitstream = submission[DecodeBuffer::Bitstream];
    VideoSurface& target = *submission[DecodeBuffer::Target];
    const HwSurface* const source = bitstream ? EnginePlane(*bitstream) : nullptr;
    const HwSurface* const destination = EnginePlane(target);
    if (!source || !destination || !writer->EnsureRoom(kBudget)) return false;
    source->ProgramJpegEngine(JpegUse::Bitstream, submission.bitstreamOffset, picture);
    destination->ProgramJpegEngine(JpegUse::Picture, 0, picture);
    return true;
}

/// With an external target, there are no CPU-readable copies. Ends a request for them, and logs that.
Status JpegDecodeSubmitter::SetExternalTarget(bool external) {
    const Status status = EngineSubmitter::SetExternalTarget(external);
    if (status == Status::Ok && external && std::exchange(wantsCopies_, false)) {
        TraceFailure(TraceCategory::JpegDecoding);
    }
    return status;
}

/// Accepts a request for CPU-readable copies unless it asks for a fixed size without giving one. As there
/// will be no copies, the pitch stays as the caller has set it.
Status JpegDecodeSubmitter::ConfigureIntermediateSurfaces(const IntermediateRequest& request,
                                                          uint32_t& /*pitch*/) {
    if (HasExternalTarget()) return Status::Failed;
    wantsCopies_ = request.HasTargetSize() || (request.width != 0 && request.height != 0);
    return wantsCopies_ ? Status::Ok : Status::Failed;
}

}  // namespace mmd
