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

/// The layout of feedback buffers, in which the engine reports on a picture. The GPU decides whether such a
/// buffer is a block of 2 KiB, one of 128 KiB, or a list of items like that of `DecodeMessage::Form::Items`.
/// Before the engine gets a buffer, the library copies the template there, which says what to report.
class FeedbackLayout {
public:
    explicit FeedbackLayout(const DecodeCaps& caps);

    /// Returns what a buffer contains when the engine gets it.
    std::span<const std::byte> Template() const { return template_; }
    /// Sets how much the engine's firmware should log: 0 to 4. Has no effect if the layout has no log.
    void SetLogLevel(uint32_t level);
    /// Has the engine report statistics (`DecodeStatsWriter`), too. Lists of items always have them.
    void RequestStatistics();

    /// Reads the report in a buffer that the engine has written.
    PictureReport Read(std::span<const std::byte> feedback) const;

private:
    std::vector<std::byte> template_;  ///< see `Template`
    // Offsets in the buffer, in bytes.
    static constexpr size_t kReportInBlock = 4, kReportInItems = 12;
    size_t report_ = kReportInBlock;  ///< of the words with the fields of `PictureReport`
    size_t logLevel_ = 0;             ///< of the value that `SetLogLevel` sets; 0: the layout has no log
};

/// The pictures that the engine hasn't reported on yet, oldest first, and a ring of their feedback buffers.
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

    /// Removes the oldest picture, and returns it with the engine's report. If the engine still decodes the
    /// picture, waits if `wait` is set, else returns `Busy`. Fails if the wait times out. Later waits return
    /// `Busy` at once, as long as the engine hangs. The picture stays in the queue unless the result is `Ok`.
    Status TakeOldest(bool wait, Picture& picture, PictureReport& report);
    /// Removes the oldest picture without its report.
    void DropOldest();

    /// Locks a feedback buffer for the next picture, unless one is locked. Fails if the queue is full.
    Status Open();
    /// Adds a picture to the queue, and unlocks its buffer for the engine. See `FeedbackLayout::SetLogLevel`.
    Status Push(const Picture& picture, uint32_t logLevel = 0);
    /// Returns the buffer of the picture that was added last, or null if the queue is empty.
    VideoSurface* NewestBuffer() const;

    /// Passes all later reports on to `statistics`; null ends that.
    void SetStatistics(DecodeStatsWriter* statistics);
    /// Waits for the engine, and passes its reports on all pictures in the queue on. The pictures stay there.
    void FlushStatistics(DecodeStatsWriter& statistics);
    /// Removes the picture that was added last, if the engine didn't get it.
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
