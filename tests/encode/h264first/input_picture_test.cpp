/*
 * Checks that an input picture taken from one field of a frame uses a copy, and that the layout
 * read after `Take` and `Prepare` leads to the lines of that field.
 */
#include "encode/h264first/input_picture.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "gpu/surface_bed.h"
#include "gpu/surface_lock.h"

namespace mmd::input_picture_test {
namespace {

TEST(InputPicture, CopiesOfFieldsShowTheLinesOfTheField) {
    constexpr uint32_t kSize = 64;
    SurfaceBed bed({.chip = sim::kChip110});
    const OwnedSurface frame = bed.Make(kSize, kSize, SurfaceFormat::NV12);
    {
        const SurfaceLock lock(*frame);
        const HwSurface& luma = *frame->MainPlane();
        // Each line is filled with its own number, 0 to 63, so that a byte of the copy tells which
        // line it came from.
        for (uint32_t y = 0; y < kSize; ++y)
            std::fill_n(luma.cpuAddress + y * luma.pitch, kSize, std::byte{static_cast<uint8_t>(y)});
    }
    AllocationPool copies(bed.device, {.width = kSize,
                                       .height = kSize,
                                       .format = SurfaceFormat::NV12,
                                       .request = {.heapType = HeapType::Visible}});
    const InputPicture::Source source{copies, copies, copies, kSize, kSize, true};
    InputPicture picture;
    ASSERT_EQ(picture.Take(source, *frame, {.view = PlaneRole::BottomField}), Status::Ok);
    ASSERT_EQ(picture.Prepare(), Status::Ok);
    ASSERT_NE(picture.Surface(), frame.get());
    const InputPicture::Layout layout = picture.GetLayout();
    const uint64_t start = layout.luma->GetGpuAddress() - picture.Surface()->MainPlane()->GetGpuAddress();
    const SurfaceLock lock(*picture.Surface());
    for (uint32_t y = 0; y < kSize / 2; ++y) {
        EXPECT_EQ(lock.Bytes()[start + y * layout.lumaPitch], std::byte{static_cast<uint8_t>(2 * y + 1)});
    }
}

}  // namespace
}  // namespace mmd::input_picture_test
