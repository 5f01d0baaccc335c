#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// Decides when a stream is refreshed, so that others can join it: by a picture that refers to none before
/// it, or column by column within the pictures of a wave.
class RefreshSchedule {
public:
    struct Settings {
        bool byNumber = false;      ///< periods count the application's own numbers of pictures
        uint32_t period = 0;        ///< in pictures; 0: only on request
        uint32_t numberPeriod = 0;  ///< in numbers
        uint32_t waves = 0;         ///< in place of pictures: 0 none, 1 one a period, 2 one after the other
        uint32_t waveLength = 8;    ///< in pictures
        uint32_t columns = 0;       ///< of blocks
        bool overlaps = true;       ///< the loop filter mixes a column with the next
    };
    /// What an engine is told: how it refreshes, the first column, and how many.
    using Columns = std::array<uint32_t, 3>;

    RefreshSchedule() = default;
    explicit RefreshSchedule(const Settings& settings) : settings_(settings) {}

    bool IsFirst() const { return pictures_ == 0; }
    /// The next picture begins the stream once more.
    void BeginAnew() { pictures_ = 0; }
    /// The next picture of the first layer is to be one that refers to none before it.
    void Request() { isRequested_ = true; }
    bool IsRequested() const { return isRequested_; }

    // For each picture, in this order.
    /// Whether a refresh begins with it.
    bool IsDue(uint32_t number, bool isInFirstLayer);
    Columns NextColumns();
    void Advance(uint32_t number, bool wasDue, bool wasIdr);

private:
    Settings settings_{};
    uint32_t pictures_ = 0;
    uint32_t sinceRefresh_ = 0, lastNumber_ = 0;
    bool isRequested_ = false;
    bool wasRequested_ = false;  ///< the last refresh, so that no wave follows it
};

}  // namespace mmd
