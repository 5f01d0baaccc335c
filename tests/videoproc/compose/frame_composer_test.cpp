#include "videoproc/compose/frame_composer.h"

#include <array>
#include <gtest/gtest.h>
#include <new>
#include <random>

#include "kernels/library/kernel_library.h"
#include "programs/kernels/kernel_name.h"
#include "support/failing_heap.h"
#include "support/raw_programs.h"
#include "videoproc/compose/frame_bed.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/compositor/kernel_compositor.h"
#include "videoproc/frames/stream_process.h"

namespace mmd::frame_composer_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given. A stream without `alpha` is opaque; with it, even if it is 1, the alpha of its pixels counts, too.

using enum SurfaceFormat;

constexpr uint32_t kWidth = FrameBed::kWidth, kHeight = FrameBed::kHeight;
constexpr SurfaceRect kAll{0, 0, kWidth, kHeight};

/// A stream that shows the whole surface in this rectangle.
FrameStream Show(VideoSurface& surface, const SurfaceRect& to) {
    return {.views = {{{&surface, WholeRect(surface)}}}, .destination = to};
}

/// The first GPU composes by drawing, the second one by compute kernels.
constexpr sim::Chip kDrawingAndComputingGpus[] = {sim::kChip125, sim::kChip146};

TEST(FrameComposer, BlendsVideosAndGraphicsOverTheBackground) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        SCOPED_TRACE(chip.family);
        FrameBed bed(chip);
        VideoSurface &target = bed.Target(), &video = bed.Video(235);
        // On a red background: a white video, translucent red, a grey video that its luma key hides (100 of
        // 255 is 0.39), and blue that begins outside of the frame. The frame ends four lines above the
        // target's lower edge.
        FrameStream translucent = Show(bed.Plane(kRed), {0, 0, 8, 8});
        translucent.alpha = 0.5f;
        FrameStream keyed = Show(bed.Video(100), {40, 16, 48, 24});
        keyed.key = {0.3f, 0.5f};
        const std::vector streams{Show(video, {8, 0, 56, 40}), translucent, keyed,
                                  Show(bed.Plane(kBlue), {-8, 36, 16, 60})};
        FrameComposer composer(bed.device);
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target},
                                         .target = {0, 0, kWidth, 44},
                                         .background = {{.color = {1, 0, 0}}},
                                         .streams = streams}),
                  Status::Ok);
        EXPECT_EQ(bed.PixelAt(target, 60, 10), kRed);  // only the background
        EXPECT_EQ(bed.PixelAt(target, 20, 20), kWhite);
        EXPECT_EQ(bed.PixelAt(target, 2, 2), kRed);      // translucent red on red
        EXPECT_EQ(bed.PixelAt(target, 44, 20), kWhite);  // visible through the luma key
        EXPECT_EQ(bed.PixelAt(target, 0, 43), kBlue);
        EXPECT_EQ(bed.PixelAt(target, 15, 40), kBlue);
        EXPECT_EQ(bed.PixelAt(target, 30, 44), kBlack) << "outside of the frame's target";
    }
}

/// Whatever matrix and range the frame has, a background in YUV must not be converted to RGB and back by
/// another one.
TEST(FrameComposer, WritesYuvBackgroundsUnchangedToNv12) {
    using Matrix = PictureColors::Matrix;
    constexpr int kColor[] = {120, 90, 190};  // Y, U, V
    const ComposedFrame::Background background{
        .color = {kColor[0] / 255.0f, kColor[1] / 255.0f, kColor[2] / 255.0f}, .isYuv = true};
    const std::optional<PictureColors> kColors[] = {{},
                                                    {{Matrix::Bt709}},
                                                    {{Matrix::FullBt601}},
                                                    {{Matrix::Bt2020}},
                                                    {{Matrix::Bt2020, /*isStudio=*/true}}};
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const std::optional<PictureColors>& colors : kColors) {
            SCOPED_TRACE(testing::Message() << chip.family << " " << (colors ? int(colors->matrix) : -1));
            FrameBed bed(chip);
            VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
            FrameComposer composer(bed.device);
            EXPECT_EQ(composer.ComposeFrame(
                          {.outputs = {&target}, .target = kAll, .colors = colors, .background = background}),
                      Status::Ok);
            EXPECT_NEAR(bed.At(target, 0, 20, 20), kColor[0], 2);
            EXPECT_NEAR(bed.At(target, 1, 20, 10), kColor[1], 2);
            EXPECT_NEAR(bed.At(target, 1, 21, 10), kColor[2], 2);
        }
}

TEST(FrameComposer, ConvertsBlackYuvBackgroundsToBlackRgb) {
    using Matrix = PictureColors::Matrix;
    // Black is Y 16, with U and V in the middle of their range.
    for (const Matrix matrix : {Matrix::Bt601, Matrix::Bt709, Matrix::Bt2020}) {
        FrameBed bed(sim::kChip146);
        VideoSurface& target = bed.Target();
        FrameComposer composer(bed.device);
        EXPECT_EQ(
            composer.ComposeFrame({.outputs = {&target},
                                   .target = kAll,
                                   .colors = {{matrix}},
                                   .background = {{.color = {16 / 255.0f, 0.5f, 0.5f}, .isYuv = true}}}),
            Status::Ok);
        for (const int part : bed.PixelAt(target, 20, 20)) EXPECT_LE(part, 1);
    }
}

/// The video has a luma of 200. A key hides a single luma value, and is rounded down to a whole one, so that
/// only a key from 200 to just below 201 makes the video transparent.
TEST(FrameComposer, AppliesLumaKeysExactlyInEightAndTenBits) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, P010}) {
            FrameBed bed(chip);
            VideoSurface &target = bed.Target(), &video = bed.Video(200, format);
            // In ten bits, luma is 200 * 4: clear the lower byte of each sample.
            for (uint32_t y = 0; format == P010 && y < video.GetHeight(); ++y)
                for (uint32_t x = 0; x < video.GetWidth(); ++x) bed.Row(video, 0, y)[2 * x] = std::byte{0};
            for (const float key : {199.5f, 200.5f, 201.5f}) {
                FrameStream keyed = Show(video, kAll);
                keyed.key = {key / 255, key / 255};
                const std::vector streams{Show(bed.Plane(kRed), kAll), keyed};
                FrameComposer composer(bed.device);
                EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                          Status::Ok);
                // Where the video is transparent, the red layer below is seen.
                EXPECT_EQ(bed.PixelAt(target, 20, 20) == kRed, key == 200.5f)
                    << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << key;
            }
        }
}

/// One of four pixels in a row has a luma of 101, the others have 100. The video is downscaled by 4:1, and
/// the mean, 100.25, must be rounded to 100 before it is compared with the key.
TEST(FrameComposer, RoundsDownscaledLumaBeforeApplyingTheKey) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, YUY2}) {
            FrameBed bed(chip);
            VideoSurface &target = bed.Target(), &video = bed.Video(100, format);
            const size_t pixel = format == YUY2 ? 2 : 1;
            for (uint32_t y = 0; y < video.GetHeight(); ++y)
                for (uint32_t x = 0; x < video.GetWidth(); x += 4)
                    bed.Row(video, 0, y)[x * pixel] = std::byte{101};
            for (const float key : {99.0f, 100.0f}) {
                FrameStream keyed = Show(video, {16, 16, 24, 24});
                keyed.key = {0, key / 255};  // hides luma up to this value
                const std::vector streams{Show(bed.Plane(kRed), kAll), keyed};
                FrameComposer composer(bed.device);
                EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                          Status::Ok);
                // Where the video is transparent, the red layer below is seen.
                EXPECT_EQ(bed.PixelAt(target, 20, 20) == kRed, key == 100)
                    << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << key;
            }
        }
}

