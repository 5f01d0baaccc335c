#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace mmd {

/// What the engine says about a picture. How long it took matters to `DecodeStatsWriter` only.
struct PictureReport {
    uint32_t feedbackNumber = 0;
    uint32_t status = 0;  ///< 0: decoded without errors
    uint32_t affectedBlocks = 0;
};

/// A picture's line in the application's status reports. The codec fills it when the picture is submitted;
/// the engine's answer is added later. All codecs have the last four bytes in common: status, a zero byte and
/// the count of affected blocks.
struct PictureStatus {
    static constexpr size_t kMaxBytes = 45;

    /// The codec's own entry.
    template <typename Entry>
    static PictureStatus Of(uint32_t feedbackNumber, const Entry& entry) {
        static_assert(sizeof entry <= kMaxBytes);
        PictureStatus status{.feedbackNumber = feedbackNumber, .bytes = sizeof entry};
        std::memcpy(status.entry.data(), &entry, sizeof entry);
        return status;
    }

    void Add(const PictureReport& report);
    std::span<const std::byte> Entry() const { return std::span(entry).first(bytes); }

    /// Whether the engine speaks of this picture.
    bool IsAbout(const PictureReport& report) const {
        return ((report.feedbackNumber ^ feedbackNumber) & numberMask) == 0;
    }

    uint32_t feedbackNumber = 0;
    uint32_t numberMask = UINT32_MAX;  ///< of the bits that a codec compares
    uint8_t bytes = 0;  ///< 0: the codec reports no status, and its feedback numbers are not compared
    std::array<std::byte, kMaxBytes> entry{};
};

/// The last pictures' lines until the application asks for them. The oldest one makes room.
class StatusHistory {
public:
    void Push(const PictureStatus& status);
    /// Moves as many whole lines as fit into `out`, newest first, and clears the rest of it.
    void Take(std::span<std::byte> out);
    void Clear() { count_ = 0; }

private:
    static constexpr size_t kLines = 512;

    std::vector<std::byte> lines_;  // made with the first line; all have the same size
    size_t next_ = 0;
    size_t count_ = 0;
};

}  // namespace mmd
