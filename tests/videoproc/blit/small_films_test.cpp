#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <numbers>
#include <span>
#include <thread>
#include <utility>
#include <vector>

#include "videoproc/blit/video_process.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/frames/composition_session.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::small_films_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

constexpr uint32_t kWidth = 384, kHeight = 256;
constexpr int kGrey = 126;  // as luma; on RGB targets, (126 - 16) * 255 / 219 = 128

/// Offset of a pixel's luma, or of green in RGB, within its row.
uint32_t LumaByte(SurfaceFormat format, uint32_t x) {
    switch (format) {
        case NV12: return x;
        case P010:
        case UYVY: return 2 * x + 1;
        case YUY2: return 2 * x;
        default: return 4 * x + 1;
    }
}

/// Writes a grey from 0 to 255 to a pixel with components of ten bits, or of half floats.
void SetWideGrey(std::span<std::byte> pixel, SurfaceFormat format, float grey) {
    if (format == RGB2101010) {
        const auto code = static_cast<uint32_t>(std::lround(grey * 1023 / 255));
        const uint32_t word = 3u << 30 | code << 20 | code << 10 | code;
        std::memcpy(pixel.data(), &word, sizeof(word));
        return;
    }
    // Half floats have five bits of exponent, with a bias of 15, and ten bits of fraction.
    int exponent = 0;
    const float part = std::frexp(grey / 255, &exponent);
    const auto half = static_cast<uint16_t>(((exponent + 14) << 10) + std::lround((2 * part - 1) * 1024));
    const std::array<uint16_t, 4> components{half, half, half, 0x3C00};  // 0x3C00 is 1
    std::memcpy(pixel.data(), components.data(), sizeof(components));
}

/// Reads the luma or green of a pixel, in the range from 0 to 255.
float GreyAt(std::span<const std::byte> row, SurfaceFormat format, uint32_t x) {
    if (format == RGB2101010) {
        uint32_t word = 0;
        std::memcpy(&word, &row[4 * x], sizeof(word));
        return static_cast<float>(word >> 10 & 1023) * 255 / 1023;
    }
    if (format == R16G16B16A16F) {
        uint16_t half = 0;
        std::memcpy(&half, &row[8 * x + 2], sizeof(half));
        return 255 * std::ldexp(1 + static_cast<float>(half & 1023) / 1024, (half >> 10) - 15);
    }
    return std::to_integer<uint8_t>(row[LumaByte(format, x)]);
}

struct DownscaleBed : PictureBed {
    explicit DownscaleBed(const sim::Chip& chip) : PictureBed(chip) {}

    /// Draws a grey picture with the values of `lumaAt`.
    template <typename LumaAt>
    void Draw(VideoSurface& picture, const LumaAt& lumaAt) {
        const SurfaceFormat format = picture.GetFormat();
        // Bytes of a pixel with components of more than eight bits, else 0.
        const size_t wide = format == RGB2101010 ? 4 : format == R16G16B16A16F ? 8 : 0;
        for (uint32_t y = 0; y < picture.GetHeight(); ++y) {
            const std::span<std::byte> row = Row(picture, 0, y);
            // Neutral chroma for packed video.
            if (!IsPlainRgb(format)) std::ranges::fill(row, std::byte{128});
            for (uint32_t x = 0; x < picture.GetWidth(); ++x) {
                if (wide != 0) {
                    SetWideGrey(row.subspan(wide * x, wide), format, lumaAt(x, y));
                    continue;
                }
                const auto luma = static_cast<std::byte>(std::lround(lumaAt(x, y)));
                row[LumaByte(format, x)] = luma;
                if (IsWindowRgb(format)) row[4 * x] = row[4 * x + 2] = luma;
            }
            if (IsTwoPlane420(format) && y % 2 == 0)
                std::ranges::fill(Row(picture, 1, y / 2), std::byte{128});
        }
    }
    /// Scales the part `from` of a picture to the whole target.
    Status Show(VideoProcess& process, VideoSurface& target, VideoSurface& picture, const SurfaceRect& from,
                const HdrDescriptions& hdr = {}) {
        BlitParams params{.target = WholeRect(target), .background = kBlackYuv};
        params.hdr = hdr;
        const std::vector<BlitSample> samples{{0, 400, &picture, from, WholeRect(target)}};
        AddSamples(params, samples);
        const Status status = process.Blit(target, params);
        device.MainWriter()->SubmitCommitted();
        return status;
    }
};