/// Chroma of the video and of the frame is left-sited. As the video's pixels are four times as large, the
/// distance from their left edge differs.
TEST(FrameComposer, DoesNotShiftChromaOfEnlargedVideosOnNv12) {
    constexpr uint32_t kRatio = 4, kSize = 32 * kRatio;
    constexpr double kFirst = 40,
                     kStep = 12;  // U of the first chroma sample, and how much each next one adds
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, P010}) {
            FrameBed bed(chip);
            VideoSurface &video = bed.Video(100), &target = bed.Keep(bed.Make(kSize, kSize, format));
            for (VideoSurface* const each : {&video, &target}) each->SetChromaSiting(ChromaSiting::Left);
            for (uint32_t y = 0; y < 16; ++y)
                for (uint32_t x = 0; x < 16; ++x)
                    bed.Row(video, 1, y)[2 * x] = std::byte(static_cast<int>(kFirst + kStep * x));
            FrameComposer composer(bed.device);
            const std::vector streams{Show(video, WholeRect(target))};
            EXPECT_EQ(composer.ComposeFrame(
                          {.outputs = {&target}, .target = WholeRect(target), .streams = streams}),
                      Status::Ok);
            const uint32_t bytes = format == P010 ? 2 : 1;
            for (uint32_t x = 16; x < 48; ++x) {
                // Find the point of the video that this sample shows, in chroma samples. Being left-sited,
                // the sample has the colour of pixel 2 * x.
                const double column = ((2 * x + 0.5) / kRatio - 0.5) / 2;
                EXPECT_NEAR(bed.At(target, 1, 2 * bytes * x + bytes - 1, 20), kFirst + kStep * column, 1.5)
                    << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << x;
            }
        }
}

/// U grows from pixel pair to pixel pair. As the video isn't scaled, the frame must have the same values.
TEST(FrameComposer, DoesNotShiftChromaOfYuy2VideosOnNv12) {
    constexpr int kStep = 12;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &video = bed.Video(100, YUY2), &target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        target.SetChromaSiting(ChromaSiting::Left);
        for (uint32_t y = 0; y < video.GetHeight(); ++y)
            for (uint32_t x = 0; x < 16; ++x) bed.Row(video, 0, y)[4 * x + 1] = std::byte(40 + kStep * x);
        FrameComposer composer(bed.device);
        const std::vector streams{Show(video, WholeRect(video))};
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        for (uint32_t x = 2; x < 14; ++x)
            EXPECT_NEAR(bed.At(target, 1, 2 * x, 4), 40 + kStep * int(x), 1) << chip.family << ' ' << x;
    }
}

/// U alternates between 100 and 101. Their mean, 100.5, must not be rounded before it is converted to RGB,
/// which would change blue by 1.
TEST(FrameComposer, RoundsChromaOfDownscaledVideosOnlyOnce) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, YUY2}) {
            FrameBed bed(chip);
            VideoSurface &video = bed.Video(151, format), &target = bed.Target();
            const bool isPacked = format == YUY2;
            for (uint32_t y = 0; y < (isPacked ? 32 : 16); ++y)
                for (uint32_t pair = 0; pair < 16; ++pair)
                    bed.Row(video, isPacked ? 0 : 1, y)[isPacked ? 4 * pair + 1 : 2 * pair] =
                        std::byte(100 + pair % 2);
            FrameComposer composer(bed.device);
            const std::vector streams{Show(video, {0, 0, 8, 8})};
            EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                      Status::Ok);
            // By BT.601, U counts 1.772 times for blue.
            constexpr double kBlue = (151 - 16) * 255 / 219.0 + (100.5 - 128) * 1.772 * 255 / 224;
            EXPECT_NEAR(bed.PixelAt(target, 4, 4)[0], kBlue, 0.6)
                << chip.family << ' ' << GetSurfaceFormatName(format);
        }
}

/// The videos are upscaled vertically and strongly downscaled horizontally. The last visible line lies
/// between two lines of the video.
TEST(FrameComposer, ShowsTheLastLineOfVideosThatShrinkOnlyInWidth) {
    constexpr uint32_t kRatio = 8, kShown = 20 * kRatio;  // the frame shows 20 of the video's 32 lines
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &video = bed.Video(16), &target = bed.Keep(bed.Make(12, kShown, ARGB8888));
        for (uint32_t y = 0; y < 32; ++y)
            std::ranges::fill(bed.Row(video, 0, y).first(32), std::byte(16 + 6 * y));
        FrameComposer composer(bed.device);
        const std::vector streams{Show(video, {0, 0, 12, 32 * kRatio})};
        EXPECT_EQ(
            composer.ComposeFrame({.outputs = {&target}, .target = WholeRect(target), .streams = streams}),
            Status::Ok);
        // Each line of the video is brighter by 6 than the one above it, here in full-range RGB.
        for (const uint32_t y : {kShown / 2, kShown - 1})
            EXPECT_NEAR(bed.PixelAt(target, 6, y)[0], 6 * ((y + 0.5) / kRatio - 0.5) * 255 / 219, 1.5)
                << chip.family << ' ' << y;
    }
}

/// Several overlays are downscaled in one intermediate surface. Side by side, these six would be wider than
/// any surface can be. Each is shown in one line of the frame.
TEST(FrameComposer, DownscalesManyVeryWideOverlays) {
    constexpr uint32_t kOverlays = 6, kOverlayWidth = 4000, kOverlayHeight = 4, kShownWidth = 660;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Keep(bed.Make(kShownWidth, kOverlays + 1, ARGB8888));
        std::vector streams{Show(bed.Video(16), WholeRect(target))};
        for (uint32_t i = 0; i < kOverlays; ++i) {
            VideoSurface& overlay = bed.Keep(bed.Make(kOverlayWidth, kOverlayHeight, ARGB8888));
            for (uint32_t y = 0; y < kOverlayHeight; ++y)
                std::ranges::fill(bed.Row(overlay, 0, y), std::byte(100 + 20 * i));
            const auto top = static_cast<float>(i);
            streams.push_back(Show(overlay, {0, top, kShownWidth, top + 1}));
            streams.back().alpha = 1;
        }
        FrameComposer composer(bed.device);
        EXPECT_EQ(
            composer.ComposeFrame({.outputs = {&target}, .target = WholeRect(target), .streams = streams}),
            Status::Ok);
        for (uint32_t i = 0; i < kOverlays; ++i) {
            // An overlay's colour has the same value as its alpha, and the video below is black.
            const int alpha = static_cast<int>(100 + 20 * i);
            EXPECT_NEAR(bed.PixelAt(target, 330, i)[0], alpha * alpha / 255, 2) << chip.family;
        }
    }
}

