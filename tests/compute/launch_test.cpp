#include <algorithm>
#include <gtest/gtest.h>

#include "compute/compute_bed.h"
#include "compute/nd_range.h"
#include "programs/kernels/kernel_name.h"
#include "simulator/player/clip.h"
#include "simulator/player/clip_player.h"

namespace mmd::compute::launch_test {
namespace {

// Formats of a luma plane, a chroma plane and a display.
constexpr ImageFormat kR8{ChannelOrder::R, ChannelType::UnormInt8};
constexpr ImageFormat kRG8{ChannelOrder::RG, ChannelType::UnormInt8};
constexpr ImageFormat kRgba8{ChannelOrder::RGBA, ChannelType::UnormInt8};

/// Sets the arguments in order, and runs the kernel for each pixel.
template <typename... Values>
CallStatus Launch(ComputeBed& bed, KernelName name, uint64_t width, uint64_t height,
                  const Values&... values) {
    Kernel* const kernel = bed.library.GetKernel(name);
    if (!kernel) return CallStatus::InvalidKernel;
    uint32_t index = 0;
    if (!((kernel->SetArg(index++, values) == CallStatus::Success) && ...))
        return CallStatus::InvalidKernelArgs;
    const std::array items{width, height};
    return EnqueueNDRangeKernel(*kernel, &bed.queue, {.dimensions = 2, .globalSize = items.data()});
}

struct Pictures {
    std::vector<std::byte> luma, copiedLuma, copiedChroma, chroma, composed;  // the last one has RGB pixels

    bool operator==(const Pictures&) const = default;
};

/// A decoded picture, its copy, and an RGB surface whose red has the picture's luma.
Pictures DecodeCopyAndCompose(const sim::Clip& clip, const sim::Chip& chip) {
    ComputeBed bed({.chip = chip});
    sim::ClipPlayer player(bed.dx9, clip);
    const sim::SurfaceHandle handle = player.NextTarget();
    EXPECT_EQ(player.DecodeNext(), 0u);
    VideoSurface& picture = *Dx9VideoSurface::FindForGpu(bed.device, handle.resource, 0);
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    const OwnedSurface copy = bed.Make(width, height, SurfaceFormat::NV12);
    const OwnedSurface rgb = bed.Make(width, height, SurfaceFormat::ARGB8888);

    const auto wrap = [&](VideoSurface& surface, uint32_t plane, const ImageFormat& format) {
        return ShowPlaneAsImage(bed.context, surface, plane, format);
    };
    // Copy luma and chroma. Steps and starts are shares of the picture's size.
    for (uint32_t plane = 0; plane < 2; ++plane) {
        const ImageFormat& format = plane == 0 ? kR8 : kRG8;
        const auto from = wrap(picture, plane, format), to = wrap(*copy, plane, format);
        MemObject *const source = from.Get(), *const target = to.Get();
        const auto w = static_cast<int32_t>(width >> plane), h = static_cast<int32_t>(height >> plane);
        constexpr int32_t kNone = 0;
        EXPECT_EQ(Launch(bed, KernelName::CopyRect, uint64_t(w), uint64_t(h), source, target,
                         /*left=*/kNone, /*top=*/kNone, /*stepX=*/1.0f / float(w), /*stepY=*/1.0f / float(h),
                         /*width=*/w, /*height=*/h, /*startX=*/0.5f / float(w), /*startY=*/0.5f / float(h),
                         /*sourceWidth=*/w, /*sourceHeight=*/h, /*sourceField=*/kNone,
                         /*targetField=*/kNone),
                  CallStatus::Success);
    }
    // Compose the picture onto the RGB surface, with a matrix that leaves luma and chroma as they are: red
    // gets luma. The first numbers are alpha, and two for the gamma curve, which change nothing.
    const auto luma = wrap(picture, 0, kR8), chroma = wrap(picture, 1, kRG8), screen = wrap(*rgb, 0, kRgba8);
    MemObject *const y = luma.Get(), *const uv = chroma.Get(), *const target = screen.Get();
    using Row = std::array<float, 4>;
    const float stepX = 1.0f / float(width), stepY = 1.0f / float(height);
    EXPECT_EQ(Launch(bed, KernelName::ComposeNv12Plain, width, height, y, uv, target, 1.0f, 1.0f, 0.0f,
                     Row{1, 0, 0, 0}, Row{0, 1, 0, 0}, Row{0, 0, 1, 0}, /*left=*/int32_t{0},
                     /*top=*/int32_t{0}, /*startX=*/stepX / 2, /*startY=*/stepY / 2, stepX, stepY,
                     /*sine=*/int32_t{0}, /*cosine=*/int32_t{1}),
              CallStatus::Success);
    EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
    return {bed.Read(picture, 0), bed.Read(*copy, 0), bed.Read(*copy, 1), bed.Read(picture, 1),
            bed.Read(*rgb)};
}

TEST(BuiltInKernels, CopyAndComposePicturesIdenticallyOnAllGpus) {
    const sim::Clip clip = sim::OpenClip("h264_main.h264");
    Pictures first;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        const Pictures pictures = DecodeCopyAndCompose(clip, chip);
        ASSERT_TRUE(pictures.copiedLuma == pictures.luma);
        ASSERT_TRUE(pictures.copiedChroma == pictures.chroma);
        ASSERT_EQ(pictures.composed.size(), 4 * pictures.luma.size());
        for (size_t i = 0; i < pictures.luma.size(); ++i)
            ASSERT_EQ(pictures.composed[4 * i + 2], pictures.luma[i]) << "red of pixel " << i;
        EXPECT_NE(std::ranges::min(pictures.luma), std::ranges::max(pictures.luma))
            << "of a blank picture, all copies would be equal";
        if (first.luma.empty()) first = pictures;
        EXPECT_TRUE(pictures == first);
    }
}

}  // namespace
}  // namespace mmd::compute::launch_test