/// Only the width is downscaled. The horizontal lines of the photo must keep their values.
TEST(DownscaledVideos, StaySharpAlongAnUnscaledSide) {
    constexpr float kPeriod = 3, kMostError = 2;  // in lines, and in 8-bit steps
    const auto lumaAt = [](uint32_t, uint32_t y) {
        return kGrey + 80 * std::cos(2 * std::numbers::pi_v<float> * static_cast<float>(y) / kPeriod);
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        DownscaleBed bed(chip);
        VideoProcess process(bed.device);
        const OwnedSurface photo = bed.Make(kWidth, kHeight, XRGB8888);
        bed.Draw(*photo, lumaAt);
        for (const uint32_t width : {kWidth / 3, kWidth / 8}) {
            const OwnedSurface target = bed.Make(width, kHeight, XRGB8888);
            ASSERT_EQ(bed.Show(process, *target, *photo, WholeRect(*photo)), Status::Ok);
            for (uint32_t y = 4; y + 4 < kHeight; ++y)
                EXPECT_NEAR(GreyAt(bed.Row(*target, 0, y), XRGB8888, width / 2), lumaAt(0, y), kMostError)
                    << chip.family << ", " << width << ", line " << y;
        }
    }
}

/// The width is downscaled 2:1, and the height enlarged a little. The filter must leave no faint copies of a
/// bright line.
TEST(DownscaledVideos, ShowNoGhostLinesAlongAnEnlargedSide) {
    constexpr uint32_t kHigh = 100, kLine = 50;
    constexpr int kMostError = 3;  // in 8-bit steps
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        DownscaleBed bed(chip);
        VideoProcess process(bed.device);
        const OwnedSurface video = bed.Make(224, kHigh, YUY2), target = bed.Make(110, kHigh + 6, YUY2);
        bed.Draw(*video, [](uint32_t, uint32_t y) { return y == kLine ? 235.0f : 1.0f * kGrey; });
        ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
        const uint32_t line = kLine * (kHigh + 6) / kHigh;  // where the bright line is in the target
        for (uint32_t y = 0; y < kHigh + 6; ++y) {
            if (y + 1 >= line && y <= line + 1) continue;  // the bright line itself
            EXPECT_NEAR(GreyAt(bed.Row(*target, 0, y), YUY2, 55), kGrey, kMostError)
                << chip.family << ", " << y;
        }
    }
}

/// The width is enlarged tenfold while the height is downscaled. The window's edge cuts through a pixel of
/// the video, so the source rectangle begins at half a pixel.
TEST(DownscaledVideos, AreNotShiftedIfCroppedInTheMiddleOfAPixel) {
    constexpr float kStep = 16, kMostError = 3;  // in 8-bit steps: between two pixels, and of the result
    constexpr uint32_t kTimes = 10;
    constexpr SurfaceRect kPart{0.5f, 0, 10.5f, kHeight};
    const auto lumaAt = [](uint32_t x, uint32_t) {
        return 20 + kStep * static_cast<float>(std::min(x, 12u));
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {XRGB8888, NV12}) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface photo = bed.Make(kWidth, kHeight, XRGB8888),
                               target = bed.Make(10 * kTimes, kHeight * 5 / 12, format);
            bed.Draw(*photo, lumaAt);
            ASSERT_EQ(bed.Show(process, *target, *photo, kPart), Status::Ok);
            for (uint32_t x = 0; x < 9 * kTimes; ++x) {
                // The left edge shows the middle of the first pixel, from where the values rise by a step in
                // ten pixels.
                const float light = 20 + kStep * (static_cast<float>(x) + 0.5f) / kTimes;
                EXPECT_NEAR(GreyAt(bed.Row(*target, 0, 50), format, x),
                            format == NV12 ? 16 + light * 219 / 255 : light, kMostError)
                    << chip.family << ", " << x;
            }
        }
}

