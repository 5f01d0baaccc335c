#include "gpu/instruments/thread_trace.h"

#include <algorithm>

#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {

/// Numbers of the registers that differ between GPU families.
struct ThreadTrace::Registers {
    uint32_t engineSelect;    ///< selects the shader engine that the next writes are for
    uint32_t counterControl;  ///< starts and stops the counters
    uint32_t counterEnable;   ///< selects the stages whose work is counted
    uint32_t firstCounter;    ///< selects a counter for the first slot; the next slots' registers follow
    uint32_t marker;          ///< adds a marker to the record
    uint32_t counterIds;      ///< how many counters the GPU has
};

namespace {

// The GPU expects the bits and values without a name, and `kAlwaysSet`.
constexpr uint32_t kBufferBase = 0x2380, kBufferSize = 0x2381;  // in units of 4 KiB
constexpr uint32_t kConfiguration = 0x2382, kTokenMask = 0x2383, kTraceMask = 0x2384;
constexpr uint32_t kStatus1 = 0x238C, kStatus2 = 0x238D, kStatus3 = 0x2390;
constexpr uint32_t kTraceMode = 0x238E, kBufferControl = 0x238F, kExtraControl = 0x2440;
constexpr uint32_t kAlwaysSelected = 0x60000000;  // bits of `engineSelect`

// Events of the command processor.
constexpr uint32_t kStartCounters = 23, kStopCounters = 24, kResume = 51, kPause = 52;

/// What the GPU writes about an engine when a trace ends: three status registers.
struct EngineResult {
    uint32_t units;  ///< recorded data, in units of 32 bytes
    uint32_t status2;
    uint32_t status3;
};

}  // namespace

const ThreadTrace::Registers& ThreadTrace::RegistersOf(uint32_t family) {
    static constexpr Registers kFamily110{.engineSelect = 0x200B,
                                          .counterControl = 0x21FF,
                                          .counterEnable = 0x2306,
                                          .firstCounter = 0x2340,
                                          .marker = 0x238B,
                                          .counterIds = 399};
    static constexpr Registers kLaterFamilies{.engineSelect = 0xC200,
                                              .counterControl = 0xD808,
                                              .counterEnable = 0xD9E0,
                                              .firstCounter = 0xD9C0,
                                              .marker = 0xC343,
                                              .counterIds = 252};
    return family == 110 ? kFamily110 : kLaterFamilies;
}

/// Writes into the open sequence or, if there is none, into one of its own.
class ThreadTrace::Sequence {
public:
    explicit Sequence(GpuDevice& device) : writer_(device.MainWriter()), isOwn_(!writer_->HasSequence()) {
        constexpr uint32_t kBudget = 900;  // a start with all engines and counters
        if (isOwn_) writer_->BeginCommands(kBudget, /*wantPreamble=*/false);  // nothing is drawn
    }
    Sequence(const Sequence&) = delete;
    Sequence& operator=(const Sequence&) = delete;
    ~Sequence() {
        if (isOwn_) writer_->EndCommands();
    }

private:
    const platform::Locked<PacketWriter> writer_;
    const bool isOwn_;
};

ThreadTrace::ThreadTrace(GpuDevice& device)
    : device_(device), registers_(RegistersOf(InfoOf(device).GetFamilyId())) {}

Status ThreadTrace::CreateResultSurface() {
    if (result_) return Status::Ok;
    if (GetEngineCount() > kMostEngines) return Status::Failed;
    return CreateSurface(device_, result_, GetEngineCount() * sizeof(EngineResult), 1, SurfaceFormat::X8,
                         {.heapType = HeapType::Staging, .flags = 0, .cpuUse = CpuUse::Reads});
}

uint32_t ThreadTrace::GetEngineCount() const { return InfoOf(device_).Hardware().shaderEngines; }

/// Takes over the parameters of the next trace, unless the GPU can't trace with them.
bool ThreadTrace::SetParameters(const ThreadTraceParameters& parameters) {
    using P = ThreadTraceParameters;
    constexpr uint32_t kLeastStages = 15;
    constexpr uint32_t kSelections = 3, kMostUnits = 16;
    const auto& words = parameters.words;
    const bool isValid = words[P::kCounterStages] >= kLeastStages && words[P::kSelection] < kSelections &&
                         words[P::kTargetArray] < InfoOf(device_).Hardware().shaderArrays &&
                         words[P::kTargetUnit] < kMostUnits;
    if (isValid) parameters_ = parameters;
    return isValid;
}