/// When pixels are averaged, each must count by its alpha, so that the colours of invisible pixels don't
/// show.
TEST(FrameComposer, WeightsColorsByAlphaWhenDownscalingOverlays) {
    struct Pixel {
        Color color;
        int alpha;
    };
    constexpr Pixel kColumns[] = {{{0, 200, 250}, 255}, {kRed, 85}, {kWhite, 0}, {kBlack, 0}};
    // The mean of these four over blue. The first one is opaque, so a quarter of its colour is left. The
    // second one has an alpha of a third, so a twelfth of its red is left. The others are invisible. Two
    // thirds of the blue background remain.
    constexpr Color kWanted{170, 50, 84};
    // With this setting, older GPUs prefer compute kernels, of which they have fewer.
    const sim::HostDescription older{.chip = sim::kChip130, .settings = {{"EnableOCLShaders", "1"}}};
    for (const sim::HostDescription& host : {sim::HostDescription{.chip = sim::kChip110},
                                             {.chip = sim::kChip130},
                                             older,
                                             {.chip = sim::kChip143},
                                             {.chip = sim::kChip146}})
        for (const SurfaceFormat format : {ARGB8888, ABGR8888})
            for (const uint32_t ratio : {3, 4, 5, 8}) {
                FrameBed bed(host);
                VideoSurface &target = bed.Target(),
                             &picture = bed.Keep(bed.Make(ratio * kWidth, ratio * kHeight, format));
                for (uint32_t y = 0; y < picture.GetHeight(); ++y)
                    for (uint32_t x = 0; x < picture.GetWidth(); ++x) {
                        const auto& [color, alpha] = kColumns[x % 4];
                        for (size_t i = 0; i < 3; ++i)
                            bed.Row(picture, 0, y)[4 * x + i] =
                                std::byte(color[format == ARGB8888 ? i : 2 - i]);
                        bed.Row(picture, 0, y)[4 * x + 3] = std::byte(alpha);
                    }
                FrameStream overlay = Show(picture, kAll);
                overlay.alpha = 1;
                FrameComposer composer(bed.device);
                ASSERT_EQ(composer.ComposeFrame({.outputs = {&target},
                                                 .target = kAll,
                                                 .background = {{.color = {0, 0, 1}}},
                                                 .streams = {&overlay, 1}}),
                          Status::Ok);
                constexpr int kShown = 40;  // the mean of so many pixels is compared
                Color light{};
                for (uint32_t x = 0; x < kShown; ++x)
                    for (size_t i = 0; i < 3; ++i) light[i] += bed.PixelAt(target, 10 + x, 20)[i];
                for (size_t i = 0; i < 3; ++i)
                    EXPECT_NEAR(light[i] / kShown, kWanted[i], 3)
                        << host.chip.family << ", 1/" << ratio << ": " << i;
            }
}

/// The composer keeps downscaled overlays. The first frame shows the overlay much smaller, and fails at each
/// allocation in turn. The next one must show it in its full size.
TEST(FrameComposer, DoesNotReuseOverlaysOfAFrameWhoseAllocationFailed) {
    FrameBed bed(sim::kChip130);
    VideoSurface &target = bed.Target(), &picture = bed.Keep(bed.Make(kWidth, kHeight, ARGB8888));
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; x += 2)
            std::ranges::fill(bed.Row(picture, 0, y).subspan(size_t{4} * x, 4), std::byte{255});
    // The overlay's columns are white and transparent alternately.
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        FrameComposer composer(bed.device);
        const auto show = [&](const SurfaceRect& to) {
            FrameStream overlay = Show(picture, to);
            overlay.alpha = 1;
            return composer.ComposeFrame({.outputs = {&target},
                                          .target = kAll,
                                          .background = {{.color = {0, 0, 1}}},
                                          .streams = {&overlay, 1}});
        };
        // Show it downscaled while an allocation fails, and then in full size.
        {
            const FailingHeap heap(nth);
            try {
                show({0, 0, kWidth / 8, kHeight / 8});
            } catch (const std::bad_alloc&) {
            }
            hasFailed = heap.HasFailed();
        }
        ASSERT_EQ(show(kAll), Status::Ok);
        EXPECT_EQ(bed.PixelAt(target, 20, 20), kWhite) << "allocation " << nth;
        EXPECT_EQ(bed.PixelAt(target, 21, 20), kBlue) << "allocation " << nth;
    }
}

/// Counts the allocations that the commands reference. The host's work grows with them.
template <typename Draw>
size_t CountReferences(FrameBed& bed, const Draw& draw) {
    sim::Journal& journal = bed.bed.journal;
    journal.submissions.clear();
    EXPECT_EQ(draw(), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    size_t references = 0;
    for (const sim::SentWork& sent : journal.submissions) references += sent.references.size();
    return references;
}

TEST(KernelCompositor, UnpacksYuy2VideoOnceForSeveralDestinations) {
    FrameBed bed(sim::kChip143);
    KernelCompositor compositor(bed.device);
    ComposeStep step{.layers = {.videos = 1},
                     .target = &bed.Target(),
                     .inputs = {{.surface = &bed.Video(100, YUY2),
                                 .isVideo = true,
                                 .colorimetry = {.curve = programs::TransferFunction::Pq}}}};
    const auto draw = [&] { return compositor.Draw({&step, 1}); };
    // Four regions must cost less than three times as much as one. Each has its destination and the source
    // rectangle of the video.
    const ComposeRegion place{{0, 0, 8, 8}, {{0, 0, 8, 8}}};
    step.regions.assign(1, place);
    // The first draw may also create surfaces.
    CountReferences(bed, draw);
    const size_t one = CountReferences(bed, draw);
    step.regions.assign(4, place);
    EXPECT_LT(CountReferences(bed, draw), 3 * one);
}

TEST(FrameComposer, DownscalesSeveralOverlaysInCommonPasses) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Target();
        FrameComposer composer(bed.device);
        const auto countReferences = [&](int overlays) {
            std::vector<FrameStream> streams;
            for (int i = 0; i < overlays; ++i) {
                const auto left = static_cast<float>(6 * i);
                streams.push_back(
                    Show(bed.Keep(bed.Make(100, 100, ARGB8888)), {left, left, left + 6, left + 6}));
                streams.back().alpha = 1;
            }
            return CountReferences(bed, [&] {
                return composer.ComposeFrame({.outputs = {&target},
                                              .target = kAll,
                                              .background = {{.color = {0, 0, 1}}},
                                              .streams = streams});
            });
        };
        // Eight overlays must cost less than four times as much as one. The first frame also creates
        // surfaces.
        countReferences(8);
        EXPECT_LT(countReferences(8), 4 * countReferences(1)) << chip.family;
    }
}

/// The composer makes copies of overlays in the format of each. The second frame must not create new surfaces
/// for them.
TEST(FrameComposer, ReusesItsSurfacesForOverlaysOfSeveralFormats) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Target();
        std::vector<FrameStream> streams;
        for (const SurfaceFormat format : {ARGB8888, ABGR8888, R16G16B16A16F, ARGB8888}) {
            // Each overlay is enlarged from 8 to 12 pixels.
            const auto left = static_cast<float>(12 * streams.size());
            streams.push_back(Show(bed.Keep(bed.Make(8, 8, format)), {left, 4, left + 12, 16}));
            streams.back().alpha = 1;
        }
        FrameComposer composer(bed.device);
        const auto show = [&] {
            ASSERT_EQ(composer.ComposeFrame({.outputs = {&target},
                                             .target = kAll,
                                             .background = {{.color = {0, 0, 1}}},
                                             .streams = streams}),
                      Status::Ok);
        };
        show();
        bed.bed.journal.calls.clear();
        show();
        for (const sim::HostCall& call : bed.bed.journal.calls)
            EXPECT_NE(call.callback, sim::Callback::CreateResource) << chip.family;
    }
}

/// Overlays that rotate or fly in are narrow at times, but keep their height. Intermediate surfaces must not
/// grow by the ratio of the width in both directions.
TEST(FrameComposer, NarrowsOverlaysWithoutLargeIntermediateSurfaces) {
    constexpr uint32_t kRatio = 16;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FrameBed bed(chip);
        VideoSurface &target = bed.Target(),
                     &picture = bed.Keep(bed.Make(kRatio * kWidth, kHeight, ARGB8888));
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < 4 * picture.GetWidth(); ++x)
                bed.Row(picture, 0, y)[x] = std::byte(x / 4 % 2 == 0 && y < kHeight / 2 ? 255 : 0);
        FrameStream overlay = Show(picture, kAll);
        overlay.alpha = 1;
        FrameComposer composer(bed.device);
        bed.bed.journal.calls.clear();
        ASSERT_EQ(composer.ComposeFrame({.outputs = {&target},
                                         .target = kAll,
                                         .background = {{.color = {0, 0, 1}}},
                                         .streams = {&overlay, 1}}),
                  Status::Ok);
        uint64_t most = 0;  // pixels of the largest surface
        for (const sim::HostCall& call : bed.bed.journal.calls) {
            if (call.callback != sim::Callback::CreateResource) continue;
            const auto made = call.Record<HostCreateRecord>();
            most = std::max(most, uint64_t{made.width} * made.height);
        }
        // The overlay itself has kRatio * kWidth * kHeight pixels. If both directions grew by the ratio, a
        // surface would have 16 times as many.
        EXPECT_LE(most, 4 * kRatio * kWidth * kHeight) << chip.family;
        // In the upper half, white columns alternate with transparent ones, so red is half as bright as blue,
        // which the background has, too.
        for (const auto& [line, light] : {std::pair{kHeight / 2 - 1, 127}, {kHeight / 2, 0}}) {
            EXPECT_NEAR(bed.PixelAt(target, 20, line)[2], light, 2) << chip.family;
            EXPECT_NEAR(bed.PixelAt(target, 20, line)[0], 255, 1) << chip.family;
        }
    }
}

