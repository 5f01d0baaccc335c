#include "frontend/d3d9/dx9_device.h"

#include <array>
#include <gtest/gtest.h>
#include <thread>

#include "encode/first/settings/config.h"
#include "encode/first/settings/engine_report.h"
#include "encode/newer/settings/encode_config.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "module/process_state.h"
#include "simulator/host/idle_commands.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"

namespace mmd::dx9_device_test {
namespace {

using sim::Testbed;

TEST(Direct3D9Device, SubmitsCommandsOnEachGpuFamily) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Testbed bed({.chip = chip});
        GpuDevice* device = bed.OpenDx9().Library();
        ASSERT_TRUE(device) << chip.family;
        // Committed commands only reach the GPU when they are submitted.
        for (int frame = 0; frame < 3; ++frame) {
            {
                const CommandScope scope(*device);
                device->MainWriter()->WriteNop();
            }
            EXPECT_EQ(bed.journal.submissions.size(), size_t(frame));
            device->MainWriter()->SubmitCommitted();
        }
        EXPECT_EQ(bed.journal.submissions.size(), 3u) << chip.family;
    }
}

TEST(Direct3D9Device, AllocatesNoHeapMemoryPerFrame) {
    Testbed bed;
    GpuDevice& device = *bed.OpenDx9().Library();
    // From here on, the host drops all commands. Else it would allocate memory itself to store them.
    const sim::IdleCommands idle(Host());
    const auto drawFrame = [&] {
        {
            const CommandScope scope(device);
            device.MainWriter()->WriteWriteData(/*allocation=*/0, /*address=*/0, std::array{1u, 2u});
        }
        device.MainWriter()->SubmitCommitted();
    };
    // Caches may grow during the first frame. The next hundred mustn't allocate anything.
    EXPECT_EQ(CountAllocationsAfterWarmUp(drawFrame, /*first=*/1, /*rounds=*/100), 0u);
}

TEST(Direct3D9Device, CreationSurvivesEachFailingAllocation) {
    Testbed bed;
    AdapterCore* adapter = bed.OpenAdapter();
    Host().HostEscape = nullptr;  // so that no allocation of the host fails
    size_t refused = 0;           // devices that couldn't be created
    size_t nth = 1;               // in each round, this allocation fails
    for (bool failed = true; failed; ++nth) {
        GpuDevice* device = nullptr;
        {
            const FailingHeap heap(nth);
            device = bed.Entries().CreateDevice(/*device=*/1, adapter);
            failed = heap.HasFailed();
        }
        if (device) {
            bed.Entries().DestroyDevice(device);
        } else {
            ++refused;
        }
    }
    // A few allocations are for something that a device can do without. If one of those fails, the device is
    // created all the same, as in the last round, in which none fails.
    constexpr size_t kMostCreated = 5;
    EXPECT_GE(refused, nth - 1 - kMostCreated)
        << "a device can do without the notices of others, with events in one go, "
           "and keep its clocks while films pause; nothing else";
    EXPECT_GT(refused, 24u) << "a writer for each engine";
}

