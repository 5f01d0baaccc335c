#include "videoproc/passes/compute_pass.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::compute_pass_test {
namespace {

struct ComputeBed : SurfaceBed {
    explicit ComputeBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    OwnedSurface Make() {
        OwnedSurface surface;
        EXPECT_EQ(
            CreateSurface(device, surface, 64, 16, SurfaceFormat::NV12, {.heapType = HeapType::Visible}),
            Status::Ok);
        return surface;
    }
};

constexpr PassImage kBytes{HwFormat::R8};

TEST(ComputePass, CopiesPlanesInOneSubmission) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 0), sim::kChip130, sim::kChip141}) {
        ComputeBed bed(chip);
        const OwnedSurface first = bed.Make(), second = bed.Make(), third = bed.Make();
        std::ranges::fill(bed.Row(*first, 0, 11), std::byte{99});
        const auto copy = [&](const OwnedSurface& from, const OwnedSurface& to) {
            return ComputePass(bed.device, Shader::CopyElements)
                .Constants({{1, {64, 16}}})
                .Image(*from->MainPlane(), kBytes)
                .Target(*to->MainPlane())
                .Run({4, 4}, {16, 4});
        };
        EXPECT_EQ(copy(first, second), Status::Ok);
        EXPECT_EQ(copy(second, third), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_EQ(bed.Row(*third, 0, 11)[63], std::byte{99});
        EXPECT_EQ(bed.Row(*third, 0, 12)[63], std::byte{0});
    }
}

TEST(ComputePass, NeedsItsProgram) {
    ComputeBed bed(sim::kChip146);
    const OwnedSurface plane = bed.Make();
    EXPECT_EQ(ComputePass(bed.device, Shader::CopyElements).Reads(*plane->MainPlane()).Run({1, 1}, {8, 8}),
              Status::Failed);
}

}  // namespace
}  // namespace mmd::compute_pass_test
