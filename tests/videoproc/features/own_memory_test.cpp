#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/scaling/picture_bed.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::own_memory_test {
namespace {

/// The allocations that `run` requests from the host, as texts: "64x32 in 1 0 2" is a surface of 64 by 32
/// elements, for which the library prefers heap 1, then 0, then 2. Heap 0 is GPU memory that the CPU can
/// access, 1 is the rest of GPU memory, and 2 is system memory.
template <typename Run>
std::vector<std::string> AllocationsOf(PictureBed& bed, Run run) {
    bed.bed.journal.calls.clear();
    EXPECT_EQ(run(), Status::Ok);
    std::vector<std::string> allocations;
    for (const sim::HostCall& call : bed.bed.journal.calls) {
        if (call.callback != sim::Callback::CreateResource) continue;
        const auto record = call.Record<HostCreateRecord>();
        std::string& text = allocations.emplace_back(std::to_string(record.width) + "x" +
                                                     std::to_string(record.height) + " in");
        for (uint32_t i = 0; i < record.heapCount; ++i) text += " " + std::to_string(record.heaps[i]);
    }
    return allocations;
}

TEST(IntermediateSurfaces, LieInGpuMemoryUnlessTheCpuReadsThem) {
    using testing::IsSupersetOf;
    PictureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeNv12(320, 192), target = bed.Make(320, 192, SurfaceFormat::NV12);

    // What the CPU reads can't lie in heap 1, so it comes "in 0 2"; all else "in 1 0 2". Memory that isn't a
    // picture has a single row.

    // The detector counts 256 levels of luma in each of 9 zones, which makes 2304 numbers, for this picture
    // and the last one. Of both it keeps a summary of three numbers. The CPU only reads the result, three
    // numbers, too.
    SceneChangeDetector detector(bed.device);
    EXPECT_THAT(
        AllocationsOf(bed, [&] { return detector.Measure(*picture, WholeRect(*picture)); }),
        IsSupersetOf({"2304x1 in 1 0 2", "2304x1 in 1 0 2", "3x1 in 0 2", "3x1 in 1 0 2", "3x1 in 1 0 2"}));

    // The last two denoised pictures stay on the GPU.
    Denoiser denoiser(bed.device);
    EXPECT_THAT(AllocationsOf(bed,
                              [&] {
                                  denoiser.DenoiseFrame(*picture, {.isOn = true});
                                  return Status::Ok;
                              }),
                IsSupersetOf({"320x192 in 1 0 2", "320x192 in 1 0 2"}));

    // This denoiser keeps two pictures, and four numbers for each of 128 blocks, which makes 512. It has them
    // all in memory that the CPU can read.
    OwnedSurface vectors;  // all zero: nothing has moved
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 64, 1, SurfaceFormat::XRGB8888, false), Status::Ok);
    const BlockMotion motion{
        .vectors = *vectors->MainPlane(), .blocksAcross = 4, .last = *picture->MainPlane()};
    BlockDenoiser blocks(bed.device);
    EXPECT_THAT(
        AllocationsOf(
            bed, [&] { return blocks.Denoise(*target, *picture, FindBlockWeights(/*level=*/1), &motion); }),
        IsSupersetOf({"512x1 in 0 2", "320x192 in 0 2", "320x192 in 0 2"}));
}

/// GPU programs can't access surfaces above a certain width. The memory of such a request must not be kept,
/// or later, small surfaces would get the same long rows.
TEST(ScratchSurfaces, CanBeAllocatedAfterARequestThatWasTooWide) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeNv12(64, 48);
    constexpr uint32_t kTooWide = 16386;  // pixels; 16384 is the limit
    OwnedSurface kept;
    EXPECT_NE(EnsureScratch(bed.device, kept, kTooWide, 2, SurfaceFormat::XRGB8888, false), Status::Ok);
    ASSERT_EQ(EnsureScratch(bed.device, kept, 64, 2, SurfaceFormat::XRGB8888, false), Status::Ok);
    EXPECT_EQ(BlitSurface(*kept, *picture), Status::Ok);
}

}  // namespace
}  // namespace mmd::own_memory_test
