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

/// Writes commands for one engine of a device, in sequences. `BeginCommands` announces a sequence and how
/// many dwords it takes at most. Its first write opens the stream: it gets a command buffer from the host.
/// `EndCommands` commits the sequence, and `SubmitCommitted` has the host run all that was committed. For
/// graphics, `CommandScope` begins and ends sequences. `PacketWriter` adds the commands themselves.
class CommandWriter {
public:
    CommandWriter(GpuDevice& device, std::unique_ptr<GpuJobContext> context);
    CommandWriter(const CommandWriter&) = delete;
    CommandWriter& operator=(const CommandWriter&) = delete;
    virtual ~CommandWriter();

    GpuJobContext& Context() const { return *context_; }
    EngineKind Kind() const { return context_->Kind(); }
    GpuDevice& Device() const { return device_; }

    /// Whether this thread works on protected surfaces at the moment. Only `ProtectedWork` changes it.
    static bool& ThreadWorksOnProtected();
    /// Has the graphics stream work on protected surfaces exactly if this thread does. Sequences begin with
    /// it. Before the host writes into the same stream, the caller has to call it; false means that the host
    /// refuses, and that its work would be lost.
    bool MatchProtection();

    // Sequences.

    /// Announces a sequence of at most `budget` dwords. With `wantPreamble`, a graphics stream begins with
    /// all registers in a known state.
    void BeginCommands(uint32_t budget, bool wantPreamble);
    /// Whether a sequence has begun and not ended.
    bool HasSequence() const { return budget_ != 0; }
    /// The number of sequences so far.
    uint32_t SequenceNumber() const { return sequence_; }
    /// Commits the sequence to the host. It runs with the next submission.
    void EndCommands();
    /// Drops what the sequence wrote.
    void AbortCommands();
    /// Counts this thread's sequences for an engine that didn't get to the GPU completely: the host had no
    /// space for them, refused memory that they reference, or refused to run them. `CommandLossWatch`
    /// compares the count before and after.
    static uint32_t& LostSequences(EngineKind engine);
    /// Whether the host has refused to run what was committed. That may still reference surfaces, so it is
    /// submitted again before one is released. Any thread may ask.
    bool HasRefusedWork() const { return hasRefusedWork_; }
    /// Has the host run everything that was committed. Does nothing while the stream is open.
    void SubmitCommitted();

    // Writing. The stream is the command buffer that the sequence goes to.

    /// Whether the sequence has begun to write.
    bool IsStreamOpen() const { return streamOpen_; }
    /// Opens the stream if necessary, and returns whether it takes commands. Every write calls it.
    bool EnsureStreamOpen() { return (streamOpen_ || OpenStream()) && context_->HasRoomFor(0); }
    /// Opens the stream if necessary, and returns whether `dwords` more dwords fit. Call it before
    /// `WriteRelocation`: if the stream were full, the host would be told about an address that isn't there.
    bool EnsureRoom(size_t dwords) {
        const bool fits = (streamOpen_ || OpenStream()) && context_->HasRoomFor(dwords);
        if (!fits) NoteCut();
        return fits;
    }
    /// Returns where to write the next dwords, at once, or null if they don't fit.
    uint32_t* Reserve(size_t dwords) { return EnsureRoom(dwords) ? context_->Reserve(dwords) : nullptr; }
    /// Writes all of the dwords or, when they don't fit, none.
    void WriteDwords(std::span<const uint32_t> dwords);
    void WriteDwords(std::initializer_list<uint32_t> dwords) {
        WriteDwords(std::span(dwords.begin(), dwords.size()));
    }
    /// Tells the host which allocation an address in the dwords that are written next belongs to.
    void WriteRelocation(const Relocation& relocation) {
        if (EnsureStreamOpen()) context_->AddAllocation(relocation);
    }
    /// Names a kind of work in the next submission, by its `pass_tag`, for tools that list the GPU's jobs.
    void TagPass(uint32_t bit);
    /// Further data for these tools, which goes with the next submission.
    SubmissionTag& Tag() { return tag_; }
    /// Has the engine signal `value` once it gets here. False if the engine's fences aren't tracked.
    bool WriteFenceMarker(uint32_t value);

    /// What the next draw or dispatch reads and writes. Only the graphics writer has it.
    BindingTable& Bindings() const { return *bindings_; }

    /// Whether the sequence runs compute programs only, which changes its packets and its preamble. Set it
    /// right after `BeginCommands`.
    void SetComputeStream(bool compute) { computeStream_ = compute; }
    bool IsComputeStream() const { return computeStream_; }

    /// Programs' constants lie in a list of memory blocks, which only the graphics writer has. The device
    /// makes it before anything else is drawn, and destroys it while surfaces can still be released.
    Status CreateBlockList();
    void DestroyBlockList();
    GpuBlockList* ConstantBlocks() const { return constantBlocks_.get(); }
    /// Makes sure that there is space for the constants of the next draw.
    Status ReserveConstants();
    /// Stores constants and binds them: `pixels` for the pixel or compute program, `corners` for the vertex
    /// program, which makes the corners of the drawn rectangles from them.
    Status WriteConstantData(std::span<const ConstantRegister> pixels,
                             std::span<const ConstantRegister> corners = {});

protected:
    /// Writes what a graphics stream begins with.
    virtual void WritePreamble() = 0;

    GpuDevice& device_;
    std::unique_ptr<BindingTable> bindings_;

private:
    bool OpenStream();
    /// Notes that a part of the sequence didn't fit.
    void NoteCut();
    void EndSequence();

    static constexpr size_t kPassTags = 50;

    const std::unique_ptr<GpuJobContext> context_;
    std::unique_ptr<GpuBlockList> constantBlocks_;
    uint32_t preambleSize_ = 1000;              ///< dwords; an estimate until the first preamble is written
    uint32_t sequence_ = 0;                     ///< number of sequences so far
    uint32_t budget_ = 0;                       ///< dwords of the announced sequence; 0 without one
    bool streamOpen_ = false;                   ///< see `IsStreamOpen`
    bool wantPreamble_ = true;                  ///< see `BeginCommands`
    bool computeStream_ = false;                ///< see `SetComputeStream`
    bool isCut_ = false;                        ///< a part of the sequence is missing
    std::atomic<bool> hasRefusedWork_ = false;  ///< see `HasRefusedWork`
    std::bitset<kPassTags> passTags_;           ///< kinds of work in the next submission
    SubmissionTag tag_;
};

}  // namespace mmd
