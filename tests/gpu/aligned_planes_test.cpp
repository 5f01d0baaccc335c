#include "gpu/aligned_planes.h"

#include <gtest/gtest.h>

#include "gpu/surface_bed.h"

namespace mmd::aligned_planes_test {
namespace {

/// Programs can't read a plane that begins at an unaligned address, so it is copied first. Luma and chroma of
/// a field have different sizes, and each picture needs copies of both.
TEST(AlignedPlaneCopies, ReuseTheirMemoryWhenPlaneSizesAlternate) {
    SurfaceBed bed({.chip = sim::kChip130});
    const OwnedSurface high = bed.Make(64, 48, SurfaceFormat::X8), low = bed.Make(64, 24, SurfaceFormat::X8);
    // Copies both planes, and returns how many surfaces the host had to create for that.
    const auto countNew = [&] {
        const size_t begin = bed.bed.journal.calls.size();
        for (const VideoSurface* const surface : {high.get(), low.get()}) {
            HwSurface unaligned = *surface->MainPlane();
            unaligned.offset += 128;  // addresses have to be multiples of 256 bytes
            unaligned.height -= 1;    // so that the plane still ends within its surface
            AlignedPlanes planes(bed.device);
            const HwSurface* const copy = planes.Take(unaligned, ImageAccess::Read);
            EXPECT_TRUE(copy && copy != &unaligned);
            planes.WriteBack();
        }
        return bed.bed.journal.Count(sim::Callback::CreateResource, begin);
    };
    EXPECT_GT(countNew(), 0);
    EXPECT_EQ(countNew(), 0);
}

}  // namespace
}  // namespace mmd::aligned_planes_test
