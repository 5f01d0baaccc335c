#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "encode/newer/engine/engine_memory.h"
#include "programs/engines/newer_encoders/packets.h"

namespace mmd {

namespace packet = programs::newer_encoders;

/// What an engine tells about a piece of a task's output. Engines report fewer words than there is room for.
struct FeedbackRecord {
    std::array<uint32_t, 106> words{};

    template <class Report>
    Report As() const {
        return packet::Read<Report>(words);
    }
    packet::ReportedPiece Piece() const { return As<packet::ReportedPiece>(); }
};

/// The memory that an engine shares with the library: a ring of reports, and one of coded pictures.
class EncodeRings {
public:
    struct Sizes {
        uint32_t pictureBytes = 0;  ///< the most that a picture takes
        uint32_t pictures = 0;      ///< with room in the output at once
        uint32_t records = 0;
        uint32_t recordBytes = 0;
        uint32_t recordsPerPicture = 1;
    };

    EncodeRings() = default;
    EncodeRings(const EncodeRings&) = delete;
    EncodeRings& operator=(const EncodeRings&) = delete;

    Status Create(GpuDevice& device, const Sizes& sizes, const EngineMemory& memory);

    const Sizes& GetSizes() const { return sizes_; }
    const HwSurface* Feedback() const { return feedback_->MainPlane(); }
    const HwSurface* Output() const { return output_->MainPlane(); }
    uint32_t OutputBytes() const { return sizes_.pictureBytes * sizes_.pictures; }

    /// The oldest report that was not taken yet.
    std::optional<FeedbackRecord> Peek() const;
    void Take();
    /// Whether the engine has reported all about a task, in however many pieces. Any thread may ask.
    bool IsReported(uint32_t task) const;

    /// Bytes of the output; copied to `joined` when they go on at the ring's start. Empty for places that the
    /// ring doesn't have.
    std::span<std::byte> Piece(uint32_t offset, uint32_t bytes, std::vector<std::byte>& joined) const;

private:
    std::atomic_ref<uint32_t> Index(uint32_t packet::ReportIndices::*index) const;
    /// A part of a report that the engine may be about to write.
    uint32_t Load(uint32_t place, uint32_t packet::ReportedPiece::*part) const;

    Sizes sizes_;
    OwnedSurface feedback_, output_;
    std::byte* reports_ = nullptr;
    std::byte* pictures_ = nullptr;
    std::atomic<uint32_t> lastReported_ = 0;  ///< the last task whose reports were all taken
};

}  // namespace mmd
