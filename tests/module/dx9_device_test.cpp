/*
 * Checks command submission through a Direct3D 9 device opened on a simulated host. One test
 * counts the journal's submissions frame by frame for each listed chip; the other swaps the host's
 * callbacks for stubs and compares heap allocation counts around 100 frames.
 */
#include "module/dx9_device.h"

#include <array>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/command_scope.h"
#include "module/object_registry.h"
#include "module/process_state.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"

namespace mmd {
namespace {

using sim::Testbed;

constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip120, sim::kChip125, sim::kChip130, sim::kChip135,
                                sim::kChip141, sim::kChip142, sim::kChip143, sim::kChip146};

TEST(Dx9Device, SendsCommandsOnEveryFamily) {
    for (const sim::Chip& chip : kChips) {
        // A new testbed for each chip starts with an empty journal, so the counts below begin at
        // 0.
        Testbed bed({.chip = chip});
        MmdDeviceBase* device = bed.OpenDx9().Library();
        ASSERT_TRUE(device) << chip.family;
        for (int frame = 0; frame < 3; ++frame) {
            {
                const CommandScope scope(*device);
                device->MainWriter()->WriteNop();
            }
            // Closing the scope must not submit: in frame 2, the journal still holds the 2 earlier
            // submissions.
            EXPECT_EQ(bed.journal.submissions.size(), size_t(frame));
            device->MainWriter()->SubmitAndTime();
        }
        EXPECT_EQ(bed.journal.submissions.size(), 3u) << chip.family;
    }
}

TEST(Dx9Device, SteadyFramesAllocateNothing) {
    Testbed bed;
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    // The simulated host allocates, so this one takes its place.
    static std::array<uint32_t, 0x4000> buffer;
    HostCallbacks& host = Host();
    // This copy is put back at the end, before `bed` is destroyed.
    const HostCallbacks simulated = host;
    host.HostAcquireCommandBuffer = [](HostHandle, HostHandle, uint32_t, uint32_t) -> void* {
        // The buffer is static because a lambda without captures, as a function pointer needs,
        // can't reach a local one.
        return buffer.data();
    };
    // The size counts 32-bit values, 16384, not bytes.
    host.HostGetCommandBufferSize = [](HostHandle, HostHandle) { return uint32_t{buffer.size()}; };
    host.HostCommitCommandBuffer = [](HostHandle, HostHandle, uint32_t) {};
    host.HostReleaseCommandBuffer = [](HostHandle, HostHandle) {};
    host.HostAddAllocationRefEx2 = [](HostHandle, const HostAllocationRef64*) { return 1u; };
    host.HostAddAllocationRefEx = [](HostHandle, const HostAllocationRef*) { return 1u; };
    host.HostQueryContextInfo = nullptr;

    // Taken after the device is opened but before the first frame, so that frame may not allocate
    // either.
    const size_t before = CountedAllocations();
    for (int frame = 0; frame < 100; ++frame) {
        {
            const CommandScope scope(device);
            device.MainWriter()->WriteWriteData(0, 0, std::array{1u, 2u});
        }
        device.MainWriter()->SubmitAndTime();
    }
    EXPECT_EQ(CountedAllocations(), before);
    host = simulated;
}

}  // namespace
}  // namespace mmd