/// Selects a counter for a slot. Returns false if the GPU doesn't have the counter.
bool ThreadTrace::AddCounter(uint32_t id, size_t slot) {
    if (id >= registers_.counterIds) return false;
    if (slot < counters_.size()) counters_[slot] = id;
    return true;
}

bool ThreadTrace::HasCounters() const {
    return std::ranges::any_of(counters_, &std::optional<uint32_t>::has_value);
}

/// Starts a trace if none is running and each engine has a buffer of `bytes`.
bool ThreadTrace::Start(std::span<const HwSurface* const> buffers, uint32_t bytes) {
    const auto isUsable = [&](const HwSurface* buffer) { return buffer && buffer->GetSizeBytes() >= bytes; };
    if (state_ != State::Idle || !result_ || buffers.size() != GetEngineCount() ||
        !std::ranges::all_of(buffers, isUsable))
        return false;
    const Sequence sequence(device_);
    ProgramBuffers(buffers, bytes);
    EmitStart();
    state_ = State::Running;
    return true;
}

bool ThreadTrace::Pause() { return Change(State::Running, State::Paused, kPause); }

bool ThreadTrace::Resume() { return Change(State::Paused, State::Running, kResume); }

/// Pauses or resumes a trace that records selected work only.
bool ThreadTrace::Change(State from, State to, uint32_t event) {
    if (state_ != from || !HasSelection()) return false;
    const Sequence sequence(device_);
    device_.MainWriter()->WriteEventWrite(event);
    state_ = to;
    return true;
}

/// Stops a running or paused trace.
bool ThreadTrace::Stop() {
    if (state_ == State::Idle) return false;
    const Sequence sequence(device_);
    EmitStop();
    state_ = State::Idle;
    return true;
}

/// Adds a number to the records of the engines. Returns false while no trace runs, or while it is paused.
bool ThreadTrace::WriteMarker(uint32_t value) {
    if (state_ != State::Running) return false;
    const Sequence sequence(device_);
    WriteRegister(registers_.marker, value);
    return true;
}

/// Returns how many bytes an engine has recorded, or 0 if that can't be read.
uint32_t ThreadTrace::GetEngineDataSize(uint32_t engine) {
    if (!result_ || engine >= GetEngineCount()) return 0;
    const SurfaceLock lock(*result_, VideoSurface::kReadOnly);
    if (lock.Result() != Status::Ok) return 0;
    constexpr uint32_t kUnit = 32;
    return At<EngineResult>(lock.Bytes(), engine * sizeof(EngineResult)).units * kUnit;
}

/// Has the GPU write one of the trace's registers. Only family 110 has a packet for them.
void ThreadTrace::WriteRegister(uint32_t number, uint32_t value) {
    const auto writer = device_.MainWriter();
    if (InfoOf(device_).GetFamilyId() == 110) {
        writer->SetConfigReg(number, value);
    } else {
        writer->WriteCopyData(CopyEnd::Immediate(value), CopyEnd::ToRegister(number));
    }
}

/// Has the register writes that follow affect this engine only.
void ThreadTrace::SelectEngine(uint32_t engine) {
    WriteRegister(registers_.engineSelect, kAlwaysSelected | (engine & 0xFF) << 16);
}

void ThreadTrace::SelectAllEngines() {
    constexpr uint32_t kAllEngines = 1u << 31;
    WriteRegister(registers_.engineSelect, kAlwaysSelected | kAllEngines);
}

/// Writes the register `kExtraControl`, which some GPUs don't have.
void ThreadTrace::WriteExtraControl(uint32_t value) {
    if (!InfoOf(device_).Hardware().hasNoTraceControl) WriteRegister(kExtraControl, value);
}

/// Returns the value of the register `kTraceMode`, without the bits that start and end the trace.
uint32_t ThreadTrace::TraceMode() const {
    constexpr uint32_t kAlwaysSet = 0x2049249;
    return (parameters_.words[ThreadTraceParameters::kSelection] & 3) << 23 | kAlwaysSet;
}

