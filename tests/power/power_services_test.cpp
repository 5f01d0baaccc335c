#include "power/power_services.h"

#include <array>
#include <gtest/gtest.h>

#include "mmd/adapter_fields.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"
#include "support/loaded_settings.h"

namespace mmd::power_services_test {
namespace {

// Power settings of the system.
constexpr Guid kPowerSource{0x5D3E9A59, 0xE9D5, 0x4B00, {0xA6, 0xBD, 0xFF, 0x34, 0xFF, 0x51, 0x65, 0x48}};
constexpr Guid kBattery{0xA7AD8041, 0xB45A, 0x4CAE, {0x87, 0xA3, 0xEE, 0xCB, 0xB4, 0x68, 0xA9, 0xE1}};
constexpr Guid kDisplayState{0x6FE69556, 0x704A, 0x47A0, {0x8F, 0x24, 0xC2, 0x8D, 0x93, 0x6F, 0xDA, 0x47}};
constexpr Guid kPlayback{0x34C7B99F, 0x9A6D, 0x4B3C, {0x8D, 0xC7, 0xB6, 0x69, 0x3B, 0x78, 0xCE, 0xF4}};
constexpr Guid kPersonality{0x245D8541, 0x3943, 0x4422, {0xB0, 0x25, 0x13, 0xA7, 0x84, 0xF6, 0x79, 0xB7}};

// Values of the last two: kinds of power schemes and of video playback.
constexpr Guid kPowerSaver{0xA1841308, 0x3541, 0x4FAB, {0xBC, 0x81, 0xF7, 0x15, 0x56, 0xF2, 0x0B, 0x4A}};
constexpr Guid kVideoQuality{0x5C67A112, 0xA4C9, 0x483F, {0xB4, 0xA7, 0x1D, 0x47, 0x3B, 0xEC, 0xAF, 0xDC}};

template <typename T>
std::vector<std::byte> DataOf(const T& value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    return {bytes.begin(), bytes.end()};
}

/// AC line (1: mains), battery charge in percent, video playback level, personality of the power scheme. The
/// last two: 1 saves power, 2 is balanced, 3 is best quality. -1: unknown.
using State = std::array<int32_t, 4>;

/// Receives the notifications for a device in place of its event dispatcher.
class Listener : public TrackedObject {
public:
    explicit Listener(GpuDevice& device) : device_(device) {
        ObjectRegistry::Get()->Register(this, &device_, NoticeKind::PowerSetting);
    }
    ~Listener() override { ObjectRegistry::Get()->Unregister(this, &device_, NoticeKind::PowerSetting); }
    void OnRegistryNotification(RegistryNotice& notice) override {
        const PowerStateBlock& power = *notice.powerState;
        state = {power.acLine, power.batteryPercent, power.videoPlaybackLevel, power.schemePersonality};
        ++notices;
    }

    State state{};
    int notices = 0;

private:
    GpuDevice& device_;
};

/// A computer whose library doesn't watch power settings itself, so that the test can do it.
struct Computer {
    explicit Computer(platform::PowerStatus power) : bed(Describe(power)) {}

    static sim::HostDescription Describe(platform::PowerStatus power) {
        sim::HostDescription description{.settings = {{"EnabledPowerServices", "0"}}};
        description.machine.power = power;
        // On mains and on battery. The system numbers playback from the best quality on: 1 is balanced, 2
        // saves power.
        description.machine.schemeValues[kPlayback] = {1, 2};
        return description;
    }
    /// Waits for pending notifications of the system.
    void Settle() { bed.ChangePower({}, {}); }

