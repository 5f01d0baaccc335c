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

// Codes of requests to the kernel-mode driver.
constexpr uint32_t kListLevels = 0x00C00036;     ///< lists the clock levels
constexpr uint32_t kGroupRequest = 0x00C00033;   ///< requests clocks for a group of engines
constexpr uint32_t kEngineMessage = 0x00400160;  ///< requests clocks for a single engine

/// Encode engines: the first is of the group that must keep up with a display, the second of the group that
/// needn't and gets the lowest clocks with full power, and for the third no clocks are requested.
constexpr EngineKind kEncoder{6}, kPatientEncoder{4}, kUntracked{7};

/// Stores a 32-bit value at an offset in bytes.
void PutWord(std::span<std::byte> block, size_t offset, uint32_t word) {
    std::memcpy(&block[offset], &word, sizeof word);
}

/// Makes the driver report clock levels with these engine clocks. The memory clocks are a tenth of them. All
/// have the lower limits 7 and 8, or none.
void NameLevels(sim::FaultPlan& driver, const std::vector<uint32_t>& engineClocks, bool hasLimits = true) {
    driver.Reply(kListLevels, [=](auto, std::span<std::byte> answer) {
        constexpr size_t kCount = 8, kFirstLevel = 20, kLevelBytes = 32;
        PutWord(answer, kCount, engineClocks.size());
        for (size_t i = 0; i < engineClocks.size(); ++i) {
            const uint32_t clocks[] = {engineClocks[i], engineClocks[i] / 10, hasLimits * 7u, hasLimits * 8u};
            std::memcpy(&answer[kFirstLevel + kLevelBytes * i], clocks, sizeof clocks);
        }
        return 0u;
    });
}

/// Encode engines of a GPU that follows the user's power scheme, and whose driver reports four clock levels.
class EncoderClockRequests : public testing::Test {
protected:
    static sim::HostDescription WithLevels() {
        // GPUs of the capability class 58 and later ones follow the playback level of the user's power
        // scheme.
        sim::HostDescription description{.settings = {{"CapabilityClass", "58"}}};
        NameLevels(description.faults, {100, 200, 300, 400});
        return description;
    }

    /// Opens an encoded stream with a demand from 0 to 4. The demands 0 to 2 stand for the levels 200, 300
    /// and 400.
    Status Open(EngineStream& stream, uint32_t demand, const LoadPolicy& policy = {},
                EngineKind engine = kEncoder) {
        return loads.Open(device, engine, demand, policy, stream);
    }
    // Offsets in the requests for groups.
    static constexpr size_t kLowestEngineClock = 36, kEngineClock = 44;

