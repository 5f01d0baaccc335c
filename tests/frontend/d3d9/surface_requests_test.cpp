#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/entries.h"
#include "gpu/blit_module.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd::surface_requests_test {
namespace {

// `dx9.CreateSurface` creates a surface at the host, which is NV12 unless a format is given. `bed.Entries()`
// has the library's entries, which the host calls.

using sim::Callback;
using testing::Each;
using testing::ElementsAre;

/// Requests to fill and copy surfaces of 4 x 4 pixels, which the library takes over from the host or leaves
/// to it.
class HostSurfaceRequests : public testing::Test {
protected:
    static constexpr uint32_t kSize = 4;
    static constexpr HostRect kWhole{0, 0, kSize, kSize};

    sim::SurfaceHandle Create(uint32_t format = sim::kXrgb8888) {
        return dx9_.CreateSurface({.width = kSize, .height = kSize, .format = format});
    }
    Dx9VideoSurface& SurfaceOf(sim::SurfaceHandle handle) {
        return *Dx9VideoSurface::FindForGpu(device_, handle.resource, handle.subresource);
    }
    /// The pixels of a row.
    std::vector<uint32_t> Row(sim::SurfaceHandle handle, uint32_t row) {
        std::vector<uint32_t> pixels(kSize);
        std::memcpy(pixels.data(), dx9_.View(handle).Row(0, row).data(), kSize * sizeof(uint32_t));
        return pixels;
    }

    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    GpuDevice& device_ = *dx9_.Library();
    HostRequestResult result_{.result = 99};  ///< stays 99 if the library leaves a request to the host
};

TEST_F(HostSurfaceRequests, FillSurfacesAndRectanglesWithAColor) {
    const sim::SurfaceHandle target = Create();
    // Edges are rounded down, so a rectangle from 1 to 3.9 covers the pixels 1 and 2.
    EXPECT_EQ(FillSurface(SurfaceOf(target), 7), Status::Ok);
    EXPECT_EQ(FillSurfaceRect(SurfaceOf(target), {1, 1, 3.9f, 2}, 8), Status::Ok);
    EXPECT_THAT(Row(target, 0), Each(7u));
    EXPECT_THAT(Row(target, 1), ElementsAre(7, 8, 8, 7));
    // Rectangles may end far outside the surface.
    constexpr auto kEndless = static_cast<float>(INT32_MAX);
    EXPECT_EQ(FillSurfaceRect(SurfaceOf(target), {0, 1, kEndless, kEndless}, 5), Status::Ok);
    EXPECT_THAT(Row(target, 3), Each(5u));
    bed_.faults.Fail(Callback::ColorFill);
    EXPECT_EQ(FillSurface(SurfaceOf(target), 9), Status::Failed);

    // Surfaces in system memory can be filled, too.
    constexpr uint32_t kSystemMemory = 1;
    const sim::SurfaceHandle memory = dx9_.CreateSurface(
        {.width = kSize, .height = kSize, .format = sim::kXrgb8888, .pool = kSystemMemory});
    auto& plain = *Dx9VideoSurface::Find(device_, memory.resource, memory.subresource);
    bed_.journal.calls.clear();
    EXPECT_EQ(FillSurface(plain, 3), Status::Ok);
    EXPECT_TRUE(bed_.journal.Last(Callback::LockAllocationEx))
        << "the host is told that the old contents are overwritten";
}

TEST_F(HostSurfaceRequests, LeaveFillsOfRgbSurfacesToTheHost) {
    const sim::SurfaceHandle target = Create();
    const HostFillRequest request{.rect = &kWhole, .resource = target.resource, .color = 7};
    // 1 means that the host has to do it.
    EXPECT_EQ(bed_.Entries().ColorFillSurface(&device_, &request, &result_), 1u);
    EXPECT_EQ(result_.result, 99u);
    EXPECT_EQ(bed_.journal.Last(Callback::ColorFill), nullptr);
}

TEST_F(HostSurfaceRequests, CopyOnlySurfacesThatVideoEnginesShare) {
    const sim::SurfaceHandle from = Create();
    const sim::SurfaceHandle to = Create();
    Dx9VideoSurface& source = SurfaceOf(from);
    FillSurface(source, 7);
    HostBltRequest request{.sourceRect = kWhole,
                           .source = source.GetTicket(),
                           .destinationRect = kWhole,
                           .destination = SurfaceOf(to).GetTicket()};
    // Returns 0 if the library has made the copy, 1 if the host has to.
    const auto blit = [&] { return bed_.Entries().BltSurface(&device_, &request, &result_); };
    EXPECT_EQ(blit(), 1u) << "no engine shares the source";

    // Once engines share it, there are still cases in which the host has to copy.
    ASSERT_EQ(source.PrepareSync(), Status::Ok);
    auto& isExclusive = dx9_.hostState[0];
    isExclusive = 1;
    EXPECT_EQ(blit(), 1u) << "an application uses the display exclusively";
    isExclusive = 0;
    request.destinationRect.right = 2;
    EXPECT_EQ(blit(), 1u) << "the host scales";
    request.destinationRect = kWhole;
    bed_.faults.Fail(Callback::Blt);
    EXPECT_EQ(blit(), 1u) << "the host refuses the library's request";
    EXPECT_EQ(result_.result, 99u);

    // Otherwise the library makes the copy.
    EXPECT_EQ(blit(), 0u);
    EXPECT_EQ(result_.result, 0u);
    EXPECT_THAT(Row(to, 3), Each(7u));
}

TEST(SurfaceCopies, ConvertRgbToYuvBecauseTheHostCannot) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const auto rgb = dx9.CreateSurface({.width = 1280, .height = 720, .format = sim::kXrgb8888});
        const auto video = dx9.CreateSurface({.width = 1280, .height = 720});
        sim::Fill(dx9.View(rgb), {0, 0, 1280, 720}, 0xFF0000);
        HostBltRequest request{.sourceRect = {0, 0, 1280, 720},
                               .source = dx9.Facts(rgb).library,
                               .destinationRect = {0, 0, 1280, 720},
                               .destination = dx9.Facts(video).library};
        // `BltSurface` returns 0 if the library has made the copy, 1 if it leaves that to the host. Videos of
        // this size are BT.709, unless the host asks for something else. There, red has the luma 63, and in
        // BT.601 81. Cr is 240 in both.
        HostRequestResult result;
        ASSERT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 0u);
        constexpr uint32_t kBySize = 0, kBt709 = 1, kBt601 = 2, kUnknown = 4;
        EXPECT_NEAR(std::to_integer<int>(dx9.View(video).Row(0, 100)[100]), 63, 2);
        EXPECT_NEAR(std::to_integer<int>(dx9.View(video).Row(1, 50)[101]), 240, 2);
        request.conversion = kBt601;
        ASSERT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 0u);
        EXPECT_NEAR(std::to_integer<int>(dx9.View(video).Row(0, 100)[100]), 81, 2);
        // The destination may end far outside the surface.
        request.conversion = kBt709;
        request.destinationRect.right = INT32_MAX;
        ASSERT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 0u);
        EXPECT_NEAR(std::to_integer<int>(dx9.View(video).Row(0, 100)[100]), 63, 2);
        // Requests that the library can't carry out.
        request.conversion = kUnknown;
        EXPECT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 1u);
        request.conversion = kBySize;
        request.destinationRect.right = 0;
        EXPECT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 1u) << "nothing to show";
        constexpr uint32_t kSystemMemory = 1;
        const auto unreachable = dx9.CreateSurface(
            {.width = 1280, .height = 720, .format = sim::kXrgb8888, .pool = kSystemMemory});
        request.destinationRect.right = 1280;
        request.source = dx9.Facts(unreachable).library;
        EXPECT_EQ(bed.Entries().BltSurface(dx9.Library(), &request, &result), 1u) << "system memory";
    }
}

