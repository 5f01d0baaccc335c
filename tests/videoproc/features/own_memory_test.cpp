// In which heap the library wants its features' intermediate results.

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

/// The sizes and heaps of the allocations that `run` requests. Heap 0 is GPU memory that the CPU can access,
/// 1 is the rest of it, and 2 is system memory.
template <typename Run>
std::vector<std::string> AskedBy(PictureBed& bed, Run run) {
    bed.bed.journal.calls.clear();
    EXPECT_EQ(run(), Status::Ok);
    std::vector<std::string> asked;
    for (const sim::HostCall& call : bed.bed.journal.calls) {
        if (call.callback != sim::Callback::CreateResource) continue;
        const auto record = call.Record<HostCreateRecord>();
        std::string& text =
            asked.emplace_back(std::to_string(record.width) + "x" + std::to_string(record.height) + " in");
        for (uint32_t i = 0; i < record.heapCount; ++i) text += " " + std::to_string(record.heaps[i]);
    }
    return asked;
}

TEST(OwnMemory, LiesWhereItIsUsed) {
    using testing::IsSupersetOf;
    PictureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.MakeNv12(320, 192), target = bed.Make(320, 192, SurfaceFormat::NV12);

    SceneChangeDetector detector(bed.device);
    EXPECT_THAT(
        AskedBy(bed, [&] { return detector.Measure(*picture, WholeRect(*picture)); }),
        IsSupersetOf({"2304x1 in 1 0 2", "2304x1 in 1 0 2", "3x1 in 0 2", "3x1 in 1 0 2", "3x1 in 1 0 2"}));

    Denoiser denoiser(bed.device);
    EXPECT_THAT(AskedBy(bed,
                        [&] {
                            denoiser.DenoiseFrame(*picture, {.isOn = true});
                            return Status::Ok;
                        }),
                IsSupersetOf({"320x192 in 1 0 2", "320x192 in 1 0 2"}));

    OwnedSurface vectors;
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 64, 1, SurfaceFormat::XRGB8888, false), Status::Ok);
    const BlockMotion motion{*vectors->MainPlane(), 4, *picture->MainPlane()};
    BlockDenoiser blocks(bed.device);
    EXPECT_THAT(AskedBy(bed, [&] { return blocks.Denoise(*target, *picture, FindBlockWeights(1), &motion); }),
                IsSupersetOf({"512x1 in 0 2", "320x192 in 0 2", "320x192 in 0 2"}));
}

/// Otherwise later surfaces would get the same long rows.
TEST(OwnMemory, IsNeverSharedWithPicturesThatAreTooWideForPrograms) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeNv12(64, 48);
    OwnedSurface kept;
    EXPECT_NE(EnsureScratch(bed.device, kept, 16386, 2, SurfaceFormat::XRGB8888, false), Status::Ok);
    ASSERT_EQ(EnsureScratch(bed.device, kept, 64, 2, SurfaceFormat::XRGB8888, false), Status::Ok);
    EXPECT_EQ(BlitSurface(*kept, *film), Status::Ok);
}

}  // namespace
}  // namespace mmd::own_memory_test
