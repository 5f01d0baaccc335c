#pragma once

#include <array>
#include <cstdint>

#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// What the host told last of the computer around an adapter: its power, its displays, and whether protected
/// films play. Until it tells, nothing is limited. Any thread may ask.
class ComputerState {
public:
    using DisplayList = std::array<HostDisplay, HostDisplaysEvent::kMost>;

    explicit ComputerState(const AdapterCore& adapter) : adapter_(adapter) {}

    void TakePowerEvent(const HostPowerEvent& event);
    void TakePowerState(const PowerStateBlock& state);
    void TakeDisplays(const DisplayList& displays);
    void TakeProtection(bool isProtected);

    /// Whether power management leaves video its full quality.
    bool HasFullPower() const;
    bool IsOnBattery() const;
    /// The level of video playback that the user's power scheme asks for. The highest number stands for none.
    uint32_t PlaybackLevel() const;
    /// Whether a protected film plays.
    bool IsProtected() const;
    /// Displays beyond those that the host named are all zero.
    DisplayList Displays() const;

private:
    const AdapterCore& adapter_;
    mutable platform::Mutex lock_;  ///< nothing is called while it is held
    HostPowerEvent powerEvent_;
    PowerStateBlock powerState_{.acLine = -1, .videoPlaybackLevel = -1};
    DisplayList displays_{};
    bool isProtected_ = false;
};

}  // namespace mmd