/// Decoded pictures have a CPU-readable copy. It is outdated as soon as the host fills the surface or copies
/// another one into it.
TEST(SurfaceCopies, RefreshTheCpuReadableCopyAfterTheHostWritesTheSurface) {
    constexpr HostRect kAll{0, 0, 64, 32};
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    GpuDevice& device = *dx9.Library();
    const sim::SurfaceHandle film = dx9.CreateSurface({.width = 64, .height = 32}),
                             other = dx9.CreateSurface({.width = 64, .height = 32});
    const Ticket ticket = dx9.Facts(film).library;
    Find<Dx9VideoSurface>(ticket)->SetNeedsCpuCopy(true);
    // Reads the first luma of the copy, as an application does.
    const auto read = [&] {
        HostLockArguments lock{.flags = HostLockArguments::kReadOnly};
        EXPECT_EQ(bed.Entries().LockSurface(&device, ticket, &lock), 0u);
        const int luma = std::to_integer<int>(*static_cast<const std::byte*>(lock.data));
        EXPECT_EQ(bed.Entries().UnlockSurface(&device, ticket, &lock), 0u);
        return luma;
    };
    // Colours are Y, Cb and Cr, from the highest byte to the lowest.
    sim::Fill(dx9.View(film), kAll, 0x208080);
    sim::Fill(dx9.View(other), kAll, 0x508080);
    EXPECT_EQ(read(), 0x20);

    // The library leaves both requests to the host, so the test carries them out.
    HostRequestResult result;
    const HostBltRequest copy{.sourceRect = kAll,
                              .source = dx9.Facts(other).library,
                              .destinationRect = kAll,
                              .destination = ticket};
    ASSERT_EQ(bed.Entries().BltSurface(&device, &copy, &result), 1u);
    sim::Copy(dx9.View(film), kAll, dx9.View(other), kAll);
    EXPECT_EQ(read(), 0x50);

    const HostFillRequest fill{.rect = &kAll, .resource = film.resource, .color = 0x708080};
    ASSERT_EQ(bed.Entries().ColorFillSurface(&device, &fill, &result), 1u);
    sim::Fill(dx9.View(film), kAll, fill.color);
    EXPECT_EQ(read(), 0x70);
}

TEST_F(HostSurfaceRequests, PassFractionalSourceRectanglesToTheHost) {
    Dx9VideoSurface& source = SurfaceOf(Create());
    Dx9VideoSurface& destination = SurfaceOf(Create());
    // The source begins at half a pixel. A hundredth of a pixel or less doesn't count.
    BlitModule& module = device_.GetBlitModule();
    module.HostBlt(destination, source, {0, 0, 4, 4}, {0.5f, 0, 4, 4});
    const auto fractional = bed_.journal.Last(Callback::Blt)->Record<HostBltRecord>();
    EXPECT_EQ(fractional.flags, HostBltRecord::kFractionalSource);
    EXPECT_EQ(fractional.fractionalSourceRect[0], 0.5f);
    module.HostBlt(destination, source, {0, 0, 4, 4}, {0.005f, 0, 4, 4});
    EXPECT_EQ(bed_.journal.Last(Callback::Blt)->Record<HostBltRecord>().flags, 0u);
}

}  // namespace
}  // namespace mmd::surface_requests_test
