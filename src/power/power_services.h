#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <span>

#include "mmd/guid.h"
#include "module/power_state_block.h"
#include "platform/power.h"
#include "platform/sync.h"

namespace mmd {

class GpuDevice;
class Settings;

/// Subscribes to changes of the system's power settings (power source, battery charge, power scheme and
/// others), keeps their latest values, and publishes these to the event dispatchers of all devices through
/// the object registry. The setting `EnabledPowerServices` has a bit for each power setting to follow.
class PowerServices {
public:
    explicit PowerServices(const Settings& settings);
    PowerServices(const PowerServices&) = delete;
    PowerServices& operator=(const PowerServices&) = delete;

    /// Publishes the latest values for one device, or for all devices if it is null.
    void Broadcast(GpuDevice* device = nullptr);

private:
    static constexpr size_t kSettingCount = 8;  ///< power settings that can be followed

    bool IsFollowed(size_t setting) const { return followed_ >> setting & 1; }
    void Subscribe(size_t setting);
    void OnPowerSetting(const Guid& setting, std::span<const std::byte> data);
    void RefreshAll();
    int32_t GetVideoPlaybackLevel();

    const uint32_t followed_;  ///< bit n for the power setting with index n

    platform::Mutex lock_;  ///< guards `state_`, and keeps broadcasts in the order of its changes; recursive
    PowerStateBlock state_;

    /// Destroyed first, as the last member: until then, they call `OnPowerSetting`, which uses the others.
    std::array<std::unique_ptr<platform::PowerSubscription>, kSettingCount> subscriptions_;
};

}  // namespace mmd