/// Without an intermediate surface, a single pass has to downscale the picture. Its weights must still add up
/// to 1.
TEST(DownscaledVideos, KeepTheirBrightnessAfterAFailedAllocation) {
    constexpr uint32_t kSize = 100, kLarge = 327;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130})
        for (int refused = 1; refused < 5; ++refused) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface photo = bed.Make(kLarge, kLarge, XRGB8888),
                               target = bed.Make(kSize, kSize, XRGB8888);
            bed.Draw(*photo, [](uint32_t, uint32_t) { return kGrey; });
            bed.bed.faults.FailAllocation(refused);
            const Status status = bed.Show(process, *target, *photo, {0, 0, kLarge, kLarge});
            bed.bed.faults = {};
            // The blit may fail, but a picture that is shown must have the right brightness.
            if (status == Status::Ok) {
                EXPECT_NEAR(GreyAt(bed.Row(*target, 0, 50), XRGB8888, 50), kGrey, 2)
                    << chip.family << ", " << refused;
            }
        }
}

/// Patterns that are finer than the new pixels fade to their mean, wherever they move, instead of shimmering.
TEST(DownscaledVideos, AverageFinePatternsInsteadOfShimmering) {
    struct FormatPair {
        SurfaceFormat from, to;  ///< of the video and the target
        float mostError = 3;     ///< in percent of the range from black to white
    };
    // Unfiltered waves would differ from grey by nearly half of the range.
    constexpr float kFewTaps = 19;  // in percent, for programs with only two or four taps
    const FormatPair formatPairs[] = {{NV12, NV12},
                                      {NV12, XRGB8888},
                                      {P010, P010},
                                      {YUY2, XRGB8888},
                                      {YUY2, YUY2},
                                      {UYVY, UYVY},
                                      {XRGB8888, XRGB8888, kFewTaps},
                                      {ARGB8888, XRGB8888, kFewTaps},
                                      {XRGB8888, ARGB8888, kFewTaps},
                                      {ABGR8888, ABGR8888, kFewTaps},
                                      {RGB2101010, RGB2101010, kFewTaps},
                                      {R16G16B16A16F, R16G16B16A16F, kFewTaps}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const FormatPair& way : formatPairs) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface video = bed.Make(kWidth, kHeight, way.from);
            for (const float ratio : {1.6f, 1.9f, 2.4f, 3.0f, 5.0f, 8.0f, 16.0f}) {
                const auto sizeOf = [&](uint32_t size) {
                    return static_cast<uint32_t>(static_cast<float>(size) / ratio) & ~1u;
                };
                const OwnedSurface target = bed.Make(sizeOf(kWidth), sizeOf(kHeight), way.to);
                // Waves whose period is shorter than a pixel of the target.
                for (const float period : {0.35f, 0.6f, 0.85f}) {
                    // In pixels of the video, the period is `ratio` times as long, but never less than two.
                    const float turns = 2 * std::numbers::pi_v<float> / std::max(period * ratio, 2.0f);
                    bed.Draw(*video, [&](uint32_t x, uint32_t y) {
                        return kGrey + 50 * std::cos(turns * static_cast<float>(x)) +
                               50 * std::cos(turns * static_cast<float>(y) + 1);
                    });
                    ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
                    // Only the mean may be left: grey, which RGB has in full range.
                    const bool toRgb = IsPlainRgb(way.to) && !IsPlainRgb(way.from);
                    const float wanted = toRgb ? (kGrey - 16) * 255.0f / 219 : kGrey;
                    float largestError = 0;
                    constexpr uint32_t kEdge = 3;
                    for (uint32_t y = kEdge; y + kEdge < target->GetHeight(); ++y)
                        for (uint32_t x = kEdge; x + kEdge < target->GetWidth(); ++x) {
                            const float luma = GreyAt(bed.Row(*target, 0, y), way.to, x);
                            largestError = std::max(largestError, std::fabs(luma - wanted));
                        }
                    constexpr float kPercent = 2.19f;  // of the range from 16 to 235
                    EXPECT_LE(largestError / kPercent, way.mostError)
                        << GetSurfaceFormatName(way.from) << " to " << GetSurfaceFormatName(way.to) << " on "
                        << chip.family << ", 1/" << ratio << ", period " << period;
                }
            }
        }
}

