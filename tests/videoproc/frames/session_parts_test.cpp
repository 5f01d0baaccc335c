#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

#include "videoproc/compose/frame_bed.h"
#include "videoproc/frames/composition_session.h"

namespace mmd::session_parts_test {
namespace {

using enum SurfaceFormat;
using Stream = CompositionStream;

constexpr int kSide = 48;

/// The value of a linear gradient at a point.
double GreyAt(double x, double y) { return 80 + 1.5 * x + 0.75 * y; }

/// Draws the gradient inside `part`, and fills everything around it with the value `bar`. Chroma is neutral.
VideoSurface& MakePicture(FrameBed& bed, SurfaceFormat format, const CompositionRect& part, int bar) {
    VideoSurface& picture = bed.Keep(bed.Make(kSide, kSide, format));
    const uint32_t pixel = format == XRGB8888 ? 4 : format == YUY2 ? 2 : 1;  // bytes
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
            const bool isInside = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
            const auto row = bed.Row(picture, 0, uint32_t(y)).subspan(uint32_t(x) * pixel, pixel);
            std::ranges::fill(row, std::byte(isInside ? int(std::lround(GreyAt(x, y))) : bar));
            if (format == YUY2) row[1] = std::byte{128};
            if (format == NV12) bed.Row(picture, 1, uint32_t(y / 2))[uint32_t(x)] = std::byte{128};
        }
    return picture;
}

/// The coordinate in the source rectangle (`begin` to `end`) that a pixel of the destination rectangle
/// (`first` to `last`) shows. Outside the source rectangle, its edge pixels are repeated.
double SourceOf(int pixel, int first, int last, int begin, int end) {
    const double place = begin + (pixel - first + 0.5) * (end - begin) / (last - first) - 0.5;
    return std::clamp(place, double(begin), end - 1.0);
}

/// Shows a gradient at random positions, also partly outside the frame. Around the source rectangle, the
/// picture is black or white, which must not bleed in.
TEST(CompositionSession, ReadsNothingOutsideTheSourceRectangles) {
    constexpr int kWidth = FrameBed::kWidth, kHeight = FrameBed::kHeight, kFrames = 8;
    std::mt19937 random(31);
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146})
        for (const SurfaceFormat format : {NV12, YUY2, XRGB8888}) {
            const bool isVideo = format != XRGB8888;
            // The denoiser, which would change the gradient, is off.
            FrameBed bed(sim::HostDescription{.chip = chip, .settings = {{"CmMode_Denoise", "0"}}});
            VideoSurface& target = bed.Target();
            CompositionSession session(bed.device);
            CompositionOpened opened;
            ASSERT_EQ(session.Open({.flags = CompositionOpening::kDrawsToHostSurfaces}, opened),
                      CompositionResult::Ok);
            for (int frame = 0; frame < kFrames; ++frame) {
                // Choose a source rectangle that divides no chroma sample. `columns` and `lines` share one.
                const int columns = isVideo ? 2 : 1, lines = format == NV12 ? 2 : 1;
                const auto begin = [&](int step) {  // in half of all cases the picture's edge
                    return step * std::max(pick(-6, 6), 0);
                };
                CompositionRect part{begin(columns), begin(lines)};
                part.right = part.left + columns * pick(4, 17);
                if (pick(0, 2) == 0) part.left = 0, part.right = kSide;  // the full width
                part.bottom = part.top + lines * pick(4, 17);
                // Choose the destination, and compose the frame.
                CompositionRect to{pick(-30, 30), pick(-30, 20)};
                to.right = to.left + pick(20, 100);
                to.bottom = to.top + pick(20, 100);
                SCOPED_TRACE(testing::Message() << "GPU family " << chip.family << ", "
                                                << GetSurfaceFormatName(format) << ", frame " << frame);

                CompositionStreams streams{.count = 1};
                streams.views[0][0] = {.kind = isVideo ? Stream::kMainVideo : Stream::kPlane,
                                       .surface = 1,  // any handle but 0
                                       .source = part,
                                       .destination = to};
                std::array surfaces{&MakePicture(bed, format, part, /*bar=*/frame % 2 == 0 ? 16 : 235)};
                ASSERT_EQ(session.SetOutput({.target = {0, 0, kWidth, kHeight}}, &target),
                          CompositionResult::Ok);
                ASSERT_EQ(session.SetStreams(streams, 0, surfaces), CompositionResult::Ok);
                ASSERT_EQ(session.Blit({}), CompositionResult::Ok);
                // Each visible pixel must have the gradient's value. Video has luma from 16 to 235.
                for (int y = std::max(to.top, 0); y < std::min(to.bottom, kHeight); ++y)
                    for (int x = std::max(to.left, 0); x < std::min(to.right, kWidth); ++x) {
                        const double grey = GreyAt(SourceOf(x, to.left, to.right, part.left, part.right),
                                                   SourceOf(y, to.top, to.bottom, part.top, part.bottom));
                        ASSERT_NEAR(bed.PixelAt(target, uint32_t(x), uint32_t(y))[1],
                                    isVideo ? (grey - 16) * 255 / 219 : grey, 2)
                            << x << ", " << y;
                    }
            }
        }
}

/// Hosts may ask the library to downscale a large video before it is composed (`kIsReduced`). That includes
/// the black bars outside its source rectangle, which must not bleed in.
TEST(CompositionSession, BlackBarsDoNotBleedIntoDownscaledVideos) {
    constexpr int kWidth = 1000, kHeight = 1000;
    // The source rectangle, without the bars, and the destination, of which the frame shows the upper left
    // corner.
    constexpr CompositionRect kPart{0, 202, kWidth, 798}, kTo{0, 0, kWidth, 2 * kHeight};
    FrameBed bed(sim::kChip130);
    VideoSurface &video = bed.Keep(bed.Make(kWidth, kHeight, NV12)), &target = bed.Target();
    for (int y = 0; y < kHeight; ++y) {
        const bool isBar = y < kPart.top || y >= kPart.bottom;
        std::ranges::fill(bed.Row(video, 0, uint32_t(y)), std::byte(isBar ? 16 : 126));
        std::ranges::fill(bed.Row(video, 1, uint32_t(y / 2)), std::byte{128});
    }
    CompositionSession session(bed.device);
    CompositionOpened opened;
    ASSERT_EQ(session.Open({.flags = CompositionOpening::kDrawsToHostSurfaces}, opened),
              CompositionResult::Ok);
    ASSERT_EQ(session.SetOutput({.target = kTo}, &target), CompositionResult::Ok);
    CompositionStreams streams{.count = 1};
    streams.views[0][0] = {.moreFlags = Stream::kIsReduced,
                           .surface = 1,  // any handle but 0
                           .source = kPart,
                           .destination = kTo};
    std::array surfaces{&video};
    ASSERT_EQ(session.SetStreams(streams, 0, surfaces), CompositionResult::Ok);
    ASSERT_EQ(session.Blit({}), CompositionResult::Ok);
    for (uint32_t y = 0; y < FrameBed::kHeight; ++y)
        EXPECT_NEAR(bed.PixelAt(target, 9, y)[1], 128, 1) << "line " << y;  // luma 126 in full range
}

}  // namespace
}  // namespace mmd::session_parts_test
