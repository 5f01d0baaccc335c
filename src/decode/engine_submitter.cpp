#include "decode/engine_submitter.h"

#include "decode/decode_config.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "gpu/surface_access.h"
#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Whether the GPU has work that uses the buffer. If so, the CPU can't lock it without waiting.
bool IsInUse(VideoSurface& buffer) {
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    return SurfaceLock(buffer, kTry).Result() != Status::Ok;
}

}  // namespace

EngineSubmitter::EngineSubmitter(const DecodeEnvironment& environment, EngineKind engine)
    : environment_(environment), engine_(engine) {}

EngineSubmitter::~EngineSubmitter() {
    if (initialized_)
        TraceFailure(TraceCategory::Decoding);  // without `Release`, the engine's stream stays open
}

platform::Locked<PacketWriter> EngineSubmitter::Writer() const {
    return environment_.device.GetEngineWriter(engine_);
}

Status EngineSubmitter::Init(uint32_t& streamHandle) {
    if (initialized_) return Status::Ok;
    constexpr EngineRequest kRequest{.commandSize = 32'768, .allocationCount = 128};
    const bool isJpeg = engine_ == EngineKind::Jpeg || engine_ == EngineKind::NewJpeg;
    const auto writer = Writer();
    GpuJobContext& context = writer->Context();
    // The JPEG engine gets a new context for each stream, in case the engine hung in the old one.
    const Status status = isJpeg ? context.Reopen(kRequest, stream_) : context.Open(kRequest, stream_);
    initialized_ = status == Status::Ok;
    if (initialized_) streamHandle = stream_.handle;
    return status;
}

void EngineSubmitter::Release() {
    if (!initialized_) return;
    initialized_ = false;
    ReleaseIntermediateSurfaces();
    Writer()->Context().Close(stream_);
}

Status EngineSubmitter::SetExternalTarget(bool external) {
    if (!initialized_) return Status::Failed;
    externalTarget_ = external;
    return Status::Ok;
}

const HwSurface* EngineSubmitter::EnginePlane(VideoSurface& surface) {
    const bool isStacked = surface.GetFormat() == SurfaceFormat::NV12Stacked;
    const SurfaceView* const view = surface.GetPlane(isStacked ? PlaneRole::TopField : PlaneRole::Frame);
    return view ? view->GetPlaneResource(0) : nullptr;
}

bool EngineSubmitter::IsLockedByCpu(const VideoSurface* target) {
    const CpuPicture* const copy = target->GetCpuPicture();
    return target->IsLocked() || (copy && copy->IsLocked());
}

Status EngineSubmitter::SendRefusedWork() {
    const auto writer = Writer();
    if (writer->HasRefusedWork()) writer->SubmitCommitted();
    return writer->HasRefusedWork() ? Status::Failed : Status::Ok;
}

Status EngineSubmitter::RunJob(bool isWritten, uint32_t tag, std::span<VideoSurface* const> targets,
                               VideoSurface* fence) {
    hasRefusedWork_ = false;
    const auto writer = Writer();
    if (!isWritten || environment_.config.Tosses(DecodeConfig::kSendCommands)) {
        writer->AbortCommands();
        return isWritten ? Status::Ok : Status::Failed;
    }
    writer->TagPass(tag);
    return SendCommands(targets, fence);
}

/// Submits the writer's commands. Fails if the host loses them or refuses to run them. With the setting
/// `HWWim_Serialize`, graphics and this engine use the targets strictly in turn: graphics ends its access
/// before the job, and begins it again afterwards.
Status EngineSubmitter::SendCommands(std::span<VideoSurface* const> targets, VideoSurface* fence) {
    const auto writer = Writer();
    GpuJobContext& graphics = environment_.device.MainWriter()->Context();
    const bool serializes = SettingsOf(environment_.device).IsOn(Setting::HWWim_Serialize);
    const CommandLossWatch watch(writer->Kind());
    writer->EndCommands();
    const bool isCommitted = watch.FailIfLost(Status::Ok) == Status::Ok;  // no command is lost so far
    if (serializes)
        for (VideoSurface* const target : targets) graphics.EndAccess(SyncSide::Graphics, *target);
    {
        const SurfaceAccess access(writer->Context(), SyncSide::VideoEngines, targets);
        writer->SubmitCommitted();
        // Direct3D 11 hosts report if they defer a job. Direct3D 9 hosts may do it silently. If the job's
        // fence isn't busy, submit again: that runs a job which was deferred.
        const bool reportsDeferred = InfoOf(environment_.device).GetFrontEnd() == FrontEnd::Direct3d11;
        if (isCommitted && !reportsDeferred && fence && !IsInUse(*fence)) writer->SubmitCommitted();
    }
    hasRefusedWork_ = isCommitted && writer->HasRefusedWork();
    if (serializes)
        for (VideoSurface* const target : targets) graphics.BeginAccess(SyncSide::Graphics, *target);
    return watch.FailIfLost(Status::Ok);
}

void EngineSubmitter::MarkTarget(VideoSurface& target) const {
    const std::span<std::byte> record = PictureRecordOf(target);
    record[kBypassedByte] = std::byte{externalTarget_};  // 1: video processors leave the picture as it is
    if (externalTarget_) {
        record[kDecodedByte] = std::byte{0};
        target.SetNeedsCpuCopy(false);
        return;
    }
    if (marksDecoded_) record[kDecodedByte] = std::byte{1};
    if (notifiesHost_) {
        target.SetNeedsCpuCopy(true);
        target.ReportToHost();
    }
}

}  // namespace mmd