/// Programs that convert HDR have only a few taps themselves, so other passes must downscale the video
/// before.
TEST(DownscaledVideos, KeepFineDetailInHdr) {
    constexpr PictureColors kPq{PictureColors::Matrix::Bt2020, /*isStudio=*/true,
                                programs::TransferFunction::Pq};
    constexpr float kPeriod = 4, kContrast = 40;  // in pixels of the target, and in 8-bit steps
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const float ratio : {1.6f, 2.0f, 3.0f, 5.0f}) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const auto sizeOf = [&](uint32_t size) { return static_cast<uint32_t>(size / ratio) & ~1u; };
            const OwnedSurface video = bed.Make(kWidth, kHeight, P010),
                               target = bed.Make(sizeOf(kWidth), sizeOf(kHeight), RGB2101010);
            const float wave =
                2 * std::numbers::pi_v<float> / kPeriod * static_cast<float>(target->GetWidth()) / kWidth;
            // Vertical waves, which have a period of four pixels in the target.
            bed.Draw(*video, [&](uint32_t x, uint32_t) {
                return kGrey + kContrast * std::sin(wave * (static_cast<float>(x) + 0.5f));
            });
            ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video), {.source = kPq, .target = kPq}),
                      Status::Ok);
            // Measure the wave's amplitude in a line of the target. RGB has full range, so it is 255 / 219
            // times the video's.
            // The amplitude is the correlation with a sine, divided by that of the sine with itself.
            float sum = 0, count = 0;
            constexpr uint32_t kEdge = 8;
            for (uint32_t x = kEdge; x + kEdge < target->GetWidth(); ++x) {
                const float place = 2 * std::numbers::pi_v<float> / kPeriod * (static_cast<float>(x) + 0.5f);
                sum += GreyAt(bed.Row(*target, 0, target->GetHeight() / 2), RGB2101010, x) * std::sin(place);
                count += std::sin(place) * std::sin(place);
            }
            const float contrast = sum / count / (kContrast * 255 / 219);
            constexpr float kLeastContrast = 0.83f;  // of the source's
            EXPECT_GE(contrast, kLeastContrast) << chip.family << ", 1/" << ratio;
        }
}

/// In HDR, lamps are many times brighter than white. Filters with negative weights would leave black rings
/// around them.
TEST(DownscaledVideos, ShowNoDarkRingsAroundHdrHighlights) {
    constexpr float kLamp = 20 * 255;  // twenty times as bright as white
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t ratio : {3u, 5u}) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface video = bed.Make(kWidth, kHeight, R16G16B16A16F),
                               target = bed.Make(kWidth / ratio, kHeight / ratio, R16G16B16A16F);
            bed.Draw(*video, [&](uint32_t x, uint32_t y) {
                return std::hypot(x - kWidth / 2.0f, y - kHeight / 2.0f) < 30 ? kLamp : kGrey;
            });
            ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
            // No pixel may be clearly darker than the grey around the lamp.
            for (uint32_t y = 0; y < target->GetHeight(); ++y)
                for (uint32_t x = 0; x < target->GetWidth(); ++x)
                    ASSERT_GE(GreyAt(bed.Row(*target, 0, y), R16G16B16A16F, x), 0.95f * kGrey) << chip.family;
        }
}

/// While one thread shows a video, another one may copy decoded pictures for the CPU, also downscaled.
TEST(DownscaledVideos, LookTheSameWhileAnotherThreadCopiesPictures) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        DownscaleBed bed(chip);
        VideoProcess process(bed.device);
        const OwnedSurface video = bed.MakeNv12(kWidth, kHeight), other = bed.Make(300, 400, NV12),
                           copy = bed.Make(60, 50, NV12), target = bed.Make(64, 48, XRGB8888);
        const auto show = [&] {
            EXPECT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
            const auto bytes = bed.Look(*target).bytes;
            return std::vector<std::byte>(bytes.begin(), bytes.end());
        };
        const std::vector<std::byte> alone = show();
        // Both threads downscale, and need intermediate surfaces for that.
        std::atomic<bool> isDone = false;
        std::thread reader([&] {
            while (!isDone) EXPECT_EQ(BlitSurface(*copy, *other, {.fourTaps = true}), Status::Ok);
        });
        for (int i = 0; i < 60; ++i) EXPECT_TRUE(show() == alone) << chip.family;
        isDone = true;
        reader.join();
    }
}

