#include "videoproc/common/readback.h"

#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "gpu/surface_lock.h"
#include "videoproc/passes/compute_pass.h"

namespace mmd::readback_test {
namespace {

using Numbers = std::array<uint8_t, 64>;

struct ReadbackBed : SurfaceBed {
    ReadbackBed() : SurfaceBed({.chip = sim::kChip130}) {
        EXPECT_EQ(CreateSurface(device, source, 64, 1, SurfaceFormat::X8, {.heapType = HeapType::Visible}),
                  Status::Ok);
    }

    /// Makes the GPU fill the memory with this number.
    void Write(uint8_t number) {
        {
            const SurfaceLock lock(*source);
            std::ranges::fill(lock.Bytes(), std::byte{number});
        }
        HwSurface* const target = numbers.Target(false);
        ASSERT_TRUE(target);
        EXPECT_EQ(ComputePass(device, Shader::CopyElements)
                      .Constants({{1, {64, 1}}})
                      .Image(*source->MainPlane(), {HwFormat::R8})
                      .Target(*target)
                      .Run({4, 1}, {16, 4}),
                  Status::Ok);
        device.MainWriter()->SubmitCommitted();
    }

    OwnedSurface source;
    Readback<Numbers> numbers{device};
};

TEST(Readback, GivesWhatThePictureBeforeCounted) {
    ReadbackBed bed;
    const auto next = [&] {
        const auto numbers = bed.numbers.Next();
        return numbers ? numbers->back() : -1;
    };
    bed.Write(5);
    EXPECT_EQ(next(), -1);
    bed.Write(6);
    EXPECT_EQ(next(), 5);
    EXPECT_EQ(next(), 6);
    EXPECT_EQ(next(), -1);
}

/// Programs add to the memory's contents, so it must be zero after a restart.
TEST(Readback, BeginsWithZerosAfterAJump) {
    ReadbackBed bed;
    bed.Write(5);
    bed.numbers.Reset();
    EXPECT_TRUE(bed.numbers.Target(false));
    EXPECT_FALSE(bed.numbers.Next());
    EXPECT_EQ(bed.numbers.Next(), Numbers{});
}

/// In a tiled surface, a few rows are spread over the memory of eight or more, and the address that programs
/// get also holds the swizzle of the tiles.
TEST(ClearOnGpu, ClearsAllTilesAndNothingElse) {
    constexpr uint32_t kWidth = 64, kRows = 16;
    SurfaceBed bed({.chip = sim::kChip130});
    const OwnedSurface surface = bed.Make(kWidth, kRows, SurfaceFormat::ARGB8888);
    {
        const SurfaceLock lock(*surface);
        std::ranges::fill(lock.Bytes(), std::byte{0xFF});
    }
    ASSERT_TRUE(surface->FitPicture(kWidth, 6));
    surface->MainPlane()->tileSwizzle = 2;
    ASSERT_EQ(ClearOnGpu(*surface), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    const SurfaceLock lock(*surface);
    ASSERT_EQ(lock.Bytes().size(), kWidth * kRows * 4);
    EXPECT_EQ(std::ranges::count(lock.Bytes(), std::byte{}), kWidth * kRows * 4);
}

}  // namespace
}  // namespace mmd::readback_test
