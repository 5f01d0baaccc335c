#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace mmd {

/// Decides when a stream is refreshed, so that others can join it: by a picture that refers to none before
/// it, or column by column within the pictures of a wave.
class RefreshSchedule {
public:
    struct Settings {
        bool byNumber = false;          ///< periods count the application's own numbers of pictures
        uint32_t period = 0;            ///< in pictures; 0: only on request
        uint32_t numberPeriod = 0;      ///< in numbers
        uint32_t intraRefreshMode = 0;  ///< 0: none, 1: one a period, 2: one after the other
        /// In pictures of the first layer, as others don't hand on what they refresh.
        uint32_t intraRefreshLength = 8;
        uint32_t layerStep = 1;  ///< from one picture of the first layer to the next
        uint32_t columns = 0;    ///< of blocks
        bool overlaps = true;    ///< the loop filter mixes a column with the next
    };
    /// What an engine is told: how it refreshes, the first column, and how many.
    using Columns = std::array<uint32_t, 3>;

    RefreshSchedule() = default;
    explicit RefreshSchedule(const Settings& settings) : settings_(settings) {}

    bool IsFirst() const { return pictures_ == 0; }
    /// The next picture begins the stream once more.
    void BeginAnew() {
        pictures_ = 0;
        if (!HasPeriods()) turns_ = 0;
    }
    /// The next picture is to be one that refers to none before it. It comes at once, in whichever layer, as
    /// somebody who can't see anything waits for it.
    void Request() { isRequested_ = true; }
    bool IsRequested() const { return isRequested_; }

    // For each picture, in this order.
    /// Whether a refresh begins with it.
    bool IsDue(uint32_t number);
    /// The pictures of the first layer in which everything is refreshed, if that begins with this one, which
    /// is of that layer.
    std::optional<uint32_t> BeginningIntraRefresh() const;
    Columns NextColumns(bool isInFirstLayer);
    void Advance(uint32_t number, bool wasDue, bool wasIdr, bool wasInFirstLayer);

private:
    bool HasPeriods() const { return settings_.byNumber || settings_.period != 0; }
    /// Of a wave.
    uint32_t Length() const;
    bool Refreshes() const;

    Settings settings_{};
    uint32_t pictures_ = 0;
    uint32_t sinceRefresh_ = 0, lastNumber_ = 0;
    uint32_t turns_ = 0;  ///< of waves, since the first one began
    bool isRequested_ = false;
    bool wasRequested_ = false;  ///< the last refresh, so that no wave follows it
};

}  // namespace mmd