/// Source rectangles begin between two pixels if a video is partly outside its window, or zoomed.
TEST(DownscaledVideos, StaySharpIfCroppedBetweenTwoPixels) {
    constexpr float kRatio = 2.4f, kWave = 2 * std::numbers::pi_v<float> / 9;
    const std::pair<SurfaceFormat, SurfaceFormat> formatPairs[] = {
        {NV12, NV12}, {NV12, XRGB8888}, {YUY2, XRGB8888}, {XRGB8888, XRGB8888}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto& [from, to] : formatPairs)
            for (const float begin : {0.0f, 20.3f, 20.5f, 20.8f}) {
                SCOPED_TRACE(testing::Message()
                             << GetSurfaceFormatName(from) << " to " << GetSurfaceFormatName(to) << " on "
                             << chip.family << " from " << begin);
                DownscaleBed bed(chip);
                VideoProcess process(bed.device);
                const OwnedSurface video = bed.Make(kWidth, kHeight, from), target = bed.Make(120, 80, to);
                const auto lumaAt = [](float x, float y) {
                    return kGrey + 40 * std::cos(kWave * x) + 40 * std::cos(kWave * y);
                };
                bed.Draw(*video, [&](uint32_t x, uint32_t y) {
                    // A pattern that is too fine for the target and must vanish.
                    const float tooFine = 25 * std::cos(2.3f * static_cast<float>(x + y));
                    return lumaAt(static_cast<float>(x), static_cast<float>(y)) + tooFine;
                });
                const SurfaceRect part{begin, begin, begin + 120 * kRatio, begin + 80 * kRatio};
                ASSERT_EQ(bed.Show(process, *target, *video, part), Status::Ok);
                // Compare each pixel with the coarse waves at its position in the video.
                const auto sourceOf = [&](uint32_t pixel) {
                    return begin + (static_cast<float>(pixel) + 0.5f) * kRatio - 0.5f;
                };
                float largestError = 0;
                for (uint32_t y = 10; y < 70; ++y)
                    for (uint32_t x = 10; x < 110; ++x) {
                        float light = lumaAt(sourceOf(x), sourceOf(y));
                        if (IsPlainRgb(to) && !IsPlainRgb(from)) light = (light - 16) * 255 / 219;
                        const auto shown = std::to_integer<int>(bed.Row(*target, 0, y)[LumaByte(to, x)]);
                        largestError = std::max(largestError, std::fabs(static_cast<float>(shown) - light));
                    }
                // If `begin` were rounded to a whole pixel, the waves would be shifted by 0.2 to 0.5 pixels,
                // and differ by up to 11 to 28. Filters for RGB have fewer taps, so they are less exact.
                constexpr float kErrorOfRgb = 23, kErrorOfVideo = 8;
                EXPECT_LE(largestError, IsWindowRgb(from) ? kErrorOfRgb : kErrorOfVideo);
            }
}

/// Small pictures can still show these waves, but softer filters would reduce them by a quarter. Programs for
/// RGB have only a few taps.
TEST(DownscaledVideos, KeepTheContrastOfTheFinestVisibleWaves) {
    constexpr float kPixels = 2.8f, kSwing = 60;  // the waves' period in the target, and their amplitude
    const std::pair<SurfaceFormat, SurfaceFormat> formatPairs[] = {
        {NV12, NV12}, {NV12, XRGB8888}, {YUY2, XRGB8888}, {XRGB8888, XRGB8888}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto& [from, to] : formatPairs)
            for (const uint32_t ratio : {2u, 4u, 8u}) {
                DownscaleBed bed(chip);
                VideoProcess process(bed.device);
                const OwnedSurface video = bed.Make(kWidth, kHeight, from),
                                   target = bed.Make(kWidth / ratio, kHeight / ratio, to);
                const auto lumaAt = [&](float pixel) {
                    return kGrey + kSwing * std::cos(2 * std::numbers::pi_v<float> / kPixels * pixel);
                };
                // Draw the waves as large as they have to be for this ratio.
                bed.Draw(*video, [&](uint32_t x, uint32_t) {
                    return lumaAt((static_cast<float>(x) + 0.5f) / static_cast<float>(ratio) - 0.5f);
                });
                ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
                const bool toRgb = IsPlainRgb(to) && !IsPlainRgb(from);
                float largestError = 0;
                for (uint32_t x = 6; x + 6 < target->GetWidth(); ++x) {
                    float shown = GreyAt(bed.Row(*target, 0, target->GetHeight() / 2), to, x);
                    if (toRgb) shown = shown * 219 / 255 + 16;
                    largestError = std::max(largestError, std::fabs(shown - lumaAt(static_cast<float>(x))));
                }
                // The share of the amplitude that filters for RGB and for video may lose.
                constexpr float kLostByRgb = 0.31f, kLostByVideo = 0.215f;
                EXPECT_LE(largestError, (IsWindowRgb(from) ? kLostByRgb : kLostByVideo) * kSwing)
                    << GetSurfaceFormatName(from) << " to " << GetSurfaceFormatName(to) << " on "
                    << chip.family << ", 1/" << ratio;
            }
}

