#include "power/power_services.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "module/object_registry.h"
#include "platform/power_settings.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Indices into `kSettings`, of the power settings whose values are kept.
enum PowerSetting : size_t {
    kPowerSource = 0,
    kBatteryCharge = 1,
    kVideoPlayback = 5,
    kSchemePersonality = 7
};

/// The system's identifiers of the power settings. The values of those with a comment instead of a name
/// aren't kept: a change of one only publishes the present state once more.
constexpr std::array<Guid, 8> kSettings{{
    platform::power_setting::kPowerSource,
    platform::power_setting::kBatteryPercent,
    {0x6FE69556, 0x704A, 0x47A0, {0x8F, 0x24, 0xC2, 0x8D, 0x93, 0x6F, 0xDA, 0x47}},  // display state
    {0x786E8A1D, 0xB427, 0x4344, {0x92, 0x07, 0x09, 0xE7, 0x0B, 0xDC, 0xBE, 0xA9}},  // user presence
    {0x02731015, 0x4510, 0x4526, {0x99, 0xE6, 0xE5, 0xA1, 0x7E, 0xBD, 0x1A, 0xEA}},  // monitor power
    platform::power_setting::kVideoPlayback,
    {0x98A7F580, 0x01F7, 0x48AA, {0x9C, 0x0F, 0x44, 0x35, 0x2C, 0x29, 0xE5, 0xC0}},  // away mode
    platform::power_setting::kSchemePersonality,
}};
/// The group of power settings that `kVideoPlayback` belongs to.
constexpr Guid kMultimedia{0x9596FB26, 0x9850, 0x41FD, {0xAC, 0x3E, 0xF7, 0xC3, 0xC0, 0x0A, 0xFD, 0x4B}};

/// The identifiers that a power setting can have as its value, for levels 1 to 3 of the `PowerStateBlock`.
using Levels = std::array<Guid, 3>;
constexpr Levels kPersonalities{{
    {0xA1841308, 0x3541, 0x4FAB, {0xBC, 0x81, 0xF7, 0x15, 0x56, 0xF2, 0x0B, 0x4A}},  // power saver
    platform::kBalancedScheme,
    {0x8C5E7FDA, 0xE8BF, 0x4A96, {0x9A, 0x85, 0xA6, 0xE2, 0x3A, 0x8C, 0x63, 0x5C}},  // high performance
}};
// Power saving, balanced, video quality. The system lists them in the opposite order.
constexpr Levels kPlaybackLevels{platform::kVideoPlaybackLevels[2], platform::kVideoPlaybackLevels[1],
                                 platform::kVideoPlaybackLevels[0]};

constexpr int32_t kUnknown = -1;

/// Sets `level` to the number of `value` among `levels`, from 1 on. Leaves it as it is if there is none.
void UpdateLevel(const Levels& levels, const std::optional<Guid>& value, int32_t& level) {
    const auto found = std::ranges::find(levels, value);
    if (found != levels.end()) level = static_cast<int32_t>(found - levels.begin()) + 1;
}

int32_t GetSchemePersonalityLevel() {
    int32_t level = kUnknown;
    UpdateLevel(kPersonalities, platform::ActiveScheme(), level);
    return level;
}

}  // namespace

PowerServices::PowerServices(const Settings& settings)
    : followed_(settings.GetValue(Setting::EnabledPowerServices)),
      state_{.acLine = kUnknown,
             .batteryPercent = kUnknown,
             .unused8 = {kUnknown, kUnknown},
             .videoPlaybackLevel = kUnknown,
             .unused20 = kUnknown,
             .schemePersonality = kUnknown} {
    // This also reads the power source into `state_`. By default, changes of the source aren't followed: the
    // power scheme and the host's events say what to save on battery. Only a GPU whose clocks come from the
    // host's table then keeps those of the source that it started with.
    state_.videoPlaybackLevel = GetVideoPlaybackLevel();
    for (size_t setting = 0; setting < kSettingCount; ++setting)
        if (IsFollowed(setting)) Subscribe(setting);
}

/// Subscribes to the power setting with this index. If the system refuses, drops the earlier subscriptions,
/// and reads and publishes all current values once instead. Later subscriptions are kept.
void PowerServices::Subscribe(size_t setting) {
    subscriptions_[setting] = platform::PowerSubscription::Open(
        kSettings[setting],
        [this](const Guid& changed, std::span<const std::byte> data) { OnPowerSetting(changed, data); });
    if (subscriptions_[setting]) return;
    TraceFailure(TraceCategory::System);
    for (auto& earlier : subscriptions_) earlier.reset();
    RefreshAll();
}

/// Stores a power setting's new value from `data`, unless it is unknown, and publishes the state.
void PowerServices::OnPowerSetting(const Guid& setting, std::span<const std::byte> data) {
    if (data.empty()) return;
    const std::scoped_lock lock(lock_);
    if (setting == kSettings[kPowerSource]) {
        // 0 is mains power, others are a battery or an uninterruptible power supply.
        if (uint32_t source; ReadRecord(data, source)) state_.acLine = source == 0;
    } else if (setting == kSettings[kBatteryCharge]) {
        ReadRecord(data, state_.batteryPercent);
    } else if (setting == kSettings[kVideoPlayback]) {
        if (Guid level; ReadRecord(data, level))
            UpdateLevel(kPlaybackLevels, level, state_.videoPlaybackLevel);
    } else if (Guid scheme; setting == kSettings[kSchemePersonality] && data.size() == sizeof scheme) {
        ReadRecord(data, scheme);  // only this setting needs the exact size
        UpdateLevel(kPersonalities, scheme, state_.schemePersonality);
    }
    Broadcast();
}

/// Reads the current value of each followed power setting from the system, and publishes the state.
void PowerServices::RefreshAll() {
    const std::scoped_lock lock(lock_);
    const platform::PowerStatus power = platform::CurrentPower();
    if (IsFollowed(kPowerSource)) state_.acLine = power.acLine;
    if (IsFollowed(kBatteryCharge)) state_.batteryPercent = power.batteryPercent;
    if (IsFollowed(kVideoPlayback)) state_.videoPlaybackLevel = GetVideoPlaybackLevel();
    if (IsFollowed(kSchemePersonality)) state_.schemePersonality = GetSchemePersonalityLevel();
    Broadcast();
}

/// Reads the level of video playback (1 to 3) that the active power scheme has for the current power source,
/// or `kUnknown`. Stores the power source in `state_.acLine`.
int32_t PowerServices::GetVideoPlaybackLevel() {
    state_.acLine = platform::CurrentPower().acLine;
    const std::optional<Guid> scheme = platform::ActiveScheme();
    if (!scheme) return kUnknown;
    const auto index =
        platform::SchemeValue(*scheme, kMultimedia, kSettings[kVideoPlayback], state_.acLine != 0);
    // Index 0 is the best quality, which is level 3.
    return index && *index < kPlaybackLevels.size() ? 3 - static_cast<int32_t>(*index) : kUnknown;
}

/// Publishes the state for one device, or for all if null. Callers may hold `lock_`, which is recursive.
void PowerServices::Broadcast(GpuDevice* device) {
    ObjectRegistry* const registry = ObjectRegistry::Get();
    if (!registry) {
        TraceFailure(TraceCategory::System);
        return;
    }
    const std::scoped_lock lock(lock_);
    RegistryNotice notice{.kind = NoticeKind::PowerSetting, .device = device, .powerState = &state_};
    registry->Publish(notice);
}

}  // namespace mmd
