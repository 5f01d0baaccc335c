// Writes the engine's commands for a message and its buffers, and has the host run them as one job.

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

/// Keep this order: the engine gets the buffers in it.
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

constexpr uint32_t kJobPacketBytes = 16;
/// Writes the packet that says what a job is for (programs/engines/submission.h). `jobBytes` is the size of
/// all packets of a job with a buffer table, and 0 for other jobs.
void WriteJobPacket(PacketWriter& writer, uint32_t jobBytes) {
    namespace submission = programs::submission;
    writer.WriteDwords({kJobPacketBytes, submission::kPacket, submission::kDecode, jobBytes});
}

}  // namespace

DecodeSubmitter::DecodeSubmitter(const DecodeEnvironment& environment)
    : EngineSubmitter(environment, EngineOf(environment)), copies_(environment, EngineOf(environment)) {}

/// Has the engine execute a message. Copies the picture for the CPU, if the application has requested that.
Status DecodeSubmitter::Submit(const DecodeSubmission& submission, bool isPicture) {
    if (!IsInitialized()) return Status::Failed;
    // The surfaces that the engine writes the picture to; none with messages that open or close a stream.
    std::array<VideoSurface*, 2> surfaces{submission[DecodeBuffer::Target],
                                          submission[DecodeBuffer::ScaledTarget]};
    const std::span targets(surfaces.begin(), std::ranges::remove(surfaces, nullptr).begin());
    if (std::ranges::any_of(targets, IsLockedByCpu)) return Status::Failed;
    // The CPU-readable copies of these targets are out of date now.
    for (VideoSurface* const target : targets) {
        if (!copies_.IsActive()) {
            target->SetCpuPicture(nullptr);
        } else if (const Status status = copies_.Renew(*target, submission.hasFields); status != Status::Ok) {
            return status;
        }
    }

    // No other job uses this buffer, so it is busy as long as this one runs.
    VideoSurface* const fence = submission[isPicture ? DecodeBuffer::Feedback : DecodeBuffer::Message];
    {
        const auto writer = Writer();  // locked until the job is submitted
        const Status status = RunJob(WriteJob(submission, isPicture), pass_tag::kDecode, targets, fence);
        if (status != Status::Ok) return status;
    }
    for (VideoSurface* const target : targets) {
        // Ignore failures: the CPU's lock retries. An error would make the application resend the picture.
        if (copies_.IsActive() && environment_.config.copiesAtOnce) copies_.Copy(*target);
        MarkTarget(*target);
    }
    return Status::Ok;
}

/// Writes the engine's commands for a message, without submitting them. Returns false if a buffer has no
/// memory, or if the commands don't fit into the command buffer.
bool DecodeSubmitter::WriteJob(const DecodeSubmission& submission, bool isPicture) const {
    constexpr uint32_t kBudget = 256;  // dwords; enough for a submission with every buffer
    const DecodeCaps& caps = environment_.caps;
    const auto writer = Writer();
    writer->BeginCommands(kBudget, /*wantPreamble=*/true);
    if (!writer->EnsureRoom(kBudget)) return false;

    // Engines that both decode and encode expect a packet at the job's beginning, in one of three forms: the
    // newest ones with a table of all buffers, then those with `ShortPrefix`, then the oldest ones.
    const bool hasJobPacket = InfoOf(environment_.device).Hardware().hasDecodeEncodeCores;
    if (hasJobPacket && caps.Has(DecodeFeature::BufferTable)) {
        writer->WriteFenceMarker(StreamHandle());
        return WriteBufferTable(submission);  // replaces all commands below
    }
    if (hasJobPacket && caps.Has(DecodeFeature::ShortPrefix)) {
        WriteJobPacket(*writer, /*jobBytes=*/0);
    } else if (hasJobPacket) {
        writer->WriteDwords({24, 1, 0, 0, 0, 2, 0, 2});  // only the engine knows what these words mean
    }
    writer->WriteFenceMarker(StreamHandle());
    if (!WriteBufferCommands(submission)) return false;
    if (isPicture) writer->WriteEngineControl();
    if (caps.Has(DecodeFeature::EndsJobs)) writer->WriteEngineCommand(engine::EndOfJob);
    PadCommands();
    return true;
}