/// A bilinear filter would reduce these waves by a fifth.
TEST(DownscaledVideos, KeepTheContrastOfFineWavesIfHardlySmaller) {
    constexpr uint32_t kWidthShown = 288;
    constexpr float kRatio = float{kWidth} / kWidthShown, kSwing = 60;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {NV12, YUY2}) {
            DownscaleBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface video = bed.Make(kWidth, kHeight, format),
                               target = bed.Make(kWidthShown, kHeight * 3 / 4, format);
            // Waves with a period of four pixels, which become three.
            const auto lumaAt = [](float x) {
                return kGrey + kSwing * std::cos(2 * std::numbers::pi_v<float> / 4 * x);
            };
            bed.Draw(*video, [&](uint32_t x, uint32_t) { return lumaAt(static_cast<float>(x)); });
            ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
            float largestError = 0;
            for (uint32_t x = 10; x + 10 < kWidthShown; ++x) {
                const float wanted = lumaAt((static_cast<float>(x) + 0.5f) * kRatio - 0.5f);
                largestError =
                    std::max(largestError, std::fabs(GreyAt(bed.Row(*target, 0, 50), format, x) - wanted));
            }
            constexpr float kMostLost = kSwing / 8;  // a bilinear filter would lose kSwing / 5
            EXPECT_LE(largestError, kMostLost) << GetSurfaceFormatName(format) << " on " << chip.family;
        }
}

/// Composes in a session, as Direct3D 9 players do for graphics layers over videos.
void ComposeInSession(VideoSurface& target, VideoSurface& video) {
    const auto whole = [](const VideoSurface& surface) {
        return CompositionRect{0, 0, int32_t(surface.GetWidth()), int32_t(surface.GetHeight())};
    };
    CompositionSession session(target.Device());
    CompositionOpened opened;
    ASSERT_EQ(session.Open({.flags = CompositionOpening::kDrawsToHostSurfaces}, opened),
              CompositionResult::Ok);
    ASSERT_EQ(session.SetOutput({.target = whole(target)}, &target), CompositionResult::Ok);
    CompositionStreams streams{.count = 1};
    streams.views[0][0] = {.flags = CompositionStream::kHasColors,
                           .surface = 1,  // any handle but 0, as `SetStreams` gets the surface itself
                           .source = whole(video),
                           .destination = whole(target),
                           .matrix = 1};  // BT.601
    std::array<VideoSurface*, 1> surfaces{&video};
    ASSERT_EQ(session.SetStreams(streams, 0, surfaces), CompositionResult::Ok);
    ASSERT_EQ(session.Blit({}), CompositionResult::Ok);
}

