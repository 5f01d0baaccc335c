#include "platform/power.h"

#include <cstring>
#include <gmock/gmock.h>

#include "platform/machine.h"
#include "platform/sync.h"

namespace mmd::platform::power_test {
namespace {

using testing::ElementsAre;

// Power settings of the system: battery charge in percent, kind of power scheme, quality of video playback.
constexpr Guid kBattery{0xA7AD8041, 0xB45A, 0x4CAE, {0x87, 0xA3, 0xEE, 0xCB, 0xB4, 0x68, 0xA9, 0xE1}};
constexpr Guid kPersonality{0x245D8541, 0x3943, 0x4422, {0xB0, 0x25, 0x13, 0xA7, 0x84, 0xF6, 0x79, 0xB7}};
constexpr Guid kPlayback{0x34C7B99F, 0x9A6D, 0x4B3C, {0x8D, 0xC7, 0xB6, 0x69, 0x3B, 0x78, 0xCE, 0xF4}};

/// The data as a value of this type, which must have the same size.
template <class Value>
Value As(std::span<const std::byte> data) {
    Value value{};
    EXPECT_EQ(data.size(), sizeof(value));
    if (data.size() == sizeof(value)) std::memcpy(&value, data.data(), sizeof(value));
    return value;
}

std::vector<std::byte> Percent(uint8_t value) { return {std::byte{value}, {}, {}, {}}; }

TEST(PowerSubscription, ReportsTheCurrentValueThenEachChange) {
    Machine description;
    description.power = {.acLine = 0, .batteryPercent = 80};
    ScopedMachine machine(std::move(description));
    std::vector<uint32_t> seen;

    // The caller may hold a lock that the first callback needs.
    Mutex registry;
    std::unique_lock lock(registry);
    auto subscription = PowerSubscription::Open(kBattery, [&](const Guid& setting, auto data) {
        const std::scoped_lock callbackLock(registry);
        EXPECT_EQ(setting, kBattery);
        seen.push_back(As<uint32_t>(data));
    });
    ASSERT_TRUE(subscription);
    lock.unlock();

    machine.ChangePower(kBattery, Percent(79));
    machine.ChangePower(kPersonality, Percent(1));  // another setting
    machine.ChangePower(kBattery, Percent(78));
    EXPECT_THAT(seen, ElementsAre(80, 79, 78));

    subscription.reset();
    machine.ChangePower(kBattery, Percent(77));
    EXPECT_EQ(seen.size(), 3u);
}

TEST(PowerSubscription, ReportsPowerSchemesAsIdentifiers) {
    Machine description;
    description.power.acLine = 0;
    description.schemeValues[kPlayback] = {0, 2};  // on mains best quality, on battery power saving
    ScopedMachine machine(std::move(description));
    std::vector<Guid> seen;
    const auto note = [&](const Guid&, auto data) { seen.push_back(As<Guid>(data)); };
    const auto playback = PowerSubscription::Open(kPlayback, note);
    machine.ChangePower({}, {});  // waits for the first callback
    const auto personality = PowerSubscription::Open(kPersonality, note);
    machine.ChangePower({}, {});
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0].data1, 0x16260968u) << "the identifier of power saving, which applies on battery";
    EXPECT_EQ(seen[1], kBalancedScheme);
}

TEST(PowerSubscription, MayBeDestroyedInItsCallback) {
    ScopedMachine machine({});
    int calls = 0;
    std::unique_ptr<PowerSubscription> subscription;
    subscription = PowerSubscription::Open(kBattery, [&](const Guid&, auto) {
        ++calls;
        subscription.reset();
    });
    machine.ChangePower(kBattery, Percent(50));
    machine.ChangePower(kBattery, Percent(49));
    EXPECT_EQ(calls, 1);  // the first one has ended the subscription
    DetachPlatform();
}

}  // namespace
}  // namespace mmd::platform::power_test
