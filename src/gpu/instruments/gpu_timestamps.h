#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "gpu/video_surface.h"
#include "platform/clock.h"

namespace mmd {

class AdapterInfo;
class GpuDevice;
class PacketWriter;

/// Seconds that the GPU's clock takes for so many ticks; 0 when the host doesn't tell how fast it runs.
double GpuTicksToSeconds(const AdapterInfo& info, uint64_t ticks);

/// When the GPU worked on the last 8,192 batches of graphics commands. The GPU itself notes it, in a ring in
/// its memory. One thread writes batches; any thread may ask about them.
class GpuTimestamps {
public:
    static constexpr uint32_t kCapacity = 8192;

    /// Ticks of the GPU's clock.
    struct Times {
        uint64_t begin = 0;
        uint64_t end = 0;
    };

    /// Null when the host has no memory for the ring. It must go while surfaces can still be released, and
    /// after all commands that name it were submitted.
    static std::unique_ptr<GpuTimestamps> Create(GpuDevice& device);

    /// The batch begins here. Of several beginnings the last one counts.
    void Begin(PacketWriter& writer);
    /// False when the stream has no room for it; then the batch goes on.
    bool End(PacketWriter& writer);
    /// The last batch never got to the GPU, so nobody must wait for it.
    void ForgetNewest() { newest_.fetch_sub(1, std::memory_order_release); }

    /// The last batch with an end, counted from 1; 0 before the first.
    uint64_t Newest() const { return newest_.load(std::memory_order_acquire); }
    /// The last one that the GPU has done; 0 for none.
    uint64_t NewestDone() const;
    /// False while the GPU hasn't come to the end of the batch. Batches that have left the ring count as
    /// done.
    bool IsDone(uint64_t batch) const;
    /// False when the time ran out. The batch must have been submitted.
    bool WaitUntilDone(uint64_t batch, platform::ms limit) const;
    /// Empty unless the batch is done and still in the ring. One without a beginning took no time.
    std::optional<Times> Find(uint64_t batch) const;

private:
    struct Entry {
        uint64_t begin;
        uint64_t end;
    };

    bool IsInRing(uint64_t batch) const;
    Entry& EntryOf(uint64_t batch) const { return entries_[batch % kCapacity]; }
    /// The GPU's clock goes into a word of the next batch's entry.
    bool WriteStamp(PacketWriter& writer, uint64_t Entry::*word);

    OwnedSurface surface_;
    std::span<Entry> entries_;
    std::atomic<uint64_t> newest_ = 0;
    bool hasBegun_ = false;
};

}  // namespace mmd
