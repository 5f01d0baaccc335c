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

/// The feedback buffer, in which the engine reports on a picture. The library writes its beginning, and what
/// to report. Depending on the GPU, it is a block of 2 or 128 KiB, or a list of items as in decode messages.
class FeedbackLayout {
public:
    explicit FeedbackLayout(const DecodeCaps& caps);

    /// Returns what the buffer contains when the engine gets it.
    std::span<const std::byte> Template() const { return template_; }
    /// Sets how much the engine's firmware should log, up to 4. Has no effect if the layout has no log.
    void SetLogLevel(uint32_t level);
    /// Has the engine report times and counts of each picture. Lists of items always have them.
    void RequestStatistics();

    /// Reads the report in a buffer that the engine has written.
    PictureReport Read(std::span<const std::byte> feedback) const;

private:
    std::vector<std::byte> template_;
    // Offsets in the buffer.
    static constexpr size_t kReportInBlock = 4, kReportInItems = 12;
    size_t report_ = kReportInBlock;  ///< of three words: feedback number, status, affected blocks
    size_t logLevel_ = 0;             ///< 0: the layout doesn't have it
};

/// The pictures that the engine has yet to report on, oldest first, and a ring of their feedback buffers.
class FeedbackQueue {
public:
    struct Picture {
        Ticket target = Ticket::None;  ///< identifies the surface that the engine writes
        PictureStatus status;
    };

    explicit FeedbackQueue(const DecodeEnvironment& environment);

    /// Makes the buffers for up to `length` pictures.
    Status Create(uint32_t length);
    void Release();

    bool IsEmpty() const { return count_ == 0; }
    bool IsFull() const { return count_ == slots_.size(); }
    /// Whether a picture in the queue is decoded into this surface.
    bool HoldsTarget(Ticket target) const;

    /// Removes the oldest picture, and returns it with the engine's report. While the engine still decodes
    /// it, waits if `wait` is set, else returns `Busy`. A wait that times out fails; once the engine is known
    /// to hang, the result is `Busy` at once. The picture stays unless the result is `Ok`.
    Status TakeOldest(bool wait, Picture& picture, PictureReport& report);
    /// Removes the oldest picture without its report.
    void DropOldest();

    /// Locks a feedback buffer for the next picture, unless one is locked. The queue must not be full.
    Status Open();
    /// Adds a picture to the queue, and unlocks its buffer for the engine. `logLevel` as in `FeedbackLayout`.
    Status Push(const Picture& picture, uint32_t logLevel = 0);
    /// Returns the buffer of the picture that was added last, or null if the queue is empty.
    VideoSurface* NewestBuffer() const;

    /// Passes all later reports on to `statistics`; null ends that.
    void SetStatistics(DecodeStatsWriter* statistics);
    /// Passes the reports on the pictures in the queue on, and waits for the engine. The pictures stay.
    void FlushStatistics(DecodeStatsWriter& statistics);
    /// Removes the picture that was added last: the engine didn't get it.
    void DropNewest();

private:
    struct Slot {
        OwnedSurface buffer;
        Picture picture;
    };

    /// Describes a feedback buffer.
    DecodeBufferRequest Request() const {
        return {.bytes = static_cast<uint32_t>(layout_.Template().size()),
                .heap = environment_.caps.Heaps().feedback,
                .cpuUse = CpuUse::Reads};
    }
    /// Returns the index in `slots_` of a picture by its position in the queue.
    size_t IndexOf(size_t position) const { return (first_ + position) % slots_.size(); }

    DecodeEnvironment environment_;
    FeedbackLayout layout_;
    std::vector<Slot> slots_;                  ///< the ring
    size_t first_ = 0;                         ///< index of the oldest picture
    size_t count_ = 0;                         ///< pictures in the queue
    bool open_ = false;                        ///< the buffer after the newest picture is locked
    DecodeStatsWriter* statistics_ = nullptr;  ///< see `SetStatistics`
};

}  // namespace mmd
