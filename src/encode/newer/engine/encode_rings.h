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

/// An engine's report about a piece of coded data: 32-bit values, followed by 0 where reports are shorter.
struct FeedbackRecord {
    /// As many as the longest report has: that of an encode engine, with its two sections of statistics.
    std::array<uint32_t, 106> words{};

    /// The report as the structure that this engine writes.
    template <class Report>
    Report As() const {
        return packet::Read<Report>(words);
    }
    /// What all engines' reports begin with.
    packet::ReportedPiece Piece() const { return As<packet::ReportedPiece>(); }
};

/// The memory for an engine's results: a ring of reports, and a ring of coded data, to which they refer. The
/// engine fills both. `Take` frees the oldest report; coded data is free once its task has ended. Tasks are
/// only submitted when their results fit (`EncodeTask::MayDispatch`).
class EncodeRings {
public:
    struct Sizes {
        uint32_t pictureBytes = 0;       ///< the most that a coded picture takes
        uint32_t pictures = 0;           ///< how many such pictures the ring of coded data holds
        uint32_t records = 0;            ///< how many reports the other ring holds
        uint32_t recordBytes = 0;        ///< size of a report
        uint32_t recordsPerPicture = 1;  ///< most reports about a picture, one for each piece of its data
    };

    EncodeRings() = default;
    EncodeRings(const EncodeRings&) = delete;
    EncodeRings& operator=(const EncodeRings&) = delete;

    Status Create(GpuDevice& device, const Sizes& sizes, const EngineMemory& memory);

    const Sizes& GetSizes() const { return sizes_; }
    const HwSurface* Feedback() const { return feedback_->MainPlane(); }
    const HwSurface* Output() const { return output_->MainPlane(); }
    uint32_t OutputBytes() const { return sizes_.pictureBytes * sizes_.pictures; }

    /// The oldest report that hasn't been taken. Empty if there is none.
    std::optional<FeedbackRecord> Peek() const;
    /// Frees the report that `Peek` returned.
    void Take();
    /// Whether the engine has written the last report about a task. Any thread may ask.
    bool IsReported(uint32_t task) const;

    /// Coded data from `offset` of its ring on. If it wraps around the end, the result is a copy in `joined`.
    /// Empty if a report is wrong, and there is no such place in the ring.
    std::span<std::byte> Piece(uint32_t offset, uint32_t bytes, std::vector<std::byte>& joined) const;

private:
    std::atomic_ref<uint32_t> Index(uint32_t packet::ReportIndices::*index) const;
    uint32_t Load(uint32_t index, uint32_t packet::ReportedPiece::*field) const;

    Sizes sizes_;
    OwnedSurface feedback_, output_;
    std::byte* reports_ = nullptr;            ///< CPU address of the memory with the ring of reports
    std::byte* pictures_ = nullptr;           ///< CPU address of the ring of coded data
    std::atomic<uint32_t> lastReported_ = 0;  ///< the last task whose reports were all taken
};

}  // namespace mmd