/// RGB targets can show chroma as finely as luma. If a downscaled video was first converted to a small NV12
/// picture, half of its chroma would be lost. That holds for blits, for the compositor, and for composition
/// sessions.
TEST(DownscaledVideos, KeepFineChromaDetailOnRgbTargets) {
    enum class Method : uint8_t { Blit, Composed, InSession };
    constexpr float kWave = 2 * std::numbers::pi_v<float> / 12, kSwing = 25;
    // Old size by new, horizontally and vertically. Some windows downscale videos in one direction only.
    constexpr std::pair<float, float> kRatios[] = {{1.6f, 1.6f}, {3.2f, 3.2f}, {0.8f, 3.2f}, {3.2f, 0.8f}};
    const auto redAt = [](float x, float y) { return kSwing * (std::cos(kWave * x) + std::cos(kWave * y)); };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {NV12, P010, YUY2, UYVY})
            for (const auto& [across, down] : kRatios)
                for (const Method way : {Method::Blit, Method::Composed, Method::InSession}) {
                    // UYVY can only be read by blits, on GPUs that draw.
                    const bool isKnown = format != UYVY || (way == Method::Blit && chip.family < 143);
                    if (!isKnown) continue;
                    DownscaleBed bed(chip);
                    const OwnedSurface video = bed.Make(kWidth, kHeight, format),
                                       target = bed.Make(static_cast<uint32_t>(kWidth / across),
                                                         static_cast<uint32_t>(kHeight / down), XRGB8888);
                    bed.Draw(*video, [](uint32_t, uint32_t) { return kGrey; });
                    // Write the waves to V, which reds depend on. `lines` share a chroma sample. `pair` is
                    // the number of bytes from one V to the next, and `byte` the offset of the first.
                    const bool isPacked = IsPacked(format);
                    const uint32_t lines = isPacked ? 1 : 2, pair = format == NV12 ? 2 : 4,
                                   byte = format == NV12   ? 1
                                          : format == UYVY ? 2
                                                           : 3;
                    for (uint32_t y = 0; y < kHeight / lines; ++y)
                        for (uint32_t x = 0; x < kWidth / 2; ++x)
                            bed.Row(*video, isPacked ? 0 : 1, y)[pair * x + byte] = std::byte(std::lround(
                                128 + redAt(2 * static_cast<float>(x) + (isPacked ? 0.5f : 1),
                                            (static_cast<float>(y) + 0.5f) * static_cast<float>(lines))));
                    // Scale the whole video to the target.
                    if (way == Method::InSession) {
                        ComposeInSession(*target, *video);
                    } else if (way == Method::Composed) {
                        const FrameLayer layer{.kind = FrameLayer::Kind::Video,
                                               .surface = video.get(),
                                               .source = WholeRect(*video),
                                               .destination = WholeOf(*target)};
                        ASSERT_EQ(FrameComposer(bed.device).Compose({&layer, 1}, *target), Status::Ok);
                    } else {
                        VideoProcess process(bed.device);
                        ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
                    }
                    // Compare red with the exact waves. By BT.601, V counts 1.402 times for red, and it has a
                    // range of 224 values.
                    float largestError = 0;
                    for (uint32_t y = 6; y + 6 < target->GetHeight(); ++y)
                        for (uint32_t x = 6; x + 6 < target->GetWidth(); ++x) {
                            const float red = redAt((static_cast<float>(x) + 0.5f) * across,
                                                    (static_cast<float>(y) + 0.5f) * down);
                            const float wanted = (kGrey - 16) * 255.0f / 219 + red * 1.402f * 255 / 224;
                            largestError = std::max(
                                largestError,
                                std::fabs(static_cast<float>(bed.At(*target, 0, 4 * x + 2, y)) - wanted));
                        }
                    // At most 30 % of the waves' amplitude: two waves, which red amplifies by 1.402 * 255 /
                    // 224.
                    EXPECT_LE(largestError, 0.3f * 2 * kSwing * 1.6f)
                        << GetSurfaceFormatName(format) << " on " << chip.family << ", 1/" << across
                        << " x 1/" << down
                        << (way == Method::Blit       ? ""
                            : way == Method::Composed ? ", composed"
                                                      : ", in a session");
                }
}

/// A window across several displays enlarges the video's width and downscales its height. An intermediate
/// surface for two steps would have to be wider than any surface can be. Fine lines must still be averaged.
TEST(DownscaledVideos, AverageFineLinesOnVeryWideTargets) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        DownscaleBed bed(chip);
        const OwnedSurface video = bed.Make(kWidth, kHeight, NV12), target = bed.Make(9000, 50, XRGB8888);
        // One bright line in three, with grey as their mean.
        bed.Draw(*video, [](uint32_t, uint32_t y) { return kGrey + (y % 3 == 0 ? 100 : -50); });
        VideoProcess process(bed.device);
        ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
        for (uint32_t y = 5; y < 45; ++y)
            EXPECT_NEAR(bed.At(*target, 0, 4 * 4500 + 1, y), (kGrey - 16) * 255 / 219, 8)
                << chip.family << ", " << y;
    }
}

/// Only one column of a video is visible if it's nearly outside its window.
TEST(DownscaledVideos, ReadOnlyTheirSourceRectangleForASingleColumn) {
    constexpr uint32_t kLines = 100;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {NV12, P010, YUY2}) {
            DownscaleBed bed(chip);
            const OwnedSurface video = bed.Make(kWidth, kHeight, format),
                               target = bed.Make(1, kLines, XRGB8888);
            // Grey in the source rectangle and next to it, and bright elsewhere.
            bed.Draw(*video, [](uint32_t x, uint32_t y) { return x < 4 && y < kLines + 4 ? kGrey : 230; });
            const FrameLayer layer{.kind = FrameLayer::Kind::Video,
                                   .surface = video.get(),
                                   .source = {0, 0, 2, kLines},
                                   .destination = WholeOf(*target)};
            ASSERT_EQ(FrameComposer(bed.device).Compose({&layer, 1}, *target), Status::Ok);
            for (const uint32_t line : {0u, kLines / 2, kLines - 1})
                EXPECT_NEAR(bed.At(*target, 0, 1, line), (kGrey - 16) * 255 / 219, 2)
                    << GetSurfaceFormatName(format) << " on " << chip.family << ", " << line;
        }
}