    /// The engine clock of each request since the last call, or the value at another offset. Tests first call
    /// it to drop what was sent before.
    std::vector<uint32_t> Requests(size_t offset = kEngineClock) {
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

TEST_F(EncoderClockRequests, FollowTheMostDemandingStream) {
    // The group's clock is that of its greatest demand: 200 for a demand of 0, 300 for 1, 400 for 2 and more.
    EngineStream first, second, other;
    Requests();
    ASSERT_EQ(Open(first, 0), Status::Ok);
    EXPECT_EQ(Requests(), Words{200});
    ASSERT_EQ(Open(second, 2), Status::Ok);
    EXPECT_EQ(Requests(), Words{400});
    ASSERT_EQ(loads.SetDemand(device, second, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{400}) << "the driver has no higher level";
    ASSERT_EQ(loads.SetDemand(device, first, 1), Status::Ok);
    EXPECT_EQ(Requests(), Words{400});
    loads.Close(device, kEncoder, second);
    EXPECT_EQ(Requests(), Words{300});
    loads.Close(device, kEncoder, first);
    EXPECT_EQ(Requests(), Words{}) << "no stream is left";
    ASSERT_EQ(Open(first, 4, {}, kPatientEncoder), Status::Ok);
    EXPECT_EQ(Requests(), Words{100}) << "this engine needn't keep up with a display";
    loads.Close(device, kPatientEncoder, first);
    ASSERT_EQ(Open(other, 4, {}, kUntracked), Status::Ok);
    EXPECT_EQ(Requests(), Words{});
    loads.Close(device, kUntracked, other);
}

TEST_F(EncoderClockRequests, UseTheHighestReportedLevelForTheHighestDemand) {
    // The driver lists its levels in no order.
    NameLevels(bed.faults, {400, 300, 500, 200});
    EngineStream stream;
    Requests();
    ASSERT_EQ(Open(stream, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{500});
    loads.Close(device, kEncoder, stream);
}

TEST_F(EncoderClockRequests, AreRepeatedWithoutLowerLimitsIfTheDriverRefuses) {
    EngineStream stream;
    // The driver refuses the first request, whose lower limit for the engine clock is 7 (see `NameLevels`).
    // The second one has the limit 0, which means none.
    bed.faults.FailEscape(kGroupRequest);
    Requests();
    ASSERT_EQ(Open(stream, 1), Status::Ok);
    EXPECT_EQ(Requests(kLowestEngineClock), (Words{7, 0}));
    loads.Close(device, kEncoder, stream);
    bed.faults.FailEscape(kGroupRequest, /*status=*/1, /*times=*/2);  // also without limits
    EXPECT_NE(Open(stream, 1), Status::Ok);
    EXPECT_EQ(Open(stream, 1), Status::Ok) << "the same stream can be opened after the failure";
    loads.Close(device, kEncoder, stream);
}

TEST_F(EncoderClockRequests, ChangeWithThePowerScheme) {
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, {}, kPatientEncoder), Status::Ok);
    Requests();
    constexpr int32_t kPowerSaving = 1, kBalanced = 2, kVideoQuality = 3;
    // Applies the playback level of a power scheme, and returns the clocks that are requested then.
    const auto choose = [&](int32_t playbackLevel) {
        constexpr uint32_t kPowerSetting = 9;
        const PowerStateBlock power{.videoPlaybackLevel = playbackLevel};
        bed.Entries().PostEvent(&device, kPowerSetting, &power);
        return Requests();
    };
    // With power saving, the stream gets the clock of its demand. With full power, this engine gets the
    // lowest one.
    EXPECT_EQ(choose(kPowerSaving), Words{400});
    EXPECT_EQ(choose(kBalanced), Words{}) << "as with power saving";
    EXPECT_EQ(choose(kVideoQuality), Words{100});
    loads.Close(device, kPatientEncoder, stream);
}

TEST_F(EncoderClockRequests, LetTheDriverChooseIfItReportsNoLevels) {
    bed.faults.Reply(kListLevels, [](auto, std::span<std::byte> answer) {
        constexpr size_t kCount = 8;
        PutWord(answer, kCount, 0);
        return 0u;
    });
    EngineStream stream;
    Requests();
    ASSERT_EQ(Open(stream, 4), Status::Ok);
    EXPECT_EQ(Requests(), Words{0}) << "the driver chooses";
    loads.Close(device, kEncoder, stream);
}

/// Clock requests for a single engine are sent through its context.
TEST_F(EncoderClockRequests, AreSentAfterTheEnginesContextIsCreated) {
    const LoadPolicy policy{.perEngine = true};
    bool wasOpen = false;  // the engine's context existed when the request was sent
    uint32_t clock = 0;    // that was requested
    bed.journal.calls.clear();
    bed.faults.Reply(kEngineMessage, [&](std::span<const std::byte> request, std::span<std::byte>) {
        wasOpen = std::ranges::any_of(bed.journal.calls, [](const sim::HostCall& call) {
            return call.callback == sim::Callback::CreateContext ||
                   call.callback == sim::Callback::CreateContextEx;
        });
        constexpr size_t kClock = 60;
        std::memcpy(&clock, &request[kClock], sizeof clock);
        return 0u;
    });
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, policy), Status::Ok);
    EXPECT_TRUE(wasOpen);
    EXPECT_EQ(clock, 400u);
    loads.Close(device, kEncoder, stream);
}

/// Another device may be the first to learn of a changed power state, and lets all requests be sent again.
TEST_F(EncoderClockRequests, AreSentThroughTheDeviceThatEncodes) {
    EngineStream stream;
    ASSERT_EQ(Open(stream, 2, {.perEngine = true}), Status::Ok);
    // A second device sends the requests again. They must still name the context of the first one.
    loads.Refresh(*bed.OpenDx9().Library());
    std::vector<sim::HostHandle> senders;
    for (const sim::EscapeCall& escape : bed.journal.escapes) {
        if (escape.command == kEngineMessage) senders.push_back(escape.extras.stream);
    }
    ASSERT_EQ(senders.size(), 2u);  // one request when the stream was opened, one for the new power state
    EXPECT_EQ(senders[0], senders[1]);
    loads.Close(device, kEncoder, stream);
}

/// Drivers that name no lower limits list the highest level first, and may have an odd number of levels.
TEST(EncoderClockLevels, RiseWithTheDemand) {
    // The driver lists one level more in each round, from 400 alone to 400, 300, 200 and 100.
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
        EXPECT_EQ(levels->front().engine, clock);  // the last reported one is the lowest
        EXPECT_EQ(levels->back().engine, named.front());
    }
}

}  // namespace
}  // namespace mmd::video_load_tracker_test