/// The overlay has an opaque white letter next to a translucent black shadow. A filter that interpolates
/// colours and alpha separately would leave a dark seam between them.
TEST(FrameComposer, WeightsColorsByAlphaWhenEnlargingOverlays) {
    constexpr uint32_t kRatio = 4,
                       kLetter = kWidth / kRatio / 2;  // the letter's width, in pixels of the overlay
    constexpr float kShadow = 128, kBelow = 128, kWhole = 255;  // the shadow's alpha, the background's grey
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Target();
        const OwnedSurface overlay = bed.Make(kWidth / kRatio, kHeight / kRatio, ARGB8888);
        for (uint32_t y = 0; y < kHeight / kRatio; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)  // bytes, of which the fourth one of each pixel is alpha
                bed.Row(*overlay, 0, y)[x] = std::byte(x / 4 < kLetter ? 255 : x % 4 == 3 ? 128 : 0);
        FrameStream shown = Show(*overlay, kAll);
        shown.views[0].source = WholeRect(*overlay);
        shown.alpha = 1;
        ASSERT_EQ(FrameComposer(bed.device)
                      .ComposeFrame({.outputs = {&target},
                                     .target = kAll,
                                     .background = {{.color = {0.502f, 0.502f, 0.502f}}},
                                     .streams = {&shown, 1}}),
                  Status::Ok);
        // Between the last column of the letter and the first one of the shadow, both are mixed. `shadow` is
        // the shadow's share.
        for (uint32_t x = 0; x < kWidth; ++x) {
            const float shadow =
                std::clamp((float(x) + 0.5f) / kRatio - 0.5f - float(kLetter - 1), 0.0f, 1.0f);
            const float alpha = 1 - shadow + shadow * kShadow / kWhole;  // of the overlay
            EXPECT_NEAR(bed.PixelAt(target, x, 9)[1], kWhole * (1 - shadow) + kBelow * (1 - alpha), 2)
                << chip.family << ' ' << x;
        }
    }
}

/// The source rectangle is white, and surrounded by black, which must not bleed in.
TEST(FrameComposer, ReadsNothingOutsideTheSourceRectangle) {
    struct Case {
        SurfaceFormat format;
        uint32_t start, end;  ///< edges of the source rectangle, horizontally and vertically
    };
    // NV12 begins at even positions, as pixels share chroma. RGB may begin anywhere.
    constexpr Case kCases[] = {{NV12, 4, 12}, {NV12, 0, 11}, {ARGB8888, 3, 11}, {ABGR8888, 3, 11}};
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const auto& [format, start, end] : kCases) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << ' ' << GetSurfaceFormatName(format) << " from " << start);
            FrameBed bed(chip);
            VideoSurface &target = bed.Target(),
                         &picture = format == NV12 ? bed.Video(16) : bed.Plane(kBlack, 255, format);
            const uint32_t pixel = format == NV12 ? 1 : 4;  // bytes
            for (uint32_t y = start; y < end; ++y)
                std::ranges::fill(bed.Row(picture, 0, y).subspan(start * pixel, (end - start) * pixel),
                                  std::byte(format == NV12 ? 235 : 255));
            FrameStream part = Show(picture, kAll);
            const auto first = static_cast<float>(start), last = static_cast<float>(end);
            part.views[0].source = {first, first, last, last};
            const std::vector streams{part, Show(bed.Plane(kBlue), {20, 20, 36, 36})};
            FrameComposer composer(bed.device);
            ASSERT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                      Status::Ok);
            // The corners, and a pixel at the upper edge, must have no black mixed in.
            for (const auto& [x, y] : {std::pair{0u, 0u},
                                       {kWidth - 1, 0u},
                                       {0u, kHeight - 1},
                                       {kWidth - 1, kHeight - 1},
                                       {30u, 0u}})
                EXPECT_EQ(bed.PixelAt(target, x, y), kWhite) << x << ", " << y;
        }
}

/// For small destinations, the picture is cropped to a copy first; for others, it isn't. Both must look the
/// same, in any order.
TEST(FrameComposer, ShowsOneSourceRectangleAtSeveralDestinations) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, ARGB8888}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << GetSurfaceFormatName(format));
            FrameBed bed(chip);
            VideoSurface &target = bed.Target(),
                         &picture = format == NV12 ? bed.Video(16) : bed.Plane(kBlack);
            const uint32_t pixel = format == NV12 ? 1 : 4;  // bytes
            // A white square in a black picture is the source rectangle.
            for (uint32_t y = 4; y < 12; ++y)
                std::ranges::fill(bed.Row(picture, 0, y).subspan(4 * pixel, 8 * pixel),
                                  std::byte(format == NV12 ? 235 : 255));
            std::vector<FrameStream> streams;
            for (const SurfaceRect& to :
                 {SurfaceRect{0, 0, 8, 8}, {20, 0, 28, 8}, {0, 16, 32, 48}, {40, 10, 48, 18}}) {
                streams.push_back(Show(picture, to));
                streams.back().views[0].source = {4, 4, 12, 12};
            }
            FrameComposer composer(bed.device);
            ASSERT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                      Status::Ok);
            // All corners of each destination must be white.
            for (const FrameStream& stream : streams) {
                const auto& [left, top, right, bottom] = stream.destination;
                for (const float x : {left, right - 1})
                    for (const float y : {top, bottom - 1})
                        EXPECT_EQ(bed.PixelAt(target, uint32_t(x), uint32_t(y)), kWhite) << x << ", " << y;
            }
        }
}

/// The matte is a second picture, whose alpha applies to the first one. It is opaque inside the source
/// rectangle only.
TEST(FrameComposer, AppliesTheSourceRectangleToTheMatteToo) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &target = bed.Target(), &shape = bed.Plane(kBlue, 0, ABGR8888);
        for (uint32_t y = 4; y < 12; ++y)
            std::ranges::fill(bed.Row(shape, 0, y).subspan(4 * 4, 8 * 4), std::byte{255});
        FrameStream part = Show(bed.Plane(kRed), kAll);
        part.alpha = 1.0f;
        part.views[0].source = {4, 4, 12, 12};
        part.views[0].matte = &shape;
        const std::vector streams{Show(bed.Plane(kBlue), kAll), part};
        FrameComposer composer(bed.device);
        ASSERT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        for (const auto& [x, y] : {std::pair{4u, 4u}, {32u, 24u}, {60u, 44u}})
            EXPECT_EQ(bed.PixelAt(target, x, y), kRed) << chip.family << ": " << x << ", " << y;
    }
}

