#include "decode/decode_submitter.h"

#include <algorithm>
#include <array>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "programs/engines/decode_buffers.h"
#include "programs/engines/submission.h"
#include "services/trace.h"

namespace mmd {
namespace {

namespace engine = programs::decode_buffers;

/// A buffer of a submission, and the engine's number for what it is.
struct BufferRole {
    DecodeBuffer buffer;
    engine::Use use;
};

/// In the order in which the engine gets them.
constexpr BufferRole kBufferRoles[] = {
    {DecodeBuffer::Aux, engine::Auxiliary},
    {DecodeBuffer::Message, engine::Message},
    {DecodeBuffer::Bitstream, engine::Bitstream},
    {DecodeBuffer::Target, engine::Target},
    {DecodeBuffer::ScaledTarget, engine::ScaledTarget},
    {DecodeBuffer::Feedback, engine::Feedback},
    {DecodeBuffer::Reference, engine::References},
    {DecodeBuffer::PictureParameters, engine::PictureParameters},
    {DecodeBuffer::Residual, engine::Residual},
    {DecodeBuffer::Deblocking, engine::Deblocking},
    {DecodeBuffer::Matrices, engine::Matrices},
    {DecodeBuffer::MacroblockControl, engine::Macroblocks},
    {DecodeBuffer::Work, engine::WorkMemory},
    {DecodeBuffer::Probabilities, engine::Probabilities},
    {DecodeBuffer::ScalerCoefficients, engine::ScalerCoefficients},
    {DecodeBuffer::External, engine::External},
};

/// Returns the offset in a buffer from which the engine uses it.
uint32_t OffsetOf(const DecodeSubmission& submission, DecodeBuffer buffer) {
    if (buffer == DecodeBuffer::Bitstream) return submission.bitstreamOffset;
    if (buffer == DecodeBuffer::External) return submission.externalOffset;
    return 0;
}

bool CanScaleInto(SurfaceFormat format) {
    return format == SurfaceFormat::NV12 || format == SurfaceFormat::P010 ||
           format == SurfaceFormat::NV12Tiled;
}

EngineKind EngineOf(const DecodeEnvironment& environment) {
    return environment.caps.Has(DecodeFeature::SecondEngine) ? EngineKind::NewDecode : EngineKind::Decode;
}

constexpr uint32_t kJobPacket = 16;  // bytes of the packet that a job begins with on newer GPUs
/// Writes this packet: its size, its type, the kind of the job, and the bytes of a job with a buffer table.
void BeginJob(PacketWriter& writer, uint32_t tableBytes = 0) {
    namespace submission = programs::submission;
    writer.WriteDwords({kJobPacket, submission::kPacket, submission::kDecode, tableBytes});
}

/// The surfaces that a submission writes its picture to; none for messages that open or close a stream.
class Targets {
public:
    explicit Targets(const DecodeSubmission& submission) {
        for (VideoSurface* target :
             {submission[DecodeBuffer::Target], submission[DecodeBuffer::ScaledTarget]}) {
            if (target) targets_[count_++] = target;
        }
    }
    std::span<VideoSurface* const> All() const { return std::span(targets_).first(count_); }

private:
    std::array<VideoSurface*, 2> targets_{};
    size_t count_ = 0;
};

}  // namespace

DecodeSubmitter::DecodeSubmitter(const DecodeEnvironment& environment)
    : EngineSubmitter(environment, EngineOf(environment)), copies_(environment, EngineOf(environment)) {}

/// Has the engine execute a message, and copies the picture for the CPU if the application wants that.
Status DecodeSubmitter::Submit(const DecodeSubmission& submission, bool isPicture) {
    if (!IsInitialized()) return Status::Failed;
    const Targets targets(submission);
    if (std::ranges::any_of(targets.All(), IsLockedByCpu)) return Status::Failed;
    // The CPU-readable copies of these targets are out of date now.
    for (VideoSurface* target : targets.All()) {
        if (!copies_.IsActive()) {
            target->SetCpuPicture(nullptr);
        } else if (const Status status = copies_.Renew(*target, submission.hasFields); status != Status::Ok) {
            return status;
        }
    }

    // A buffer that no other job uses.
    VideoSurface* const own = submission[isPicture ? DecodeBuffer::Feedback : DecodeBuffer::Message];
    {
        const auto writer = Writer();
        const Status status = RunJob(WriteJob(submission, isPicture), pass_tag::kDecode, targets.All(), own);
        if (status != Status::Ok) return status;
    }
    for (VideoSurface* target : targets.All()) {
        // Ignore failures: the CPU's lock retries. An error would make the application resend the picture.
        if (copies_.IsActive() && environment_.config.copiesAtOnce) copies_.Copy(*target);
        MarkTarget(*target);
    }
    return Status::Ok;
}

/// Writes the engine's commands without submitting them. False if a buffer has no memory, or space runs out.
bool DecodeSubmitter::WriteJob(const DecodeSubmission& submission, bool isPicture) const {
    constexpr uint32_t kBudget = 256;  // dwords; enough for a submission with every buffer
    const DecodeCaps& caps = environment_.caps;
    const bool hasPrefix = InfoOf(environment_.device).Hardware().hasSharedCores;
    const auto writer = Writer();
    writer->BeginCommands(kBudget, true);
    if (!writer->EnsureRoom(kBudget)) return false;

    // Newest GPUs: all buffers in a table, which also starts the engine.
    if (hasPrefix && caps.Has(DecodeFeature::BufferTable)) {
        writer->WriteFenceMarker(StreamHandle());
        return WriteBufferTable(submission);
    }
    // Others: a command for each buffer. The longer packet that some jobs begin with has no known meaning.
    if (hasPrefix && caps.Has(DecodeFeature::ShortPrefix)) BeginJob(*writer);
    if (hasPrefix && !caps.Has(DecodeFeature::ShortPrefix)) writer->WriteDwords({24, 1, 0, 0, 0, 2, 0, 2});
    writer->WriteFenceMarker(StreamHandle());
    if (!WriteBufferCommands(submission)) return false;
    if (isPicture) writer->WriteEngineControl();
    if (caps.Has(DecodeFeature::EndsJobs)) writer->WriteEngineCommand(engine::EndOfJob);
    PadCommands();
    return true;
}

/// Writes a command for each buffer with its address and its use. Returns false if one has no memory.
bool DecodeSubmitter::WriteBufferCommands(const DecodeSubmission& submission) const {
    for (const auto& [role, use] : kBufferRoles) {
        // Hosts get the references before the bitstream. Whether that matters to them isn't known.
        if (role == DecodeBuffer::Bitstream) ReferenceInternalTargets(submission);
        VideoSurface* const buffer = submission[role];
        if (!buffer) continue;
        if (role == DecodeBuffer::ScaledTarget && !CanScaleInto(buffer->GetFormat())) continue;
        const HwSurface* const plane = EnginePlane(*buffer);
        if (!plane) return false;
        plane->SendDecodeCommand(use, OffsetOf(submission, role));
    }
    return true;
}

/// Writes a packet with the addresses of all buffers. Returns false if one has no memory.
bool DecodeSubmitter::WriteBufferTable(const DecodeSubmission& submission) const {
    // The packet: its bytes, type, a bit for each present buffer, two words for each possible address.
    constexpr uint32_t kTablePlaces = std::size(engine::kTable),
                       kTablePacket = 4 * (2 + 1 + 2 * kTablePlaces);
    std::array<uint32_t, 2 + 1 + 2 * kTablePlaces> packet{kTablePacket, 1};
    constexpr uint32_t kPresent = 2, kFirstPlace = 3;

    const auto writer = Writer();
    BeginJob(*writer, kJobPacket + kTablePacket);
    ReferenceInternalTargets(submission);
    for (const auto& [role, use] : kBufferRoles) {
        VideoSurface* const buffer = submission[role];
        const auto* const place = std::ranges::find(engine::kTable, use, &engine::TablePlace::use);
        if (!buffer || place == std::end(engine::kTable)) continue;
        const HwSurface* const plane = EnginePlane(*buffer);
        if (!plane) return false;
        const uint64_t address = plane->GetGpuAddress() + OffsetOf(submission, role);
        const auto index = static_cast<uint32_t>(place - engine::kTable);
        const uint32_t high = kFirstPlace + 2 * index, low = high + 1;
        packet[kPresent] |= place->bit;
        packet[high] = static_cast<uint32_t>(address >> 32);
        packet[low] = static_cast<uint32_t>(address);
        writer->WriteRelocation({.allocation = plane->allocation,
                                 .lowValue = packet[low],
                                 .lowKind = field::kEngine.low,
                                 .lowDword = low,
                                 .highValue = packet[high],
                                 .highKind = field::kEngine.high,
                                 .highDword = high});
    }
    writer->WriteDwords(packet);  // whose dwords `lowDword` and `highDword` have counted
    return true;
}

/// Tells the host that the engine uses the references, whose addresses are in the message, not in commands.
void DecodeSubmitter::ReferenceInternalTargets(const DecodeSubmission& submission) const {
    if (!environment_.caps.Has(DecodeFeature::ArrayOfTextures)) return;
    for (VideoSurface* surface : submission.internalTargets) {
        const HwSurface* const plane = surface ? EnginePlane(*surface) : nullptr;
        if (!plane) break;
        Writer()->WriteRelocation({.allocation = plane->allocation, .lowKind = field::kPresence});
    }
}

/// Pads the commands to a multiple of dwords, with commands of two dwords that do nothing.
void DecodeSubmitter::PadCommands() const {
    const size_t step = environment_.caps.GetCommandAlignment();
    if (step == 0) return;
    const size_t excess = Writer()->Context().Written() % step;
    const size_t missing = excess == 0 ? 0 : step - excess;
    for (size_t i = 0; i < missing / 2; ++i) Writer()->WriteEngineClear();
}

/// External targets get no copies, so this ends them.
Status DecodeSubmitter::SetExternalTarget(bool external) {
    const Status status = EngineSubmitter::SetExternalTarget(external);
    if (status == Status::Ok && external && copies_.IsActive()) {
        TracePoint(TraceCategory::Decoding);
        copies_.Stop();
    }
    return status;
}

Status DecodeSubmitter::ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) {
    return HasExternalTarget() ? Status::Failed : copies_.Configure(request, pitch);
}

}  // namespace mmd