/// Writes a command for each buffer, with its address and its use. Returns false if a buffer has no memory.
bool DecodeSubmitter::WriteBufferCommands(const DecodeSubmission& submission) const {
    for (const auto& [role, use] : kBufferRoles) {
        // Keep this order, which hosts see: first the internal targets, then the bitstream.
        if (role == DecodeBuffer::Bitstream) ReferenceInternalTargets(submission);
        VideoSurface* const buffer = submission[role];
        if (!buffer) continue;
        // The decoder has already refused other formats (`Writes`, `WriteScaledTargetDescription`).
        if (role == DecodeBuffer::ScaledTarget && !CanScaleInto(buffer->GetFormat())) continue;
        const HwSurface* const plane = EnginePlane(*buffer);
        if (!plane) return false;
        plane->SendDecodeCommand(use, OffsetOf(submission, role));
    }
    return true;
}

/// Writes a packet with the addresses of all buffers. Returns false if a buffer has no memory.
bool DecodeSubmitter::WriteBufferTable(const DecodeSubmission& submission) const {
    // The packet's words: its size in bytes, its type, a set of bits for the buffers that the job has, and
    // two words for the address of each buffer that `engine::kTable` lists, the high half first.
    constexpr uint32_t kBufferBits = 2, kFirstAddress = 3;  // indices of these words
    constexpr uint32_t kWords = kFirstAddress + 2 * std::size(engine::kTable);
    constexpr uint32_t kBytes = kWords * sizeof(uint32_t), kType = 1;
    std::array<uint32_t, kWords> packet{kBytes, kType};

    const auto writer = Writer();
    WriteJobPacket(*writer, /*jobBytes=*/kJobPacketBytes + kBytes);
    ReferenceInternalTargets(submission);
    for (const auto& [role, use] : kBufferRoles) {
        VideoSurface* const buffer = submission[role];
        const auto* const place = std::ranges::find(engine::kTable, use, &engine::TablePlace::use);
        if (!buffer || place == std::end(engine::kTable)) continue;
        const HwSurface* const plane = EnginePlane(*buffer);
        if (!plane) return false;
        const uint64_t address = plane->GetGpuAddress() + OffsetOf(submission, role);
        const auto index = static_cast<uint32_t>(place - engine::kTable);
        const uint32_t high = kFirstAddress + 2 * index, low = high + 1;
        packet[kBufferBits] |= place->bit;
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
    // `lowDword` and `highDword` count from the next dword that is written, so the packet has to follow now.
    writer->WriteDwords(packet);
    return true;
}

/// Tells the host that the engine uses the references, whose addresses are in the message, not in commands.
void DecodeSubmitter::ReferenceInternalTargets(const DecodeSubmission& submission) const {
    if (!environment_.caps.Has(DecodeFeature::ArrayOfTextures)) return;
    for (VideoSurface* surface : submission.internalTargets) {
        const HwSurface* const plane = surface ? EnginePlane(*surface) : nullptr;
        if (!plane) break;
        Writer()->WriteRelocation({.allocation = plane->allocation, .lowKind = field::kResident});
    }
}

/// Fills up the job to the multiple of dwords that the GPU expects, with commands that do nothing.
void DecodeSubmitter::PadCommands() const {
    constexpr size_t kClearDwords = 2;  // of `WriteEngineClear`; a single missing dword can't be filled up
    const size_t step = environment_.caps.GetCommandAlignment();
    if (step == 0) return;
    const size_t excess = Writer()->Context().Written() % step;
    const size_t padding = excess == 0 ? 0 : step - excess;
    for (size_t i = 0; i < padding / kClearDwords; ++i) Writer()->WriteEngineClear();
}

/// Stops making CPU-readable copies once targets are external.
Status DecodeSubmitter::SetExternalTarget(bool external) {
    const Status status = EngineSubmitter::SetExternalTarget(external);
    if (status == Status::Ok && external && copies_.IsActive()) {
        TraceFailure(TraceCategory::Decoding);
        copies_.Stop();
    }
    return status;
}

Status DecodeSubmitter::ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) {
    return HasExternalTarget() ? Status::Failed : copies_.Configure(request, pitch);
}

}  // namespace mmd
