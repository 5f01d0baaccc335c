#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace mmd {

/// Decides when a stream is refreshed, so that players can join it there. Either an intra picture comes, and
/// later pictures refer to none before it. Or there is intra refresh: a cycle of several pictures, each of
/// which has a different group of block columns intra-coded, until all columns were refreshed.
///
/// Order of calls for a picture: `BeginPicture`, `BeginningIntraRefresh`, `NextColumns`, `EndPicture`.
class RefreshSchedule {
public:
    /// Values of `intraRefreshMode`: no intra refresh, one cycle in each period, or one cycle after another.
    enum Mode : uint32_t { kNone = 0, kOncePerPeriod = 1, kAlways = 2 };
    struct Settings {
        bool byPictureNumber = false;  ///< periods count the application's own picture numbers, not pictures
        uint32_t period = 0;           ///< pictures between refreshes; 0: only on request
        uint32_t numberPeriod = 0;  ///< between refreshes, in the application's numbers (`byPictureNumber`)
        uint32_t intraRefreshMode = kNone;  ///< a `Mode`
        /// Pictures of a cycle. Only those of the lowest temporal layer count, to which later pictures refer.
        uint32_t intraRefreshLength = 8;
        uint32_t layerStep = 1;  ///< from one picture of the lowest layer to the next, in pictures
        uint32_t columns = 0;    ///< block columns of a picture
        /// The deblocking filter mixes a column with the next one, which is then refreshed as well.
        bool refreshesNextColumn = true;
    };
    /// For the engine: mode (0 off, 2 columns), first column, number of columns.
    using Columns = std::array<uint32_t, 3>;

    RefreshSchedule() = default;
    explicit RefreshSchedule(const Settings& settings) : settings_(settings) {}

    bool IsFirst() const { return pictures_ == 0; }
    /// Has the next picture restart the stream, like the first one.
    void RestartStream() {
        pictures_ = 0;
        if (!IsPeriodic()) cyclePosition_ = 0;  // with periods, `EndPicture` does that after the IDR picture
    }
    /// Has the next picture be an IDR picture, in whichever temporal layer: a viewer may wait for it.
    void Request() { isRequested_ = true; }
    bool IsRequested() const { return isRequested_; }

    /// Begins a picture. Returns whether a refresh starts with it. `number`: the application's own.
    bool BeginPicture(uint32_t number);
    /// If a cycle of intra refresh starts with this picture, which has to be of the lowest layer, and is
    /// completed before the next refresh: how many pictures of that layer it takes.
    std::optional<uint32_t> BeginningIntraRefresh() const;
    /// The columns of this picture that the engine has to intra-code.
    Columns NextColumns(bool isInFirstLayer) const;
    /// Counts the picture. `startedRefresh`: what `BeginPicture` returned.
    void EndPicture(uint32_t number, bool startedRefresh, bool wasIdr, bool wasInFirstLayer);

private:
    bool IsPeriodic() const { return settings_.byPictureNumber || settings_.period != 0; }
    uint32_t CycleLength() const;
    bool IsInCycle() const;

    Settings settings_{};
    uint32_t pictures_ = 0;       ///< since the stream began or was restarted
    uint32_t sinceRefresh_ = 0;   ///< pictures since the last refresh
    uint32_t lastNumber_ = 0;     ///< the application's number of the picture that began the last refresh
    uint32_t cyclePosition_ = 0;  ///< pictures of the lowest layer since the first of successive cycles began
    bool isRequested_ = false;
    bool wasRequested_ = false;  ///< the last refresh was a requested one: `kOncePerPeriod` skips its cycle
};

}  // namespace mmd
