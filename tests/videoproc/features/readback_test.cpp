#include "videoproc/common/readback.h"

#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "gpu/surface_lock.h"
#include "videoproc/passes/compute_pass.h"

namespace mmd::readback_test {
namespace {

using Numbers = std::array<uint8_t, 64>;

/// Lets the GPU write numbers, as features do that measure pictures, and the CPU read them.
struct ReadbackBed : SurfaceBed {
    ReadbackBed() : SurfaceBed({.chip = sim::kChip130}) {
        EXPECT_EQ(CreateSurface(device, source, 64, 1, SurfaceFormat::X8, {.heapType = HeapType::Visible}),
                  Status::Ok);
    }

    /// Makes the GPU fill the present picture's memory with this number.
    void Write(uint8_t number) {
        {
            const SurfaceLock lock(*source);
            std::ranges::fill(lock.Bytes(), std::byte{number});
        }
        // Copies the numbers by a compute shader: 4 groups of 16 by 4 threads.
        HwSurface* const target = numbers.Target(/*isProtected=*/false);
        ASSERT_TRUE(target);
        EXPECT_EQ(ComputePass(device, Shader::CopyElements)
                      .Constants({{/*slot=*/1, /*size=*/{64, 1}}})
                      .Image(*source->MainPlane(), {HwFormat::R8})
                      .Target(*target)
                      .Run(/*groups=*/{4, 1}, /*threads=*/{16, 4}),
                  Status::Ok);
        device.MainWriter()->SubmitCommitted();
    }

    OwnedSurface source;
    Readback<Numbers> numbers{device};
};

TEST(GpuReadback, ReturnsTheNumbersOfThePreviousPicture) {
    ReadbackBed bed;
    constexpr int kNothing = -1;
    // Ends a picture, and returns the number that the CPU gets.
    const auto next = [&] {
        const auto numbers = bed.numbers.Next();
        return numbers ? numbers->back() : kNothing;
    };
    bed.Write(5);
    EXPECT_EQ(next(), kNothing);
    bed.Write(6);
    EXPECT_EQ(next(), 5);
    EXPECT_EQ(next(), 6);
    EXPECT_EQ(next(), kNothing);  // the last picture had no numbers
}

/// Features add to the memory's contents, so it mustn't hold numbers from before a seek.
TEST(GpuReadback, ReturnsZerosAfterAReset) {
    ReadbackBed bed;
    bed.Write(5);
    bed.numbers.Reset();
    // The next picture gets memory, but the GPU writes nothing into it.
    EXPECT_TRUE(bed.numbers.Target(/*isProtected=*/false));
    EXPECT_FALSE(bed.numbers.Next());
    EXPECT_EQ(bed.numbers.Next(), Numbers{});
}

/// In a tiled surface, a few rows are spread over the memory of eight or more, and the address that programs
/// get also holds the swizzle of the tiles.
TEST(ClearOnGpu, FillsTheWholeMemoryOfATiledSurfaceWithZeros) {
    constexpr uint32_t kWidth = 64, kRows = 16;
    SurfaceBed bed({.chip = sim::kChip130});
    const OwnedSurface surface = bed.Make(kWidth, kRows, SurfaceFormat::ARGB8888);
    {
        const SurfaceLock lock(*surface);
        std::ranges::fill(lock.Bytes(), std::byte{0xFF});
    }
    // The surface is used for a lower picture, but all of its memory has to be cleared.
    constexpr uint32_t kUsedRows = 6, kSwizzle = 2;
    ASSERT_TRUE(surface->FitPicture(kWidth, kUsedRows));
    surface->MainPlane()->tileSwizzle = kSwizzle;
    ASSERT_EQ(ClearOnGpu(*surface), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    const SurfaceLock lock(*surface);
    constexpr uint32_t kBytes = kWidth * kRows * 4;
    ASSERT_EQ(lock.Bytes().size(), kBytes);
    EXPECT_EQ(std::ranges::count(lock.Bytes(), std::byte{}), kBytes);
}

}  // namespace
}  // namespace mmd::readback_test
