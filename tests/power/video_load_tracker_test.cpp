#include "power/video_load_tracker.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "module/device_base.h"
#include "module/device_services.h"
#include "module/power_state_block.h"
#include "power/decode_power_queue.h"
#include "simulator/host/testbed.h"

namespace mmd::video_load_tracker_test {
namespace {

constexpr uint32_t kListLevels = 0x00C00036;
constexpr uint32_t kGroupRequest = 0x00C00033, kEngineMessage = 0x00400160;
constexpr EngineKind kEncoder{6}, kPatientEncoder{4}, kUntracked{7};

void PutWord(std::span<std::byte> block, size_t offset, uint32_t word) {
    std::memcpy(&block[offset], &word, sizeof word);
}

/// Makes the driver report performance levels with these engine clocks, and with lower limits or without.
void NameLevels(sim::FaultPlan& driver, const std::vector<uint32_t>& engineClocks, bool hasLimits = true) {
    driver.Reply(kListLevels, [=](auto, std::span<std::byte> answer) {
        PutWord(answer, 8, engineClocks.size());
        for (size_t i = 0; i < engineClocks.size(); ++i) {
            const uint32_t clocks[] = {engineClocks[i], engineClocks[i] / 10, hasLimits * 7u, hasLimits * 8u};
            std::memcpy(&answer[20 + 32 * i], clocks, sizeof clocks);
        }
        return 0u;
    });
}

/// A GPU for which the user's power scheme applies.
class VideoLoads : public testing::Test {
protected:
    static sim::HostDescription WithLevels() {
        sim::HostDescription description{.settings = {{"CapabilityClass", "58"}}};
        NameLevels(description.faults, {100, 200, 300, 400});
        return description;
    }

    Status Open(EngineStream& stream, uint32_t demand, const LoadPolicy& policy = {},
                EngineKind engine = kEncoder) {
        return loads.Open(device, engine, demand, policy, stream);
    }
    /// A 32-bit value of each request since the last call.
    std::vector<uint32_t> Requests(size_t offset = 44) {
        std::vector<uint32_t> words;
        for (const sim::EscapeCall& escape : bed.journal.escapes) {
            if (escape.command != kGroupRequest) continue;
            std::memcpy(&words.emplace_back(), &escape.input[offset], sizeof(uint32_t));
        }
        bed.journal.escapes.clear();
        return words;
    }

