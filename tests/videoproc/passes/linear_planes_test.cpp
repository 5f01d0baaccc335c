#include "videoproc/passes/linear_planes.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <thread>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::row_planes_test {
namespace {

// Some programs need linear memory. For tiled surfaces, they get a linear copy, which is written back after
// they have run.

/// Features use some surfaces as plain memory, also the part of it that lies outside the picture.
TEST(LinearCopiesOfTiledSurfaces, IncludeTheMemoryOutsideThePicture) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        VideoSurface* const memory = bed.Create({.width = 8, .height = 16, .format = sim::kArgb8888});
        ASSERT_FALSE(memory->MainPlane()->IsLinear());
        const auto bytesOf = [&](const VideoSurface& surface) {
            bed.device.MainWriter()->SubmitCommitted();
            return bed.Look(surface).bytes.first(memory->MainPlane()->GetSizeBytes());
        };
        const auto tiles = bytesOf(*memory);  // in the order in which they lie in memory
        // Each byte has a value by its offset, as tiled memory has it. The copy must have the same bytes.
        for (size_t i = 0; i < tiles.size(); ++i) tiles[i] = std::byte(i % 251);

        LinearPlanes linear(bed.device);
        const HwSurface* const copy = linear.Take(*memory->MainPlane(), HwFormat::None, ImageAccess::Write);
        ASSERT_TRUE(copy);
        const auto seen = bytesOf(copy->owner->Surface());
        EXPECT_TRUE(std::ranges::equal(seen, tiles));
        // All that a program writes into the copy gets into the surface.
        constexpr std::byte kWritten{99};
        std::ranges::fill(seen, kWritten);
        EXPECT_EQ(linear.WriteBack(), Status::Ok);
        EXPECT_EQ(std::ranges::count(bytesOf(*memory), kWritten), std::ssize(seen));
    }
}

/// Programs that address memory directly get the pitch of the tiled surface as an argument.
TEST(LinearCopiesOfTiledSurfaces, KeepTheOriginalPitch) {
    constexpr uint32_t kWidth = 100, kHeight = 40;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        VideoSurface* const surface =
            bed.Create({.width = kWidth, .height = kHeight, .format = sim::kNv12, .rowStep = 64});
        ASSERT_NE(surface, nullptr);
        const HwSurface& plane = *surface->MainPlane();
        ASSERT_FALSE(plane.IsLinear());
        // Each pixel has a value by its position, which must be found at `y * pitch + x` in the copy.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) bed.Look(*surface).Row(0, y)[x] = std::byte(3 * x + 7 * y);

        LinearPlanes linear(bed.device);
        const HwSurface* const memory = linear.TakeBuffer(plane, ImageAccess::Write);
        ASSERT_NE(memory, nullptr);
        EXPECT_TRUE(memory->IsLinear());
        EXPECT_EQ(memory->pitch, plane.pitch);
        bed.device.MainWriter()->SubmitCommitted();
        bed.Look(*surface);  // waits for the GPU
        const auto bytes =
            bed.bed.gpu.GetMemory().Resolve(memory->GetGpuAddress(), size_t{plane.pitch} * kHeight);
        ASSERT_FALSE(bytes.empty());
        constexpr uint32_t kX = 99, kY = 31;  // any pixel
        EXPECT_EQ(bytes[kY * plane.pitch + kX], std::byte(3 * kX + 7 * kY));

        // Only the written byte changes in the surface.
        constexpr std::byte kWritten{5};
        bytes[kY * plane.pitch + kX] = kWritten;
        EXPECT_EQ(linear.WriteBack(), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_EQ(bed.Look(*surface).Row(0, kY)[kX], kWritten);
        EXPECT_EQ(bed.Look(*surface).Row(0, kY - 1)[kX], std::byte(3 * kX + 7 * (kY - 1)));
    }
}

/// One thread of an application may read pictures while another one shows a video.
TEST(LinearCopiesOfTiledSurfaces, AreNotMixedUpBetweenThreads) {
    SurfaceBed bed({.chip = sim::kChip130, .tilesPictures = true});
    struct Video {
        VideoSurface *from, *to;  ///< a picture, and where it is copied
    };
    const auto makeVideo = [&](uint32_t width, uint32_t height, std::byte luma) {
        const sim::SurfaceDescription picture{.width = width, .height = height, .format = sim::kNv12};
        const Video video{bed.Create(picture), bed.Create(picture)};
        std::ranges::fill(bed.Look(*video.from).Row(0, height - 1), luma);
        return video;
    };
    const constexpr std::byte kFirst{50}, kSecond{90};  // luma of the last rows
    const std::array videos{makeVideo(64, 32, kFirst), makeVideo(32, 64, kSecond)};
    const auto copyFields = [](const Video& video) {
        // Single fields can't be addressed in tiled surfaces, so they are copied.
        const auto field = [](VideoSurface& surface) -> const HwSurface& {
            return *surface.GetPlane(PlaneRole::BottomField)->GetPlaneResource(0);
        };
        const HwSurface &to = field(*video.to), &from = field(*video.from);
        for (int i = 0; i < 40; ++i)  // so often that both threads work at the same time
            EXPECT_EQ(ScalePlane(to, from, WholeRect(to), WholeRect(from)), Status::Ok);
    };
    std::thread other([&] { copyFields(videos[0]); });
    copyFields(videos[1]);
    other.join();
    bed.device.MainWriter()->SubmitCommitted();
    // The last pixel of each picture, 64 by 32 and 32 by 64.
    EXPECT_EQ(bed.Look(*videos[0].to).Row(0, 31)[63], kFirst);
    EXPECT_EQ(bed.Look(*videos[1].to).Row(0, 63)[31], kSecond);
}

TEST(LinearCopiesOfTiledSurfaces, ReportOutOfMemoryAndSucceedOnTheNextAttempt) {
    SurfaceBed bed({.chip = sim::kChip130, .tilesPictures = true});
    const sim::SurfaceDescription picture{.width = 64, .height = 32, .format = sim::kNv12};
    VideoSurface *const from = bed.Create(picture), *const to = bed.Create(picture);
    constexpr std::byte kLuma{99};
    std::ranges::fill(bed.Look(*from).Row(0, 11), kLuma);
    // Copies the odd lines of `from`, which need a linear copy, into the upper half of `to`.
    const auto copyField = [&] {
        return ComputePass(bed.device, Shader::CopyElements)
            .Constants({{/*slot=*/1, /*size=*/{64, 16}}})
            .Image(*from->GetPlane(PlaneRole::BottomField)->GetPlaneResource(0), {HwFormat::R8})
            .Target(*to->MainPlane())
            .Run(/*groups=*/{4, 4}, /*threads=*/{16, 4});
    };
    bed.bed.faults.Fail(sim::Callback::CreateResource);
    EXPECT_EQ(copyField(), Status::OutOfMemory);
    EXPECT_EQ(copyField(), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*to).Row(0, 5)[63], kLuma);  // line 11 is the sixth one of its field
}

}  // namespace
}  // namespace mmd::row_planes_test
