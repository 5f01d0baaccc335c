/*
 * Checks that a scoped lock exposes exactly the bytes the host sees, and gives them up at the end
 * of its scope or at an earlier `Unlock`. `WaitUntilIdle` must outlast a busy surface, leave it
 * unlocked, and fail if locking never succeeds.
 */
#include "gpu/surface_lock.h"

#include <gtest/gtest.h>

#include "gpu/surface_bed.h"
#include "platform/clock.h"

namespace mmd::surface_lock_test {
namespace {

/// A surface that the CPU can access.
OwnedSurface MakeSurface(SurfaceBed& bed) {
    OwnedSurface surface;
    // Not `ASSERT_EQ`, which can't return from a function with a result; after a failure, the test
    // goes on with whatever `surface` holds.
    EXPECT_EQ(
        CreateSurface(bed.device, surface, 40, 12, SurfaceFormat::NV12, {.heapType = HeapType::Visible}),
        Status::Ok);
    return surface;
}

TEST(SurfaceLock, GivesAccessToTheMemoryUntilItIsReleased) {
    SurfaceBed bed;
    // Declared after `bed`, so that it is destroyed first, while the device still exists.
    const OwnedSurface surface = MakeSurface(bed);
    {
        const SurfaceLock lock(*surface);
        ASSERT_EQ(lock.Result(), Status::Ok);
        const std::span<std::byte> memory = bed.dx9.View(bed.HandleOf(*surface)).bytes;
        EXPECT_EQ(lock.Bytes().data(), memory.data());
        EXPECT_EQ(lock.Bytes().size(), memory.size());

        // A surface can't be locked twice.
        {
            // Has its own scope, so that its destructor has run before the check that the first
            // lock remains.
            const SurfaceLock second(*surface);
            EXPECT_NE(second.Result(), Status::Ok);
            EXPECT_TRUE(second.Bytes().empty());
        }
        EXPECT_TRUE(surface->IsLocked()) << "the failed second lock has released the first one";
    }
    EXPECT_FALSE(surface->IsLocked());

    // A lock can also be released before its object ends.
    SurfaceLock lock(*surface);
    EXPECT_EQ(lock.Unlock(), Status::Ok);
    EXPECT_FALSE(surface->IsLocked());
    EXPECT_TRUE(lock.Bytes().empty());
}

TEST(SurfaceLock, WaitsUntilTheGpuNoLongerUsesTheSurface) {
    SurfaceBed bed;
    const OwnedSurface surface = MakeSurface(bed);
    // The host refuses three locks, so the wait must use up all three for the next `kDoNotWait`
    // lock to succeed.
    bed.bed.faults.Busy(bed.HandleOf(*surface), /*locks=*/3);
    EXPECT_EQ(WaitUntilIdle(*surface), Status::Ok);
    EXPECT_EQ(surface->Lock(VideoSurface::kDoNotWait), Status::Ok) << "it was still busy, or stays locked";
    EXPECT_NE(WaitUntilIdle(*surface), Status::Ok) << "the caller would wait for its own lock";
    surface->Unlock();
}

TEST(SurfaceLock, StopsWaitingIfTheGpuHangs) {
    const platform::ManualClock clock;
    SurfaceBed bed;
    const OwnedSurface surface = MakeSurface(bed);
    // A refused lock counts as busy, so only a limit of its own can end the wait.
    bed.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/INT32_MAX);  // the surface stays busy
    EXPECT_EQ(WaitUntilIdle(*surface), Status::Failed);
}

}  // namespace
}  // namespace mmd::surface_lock_test