/// Instead, the library uses filters that need no further surfaces, although these skip some of the pixels.
TEST(DownscaledVideos, AreStillShownAfterAFailedAllocation) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {NV12, YUY2, XRGB8888, RGB2101010, R16G16B16A16F})
            // Another surface can't be created each time, until the blit needs so few that the planned
            // failure is `left`.
            for (int refused = 0, left = 0; left == 0; ++refused) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << refused);
                DownscaleBed bed(chip);
                VideoProcess process(bed.device);
                const SurfaceFormat shown = IsRgb(format) ? format : XRGB8888;
                const OwnedSurface video = bed.Make(100, 80, format), target = bed.Make(20, 16, shown);
                bed.Draw(*video, [](uint32_t, uint32_t) { return kGrey; });
                bed.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/refused);
                ASSERT_EQ(bed.Show(process, *target, *video, WholeRect(*video)), Status::Ok);
                left = bed.bed.faults.TakeFailure(sim::Callback::CreateResource);
                const float wanted = IsRgb(format) ? kGrey : (kGrey - 16) * 255.0f / 219;
                EXPECT_NEAR(GreyAt(bed.Row(*target, 0, 8), shown, 10), wanted, 1);
            }
}

/// U grows to the right, V downwards. The source rectangle also begins between pixels.
TEST(DownscaledVideos, ShowNoChromaShiftForAnySitingOrCropping) {
    // U or V at a distance from the left or upper edge, in pixels.
    const auto chromaAt = [](float pixel) { return 19.5f + pixel / 2; };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto from : {ChromaSiting::Middle, ChromaSiting::Left})
            for (const auto to : {ChromaSiting::Middle, ChromaSiting::Left})
                for (const SurfaceRect& part :
                     {SurfaceRect{0, 0, kWidth, kHeight}, {37, 21, 357, 211}, {8.4f, 6.7f, 359.3f, 203}}) {
                    DownscaleBed bed(chip);
                    VideoProcess process(bed.device);
                    const OwnedSurface video = bed.Make(kWidth, kHeight, NV12),
                                       target = bed.Make(50, 30, NV12);
                    video->SetChromaSiting(from);
                    target->SetChromaSiting(to);
                    const auto siteOf = [](ChromaSiting siting) {
                        return siting == ChromaSiting::Left ? 0.5f : 1.0f;  // from the first pixel's edge
                    };
                    bed.Draw(*video, [](uint32_t, uint32_t) { return kGrey; });
                    for (uint32_t y = 0; y < kHeight / 2; ++y)
                        for (uint32_t x = 0; x < kWidth / 2; ++x) {
                            const auto row = bed.Row(*video, 1, y);
                            row[2 * x] =
                                std::byte(std::lround(chromaAt(2 * static_cast<float>(x) + siteOf(from))));
                            row[2 * x + 1] = std::byte(std::lround(chromaAt(2 * static_cast<float>(y) + 1)));
                        }
                    ASSERT_EQ(bed.Show(process, *target, *video, part), Status::Ok);
                    // Each sample must have the value that belongs to its position in the video.
                    const float stepX = (part.right - part.left) / 50, stepY = (part.bottom - part.top) / 30;
                    for (const uint32_t place : {4u, 7u, 10u}) {
                        const float first = 2 * static_cast<float>(place);
                        EXPECT_NEAR(bed.At(*target, 1, 2 * place, 7),
                                    chromaAt(part.left + (first + siteOf(to)) * stepX), 1.2f)
                            << chip.family << ", " << part.left << ", " << from.right << " to " << to.right;
                        EXPECT_NEAR(bed.At(*target, 1, 21, place), chromaAt(part.top + (first + 1) * stepY),
                                    1.2f)
                            << chip.family << ", " << part.top;
                    }
                }
}

}  // namespace
}  // namespace mmd::small_films_test
