#include "gpu/command_writer.h"

#include <array>
#include <utility>

#include "gpu/binding_table.h"
#include "gpu/gpu_block_list.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/gpu_job_fence.h"
#include "services/trace.h"

namespace mmd {

CommandWriter::CommandWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context)
    : device_(device), context_(std::move(context)) {}

CommandWriter::~CommandWriter() {
    if (constantBlocks_) TraceFailure(TraceCategory::Commands);  // its surfaces can't be released any more
}

bool& CommandWriter::ThreadWorksOnProtected() {
    static constinit thread_local bool works = false;
    return works;
}

uint32_t& CommandWriter::LostSequences(EngineKind engine) {
    static constinit thread_local std::array<uint32_t, kEngineKindCount> lost{};
    return lost[static_cast<size_t>(engine)];
}

/// Has graphics work on protected surfaces exactly if this thread does. A change submits earlier work first.
bool CommandWriter::MatchProtection() {
    if (Kind() != EngineKind::Graphics) return true;
    const bool isWanted = ThreadWorksOnProtected(), isNow = context_->WorksOnProtected();
    if (isWanted != isNow) {
        // The instruments write commands on submission, which belong to the earlier work.
        ThreadWorksOnProtected() = isNow;
        SubmitCommitted();
        ThreadWorksOnProtected() = isWanted;
    }
    return context_->SetWorksOnProtected(isWanted);
}

/// Announces a sequence. Nothing is written until its first command.
void CommandWriter::BeginCommands(uint32_t budget, bool wantPreamble) {
    if (budget_ != 0) TraceFailure(TraceCategory::Commands);
    if (streamOpen_) TraceFailure(TraceCategory::Commands);
    MatchProtection();
    if (constantBlocks_) constantBlocks_->BeginSequence(budget);
    ++sequence_;
    budget_ = budget;
    wantPreamble_ = wantPreamble;
    computeStream_ = false;
}

/// Gets a command buffer from the host, large enough for the announced sequence, and writes the preamble.
bool CommandWriter::OpenStream() {
    if (budget_ == 0) TraceFailure(TraceCategory::Commands);
    streamOpen_ = true;

    constexpr uint32_t kAllocations = 128;  // that the buffer can reference
    const bool isGraphics = Kind() == EngineKind::Graphics;
    const Status status =
        context_->AcquireBuffer(isGraphics ? budget_ + preambleSize_ : budget_, kAllocations);
    if (status == Status::Ok && isGraphics && wantPreamble_) {
        const size_t start = context_->Written();
        WritePreamble();
        preambleSize_ = static_cast<uint32_t>(context_->Written() - start);
    }
    // If clocks come from the host's table, it chooses them by these hints about the engine's next work.
    if (device_.UsesHostClockTable()) context_->FlushEngineValues();
    if (status != Status::Ok) TraceFailure(TraceCategory::Commands);
    return status == Status::Ok;
}

void CommandWriter::NoteCut() {
    isCut_ = true;
    TraceFailure(TraceCategory::Commands);
}

void CommandWriter::WriteDwords(std::span<const uint32_t> dwords) {
    if (!EnsureStreamOpen() || !context_->Append(dwords)) NoteCut();
}

void CommandWriter::TagPass(uint32_t bit) {
    if (bit < passTags_.size()) passTags_.set(bit);
}

/// Has the engine signal a value here, if the library tracks its fences. Only hosts that also fence the jobs
/// of encoders get such markers, even for decoders.
bool CommandWriter::WriteFenceMarker(uint32_t value) {
    const AdapterCore& adapter = device_.Adapter();
    if (!adapter.Info().Hardware().hasEncoderFences || !adapter.Fences().IsTracked(Kind())) return false;
    if (EnsureStreamOpen()) context_->AddMarker(value);
    return true;
}

/// Commits the sequence, and notes if the host didn't take all of it.
void CommandWriter::EndCommands() {
    if (budget_ == 0) TraceFailure(TraceCategory::Commands);
    context_->Commit();
    const bool hasBuffer = context_->HasRoomFor(0), isEmpty = context_->Written() == 0;
    isCut_ |= streamOpen_ && !hasBuffer;
    // If the context has lost its buffer, or has an empty one instead, it has forgotten earlier sequences
    // that were committed. Submit these now, as `SubmitPendingWork` wouldn't do it before their surfaces are
    // released.
    const bool hasForgottenOthers = streamOpen_ && (!hasBuffer || isEmpty);
    EndSequence();
    if (hasForgottenOthers && Kind() == EngineKind::Graphics) SubmitCommitted();
}

/// Drops what the sequence has written, with the tags for tools.
void CommandWriter::AbortCommands() {
    if (budget_ == 0) TraceFailure(TraceCategory::Commands);
    context_->DropBuffer();
    isCut_ = streamOpen_;
    EndSequence();
    passTags_.reset();
    tag_ = {};
}

/// Resets what holds for a single sequence, and counts it as lost if a part of it is missing.
void CommandWriter::EndSequence() {
    if (constantBlocks_) constantBlocks_->EndSequence();
    if (std::exchange(isCut_, false)) ++LostSequences(Kind());
    budget_ = 0;
    streamOpen_ = false;
    wantPreamble_ = true;
}

/// A sequence that is announced but hasn't written anything doesn't keep earlier ones from being submitted.
/// The instruments then write no commands of their own.
void CommandWriter::SubmitCommitted() {
    if (streamOpen_) return;
    PerfMonitor* const monitor =
        Kind() == EngineKind::Graphics && !HasSequence() ? &device_.GetPerfMonitor() : nullptr;
    if (monitor) monitor->BeforeFlush();
    if (constantBlocks_) constantBlocks_->BeforeSubmit();
    if (passTags_.any()) context_->SendPassTags(passTags_.to_ullong());
    context_->SendSubmissionTag(tag_);
    hasRefusedWork_ = !context_->ReleaseBuffer();
    if (hasRefusedWork_) {
        ++LostSequences(Kind());
        TraceFailure(TraceCategory::Commands);
    }
    passTags_.reset();
    tag_ = {};
    if (monitor) monitor->AfterFlush();
}

/// Prepares memory blocks for the constants of draws, which only the graphics engine runs.
Status CommandWriter::CreateBlockList() {
    if (Kind() == EngineKind::Graphics && !constantBlocks_)
        constantBlocks_ = std::make_unique<GpuBlockList>(*this);
    return Status::Ok;
}

void CommandWriter::DestroyBlockList() { constantBlocks_.reset(); }

Status CommandWriter::ReserveConstants() {
    return constantBlocks_ ? constantBlocks_->Reserve() : Status::Failed;
}

Status CommandWriter::WriteConstantData(std::span<const ConstantRegister> pixels,
                                        std::span<const ConstantRegister> corners) {
    return constantBlocks_ ? constantBlocks_->Write(pixels, corners) : Status::Failed;
}

}  // namespace mmd
