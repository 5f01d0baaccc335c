#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "decode/decode_environment.h"
#include "decode/status_history.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// The block in which the engine reports on a picture. GPUs have one of three layouts; the host fills in the
/// beginning and what it wants of the engine.
class FeedbackLayout {
public:
    explicit FeedbackLayout(const DecodeCaps& caps);

    std::span<const std::byte> Template() const { return template_; }
    PictureReport Read(std::span<const std::byte> feedback) const;

private:
    struct Offsets {
        uint32_t feedbackNumber, status, affectedBlocks;
    };

    Offsets offsets_;
    std::vector<std::byte> template_;
};

/// The pictures that the engine has not yet reported on, in the order of their submission. Each has its own
/// feedback buffer.
class FeedbackQueue {
public:
    /// A picture that was submitted.
    struct Picture {
        const VideoSurface* target = nullptr;
        PictureStatus status;
    };

    explicit FeedbackQueue(const DecodeEnvironment& environment)
        : environment_(environment), layout_(environment.caps) {}

    Status Create(uint32_t length);
    void Release();

    bool IsEmpty() const { return count_ == 0; }
    bool IsFull() const { return count_ == slots_.size(); }
    bool HoldsTarget(const VideoSurface* target) const;

    /// Asks for the oldest picture's report. `Status::Busy` while the engine still works on it, unless
    /// `wait`. Any answer but `Ok` leaves the picture in the queue.
    Status ReadOldest(bool wait, PictureReport& report);
    const Picture& Oldest() const { return slots_[first_].picture; }
    void DropOldest();

    /// Prepares the next free feedback buffer.
    Status Open();
    /// The picture enters the queue with it.
    Status Push(const Picture& picture);
    /// Takes the newest picture back, whose submission failed.
    void DropNewest();
    /// The feedback buffer of the newest picture.
    VideoSurface* NewestBuffer() const;

private:
    struct Slot {
        OwnedSurface buffer;
        Picture picture;
    };

    size_t IndexOf(size_t place) const { return (first_ + place) % slots_.size(); }

    DecodeEnvironment environment_;
    FeedbackLayout layout_;
    std::vector<Slot> slots_;
    size_t first_ = 0;
    size_t count_ = 0;
    bool open_ = false;
};

}  // namespace mmd
