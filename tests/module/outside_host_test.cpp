#include "simulator/host/outside_host.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "simulator/host/loaded_library.h"

namespace mmd::outside_host_test {
namespace {

using testing::IsEmpty;

constexpr uint32_t kXrgb8888 = 22;  // Direct3D 9's number of the format

/// Programs release their objects in any order, often by destructors at their end. `open` creates a device.
template <typename Host, typename Open>
void ReleaseSurfaceAfterItsDevice(Host& host, const Open& open) {
    ASSERT_TRUE(open());
    const auto surface = host.CreateSurface(64, 64, kXrgb8888);
    ASSERT_TRUE(surface);
    host.CloseDevice();
    host.DestroySurface(surface);
    ASSERT_TRUE(open());  // as after the computer has slept
    host.DestroySurface(surface);
    host.CloseDevice();
    EXPECT_THAT(host.Problems(), IsEmpty());
}

/// Each pixel must be in its row, whatever the width is.
template <typename Host>
void ExpectPixelsWithinTheirRow(Host& host) {
    constexpr uint32_t kNv12 = 0x3231564E /* "NV12" */, kWidth = 720;
    const auto surface = host.CreateSurface(kWidth, /*height=*/16, kNv12, /*flags=*/0, {.isTiled = true});
    ASSERT_TRUE(surface);
    // `InTiles` returns where the GPU stores a byte. `Row` includes the row's padding, here of row 7.
    for (const uint32_t plane : {0, 1})
        for (size_t byte = 0; byte < kWidth; ++byte)
            ASSERT_LT(sim::InTiles(byte), host.Row(surface, plane, 7).size()) << plane;
}

TEST(SimulatedDirect3D9Host, ReleasesASurfaceAfterItsDeviceWasClosed) {
    const sim::LoadedLibrary library(MMD_LIBRARY);
    sim::OutsideHost host;
    MmdllHostRecord callbacks = host.Callbacks();
    const MmdllEntryTable entries = library.TakeEntries(callbacks);
    const void* const records[] = {nullptr, &host.RecordB()};  // the library reads only the second one
    AdapterCore* const adapter = entries.OpenAdapter(nullptr, &host.RecordA(), records);
    ASSERT_TRUE(adapter);
    ReleaseSurfaceAfterItsDevice(host, [&] { return host.OpenDevice(entries, adapter); });
    ASSERT_TRUE(host.OpenDevice(entries, adapter));
    ExpectPixelsWithinTheirRow(host);
    host.CloseDevice();
    entries.CloseAdapter(adapter);
}

TEST(SimulatedDirect3D11Host, ReleasesASurfaceAfterItsDeviceWasClosed) {
    const sim::LoadedLibrary library(MMD_LIBRARY);
    sim::OutsideDx11Host host;
    const auto create = library.Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice");
    ReleaseSurfaceAfterItsDevice(host, [&] { return host.OpenDevice(create); });
    ASSERT_TRUE(host.OpenDevice(create));
    ExpectPixelsWithinTheirRow(host);
    host.CloseDevice();
}

}  // namespace
}  // namespace mmd::outside_host_test
