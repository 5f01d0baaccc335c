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

/// Features address their memory from row to row without padding, so they also use memory outside the
/// picture.
TEST(LinearPlanes, HoldWhatLiesBesideThePicture) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        VideoSurface* const memory = bed.Create({.width = 8, .height = 16, .format = sim::kArgb8888});
        ASSERT_FALSE(memory->MainPlane()->IsLinear());
        const auto bytesOf = [&](const VideoSurface& surface) {
            bed.device.MainWriter()->SubmitCommitted();
            return bed.Look(surface).bytes.first(memory->MainPlane()->GetSizeBytes());
        };
        const auto tiles = bytesOf(*memory);
        for (size_t i = 0; i < tiles.size(); ++i) tiles[i] = std::byte(i % 251);

        LinearPlanes linear(bed.device);
        const HwSurface* const copy = linear.Take(*memory->MainPlane(), HwFormat::None, ImageAccess::Write);
        ASSERT_TRUE(copy);
        const auto seen = bytesOf(copy->owner->Surface());
        EXPECT_TRUE(std::ranges::equal(seen, tiles));
        std::ranges::fill(seen, std::byte{99});
        EXPECT_EQ(linear.WriteBack(), Status::Ok);
        EXPECT_EQ(std::ranges::count(bytesOf(*memory), std::byte{99}), std::ssize(seen));
    }
}

/// Programs that address memory directly were given the pitch of the tiled surface, so the linear copy must
/// have the same.
TEST(LinearPlanes, KeepThePitchOfTilesInMemory) {
    constexpr uint32_t kWidth = 100, kHeight = 40;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        VideoSurface* const surface =
            bed.Create({.width = kWidth, .height = kHeight, .format = sim::kNv12, .rowStep = 64});
        ASSERT_NE(surface, nullptr);
        const HwSurface& plane = *surface->MainPlane();
        ASSERT_FALSE(plane.IsLinear());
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
        EXPECT_EQ(bytes[31 * plane.pitch + 99], std::byte(3 * 99 + 7 * 31));

        bytes[31 * plane.pitch + 99] = std::byte{5};
        EXPECT_EQ(linear.WriteBack(), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_EQ(bed.Look(*surface).Row(0, 31)[99], std::byte{5});
        EXPECT_EQ(bed.Look(*surface).Row(0, 30)[99], std::byte(3 * 99 + 7 * 30));
    }
}

/// The CPU may read pictures on one thread while another one shows a video.
TEST(LinearPlanes, ServeSeveralThreads) {
    SurfaceBed bed({.chip = sim::kChip130, .tilesPictures = true});
    struct Film {
        VideoSurface *from, *to;
    };
    const auto makeFilm = [&](uint32_t width, uint32_t height, std::byte luma) {
        const sim::SurfaceDescription picture{.width = width, .height = height, .format = sim::kNv12};
        const Film film{bed.Create(picture), bed.Create(picture)};
        std::ranges::fill(bed.Look(*film.from).Row(0, height - 1), luma);
        return film;
    };
    const std::array films{makeFilm(64, 32, std::byte{50}), makeFilm(32, 64, std::byte{90})};
    const auto copyFields = [](const Film& film) {
        const auto field = [](VideoSurface& surface) -> const HwSurface& {
            return *surface.GetPlane(PlaneRole::BottomField)->GetPlaneResource(0);
        };
        const HwSurface &to = field(*film.to), &from = field(*film.from);
        for (int i = 0; i < 40; ++i)
            EXPECT_EQ(ScalePlane(to, from, WholeRect(to), WholeRect(from)), Status::Ok);
    };
    std::thread other([&] { copyFields(films[0]); });
    copyFields(films[1]);
    other.join();
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*films[0].to).Row(0, 31)[63], std::byte{50});
    EXPECT_EQ(bed.Look(*films[1].to).Row(0, 63)[31], std::byte{90});
}

TEST(LinearPlanes, AreAFailureWhileTheHostRefusesThem) {
    SurfaceBed bed({.chip = sim::kChip130, .tilesPictures = true});
    const sim::SurfaceDescription picture{.width = 64, .height = 32, .format = sim::kNv12};
    VideoSurface *const from = bed.Create(picture), *const to = bed.Create(picture);
    std::ranges::fill(bed.Look(*from).Row(0, 11), std::byte{99});
    const auto copyField = [&] {
        return ComputePass(bed.device, Shader::CopyElements)
            .Constants({{1, {64, 16}}})
            .Image(*from->GetPlane(PlaneRole::BottomField)->GetPlaneResource(0), {HwFormat::R8})
            .Target(*to->MainPlane())
            .Run({4, 4}, {16, 4});
    };
    bed.bed.faults.Fail(sim::Callback::CreateResource);
    EXPECT_EQ(copyField(), Status::OutOfMemory);
    EXPECT_EQ(copyField(), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*to).Row(0, 5)[63], std::byte{99});
}

}  // namespace
}  // namespace mmd::row_planes_test
