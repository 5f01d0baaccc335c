#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "decode/decode_buffer_ring.h"
#include "decode/decode_caps.h"
#include "decode/decode_environment.h"
#include "decode/status_history.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class DecodeStatsWriter;

/// The block in which the engine reports on a picture. GPUs have one of three layouts; the host fills in the
/// beginning and what it wants of the engine.
class FeedbackLayout {
public:
    explicit FeedbackLayout(const DecodeCaps& caps);

    /// What a block holds before the engine gets it.
    std::span<const std::byte> Template() const { return template_; }
    /// How much the engine's firmware is to log, up to 4; not every layout has a place for it.
    void SetLogLevel(uint32_t level);
    /// Wants the times and counts of each picture, which one of the layouts always has.
    void RequestStatistics();

    PictureReport Read(std::span<const std::byte> feedback) const;

private:
    std::vector<std::byte> template_;
    size_t report_ = 4;  ///< three words: feedback number, status, affected blocks
    size_t logLevel_ = 0;
};

/// The pictures that the engine has not yet reported on, in the order of their submission. Each has a
/// feedback buffer of its own.
class FeedbackQueue {
public:
    struct Picture {
        Ticket target = Ticket::None;
        PictureStatus status;
    };

    explicit FeedbackQueue(const DecodeEnvironment& environment);

    Status Create(uint32_t length);
    void Release();

    bool IsEmpty() const { return count_ == 0; }
    bool IsFull() const { return count_ == slots_.size(); }
    bool HoldsTarget(Ticket target) const;

    /// Takes the oldest picture out together with the engine's report. `Status::Busy` while the engine still
    /// works on it, or hangs if `wait`. After any answer but `Ok` the picture stays.
    Status TakeOldest(bool wait, Picture& picture, PictureReport& report);
    void DropOldest();

    /// Gets a feedback buffer ready for the next picture; one that no picture took stays ready. Not for a
    /// full queue.
    Status Open();
    /// Hands the buffer over to the engine, which also writes as much of a log as it is asked for. The
    /// picture is the newest one from now on.
    Status Push(const Picture& picture, uint32_t logLevel = 0);
    /// Null in an empty queue.
    VideoSurface* NewestBuffer() const;

    /// Gets all reports from now on; null ends that.
    void SetStatistics(DecodeStatsWriter* statistics);
    /// Hands it those on the pictures that are still in the queue, and waits for the engine.
    void FlushStatistics(DecodeStatsWriter& statistics);
    void DropNewest();

private:
    struct Slot {
        OwnedSurface buffer;
        Picture picture;
    };

    DecodeBufferRequest Request() const {
        return {.bytes = static_cast<uint32_t>(layout_.Template().size()),
                .heap = environment_.caps.Heaps().feedback,
                .cpuUse = CpuUse::Reads};
    }
    size_t IndexOf(size_t place) const { return (first_ + place) % slots_.size(); }

    DecodeEnvironment environment_;
    FeedbackLayout layout_;
    std::vector<Slot> slots_;
    size_t first_ = 0;
    size_t count_ = 0;
    bool open_ = false;
    DecodeStatsWriter* statistics_ = nullptr;
};

}  // namespace mmd
