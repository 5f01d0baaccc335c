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

/// Follows the system's power settings and tells the devices' event dispatchers about each change, through
/// the object registry. The settings choose what is followed.
class PowerServices {
public:
    explicit PowerServices(const Settings& settings);
    PowerServices(const PowerServices&) = delete;
    PowerServices& operator=(const PowerServices&) = delete;

    /// Tells the present state on behalf of one device, or of all.
    void Broadcast(GpuDevice* device = nullptr);

private:
    static constexpr size_t kSettingCount = 8;

    bool IsFollowed(size_t setting) const { return followed_ >> setting & 1; }
    void Subscribe(size_t setting);
    void OnPowerSetting(const Guid& setting, std::span<const std::byte> data);
    /// Asks for what the system doesn't report by itself.
    void RefreshAll();
    int32_t GetVideoPlaybackLevel();

    const uint32_t followed_;  ///< a bit for each setting

    platform::Mutex lock_;  ///< guards the state and keeps the broadcasts in the order of its changes
    PowerStateBlock state_;

    /// Last: they call back until they are gone.
    std::array<std::unique_ptr<platform::PowerSubscription>, kSettingCount> subscriptions_;
};

}  // namespace mmd