/// The CPU writes a white picture, but the host fails to copy it to the GPU's memory. The frame must show it
/// all the same.
TEST(FrameComposer, RepeatsAFailedUploadBeforeItComposes) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &target = bed.Target(), &picture = bed.Video(16, YUY2);
        std::byte* data = nullptr;
        uint32_t pitch = 0;
        ASSERT_EQ(picture.LockAllocation(0, data, pitch), Status::Ok);
        for (uint32_t y = 0; y < 32; ++y)
            for (uint32_t x = 0; x < 64; x += 2) data[y * pitch + x] = std::byte{235};
        // The copy to the GPU's memory is made when the CPU unlocks the picture. The host's blit fails once.
        bed.bed.faults.Fail(sim::Callback::Blt);
        ASSERT_NE(picture.UnlockAllocation(), Status::Ok);

        FrameStream part = Show(picture, kAll);
        part.views[0].source = {4, 4, 12, 12};
        const std::vector streams{part, Show(bed.Plane(kBlue), {20, 20, 36, 36})};
        FrameComposer composer(bed.device);
        ASSERT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        EXPECT_EQ(bed.PixelAt(target, 4, 4), kWhite) << chip.family;
    }
}

/// A picture that is cropped at the frame's edge keeps its scale and position in each rotation.
TEST(FrameComposer, ClipsRotatedPicturesWithoutMovingOrScalingThem) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        for (const uint32_t rotation : {0u, 90u, 180u, 270u}) {
            SCOPED_TRACE(testing::Message() << chip.family << " by " << rotation);
            FrameBed bed(chip);
            VideoSurface& video = bed.Keep(bed.MakeNv12(kWidth, kWidth));
            FrameStream stream = Show(video, {-16, -8, 48, 56});
            stream.rotation = rotation;
            VideoSurface &clipped = bed.Target(), &whole = bed.Keep(bed.Make(96, 96, ARGB8888));
            FrameComposer composer(bed.device);
            EXPECT_EQ(composer.ComposeFrame({.outputs = {&clipped}, .target = kAll, .streams = {&stream, 1}}),
                      Status::Ok);
            // Draw the same picture 16 pixels further right and 8 lower, where nothing is cropped.
            stream.destination = {0, 0, 64, 64};
            EXPECT_EQ(composer.ComposeFrame(
                          {.outputs = {&whole}, .target = {0, 0, 96, 96}, .streams = {&stream, 1}}),
                      Status::Ok);
            for (const auto& [x, y] : {std::pair{0u, 0u}, {47u, 0u}, {20u, 30u}, {47u, 47u}})
                EXPECT_EQ(bed.PixelAt(clipped, x, y), bed.PixelAt(whole, x + 16, y + 8)) << x << ", " << y;
        }
    }
}

/// `shown` is the value of all components in RGB, for a grey video with this luma.
TEST(FrameComposer, ConvertsEachStreamByItsMatrixAndRange) {
    using enum PictureColors::Matrix;
    struct Case {
        PictureColors colors;
        int luma, shown;
    };
    // Studio range is that of the RGB target, or with BT.2020, of the video. With the full-range matrix, and
    // with BT.2020 in full range, the video's luma stays as it is.
    constexpr bool kStudio = true;
    const Case cases[] = {{{Bt601}, 16, 0},      {{Bt709}, 235, 255},        {{Bt709, kStudio}, 235, 235},
                          {{FullBt601}, 16, 16}, {{Bt2020, kStudio}, 16, 0}, {{Bt2020, kStudio}, 235, 255},
                          {{Bt2020}, 235, 235}};
    FrameBed bed(sim::kChip130);
    FrameComposer composer(bed.device);
    for (const auto& [colors, luma, shown] : cases) {
        FrameStream stream = Show(bed.Video(luma), kAll);
        stream.colors = colors;
        VideoSurface& target = bed.Target();
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = {&stream, 1}}),
                  Status::Ok);
        for (const int part : bed.PixelAt(target, 30, 20))
            EXPECT_NEAR(part, shown, 1) << int(colors.matrix) << ' ' << colors.isStudio << ' ' << luma;
    }
}

/// SDR content looks the same on SDR and HDR displays. On SDR displays, HDR videos have their white at 203
/// nits.
TEST(FrameComposer, ConvertsBetweenSdrPqAndHlg) {
    using programs::TransferFunction;
    constexpr PictureColors kPq{.matrix = PictureColors::Matrix::Bt2020, .curve = TransferFunction::Pq},
        kHlg{.matrix = PictureColors::Matrix::Bt2020, .curve = TransferFunction::Hlg},
        kPlain{.matrix = PictureColors::Matrix::FullBt601};
    constexpr int kPqWhite = 124;  // 80 nits, SDR white on HDR displays
    struct Case {
        PictureColors stream, output;
        int luma, shown;  ///< the video's luma, and the expected value of all components on the output
    };
    // HDR white on SDR displays is 203 nits, of which 80 are shown as 169. HLG is meant for displays of 1000
    // nits: there, 150 is 80 nits, and 102 is 30 nits, which SDR displays show as 108. Values stay if both
    // sides have the same transfer function.
    const Case cases[] = {{kPq, kPq, 77, 77},           {kPq, kPlain, kPqWhite, 169},
                          {kPlain, kPq, 255, kPqWhite}, {kHlg, kPlain, 102, 108},
                          {kPlain, kPlain, 99, 99},     {kPq, kPlain, 0, 0},
                          {kPlain, kHlg, 255, 150}};
    size_t capable = 0;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        FrameBed bed(chip);
        const auto kernels = bed.device.Get<KernelLibrary>();
        // GPUs without this kernel show the values without a conversion.
        if (!kernels->GetKernel(KernelName::ComposeNv12Light)) continue;
        ++capable;
        FrameComposer composer(bed.device, /*usesKernels=*/true);
        for (const SurfaceFormat format : {NV12, YUY2}) {
            if (format == YUY2 && !kernels->GetKernel(KernelName::ComposeYuy2Light)) continue;
            for (const auto& [colors, output, luma, shown] : cases) {
                VideoSurface &video = bed.Video(luma, format), &target = bed.Target();
                std::array streams{Show(video, kAll), Show(bed.Plane(kBlue, 0), kAll)};
                streams[0].colors = colors;
                streams[1].alpha = 1.0f;  // fully transparent
                // With and without a transparent layer, which must not change anything.
                for (const size_t count : {1u, 2u}) {
                    const ComposedFrame frame{.outputs = {&target},
                                              .target = kAll,
                                              .colors = output,
                                              .streams = {streams.data(), count}};
                    EXPECT_EQ(composer.ComposeFrame(frame), Status::Ok);
                    for (const int part : bed.PixelAt(target, 30, 20))
                        EXPECT_NEAR(part, shown, 2)
                            << chip.family << ": " << luma << ' ' << int(format) << " of " << count;
                }
            }
        }
    }
    constexpr size_t kLeastGpus = 3;  // or the test would check nothing
    EXPECT_GE(capable, kLeastGpus);
}

/// The target's chroma is left-sited, so it must be that of the left one of two pixels. Blue grows with each
/// pixel.
TEST(FrameComposer, ConvertsRgbToTheChromaSitingOfTheTarget) {
    constexpr uint32_t kStep = 16;
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &picture = bed.Plane({0, 0, 0}), &target = bed.Keep(bed.Make(16, 16, NV12));
        target.SetChromaSiting(ChromaSiting::Left);
        for (uint32_t y = 0; y < 16; ++y)
            for (uint32_t x = 0; x < 16; ++x)
                bed.Row(picture, 0, y)[4 * x] = static_cast<std::byte>(kStep * x);
        FrameComposer composer(bed.device);
        const std::vector streams{Show(picture, WholeRect(target))};
        EXPECT_EQ(
            composer.ComposeFrame({.outputs = {&target}, .target = WholeRect(target), .streams = streams}),
            Status::Ok);
        // Full blue raises U by 112. The left pixel of a pair has a blue of 2 * kStep * pair.
        for (const uint32_t pair : {2, 4, 6})
            EXPECT_NEAR(bed.At(target, 1, 2 * pair, 4), 128 + 112 * 2 * kStep * pair / 255.0, 1)
                << chip.family << ' ' << pair;
    }
}

