#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace mmd {

/// Decides when a stream is refreshed, so that players can join it there. Either an intra picture comes, and
/// later pictures refer to none before it. Or there is intra refresh: a cycle of several pictures, each of
/// which has a different group of block columns intra-coded, until all columns were refreshed.
///
/// For each picture, call `IsDue`, `BeginningIntraRefresh`, `NextColumns` and `Advance` in this order.
class RefreshSchedule {
public:
    struct Settings {
        bool byNumber = false;          ///< periods count the application's own picture numbers, not pictures
        uint32_t period = 0;            ///< pictures between refreshes; 0: only on request
        uint32_t numberPeriod = 0;      ///< between refreshes, in the application's numbers (`byNumber`)
        uint32_t intraRefreshMode = 0;  ///< 0: none, 1: one wave in each period, 2: one after another
        /// Pictures of a wave. Only the lowest temporal layer counts, to which later pictures refer.
        uint32_t intraRefreshLength = 8;
        uint32_t layerStep = 1;  ///< from one picture of the lowest layer to the next, in pictures
        uint32_t columns = 0;    ///< block columns of a picture
        /// The deblocking filter mixes a column with the next one, which is then refreshed as well.
        bool overlaps = true;
    };
    /// For the engine: mode (0 off, 2 columns), first column, number of columns.
    using Columns = std::array<uint32_t, 3>;

    RefreshSchedule() = default;
    explicit RefreshSchedule(const Settings& settings) : settings_(settings) {}

    bool IsFirst() const { return pictures_ == 0; }
    /// Has the next picture restart the stream, like the first one.
    void RestartStream() {
        pictures_ = 0;
        if (!HasPeriods()) wavePosition_ = 0;  // with periods, `Advance` does that after the IDR picture
    }
    /// Has the next picture be an IDR picture, in whichever temporal layer: a viewer may wait for it.
    void Request() { isRequested_ = true; }
    bool IsRequested() const { return isRequested_; }

    /// Whether a refresh begins with the picture. `number`: the application's own.
    bool IsDue(uint32_t number);
    /// If a wave begins with this picture, which has to be of the lowest layer, and is completed before the
    /// next refresh: how many pictures of that layer it takes.
    std::optional<uint32_t> BeginningIntraRefresh() const;
    Columns NextColumns(bool isInFirstLayer);
    /// Takes the picture into account. `startedRefresh`: what `IsDue` returned.
    void Advance(uint32_t number, bool startedRefresh, bool wasIdr, bool wasInFirstLayer);

private:
    bool HasPeriods() const { return settings_.byNumber || settings_.period != 0; }
    uint32_t Length() const;
    bool Refreshes() const;

    Settings settings_{};
    uint32_t pictures_ = 0;
    /// Pictures since the last refresh, and the application's number of the picture that began it.
    uint32_t sinceRefresh_ = 0, lastNumber_ = 0;
    uint32_t wavePosition_ = 0;  ///< pictures of the lowest layer since the first of these waves began
    bool isRequested_ = false;
    bool wasRequested_ = false;  ///< the last refresh was a requested picture: in mode 1, no wave follows
};

}  // namespace mmd
