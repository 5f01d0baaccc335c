#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace mmd {

/// What the engine reports about a decoded picture, as far as applications can ask for it.
struct PictureReport {
    uint32_t feedbackNumber = 0;  ///< the application's number for the picture
    uint32_t status = 0;          ///< 0: decoded without errors
    uint32_t affectedBlocks = 0;  ///< number of blocks with errors
};

/// A picture's entry in the status reports that an application can ask for: a record of the codec's, such as
/// `HostH264Status`. The codec fills it from the picture's parameters, and `Add` completes it.
struct PictureStatus {
    static constexpr size_t kMaxBytes = 45;

    /// Makes a status of the codec's record.
    template <typename Entry>
    static PictureStatus Of(uint32_t feedbackNumber, const Entry& entry) {
        static_assert(sizeof entry <= kMaxBytes);
        PictureStatus status{.feedbackNumber = feedbackNumber, .bytes = sizeof entry};
        std::memcpy(status.entry.data(), &entry, sizeof entry);
        return status;
    }

    /// Writes the engine's report into the entry.
    void Add(const PictureReport& report);
    std::span<const std::byte> Entry() const { return std::span(entry).first(bytes); }

    /// Whether the report is about this picture.
    bool IsAbout(const PictureReport& report) const {
        return ((report.feedbackNumber ^ feedbackNumber) & numberMask) == 0;
    }

    uint32_t feedbackNumber = 0;
    uint32_t numberMask = UINT32_MAX;  ///< the bits of the number that `IsAbout` compares
    uint8_t bytes = 0;                 ///< size of the record in `entry`; 0: the codec has no status reports
    std::array<std::byte, kMaxBytes> entry{};
};

/// The status entries of the last pictures, until the application asks for them. All have the same size.
class StatusHistory {
public:
    void Push(const PictureStatus& status);
    /// Moves as many entries as fit into `out`, newest first, and fills the rest of it with zeros.
    void Take(std::span<std::byte> out);
    void Clear() { count_ = 0; }

private:
    static constexpr size_t kEntries = 512;

    std::vector<std::byte> entries_;  ///< a ring; empty before the first one tells their size
    size_t next_ = 0;                 ///< index of the next entry
    size_t count_ = 0;                ///< entries that the application hasn't taken yet
};

}  // namespace mmd