/// Videos on YUV targets must not take the way over RGB, which would round them.
TEST(FrameComposer, CopiesNv12VideoToP010AndBackExactly) {
    std::vector<sim::Chip> chips(std::begin(sim::kChipOfEachFamily), std::end(sim::kChipOfEachFamily));
    chips.push_back(sim::kChip110);
    chips.back().deviceId = 0x6610;  // this GPU needs another pass
    for (const sim::Chip& chip : chips) {
        FrameBed bed(chip);
        FrameComposer composer(bed.device, /*usesKernels=*/true);
        const OwnedSurface video = bed.MakeNv12(kWidth, kHeight), target = bed.Make(kWidth, kHeight, NV12),
                           deep = bed.Make(kWidth, kHeight, P010);
        FrameStream stream = Show(*video, kAll);
        const auto show = [&](VideoSurface& from, VideoSurface& to) {
            stream.views[0].surface = &from;
            EXPECT_EQ(composer.ComposeFrame({.outputs = {&to}, .target = kAll, .streams = {&stream, 1}}),
                      Status::Ok);
        };
        show(*video, *deep);
        show(*deep, *target);
        for (const size_t plane : {0u, 1u})
            for (const uint32_t x : {0u, 21u, 63u})
                EXPECT_EQ(bed.At(*target, plane, x, 9), bed.At(*video, plane, x, 9)) << chip.family;
    }
}

/// Chroma samples cover two by two pixels. Pictures at odd positions must still be placed exactly.
TEST(FrameComposer, PlacesPicturesExactlyAtOddPositionsOfNv12) {
    constexpr SurfaceRect kTo{5, 7, 45, 39};  // 40 x 32 pixels
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const uint32_t rotation : {0u, 90u, 180u, 270u}) {
            SCOPED_TRACE(testing::Message() << chip.family << " by " << rotation);
            FrameBed bed(chip);
            const bool isSideways = rotation % 180 == 90;
            const uint32_t width = isSideways ? 32 : 40, height = isSideways ? 40 : 32;
            VideoSurface &picture = bed.Keep(bed.Make(width, height, ARGB8888)), &rgb = bed.Target(),
                         &yuv = bed.Keep(bed.Make(kWidth, kHeight, NV12));
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < width; ++x)
                    std::ranges::fill(bed.Row(picture, 0, y).subspan(4 * x, 4), std::byte(3 * x + 2 * y));
            FrameStream stream = Show(picture, kTo);
            stream.rotation = rotation;
            FrameComposer composer(bed.device);
            for (VideoSurface* const target : {&rgb, &yuv})
                EXPECT_EQ(
                    composer.ComposeFrame({.outputs = {target}, .target = kAll, .streams = {&stream, 1}}),
                    Status::Ok);
            // Luma must be that of the same frame in RGB, in studio range.
            for (const auto& [x, y] : {std::pair{6u, 8u}, {20u, 21u}, {43u, 37u}})
                EXPECT_NEAR(bed.At(yuv, 0, x, y), 16 + bed.PixelAt(rgb, x, y)[0] * 219.0 / 255, 1)
                    << x << ", " << y;
        }
}

/// The first frame has red, the second one only greys, some of which begin at odd positions. So the second
/// one must have neutral chroma everywhere.
TEST(FrameComposer, DoesNotBlendChromaOfEarlierFrames) {
    for (const uint32_t edge : {0u, 5u}) {
        FrameBed bed(sim::kChip146);
        FrameStream red = Show(bed.Plane(kRed), kAll), white = Show(bed.Plane(kWhite), {3, 9, 48, 25});
        red.alpha = white.alpha = 0.5f;
        const std::vector before{Show(bed.Video(126), kAll), red}, streams{Show(bed.Video(126), kAll), white};
        VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        FrameComposer composer(bed.device);
        const auto show = [&](const SurfaceRect& part, const std::vector<FrameStream>& shown) {
            EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = part, .streams = shown}),
                      Status::Ok);
        };
        show(kAll, before);
        // The new frame covers all of the target, or begins at an odd position.
        show({static_cast<float>(edge), static_cast<float>(edge), kWidth, kHeight}, streams);
        for (uint32_t y = edge / 2; y < kHeight / 2; ++y)
            for (uint32_t x = edge / 2 * 2; x < kWidth; ++x)
                EXPECT_NEAR(bed.At(target, 1, x, y), 128, 1) << edge << ": " << x << ", " << y;
    }
}

/// 80 translucent columns and 80 rows that cross each other make thousands of regions.
TEST(FrameComposer, ComposesManyCrossingOverlays) {
    constexpr int kCount = 160;
    constexpr auto kSize =
        static_cast<float>(4 * kCount);  // each overlay is two pixels wide, with a gap of two
    FrameBed bed(sim::kChip130);
    VideoSurface &white = bed.Plane(kWhite), &target = bed.Keep(bed.Make(4 * kCount, 4 * kCount, ARGB8888));
    std::vector<FrameStream> streams;
    for (int i = 0; i < kCount; ++i) {
        const auto from = static_cast<float>(4 * i), to = from + 2;
        streams.push_back(
            Show(white, i % 2 == 0 ? SurfaceRect{from, 0, to, kSize} : SurfaceRect{0, from, kSize, to}));
        streams.back().alpha = 0.5f;
    }
    EXPECT_EQ(FrameComposer(bed.device)
                  .ComposeFrame({.outputs = {&target}, .target = {0, 0, kSize, kSize}, .streams = streams}),
              Status::Ok);
}

/// Two grey overlays share a line of chroma, which gets its final value only with the second one. Until then,
/// it must be neutral, or luma would change. The overlays' RGB grey of 128 is a luma of 126, like the
/// video's.
TEST(FrameComposer, BlendsGreyAtOddPositionsWithoutChangingLuma) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &grey = bed.Plane({128, 128, 128}), &target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        std::vector streams{Show(bed.Video(126), kAll), Show(grey, {10, 3, 17, 5}),
                            Show(grey, {14, 4, 30, 12})};
        streams[1].alpha = streams[2].alpha = 0.5f;
        FrameComposer composer(bed.device);
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        for (uint32_t x = 0; x < kWidth; ++x) EXPECT_NEAR(bed.At(target, 0, x, 4), 126, 1) << x;
    }
}

/// The target has green chroma from the last frame. Everything in the new frame is grey, and must have
/// neutral chroma.
TEST(FrameComposer, BlendsOverlaysWithoutChromaOfTheLastFrame) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &grey = bed.Plane({20, 20, 20}), &target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(bed.Row(target, 1, y), std::byte{16});
        std::vector streams{Show(grey, {10, 2, 26, 18}), Show(grey, {14, 4, 30, 20})};
        for (FrameStream& stream : streams) stream.alpha = 0.5f;
        FrameComposer composer(bed.device);
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target},
                                         .target = kAll,
                                         .background = {{.color = {20 / 255.0f, 20 / 255.0f, 20 / 255.0f}}},
                                         .streams = streams}),
                  Status::Ok);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                constexpr int kLuma = 16 + 20 * 219 / 255;  // of that grey
                EXPECT_NEAR(bed.At(target, 0, x, y), kLuma, 1) << chip.family << ": " << x << ", " << y;
                EXPECT_NEAR(bed.At(target, 1, x, y / 2), 128, 1) << chip.family << ": " << x << ", " << y;
            }
    }
}

/// Subtitles often lie in the black bar below the video, or across its edge. The red must be the same
/// everywhere.
TEST(FrameComposer, DrawsSubtitlesInOneColorAcrossTheEdgeOfAVideo) {
    constexpr int kFullRed = 240;
    constexpr float kVideoHeight = 24;
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const float top : {4.0f, 16.0f, 28.0f}) {
            FrameBed bed(chip);
            VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
            target.SetChromaSiting(ChromaSiting::Left);
            const std::vector streams{Show(bed.Video(100), {0, 0, kWidth, kVideoHeight}),
                                      Show(bed.Plane(kRed), {10, top, 26, top + 16})};
            FrameComposer composer(bed.device);
            ASSERT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                      Status::Ok);
            for (uint32_t y = 0; y < 8; ++y)
                EXPECT_NEAR(bed.At(target, 1, 17, static_cast<uint32_t>(top) / 2 + y), kFullRed, 1)
                    << chip.family << ", line " << y << " of subtitles at " << top;
        }
}