    sim::Testbed bed;
    Listener listener{*bed.OpenDx9().Library()};
};

TEST(PowerServices, NotifyDevicesOfEachChangedPowerSetting) {
    Computer computer({.acLine = 0, .batteryPercent = 80});
    // The setting has a bit for each of the eight power settings that can be watched.
    PowerServices services(LoadedSettings({{"EnabledPowerServices", "255"}}));
    computer.Settle();
    EXPECT_EQ(computer.listener.state, (State{0, 80, 1, 2}));

    struct Case {
        const char* what;
        Guid setting;                 // that changes
        std::vector<std::byte> data;  // its new value
        State state;                  // that devices get
        bool isNotified = true;
    };
    // Each case continues from the state of the one before. Values that are unknown or have a wrong size
    // don't change it. The system numbers power sources: 0 is mains, 1 the battery, 2 an uninterruptible
    // supply.
    const Case cases[] = {
        {"mains", kPowerSource, DataOf(0), {1, 80, 1, 2}},
        {"uninterruptible power supply", kPowerSource, DataOf(2), {0, 80, 1, 2}},
        {"battery charge", kBattery, DataOf(42), {0, 42, 1, 2}},
        {"one byte in place of four", kBattery, DataOf(uint8_t{7}), {0, 42, 1, 2}},
        {"no data", kBattery, {}, {0, 42, 1, 2}, false},
        {"playback", kPlayback, DataOf(kVideoQuality), {0, 42, 3, 2}},
        {"unknown playback identifier", kPlayback, DataOf(kPowerSaver), {0, 42, 3, 2}},
        {"scheme personality", kPersonality, DataOf(kPowerSaver), {0, 42, 3, 1}},
        {"number as personality", kPersonality, DataOf(2), {0, 42, 3, 1}},
        {"display", kDisplayState, DataOf(1), {0, 42, 3, 1}},
    };
    for (const Case& change : cases) {
        computer.listener.notices = 0;
        computer.bed.ChangePower(change.setting, change.data);
        EXPECT_EQ(computer.listener.state, change.state) << change.what;
        EXPECT_EQ(computer.listener.notices, change.isNotified) << change.what;
    }
}

TEST(PowerServices, WatchOnlyThePowerSettingsThatAreEnabled) {
    Computer computer({.acLine = 1, .batteryPercent = 80});
    // By default, only playback and the power scheme are watched, so the battery's charge stays unknown (-1).
    PowerServices services(LoadedSettings({}));
    computer.Settle();
    EXPECT_EQ(computer.listener.state, (State{1, -1, 2, 2}));
    computer.bed.ChangePower(kBattery, DataOf(42));
    EXPECT_EQ(computer.listener.state, (State{1, -1, 2, 2}));
}

TEST(PowerServices, ReadValuesWhoseNotificationsRanOutOfMemory) {
    Computer computer({.acLine = 0, .batteryPercent = 80});
    // 163 has the bits of the four power settings whose values are kept: source, charge, playback and scheme.
    const Settings settings = LoadedSettings({{"EnabledPowerServices", "163"}});
    bool failed = true;
    // Each allocation of the constructor fails once. Settings that it couldn't watch are read by `Broadcast`.
    for (size_t nth = 1; failed; ++nth) {
        std::optional<PowerServices> services;
        {
            const FailingHeap heap(nth);
            services.emplace(settings);
            failed = heap.HasFailed();
        }
        computer.Settle();
        computer.listener.state = {};
        services->Broadcast();
        EXPECT_EQ(computer.listener.state, (State{0, 80, 1, 2})) << "allocation " << nth << " failed";
    }
}

TEST(GpuClocks, AreThoseForMainsOrBatteryPower) {
    struct Case {
        uint8_t acLine;
        // Bits of the power settings that are watched: by default 160. With "0", mains power is assumed.
        const char* services;
        uint32_t engineMHz;
    };
    constexpr uint8_t kBatteryPower = 0, kMainsPower = 1;
    for (const Case& c :
         {Case{kMainsPower, "160", 900}, Case{kBatteryPower, "160", 500}, Case{kBatteryPower, "0", 900}}) {
        sim::HostDescription description{.settings = {{"EnabledPowerServices", c.services}},
                                         .cachedClocks = true};
        description.machine.power.acLine = c.acLine;
        sim::Testbed bed(description);
        // Engine and memory clocks in MHz, for mains and battery.
        adapter_b::kClockTable[0].Put(bed.recordB, {900, 800});
        adapter_b::kClockTable[1].Put(bed.recordB, {500, 400});
        GpuDevice& device = *bed.OpenDx9().Library();
        EXPECT_EQ(InfoOf(device).GetClocks(device)->engine, c.engineMHz * 100);  // in units of 10 kHz
    }
}

}  // namespace
}  // namespace mmd::power_services_test
