#pragma once

#include <bitset>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "module/gpu_job_context.h"

namespace mmd {

class GpuBlockList;

/// Writes sequences of commands for one engine of a device. A sequence is announced with a budget of dwords;
/// its first write opens the stream; its end commits it; a submit lets the host run what was committed.
class CommandWriter {
public:
    CommandWriter(MmdDeviceBase& device, std::unique_ptr<GpuJobContext> context);
    CommandWriter(const CommandWriter&) = delete;
    CommandWriter& operator=(const CommandWriter&) = delete;
    virtual ~CommandWriter();

    GpuJobContext& Context() const { return *context_; }
    EngineKind Kind() const { return context_->Kind(); }
    MmdDeviceBase& Device() const { return device_; }

    void BeginCommands(uint32_t budget, bool wantPreamble);
    void EndCommands();
    void AbortCommands();
    void SubmitAndTime();

    /// True when the stream takes commands. Every write calls it.
    bool EnsureStreamOpen();
    void WriteDwords(std::span<const uint32_t> dwords);
    void WriteDwords(std::initializer_list<uint32_t> dwords) {
        WriteDwords(std::span(dwords.begin(), dwords.size()));
    }
    /// Names the allocation behind an address in the dwords written next.
    void WriteRelocation(const Relocation& relocation);
    void MarkRegisterDirty(uint32_t bit);
    /// A marker that signals `value` once the engine gets there; false where fences are not tracked.
    bool WriteFenceMarker(uint32_t value);

    /// Whether the sequence runs compute programs only. The owner sets it after beginning the sequence.
    void SetComputeStream(bool compute) { computeStream_ = compute; }
    bool IsComputeStream() const { return computeStream_; }

    /// Where constants of draws lie; null for engines that draw nothing.
    GpuBlockList* ConstantBlocks() const { return constantBlocks_.get(); }

protected:
    /// What a graphics stream begins with.
    virtual void WritePreamble() = 0;

    MmdDeviceBase& device_;
    std::unique_ptr<GpuJobContext> context_;
    std::unique_ptr<GpuBlockList> constantBlocks_;

private:
    static constexpr size_t kDirtyRegisters = 50;

    uint32_t preambleSize_ = 1000;
    uint32_t budget_ = 0;  // 0: no sequence is announced
    bool streamOpen_ = false;
    bool wantPreamble_ = true;
    bool computeStream_ = false;
    std::bitset<kDirtyRegisters> dirtyRegisters_;
};

}  // namespace mmd
