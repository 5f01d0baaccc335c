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

/// Converts ticks of the GPU's clock to seconds. Returns 0 if the host doesn't say how fast the clock runs.
double GpuTicksToSeconds(const AdapterInfo& info, uint64_t ticks);

/// Measures when the GPU begins and ends each batch of graphics commands. The GPU writes its clock to a ring
/// in memory, which has the times of the last 8,191 batches. One thread writes batches; any thread can ask
/// for their times.
class GpuTimestamps {
public:
    static constexpr uint32_t kCapacity = 8192;

    /// Ticks of the GPU's clock.
    struct Times {
        uint64_t begin = 0;
        uint64_t end = 0;
    };

    /// Returns null if the host has no memory for the ring. The object must be destroyed while surfaces can
    /// still be released, and after all commands that reference it were submitted.
    static std::unique_ptr<GpuTimestamps> Create(GpuDevice& device);

    /// Has the GPU note the beginning of a batch. Of several calls before `End`, the last one counts.
    void Begin(PacketWriter& writer);
    /// Has the GPU note the end of the batch. Returns false if the stream is full; the batch then continues.
    bool End(PacketWriter& writer);
    /// Withdraws the last batch, whose commands were lost, so that no thread waits for it.
    void ForgetNewest() { newest_.fetch_sub(1, std::memory_order_release); }

    /// The number of the last batch that has an end, from 1 on; 0 before the first.
    uint64_t Newest() const { return newest_.load(std::memory_order_acquire); }
    /// The number of the last batch that the GPU has completed; 0 if there is none.
    uint64_t NewestDone() const;
    /// Whether the GPU has completed a batch. Batches that are no longer in the ring count as completed.
    bool IsDone(uint64_t batch) const;
    /// Waits until the GPU has completed a submitted batch. Returns false if that takes longer than `limit`.
    bool WaitUntilDone(uint64_t batch, platform::ms limit) const;
    /// Returns the times of a batch, or nothing if it isn't completed or no longer in the ring. Without a
    /// beginning, both times are those of the end.
    std::optional<Times> Find(uint64_t batch) const;

private:
    struct Entry {
        uint64_t begin;
        uint64_t end;
    };

    bool IsInRing(uint64_t batch) const;
    Entry& EntryOf(uint64_t batch) const { return entries_[batch % kCapacity]; }
    bool WriteStamp(PacketWriter& writer, uint64_t Entry::*word);

    OwnedSurface surface_;
    std::span<Entry> entries_;
    std::atomic<uint64_t> newest_ = 0;  ///< number of the last batch
    bool hasBegun_ = false;             ///< the next batch has a beginning
};

}  // namespace mmd
