#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class BindingTable;
class GpuBlockList;
struct ConstantRegister;

/// Writes sequences of commands for one engine of a device. A sequence is announced with a budget of dwords;
/// its first write opens the stream; its end commits it; a submit lets the host run what was committed.
class CommandWriter {
public:
    CommandWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context);
    CommandWriter(const CommandWriter&) = delete;
    CommandWriter& operator=(const CommandWriter&) = delete;
    virtual ~CommandWriter();

    GpuJobContext& Context() const { return *context_; }
    EngineKind Kind() const { return context_->Kind(); }
    GpuDevice& Device() const { return device_; }

    /// Whether this thread works on protected surfaces. `ProtectedWork` decides.
    static bool& ThreadWorksOnProtected();
    /// Graphics goes on as this thread works. Sequences begin with it; who lets the host work in the stream
    /// calls it before, and doesn't where it is false: what the host did then would be lost.
    bool FollowThread();

    void BeginCommands(uint32_t budget, bool wantPreamble);
    /// Whether a sequence has begun and not ended.
    bool HasSequence() const { return budget_ != 0; }
    /// Counts them.
    uint32_t SequenceNumber() const { return sequence_; }
    void EndCommands();
    /// Drops what the sequence wrote.
    void AbortCommands();
    /// This thread's sequences for an engine of which something didn't get to the GPU: the host gave no room
    /// for it, refused memory that it names, or didn't let it run.
    static uint32_t& LostSequences(EngineKind engine);
    /// Whether the host has refused to run what was committed, which may name surfaces that go now. Any
    /// thread may ask.
    bool IsHeldBack() const { return isHeldBack_; }
    /// Sends everything that was committed. Does nothing while the stream is open.
    void SubmitAndTime();

    /// Whether the sequence has begun to write.
    bool IsStreamOpen() const { return streamOpen_; }
    /// True when the stream takes commands. Every write calls it.
    bool EnsureStreamOpen() { return (streamOpen_ || OpenStream()) && context_->HasRoomFor(0); }
    /// The same when so many dwords must fit. Whoever names an allocation before writing its address asks
    /// here first, or a full stream keeps only the name.
    bool EnsureRoom(size_t dwords) {
        const bool fits = (streamOpen_ || OpenStream()) && context_->HasRoomFor(dwords);
        if (!fits) NoteCut();
        return fits;
    }
    /// The place of the next dwords in the stream, to be written at once. Null when they don't fit.
    uint32_t* Reserve(size_t dwords) { return EnsureRoom(dwords) ? context_->Reserve(dwords) : nullptr; }
    /// Writes all of the dwords or, when they don't fit, none.
    void WriteDwords(std::span<const uint32_t> dwords);
    void WriteDwords(std::initializer_list<uint32_t> dwords) {
        WriteDwords(std::span(dwords.begin(), dwords.size()));
    }
    /// Names the allocation behind an address in the dwords written next.
    void WriteRelocation(const Relocation& relocation) {
        if (EnsureStreamOpen()) context_->AddAllocation(relocation);
    }
    /// Tells the tools that tag jobs which kind of pass the submission holds.
    void TagPass(uint32_t bit);
    /// Goes with the next submission, for the same tools.
    SubmissionTag& Tag() { return tag_; }
    /// A marker that signals `value` once the engine gets there; false where fences are not tracked.
    bool WriteFenceMarker(uint32_t value);

    /// What the next draw or dispatch reads and writes. Only the graphics writer has it.
    BindingTable& Bindings() const { return *bindings_; }

    /// Whether the sequence runs compute programs only. The owner sets it after beginning the sequence.
    void SetComputeStream(bool compute) { computeStream_ = compute; }
    bool IsComputeStream() const { return computeStream_; }

    /// The constants of draws lie in a list of blocks, which only the graphics writer has. The device makes
    /// it first of all and destroys it while surfaces can still be released.
    Status CreateBlockList();
    void DestroyBlockList();
    GpuBlockList* ConstantBlocks() const { return constantBlocks_.get(); }
    /// Makes room for the constants of the next draw.
    Status ReserveConstants();
    /// Stores both sets and binds them: the first for pixel or compute programs, the second for vertex
    /// programs. Quads take the vertices from there.
    Status WriteConstantData(std::span<const ConstantRegister> first,
                             std::span<const ConstantRegister> second = {});

protected:
    /// What a graphics stream begins with.
    virtual void WritePreamble() = 0;

    GpuDevice& device_;
    std::unique_ptr<BindingTable> bindings_;

private:
    bool OpenStream();
    /// Something of the sequence didn't fit.
    void NoteCut();
    void EndSequence();

    static constexpr size_t kPassTags = 50;

    const std::unique_ptr<GpuJobContext> context_;
    std::unique_ptr<GpuBlockList> constantBlocks_;
    uint32_t preambleSize_ = 1000;  // dwords; an estimate until the first preamble is written
    uint32_t sequence_ = 0;
    uint32_t budget_ = 0;  // 0: no sequence is announced
    bool streamOpen_ = false;
    bool wantPreamble_ = true;
    bool computeStream_ = false;
    bool isCut_ = false;  // something of the sequence is missing
    std::atomic<bool> isHeldBack_ = false;
    std::bitset<kPassTags> passTags_;
    SubmissionTag tag_;
};

}  // namespace mmd