    sim::Testbed bed{WithLevels()};
    GpuDevice& device = *bed.OpenDx9().Library();
    VideoLoadTracker& loads = LoadsOf(device);
};

using Words = std::vector<uint32_t>;

TEST_F(VideoLoads, AskForWhatTheMostDemandingStreamNeeds) {
    EngineStream first, second, other;
    Requests();
    ASSERT_EQ(Open(first, 0), Status::Ok);
    EXPECT_EQ(Requests(), Words{200});
    ASSERT_EQ(Open(second, 2), Status::Ok);
    EXPECT_EQ(Requests(), Words{400});
    ASSERT_EQ(loads.SetDemand(device, second, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{400}) << "the driver has no level beyond";
    ASSERT_EQ(loads.SetDemand(device, first, 1), Status::Ok);
    EXPECT_EQ(Requests(), Words{400});
    loads.Close(device, kEncoder, second);
    EXPECT_EQ(Requests(), Words{300});
    loads.Close(device, kEncoder, first);
    EXPECT_EQ(Requests(), Words{}) << "nobody is left";
    ASSERT_EQ(Open(first, 4, {}, kPatientEncoder), Status::Ok);
    EXPECT_EQ(Requests(), Words{100}) << "others than displays can wait";
    loads.Close(device, kPatientEncoder, first);
    ASSERT_EQ(Open(other, 4, {}, kUntracked), Status::Ok);
    EXPECT_EQ(Requests(), Words{});
    loads.Close(device, kUntracked, other);
}

TEST_F(VideoLoads, GetTheHighestClocksWhereTheDriverNamesNoMore) {
    NameLevels(bed.faults, {400, 300, 500, 200});
    EngineStream stream;
    Requests();
    ASSERT_EQ(Open(stream, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{500});
    loads.Close(device, kEncoder, stream);
}

TEST_F(VideoLoads, GiveUpTheBoundsWhenTheDriverRefusesThem) {
    EngineStream stream;
    bed.faults.FailEscape(kGroupRequest);
    Requests();
    ASSERT_EQ(Open(stream, 1), Status::Ok);
    EXPECT_EQ(Requests(36), (Words{7, 0}));
    loads.Close(device, kEncoder, stream);
    bed.faults.FailEscape(kGroupRequest, 1, 2);
    EXPECT_NE(Open(stream, 1), Status::Ok);
    EXPECT_EQ(Open(stream, 1), Status::Ok) << "nothing is left of the failure";
    loads.Close(device, kEncoder, stream);
}

TEST_F(VideoLoads, FollowThePowerScheme) {
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, {}, kPatientEncoder), Status::Ok);
    Requests();
    const auto choose = [&](int32_t playbackLevel) {
        constexpr uint32_t kPowerSetting = 9;
        const PowerStateBlock power{.videoPlaybackLevel = playbackLevel};
        bed.Entries().PostEvent(&device, kPowerSetting, &power);
        return Requests();
    };
    EXPECT_EQ(choose(1), Words{400});
    EXPECT_EQ(choose(2), Words{}) << "this saves power, too";
    EXPECT_EQ(choose(3), Words{100});
    loads.Close(device, kPatientEncoder, stream);
}

TEST_F(VideoLoads, RunWithoutLevels) {
    bed.faults.Reply(kListLevels, [](auto, std::span<std::byte> answer) {
        PutWord(answer, 8, 0);
        return 0u;
    });
    EngineStream stream;
    Requests();
    ASSERT_EQ(Open(stream, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{0}) << "the driver chooses";
    loads.Close(device, kEncoder, stream);
}

/// Clock requests for a single engine are sent through its context.
TEST_F(VideoLoads, OpenAnEngineBeforeTheyAskForItsClocks) {
    const LoadPolicy policy{.perEngine = true};
    bool wasOpen = false;
    uint32_t clock = 0;
    bed.journal.calls.clear();
    bed.faults.Reply(kEngineMessage, [&](std::span<const std::byte> request, std::span<std::byte>) {
        wasOpen = std::ranges::any_of(bed.journal.calls, [](const sim::HostCall& call) {
            return call.callback == sim::Callback::CreateContext ||
                   call.callback == sim::Callback::CreateContextEx;
        });
        std::memcpy(&clock, &request[60], sizeof clock);
        return 0u;
    });
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, policy), Status::Ok);
    EXPECT_TRUE(wasOpen);
    EXPECT_EQ(clock, 400u);
    loads.Close(device, kEncoder, stream);
}

/// Another device may be the first that is told of the change.
TEST_F(VideoLoads, AskThroughTheDeviceThatRunsTheStream) {
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, {.perEngine = true}), Status::Ok);
    loads.Refresh(*bed.OpenDx9().Library());
    std::vector<sim::HostHandle> senders;
    for (const sim::EscapeCall& escape : bed.journal.escapes) {
        if (escape.command == kEngineMessage) senders.push_back(escape.extras.stream);
    }
    ASSERT_EQ(senders.size(), 2u);
    EXPECT_EQ(senders[0], senders[1]);
    loads.Close(device, kEncoder, stream);
}

/// Drivers that name no lower limits list the highest level first, and may have an odd number of levels.
TEST(ClockLevels, RiseWithTheDemand) {
    std::vector<uint32_t> named;
    for (const uint32_t clock : {400, 300, 200, 100}) {
        named.push_back(clock);
        sim::HostDescription description;
        NameLevels(description.faults, named, /*hasLimits=*/false);
        sim::Testbed bed(description);
        GpuDevice& device = *bed.OpenDx9().Library();
        const auto levels = LoadsOf(device).Levels(device);
        ASSERT_TRUE(levels);
        EXPECT_TRUE(std::ranges::is_sorted(*levels, {}, &VideoLoadTracker::Level::engine)) << named.size();
        EXPECT_EQ(levels->front().engine, clock);
        EXPECT_EQ(levels->back().engine, named.front());
    }
}

}  // namespace
}  // namespace mmd::video_load_tracker_test
