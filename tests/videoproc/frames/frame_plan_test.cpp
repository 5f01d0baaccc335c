#include "videoproc/compose/frame_plan.h"

#include <gtest/gtest.h>

namespace mmd::frame_plan_test {
namespace {

using enum SurfaceFormat;
using programs::TransferFunction;
using Matrix = PictureColors::Matrix;
using Light = StreamPlan::HdrState;
using Range = StreamPlan::Range;

constexpr PictureColors kPlain{Matrix::Bt709}, kBt601{Matrix::Bt601}, kStudio{Matrix::Bt709, true},
    kPq{Matrix::Bt2020, true, TransferFunction::Pq}, kHlg{Matrix::Bt2020, true, TransferFunction::Hlg};
constexpr auto kFirst = HdrSupport::BeforeCompositing, kComposing = HdrSupport::WhileCompositing;

TEST(FramePlan, SaysHowAStreamIsMade) {
    struct Case {
        const char* name;
        StreamFacts stream;
        FrameFacts frame;
        StreamPlan plan;
    };
    const Case cases[] = {
        {"a film as it came", {NV12, kPlain}, {XRGB8888, kPlain}, {.usesSource = true, .format = NV12}},
        {"smaller",
         {.format = NV12, .colors = kPlain, .isScaled = true},
         {XRGB8888, kPlain},
         {.format = XRGB8888}},
        {"smaller, in a place of its own",
         {.format = NV12, .colors = kPlain, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = XRGB8888, .colors = kPlain, .drawsVideosFirst = true},
         {.format = XRGB8888, .isDrawnDirectly = true}},
        {"smaller, with other codes",
         {.format = NV12, .colors = kBt601, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = NV12, .colors = kPlain, .drawsVideosFirst = true},
         {.format = NV12}},
        {"behind a key",
         {.format = P010, .colors = kPlain, .hasKey = true, .isScaled = true},
         {ARGB8888},
         {.format = P010}},
        {"on planes", {.format = NV12, .colors = kPlain, .isScaled = true}, {P010, kPlain}, {.format = P010}},
        {"on planes, behind a key",
         {.format = P010, .colors = kPlain, .hasKey = true, .isScaled = true},
         {NV12, kPlain},
         {.format = P010}},
        {"larger, with steps between its own",
         {.format = NV12, .colors = kPlain, .isScaled = true},
         {RGB2101010, kPlain},
         {.format = P010}},
        {"larger, in a place of its own",
         {.format = NV12, .colors = kPlain, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = RGB2101010, .colors = kPlain, .drawsVideosFirst = true},
         {.format = RGB2101010, .isDrawnDirectly = true}},
        {"smaller, with steps between its own",
         {.format = NV12,
          .colors = kPlain,
          .isScaled = true,
          .isDownscaled = true,
          .composerMovesChroma = true,
          .canBeDrawnDirectly = true},
         {.format = RGB2101010, .colors = kPlain, .drawsVideosFirst = true},
         {.format = P010}},
        {"where red comes first",
         {.format = NV12, .colors = kPlain, .isScaled = true, .canBeDrawnDirectly = true},
         {.format = ABGR8888, .colors = kPlain, .drawsVideosFirst = true},
         {.format = XRGB8888, .isDrawnDirectly = true}},
        {"with the user's gamma",
         {.format = NV12, .colors = kPlain, .isScaled = true},
         {.format = XRGB8888, .colors = kPlain, .gamma = 0.5f},
         {.format = XRGB8888}},
        {"better",
         {.format = YUY2, .colors = kPlain, .isProcessed = true},
         {XRGB8888, kPlain},
         {.format = NV12}},
        {"on a packed frame",
         {.format = YUY2, .colors = kPlain, .isScaled = true},
         {YUY2, kPlain},
         {.format = YUY2}},
        {"adjusted there",
         {.format = YUY2, .colors = kPlain, .isAdjusted = true},
         {YUY2, kPlain},
         {.format = YUY2}},
        {"before there is a frame",
         {.format = P010, .colors = kPlain, .isProcessed = true},
         {},
         {.format = P010}},
        {"of bright light",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {ABGR8888, kPlain, kFirst},
         {Light::Converted, Range::Unchanged, false, XRGB8888}},
        {"of bright light, with gamma",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {.format = ABGR8888, .colors = kPlain, .hdrSupport = kFirst, .gamma = 0.5f},
         {Light::Converted, Range::Unchanged, false, NV12}},
        {"of bright light, behind a key",
         {.format = P010, .colors = kPq, .hasKey = true, .needsHdrConversion = true},
         {.format = RGB2101010, .colors = kPlain, .hdrSupport = kFirst, .userRange = RgbRange::Studio},
         {Light::ConvertedKeyed, Range::LimitedByMatrix, false, P010}},
        {"on a bright display",
         {.format = NV12, .colors = kPlain, .needsHdrConversion = true},
         {R16G16B16A16F, {Matrix::Bt709, false, TransferFunction::Linear}, kFirst},
         {Light::Converted, Range::Unchanged, false, R16G16B16A16F}},
        {"on half floats with codes of light",
         {.format = NV12, .colors = kPlain, .needsHdrConversion = true},
         {R16G16B16A16F, kPq, kFirst},
         {Light::Converted, Range::Unchanged, false, RGB2101010}},
        {"on HLG",
         {.format = P010, .colors = kPq, .needsHdrConversion = true},
         {RGB2101010, kHlg, kFirst},
         {Light::Converted, {}, false, P010}},
        {"as it is composed",
         {.format = P010, .colors = kPq, .needsHdrConversion = true, .isScaled = true},
         {XRGB8888, kPlain, kComposing},
         {.format = P010}},
        {"a desktop",
         {.format = ARGB8888, .colors = kPlain, .isVideo = false, .needsHdrConversion = true},
         {RGB2101010, kPq, kFirst},
         {Light::Recoded, Range::Unchanged, false, RGB2101010}},
        {"a text",
         {.format = ARGB8888, .colors = kPlain, .isVideo = false, .isScaled = true},
         {NV12},
         {.usesSource = true, .format = ARGB8888}},
    };
    for (const auto& [name, stream, frame, plan] : cases) EXPECT_EQ(PlanStream(stream, frame), plan) << name;
}

TEST(FramePlan, SaysWhoLimitsTheRangeOfRgb) {
    const StreamFacts film{NV12, kPlain}, wide{P010, kPq};
    const struct {
        StreamFacts stream;
        FrameFacts frame;
        Range range;
    } cases[] = {
        {film, {XRGB8888, kPlain}, Range::Unchanged},
        {film, {XRGB8888, kStudio}, Range::LimitedByMatrix},
        {film, {.format = XRGB8888, .colors = kStudio, .userRange = RgbRange::Full}, Range::Unchanged},
        {film, {.format = XRGB8888, .colors = kPlain, .userRange = RgbRange::Studio}, Range::LimitedByMatrix},
        {film, {.format = XRGB8888, .colors = kStudio, .gamma = 0.5f}, Range::LimitedByGreyLayer},
        {film, {.format = NV12, .colors = kPlain, .userRange = RgbRange::Studio}, Range::Unchanged},
        {wide, {XRGB8888, kStudio}, Range::LimitedByGreyLayer},
        {wide, {.format = RGB2101010, .colors = kPq, .userRange = RgbRange::Studio}, Range::Unchanged}};
    for (const auto& [stream, frame, range] : cases)
        EXPECT_EQ(PlanRange(stream, frame), range) << int(frame.format) << ' ' << int(stream.format);
}

}  // namespace
}  // namespace mmd::frame_plan_test
