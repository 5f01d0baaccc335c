#include "simulator/host/outside_host.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "simulator/host/loaded_library.h"

namespace mmd::outside_host_test {
namespace {

using testing::IsEmpty;

constexpr uint32_t kXrgb8888 = 22;

/// Programs give back what they hold in any order, often by destructors at their end. `open` makes a device.
template <typename Host, typename Open>
void GiveBackLate(Host& host, const Open& open) {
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

TEST(OutsideHost, TakesSurfacesBackAfterTheirDevice) {
    const sim::LoadedLibrary library(MMD_LIBRARY);
    sim::OutsideHost host;
    MmdllHostRecord callbacks = host.Callbacks();
    const MmdllEntryTable entries = library.TakeEntries(callbacks);
    const void* const records[] = {nullptr, &host.RecordB()};
    AdapterCore* const adapter = entries.OpenAdapter(nullptr, &host.RecordA(), records);
    ASSERT_TRUE(adapter);
    GiveBackLate(host, [&] { return host.OpenDevice(entries, adapter); });
    entries.CloseAdapter(adapter);
}

TEST(OutsideDx11Host, TakesSurfacesBackAfterTheirDevice) {
    const sim::LoadedLibrary library(MMD_LIBRARY);
    sim::OutsideDx11Host host;
    const auto create = library.Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice");
    GiveBackLate(host, [&] { return host.OpenDevice(create); });
}

}  // namespace
}  // namespace mmd::outside_host_test
