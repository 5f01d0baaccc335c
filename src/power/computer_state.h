#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "mmd/adapter_records.h"
#include "module/power_state_block.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// What the host told last of the computer around an adapter: its power, its displays, and whether protected
/// films play. Until it tells, nothing is limited. Any thread may ask.
class ComputerState {
public:
    /// A display that shows something. The first words of the host's own record.
    struct Display {
        uint32_t flags = 0;
        uint32_t refreshRate = 0;
        uint32_t width = 0;
        uint32_t height = 0;
    };
    static constexpr size_t kDisplayCount = 6;
    using DisplayList = std::array<Display, kDisplayCount>;

    static constexpr size_t kPowerEventSize = 532;

    explicit ComputerState(const AdapterCore& adapter) : adapter_(adapter) {}

    /// Shorter data leaves the rest as it was.
    void TakePowerEvent(std::span<const std::byte> event);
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
    HostRecord<kPowerEventSize> powerEvent_;
    PowerStateBlock powerState_{.acLine = -1, .videoPlaybackLevel = -1};
    DisplayList displays_{};
    bool isProtected_ = false;
};

}  // namespace mmd