/// Gives each engine its buffer, and tells all of them what to record.
void ThreadTrace::ProgramBuffers(std::span<const HwSurface* const> buffers, uint32_t bytes) {
    using P = ThreadTraceParameters;
    // `kBaseReference` is the host's code for a trace buffer, whose address is in dword 2 of the next packet.
    constexpr uint32_t kPageBits = 12, kBaseReference = 140, kReset = 0x80000000, kAlwaysSet = 0x1000;
    const auto writer = device_.MainWriter();
    writer->WriteFullCacheSync();
    for (uint32_t engine = 0; engine < buffers.size(); ++engine) {
        SelectEngine(engine);
        const HwSurface& buffer = *buffers[engine];
        writer->WriteRelocation({.allocation = buffer.allocation, .lowKind = kBaseReference, .lowDword = 2});
        WriteRegister(kBufferBase, static_cast<uint32_t>(buffer.GetGpuAddress() >> kPageBits));
        WriteRegister(kBufferSize, bytes >> kPageBits);
        WriteRegister(kBufferControl, kReset);
    }
    SelectAllEngines();
    const auto& words = parameters_.words;
    WriteRegister(kConfiguration, words[P::kConfigurationHigh] << 16 | kAlwaysSet |
                                      (words[P::kConfigurationLow] & 15) << 8 |
                                      (words[P::kTargetArray] & 1) << 5 | (words[P::kTargetUnit] & 31));
    WriteRegister(kTokenMask, words[P::kTokenMaskHigh] << 16 | words[P::kTokenMaskLow]);
    WriteRegister(kTraceMask, words[P::kTraceMaskHalf] << 16 | (words[P::kTraceMaskHalf] & 0xFFFF));
    if (HasCounters()) SelectCounters();
}

/// Clears the selection of all counters, and selects those that are set.
void ThreadTrace::SelectCounters() {
    constexpr uint32_t kAllUnits = 15 << 24, kIdMask = 0x1FF, kAlwaysEnabled = 127;
    for (uint32_t slot = 0; slot < counters_.size(); ++slot) WriteRegister(registers_.firstCounter + slot, 0);
    for (uint32_t slot = 0; slot < counters_.size(); ++slot)
        if (counters_[slot])
            WriteRegister(registers_.firstCounter + slot, kAllUnits | (*counters_[slot] & kIdMask));
    const uint32_t stages = parameters_.words[ThreadTraceParameters::kCounterStages] & 31;
    WriteRegister(registers_.counterEnable, stages << 8 | kAlwaysEnabled);
}

/// Starts the trace and the counters. The GPU begins a trace of selected work paused, so this
/// also sends the event that resumes it.
void ThreadTrace::EmitStart() {
    constexpr uint32_t kEnable = 0x200000, kEnd = 0x400000;  // bits of `kTraceMode`
    constexpr uint32_t kWhileTracing = 0x3000000;  // the value of `kExtraControl` that the GPU expects
    const auto writer = device_.MainWriter();
    WriteExtraControl(kWhileTracing);
    writer->WriteFullCacheSync();
    WriteRegister(kTraceMode, (TraceMode() & ~kEnd) | kEnable);
    if (HasSelection()) writer->WriteEventWrite(kResume);
    if (!HasCounters()) return;
    WriteRegister(registers_.counterControl, 0);
    writer->WriteEventWrite(kStartCounters);
    WriteRegister(registers_.counterControl, 1);
}

/// Stops the trace, waits until the GPU has written all data, and copies each engine's status to memory.
void ThreadTrace::EmitStop() {
    constexpr uint32_t kEnableOrEnd = 0x600000, kBusy = 0x40000000;
    const auto writer = device_.MainWriter();
    writer->WriteFullCacheSync();
    if (HasCounters()) {
        writer->WriteEventWrite(kStopCounters);
        WriteRegister(registers_.counterControl, 0);
    }
    if (HasSelection()) writer->WriteEventWrite(kPause);
    WriteRegister(kTraceMode, TraceMode() & ~kEnableOrEnd);
    writer->WriteWaitRegMem(MemorySpace::Register, Comparison::Equal, /*surface=*/nullptr, kStatus2,
                            /*reference=*/0, kBusy);
    for (uint32_t engine = 0; engine < GetEngineCount(); ++engine) {
        SelectEngine(engine);
        uint32_t offset = engine * sizeof(EngineResult);
        for (const uint32_t status : {kStatus1, kStatus2, kStatus3}) {
            writer->WriteCopyData(CopyEnd::FromRegister(status),
                                  CopyEnd::Memory(*result_->MainPlane(), offset));
            offset += sizeof(uint32_t);
        }
    }
    SelectAllEngines();
    WriteExtraControl(0);
}

}  // namespace mmd