/// On YUV targets, scaled overlays are drawn in two passes: the first one darkens the pixels below, and the
/// second one adds the overlay's colours. This order must also hold if there are other overlays in between.
TEST(FrameComposer, DrawsScaledAndUnscaledOverlaysTogetherOnNv12) {
    // Overlays have 16 x 16 pixels. One is enlarged and cropped by the frame, two are scaled, and another
    // keeps its size.
    constexpr PixelRect kCropped{-8, -8, 24, 24}, kScaled[] = {{30, 2, 42, 14}, {4, 30, 36, 46}},
                                                  kUnscaled{46, 2, 62, 18};
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        std::vector streams{Show(bed.Video(100), kAll)};
        for (const PixelRect& overlay : {kCropped, kScaled[0], kUnscaled, kScaled[1]}) {
            streams.push_back(Show(bed.Plane(kWhite), ToSurfaceRect(overlay)));
            streams.back().alpha = 1;
        }
        ASSERT_EQ(FrameComposer(bed.device)
                      .ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        // A pixel of each white overlay.
        for (const auto& [x, y] : {std::pair{8u, 8u}, {36u, 8u}, {54u, 10u}, {20u, 38u}})
            EXPECT_NEAR(bed.At(target, 0, x, y), 235, 1) << chip.family << ": " << x << ", " << y;
    }
}

/// The video has random values, also beyond black and white, and colours that RGB can't express. Away from
/// the overlays, all of these must be copied unchanged.
TEST(FrameComposer, OverlaysDoNotChangeVideoPixelsAroundThem) {
    constexpr PixelRect kOverlays[] = {{5, 3, 16, 12}, {30, 20, 47, 31}};
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {NV12, P010})
            for (const ChromaSiting siting : {ChromaSiting::Middle, ChromaSiting::Left}) {
                FrameBed bed(chip);
                VideoSurface &video = bed.Keep(bed.Make(kWidth, kHeight, format)),
                             &target = bed.Keep(bed.Make(kWidth, kHeight, format));
                for (VideoSurface* const each : {&video, &target}) each->SetChromaSiting(siting);
                // Ten-bit samples have their upper eight bits in the second byte, and the lower two at the
                // top of the first one.
                const uint32_t bytes = format == P010 ? 2 : 1;
                std::mt19937 random(5);
                for (size_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kHeight >> plane; ++y)
                        for (uint32_t x = 0; x < bytes * kWidth; ++x)
                            bed.Row(video, plane, y)[x] =
                                std::byte(random() & (x % bytes == bytes - 1 ? 0xFF : 0xC0));
                // Two translucent overlays, and an invisible one that may not change anything.
                std::vector streams{Show(video, kAll)};
                for (const PixelRect& overlay : kOverlays) {
                    streams.push_back(Show(bed.Plane(kRed), ToSurfaceRect(overlay)));
                    streams.back().alpha = 0.5f;
                }
                constexpr int kTransparent = 0;
                streams.push_back(Show(bed.Plane(kRed, kTransparent), {42, 2, 58, 18}));
                streams.back().alpha = 1;
                ASSERT_EQ(FrameComposer(bed.device)
                              .ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                          Status::Ok);
                // An overlay changes the luma of its pixels only. Chroma samples may change if they
                // belong to one of these pixels, or are up to two pixels away.
                const auto canChange = [](const PixelRect& overlay, size_t plane, const PixelRect& pixel) {
                    const PixelRect changed = plane == 0 ? overlay : Widened(AlignToChroma(overlay), 2);
                    return !Intersect(pixel, changed).IsEmpty();
                };
                // Ten-bit values may be rounded by 1.
                const int mostError = format == P010 ? 1 : 0;
                for (size_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kHeight >> plane; ++y)
                        for (uint32_t x = 0; x < kWidth; ++x) {
                            const auto left = static_cast<int32_t>(x), top = static_cast<int32_t>(y << plane);
                            const PixelRect pixel{left, top, left + 1, top + 1};
                            if (std::ranges::any_of(kOverlays, [&](const PixelRect& overlay) {
                                    return canChange(overlay, plane, pixel);
                                }))
                                continue;
                            const auto tenBitsOf = [&](VideoSurface& surface) {
                                const int lower = format == P010 ? bed.At(surface, plane, 2 * x, y) >> 6 : 0;
                                return bed.At(surface, plane, bytes * x + bytes - 1, y) << 2 | lower;
                            };
                            ASSERT_NEAR(tenBitsOf(target), tenBitsOf(video), mostError)
                                << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << plane << ": "
                                << x << ", " << y;
                        }
            }
}

/// A green video is covered by a grey one at odd positions. There, edge pixels share chroma samples with the
/// background, which must not become green.
TEST(FrameComposer, HiddenVideosDoNotBleedIntoTheBackground) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &hidden = bed.Video(100), &target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        for (uint32_t y = 0; y < 16; ++y) std::ranges::fill(bed.Row(hidden, 1, y), std::byte{200});
        const SurfaceRect place{11, 11, 41, 31};
        const std::vector streams{Show(hidden, place), Show(bed.Video(150), place)};
        ASSERT_EQ(FrameComposer(bed.device)
                      .ComposeFrame({.outputs = {&target},
                                     .target = kAll,
                                     .background = ComposedFrame::Background{},
                                     .streams = streams}),
                  Status::Ok);
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                ASSERT_NEAR(bed.At(target, 1, x, y), 128, 1) << chip.family << ": " << x << ", " << y;
    }
}

/// Luma grows by one ten-bit step from pixel to pixel. The overlay is invisible, but below it, luma must not
/// be rounded to eight bits.
TEST(FrameComposer, KeepsTenBitPrecisionUnderOverlays) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface &video = bed.Keep(bed.Make(kWidth, kHeight, P010)),
                     &target = bed.Keep(bed.Make(kWidth, kHeight, P010));
        const auto sampleAt = [&](VideoSurface& surface, size_t plane, uint32_t x, uint32_t y) {
            return bed.At(surface, plane, 2 * x, y) | bed.At(surface, plane, 2 * x + 1, y) << 8;
        };
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight / (plane + 1); ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const uint32_t word = (plane == 0 ? 400 + x : 512) << 6;  // ten bits at the top of 16
                    bed.Row(video, plane, y)[2 * x] = std::byte(word);
                    bed.Row(video, plane, y)[2 * x + 1] = std::byte(word >> 8);
                }
        FrameStream invisible = Show(bed.Plane(kRed), {0, 0, kWidth, 16});
        invisible.alpha = 0.0f;
        const std::vector streams{Show(video, kAll), invisible};
        FrameComposer composer(bed.device);
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        for (uint32_t x = 0; x < kWidth; ++x)
            EXPECT_NEAR(sampleAt(target, 0, x, 8) >> 6, 400 + x, 1) << chip.family << ", " << x;
    }
}

