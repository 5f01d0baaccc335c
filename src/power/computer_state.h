#pragma once

#include <array>
#include <cstdint>

#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// The latest power state, displays and protection state of the computer, as the host and the system have
/// reported them. Before the first report, video has full power. Any thread may call it.
class ComputerState {
public:
    using DisplayList = std::array<HostDisplay, HostDisplaysEvent::kMost>;

    explicit ComputerState(const AdapterCore& adapter) : adapter_(adapter) {}

    void TakePowerEvent(const HostPowerEvent& event);
    void TakePowerState(const PowerStateBlock& state);
    void TakeDisplays(const DisplayList& displays);
    void TakeProtection(bool isProtected);

    bool HasFullPower() const;
    bool IsOnBattery() const;
    /// The power scheme's video quality: 1 saves power, 2 balanced, 3 full. 0xFFFFFFFF: not reported.
    uint32_t PlaybackLevel() const;
    /// Whether a protected video is playing on the computer.
    bool IsProtected() const;
    /// Entries that the host hasn't reported are all 0.
    DisplayList Displays() const;

private:
    const AdapterCore& adapter_;
    mutable platform::Mutex lock_;                                        ///< guards the reports below
    HostPowerEvent powerEvent_;                                           ///< from the host
    PowerStateBlock powerState_{.acLine = -1, .videoPlaybackLevel = -1};  ///< from the system
    DisplayList displays_{};
    bool isProtected_ = false;
};

}  // namespace mmd
