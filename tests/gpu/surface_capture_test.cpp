/*
 * Checks that a capture copies the planes of a surface together with its tag, once for each
 * element, and that refused or failed captures store nothing.
 */
#include "gpu/surface_capture.h"

#include <gtest/gtest.h>

#include "gpu/surface_bed.h"

namespace mmd::surface_capture_test {
namespace {

TEST(SurfaceCapture, KeepsPicturesThatHaveAnOwner) {
    struct Case {
        uint32_t format;
        std::vector<size_t> planes;
    };
    // The planes are listed in the order in which the captured data must contain them. For YV12,
    // the third plane comes before the second.
    const Case kCases[] = {{sim::kNv12, {0, 1}}, {sim::kYv12, {0, 2, 1}}, {sim::kYuy2, {0}}};
    SurfaceBed bed;
    SurfaceCapture capture;
    capture.enabled = true;
    for (const auto& [format, planes] : kCases) {
        Dx9VideoSurface* surface = bed.Create({.width = 64, .height = 6, .format = format});
        const sim::SurfaceView view = bed.dx9.View(bed.HandleOf(*surface));
        std::vector<std::byte> expected;
        for (const size_t plane : planes) {
            const sim::SurfacePlane& shape = view.layout.planes[plane];
            // Rows count with their padding, up to the full pitch. Each plane is filled with its
            // own value, so YV12 must give 1s, then 3s, then 2s, and a wrong order is noticed.
            const auto bytes = view.bytes.subspan(shape.offset, size_t{shape.pitch} * shape.rows);
            std::ranges::fill(bytes, std::byte(plane + 1));
            expected.insert(expected.end(), bytes.begin(), bytes.end());
        }
        const size_t index = capture.elements.size();
        capture.elements.push_back({surface, 100 + index});
        ASSERT_EQ(capture.CaptureElement(index), Status::Ok);
        // The first capture has used the element up.
        EXPECT_EQ(capture.CaptureElement(index), Status::Failed);
        EXPECT_EQ(capture.captured.back().tag, 100 + index);
        EXPECT_TRUE(capture.captured.back().data == expected);
        EXPECT_FALSE(surface->IsLocked());
    }
}

TEST(SurfaceCapture, LeavesOthersAlone) {
    SurfaceBed bed;
    Dx9VideoSurface* picture = bed.Create({.width = 64, .height = 6});
    Dx9VideoSurface* rgb = bed.Create({.width = 64, .height = 6, .format = sim::kArgb8888});
    SurfaceCapture capture;
    capture.elements = {{picture, 1}, {rgb, 2}};
    EXPECT_EQ(capture.CaptureElement(0), Status::Failed);
    capture.enabled = true;
    EXPECT_EQ(capture.CaptureElement(1), Status::Failed);
    // The list ends with element 1.
    EXPECT_EQ(capture.CaptureElement(2), Status::Failed);

    bed.bed.faults.Fail(sim::Callback::LockAllocation);
    EXPECT_EQ(capture.CaptureElement(0), Status::Failed);
    // The tag survives a failed lock, so the same element can be tried again below.
    EXPECT_EQ(capture.elements[0].tag, 1u);
    picture->Lock(0);
    // If the surface is locked already, the call succeeds and clears the tag, but stores no
    // picture.
    EXPECT_EQ(capture.CaptureElement(0), Status::Ok);
    EXPECT_EQ(capture.elements[0].tag, 0u);
    picture->Unlock();
    EXPECT_TRUE(capture.captured.empty());
}

}  // namespace
}  // namespace mmd::surface_capture_test
