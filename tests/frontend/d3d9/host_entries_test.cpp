#include <gtest/gtest.h>
#include <thread>

#include "mmd/host_interface.h"
#include "module/library_entry.h"
#include "module/process_state.h"
#include "simulator/host/dx9_callbacks.h"
#include "simulator/host/testbed.h"

namespace mmd::host_entries_test {
namespace {

/// The host's first call, in which it hands over its callbacks (`record_`) and gets the library's entries
/// (`table_`).
class LibraryInitialization : public testing::Test {
protected:
    LibraryInitialization() { ProcessAttach(); }
    ~LibraryInitialization() override { ProcessDetach(); }

    MmdllHostRecord record_;
    MmdllEntryTable table_;
};

TEST_F(LibraryInitialization, FillsOnlyTheEntriesThatFitTheHostsTable) {
    // The table of this host is shorter, so its last entries are missing. The library returns the size that
    // it knows.
    table_.size = 100;  // bytes
    mmdllInitUMDFuncs(&record_, &table_);
    EXPECT_EQ(table_.size, sizeof(table_));
    EXPECT_TRUE(table_.DestroyDevice);
    EXPECT_FALSE(table_.GetSupportedEvents);

    // A table of size 0 stays empty, and missing records are ignored.
    table_ = {};
    mmdllInitUMDFuncs(&record_, &table_);
    EXPECT_EQ(table_.size, 0u);
    EXPECT_FALSE(table_.OpenAdapter);
    mmdllInitUMDFuncs(nullptr, &table_);
    mmdllInitUMDFuncs(&record_, nullptr);
}

/// Most callbacks stay if a later record lacks them. Some come in groups: if the first one is set, the others
/// are taken from the same record, even if it lacks them. The two groups here begin with the query for
/// allocations and the end of a context.
TEST_F(LibraryInitialization, KeepsOlderOptionalCallbacksIfALaterRecordLacksThem) {
    record_.HostDeviceFromHandle = [](HostHandle) -> GpuDevice* { return nullptr; };
    record_.HostCreateResource = [](HostHandle, const HostCreateRecord*) -> HostHandle { return 7; };
    record_.HostDestroyContext = [](HostHandle, HostHandle) { return 0u; };
    record_.HostAcquireObject = [](HostHandle, HostHandle, uint32_t, HostHandle*) { return 0u; };
    record_.HostQueryAllocationInfo = [](HostHandle, HostHandle, uint32_t, uint32_t, void*) {};
    record_.HostAddAllocationRefEx = [](HostHandle, const HostAllocationRef*) { return 1u; };
    mmdllInitUMDFuncs(&record_, &table_);
    EXPECT_TRUE(Host().queriesExtendedAddresses) << "as the host has `HostAddAllocationRefEx`";

    MmdllHostRecord empty;
    mmdllInitUMDFuncs(&empty, &table_);
    EXPECT_TRUE(Host().HostCreateResource);
    EXPECT_TRUE(Host().HostAcquireObject);
    EXPECT_TRUE(Host().queriesExtendedAddresses);
    EXPECT_FALSE(Host().HostDeviceFromHandle) << "the host can take this callback back";

    // An older host has only the first callback of each group.
    MmdllHostRecord older;
    older.HostQueryAllocationInfo = record_.HostQueryAllocationInfo;
    older.HostDestroyContext = record_.HostDestroyContext;
    mmdllInitUMDFuncs(&older, &table_);
    EXPECT_FALSE(Host().queriesExtendedAddresses);
    EXPECT_FALSE(Host().HostAcquireObject);
}

/// The library puts functions of its own into the host's record, which call the host's callbacks.
TEST_F(LibraryInitialization, ReplacesOverlayCallbacksByForwardingOnes) {
    record_.HostDestroyOverlay = [](HostHandle device, void*) { return static_cast<uint32_t>(device) + 1; };
    const auto own = record_.HostDestroyOverlay;
    mmdllInitUMDFuncs(&record_, &table_);
    ASSERT_TRUE(record_.HostDestroyOverlay);
    EXPECT_NE(record_.HostDestroyOverlay, own);
    EXPECT_EQ(record_.HostDestroyOverlay(41, nullptr), 42u);
    EXPECT_FALSE(record_.HostCreateOverlay);

    mmdllInitUMDFuncs(&record_, &table_);
    EXPECT_EQ(record_.HostDestroyOverlay(41, nullptr), 42u)
        << "the same record again, which already has the forwarding callback";
    MmdllHostRecord empty;
    mmdllInitUMDFuncs(&empty, &table_);
    EXPECT_EQ(record_.HostDestroyOverlay(41, nullptr), 42u)
        << "a record without the callback changes nothing";
}

/// Several parts of a process may each load the library, while devices are at work.
TEST(HostEntries, CanBeFetchedAgainWhileDevicesAreInUse) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    std::thread other([&] {
        for (int i = 0; i < 100; ++i) {
            MmdllHostRecord record = sim::Dx9Callbacks(bed.faults);
            MmdllEntryTable table;
            mmdllInitUMDFuncs(&record, &table);
        }
    });
    for (int i = 0; i < 100; ++i) device.DestroySurface(device.CreateSurface({.width = 64, .height = 64}));
    other.join();
}

TEST(HostEntries, ReportWhichFormatsAnOverlayCanShow) {
    constexpr uint32_t kOverlay = 1u << 26;  // the flag of surfaces for overlays
    constexpr uint32_t kNv12 = 0x3231564E, kXrgb8888 = 22, kArgb4444 = 26;
    sim::Testbed bed;
    AdapterCore* adapter = bed.OpenAdapter();
    const auto isOverlayFormat = bed.Entries().IsOverlayFormat;
    EXPECT_EQ(isOverlayFormat(adapter, kNv12, kOverlay), 1u);
    EXPECT_EQ(isOverlayFormat(adapter, kXrgb8888, kOverlay), 1u);
    EXPECT_EQ(isOverlayFormat(adapter, kArgb4444, kOverlay), 0u);
    EXPECT_EQ(isOverlayFormat(adapter, kNv12, /*flags=*/0), 0u) << "no surface for overlays";
    EXPECT_EQ(isOverlayFormat(nullptr, kNv12, kOverlay), 0u);
}

}  // namespace
}  // namespace mmd::host_entries_test
