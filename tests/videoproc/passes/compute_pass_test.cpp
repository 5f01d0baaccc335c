#include "videoproc/passes/compute_pass.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::compute_pass_test {
namespace {

constexpr uint32_t kWidth = 64, kHeight = 16;
constexpr PassImage kBytes{HwFormat::R8};

/// Makes NV12 pictures.
struct ComputeBed : SurfaceBed {
    explicit ComputeBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    OwnedSurface Make() {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(device, surface, kWidth, kHeight, SurfaceFormat::NV12,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
        return surface;
    }
};

TEST(ComputePass, CopiesPlanesInOneSubmission) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 0), sim::kChip130, sim::kChip141}) {
        ComputeBed bed(chip);
        const OwnedSurface first = bed.Make(), second = bed.Make(), third = bed.Make();
        constexpr uint32_t kRow = 11;
        constexpr std::byte kLuma{99};
        std::ranges::fill(bed.Row(*first, 0, kRow), kLuma);
        const auto copy = [&](const OwnedSurface& from, const OwnedSurface& to) {
            // 4 by 4 groups of 16 by 4 threads, one for each pixel.
            return ComputePass(bed.device, Shader::CopyElements)
                .Constants({{/*slot=*/1, /*size=*/{kWidth, kHeight}}})
                .Image(*from->MainPlane(), kBytes)
                .Target(*to->MainPlane())
                .Run(/*groups=*/{4, 4}, /*threads=*/{16, 4});
        };
        // The second copy reads what the first one writes.
        EXPECT_EQ(copy(first, second), Status::Ok);
        EXPECT_EQ(copy(second, third), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        // Only the bright row has changed, up to its last pixel.
        EXPECT_EQ(bed.Row(*third, 0, kRow)[kWidth - 1], kLuma);
        EXPECT_EQ(bed.Row(*third, 0, kRow + 1)[kWidth - 1], std::byte{0});
    }
}

TEST(ComputePass, FailsOnGpusWithoutTheShader) {
    ComputeBed bed(sim::kChip146);  // lacks this one
    const OwnedSurface plane = bed.Make();
    EXPECT_EQ(ComputePass(bed.device, Shader::CopyElements)
                  .Reads(*plane->MainPlane())
                  .Run(/*groups=*/{1, 1}, /*threads=*/{8, 8}),
              Status::Failed);
}

}  // namespace
}  // namespace mmd::compute_pass_test
