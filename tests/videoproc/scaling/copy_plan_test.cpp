#include "videoproc/scaling/copy_plan.h"

#include <gtest/gtest.h>

#include "videoproc/scaling/blit_bed.h"

namespace mmd::copy_plan_test {
namespace {

using enum SurfaceFormat;
using enum CopyPlan::Way;
using Way = CopyPlan::Way;

constexpr uint32_t kWidth = BlitBed::kWidth, kHeight = BlitBed::kHeight;
constexpr SurfaceRect kAll{0, 0, kWidth, kHeight};

/// The way follows from the programs that GPUs have:
/// - Each YUV format is converted to RGB directly (`ToRgb`).
/// - `Repack` writes YUY2 from NV12, and AYUV from NV12 and packed video. P010 and RGB have to become NV12
///   before that (`ViaNv12`).
/// - Other conversions to packed video, and its scaling, are made as AYUV, which is then blended onto the
///   target (`ViaAyuv`). Only the scaling of UYVY is left to YUY2, for which there are more programs.
/// - Between NV12 and P010, and between RGB formats of the same depth, pictures are copied.
/// - `Host` leaves the rest to the host driver: packed video that stays as it is, and other depths of RGB.
/// If the caller has a scaler for the video, the `Filter` ways use it; it reads only NV12, P010 and RGB of
/// eight bits.
TEST(SurfaceCopyPlan, ChoosesAConversionForEachFormatPair) {
    constexpr struct {
        SurfaceFormat from, to;
        Way unscaled, scaled;                    ///< without the video's own scaler
        Way unscaledWithScaler, scaledByScaler;  ///< with it
    } kCases[] = {
        {NV12, XRGB8888, ToRgb, ToRgb, ToRgb, FilterToRgb},
        {P010, RGB2101010, ToRgb, ToRgb, ToRgb, FilterToRgb},
        {YUY2, ABGR8888, ToRgb, ToRgb, ToRgb, ToRgb},
        {NV12, YUY2, Repack, Repack, Repack, FilterToYuy2},
        {P010, YUY2, ViaNv12, ViaNv12, ViaNv12, FilterToYuy2},
        {NV12, UYVY, ViaAyuv, ViaAyuv, ViaAyuv, ViaAyuv},
        {YUY2, YUY2, Host, ViaAyuv, Host, ViaAyuv},
        {UYVY, UYVY, Host, ViaYuy2, Host, ViaYuy2},
        {XRGB8888, YUY2, ViaNv12, ViaNv12, ViaNv12, ViaNv12},
        {YUY2, AYUV8888, Repack, Repack, Repack, Repack},
        {XRGB8888, NV12, RgbToPlanes, RgbToPlanes, RgbToPlanes, RgbToPlanes},
        {NV12, P010, Copy, Copy, Copy, Filter},
        {ARGB8888, XRGB8888, Copy, Copy, Copy, Filter},
        {RGB2101010, RGB2101010, Copy, Copy, Copy, Copy},
        {XRGB8888, RGB2101010, Host, Host, Host, Host},
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        BlitBed bed(chip);
        ScalingBlit scaler(bed.device);
        const VideoScaler videoScaler{scaler, {}};
        for (const auto& [from, to, unscaled, scaled, unscaledWithScaler, scaledByScaler] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << GetSurfaceFormatName(from) << " to "
                                            << GetSurfaceFormatName(to));
            const OwnedSurface source = bed.Make(kWidth, kHeight, from),
                               target = bed.Make(2 * kWidth, kHeight, to);
            const auto wayTo = [&](const SurfaceRect& place, const BlitOptions& options) {
                return PlanCopy(*target, *source, place, kAll, options).way;
            };
            // The picture keeps its size, or is scaled to the target's double width.
            EXPECT_EQ(wayTo(kAll, {}), unscaled);
            EXPECT_EQ(wayTo(WholeRect(*target), {}), scaled);
            EXPECT_EQ(wayTo(kAll, {.videoScaler = &videoScaler}), unscaledWithScaler);
            EXPECT_EQ(wayTo(WholeRect(*target), {.videoScaler = &videoScaler}), scaledByScaler);
        }
    }
}

/// Downscaling to a fifth takes several steps. `first` is the way for the original picture, `last` that for
/// the smaller copy which the steps have made.
TEST(SurfaceCopyPlan, ChoosesTheConversionAgainAfterDownscaling) {
    constexpr struct {
        SurfaceFormat from, to;
        Way first, last;
    } kCases[] = {
        // Before a conversion to RGB, the steps go down to the final size, so no filter is needed after them.
        {NV12, XRGB8888, FilterToRgb, ToRgb},
        // Filters between YUV formats do the last step themselves.
        {NV12, NV12, Filter, Filter},
        {NV12, YUY2, FilterToYuy2, FilterToYuy2},
        // The smaller copy of YUY2 video is NV12, for which there are other programs.
        {YUY2, YUY2, ViaAyuv, Repack},
        {YUY2, NV12, Host, Copy},
    };
    constexpr SurfaceRect kSmall{0, 0, kWidth / 5, kHeight / 5};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        BlitBed bed(chip);
        ScalingBlit scaler(bed.device);
        const VideoScaler videoScaler{scaler, {}};
        for (const auto& [from, to, first, last] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << GetSurfaceFormatName(from) << " to "
                                            << GetSurfaceFormatName(to));
            const OwnedSurface source = bed.MakePlain(from, {90, 90, 90}),
                               target = bed.Make(kWidth, kHeight, to);
            // Plan the whole copy, let the reader downscale the picture, and plan the rest again.
            const auto& [way, use] = PlanCopy(*target, *source, kSmall, kAll, {.videoScaler = &videoScaler});
            EXPECT_EQ(way, first);
            const ReadPicture read = bed.device.Get<BlitResources>()->reader.Read(*source, kAll, kSmall, use);
            EXPECT_TRUE(read.isSmaller);
            EXPECT_EQ(FindWay(*target, *read.surface, kSmall, read.part,
                              {.chromaOverride = read.chromaOverride, .videoScaler = &videoScaler}),
                      last);
        }
    }
}