TEST(Direct3D9Device, SubmitsFromSeveralDevicesInParallel) {
    Testbed bed;
    std::vector<sim::Dx9Device*> devices;
    for (int i = 0; i < 4; ++i) devices.push_back(&bed.OpenDx9());
    // Each of four threads submits 20 frames, and meanwhile opens and closes a decode stream.
    std::vector<std::thread> threads;
    for (sim::Dx9Device* dx9 : devices) {
        threads.emplace_back([&bed, dx9] {
            GpuDevice& device = *dx9->Library();
            for (int frame = 0; frame < 20; ++frame) {
                EngineStream stream;
                GpuJobContext& decoder = device.GetEngineWriter(EngineKind::Decode)->Context();
                EXPECT_EQ(decoder.Open({}, stream), Status::Ok);
                {
                    const CommandScope scope(device);
                    device.MainWriter()->WriteNop();
                }
                device.MainWriter()->SubmitCommitted();
                decoder.Close(stream);
            }
            bed.CloseDx9(*dx9);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(bed.journal.submissions.size(), 80u);
}

TEST(Direct3D9Device, CreationFailsWithoutAHostDeviceOrAdapter) {
    Testbed bed;
    constexpr HostHandle kDevice = 1, kNoDevice = 0;
    EXPECT_FALSE(bed.Entries().CreateDevice(kDevice, nullptr));
    EXPECT_FALSE(bed.Entries().CreateDevice(kNoDevice, bed.OpenAdapter()));
}

TEST(Direct3D9Device, CreationQueriesPowerAndDisplayScaling) {
    sim::Testbed bed;
    bed.OpenDx9();
    constexpr uint32_t kPowerManaged = 0x0022000F, kPowerSupport = 0x00C00001, kDisplayScaling = 0x00400105;
    for (const uint32_t request : {kPowerManaged, kPowerSupport, kDisplayScaling}) {
        EXPECT_TRUE(bed.journal.Last(request)) << request;
    }
}

TEST(Direct3D9Device, IsFoundByItsHostHandle) {
    Testbed bed;
    sim::Dx9Device& first = bed.OpenDx9();
    sim::Dx9Device& second = bed.OpenDx9();
    EXPECT_EQ(Dx9GpuDevice::FromHostHandle(second.Handle()), second.Library());
    EXPECT_EQ(second.Library()->SerialNumber(), first.Library()->SerialNumber() + 1);
    Host().HostDeviceFromHandle = nullptr;
    EXPECT_FALSE(Dx9GpuDevice::FromHostHandle(first.Handle()));
}

TEST(Direct3D9Device, ReadsRegistersAndSetsFullScreenThroughTheDriver) {
    constexpr uint32_t kSomeRegister = 0x2680;
    // The setting lets the library tell the driver whether an application fills the screen.
    Testbed bed({.settings = {{"SORTEnableFullScreenOpt", "1"}}, .registers = {{kSomeRegister, 77}}});
    GpuDevice& device = *bed.OpenDx9().Library();
    EXPECT_EQ(device.ReadRegister(kSomeRegister), 77u);
    EXPECT_TRUE(device.SetFullScreenOptimization(true));
    constexpr uint32_t kFlag = 1;  // whose meaning only the host knows
    EXPECT_EQ(bed.journal.escapes.back().extras.flags, kFlag);

    // The driver refuses both messages.
    constexpr uint32_t kReadRegister = 0x03000301, kFullScreen = 0x06001203;
    bed.faults.FailEscape(kReadRegister, /*status=*/5).FailEscape(kFullScreen);
    EXPECT_EQ(device.ReadRegister(kSomeRegister), 0u);
    EXPECT_FALSE(device.SetFullScreenOptimization(true));

    // The host's callback for messages fails, or is missing.
    bed.faults.Fail(sim::Callback::Escape);
    EXPECT_EQ(device.EscapeCommand({}, {}), kHostCallNotImplemented);
    Host().HostEscape = nullptr;
    EXPECT_EQ(device.EscapeCommand({}, {}), kHostCallNotImplemented);
}

TEST(Direct3D9Device, ReportsExclusiveAndStereoModeOfTheHost) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    GpuDevice& device = *dx9.Library();
    const auto states = [&] {
        return std::array{device.IsExclusive(), device.IsStereo(), device.QueryHostState3()};
    };
    // The host has a value for each. Exclusive mode is 1, stereo is a bit, and the last is any value but 0.
    EXPECT_EQ(states(), (std::array{false, false, false}));
    constexpr uint32_t kStereo = 0x40;
    dx9.hostState[0] = 2;
    dx9.hostState[1] = kStereo;
    dx9.hostState[2] = 2;
    EXPECT_EQ(states(), (std::array{false, true, true}));
    dx9.hostState[0] = 1;
    EXPECT_TRUE(device.IsExclusive());
    Host().HostGetStateWord = nullptr;
    EXPECT_EQ(states(), (std::array{false, false, false})) << "the host has no such callback";
}

TEST(Direct3D9Device, AppliesNoticesForTestSettingsAndLocks) {
    Testbed bed({.settings = {{"EnableMmdUIO", "1"}}});  // devices take notices of tools
    GpuDevice& device = *bed.OpenDx9().Library();
    // Notices with debug settings for blits and for encoders: which steps are skipped, as bits.
    RegistryNotice tossPoints{.kind = NoticeKind::BltTossPoints, .value = 9};
    ObjectRegistry::Get()->Publish(tossPoints);
    EXPECT_EQ(device.GetBlitTestSettings().tossPoints, 9u);
    tossPoints.kind = NoticeKind::FirstEncoderValue;
    ObjectRegistry::Get()->Publish(tossPoints);
    EXPECT_EQ(device.Get<first::Config>().tossPoints, 9u);

    // Whether another thread can take the device's lock.
    const auto isDeviceLockFree = [&] {
        bool isFree = false;
        std::thread([&] {
            platform::Mutex& lock = device.LockOf(NoticeKind::Device);
            isFree = lock.try_lock();
            if (isFree) lock.unlock();
        }).join();
        return isFree;
    };
    const auto holdDeviceLock = [&device](bool hold) {
        RegistryNotice notice{.kind = NoticeKind::Device, .device = &device, .flag = hold};
        ObjectRegistry::Get()->Publish(notice);
    };
    // A notice takes the device's lock, and another one releases it. In between, a notice on a second thread
    // has to wait for the lock. It must not keep out the one that releases the lock.
    holdDeviceLock(true);
    EXPECT_FALSE(isDeviceLockFree());
    std::thread next([&] {
        holdDeviceLock(true);
        holdDeviceLock(false);
    });
    std::this_thread::sleep_for(platform::ms(5));
    holdDeviceLock(false);
    next.join();
    EXPECT_TRUE(isDeviceLockFree());
}

TEST(Direct3D9Device, IsBusyWhileADecoderIsBeingCreated) {
    Testbed bed;
    GpuDevice& device = *bed.OpenDx9().Library();
    const auto isIdle = [&](NoticeKind kind) { return device.WaitForOtherWork(kind, platform::ms(0)); };
    device.OnWorkNotice({.kind = NoticeKind::DecodeDevice, .flag = true});
    EXPECT_FALSE(isIdle(NoticeKind::DecodeDevice));
    EXPECT_TRUE(isIdle(NoticeKind::Decoding));
    device.OnWorkNotice({.kind = NoticeKind::DecodeDevice});
    EXPECT_TRUE(isIdle(NoticeKind::DecodeDevice));
    device.OnWorkNotice({.kind = NoticeKind::PowerSetting, .flag = true});  // announces no work
}

TEST(Direct3D9Device, ReportsEncoderSettingsAndEngineValues) {
    struct Case {
        const char* main;  ///< setting that allows HEVC
        const char* oem;   ///< the computer maker's setting for HEVC, in which 1 or 2 allows it
        bool flag;         ///< HEVC is allowed
    };
    for (const auto& [main, oem, flag] : {Case{"0", "0", false}, {"0", "2", true}, {"1", "0", true}}) {
        Testbed bed(
            {.settings = {{"VForceWimH265", main}, {"VForceWimH265MAIN10", "0"}, {"VForceWimH265OEM", oem}}});
        EXPECT_EQ(AllowsHevc(SettingsOf(*bed.OpenDx9().Library())), flag) << main << oem;
    }

    constexpr uint32_t kEngineInfo = 0x03004F03;
    Testbed bed;
    const auto policy = bed.OpenDx9().Library()->Get<first::EngineReport>();  // of the driver, for encoders
    bed.faults.Reply(kEngineInfo, [](auto, std::span<std::byte> answer) {
        // Each 32-bit value of the answer, from byte 8 on, is its own offset. The last one is a flag.
        constexpr size_t kFirst = 8, kFlag = 56;
        for (size_t i = kFirst; i < kFlag + 4; ++i) answer[i] = std::byte(i % 4 == 0 ? i : 0);
        answer[kFlag] = std::byte{1};
        return 0u;
    });
    policy->Refresh();
    EXPECT_EQ(policy->EngineValues(), (std::array{8u, 12u, 16u, 20u, 24u}));
    EXPECT_EQ(policy->StateFlags(), (std::array{/*forbids to encode displays=*/true, false, false}));
    EXPECT_EQ(policy->GetValue7(), 36u) << "the value with index 7: 8 + 4 * 7";
    // Both `Refresh` and `GetValue7` ask the driver.
    bed.faults.FailEscape(kEngineInfo, /*status=*/1, /*times=*/2);
    policy->Refresh();
    EXPECT_EQ(policy->EngineValues(), (std::array{0u, 1u, 0u, 0u, 0u}))
        << "one engine, if the driver doesn't answer";
    EXPECT_EQ(policy->GetValue7(), 0u);
}

}  // namespace
}  // namespace mmd::dx9_device_test