/// While the GPU reads protected pictures, it may write to protected surfaces only. So graphics that are
/// converted for a frame with a protected video become protected, too. Unprotected videos are deinterlaced in
/// a separate submission, and stay unprotected.
TEST(FrameComposer, ProtectsConvertedGraphicsOfProtectedFrames) {
    FrameBed bed;
    OwnedSurface guarded;
    ASSERT_EQ(CreateSurface(bed.device, guarded, kWidth, kHeight, NV12,
                            {.flags = SurfaceRequest::kProtected | SurfaceRequest::kUseHeapType}),
              Status::Ok);
    for (const bool hasProtected : {false, true}) {
        // An interlaced video, one that may be protected, and graphics in another RGB range than the frame's.
        std::vector streams{Show(bed.Video(99), kAll), Show(bed.Video(99), kAll)};
        if (hasProtected) streams[1].views[0].surface = guarded.get();
        streams[0].fields = HostSampleFormat::EvenFieldFirst;
        streams.push_back(Show(bed.Plane(kRed), kAll));
        streams[2].colors = PictureColors{.isStudio = true};
        VideoSurface& target = bed.Target();
        const ComposedFrame frame{.outputs = {&target}, .streams = streams};
        std::array<StreamProcess, 3> processes{StreamProcess(bed.device), StreamProcess(bed.device),
                                               StreamProcess(bed.device)};
        // Prepare the interlaced video and the graphics: both are converted to a new surface.
        for (const size_t stream : {0u, 2u}) {
            const bool isProtected = hasProtected && stream == 2;
            const VideoSurface* const given = streams[stream].views[0].surface;
            EXPECT_EQ(StreamProcess::WorksOnProtected(*given, frame), isProtected);
            EXPECT_EQ(processes[stream].Prepare(streams[stream], 0, frame, FactsOf(frame, bed.device)),
                      Status::Ok);
            EXPECT_NE(streams[stream].views[0].surface, given);
            EXPECT_EQ(streams[stream].views[0].surface->IsProtected(), isProtected);
        }
    }
}

/// Rotated pictures are drawn separately: over what the target contains, or over the frame's background if
/// there is one.
TEST(FrameComposer, BlendsRotatedPicturesWithTheTargetsContents) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus)
        for (const SurfaceFormat format : {ARGB8888, NV12}) {
            FrameBed bed(chip);
            VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, format));
            FrameComposer composer(bed.device);
            for (const uint8_t oldGrey : {235, 16, 126}) {  // of the target, before the frame
                // Y with neutral U and V, or equal red, green and blue.
                const uint32_t color = format == NV12 ? oldGrey << 16 | 0x8080u : 0x10101u * oldGrey;
                EXPECT_EQ(FillSurface(target, color), Status::Ok);
                std::vector streams{Show(bed.Plane(kWhite), {0, 0, 16, 16}),
                                    Show(bed.Plane(kBlack), {32, 0, 48, 16})};
                streams[1].rotation = 90;
                streams[1].alpha = 0.5f;
                const int black = format == NV12 ? 16 : 0, white = format == NV12 ? 235 : 255;
                ComposedFrame frame{.outputs = {&target}, .target = kAll, .streams = streams};
                // Translucent black over the target's contents, and then over a white background.
                for (const int below : {int{oldGrey}, white}) {
                    EXPECT_EQ(composer.ComposeFrame(frame), Status::Ok);
                    // Luma, or blue, of a pixel under the rotated picture.
                    EXPECT_NEAR(bed.At(target, 0, format == NV12 ? 40 : 160, 8), (below + black) / 2, 2)
                        << chip.family;
                    frame.background = {{1, 1, 1}};
                }
            }
        }
}

/// Players leave a menu above the video after it has faded out. It must not cost any draws.
TEST(FrameComposer, SkipsFullyTransparentOverlays) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        FrameBed bed(chip);
        VideoSurface& target = bed.Keep(bed.Make(kWidth, kHeight, NV12));
        std::vector streams{Show(bed.Video(235), kAll), Show(bed.Plane(kRed), {8, 8, 40, 40})};
        FrameComposer composer(bed.device);
        const auto countPrograms = [&](std::span<const FrameStream> shown) {
            size_t programs = 0;
            const ProgramWatch watch(bed.bed, [&](const RawProgram&) { ++programs; });
            const ComposedFrame frame{.outputs = {&target}, .target = kAll, .streams = shown};
            EXPECT_EQ(composer.ComposeFrame(frame), Status::Ok);
            return programs;
        };
        streams[1].alpha = 0;
        EXPECT_EQ(countPrograms(streams), countPrograms({streams.data(), 1})) << chip.family;
        EXPECT_EQ(bed.At(target, 0, 20, 20), 235);
        // If the invisible graphics are the lowest layer, they still hide the frame's old contents: the white
        // video becomes black.
        std::swap(streams[0], streams[1]);
        streams.pop_back();
        EXPECT_EQ(composer.ComposeFrame({.outputs = {&target}, .target = kAll, .streams = streams}),
                  Status::Ok);
        EXPECT_EQ(bed.At(target, 0, 20, 20), 16);
    }
}

/// The composer reuses what it has prepared for the frame before. Each frame must look like that of a new
/// composer.
TEST(FrameComposer, ShowsNothingOfEarlierFramesWhenStreamsChange) {
    for (const sim::Chip& chip : kDrawingAndComputingGpus) {
        SCOPED_TRACE(chip.family);
        FrameBed bed(chip);
        // A video, a red overlay, and variants of both that differ in a single property.
        const FrameStream video = Show(bed.Video(235), kAll), red = Show(bed.Plane(kRed), {8, 8, 24, 24}),
                          outside = Show(bed.Plane(kRed), {64, 0, 90, 20});
        FrameStream moved = red, translucent = red, blue = red, grey = video, rotated = red;
        moved.destination = {32, 8, 48, 24};
        translucent.alpha = 0.5f;
        blue.views[0].surface = &bed.Plane(kBlue);
        grey.views[0].surface = &bed.Video(126, YUY2);
        rotated.rotation = 90;
        const std::vector<std::vector<FrameStream>> frames{{video, red},
                                                           {video, red},
                                                           {video},
                                                           {video, moved},
                                                           {video, translucent},
                                                           {video, blue},
                                                           {video, rotated},
                                                           {grey, red},
                                                           {red},
                                                           {},
                                                           {outside},
                                                           {video, red},
                                                           {red, outside},
                                                           {video, moved, translucent, blue, red}};
        FrameComposer composer(bed.device);
        for (size_t i = 0; i < frames.size(); ++i) {
            VideoSurface &target = bed.Target(), &alone = bed.Target();  // `alone`: drawn by a new composer
            ComposedFrame frame{.outputs = {&target},
                                .target = kAll,
                                .background = ComposedFrame::Background{},
                                .streams = frames[i]};
            EXPECT_EQ(composer.ComposeFrame(frame), Status::Ok) << i;
            frame.outputs = {&alone};
            EXPECT_EQ(FrameComposer(bed.device).ComposeFrame(frame), Status::Ok) << i;
            for (uint32_t y = 0; y < kHeight; y += 4)
                for (uint32_t x = 0; x < kWidth; x += 4)
                    ASSERT_EQ(bed.PixelAt(target, x, y), bed.PixelAt(alone, x, y))
                        << i << ": " << x << ", " << y;
            // Only a video reaches this pixel. Without one, the black background is seen.
            const bool hasVideo = !frames[i].empty() && frames[i][0].IsVideo();
            EXPECT_EQ(bed.PixelAt(target, 60, 44) == kBlack, !hasVideo) << i;
        }
    }
}

TEST(FrameComposer, DrawsEachStereoViewToItsOutput) {
    FrameBed bed(sim::kChip130);
    FrameStream stream = Show(bed.Plane(kRed), kAll);
    VideoSurface &blue = bed.Plane(kBlue), &left = bed.Target(), &right = bed.Target();
    stream.views[1] = {&blue, WholeRect(blue)};
    FrameComposer composer(bed.device);
    EXPECT_EQ(composer.ComposeFrame({.outputs = {&left, &right}, .target = kAll, .streams = {&stream, 1}}),
              Status::Ok);
    EXPECT_EQ(bed.PixelAt(left, 30, 20), kRed);
    EXPECT_EQ(bed.PixelAt(right, 30, 20), kBlue);
    // Without an output, there is nothing to draw to.
    EXPECT_EQ(composer.ComposeFrame({.target = kAll, .streams = {&stream, 1}}), Status::Failed);
}

}  // namespace
}  // namespace mmd::frame_composer_test
