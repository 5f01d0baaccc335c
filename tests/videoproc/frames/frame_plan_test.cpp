#include "videoproc/compose/frame_plan.h"

#include <gtest/gtest.h>

namespace mmd::frame_plan_test {
namespace {

using enum SurfaceFormat;
using programs::TransferFunction;
using Matrix = PictureColors::Matrix;
using HdrState = StreamPlan::HdrState;
using Range = StreamPlan::Range;

constexpr PictureColors kBt709{Matrix::Bt709}, kBt601{Matrix::Bt601},
    kStudio{Matrix::Bt709, /*isStudio=*/true}, kPq{Matrix::Bt2020, /*isStudio=*/true, TransferFunction::Pq},
    kHlg{Matrix::Bt2020, /*isStudio=*/true, TransferFunction::Hlg};
constexpr auto kConvertsBefore = HdrSupport::BeforeCompositing,
               kConvertsWhileComposing = HdrSupport::WhileCompositing;

/// Each case has a picture of the application (`stream`), and the frame onto which it is composed (`frame`).
/// `plan` is the expected preparation: which format the picture is converted to before that, and how.
TEST(ComposedStreams, GetTheFormatAndConversionsTheFrameNeeds) {
    struct Case {
        const char* name;
        StreamFacts stream;
        FrameFacts frame;
        StreamPlan plan;
    };
    // These rules apply:
    // - Unscaled videos are composed directly from the application's surface (`usesSource`).
    // - Scaled videos become RGB at once on frames of eight-bit RGB, so that no chroma is lost.
    // - They stay YUV if a luma key is applied later, or if features have processed packed video.
    // - On YUV frames they stay YUV, with ten bits if the video or the frame has them.
    // - On frames of ten-bit RGB they become P010, which keeps values between the eight-bit ones.
    // - Where possible, videos without layers above them are drawn straight onto RGB frames
    //   (`isDrawnDirectly`).
    // - HDR is converted to SDR, and back, before compositing, unless the GPU does so while compositing.
    //   Video is tone-mapped (`Converted`), while graphics only get the frame's transfer function
    //   (`Recoded`).
    // - SDR frames get such video as RGB, or as YUV if a luma key or the user's gamma is applied later. HDR
    //   frames get it as ten-bit RGB, but linear ones as half floats, and HLG ones as P010.
    const Case cases[] = {
        {"unscaled video, which isn't converted",
         {.format = NV12, .colors = kBt709},
         {.format = XRGB8888, .colors = kBt709},
         {.usesSource = true, .format = NV12}},
        {"scaled video",
         {.format = NV12, .colors = kBt709, .isScaled = true},
         {.format = XRGB8888, .colors = kBt709},
         {.format = XRGB8888}},
        {"scaled video without layers above it",
         {.format = NV12, .colors = kBt709, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = XRGB8888, .colors = kBt709, .drawsVideosFirst = true},
         {.format = XRGB8888, .isDrawnDirectly = true}},
        {"scaled BT.601 video on a BT.709 frame",
         {.format = NV12, .colors = kBt601, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = NV12, .colors = kBt709, .drawsVideosFirst = true},
         {.format = NV12}},
        {"scaled video with a luma key",
         {.format = P010, .colors = kBt709, .hasKey = true, .isScaled = true},
         {.format = ARGB8888},
         {.format = P010}},
        {"scaled video on a P010 frame",
         {.format = NV12, .colors = kBt709, .isScaled = true},
         {.format = P010, .colors = kBt709},
         {.format = P010}},
        {"scaled video with a luma key on an NV12 frame",
         {.format = P010, .colors = kBt709, .hasKey = true, .isScaled = true},
         {.format = NV12, .colors = kBt709},
         {.format = P010}},
        {"enlarged video on a ten-bit frame, which shows values between the eight-bit ones",
         {.format = NV12, .colors = kBt709, .isScaled = true},
         {.format = RGB2101010, .colors = kBt709},
         {.format = P010}},
        {"enlarged video without layers above it on a ten-bit frame",
         {.format = NV12, .colors = kBt709, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = RGB2101010, .colors = kBt709, .drawsVideosFirst = true},
         {.format = RGB2101010, .isDrawnDirectly = true}},
        {"downscaled video on a ten-bit frame, whose chroma the compositor resamples for another siting",
         {.format = NV12,
          .colors = kBt709,
          .isScaled = true,
          .isDownscaled = true,
          .composerMovesChroma = true,
          .canBeDrawnDirectly = true},
         {.format = RGB2101010, .colors = kBt709, .drawsVideosFirst = true},
         {.format = P010}},
        {"scaled video on an ABGR frame",
         {.format = NV12, .colors = kBt709, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = ABGR8888, .colors = kBt709, .drawsVideosFirst = true},
         {.format = XRGB8888, .isDrawnDirectly = true}},
        {"scaled video with the user's gamma",
         {.format = NV12, .colors = kBt709, .isScaled = true},
         {.format = XRGB8888, .colors = kBt709, .gamma = 0.5f},
         {.format = XRGB8888}},
        {"video that features have processed",
         {.format = YUY2, .colors = kBt709, .isProcessed = true},
         {.format = XRGB8888, .colors = kBt709},
         {.format = NV12}},
        {"scaled YUY2 video on a YUY2 frame",
         {.format = YUY2, .colors = kBt709, .isScaled = true},
         {.format = YUY2, .colors = kBt709},
         {.format = YUY2}},
        {"YUY2 video with colour controls on a YUY2 frame",
         {.format = YUY2, .colors = kBt709, .isAdjusted = true},
         {.format = YUY2, .colors = kBt709},
         {.format = YUY2}},
        {"video that features have processed, before the frame has an output",
         {.format = P010, .colors = kBt709, .isProcessed = true},
         {},
         {.format = P010}},
        {"HDR video on an SDR frame",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {.format = ABGR8888, .colors = kBt709, .hdrSupport = kConvertsBefore},
         {.hdrState = HdrState::Converted, .format = XRGB8888}},
        {"HDR video on an SDR frame with the user's gamma",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {.format = ABGR8888, .colors = kBt709, .hdrSupport = kConvertsBefore, .gamma = 0.5f},
         {.hdrState = HdrState::Converted, .format = NV12}},
        {"HDR video with a luma key on a studio-range frame",
         {.format = P010, .colors = kPq, .hasKey = true, .needsHdrConversion = true},
         {.format = RGB2101010,
          .colors = kBt709,
          .hdrSupport = kConvertsBefore,
          .userRange = RgbRange::Studio},
         {.hdrState = HdrState::ConvertedKeyed, .range = Range::LimitedByMatrix, .format = P010}},
        {"SDR video on a linear HDR frame",
         {.format = NV12, .colors = kBt709, .needsHdrConversion = true},
         {.format = R16G16B16A16F,
          .colors = {Matrix::Bt709, /*isStudio=*/false, TransferFunction::Linear},
          .hdrSupport = kConvertsBefore},
         {.hdrState = HdrState::Converted, .format = R16G16B16A16F}},
        {"SDR video on a half-float frame with PQ values",
         {.format = NV12, .colors = kBt709, .needsHdrConversion = true},
         {.format = R16G16B16A16F, .colors = kPq, .hdrSupport = kConvertsBefore},
         {.hdrState = HdrState::Converted, .format = RGB2101010}},
        {"PQ video on an HLG frame",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {.format = RGB2101010, .colors = kHlg, .hdrSupport = kConvertsBefore},
         {.hdrState = HdrState::Converted, .format = P010}},
        {"HDR video on a GPU that converts to SDR while it composes",
         {.format = P010, .colors = kPq, .needsHdrConversion = true, .isScaled = true},
         {.format = XRGB8888, .colors = kBt709, .hdrSupport = kConvertsWhileComposing},
         {.format = P010}},
        {"SDR graphics on an HDR frame",
         {.format = ARGB8888, .colors = kBt709, .isVideo = false, .needsHdrConversion = true},
         {.format = RGB2101010, .colors = kPq, .hdrSupport = kConvertsBefore},
         {.hdrState = HdrState::Recoded, .format = RGB2101010}},
        {"scaled graphics",
         {.format = ARGB8888, .colors = kBt709, .isVideo = false, .isScaled = true},
         {.format = NV12},
         {.usesSource = true, .format = ARGB8888}},
    };
    for (const auto& [name, stream, frame, plan] : cases) EXPECT_EQ(PlanStream(stream, frame), plan) << name;
}

/// `range` says which step converts a stream from full-range to studio-range RGB, or back.
TEST(ComposedStreams, AreConvertedToTheRgbRangeOfTheFrame) {
    const StreamFacts sdrVideo{NV12, kBt709}, hdrVideo{P010, kPq};
    // The matrix to RGB also limits the range. With HDR or gamma, which come after it, a grey layer does that
    // at the end. The user's choice has priority. Frames in YUV have no RGB range, and BT.2020
    // video keeps its own on HDR frames.
    const struct {
        StreamFacts stream;
        FrameFacts frame;
        Range range;
    } cases[] = {
        {sdrVideo, {.format = XRGB8888, .colors = kBt709}, Range::Unchanged},
        {sdrVideo, {.format = XRGB8888, .colors = kStudio}, Range::LimitedByMatrix},
        {sdrVideo, {.format = XRGB8888, .colors = kStudio, .userRange = RgbRange::Full}, Range::Unchanged},
        {sdrVideo,
         {.format = XRGB8888, .colors = kBt709, .userRange = RgbRange::Studio},
         Range::LimitedByMatrix},
        {sdrVideo, {.format = XRGB8888, .colors = kStudio, .gamma = 0.5f}, Range::LimitedByGreyLayer},
        {sdrVideo, {.format = NV12, .colors = kBt709, .userRange = RgbRange::Studio}, Range::Unchanged},
        {hdrVideo, {.format = XRGB8888, .colors = kStudio}, Range::LimitedByGreyLayer},
        {hdrVideo, {.format = RGB2101010, .colors = kPq, .userRange = RgbRange::Studio}, Range::Unchanged}};
    for (const auto& [stream, frame, range] : cases)
        EXPECT_EQ(PlanRange(stream, frame), range)
            << "format " << int(stream.format) << " on " << int(frame.format);
}

}  // namespace
}  // namespace mmd::frame_plan_test
