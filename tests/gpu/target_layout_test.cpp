// Decode targets with a layout that the library chooses itself.

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "gpu/surface_bed.h"
#include "gpu/surface_layout_policy.h"

namespace mmd::target_layout_test {
namespace {

using enum SurfaceFormat;

/// This GPU's decode engine reads chroma from two copies of the plane.
constexpr sim::Chip kTwoChromas = sim::ChipFor(135, 1);

/// Changes a surface to a target with another layout, as decoders do.
Status ChangeFormat(VideoSurface& surface, SurfaceFormat format) {
    surface.DestroyPlanes();
    surface.SetFormat(format);
    return surface.SetupAllocation();
}

/// The planes, in the order of their addresses.
std::vector<const HwSurface*> PlanesOf(VideoSurface& surface) {
    std::vector<const HwSurface*> planes;
    for (size_t index = 0; index < SurfaceView::kPlanes; ++index) {
        for (const PlaneRole role : {PlaneRole::Frame, PlaneRole::TopField, PlaneRole::BottomField}) {
            const SurfaceView* view = surface.GetPlane(role);
            if (view && view->GetPlaneResource(index)) planes.push_back(view->GetPlaneResource(index));
        }
    }
    return planes;
}

/// Decode targets are stacked, with luma and chroma of each field one after the other, or tiled, with planes
/// of whole frames. The host allocates memory that is large enough for both.
TEST(DecodeTargetLayout, PlanesNeitherOverlapNorExceedTheirMemory) {
    struct Size {
        uint32_t width, height;
    };
    constexpr Size kSizes[] = {{1920, 1080}, {2, 4}, {722, 480}, {4096, 64}, {16384, 16}, {16, 16384}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip135, kTwoChromas}) {
        // Layouts are computed by the addressing library or, if the setting "Devazizev" forbids it, with
        // fixed alignments. The other setting makes the host reserve memory for them on each GPU.
        for (const char* withoutLibrary : {"0", "1"}) {
            SurfaceBed bed(
                {.chip = chip, .settings = {{"HWWim_OverrideTiling", "1"}, {"Devazizev", withoutLibrary}}});
            for (const auto& [width, height] : kSizes) {
                VideoSurface& surface = *bed.Create({.width = width, .height = height});
                const uint64_t end = bed.dx9.Facts(bed.HandleOf(surface)).bytes;
                for (const SurfaceFormat format : {NV12Stacked, NV12Tiled}) {
                    SCOPED_TRACE(std::to_string(chip.family) + ' ' + std::to_string(width) + " x " +
                                 std::to_string(height) + ' ' + std::string(GetSurfaceFormatName(format)));
                    ASSERT_EQ(ChangeFormat(surface, format), Status::Ok);
                    EXPECT_TRUE(surface.HasOwnLayout());
                    EXPECT_EQ(surface.GetPlane(PlaneRole::Frame) != nullptr, format == NV12Tiled);
                    EXPECT_EQ(surface.GetPlane(PlaneRole::BottomField) != nullptr, format == NV12Stacked);
                    const std::vector<const HwSurface*> planes = PlanesOf(surface);
                    const bool hasSecondChroma = format == NV12Tiled && chip.revision == kTwoChromas.revision;
                    ASSERT_EQ(planes.size(), format == NV12Stacked ? 4u : hasSecondChroma ? 3u : 2u);
                    uint64_t offset = 0;  // the end of the plane before
                    uint64_t pixels = 0;  // bytes of all planes, without padding
                    for (const HwSurface* plane : planes) {
                        EXPECT_GE(plane->offset, offset);
                        EXPECT_GE(plane->pitch, plane->width);
                        EXPECT_EQ(plane->pitch * plane->bytesPerElement, planes[0]->pitch);
                        offset = plane->offset + plane->GetAllocSizeBytes();
                        pixels += uint64_t{plane->width} * plane->height * plane->bytesPerElement;
                    }
                    EXPECT_LE(offset, end);
                    // Chroma takes half as many bytes as luma, for each copy.
                    EXPECT_EQ(pixels, uint64_t{width} * height * (hasSecondChroma ? 4 : 3) / 2);
                }
            }
        }
    }
}

TEST(DecodeTargetLayout, IsUsedOnlyIfTheHostReservedMemoryForIt) {
    // Flags of the host's record: the surface needs physical access, and memory for a layout of the library,
    // whose size is in the record. There are two bits for that.
    constexpr uint32_t kPhysical = 0x800, kReserved = 0x120;
    struct Case {
        const char* what;
        sim::HostDescription description;
        uint32_t format;
        uint32_t flags;  // expected in the host's record
    };
    // The setting can be 0 for linear, 1 for tiled, and 2 for stacked targets.
    const Case kCases[] = {
        {"by default", {.chip = sim::kChip130}, sim::kNv12, kPhysical},
        {"by default of this GPU", {.chip = sim::kChip135}, sim::kNv12, kPhysical | kReserved},
        {"other formats", {.chip = sim::kChip135}, sim::kP010, kPhysical},
        {"asked for",
         {.chip = sim::kChip130, .settings = {{"HWWim_OverrideTiling", "2"}}},
         sim::kNv12,
         kPhysical | kReserved},
        {"not wanted",
         {.chip = sim::kChip135, .settings = {{"HWWim_OverrideTiling", "0"}}},
         sim::kNv12,
         kPhysical},
        {"swizzle modes",
         {.chip = sim::kChip143, .settings = {{"HWWim_OverrideTiling", "1"}}},
         sim::kNv12,
         kPhysical},
    };
    for (const Case& each : kCases) {
        SCOPED_TRACE(each.what);
        // The host creates a surface, and the library says in `record` what memory it needs.
        SurfaceBed bed(each.description);
        const HostCreateArguments arguments{.format = each.format, .pool = HostCreateArguments::kVideoMemory};
        HostAllocationRecord record{.width = 1920, .height = 1080, .resource = 1};
        const Ticket surface = Dx9VideoSurface::Create(&bed.device, &arguments, 0, &record);
        const bool hasRoom = each.flags & kReserved;  // for the library's layout
        EXPECT_EQ(record.flags, each.flags);
        EXPECT_EQ(record.layoutSize >= 1920 * 1080 * 3 / 2, hasRoom);
        EXPECT_EQ(record.layoutAlignment != 0, hasRoom);
        EXPECT_EQ(Find<VideoSurface>(surface)->AllowsOwnLayout(), hasRoom);
        Dx9VideoSurface::Destroy(&bed.device, surface);

        // A decoder changes the layout of its target, which the CPU can't read then, and changes it back.
        VideoSurface& target = *bed.Create({.width = 64, .height = 48, .format = each.format});
        EXPECT_EQ(ChangeFormat(target, NV12Stacked), hasRoom ? Status::Ok : Status::Failed);
        EXPECT_EQ(target.NeedsCpuCopy(), hasRoom);
        EXPECT_EQ(ChangeFormat(target, NV12), Status::Ok);
        EXPECT_EQ(target.MainPlane()->pitch, 256u) << "the host's pitch again";
        EXPECT_FALSE(target.NeedsCpuCopy());
    }
}

TEST(DecodeTargetLayout, HasFixedAlignmentsWithoutTheAddressingLibrary) {
    // This setting switches the addressing library off.
    SurfaceBed bed({.chip = sim::kChip135, .settings = {{"Devazizev", "1"}}});
    TargetLayout layout;
    ASSERT_EQ(bed.device.Get<SurfaceLayoutPolicy>().ComputeNv12Layout(1920, 1080, NV12Stacked, layout),
              Status::Ok);
    // Luma and chroma of a field have 540 and 270 rows, which are rounded up to multiples of 256. Pitches are
    // rounded up to multiples of 1024 and 512 elements, which have two bytes in chroma. The size is that of
    // both fields, with 256 bytes between planes.
    EXPECT_EQ(layout.size, 2u * (2048 * 768 + 2 * 1024 * 512) + 3 * 256);
    EXPECT_EQ(layout.luma.pitch, 2048u);
    EXPECT_EQ(layout.luma.height, 768u);
    EXPECT_EQ(layout.chroma.pitch, 1024u);
    EXPECT_EQ(layout.chroma.height, 512u);
    EXPECT_EQ(bed.device.Get<SurfaceLayoutPolicy>().ComputeNv12Layout(1920, ~0u, NV12Tiled, layout),
              Status::Failed);
}

TEST(DecodeTargetLayout, HasTwoChromaPlanesIfTheDecodeEngineReadsTwo) {
    struct Case {
        sim::Chip chip;
        HwFormat luma;         // of its elements
        bool hasSecondChroma;  // a copy of the chroma plane
    };
    const Case kCases[] = {
        {sim::kChip130, HwFormat::TiledLuma, false},
        {sim::ChipFor(135, 1), HwFormat::R8, true},
        {sim::ChipFor(135, 2), HwFormat::R8, false},
    };
    for (const Case& each : kCases) {
        SurfaceBed bed({.chip = each.chip});
        TargetLayout layout;
        ASSERT_EQ(bed.device.Get<SurfaceLayoutPolicy>().ComputeNv12Layout(1920, 1080, NV12Tiled, layout),
                  Status::Ok);
        EXPECT_EQ(layout.luma.format, each.luma);
        EXPECT_EQ(layout.hasSecondChroma, each.hasSecondChroma);
        EXPECT_EQ(layout.size, layout.luma.size + layout.chroma.size * (each.hasSecondChroma ? 2 : 1));
    }
}

}  // namespace
}  // namespace mmd::target_layout_test