TEST(SurfaceCopyPlan, ResamplesChromaIfTheSitingsDiffer) {
    BlitBed bed(sim::kChip130);
    ScalingBlit scaler(bed.device);
    const VideoScaler videoScaler{scaler, {}};
    const OwnedSurface source = bed.Make(kWidth, kHeight, NV12), target = bed.Make(kWidth, kHeight, NV12);
    EXPECT_EQ(PlanCopy(*target, *source, kAll, kAll, {.videoScaler = &videoScaler}).way, Copy);
    target->SetChromaSiting(ChromaSiting::Left);
    EXPECT_EQ(PlanCopy(*target, *source, kAll, kAll, {.videoScaler = &videoScaler}).way, ResampleChroma);
}

/// Pixels outside the source rectangle are cropped by a copy, unless the program knows where the rectangle
/// begins.
TEST(SurfaceCopyPlan, CropsTheSourceIfOutsidePixelsWouldBleedIn) {
    constexpr SurfaceRect kCorner{0, 0, 32, 16}, kPart{8, 8, 40, 24};  // of the target, and of the source
    constexpr struct {
        SurfaceFormat from, to;
        bool isScaled;             ///< to the whole target, else copied in its size
        bool isCropped;            ///< by a copy, before shaders read it
        bool isCroppedForKernels;  ///< the same before compute kernels read it
    } kCases[] = {
        // Scaling filters read pixels outside the rectangle, unscaled copies don't.
        {NV12, NV12, /*isScaled=*/false, false, false},
        {NV12, NV12, /*isScaled=*/true, true, true},
        {XRGB8888, NV12, /*isScaled=*/false, false, false},
        {XRGB8888, XRGB8888, /*isScaled=*/true, true, true},
        // In RGB, each pixel gets interpolated chroma. Kernels that convert to RGB know the rectangle.
        {NV12, XRGB8888, /*isScaled=*/false, true, false},
        {NV12, XRGB8888, /*isScaled=*/true, true, false},
        // RGB becomes 4:2:0 before it is packed to YUY2, which also interpolates chroma.
        {XRGB8888, YUY2, /*isScaled=*/false, true, true},
    };
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        BlitBed bed(chip);
        for (const auto& [from, to, isScaled, isCropped, isCroppedForKernels] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << GetSurfaceFormatName(from) << " to "
                                            << GetSurfaceFormatName(to) << (isScaled ? ", scaled" : ""));
            const OwnedSurface source = bed.Make(kWidth, kHeight, from),
                               target = bed.Make(2 * kWidth, 2 * kHeight, to);
            const SurfaceRect place = isScaled ? WholeRect(*target) : kCorner;
            // `canBleed` asks for the cropped copy. A whole picture, here enlarged, has no pixels outside.
            if (isScaled) {
                EXPECT_FALSE(PlanCopy(*target, *source, place, kAll).use.canBleed);
            }
            EXPECT_EQ(PlanCopy(*target, *source, place, kPart).use.canBleed,
                      chip.family >= kFirstKernelOnlyFamily ? isCroppedForKernels : isCropped);
        }
    }
}

}  // namespace
}  // namespace mmd::copy_plan_test
