#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <optional>
#include <span>
#include <thread>
#include <tuple>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/processor_application.h"
#include "mmd/event_records.h"
#include "platform/clock.h"
#include "power/event_dispatcher.h"
#include "support/driver_clocks.h"
#include "support/failing_heap.h"
#include "support/tweak_tool.h"

namespace mmd::processor_frames_test {
namespace {

// Most pictures here have a single colour, so a test reads one pixel or sample: `Row(0, 20)[20]` is byte 20
// in line 20 of plane 0, which has luma or whole pixels. Plane 1 of NV12 and P010 has Cb and Cr in turn.
// `sim::Fill` takes 0xYYUUVV for YUV formats. Layers are RGB pictures above a video, such as subtitles. A
// layer whose bytes are all 0 is transparent, so the video must look as without it.
//
// `Blit` returns 0 for success. `SetAlpha` also makes the alpha channel of a layer's pixels count, so many
// tests call it with 1. `SetAutoProcessing` allows the features that the user has chosen. A `Color` has blue
// first.
//
// Videos have studio range unless a test says otherwise: a luma Y is shown as (Y - 16) * 255 / 219 on RGB
// outputs, so 126 becomes 128. Colour spaces have the numbers of Direct3D 11 (DXGI). GPUs of different
// families draw frames with different shaders, so most tests run on several.
//
// Settings: `CmMode_X` has a bit for each mode in which feature X may run; 0 is off. The three with
// `StaticGamma` are the user's gamma correction, in percent. `DynamicRange` with `CmMode_ColorRange` is the
// user's choice of studio range RGB. If `QMXNextVideoSettings_NA` is 1, `X_ENABLE_DEF` switches features on
// instead of the user's control panel. If `TPActive` is 1, the library also reads the developers' parameters
// that `TweakTool` sets.

using Application = ProcessorApplication;
using Color = Application::Color;
using Table = DxxFunctionTable;
using sim::Callback;

constexpr uint32_t kWidth = Application::kWidth, kHeight = Application::kHeight;
constexpr uint32_t kHdr10 = 1;        // type of HDR metadata
constexpr uint32_t kHalfFloat = 113;  // RGB format with four 16-bit floats for each pixel

// Colour spaces, by their numbers in Direct3D 11. Chroma samples lie at the left of their four pixels, unless
// the name says `Center` or `TopLeft`.
constexpr uint32_t kLinearRgb = 1, kStudioRgb = 2, kFullBt601Center = 5, kBt601 = 6, kFullBt601 = 7,
                   kBt709 = 8, kFullBt709 = 9, kBt2020 = 10, kPqRgb = 12, kStudioPq = 13, kBt2020TopLeft = 15,
                   kBt2020Rgb = 17, kStudioHlg = 18;
// Flags by which older applications describe colours instead. Without the first two, RGB has full range, and
// YUV is BT.601.
constexpr uint32_t kStudioRgbFlag = 0x2, kBt709Flag = 0x4, kStudioYuvFlag = 0x10, kFullYuvFlag = 0x20;

// Modes of the features, for the settings `CmMode_...`.
constexpr const char* kContrastByCurve = "2";     // DynamicContrast, from the second frame on
constexpr const char* kInterpolateVideos = "2";   // FrameRateConv
constexpr const char* kNewerStabilization = "2";  // CameraShake
constexpr const char* kSharpenByKernels = "4";    // DetailEnhance
constexpr const char* kSharpenAfterScaling = "8";
constexpr const char* kImproveHalf = "2";  // DemoMode
constexpr Color kWhite{255, 255, 255}, kBlack{};

/// The user has set a gamma of 220 %, which raises values from 0 to 1 to the power of 1 / 2.2. A luma of 80,
/// or (80 - 16) / 219 = 0.29, becomes 0.57: `kRgbWithGamma` on RGB outputs, and `kLumaWithGamma` on YUV
/// outputs.
const std::vector<std::pair<std::string, std::string>> kUserGamma{
    {"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}, {"CmMode_StaticGamma", "1"}};
constexpr int kRgbWithGamma = 146, kLumaWithGamma = 141;

/// The right and lower edge of rectangles that cover all of a surface, whatever its size.
constexpr int32_t kToTheEnd = 1 << 20;

/// The calls of one callback after the journal's first `first` calls.
std::vector<sim::HostCall> CallsOf(const sim::Journal& journal, Callback callback, size_t first) {
    std::vector<sim::HostCall> found;
    std::copy_if(journal.calls.begin() + std::ptrdiff_t(first), journal.calls.end(),
                 std::back_inserter(found),
                 [&](const sim::HostCall& call) { return call.callback == callback; });
    return found;
}

/// Bars around pictures are black, also after the video has ended and only a graphics layer is left, which
/// keeps its opacity.
TEST(VideoProcessor, FillsTheTargetAroundPicturesWithBlack) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
        const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 0));
        // Both streams lie in the middle of the target rectangle. It leaves out 8 columns at each side of the
        // output, which is white before.
        const HostRect middle{16, 12, 48, 36}, target{8, 0, 56, 48};
        app.Set(&Table::SetTargetRect, kOn, &target);
        for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetDestinationRect, stream, kOn, &middle);
        app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
        // Frames are drawn at full size, or constricted: drawn smaller and then upscaled.
        for (const DxxSize size : {DxxSize{}, DxxSize{32, 24}}) {
            SCOPED_TRACE(size.width);
            app.Set(&Table::SetConstriction, kOn, size);
            for (const std::vector<const Ticket*>& shown :
                 {std::vector{layer}, {video}, {video, layer}, {video, video}}) {
                const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 255);
                EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
                EXPECT_EQ(app.PixelAt(screen, 10, 20), kBlack);
                EXPECT_EQ(app.PixelAt(screen, 4, 20), kWhite) << "beside the target";
                // The video's luma of 126 is a grey of 128. The layer alone is transparent, above black.
                EXPECT_NEAR(app.PixelAt(screen, 30, 20)[1], shown[0] == layer ? 0 : 128, 2);
            }
        }
    }
}

/// Applications describe colours by the number of a colour space, and older ones by flags. The video is red
/// in full range, with the matrix of BT.709.
TEST(VideoProcessor, ShowsFullRangeVideoDescribedByColorSpaceOrByFlags) {
    Application app;
    // Red has a luma of 54, a Cb of 99 and a Cr of 255.
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, 54), screen = app.Surface(sim::kArgb8888, 0);
    for (uint32_t row = 0; row < kHeight / 2; ++row)
        for (uint32_t x = 0; x < kWidth; ++x)
            app.device.View(video).Row(1, row)[x] = std::byte(x % 2 == 0 ? 99 : 255);
    const auto expectRed = [&] {
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
        const Color shown = app.PixelAt(screen, 20, 20);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], i == 2 ? 255 : 0, 2);
    };
    // By colour spaces.
    app.Set(&Table::SetColorSpace, kStream0, kFullBt709);
    app.Set(&Table::SetOutputColorSpace, kSdrRgb);
    expectRed();
    // By flags. None are set for RGB in full range.
    const uint32_t video709 = kFullYuvFlag | kBt709Flag, fullRgb = 0;
    app.Set(&Table::SetColorBits, kStream0, &video709);
    app.Set(&Table::SetOutputColorBits, &fullRgb);
    expectRed();
}

/// A video and partly overlapping layers above it.
TEST(VideoProcessor, AllocatesNoHeapMemoryForRepeatedFramesWithLayers) {
    constexpr int32_t kStreams = 8;  // the video and seven layers
    for (const auto& [chip, isInTiles] : {std::pair{sim::kChip130, false},
                                          {sim::kChip146, false},
                                          {sim::kChip130, true},
                                          {sim::kChip146, true}}) {
        SCOPED_TRACE(testing::Message() << chip.family << (isInTiles ? " in tiles" : ""));
        Application app(chip, Application::kContent, /*rateConversion=*/0, {}, isInTiles);
        const Ticket* const output = app.Output(app.Surface(sim::kXrgb8888, 0));
        const std::array videos{app.Input(app.Surface(sim::kNv12, 90)),
                                app.Input(app.Surface(sim::kNv12, 99))};
        std::vector<DxxProcessorStream> streams(kStreams);
        for (int32_t i = 1; i < kStreams; ++i) {
            const HostRect place{4 * i, 3 * i, 4 * i + 24, 3 * i + 20};
            app.Set(&Table::SetDestinationRect, uint32_t(i), kOn, &place);
            app.Set(&Table::SetAlpha, uint32_t(i), kOn, 0.9f);
            streams[size_t(i)] = {.isEnabled = 1, .input = app.Input(app.Surface(sim::kArgb8888, 200))};
        }
        // The first 20 frames may allocate: surfaces and caches are created for them.
        uint32_t frame = 0;
        const auto show = [&] {
            streams[0] = {.isEnabled = 1, .input = videos[frame % 2]};
            EXPECT_EQ(app.Blit(output, streams, frame++), 0u);
        };
        EXPECT_EQ(CountAllocationsAfterWarmUp(show, /*first=*/20), 0u);
    }
}

/// A video also counts as single if the application passes another stream that is switched off, and if the
/// video is translucent.
TEST(VideoProcessor, ShowsBlackAroundAVideoBesideDisabledStreams) {
    Application app;
    const DxxProcessorStream on{.isEnabled = 1, .input = app.Input(app.Surface(sim::kNv12, 126))}, off{};
    const HostRect middle{16, 12, 48, 36};
    for (const float alpha : {1.0f, 0.5f}) {
        for (const uint32_t stream : {0u, 1u}) {
            app.Set(&Table::SetDestinationRect, stream, kOn, &middle);
            app.Set(&Table::SetAlpha, stream, kOn, alpha);
        }
        for (const std::vector<DxxProcessorStream>& shown : {std::vector{on}, {on, off}, {off, on}}) {
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 255);
            EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
            EXPECT_EQ(app.PixelAt(screen, 10, 20), kBlack);
            // The luma of 126 is a grey of 128, blended with black.
            EXPECT_NEAR(app.PixelAt(screen, 30, 20)[1], 128 * alpha, 2);
        }
    }
}

/// A source rectangle outside the picture, or one with a negative size, shows nothing.
TEST(VideoProcessor, ShowsTheBackgroundForEmptySourceRectangles) {
    constexpr float kRed[]{1, 0, 0, 1};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        app.Set(&Table::SetBackground, /*isYuv=*/0, kRed);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        // Shows the streams, of which the uppermost has this source rectangle, and returns a pixel.
        const auto show = [&](const HostRect& part, const std::vector<const Ticket*>& shown) {
            app.Set(&Table::SetSourceRect, uint32_t(shown.size() - 1), kOn, &part);
            EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
            return app.PixelAt(screen, 4, 20);
        };
        // The whole picture, and a part that begins to the left of it, are shown.
        const Color grey = show({0, 0, kWidth, kHeight}, {video});
        EXPECT_EQ(show({-20, 0, 40, 40}, {video}), grey) << "some of it is there";
        // Right edge left of the left one, bottom above top, both, and parts to the right of and above the
        // picture.
        for (const HostRect& part :
             {HostRect{40, 4, 10, 40}, {10, 40, 40, 4}, {50, 40, 20, 4}, {80, 4, 99, 40}, {4, -9, 40, 0}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << part.left << " " << part.top);
            EXPECT_EQ(show(part, {video}), (Color{0, 0, 255}));
            // As an upper layer, such a stream leaves the video below visible.
            app.Set(&Table::SetSourceRect, kStream0, kOff, &part);
            EXPECT_EQ(show(part, {video, app.Input(app.Surface(sim::kArgb8888, 255))}), grey);
        }
    }
}

TEST(VideoProcessor, DrawsNothingWhenTheTargetRectangleIsEmptyOrOutside) {
    const std::array<float, 4> white{1, 1, 1, 1};
    constexpr HostRect kOutside{100, 0, 120, 48};  // to the right of the output
    constexpr HostRect kWithoutWidth{20, 20, 20, 30}, kCorner{0, 0, 8, 8};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const uint32_t format : {sim::kArgb8888, sim::kNv12}) {
            Application app(chip);
            const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
            const sim::SurfaceHandle screen =
                app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
            std::ranges::fill(app.device.View(screen).Row(0, 20), std::byte{77});
            app.Set(&Table::SetBackground, /*isYuv=*/0, white.data());
            for (const HostRect& target : {kOutside, kWithoutWidth}) {
                app.Set(&Table::SetTargetRect, kOn, &target);
                for (const int32_t hasDestination : {kOff, kOn}) {
                    SCOPED_TRACE(testing::Message() << chip.family << ", " << format << ", " << target.left
                                                    << ' ' << hasDestination);
                    app.Set(&Table::SetDestinationRect, kStream0, hasDestination, &kCorner);
                    for (const size_t streams : {0, 1, 2})
                        EXPECT_EQ(app.Blit(app.Output(screen), std::vector(streams, video)), 0u) << streams;
                }
            }
            // The line has still the value that it was filled with, not the white background.
            for (const std::byte value : app.device.View(screen).Row(0, 20).first(kWidth))
                ASSERT_EQ(value, std::byte{77});
        }
    }
}

TEST(VideoProcessor, ConvertsToTheYuvMatrixAndRangeOfTheOutput) {
    struct Case {
        uint32_t format, from, to;    // format of the picture, and the colour spaces of picture and output
        std::array<int, 3> expected;  // Y, Cb, Cr
        bool isDeep = false;          // the output has ten bits
    };
    // The RGB picture is red. Videos have a luma of 255: white in full range, which is 235 in studio range.
    // In studio range it's brighter than white, and stays as it is.
    constexpr Case kCases[] = {{sim::kArgb8888, kSdrRgb, kBt601, {82, 90, 240}},
                               {sim::kArgb8888, kSdrRgb, kBt709, {63, 102, 240}},
                               {sim::kArgb8888, kSdrRgb, kFullBt601, {76, 85, 255}},
                               {sim::kArgb8888, kSdrRgb, kFullBt709, {54, 99, 255}},
                               {sim::kNv12, kFullBt601, kBt601, {235, 128, 128}},
                               {sim::kNv12, kFullBt601, kBt601, {235, 128, 128}, true},
                               {sim::kNv12, kBt601, kBt601, {255, 128, 128}}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const auto& [format, from, to, expected, isDeep] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << from << " to " << to << ", " << isDeep);
            Application app(chip);
            const sim::SurfaceHandle picture = app.Surface(format, 255),
                                     screen = app.Surface(isDeep ? sim::kP010 : sim::kNv12, 0);
            // Without blue and green, white becomes red.
            if (format == sim::kArgb8888) {
                for (uint32_t y = 0; y < kHeight; ++y)
                    for (uint32_t x = 0; x < kWidth; ++x)
                        app.device.View(picture).Row(0, y)[4 * x] =
                            app.device.View(picture).Row(0, y)[4 * x + 1] = std::byte{};
            }
            app.Set(&Table::SetColorSpace, kStream0, from);
            app.Set(&Table::SetOutputColorSpace, to);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
            const auto at = [&](size_t plane, size_t x) {  // the high byte of 16-bit samples
                const auto row = app.device.View(screen).Row(plane, 10);
                return std::to_integer<int>(row[isDeep ? 2 * x + 1 : x]);
            };
            // Cb and Cr follow each other in plane 1.
            EXPECT_NEAR(at(0, 20), expected[0], 1);
            EXPECT_NEAR(at(1, 20), expected[1], 1);
            EXPECT_NEAR(at(1, 21), expected[2], 1);
        }
    }
}

/// Input and output may each have full or studio RGB, with an alpha channel or without.
TEST(VideoProcessor, ConvertsBlackAndWhiteBetweenFullAndStudioRangeRgb) {
    constexpr struct {
        uint32_t format, from, to;      // format of the output; colour spaces of picture and output
        std::array<int, 2> had, shown;  // the values of black and white, in the picture and in the output
    } kCases[] = {{sim::kArgb8888, kSdrRgb, kStudioRgb, {0, 255}, {16, 235}},
                  {sim::kArgb8888, kStudioRgb, kStudioRgb, {16, 235}, {16, 235}},
                  {sim::kArgb8888, kStudioRgb, kSdrRgb, {16, 235}, {0, 255}},
                  {sim::kNv12, kStudioRgb, kBt601, {16, 235}, {16, 235}},
                  {sim::kNv12, kStudioRgb, kFullBt601Center, {16, 235}, {0, 255}}};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip146})
        for (const auto& [format, from, to, had, shown] : kCases)
            for (const bool hasAlpha : {false, true})
                for (size_t i = 0; i < 2; ++i) {
                    SCOPED_TRACE(testing::Message() << chip.family << ": " << from << " to " << to << ' '
                                                    << hasAlpha << ' ' << had[i]);
                    Application app(chip);
                    app.Set(&Table::SetColorSpace, kStream0, from);
                    app.Set(&Table::SetOutputColorSpace, to);
                    if (hasAlpha) app.Set(&Table::SetAlpha, kStream0, kOn, 1.0f);
                    const sim::SurfaceHandle picture = app.Surface(sim::kArgb8888, uint8_t(had[i])),
                                             screen = app.Surface(format, 99);
                    for (uint32_t y = 0; y < kHeight; ++y)
                        for (uint32_t x = 0; x < kWidth; ++x)
                            // The picture is opaque.
                            app.device.View(picture).Row(0, y)[4 * x + 3] = std::byte(255);
                    EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
                    EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]), shown[i], 1);
                }
}

/// In the full range, white is 1023 in ten bits, which isn't four times the 255 of eight bits.
TEST(VideoProcessor, ConvertsFullRangeWhiteBetweenEightAndTenBits) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [had, wanted] : {std::pair{sim::kNv12, sim::kP010}, {sim::kP010, sim::kNv12}}) {
            Application app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kFullBt709);
            app.Set(&Table::SetOutputColorSpace, kFullBt709);
            const sim::SurfaceHandle target = app.Surface(wanted, 0);
            ASSERT_EQ(app.Blit(app.Output(target), {app.Input(app.Surface(had, 255))}), 0u);
            // P010 has ten bits at the top of 16. All are set in the high byte, 21, and the two highest of
            // the low byte, 20.
            const auto row = app.device.View(target).Row(0, 20);
            EXPECT_EQ(row[21], std::byte{255}) << chip.family;
            if (wanted == sim::kP010) {
                EXPECT_GE(row[20], std::byte{0xC0}) << chip.family;
            }
        }
}

/// The user's colour controls are applied exactly once, whatever other features run and whatever lies over
/// the video.
TEST(VideoProcessor, AppliesTheUsersGammaAndRangeOnceUnderAnyNumberOfLayers) {
    struct Wish {
        std::vector<std::pair<std::string, std::string>> settings;
        int rgb, luma;  // expected for a luma of 80, on RGB and YUV outputs
    };
    const Wish wishes[] = {
        // A gamma of 220 %, together with noise reduction.
        {{{"StaticGamma_ENABLE", "1"},
          {"StaticGamma", "220"},
          {"CmMode_StaticGamma", "1"},
          {"CmMode_Denoise", "1"}},
         kRgbWithGamma,
         kLumaWithGamma},
        // A gamma of 60 %: the luma of 0.29 becomes 0.29 ^ (1 / 0.6) = 0.13.
        {{{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "60"}, {"CmMode_StaticGamma", "1"}}, 33, 44},
        // Studio range RGB, where grey has the same value as its luma.
        {{{"DynamicRange", "1"}, {"CmMode_ColorRange", "1"}}, 80, 80},
        // Studio range RGB with a gamma of 220 %.
        {{{"DynamicRange", "1"},
          {"CmMode_ColorRange", "1"},
          {"StaticGamma_ENABLE", "1"},
          {"StaticGamma", "220"},
          {"CmMode_StaticGamma", "1"}},
         kLumaWithGamma,
         kLumaWithGamma}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const uint32_t format : {sim::kArgb8888, sim::kNv12}) {
            for (const auto& [settings, rgb, luma] : wishes) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << format << ' ' << rgb);
                Application app(chip, Application::kContent, /*rateConversion=*/0, settings);
                const sim::SurfaceHandle screen = app.Surface(format, 0);
                std::vector<const Ticket*> shown{app.Input(app.Surface(sim::kNv12, 80))};
                // Each frame has one more transparent layer.
                for (uint32_t layers = 0; layers < 4; ++layers) {
                    EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
                    EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]),
                                format == sim::kNv12 ? luma : rgb, 2)
                        << layers;
                    shown.push_back(app.Input(app.Surface(sim::kArgb8888, 0)));
                    app.Set(&Table::SetAlpha, layers + 1, kOn, 1.0f);
                }
            }
        }
    }
}

/// The user's gamma curve begins with a straight line, 9 times as steep as without gamma: a luma of 18
/// becomes 9 * (18 - 16) / 219 * 255 = 21 on RGB outputs. The power alone would make 30 of it.
TEST(VideoProcessor, AppliesTheSameGammaNearBlackAtEachVideoSize) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0, kUserGamma);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 18));
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        for (const int32_t width : {64, 32, 50}) {
            const HostRect place{0, 0, width, 48};
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
            EXPECT_EQ(app.Blit(app.Output(screen), {video}), 0u);
            EXPECT_NEAR(app.PixelAt(screen, 20, 20)[0], 21, 1) << chip.family << ' ' << width;
        }
    }
}

/// Four pixels of a 4:2:0 output share a chroma sample, also if they belong to different pictures. With left
/// siting, the pixels on the right contribute a quarter.
TEST(VideoProcessor, BlendsTheSharedChromaSamplesAtEdgesOfRotatedLayers) {
    // The layer begins between the columns 20 and 21, which share the chroma sample 10.
    constexpr int32_t kLeft = 21, kSize = 16;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t quarters : {1u, 2u, 3u}) {
            Application app(chip);
            const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0),
                                     blue = app.Surface(sim::kArgb8888, 255);
            // Without green and red, the white layer becomes blue.
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x)
                    for (size_t i = 1; i < 3; ++i) app.device.View(blue).Row(0, y)[4 * x + i] = {};
            const HostRect place{kLeft, 10, kLeft + kSize, 10 + kSize};
            app.Set(&Table::SetDestinationRect, kStream1, kOn, &place);
            app.Set(&Table::SetRotation, kStream1, kOn, quarters);
            EXPECT_EQ(
                app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 100)), app.Input(blue)}), 0u);
            // Cb is 128 for grey, and 240 for blue.
            const auto blueAt =
                [&](size_t pair) {  // the sample that the columns 2 * `pair` and the next share
                    return std::to_integer<int>(app.device.View(screen).Row(1, 8)[2 * pair]);
                };
            EXPECT_NEAR(blueAt(9), 128, 1) << "only the grey video";
            EXPECT_NEAR(blueAt(10), (3 * 128 + 240) / 4, 2) << chip.family << ' ' << quarters;
            EXPECT_NEAR(blueAt(11), 240, 1) << "only the blue layer";
        }
}

/// The scaled video as a whole would be larger than surfaces can be, but only a part of it is seen.
TEST(VideoProcessor, ShowsRotatedVideosThatAreScaledBeyondTheLargestSurface) {
    // The video is scaled to 20,000 pixels each way around the middle of the output; surfaces have at most
    // 16,384.
    constexpr int32_t kHalf = 10000;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const uint32_t quarters : {1u, 2u, 3u}) {
            Application app(chip);
            const sim::SurfaceHandle video = app.Surface(sim::kNv12, 235),
                                     screen = app.Surface(sim::kArgb8888, 0);
            // After the rotation, this quarter of the video is at the upper left. It's black.
            const uint32_t left = quarters == 1 ? 0 : kWidth / 2, top = quarters == 3 ? 0 : kHeight / 2;
            for (uint32_t y = top; y < top + kHeight / 2; ++y)
                std::ranges::fill(app.device.View(video).Row(0, y).subspan(left, kWidth / 2), std::byte{16});
            const HostRect place{32 - kHalf, 24 - kHalf, 32 + kHalf, 24 + kHalf};
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
            app.Set(&Table::SetRotation, kStream0, kOn, quarters);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
            // The output shows only a part of the gradient between two pixels in the middle of the video:
            // it's darker at the upper left, where the black quarter is.
            constexpr int kVisible = 15;
            EXPECT_LT(app.PixelAt(screen, 4, 4)[1], app.PixelAt(screen, 60, 44)[1] - kVisible)
                << chip.family << ' ' << quarters;
        }
}

/// A video whose colours are linear gradients, so a formula gives the colour at each point: blue changes from
/// the left, red from the top.
struct ColorGradients {
    using Place = std::array<double, 2>;  ///< distance from the upper left corner, to the right and down

    double first, step;  ///< value at the edge, and change for each pixel

    double At(double pixel) const { return first + step * pixel; }
    /// `chroma` is the position of a chroma sample among its four pixels.
    sim::SurfaceHandle Draw(Application& app, uint32_t format, const Place& chroma) const {
        const sim::SurfaceHandle video = app.Surface(format, 128);
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth / 2; ++x)
                for (uint32_t i = 0; i < 2; ++i) {  // Cb, which changes along x, and Cr, along y
                    const double value = At(2 * (i == 0 ? x : y) + chroma[i]);
                    const auto row = app.device.View(video).Row(1, y);
                    const auto deep = uint16_t(std::lround(value * 256));  // for P010, with 16 bits
                    if (format == sim::kP010)
                        std::memcpy(&row[4 * x + 2 * i], &deep, sizeof(deep));
                    else
                        row[2 * x + i] = std::byte(std::lround(value));
                }
        return video;
    }
    /// The point of the video that is seen at a point of the output, after a rotation without scaling.
    Place Shown(const Place& at, uint32_t quarters) const {
        const auto& [x, y] = at;
        // For 0, 90, 180 and 270 degrees clockwise.
        const std::array<Place, 4> video{
            {{x, y}, {y, kHeight - x}, {kWidth - x, kHeight - y}, {kWidth - y, x}}};
        return {At(video[quarters][0]), At(video[quarters][1])};
    }
};

/// Chroma is resampled for the output's siting, however the video is rotated, also if the window is a part of
/// its target.
TEST(VideoProcessor, ResamplesChromaForTheOutputsSitingAtEachRotation) {
    struct Space {
        uint32_t number;
        ColorGradients::Place chroma;
    };
    // The colour spaces of a pair differ only in their chroma siting. Each has its number, and the position
    // of a chroma sample among its four pixels.
    constexpr Space kMiddle{kFullBt601Center, {1, 1}}, kLeft{kFullBt601, {0.5, 1}},
        kWideLeft{kBt2020, {0.5, 1}}, kWideCorner{kBt2020TopLeft, {0.5, 0.5}};
    constexpr std::pair<Space, Space> kPairs[] = {{kLeft, kMiddle},         {kMiddle, kLeft},
                                                  {kLeft, kLeft},           {kWideLeft, kWideCorner},
                                                  {kWideCorner, kWideLeft}, {kWideCorner, kWideCorner}};
    constexpr HostRect kWindow{6, 4, 62, 46};  // a target rectangle that leaves out a border of the output
    constexpr ColorGradients kColors{.first = 40, .step = 2.7};  // up to 40 + 64 * 2.7 = 213
    constexpr int32_t kEdge = 3;  // chroma samples at each edge that aren't compared
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t format : {sim::kNv12, sim::kP010})
            for (const auto& [had, wanted] : kPairs)
                for (uint32_t quarters = 0; quarters < 4; ++quarters)
                    for (const int32_t scale : {1, 2}) {
                        Application app(chip);
                        app.Set(&Table::SetOutputColorSpace, wanted.number);
                        app.Set(&Table::SetColorSpace, kStream0, had.number);
                        app.Set(&Table::SetRotation, kStream0, kOn, quarters);
                        // At half size, the video lies in a window within the output.
                        const bool isPart = scale != 1;
                        if (isPart) app.Set(&Table::SetTargetRect, kOn, &kWindow);
                        // Constricted frames are first drawn to another surface.
                        if (isPart) app.Set(&Table::SetConstriction, kOn, DxxSize{kWidth, kHeight});
                        const int32_t left = isPart ? 10 : 0, top = isPart ? 8 : 0;
                        const int32_t width = int32_t(quarters % 2 != 0 ? kHeight : kWidth) / scale,
                                      height = int32_t(quarters % 2 != 0 ? kWidth : kHeight) / scale;
                        const HostRect place{left, top, left + width, top + height};
                        app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
                        const sim::SurfaceHandle screen = app.Surface(format, 0);
                        EXPECT_EQ(
                            app.Blit(app.Output(screen), {app.Input(kColors.Draw(app, format, had.chroma))}),
                            0u);
                        // Chroma in the wrong place would shift the gradients: all samples would be off by
                        // the same amount. So their mean error is compared, of Cb and of Cr.
                        ColorGradients::Place off{};
                        int count = 0;
                        for (int32_t y = kEdge; y < std::min(height, int32_t(kHeight) - top) / 2 - kEdge; ++y)
                            for (int32_t x = kEdge; x < width / 2 - kEdge; ++x, ++count) {
                                const ColorGradients::Place shown = kColors.Shown(
                                    {(2 * x + wanted.chroma[0]) * scale, (2 * y + wanted.chroma[1]) * scale},
                                    quarters);
                                const auto row = app.device.View(screen).Row(1, uint32_t(top / 2 + y));
                                for (size_t i = 0; i < 2; ++i) {
                                    // Of P010's two bytes, only the second, higher one is read. The first
                                    // would add half a step on average.
                                    const size_t sample = size_t(left + 2 * x) + i;
                                    const bool isDeep = format == sim::kP010;
                                    off[i] += std::to_integer<int>(row[isDeep ? 2 * sample + 1 : sample]) +
                                              (isDeep ? 0.5 : 0) - shown[i];
                                }
                            }
                        // Half a pixel would be a difference of 1.35.
                        for (const double sum : off)
                            EXPECT_NEAR(sum / count, 0, 0.6)
                                << chip.family << (format == sim::kP010 ? " deep: " : ": ") << had.number
                                << " to " << wanted.number << ", turned " << quarters << ", 1/" << scale;
                    }
}

TEST(VideoProcessor, KeepsChromaOfRotatedVideosAlignedOnRgbOutputs) {
    struct Case {
        std::optional<uint32_t> space;  ///< empty: the application sets none
        uint32_t output;                ///< colour space of the output
        ColorGradients::Place chroma;   ///< position of a chroma sample among its four pixels
        double luma, blue, red;  ///< the value for a grey of 128, and the change for each step of chroma
        uint32_t format = sim::kNv12;
    };
    // The last three constants of a case follow from the YUV matrix and its range: a luma of 128 in studio
    // range is a grey of 130.4. Without a colour space, these small videos are BT.601 in studio range. P010
    // has 128 in both bytes of a sample, which is a luma of 128.5.
    constexpr Case kCases[] = {{kFullBt601Center, kSdrRgb, {1, 1}, 128, 1.772, 1.402},
                               {kFullBt601, kSdrRgb, {0.5, 1}, 128, 1.772, 1.402},
                               {kBt2020TopLeft, kBt2020Rgb, {0.5, 0.5}, 130.4, 2.1418, 1.6787},
                               {{}, kSdrRgb, {0.5, 1}, 130.4, 2.0172, 1.596},
                               {{}, kSdrRgb, {0.5, 1}, 131, 2.0172, 1.596, sim::kP010}};
    constexpr ColorGradients kColors{.first = 90, .step = 1.2};  // up to 167, which RGB can still show
    constexpr uint32_t kEdge = 6;                                // pixels at each edge that aren't compared
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const Case& c : kCases)
            for (uint32_t quarters = 0; quarters < 4; ++quarters) {
                Application app(chip);
                app.Set(&Table::SetOutputColorSpace, c.output);
                if (c.space) app.Set(&Table::SetColorSpace, kStream0, *c.space);
                app.Set(&Table::SetRotation, kStream0, kOn, quarters);
                const uint32_t width = quarters % 2 != 0 ? kHeight : kWidth,
                               height = quarters % 2 != 0 ? kWidth : kHeight;
                const HostRect place{0, 0, int32_t(width), int32_t(height)};
                app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
                const sim::SurfaceHandle screen = app.Surface(sim::kXrgb8888, 0);
                EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(kColors.Draw(app, c.format, c.chroma))}),
                          0u);
                // The YUV matrix is inverted to find the chroma of each pixel. Misplaced chroma would be off
                // by the same amount everywhere, so the mean error of Cb and Cr is compared.
                ColorGradients::Place off{};
                int count = 0;
                for (uint32_t y = kEdge; y < std::min(height, kHeight) - kEdge; ++y)
                    for (uint32_t x = kEdge; x < width - kEdge; ++x, ++count) {
                        const ColorGradients::Place shown = kColors.Shown({x + 0.5, y + 0.5}, quarters);
                        const Color pixel = app.PixelAt(screen, x, y);
                        off[0] += 128 + (pixel[0] - c.luma) / c.blue - shown[0];
                        off[1] += 128 + (pixel[2] - c.luma) / c.red - shown[1];
                    }
                // Half a pixel would be a difference of 0.6.
                for (const double sum : off)
                    EXPECT_NEAR(sum / count, 0, 0.3) << chip.family << ": " << c.space.value_or(0)
                                                     << ", format " << c.format << ", turned " << quarters;
            }
}

/// Older applications describe colours by bits. For a small video with standard colours, the bits must not be
/// taken for the number of a colour space.
TEST(VideoProcessor, AppliesTheUsersGammaToVideosDescribedByColorFlags) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0,
                        {{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}});
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 80));
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        for (const uint32_t bits : {kStudioYuvFlag, kStudioYuvFlag | kBt709Flag}) {
            app.Set(&Table::SetColorBits, kStream0, &bits);
            // Some features run from the second frame on, so that one is compared.
            for (int frame = 0; frame < 2; ++frame) EXPECT_EQ(app.Blit(app.Output(screen), {video}), 0u);
            EXPECT_NEAR(app.PixelAt(screen, 20, 20)[0], kRgbWithGamma, 1) << bits;
        }
    }
}

/// The demo mode shows a video with improvements in one half and without them in the other. A dark line
/// separates them in the middle.
TEST(VideoProcessor, SplitsTheScreenInDemoModeWhicheverStreamIsTheVideo) {
    for (const bool isFirst : {true, false}) {
        Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                        {{"CmMode_DemoMode", kImproveHalf}});
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        std::vector<const Ticket*> shown{app.Input(app.Surface(sim::kNv12, 126))};
        // If the video isn't the first stream, a small white picture in the corner is.
        if (!isFirst) shown.insert(shown.begin(), app.Input(app.Surface(sim::kArgb8888, 255)));
        const HostRect corner{0, 0, 8, 8};
        app.Set(&Table::SetDestinationRect, kStream0, isFirst ? kOff : kOn, &corner);
        app.Set(&Table::SetAutoProcessing, isFirst ? kStream0 : kStream1, kOn);
        // Some features run from the second frame on, so that one is examined.
        for (int frame = 0; frame < 2; ++frame) EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
        // The dark line, and the video beside it.
        EXPECT_LT(app.PixelAt(screen, kWidth / 2, 40)[1], 16) << isFirst;
        EXPECT_GT(app.PixelAt(screen, kWidth / 4, 40)[1], 100) << isFirst;
    }
}

/// The result is the same whichever of two videos is the first stream, also if they change their positions.
TEST(VideoProcessor, AppliesTheUsersGammaToTwoVideosInAnyOrder) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0, kUserGamma);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 80));
        const HostRect large{0, 0, 40, 48}, small{40, 0, 64, 48};
        for (const uint32_t largeStream : {0u, 1u}) {
            for (uint32_t i = 0; i < 2; ++i) app.Set(&Table::SetAutoProcessing, i, kOn);
            app.Set(&Table::SetDestinationRect, largeStream, kOn, &large);
            app.Set(&Table::SetDestinationRect, 1 - largeStream, kOn, &small);
            EXPECT_EQ(app.Blit(app.Output(screen), {video, video}), 0u);
            for (const uint32_t x : {10u, 50u})
                EXPECT_NEAR(app.PixelAt(screen, x, 20)[0], kRgbWithGamma, 2)
                    << chip.family << ' ' << largeStream;
        }
    }
}

/// Shows pictures that `makePicture` returns, with a luma of 80, on a YUV output. From frame `firstWithLayer`
/// to the one before `endOfLayer`, a transparent graphics layer lies above them. Fails if the user's gamma
/// isn't applied exactly once to each frame. Some features make a frame of several pictures, some of which
/// had a layer.
template <typename MakePicture>
void ExpectOneGamma(Application& app, uint32_t firstWithLayer, uint32_t endOfLayer, uint32_t frames,
                    MakePicture makePicture) {
    app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
    const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
    const Ticket* const above = app.Input(app.Surface(sim::kArgb8888, 0));
    for (uint32_t frame = 0; frame < frames; ++frame) {
        std::vector<DxxProcessorStream> shown{{.isEnabled = 1, .input = app.Input(makePicture())}};
        if (frame >= firstWithLayer && frame < endOfLayer) shown.push_back({.isEnabled = 1, .input = above});
        EXPECT_EQ(app.Blit(app.Output(screen), shown, frame), 0u);
        EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]), kLumaWithGamma, 2) << frame;
    }
}

TEST(VideoProcessor, AppliesTheUsersGammaOnceToStabilizedVideos) {
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                    {{"StaticGamma_ENABLE", "1"},
                     {"StaticGamma", "220"},
                     {"CmMode_StaticGamma", "1"},
                     {"CameraShake_ENABLE", "1"},
                     {"CmMode_CameraShake", "1"}});
    for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
    ExpectOneGamma(app, /*firstWithLayer=*/2, /*endOfLayer=*/4, /*frames=*/6, [&] {
        const sim::SurfaceHandle video = app.device.CreateSurface({.width = 128, .height = 72});
        sim::Fill(app.device.View(video), {0, 0, kToTheEnd, kToTheEnd}, 0x50'80'80);  // a luma of 80
        return video;
    });
}

/// Pulldown detection, which the developers' parameters switch on, keeps pictures for a while before it shows
/// them: some from before a layer appears are shown under it, and some from under it are shown later.
TEST(VideoProcessor, AppliesTheUsersGammaOnceDuringPulldownDetection) {
    TweakTool tool;
    tool.Set(/*entry=*/0, "FrcWithModel", 1);
    tool.Set(/*entry=*/1, "FindFilm24", 1);
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                    {{"TPActive", "1"},
                     {"StaticGamma_ENABLE", "1"},
                     {"StaticGamma", "220"},
                     {"CmMode_StaticGamma", "1"},
                     {"CmMode_Denoise", "1"}});
    ExpectOneGamma(app, /*firstWithLayer=*/8, /*endOfLayer=*/16, /*frames=*/24,
                   [&] { return app.Surface(sim::kNv12, 80); });
}

/// Skin tones are learnt from statistics of the CPU or the GPU, with the same result. Some hosts let the CPU
/// write only to surfaces that were created for that.
TEST(VideoProcessor, EnhancesSkinTonesEquallyWithCpuAndGpuStatistics) {
    TweakTool tool;
    tool.Set(/*entry=*/0, "ColoursByHue", 1);
    std::array<std::vector<std::byte>, 2> seen;
    for (const bool isOnGpu : {false, true}) {
        tool.Set(/*entry=*/1, "ColorStatisticsOnGpu", isOnGpu);
        Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                        {{"TPActive", "1"}, {"CmMode_FleshtoneEnhance", "1"}, {"CmMode_ColorVibrance", "1"}});
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0), video = app.Surface(sim::kNv12, 0);
        // The whole video has the colour of skin, as Y, Cb and Cr.
        sim::Fill(app.device.View(video), {0, 0, kToTheEnd, kToTheEnd}, 0x6E'75'99);
        // The statistics of a frame change the next ones.
        for (int frame = 0; frame < 4; ++frame)
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u) << isOnGpu;
        const auto row = app.device.View(screen).Row(1, 10);  // chroma
        seen[isOnGpu].assign(row.begin(), row.begin() + kWidth);
    }
    EXPECT_EQ(seen[0], seen[1]);
}

/// Stabilised videos are zoomed and shown some frames later. A layer that comes or goes must not make them
/// jump.
TEST(VideoProcessor, KeepsStabilizedVideosInPlaceWhenALayerAppears) {
    constexpr uint32_t kFilmWidth = 128, kFilmHeight = 72;
    platform::ManualClock clock;
    // Two ways to switch stabilisation on: by the user's choice, and by the default for it. Each GPU gets
    // one.
    struct Case {
        sim::Chip chip;
        std::vector<std::pair<std::string, std::string>> settings;
    };
    for (const auto& [chip, settings] :
         {Case{sim::kChip142, {{"CameraShake_ENABLE", "1"}, {"CmMode_CameraShake", "1"}}},
          Case{sim::kChip130, {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}}}}) {
        std::array<std::vector<int>, 2> seen;
        for (const bool hasLayer : {false, true}) {
            Application app(chip, Application::kContent, /*rateConversion=*/0, settings);
            app.Set(&Table::SetAutoProcessing, kStream0, kOn);
            app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
            const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
            const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 0));
            for (uint32_t frame = 0; frame < 10; ++frame) {
                const sim::SurfaceHandle video =
                    app.device.CreateSurface({.width = kFilmWidth, .height = kFilmHeight});
                sim::Fill(app.device.View(video), {0, 0, kToTheEnd, kToTheEnd}, 0x80'80'80);
                for (uint32_t y = 0; y < kFilmHeight; ++y)
                    for (uint32_t x = 0; x < kFilmWidth; ++x)
                        // A gradient, so a shift would change the value of each pixel. Each frame is
                        // brighter by 6, so a frame shown too early or late would be seen, too.
                        app.device.View(video).Row(0, y)[x] = std::byte(60 + x / 2 + y / 2 + 6 * frame);
                std::vector<const Ticket*> shown{app.Input(video)};
                if (hasLayer && (frame == 6 || frame == 7)) shown.push_back(layer);
                clock.Advance(platform::ms{40});
                EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
                seen[hasLayer].push_back(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]));
            }
        }
        // The video without a layer, and the one with a layer in the frames 6 and 7.
        for (size_t frame = 0; frame < seen[0].size(); ++frame)
            EXPECT_NEAR(seen[0][frame], seen[1][frame], 1) << frame;
    }
}

/// Stabilised photos are zoomed, too. Here two equal ones fade into each other: nothing may move.
TEST(VideoProcessor, KeepsTheSizeOfStabilizedPhotosDuringACrossFade) {
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                    {{"QMXNextVideoSettings_NA", "1"}, {"CameraShake_ENABLE_DEF", "1"}});
    for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
    const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
    std::array<const Ticket*, 2> photos{};
    for (const Ticket*& photo : photos) {
        const sim::SurfaceHandle picture = app.device.CreateSurface({.width = 128, .height = 72});
        sim::Fill(app.device.View(picture), {0, 0, kToTheEnd, kToTheEnd}, 0x80'80'80);
        // A gradient, so another zoom would change the pixel near the corner that is compared.
        for (uint32_t y = 0; y < 72; ++y)
            for (uint32_t x = 0; x < 128; ++x) app.device.View(picture).Row(0, y)[x] = std::byte(40 + x + y);
        photo = app.Input(picture);
    }
    const auto show = [&](const std::vector<const Ticket*>& shown) {
        EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
        return std::to_integer<int>(app.device.View(screen).Row(0, 2)[2]);
    };
    const int before = show({photos[0]});
    for (const float alpha : {0.25f, 0.5f, 0.75f}) {
        app.Set(&Table::SetAlpha, kStream1, kOn, alpha);
        EXPECT_NEAR(show({photos[0], photos[1]}), before, 1) << alpha;
    }
    EXPECT_NEAR(show({photos[1]}), before, 1);
}

/// The user's gamma applies to SDR outputs only. HDR displays show the video's own brightness.
TEST(VideoProcessor, AppliesTheUsersGammaToSdrOutputsButNotToHdrOutputs) {
    struct Case {
        uint32_t space, source;    // colour space and format of the video
        uint32_t display, format;  // colour space and format of the output
        int value;                 // expected luma or grey for a luma of 100
    };
    // Tone mapping shows the HDR video at 0.54 of SDR white, which the gamma raises to 0.75: 192 in RGB, and
    // 179 in YUV. Of the SDR videos, it raises 0.38 to 0.65: 158, or 167 in full range. HDR outputs have the
    // values without gamma: 100 in YUV, which is 98 in RGB, and 86 for an SDR video in PQ.
    constexpr Case kCases[] = {{kStudioPq, sim::kP010, kSdrRgb, sim::kArgb8888, 192},
                               {kStudioPq, sim::kP010, kBt709, sim::kNv12, 179},
                               {kStudioPq, sim::kP010, kStudioPq, sim::kP010, 100},
                               {kBt709, sim::kNv12, kStudioPq, sim::kP010, 86},
                               {kStudioPq, sim::kP010, kPqRgb, sim::kArgb8888, 98},
                               {kBt709, sim::kP010, kBt709, sim::kNv12, 158},
                               {kFullBt601, sim::kNv12, kFullBt601, sim::kNv12, 167}};
    for (const sim::Chip& chip : {sim::kChip135, sim::kChip130, sim::kChip146}) {
        // Family 135 converts no transfer functions.
        const std::span<const Case> all(kCases);
        for (const auto& [space, source, display, format, value] : chip.family == 135 ? all.last(3) : all) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << space << " on " << display);
            Application app(chip, Application::kContent, /*rateConversion=*/0, kUserGamma);
            app.Set(&Table::SetColorSpace, kStream0, space);
            app.Set(&Table::SetOutputColorSpace, display);
            const sim::SurfaceHandle screen =
                app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
            app.ShowAloneAndUnderLayer(screen, app.Surface(source, 100), [&] {
                const auto row = app.device.View(screen).Row(0, 20);
                const size_t at = format == sim::kP010 ? 41 : 40;  // P010 has the higher byte second
                EXPECT_NEAR(std::to_integer<int>(row[at]), value, 2);
            });
        }
    }
}

/// Applications create new processors during playback, for example if the window's size changes.
TEST(VideoProcessor, AppliesTheUsersGammaAfterBeingCreatedAgain) {
    Application app(sim::kChip120, Application::kContent, /*rateConversion=*/0, kUserGamma);
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
    const Ticket* const output = app.Output(screen);
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 80));
    for (int i = 0; i < 3; ++i) {
        sim::StreamComposer processor(app.device, Application::kContent);
        processor.Set(&Table::SetAutoProcessing, kStream0, kOn);
        EXPECT_EQ(processor.Blit(output, {video}), 0u);
        EXPECT_NEAR(app.PixelAt(screen, 20, 20)[0], kRgbWithGamma, 1) << i;
    }
}

/// Shows a video with the luma `video`, and expects the luma `shown` on a YUV output, alone and under a
/// layer.
void ExpectLuma(Application& app, uint8_t video, int shown) {
    const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
    app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kNv12, video), [&] {
        EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[40]), shown, 2);
    });
}

TEST(VideoProcessor, AppliesTheUsersGammaAfterTheApplicationsContrast) {
    constexpr int32_t kPercent = 150;
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0, kUserGamma);
    app.Set(&Table::SetFilter, kStream0, kContrastFilter, kOn, kPercent);
    // The contrast makes 0.44 of 0.29, and the gamma 0.69: 16 + 0.69 * 219.
    ExpectLuma(app, /*video=*/80, /*shown=*/166);
}

/// The first GPUs' gamma programs assume studio range.
TEST(VideoProcessor, AppliesTheUsersGammaToFullRangeVideosOnOldGpus) {
    Application app(sim::kChip110, Application::kContent, /*rateConversion=*/0, kUserGamma);
    for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
    app.Set(&Table::SetColorSpace, kStream0, kFullBt601);
    app.Set(&Table::SetOutputColorSpace, kFullBt601);
    ExpectLuma(app, /*video=*/100, /*shown=*/167);  // 255 * (100 / 255) ^ (1 / 2.2)
}

TEST(VideoProcessor, KeepsBlackAndWhiteOfBt2020VideosWithTheUsersGamma) {
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0, kUserGamma);
    app.Set(&Table::SetColorSpace, kStream0, kBt2020TopLeft);
    app.Set(&Table::SetOutputColorSpace, kBt2020TopLeft);
    const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
    for (const uint8_t luma : {16, 235}) {
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, luma))}), 0u);
        EXPECT_EQ(std::to_integer<int>(app.device.View(screen).Row(0, 20)[40]), int{luma});
        for (const size_t at : {40, 41})  // Cb and Cr
            EXPECT_EQ(std::to_integer<int>(app.device.View(screen).Row(1, 10)[at]), 128) << int{luma};
    }
}

/// Either the user or the application limits RGB to the studio range, where grey has the same value as its
/// luma.
TEST(VideoProcessor, OutputsStudioRangeRgbWhenTheUserOrApplicationAsksForIt) {
    const std::vector<std::pair<std::string, std::string>> limits{{"DynamicRange", "1"},
                                                                  {"CmMode_ColorRange", "1"}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip135, sim::kChip143}) {
        for (const uint32_t space : {kBt709, kBt2020TopLeft}) {
            for (const bool isUsers : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ": " << space << ' ' << isUsers);
                Application app(chip, Application::kContent, /*rateConversion=*/0,
                                isUsers ? limits : decltype(limits){});
                app.Set(&Table::SetColorSpace, kStream0, space);
                if (!isUsers) app.Set(&Table::SetOutputColorSpace, kStudioRgb);
                const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
                app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kNv12, 80),
                                           [&] { EXPECT_NEAR(app.PixelAt(screen, 20, 20)[0], 80, 2); });
            }
        }
    }
}

/// Some GPUs convert the transfer function of the lowest layer only.
TEST(VideoProcessor, ConvertsHdrVideosToStudioRangeRgbWithAndWithoutALayer) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120}) {
        std::vector<int> shown;  // full range without and with the layer, then studio range
        for (const uint32_t rgb : {kSdrRgb, kStudioRgb}) {
            Application app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
            app.Set(&Table::SetOutputColorSpace, rgb);
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
            app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kNv12, 100),
                                       [&] { shown.push_back(app.PixelAt(screen, 20, 20)[0]); });
        }
        // Studio range has 16 for black and 235 for white, full range 0 and 255.
        for (const size_t i : {0, 1}) EXPECT_NEAR(shown[2 + i], 16 + shown[i] * 219 / 255, 1) << chip.family;
    }
}

/// At an alpha of 0.5, a pixel is half as far above black as at 1. Black is 0 on RGB outputs in full range,
/// and 16 in studio range.
TEST(VideoProcessor, BlendsHdrVideosWithBlackAtHalfAlpha) {
    const HostRect middle{16, 12, 48, 36};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120}) {
        for (const auto& [rgb, black] : {std::pair{kSdrRgb, 0}, {kStudioRgb, 16}}) {
            Application app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
            app.Set(&Table::SetOutputColorSpace, rgb);
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &middle);
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 255);
            std::vector<int> shown;  // distance from black, at each alpha
            for (const float alpha : {1.0f, 0.5f}) {
                app.Set(&Table::SetAlpha, kStream0, kOn, alpha);
                EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 100))}), 0u);
                // Around the video, the background is 0 in both ranges: it isn't converted.
                EXPECT_EQ(app.PixelAt(screen, 10, 20), kBlack) << chip.family;
                shown.push_back(app.PixelAt(screen, 30, 20)[0] - black);
            }
            EXPECT_NEAR(shown[1], shown[0] / 2, 1) << chip.family << " range " << rgb;
        }
    }
}

TEST(VideoProcessor, KeepsStudioRangeRgbForTranslucentAndLumaKeyedVideos) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip135, sim::kChip146}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0,
                        {{"DynamicRange", "1"},
                         {"CmMode_ColorRange", "1"},
                         {"StaticGamma_ENABLE", "1"},
                         {"StaticGamma", "220"},
                         {"CmMode_StaticGamma", "1"}});
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const black = app.Input(app.Surface(sim::kNv12, 16));
        // Black and white stay at 16 and 235 in studio RGB, and blend in between. The gamma changes neither.
        for (const float alpha : {0.0f, 0.25f, 0.5f, 1.0f}) {
            app.Set(&Table::SetAlpha, kStream1, kOn, alpha);
            for (const uint8_t luma : {16, 235}) {
                EXPECT_EQ(app.Blit(app.Output(screen), {black, app.Input(app.Surface(sim::kNv12, luma))}),
                          0u);
                const float shown = 16 + alpha * static_cast<float>(luma - 16);
                EXPECT_NEAR(static_cast<float>(app.PixelAt(screen, 20, 20)[0]), shown, 1.5f)
                    << chip.family << ' ' << alpha;
            }
        }
        // The key makes a luma from 0 to `key` transparent: white stays with 0.5, and shows the black video
        // below with 1.
        for (const auto& [key, shown] : {std::pair{0.5f, 235}, {1.0f, 16}}) {
            app.Set(&Table::SetLumaKey, kStream1, kOn, 0.0f, key);
            EXPECT_EQ(app.Blit(app.Output(screen), {black, app.Input(app.Surface(sim::kNv12, 235))}), 0u);
            EXPECT_NEAR(app.PixelAt(screen, 20, 20)[0], shown, 1) << chip.family << " key " << key;
        }
    }
}

TEST(VideoProcessor, KeepsTenBitPrecisionOfDenoisedVideosUnderALayer) {
    constexpr int kCode = 402;  // a ten-bit luma that eight bits can't hold: not a multiple of 4
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip130}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0, {{"CmMode_Denoise", "1"}});
        const sim::SurfaceHandle video = app.Surface(sim::kP010, kCode / 4),
                                 screen = app.device.CreateSurface(
                                     {.width = kWidth, .height = kHeight, .format = sim::kP010});
        // P010 has ten bits at the top of 16: the surface was filled with the upper eight, the low byte gets
        // the others.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                app.device.View(video).Row(0, y)[2 * x] = std::byte(kCode << 6 & 0xFF);
        app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video), app.Input(app.Surface(sim::kArgb8888, 0))}),
                  0u);
        // The ten bits of pixel 20: eight in its second byte, and two at the top of the first.
        const auto row = app.device.View(screen).Row(0, 20);
        EXPECT_NEAR(std::to_integer<int>(row[41]) << 2 | std::to_integer<int>(row[40]) >> 6, kCode, 1)
            << chip.family;
    }
}

/// Some applications describe the colours of one side by bits, and those of the other by a colour space or
/// not at all.
TEST(VideoProcessor, KeepsLumaWhenColorFlagsAndColorSpacesAreMixed) {
    constexpr uint32_t kStudioBt709 = kBt709Flag | kStudioRgbFlag;
    // What the application sets; empty: nothing. All of it is studio range, so luma and RGB have equal
    // values.
    struct Case {
        std::optional<uint32_t> bits{}, space{};              // flags or colour space of the video
        std::optional<uint32_t> outputBits{}, outputSpace{};  // and of the output
        uint32_t format = sim::kNv12;                         // of the output
    };
    const Case cases[] = {{.bits = kBt709Flag, .outputSpace = kBt2020TopLeft},
                          {.space = kBt709, .outputBits = kStudioBt709},
                          {.space = kBt2020TopLeft, .outputBits = kStudioBt709},
                          {.outputBits = kStudioBt709},
                          {.space = kBt709, .outputBits = kStudioBt709, .format = sim::kArgb8888},
                          {.outputBits = kStudioBt709, .format = sim::kArgb8888},
                          {.bits = kBt709Flag, .outputSpace = kStudioRgb, .format = sim::kArgb8888},
                          {.outputSpace = kStudioRgb, .format = sim::kArgb8888}};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip135}) {
        for (const Case& told : cases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << &told - cases);
            Application app(chip);
            if (told.bits) app.Set(&Table::SetColorBits, kStream0, &*told.bits);
            if (told.space) app.Set(&Table::SetColorSpace, kStream0, *told.space);
            if (told.outputBits) app.Set(&Table::SetOutputColorBits, &*told.outputBits);
            if (told.outputSpace) app.Set(&Table::SetOutputColorSpace, *told.outputSpace);
            const sim::SurfaceHandle screen = app.Surface(told.format, 0);
            app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kNv12, 200), [&] {
                EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]), 200, 1);
            });
        }
    }
}

/// Videos without a colour space have the default one for their size, and outputs without one have that of
/// the video. For this small video that is BT.601 in studio range. Only the conversion to full range changes
/// the luma: (200 - 16) * 255 / 219 = 214.
TEST(VideoProcessor, ShowsTheSameLumaUnderALayerWhenOnlyOneSideHasAColorSpace) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const uint32_t format : {sim::kNv12, sim::kP010}) {
            for (const bool isOutputTold : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ": " << format << ' ' << isOutputTold);
                Application app(chip);
                if (isOutputTold)
                    app.Set(&Table::SetOutputColorSpace, kFullBt601);
                else
                    app.Set(&Table::SetColorSpace, kStream0, kFullBt601);
                const sim::SurfaceHandle screen = app.Surface(format, 0);
                app.ShowAloneAndUnderLayer(screen, app.Surface(format, 200), [&] {
                    const auto row = app.device.View(screen).Row(0, 20);
                    const size_t at = format == sim::kP010 ? 41 : 40;  // P010 has the higher byte second
                    EXPECT_NEAR(std::to_integer<int>(row[at]), isOutputTold ? 214 : 200, 2);
                });
            }
        }
    }
}

TEST(VideoProcessor, ShowsBt2020VideosEquallyWithAndWithoutALayer) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip141}) {
        Application app(chip);
        app.Set(&Table::SetColorSpace, kStream0, kBt2020TopLeft);
        const sim::SurfaceHandle picture = app.Surface(sim::kNv12, 0), screen = app.Surface(sim::kNv12, 0);
        // A colour, as grey has the same luma in all colour spaces.
        sim::Fill(app.device.View(picture), {0, 0, kToTheEnd, kToTheEnd}, 0xB0'70'98);
        app.ShowAloneAndUnderLayer(screen, picture, [&] {
            // Converted from BT.2020 to BT.601, the default of this small output, the luma 0xB0 becomes 180.
            EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[40]), 180, 2) << chip.family;
        });
    }
}

/// A luma of 235, white in studio range, becomes 255 only on an RGB output without the flag for studio range.
TEST(VideoProcessor, ConvertsToFullOrStudioRangeByTheOutputsColorFlags) {
    constexpr uint32_t kStudioRgbFullYuv = kStudioRgbFlag | kFullYuvFlag;
    struct Case {
        uint32_t format, from, to;  // format of the output, flags of video and output
        int expected;               // white on the output, from a luma of 235
    };
    const HostRect corner{0, 0, 8, 8};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const auto& [format, from, to, expected] :
             {Case{sim::kArgb8888, kBt709Flag, kBt709Flag, 255},
              {sim::kArgb8888, kBt709Flag, kBt709Flag | kStudioRgbFlag, 235},
              {sim::kNv12, kBt709Flag, kBt709Flag | kStudioRgbFlag, 235},
              {sim::kNv12, kBt709Flag | kStudioRgbFlag, kBt709Flag, 235},
              {sim::kNv12, kStudioRgbFullYuv, kStudioRgbFullYuv, 235}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << from << " to " << to);
            Application app(chip);
            const sim::SurfaceHandle screen = app.Surface(format, 0);
            const Ticket* const video = app.Input(app.Surface(sim::kNv12, 235));
            const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 126));
            app.Set(&Table::SetColorBits, kStream0, &from);
            app.Set(&Table::SetOutputColorBits, &to);
            app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
            for (const std::vector<const Ticket*>& inputs : {std::vector{video}, {video, layer}}) {
                EXPECT_EQ(app.Blit(app.Output(screen), inputs), 0u);
                // The middle of the line is beyond the layer in the corner.
                const auto row = app.device.View(screen).Row(0, 20);
                EXPECT_NEAR(std::to_integer<int>(row[row.size() / 2]), expected, 1) << inputs.size();
            }
        }
    }
}

/// If an application sets no colour space, the default for the video's size applies: here BT.709 for the
/// large video, and BT.601 for the small one above it.
TEST(VideoProcessor, KeepsTheColorsOfAVideoWhenASmallerOneAppears) {
    const HostRect corner{0, 0, 8, 8}, whole{0, 0, 2048, 1024}, part{1000, 500, 1064, 548};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const sim::SurfaceHandle picture = app.device.CreateSurface({.width = 2048, .height = 1024}),
                                 screen = app.Surface(sim::kArgb8888, 0);
        sim::Fill(app.device.View(picture), {0, 0, kToTheEnd, kToTheEnd}, 0x51'5A'F0);  // red
        const Ticket* const video = app.Input(picture);
        const Ticket* const layer = app.Input(app.Surface(sim::kNv12, 126));
        const Ticket* const output = app.Output(screen);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
        // All of the large video, and a part of it that is as small as the other one.
        for (const HostRect& shown : {whole, part}) {
            app.Set(&Table::SetSourceRect, kStream0, kOn, &shown);
            EXPECT_EQ(app.Blit(output, {video}), 0u);
            const Color alone = app.PixelAt(screen, 40, 20);
            EXPECT_EQ(app.Blit(output, {video, layer}), 0u);
            const Color beside = app.PixelAt(screen, 40, 20);
            for (size_t i = 0; i < alone.size(); ++i)
                EXPECT_NEAR(beside[i], alone[i], 1) << chip.family << ", " << shown.left;
        }
    }
}

/// A red desktop is recorded as YUV. It must keep its colours when a video appears whose default colour space
/// is another one. In BT.709, red has a Y of 63, a Cb of 102 and a Cr of 240.
TEST(VideoProcessor, KeepsTheColorsOfADesktopWhenAVideoAppearsAboveIt) {
    constexpr HostRect kAll{0, 0, 1280, 720}, kCorner{0, 0, 64, 48};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const auto make = [&](uint32_t format) {
            return app.device.CreateSurface({.width = 1280, .height = 720, .format = format});
        };
        const sim::SurfaceHandle desktop = make(sim::kXrgb8888), recorded = make(sim::kNv12);
        sim::Fill(app.device.View(desktop), kAll, 0xFF0000);
        const Ticket* const below = app.Input(desktop);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
        const Ticket* const output = app.Output(recorded);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &kCorner);
        for (const std::vector<const Ticket*>& shown : {std::vector{below}, {below, video}}) {
            ASSERT_EQ(app.Blit(output, shown), 0u);
            const sim::SurfaceView view = app.device.View(recorded);
            // Y, Cb and Cr in the middle of the picture.
            const std::array codes{view.Row(0, 360)[640], view.Row(1, 180)[640], view.Row(1, 180)[641]};
            for (const auto& [part, wanted] : {std::pair{0u, 63}, {1u, 102}, {2u, 240}})
                EXPECT_NEAR(std::to_integer<int>(codes[part]), wanted, 1)
                    << chip.family << ", " << shown.size() << " streams, part " << part;
        }
    }
}

/// The blended parts of the layers lie below each other in an intermediate surface. One of them is as wide as
/// surfaces can be.
TEST(VideoProcessor, BlendsManyLayersTogetherWithOneOfMaximumWidth) {
    constexpr int32_t kLongest = 16384, kSide = 20, kSquares = 14;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip142, sim::kChip146}) {
        Application app(chip);
        const auto make = [&](uint32_t width, uint32_t height, uint32_t format, uint32_t color) {
            const sim::SurfaceHandle made =
                app.device.CreateSurface({.width = width, .height = height, .format = format});
            sim::Fill(app.device.View(made), {0, 0, kLongest, kLongest}, color);
            return app.Input(made);
        };
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = kLongest, .height = 64, .format = sim::kNv12});
        // A black video, a white line across its top, and 14 small white squares.
        std::vector shown{make(kLongest, 64, sim::kNv12, 0x10'80'80), make(kLongest, 2, sim::kArgb8888, ~0u)};
        const Ticket* const layer = make(kSide, kSide, sim::kArgb8888, ~0u);
        const auto leftOf = [](int32_t i) { return 100 + 1000 * i; };
        const HostRect line{0, 0, kLongest, 2};
        app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &line);
        for (int32_t i = 0; i < kSquares; ++i) {
            const HostRect place{leftOf(i), 30, leftOf(i) + kSide, 30 + kSide};
            app.Set(&Table::SetAlpha, uint32_t(i) + 2, kOn, 1.0f);
            app.Set(&Table::SetDestinationRect, uint32_t(i) + 2, kOn, &place);
            shown.push_back(layer);
        }
        ASSERT_EQ(app.Blit(app.Output(screen), shown), 0u) << chip.family;
        const auto lumaAt = [&](int32_t x, uint32_t y) {
            return std::to_integer<int>(app.device.View(screen).Row(0, y)[size_t(x)]);
        };
        EXPECT_EQ(lumaAt(kLongest - 1, 1), 235);
        for (int32_t i = 0; i < kSquares; ++i) {
            EXPECT_EQ(lumaAt(leftOf(i) + 10, 40), 235) << chip.family << ", text " << i;
            EXPECT_EQ(lumaAt(leftOf(i) - 10, 40), 16) << chip.family << ", beside text " << i;
        }
    }
}

/// Nothing may bleed in from outside the source rectangle, also at 1:1, where chroma is interpolated all the
/// same. Each part is shown twice: with grey around it, and with colours there. Both outputs must be equal.
TEST(VideoProcessor, LetsNoChromaBleedInFromOutsideTheSourceRectangle) {
    constexpr int32_t kSide = 32;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kArgb8888, sim::kNv12})
            for (const uint32_t space : {kBt709, kStudioPq, kBt2020TopLeft})
                for (const auto& [left, top] : {std::pair{0, 0}, {16, 0}, {0, 16}, {1, 1}}) {
                    SCOPED_TRACE(testing::Message() << chip.family << ", format " << format << ", space "
                                                    << space << ", from " << left << ", " << top);
                    std::array<std::vector<std::byte>, 2> seen;
                    for (const bool isColored : {false, true}) {
                        Application app(chip);
                        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 126),
                                                 screen = app.Surface(format, 0);
                        // Colour the chroma samples of which no pixel belongs to the part. The chroma plane
                        // has 24 rows of 64 bytes, Cb and Cr in turn. A sample covers the columns from
                        // `firstColumn` and the lines from `firstLine`, two of each.
                        for (int32_t y = 0; y < 24; ++y)
                            for (int32_t x = 0; x < 64; ++x) {
                                const int32_t firstColumn = x / 2 * 2, firstLine = 2 * y;
                                const bool isOutside = firstColumn + 1 < left ||
                                                       firstColumn >= left + kSide || firstLine + 1 < top ||
                                                       firstLine >= top + kSide;
                                if (isColored && isOutside)
                                    app.device.View(video).Row(1, uint32_t(y))[size_t(x)] = std::byte(240);
                            }
                        const HostRect part{left, top, left + kSide, std::min(top + kSide, 48)},
                            place{0, 0, kSide, part.bottom - top};
                        app.Set(&Table::SetColorSpace, kStream0, space);
                        app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
                        app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
                        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
                        // The first 24 rows of each plane. RGB has one plane only.
                        for (const size_t plane : {0, 1})
                            if (plane == 0 || format == sim::kNv12)
                                for (uint32_t y = 0; y < 24; ++y)
                                    std::ranges::copy(app.device.View(screen).Row(plane, y),
                                                      std::back_inserter(seen[isColored]));
                    }
                    for (size_t i = 0; i < seen[0].size(); ++i)
                        ASSERT_NEAR(std::to_integer<int>(seen[0][i]), std::to_integer<int>(seen[1][i]), 1)
                            << i;
                }
}

TEST(VideoProcessor, FillsTheLastRowOfOutputsWithOddSizes) {
    constexpr uint32_t kOddWidth = 79, kOddHeight = 39;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        for (const uint32_t format : {sim::kArgb8888, sim::kRgb2101010, kHalfFloat}) {
            Application app(chip);
            const sim::SurfaceHandle screen =
                app.device.CreateSurface({.width = kOddWidth, .height = kOddHeight, .format = format});
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 126))}), 0u);
            // The video has a single colour, so the last row must equal the first.
            const size_t bytes = kOddWidth * (format == kHalfFloat ? 8 : 4);
            const sim::SurfaceView view = app.device.View(screen);
            EXPECT_TRUE(
                std::ranges::equal(view.Row(0, 0).first(bytes), view.Row(0, kOddHeight - 1).first(bytes)))
                << chip.family << ", " << format;
        }
    }
}

/// 4:2:2 pictures are copied unchanged: each line keeps its own chroma, and the user's range for RGB doesn't
/// apply.
TEST(VideoProcessor, CopiesYuy2PicturesToYuy2OutputsUnchanged) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Application app(chip, Application::kContent, /*rateConversion=*/0,
                        {{"DynamicRange", "1"}, {"CmMode_ColorRange", "1"}});
        const auto make = [&] {
            return app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2});
        };
        const sim::SurfaceHandle picture = make(), screen = make();
        // Bytes are luma and chroma in turn. Chroma differs between even and odd lines.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t i = 0; i < 2 * kWidth; ++i)
                app.device.View(picture).Row(0, y)[i] = std::byte(i % 2 == 0 ? 100 : y % 2 == 0 ? 90 : 170);
        for (const bool hasColorSpace : {false, true}) {
            if (hasColorSpace) {
                app.Set(&Table::SetColorSpace, kStream0, kBt2020TopLeft);
                app.Set(&Table::SetOutputColorSpace, kBt2020TopLeft);
            }
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
            for (const uint32_t y : {10u, 11u})
                EXPECT_TRUE(std::ranges::equal(app.device.View(screen).Row(0, y).first(2 * kWidth),
                                               app.device.View(picture).Row(0, y).first(2 * kWidth)))
                    << y << ' ' << hasColorSpace;
        }
    }
}

/// Both kinds of videos use the same intermediate surface, so nothing of the YUY2 video may be left when the
/// P010 video is shown again.
TEST(VideoProcessor, ShowsP010VideosUnchangedAfterAYuy2Video) {
    constexpr HostRect kPart{20, 16, 40, 30}, kSmall{0, 0, 10, 8}, kWhole{0, 0, kWidth, kHeight};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0),
                                 packed = app.device.CreateSurface(
                                     {.width = kWidth, .height = kHeight, .format = sim::kYuy2});
        // Shows this part of the video at this place, and returns the pixel in the middle of the output.
        const auto show = [&](sim::SurfaceHandle video, const HostRect& part, const HostRect& to) {
            app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &to);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
            return app.PixelAt(screen, kWidth / 2, kHeight / 2);
        };
        const sim::SurfaceHandle video = app.Surface(sim::kP010, 222);
        const Color before = show(video, kPart, kWhole);
        show(packed, kWhole, kSmall);
        EXPECT_EQ(show(video, kPart, kWhole), before) << chip.family;
    }
}

TEST(VideoProcessor, BlendsALayerOntoOutputsOfMaximumWidth) {
    constexpr uint32_t kWidest = 16384;
    Application app;
    const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 90));
    app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
    for (const uint32_t width : {kWidest, kWidth}) {
        const auto make = [&] { return app.device.CreateSurface({.width = width, .height = 8}); };
        const sim::SurfaceHandle screen = make();
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(make()), layer}), 0u) << width;
        // The video is 0. All bytes of the layer are 90: a dark grey, of which its alpha lets a third be
        // seen. So a pixel near the right edge that is brighter than 30 comes from the layer.
        EXPECT_GT(std::to_integer<int>(app.device.View(screen).Row(0, 4)[width - 9]), 30) << width;
    }
}

/// Pictures are copied only if their values mean the same in the output's colour space.
TEST(VideoProcessor, ShowsTheSameLumaWithAndWithoutALayerOnYuy2Outputs) {
    const std::array<float, 4> black{0, 0, 0, 1};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const bool hasGamma : {false, true}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << hasGamma);
            Application app(chip, Application::kContent, /*rateConversion=*/0,
                            {{"StaticGamma_ENABLE", hasGamma ? "1" : "0"},
                             {"StaticGamma", "220"},
                             {"CmMode_StaticGamma", hasGamma ? "1" : "0"}});
            const auto make = [&] {
                return app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2});
            };
            const sim::SurfaceHandle picture = make(), screen = make();
            sim::Fill(app.device.View(picture), {0, 0, kToTheEnd, kToTheEnd}, 0xB0'70'98);
            app.Set(&Table::SetColorSpace, kStream0, kBt709);
            app.Set(&Table::SetOutputColorSpace, hasGamma ? kBt709 : kFullBt601);
            app.ShowAloneAndUnderLayer(screen, picture, [&] {
                // The gamma makes 206 of the luma 0xB0, the conversion to BT.601 in full range 190.
                EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[40]),
                            hasGamma ? 206 : 190, 2);
                // For the second frame, the application sets the background, to the black that it has by
                // default. That must change nothing.
                app.Set(&Table::SetBackground, /*isYuv=*/0, black.data());
            });
        }
    }
}

TEST(VideoProcessor, KeepsTheVideosChromaOutOfBlackBarsOnYuy2Outputs) {
    constexpr int kBar = 8;
    constexpr HostRect kFilm{0, kBar, kWidth, kHeight - kBar}, kText{40, 16, 56, 24};
    const std::array<float, 4> black{0, 0, 0, 1};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 120),
                                 screen = app.device.CreateSurface(
                                     {.width = kWidth, .height = kHeight, .format = sim::kYuy2});
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            std::ranges::fill(app.device.View(video).Row(1, y), std::byte{200});
        app.Set(&Table::SetBackground, /*isYuv=*/0, black.data());
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &kFilm);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &kText);
        const Ticket* const picture = app.Input(video);
        const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 255));
        for (const auto& streams : {std::vector{picture}, {picture, layer}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << streams.size());
            EXPECT_EQ(app.Blit(app.Output(screen), streams), 0u);
            const auto chromaAt = [&](uint32_t y) {  // byte 21 is the Cb of the pixels 10 and 11
                return std::to_integer<int>(app.device.View(screen).Row(0, y)[21]);
            };
            // Chroma is 128 up to the last line of each bar, and the video's from the next line on.
            const int color = chromaAt(kHeight / 2);
            EXPECT_GT(color, 180) << "the video has 200";
            for (const uint32_t y : {kBar - 1, int(kHeight) - kBar}) EXPECT_NEAR(chromaAt(y), 128, 1) << y;
            for (const uint32_t y : {kBar, int(kHeight) - kBar - 1}) EXPECT_NEAR(chromaAt(y), color, 1) << y;
        }
    }
}

/// Only pixels of the target rectangle change, also if it begins or ends within a pair of pixels.
TEST(VideoProcessor, ChangesOnlyTheTargetRectangleOfYuy2Outputs) {
    constexpr HostRect kTarget{5, 7, 59, 41};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2});
        sim::Fill(app.device.View(screen), {0, 0, kWidth, kHeight}, 0x408080);
        app.Set(&Table::SetTargetRect, kOn, &kTarget);
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 120))}), 0u);
        // The output had a luma of 64, and the video has 120. Points next to each edge, inside and outside.
        for (const auto& [x, y, luma] : {std::tuple{4u, 20u, 64},
                                         {5u, 20u, 120},
                                         {58u, 20u, 120},
                                         {59u, 20u, 64},
                                         {30u, 6u, 64},
                                         {30u, 7u, 120},
                                         {30u, 41u, 64}})
            EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, y)[2 * x]), luma, 1)
                << chip.family << ": " << x << ", " << y;
    }
}

TEST(VideoProcessor, KeepsTheChromaOfEachFieldOfInterlacedYuy2Videos) {
    constexpr std::array kColors{90, 170};  // chroma of the top and the bottom field
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        // 48 lines; 46, which are 23 for each field; and 45, of which the top field has one more.
        for (const uint32_t height : {kHeight, kHeight - 2, kHeight - 3}) {
            Application app(chip,
                            {.frameFormat = kTopFieldFirst, .inputWidth = kWidth, .inputHeight = height});
            const auto make = [&](uint32_t format) {
                // NV12 needs an even height.
                const uint32_t rows = format == sim::kNv12 ? height + height % 2 : height;
                return app.device.CreateSurface({.width = kWidth, .height = rows, .format = format});
            };
            const sim::SurfaceHandle picture = make(sim::kYuy2), screen = make(sim::kNv12);
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t i = 0; i < 2 * kWidth; ++i)
                    app.device.View(picture).Row(0, y)[i] = std::byte(i % 2 == 0 ? 100 : kColors[y % 2]);
            app.Set(&Table::SetFrameFormat, kStream0, uint32_t{kTopFieldFirst});
            for (const uint32_t field : {0u, 1u}) {
                const DxxProcessorStream stream{
                    .isEnabled = 1, .outputIndex = field, .input = app.Input(picture)};
                EXPECT_EQ(app.Blit(app.Output(screen), std::span(&stream, 1)), 0u);
                // The frame shows one field, whose chroma must be in all rows, from the first to the last.
                for (const uint32_t y : {0u, 10u, 11u, height / 2 - 1})
                    EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(1, y)[20]), kColors[field],
                                2)
                        << chip.family << ": " << height << ' ' << field << ' ' << y;
            }
        }
    }
}

TEST(VideoProcessor, MakesPreviousAndNextPicturesResidentTogetherWithTheOutput) {
    Application app;
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    std::array<const Ticket*, 3> pictures{};
    for (const Ticket*& picture : pictures) picture = app.Input(app.Surface(sim::kNv12, 126));
    const DxxProcessorStream stream{.isEnabled = 1,
                                    .pastFrames = 1,
                                    .futureFrames = 1,
                                    .past = &pictures[0],
                                    .input = pictures[1],
                                    .future = &pictures[2]};
    const size_t before = app.bed.journal.calls.size();
    EXPECT_EQ(app.Blit(output, std::span(&stream, 1)), 0u);
    const auto kept = CallsOf(app.bed.journal, Callback::DxxMakeResident, before);
    const auto released = CallsOf(app.bed.journal, Callback::DxxEvict, before);
    ASSERT_EQ(kept.size(), released.size());
    ASSERT_FALSE(kept.empty());
    // The first call is for all surfaces of the frame, and so is the last eviction.
    constexpr uint32_t kSurfaces = 4;  // the output and three pictures
    EXPECT_EQ(kept.front().Record<DxxResidency>().count, kSurfaces);
    EXPECT_EQ(released.back().Record<DxxResidency>().count, kSurfaces);
}

/// The library evicts only pictures that the host has made resident for it, as others may still use them.
TEST(VideoProcessor, EvictsOnlyPicturesThatTheHostHasMadeResident) {
    Application app;
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
    const Ticket* const above = app.Input(app.Surface(sim::kArgb8888, 200));
    app.Set(&Table::SetAlpha, kStream1, kOn, 0.5f);
    for (const int refused : {1, 2}) {  // number of calls that the host refuses
        const size_t before = app.bed.journal.calls.size();
        app.bed.faults.Fail(Callback::DxxMakeResident, refused);
        EXPECT_EQ(app.Blit(output, {video, above}), 0u) << "a refusal must not cost the frame";
        // As many evictions as accepted calls.
        const auto asked = CallsOf(app.bed.journal, Callback::DxxMakeResident, before);
        const auto accepted = std::ranges::count(asked, 0u, &sim::HostCall::result);
        EXPECT_EQ(accepted, std::ssize(CallsOf(app.bed.journal, Callback::DxxEvict, before))) << refused;
        EXPECT_GE(std::ssize(asked), refused);
    }
}

TEST(VideoProcessor, SwitchesTheHostToProtectedModeForProtectedPictures) {
    Application app;
    // The output isn't protected: whether the frame arrives there is up to the host.
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    for (const bool isProtected : {false, true}) {
        const Ticket* const video = app.Input(
            app.device.CreateSurface({.width = kWidth, .height = kHeight, .isProtected = isProtected}));
        const size_t before = app.bed.journal.calls.size();
        EXPECT_EQ(app.Blit(output, {video}), 0u);
        std::vector<int> modes;
        for (const sim::HostCall& call : CallsOf(app.bed.journal, Callback::DxxSetContextMode, before))
            modes.push_back(call.Record<DxxContextMode>().mode);
        // 1 begins protected work, and 0 ends it.
        EXPECT_EQ(modes, isProtected ? (std::vector{1, 0}) : std::vector<int>{});
    }
}

/// Work on protected pictures may write to protected surfaces only, so intermediate surfaces must be
/// protected, too.
TEST(VideoProcessor, ProtectsIntermediateSurfacesOfProtectedPictures) {
    constexpr uint32_t kProtected = 0x40;  // flag of a surface that the library creates
    constexpr uint32_t kBytes = 61;        // format of buffers that have no picture
    for (const uint32_t format : {sim::kArgb8888, sim::kNv12}) {
        Application app(sim::kChip146);
        const auto guarded = [&](uint32_t kind) {
            return app.device.CreateSurface(
                {.width = kWidth, .height = kHeight, .format = kind, .isProtected = true});
        };
        const Ticket* const video = app.Input(guarded(sim::kNv12));
        const Ticket* const output = app.Output(guarded(format));
        const Ticket* const above = app.Input(app.Surface(sim::kArgb8888, 200));
        // Colour controls, rotation and blending need intermediate surfaces.
        app.Set(&Table::SetFilter, kStream0, kBrightnessFilter, kOn, 20);
        app.Set(&Table::SetRotation, kStream1, kOn, /*quarters=*/1u);
        app.Set(&Table::SetAlpha, kStream1, kOn, 0.5f);
        const size_t before = app.bed.journal.calls.size();
        EXPECT_EQ(app.Blit(output, {video, above}), 0u);
        EXPECT_EQ(app.Blit(output, {video}), 0u);
        const auto made = CallsOf(app.bed.journal, Callback::DxxCreateResource, before);
        EXPECT_FALSE(made.empty());
        for (const sim::HostCall& call : made) {
            const auto record = call.Record<DxxCreateRecord>();
            const bool isPicture = record.height != 1 && record.format != kBytes;
            EXPECT_TRUE(!isPicture || (record.flags & kProtected) != 0)
                << record.width << " x " << record.height;
        }
    }
}

/// Some features keep pictures of a video for later frames. These copies must be protected, too.
TEST(VideoProcessor, ProtectsPicturesThatItKeepsForLaterFramesOfProtectedVideos) {
    constexpr uint32_t kProtected = 0x40, kNv12 = 103;  // flag, and Direct3D 11's number of the format
    constexpr uint32_t kWide = 160, kHigh = 128;  // large enough to be stabilised, if it weren't protected
    struct Case {
        const char *feature, *mode;  ///< a setting and its value
        uint32_t rate;  ///< index of the rate conversion: 2 interpolates a frame between two pictures
        int pictures;   ///< least number of surfaces that the library creates, all of them protected
    };
    // Noise reduction keeps two pictures, and interpolation four more. Protected videos aren't stabilised
    // even if the user wants it: in the second case, only noise reduction keeps pictures, of which one is
    // enough for this test.
    for (const auto& [feature, mode, rate, least] : {Case{"CmMode_FrameRateConv", kInterpolateVideos, 2, 6},
                                                     {"CmMode_CameraShake", kNewerStabilization, 0, 1}}) {
        Application app(sim::kChip130, Application::kContent, rate,
                        {{"CmMode_Denoise", "1"}, {feature, mode}});
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        const auto guarded = [&](uint32_t format) {
            return app.device.CreateSurface(
                {.width = kWide, .height = kHigh, .format = format, .isProtected = true});
        };
        const Ticket* const video = app.Input(guarded(sim::kNv12));
        const Ticket* const output = app.Output(guarded(sim::kArgb8888));
        const size_t before = app.bed.journal.calls.size();
        for (uint32_t frame = 0; frame < 6; ++frame) {
            const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame, .input = video};
            EXPECT_EQ(app.Blit(output, std::span(&stream, 1), frame), 0u);
        }
        int pictures = 0;
        for (const sim::HostCall& call : CallsOf(app.bed.journal, Callback::DxxCreateResource, before)) {
            const auto record = call.Record<DxxCreateRecord>();
            if (record.format != kNv12) continue;
            ++pictures;
            EXPECT_NE(record.flags & kProtected, 0u)
                << feature << ": " << record.width << " x " << record.height;
        }
        EXPECT_GE(pictures, least) << feature;
    }
}

/// Unprotected pictures are shown without protected neighbours, which their work would read as black, and
/// protected ones without unprotected neighbours.
TEST(VideoProcessor, IgnoresPreviousAndNextPicturesWithDifferentProtection) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2})
            for (const bool isProtected : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ", " << format << ", " << isProtected);
                std::array<std::vector<std::byte>, 2> shown;
                for (const uint32_t neighbours : {0u, 1u}) {
                    Application app(chip);
                    app.Set(&Table::SetFrameFormat, kStream0, uint32_t{kTopFieldFirst});
                    const auto make = [&](uint32_t of, bool isHidden) {
                        const sim::SurfaceHandle surface = app.device.CreateSurface(
                            {.width = kWidth, .height = kHeight, .format = of, .isProtected = isHidden});
                        // Lines differ, so that deinterlacing changes the picture.
                        for (uint32_t y = 0; y < kHeight; ++y)
                            std::ranges::fill(app.device.View(surface).Row(0, y), std::byte(60 + y % 7 * 20));
                        return surface;
                    };
                    const Ticket* const picture = app.Input(make(format, isProtected));
                    const Ticket* const other = app.Input(make(format, !isProtected));
                    const sim::SurfaceHandle screen = make(sim::kArgb8888, isProtected);
                    const DxxProcessorStream stream{.isEnabled = 1,
                                                    .pastFrames = neighbours,
                                                    .futureFrames = neighbours,
                                                    .past = &other,
                                                    .input = picture,
                                                    .future = &other};
                    EXPECT_EQ(app.Blit(app.Output(screen), std::span(&stream, 1)), 0u);
                    const auto bytes = app.device.View(screen).bytes;
                    shown[neighbours].assign(bytes.begin(), bytes.end());
                }
                // With and without neighbours.
                EXPECT_TRUE(shown[0] == shown[1]);
            }
}

/// Features write intermediate pictures with the same chroma siting as the video's. Noise reduction, which
/// also writes one, is on both with and without the feature that is tested.
TEST(VideoProcessor, KeepsChromaAlignedWhenItInterpolatesOrSharpens) {
    struct Case {
        const char *feature, *mode;  // a setting and its value
        uint32_t rate = 0;           // index of the rate conversion: 2 doubles the frame rate
    };
    for (const auto& [feature, mode, rate] : {Case{"CmMode_FrameRateConv", kInterpolateVideos, 2},
                                              {"CmMode_DetailEnhance", kSharpenAfterScaling}}) {
        std::vector<std::vector<Color>> rows;
        for (const char* const chosen : {"0", mode}) {  // without and with the feature
            Application app(sim::kChip130, Application::kContent, rate,
                            {{"CmMode_Denoise", "1"}, {feature, chosen}});
            const sim::SurfaceHandle video = app.Surface(sim::kNv12, 120),
                                     screen = app.Surface(sim::kArgb8888, 0);
            // A vertical edge in chroma, with constant luma. It must be at the same pixels as without the
            // feature.
            for (uint32_t row = 0; row < kHeight / 2; ++row)
                std::ranges::fill(app.device.View(video).Row(1, row).first(kWidth / 2), std::byte{170});
            app.Set(&Table::SetAutoProcessing, kStream0, kOn);
            app.Set(&Table::SetColorSpace, kStream0, kBt709);
            // The history for interpolated frames fills with the first ones. Only the last one is compared.
            for (uint32_t frame = 0; frame < 12; ++frame) {
                const DxxProcessorStream stream{
                    .isEnabled = 1, .outputIndex = frame, .input = app.Input(video)};
                EXPECT_EQ(app.Blit(app.Output(screen), std::span(&stream, 1), frame), 0u);
            }
            std::vector<Color>& row = rows.emplace_back();
            for (uint32_t x = kWidth / 2 - 4; x < kWidth / 2 + 4; ++x)
                row.push_back(app.PixelAt(screen, x, 20));
        }
        EXPECT_EQ(rows[0], rows[1]) << feature;
    }
}

/// Some HDR frames are first drawn to an intermediate surface, which is kept until frames of another kind are
/// shown. So a new one is created when they are shown again. `streamLight` and `displayLight` are the peak
/// brightness of videos and display in nits; 0 if the application doesn't say.
TEST(VideoProcessor, CreatesAtMostOneIntermediateSurfaceForHdrStreams) {
    struct Case {
        size_t streams;
        uint32_t space;  // colour space of all streams
        uint32_t streamLight, displayLight;
        size_t surfaces;  // that are created for two frames
    };
    // Columns: streams, their colour space, the peaks of streams and display, and surfaces.
    // Two or three PQ videos need one, but not two that the display can show in their full brightness. A
    // single video, SDR videos, and four videos need none.
    constexpr Case kCases[] = {
        {1, kStudioPq, 0, 0, 0},      {2, kSdrRgb, 0, 0, 0},         {2, kStudioPq, 0, 0, 1},
        {2, kStudioPq, 1000, 400, 1}, {2, kStudioPq, 1000, 1000, 0}, {3, kStudioPq, 1000, 1000, 1},
        {4, kStudioPq, 0, 0, 0},
    };
    for (const Case& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        Application app;
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 255);
        const Ticket* const output = app.Output(screen);
        const Ticket* const video = app.Input(app.Surface(sim::kP010, 120));
        // Passes the metadata of a stream, or of the display.
        const auto tell = [&](uint32_t brightest, auto entry, auto... stream) {
            const DxxLightData light{.mostLuminance = brightest};
            if (brightest != 0)
                app.Set(entry, stream..., kHdr10, uint32_t(sizeof(light)), static_cast<const void*>(&light));
        };
        const HostRect place{16, 12, 48, 36};
        for (uint32_t i = 0; i < row.streams; ++i) {
            app.Set(&Table::SetDestinationRect, i, kOn, &place);
            app.Set(&Table::SetColorSpace, i, row.space);
            tell(row.streamLight, &Table::SetLightData, i);
        }
        app.Set(&Table::SetOutputColorSpace, kSdrRgb);
        tell(row.displayLight, &Table::SetOutputLightData);
        const std::vector inputs(row.streams, video);
        EXPECT_EQ(app.Blit(output, inputs), 0u);
        // A frame of another kind, so that the surface is released.
        EXPECT_EQ(app.Blit(app.Output(app.Surface(sim::kArgb8888, 0)), {video}), 0u);
        const size_t before = app.bed.journal.calls.size();
        EXPECT_EQ(app.Blit(output, inputs), 0u);
        EXPECT_EQ(app.Blit(output, inputs), 0u);
        EXPECT_EQ(CallsOf(app.bed.journal, Callback::DxxCreateResource, before).size(), row.surfaces);
        EXPECT_EQ(app.PixelAt(screen, 4, 20), kBlack);
        EXPECT_NE(app.PixelAt(screen, 30, 20), kWhite);
    }
}

TEST(VideoProcessor, ShowsNoEdgeLinesWhenBlackBarsOfSharpenedVideosAreCropped) {
    constexpr int kBar = 8;
    // The video is sharpened, without noise reduction.
    Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                    {{"W7VideoExperience_ENABLE_DEF", "1"},
                     {"QMXNextVideoSettings_NA", "1"},
                     {"Detail_ENABLE_DEF", "1"},
                     {"Denoise_ENABLE_DEF", "0"}});
    const sim::SurfaceHandle video = app.Surface(sim::kNv12, 150), screen = app.Surface(sim::kArgb8888, 0);
    for (uint32_t y = 0; y < kHeight; ++y)
        if (y < kBar || y >= kHeight - kBar)
            std::ranges::fill(app.device.View(video).Row(0, y), std::byte{16});
    const HostRect picture{0, kBar, int(kWidth), int(kHeight) - kBar}, corner{0, 0, 16, 16};
    app.Set(&Table::SetSourceRect, kStream0, kOn, &picture);
    app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
    const Ticket* const output = app.Output(screen);
    const Ticket* const input = app.Input(video);
    // The same video is shown again in the corner. Some features run from the second frame on.
    for (int frame = 0; frame < 4; ++frame) ASSERT_EQ(app.Blit(output, {input, input}), 0u);
    // Sharpening would brighten or darken the lines next to a bar.
    const int middle = app.PixelAt(screen, 40, kHeight / 2)[1];
    EXPECT_GT(middle, 100);
    for (const uint32_t y : {0u, 1u, kHeight - 2, kHeight - 1})
        EXPECT_NEAR(app.PixelAt(screen, 40, y)[1], middle, 2) << "line " << y;
}

/// Contrast enhancement uses statistics of the visible part only: black bars and other hidden pixels mustn't
/// count.
TEST(VideoProcessor, EnhancesContrastOfCroppedVideosEquallyWithAndWithoutALayer) {
    constexpr int kHalf = kHeight / 2, kRight = int(kWidth);
    constexpr HostRect kUpper{0, 0, kRight, kHalf}, kBeyond{0, 0, kRight, 2 * int(kHeight)};
    struct Case {
        std::optional<HostRect> source{}, destination{};
        uint32_t rate = 0;  // index of the rate conversion: 2 doubles the frame rate
    };
    // Only the upper half is seen: by its source rectangle, or as the video is twice as high as the output.
    const Case cases[] = {{.source = kUpper}, {.destination = kBeyond}, {.source = kUpper, .rate = 2}};
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip130}) {
        for (const Case& video : cases) {
            // Returns the value of the same dark pixel in each frame.
            const auto play = [&](bool hasLayer) {
                Application app(chip, Application::kContent, video.rate,
                                {{"CmMode_DynamicContrast", kContrastByCurve},
                                 {"CmMode_FrameRateConv", kInterpolateVideos}});
                if (video.source) app.Set(&Table::SetSourceRect, kStream0, kOn, &*video.source);
                if (video.destination)
                    app.Set(&Table::SetDestinationRect, kStream0, kOn, &*video.destination);
                for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
                app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
                const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
                const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 0));
                std::vector<int> values;
                for (uint32_t frame = 0; frame < 8; ++frame) {
                    const sim::SurfaceHandle picture = app.Surface(sim::kNv12, 16);
                    // The upper half is a gradient, the lower one black.
                    for (uint32_t row = 0; row < kHalf; ++row)
                        std::ranges::fill(app.device.View(picture).Row(0, row), std::byte(60 + row));
                    std::vector<DxxProcessorStream> shown{
                        {.isEnabled = 1, .outputIndex = frame, .input = app.Input(picture)}};
                    if (hasLayer) shown.push_back({.isEnabled = 1, .input = layer});
                    EXPECT_EQ(app.Blit(app.Output(screen), shown, frame), 0u);
                    values.push_back(app.PixelAt(screen, 20, 4)[1]);
                }
                return values;
            };
            const std::vector<int> alone = play(false), beneath = play(true);
            // The first frame isn't enhanced yet, as there are no statistics, but the last one is. Each frame
            // must look the same under the layer.
            EXPECT_NE(alone.back(), alone.front());
            for (size_t i = 0; i < alone.size(); ++i)
                EXPECT_NEAR(beneath[i], alone[i], 1)
                    << chip.family << ": " << &video - cases << ", frame " << i;
        }
    }
}

/// Applications crop black bars also between two pixels with a common chroma sample, and bars may be only one
/// pixel wide. Nothing may bleed in from them.
TEST(VideoProcessor, LetsNoLumaBleedInFromCroppedBlackBars) {
    constexpr uint32_t kRight = kWidth - 1, kBottom = kHeight - 1, kMiddle = 20;
    struct Case {
        HostRect part;    // the source rectangle, without the bars
        uint32_t format;  // of the video
    };
    // Odd and even edges. Some parts touch the picture's own edge, and others leave out a single pixel there.
    constexpr Case kCases[] = {{{17, 13, 47, 35}, sim::kNv12},
                               {{1, 1, 63, 47}, sim::kNv12},
                               {{0, 0, 47, 35}, sim::kNv12},
                               {{17, 13, 47, 35}, sim::kYuy2},
                               {{1, 0, 63, 48}, sim::kYuy2}};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [part, format] : kCases) {
            Application app(chip);
            app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
            const sim::SurfaceHandle video = app.device.CreateSurface(
                                         {.width = kWidth, .height = kHeight, .format = format}),
                                     screen = app.Surface(sim::kArgb8888, 0);
            const sim::SurfaceView picture = app.device.View(video);
            std::ranges::fill(picture.bytes, std::byte{128});
            const size_t step = format == sim::kYuy2 ? 2 : 1;  // bytes from one luma to the next
            for (int y = 0; y < int(kHeight); ++y)
                for (int x = 0; x < int(kWidth); ++x) {
                    const bool isShown = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
                    picture.Row(0, uint32_t(y))[step * size_t(x)] = std::byte(isShown ? 150 : 16);
                }
            // The luma of the visible part, 150, is a grey of 156 up to each edge and corner.
            app.ShowAloneAndUnderLayer(screen, video, [&] {
                for (const auto& [x, y] : {std::pair{0u, 0u},
                                           {0u, kMiddle},
                                           {kMiddle, 0u},
                                           {2u, kMiddle},
                                           {kRight, kMiddle},
                                           {kMiddle, kBottom},
                                           {kRight, kBottom}})
                    EXPECT_NEAR(app.PixelAt(screen, x, y)[1], 156, 1)
                        << chip.family << ", from " << part.left << ": " << x << ", " << y;
            });
        }
}

/// The cropped bars have another chroma than the video. Rotations, and conversions of packed formats to
/// 4:2:0, change the chroma siting, so they read samples next to each other.
TEST(VideoProcessor, LetsNoChromaBleedInFromCroppedBars) {
    struct Case {
        uint32_t format, output;  // of the video and the output
        HostRect part, place;     // source and destination rectangle
        uint32_t quarters;        // clockwise rotation, in steps of 90 degrees
    };
    constexpr Case kCases[] = {{sim::kNv12, sim::kNv12, {0, 10, 32, 48}, {12, 4, 50, 36}, 3},
                               {sim::kYuy2, sim::kArgb8888, {0, 0, 64, 47}, {8, 8, 60, 36}, 0}};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [format, output, part, place, quarters] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ", turned " << quarters);
            Application app(chip);
            const sim::SurfaceHandle video = app.Surface(format, 128), screen = app.Surface(output, 0);
            const bool isPacked = format == sim::kYuy2;
            // NV12 has a row of chroma for two lines, YUY2 has chroma in every second byte.
            const uint32_t linesPerRow = isPacked ? 1 : 2, bytesPerColumn = isPacked ? 2 : 1;
            for (uint32_t y = 0; y < kHeight / linesPerRow; ++y) {
                const auto line = int(linesPerRow * y);
                const auto chroma = app.device.View(video).Row(isPacked ? 0 : 1, y);
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const bool isShown = line >= part.top && line < part.bottom && int(x) < part.right;
                    chroma[bytesPerColumn * x + (isPacked ? 1 : 0)] = std::byte(isShown ? 128 : 230);
                }
            }
            app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
            app.Set(&Table::SetRotation, kStream0, kOn, quarters);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
            for (auto y = uint32_t(place.top); y < uint32_t(place.bottom); ++y)
                for (auto x = uint32_t(place.left); x < uint32_t(place.right); ++x) {
                    // Grey is a chroma of 128 in NV12. In RGB, it's the luma of 128, shown as 130.
                    const bool hasPlanes = output == sim::kNv12;
                    const int color = hasPlanes
                                          ? std::to_integer<int>(app.device.View(screen).Row(1, y / 2)[x])
                                          : app.PixelAt(screen, x, y)[0];
                    ASSERT_NEAR(color, hasPlanes ? 128 : 130, 2) << x << ", " << y;
                }
        }
}

/// Upscaled videos are sharpened less, whether they are scaled before or during composition.
TEST(VideoProcessor, SharpensUpscaledVideosEquallyWithAndWithoutALayer) {
    constexpr HostRect kPart{0, 0, kWidth / 4, kHeight / 4};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0,
                        {{"CmMode_DetailEnhance", kSharpenByKernels}, {"CmMode_DynamicContrast", "0"}});
        for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
        app.Set(&Table::SetSourceRect, kStream0, kOn, &kPart);
        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 110),
                                 screen = app.Surface(sim::kArgb8888, 0);
        for (uint32_t row = 0; row < kHeight; ++row)
            for (uint32_t x = 0; x < kWidth; ++x)
                app.device.View(video).Row(0, row)[x] =
                    std::byte(uint8_t(std::lround(120 + 15 * std::sin(x * 0.8))));
        // The difference between the brightest and the darkest pixel: alone, and under the layer.
        std::vector<int> steps;
        app.ShowAloneAndUnderLayer(screen, video, [&] {
            int least = 255, most = 0;
            for (uint32_t x = 0; x < kWidth; ++x) {
                const int value = app.PixelAt(screen, x, kHeight / 2)[1];
                least = std::min(least, value);
                most = std::max(most, value);
            }
            steps.push_back(most - least);
        });
        // The pattern's lumas differ by up to 30, or 35 in RGB. Without sharpening 36 arrive, with it 42.
        EXPECT_GT(steps[0], 39) << chip.family;
        EXPECT_NEAR(steps[1], steps[0], 2) << chip.family;
    }
}

/// The video's chroma changes 4 pixels to the right of its luma. The feature that corrects this must run even
/// if it's the only one.
TEST(VideoProcessor, CorrectsChromaBleedingAlsoUnderALayer) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        // Blue between the edges of luma and chroma: without the feature, alone and under the layer, then
        // with it.
        std::vector<int> colors;
        for (const char* const notAvailable : {"1", "0"}) {  // "1" switches the feature off
            Application app(chip, Application::kContent, /*rateConversion=*/0,
                            {{"QMXNextVideoSettings_NA", "1"},
                             {"ChromaCorrector_NA", notAvailable},
                             {"ChromaCorrectorStrenghth_DEF", "100"}});
            const sim::SurfaceHandle video = app.Surface(sim::kNv12, 60),
                                     screen = app.Surface(sim::kArgb8888, 0);
            for (uint32_t row = 0; row < kHeight; ++row) {
                std::ranges::fill(app.device.View(video).Row(0, row).subspan(32), std::byte{160});
                std::ranges::fill(app.device.View(video).Row(1, row / 2).subspan(36), std::byte{160});
            }
            app.ShowAloneAndUnderLayer(screen, video,
                                       [&] { colors.push_back(app.PixelAt(screen, 34, 20)[0]); });
        }
        EXPECT_GT(std::abs(colors[2] - colors[0]), 10) << chip.family;
        EXPECT_NEAR(colors[3], colors[2], 2) << chip.family;
    }
}

/// A wide, an upright and a wide photo are shown for a second each. Each soon has its contrast enhanced,
/// whether stabilisation is on or not.
TEST(VideoProcessor, EnhancesTheContrastOfEachPhotoInASlideshow) {
    platform::ManualClock clock;
    for (const char* const isStabilized : {"0", "1"}) {
        Application app(sim::kChip130, {.inputWidth = 128, .inputHeight = 128, .outputRate = {25, 1}},
                        /*rateConversion=*/0,
                        {{"QMXNextVideoSettings_NA", "1"},
                         {"DynamicContrast_ENABLE_DEF", "1"},
                         {"CameraShake_ENABLE_DEF", isStabilized}});
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        uint32_t frame = 0;
        for (const uint32_t width : {128u, 96u, 128u}) {
            const uint32_t height = 224 - width;  // 128 x 96, or 96 x 128
            const sim::SurfaceHandle photo = app.device.CreateSurface({.width = width, .height = height});
            sim::Fill(app.device.View(photo), {0, 0, kToTheEnd, kToTheEnd}, 0x80'80'80);
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < width; ++x)
                    app.device.View(photo).Row(0, y)[x] = std::byte(90 + 60 * x / width);
            const Ticket* const input = app.Input(photo);
            std::array<int, 2> contrasts{};  // in the first frame, and a second later
            for (int i = 0; i < 25; ++i) {   // 25 frames of 40 ms
                // With a neighbour, the surface is known to keep its picture.
                const DxxProcessorStream stream{
                    .isEnabled = 1, .pastFrames = 1, .past = &input, .input = input};
                ASSERT_EQ(app.Blit(app.Output(screen), std::span(&stream, 1), frame++), 0u);
                contrasts[i != 0] = app.PixelAt(screen, kWidth - 8, 20)[1] - app.PixelAt(screen, 8, 20)[1];
                clock.Advance(std::chrono::milliseconds(40));
            }
            // The difference between the right and the left has grown.
            EXPECT_GT(contrasts[1], contrasts[0] + 5) << isStabilized << ", before frame " << frame;
        }
    }
}

/// No feature improves such videos when they are shown alone on RGB, so none may under a layer.
TEST(VideoProcessor, DoesNotEnhanceYuy2VideosUnderALayer) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip146}) {
        Application app(chip, Application::kContent, /*rateConversion=*/0,
                        {{"CmMode_DynamicContrast", kContrastByCurve}});
        for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
        app.Set(&Table::SetAlpha, kStream1, kOn, 1.0f);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const layer = app.Input(app.Surface(sim::kArgb8888, 0));
        // The first frame has no layer. If contrast were enhanced, it would be seen from the second one on.
        for (uint32_t frame = 0; frame < 6; ++frame) {
            const sim::SurfaceHandle video =
                app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2});
            sim::Fill(app.device.View(video), {0, 0, int(kWidth), int(kHeight)}, 0xBC'80'80);
            std::vector<DxxProcessorStream> shown{{.isEnabled = 1, .input = app.Input(video)}};
            if (frame > 0) shown.push_back({.isEnabled = 1, .input = layer});
            EXPECT_EQ(app.Blit(app.Output(screen), shown, frame), 0u);
            // The luma 0xBC as it is shown without features: (188 - 16) * 255 / 219.
            EXPECT_NEAR(app.PixelAt(screen, 20, 20)[1], 200, 1) << chip.family << ": frame " << frame;
        }
    }
}

/// With further streams, even disabled ones, a frame is drawn to its output directly instead of to another
/// surface. It must look the same.
TEST(VideoProcessor, DrawsEqualHdrFramesDirectlyAndThroughAnIntermediateSurface) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const uint32_t format : {sim::kArgb8888, sim::kAbgr8888, sim::kRgb2101010, sim::kBiased2101010,
                                      kHalfFloat, sim::kNv12, sim::kP010}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << format);
            Application app(chip);
            const sim::SurfaceHandle video = app.Surface(sim::kP010, 0);
            for (uint32_t y = 0; y < kHeight; ++y) {
                const auto row = app.device.View(video).Row(0, y);
                for (uint32_t x = 0; x < kWidth; ++x) {
                    // A ten-bit gradient, in the upper bits of 16.
                    const auto luma = uint16_t((64 + 11 * x + 2 * y) << 6);
                    std::memcpy(&row[size_t{2} * x], &luma, sizeof(luma));
                }
            }
            const HostRect corner{40, 32, 64, 48};
            app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
            for (const uint32_t i : {0u, 1u}) app.Set(&Table::SetColorSpace, i, kStudioPq);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            std::vector<std::vector<std::byte>> rows;
            for (const size_t streams : {2, 4}) {  // the last two are disabled
                std::vector<DxxProcessorStream> shown(streams);
                for (size_t i = 0; i < 2; ++i) shown[i] = {.isEnabled = 1, .input = app.Input(video)};
                const sim::SurfaceHandle screen =
                    app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
                EXPECT_EQ(app.Blit(app.Output(screen), shown), 0u);
                const auto row = app.device.View(screen).Row(0, 40);  // crosses both videos
                rows.emplace_back(row.begin(), row.end());
            }
            EXPECT_EQ(rows[0], rows[1]);
        }
    }
}

/// Four pixels share a chroma sample, also if the target rectangle ends between them.
TEST(VideoProcessor, LetsNoBackgroundBleedOutOfTheTargetRectangle) {
    Application app(sim::kChip146);
    const sim::SurfaceHandle screen = app.Surface(sim::kP010, 128);
    const HostRect place{0, 3, kWidth, kHeight};  // the lines 2 and 3 share chroma
    const std::array<float, 4> white{1, 1, 1, 1};
    const DxxLightData light{.mostLuminance = 400};  // of video and display, so tones needn't be mapped
    // A white background below three grey HDR videos, of which the lowest is rotated by 180 degrees.
    app.Set(&Table::SetTargetRect, kOn, &place);
    app.Set(&Table::SetBackground, /*isYuv=*/0, white.data());
    app.Set(&Table::SetRotation, kStream0, kOn, /*quarters=*/2u);
    app.Set(&Table::SetLightData, kStream0, kHdr10, uint32_t(sizeof(light)),
            static_cast<const void*>(&light));
    app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(light)), static_cast<const void*>(&light));
    EXPECT_EQ(app.Blit(app.Output(screen), std::vector(3, app.Input(app.Surface(sim::kP010, 128)))), 0u);
    // Three rows of chroma, for the lines 0 to 5. The old contents and the videos are grey, with a chroma of
    // 128.
    for (const uint32_t y : {0u, 1u, 2u})
        EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(1, y)[21]), 128, 1) << y;
}

/// Videos are converted to the output's transfer function, both alone and with other streams.
TEST(VideoProcessor, ConvertsTransferFunctionsEquallyWithAndWithoutALayer) {
    struct Case {
        uint32_t space, format, display;  // colour space of the video; format and colour space of the output
    };
    constexpr Case kCases[] = {{kStudioPq, kHalfFloat, kLinearRgb},
                               {kStudioHlg, kHalfFloat, kLinearRgb},
                               {kStudioHlg, sim::kRgb2101010, kPqRgb},
                               {kStudioPq, sim::kRgb2101010, kPqRgb},
                               {kBt709, sim::kRgb2101010, kPqRgb}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const auto& [space, format, display] : kCases) {
            SCOPED_TRACE(testing::Message() << chip.family << ": " << space << " on " << display);
            Application app(chip);
            const sim::SurfaceHandle video = app.Surface(sim::kP010, 120);
            app.Set(&Table::SetColorSpace, kStream0, space);
            app.Set(&Table::SetOutputColorSpace, display);
            std::vector<std::vector<std::byte>> pixels;
            const sim::SurfaceHandle screen =
                app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
            app.ShowAloneAndUnderLayer(screen, video, [&] {
                // 8 bytes from 160 on: pixel 20 in half floats, or the pixels 40 and 41 in ten-bit RGB.
                const auto pixel = app.device.View(screen).Row(0, 20).subspan(160, 8);
                pixels.emplace_back(pixel.begin(), pixel.end());
            });
            EXPECT_EQ(pixels[0], pixels[1]);
        }
    }
}

/// The host refuses one call during the first frame: each call in turn, after a frame without refusals (-1)
/// has shown what is expected. The first frame either fails or is correct, and the next one is correct.
TEST(VideoProcessor, ShowsNoFrameWithWrongHdrConversionWhenTheHostRefusesACall) {
    struct Case {
        const sim::Chip& chip;
        uint32_t picture, space;   // format and colour space of the streams
        uint32_t screen, display;  // and of the output
    };
    const Case kCases[] = {{sim::kChip143, sim::kArgb8888, kSdrRgb, sim::kP010, kStudioPq},
                           {sim::kChip143, sim::kP010, kStudioPq, sim::kArgb8888, kSdrRgb},
                           {sim::kChip146, sim::kArgb8888, kSdrRgb, sim::kP010, kStudioPq}};
    for (const auto& [chip, picture, space, screen, display] : kCases)
        for (const Callback callback :
             {Callback::DxxCreateResource, Callback::DxxLockAllocation, Callback::DxxCommitCommandBuffer}) {
            std::vector<std::byte> wanted;
            int calls = 0;  // of this callback, in a frame without refusals
            for (int refused = -1; refused < calls; ++refused) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << ": " << picture << ", " << callback << ' ' << refused);
                Application app(chip);
                const std::vector inputs(2, app.Input(app.Surface(picture, 120)));
                const HostRect place{8, 8, 56, 40};
                app.Set(&Table::SetDestinationRect, kStream1, kOn, &place);
                for (const uint32_t i : {0u, 1u}) app.Set(&Table::SetColorSpace, i, space);
                app.Set(&Table::SetOutputColorSpace, display);
                const sim::SurfaceHandle shown =
                    app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = screen});
                const Ticket* const output = app.Output(shown);
                const size_t before = app.bed.journal.calls.size();
                if (refused >= 0) app.bed.faults.Fail(callback, 1, refused);
                const bool isShown = app.Blit(output, inputs) == 0;
                if (refused < 0) {
                    ASSERT_TRUE(isShown);
                    calls = static_cast<int>(CallsOf(app.bed.journal, callback, before).size());
                }
                // The refusal is over, so the same frame succeeds.
                if (!isShown) {
                    EXPECT_EQ(app.Blit(output, inputs), 0u);
                }
                std::vector<std::byte> pixels;
                for (uint32_t y = 0; y < kHeight; ++y) {
                    const auto row = app.device.View(shown).Row(0, y);
                    pixels.insert(pixels.end(), row.begin(), row.end());
                }
                if (refused < 0) wanted = pixels;
                EXPECT_TRUE(pixels == wanted);
            }
            EXPECT_GT(calls, 0);
        }
}

TEST(VideoProcessor, FillsExactlyTheTargetRectangleWhenTheOutputIsConstricted) {
    constexpr HostRect kTarget{5, 7, 58, 41};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Application app(chip);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        app.Set(&Table::SetTargetRect, kOn, &kTarget);
        app.Set(&Table::SetConstriction, kOn, DxxSize{40, 30});
        const Ticket* const white = app.Input(app.Surface(sim::kArgb8888, 255));
        EXPECT_EQ(app.Blit(app.Output(screen), {white}), 0u);
        // The first pixel, the last column and the last row of the target, and then the columns next to it.
        for (const auto& [x, y] : {std::pair{5u, 7u}, {57u, 20u}, {30u, 40u}})
            EXPECT_EQ(app.PixelAt(screen, x, y), kWhite) << chip.family << ": " << x << ", " << y;
        EXPECT_EQ(app.PixelAt(screen, 4, 20), kBlack);
        EXPECT_EQ(app.PixelAt(screen, 58, 20), kBlack);
    }
}

/// The default colour space depends on the size: that of the output counts, not that of the smaller
/// constricted frame.
TEST(VideoProcessor, ChoosesTheColorSpaceByTheOutputsSizeWhenConstricted) {
    constexpr int kBlue = 32;  // luma of blue in BT.709; in BT.601 it would be 41
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146})
        for (const DxxSize size : {DxxSize{}, DxxSize{640, 360}}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << size.width);
            Application app(chip);
            const sim::SurfaceHandle photo = app.Surface(sim::kXrgb8888, 0),
                                     screen = app.device.CreateSurface(
                                         {.width = 1280, .height = 720, .format = sim::kNv12});
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x)
                    app.device.View(photo).Row(0, y)[4 * x] = std::byte{255};
            app.Set(&Table::SetConstriction, size.width != 0, size);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(photo)}), 0u);
            EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 300)[600]), kBlue, 1);
        }
}

TEST(VideoProcessor, RefusesConstrictionSizesBeyondTheLargestSurface) {
    Application app;
    const Ticket* const output = app.Output(app.Surface(sim::kNv12, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 120));
    app.Set(&Table::SetConstriction, kOn, DxxSize{/*width=*/0x80000000, /*height=*/2});
    EXPECT_NE(app.Blit(output, {video}), 0u);
    app.Set(&Table::SetConstriction, kOff, DxxSize{});
    EXPECT_EQ(app.Blit(output, {video}), 0u);
}

/// The library requests higher clocks with the first picture, and again with the first one after a pause.
TEST(VideoProcessor, RequestsGpuClocksOnlyDuringPlayback) {
    platform::ManualClock clock;
    Application app;
    const auto clocks = WatchClocks(app.bed);
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 126));
    EXPECT_EQ(app.Blit(output, {video}), 0u);
    const DriverClocks playing = *clocks;
    EXPECT_NE(playing, DriverClocks{});
    for (int i = 0; i < 2; ++i) {
        clock.Advance(std::chrono::seconds(2));  // long enough to count as a pause
        EXPECT_EQ(*clocks, DriverClocks{});
        EXPECT_EQ(app.Blit(output, {video}), 0u);
        EXPECT_EQ(*clocks, playing);
    }
}

/// Both videos of a cross-fade are stabilised, each at 14 GPU cycles per pixel: here 16.13 MHz, for 60
/// pictures a second on 16 compute units that are used for 3/4 of the time. If the GPU can't run that fast,
/// both are stabilised at its highest clock.
TEST(VideoProcessor, RequestsHigherGpuClocksWhileTwoStabilizedVideosCrossFade) {
    // Engine and memory clock, in units of 10 kHz. Both clocks follow from the GPU cycles and bytes that the
    // library expects to need for each pixel. Of the engine clock, the fade itself takes 778, and stabilising
    // the other video 1613.
    constexpr DriverClocks kAlone{4723, 7451}, kBothStabilized{4723 + 778 + 1613, 9792};
    constexpr uint32_t kTileMode = 9;  // any layout other than a linear one
    const struct {
        const char* name;
        sim::SurfaceDescription other;         // the second video
        DriverClocks fading;                   // expected while both are shown
        const char* highestHz = "1200000000";  // of the GPU
    } cases[] = {
        {"NV12", {.format = sim::kNv12}, kBothStabilized},
        {"tiled NV12", {.format = sim::kNv12, .tiling = kTileMode, .isForUnderlay = true}, kBothStabilized},
        {"YUY2, which becomes NV12 as the output", {.format = sim::kYuy2}, kBothStabilized},
        {"RGB, which isn't stabilised", {.format = sim::kArgb8888}, {4723 + 778, 9437}},
        {"slow GPU", {.format = sim::kNv12}, {6000, 9792}, "60000000"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        platform::ManualClock time;
        Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                        {{"QMXNextVideoSettings_NA", "1"},
                         {"CameraShake_ENABLE_DEF", "1"},
                         {"RIR_gpuClkHz", c.highestHz}});
        for (const uint32_t stream : {0u, 1u}) app.Set(&Table::SetAutoProcessing, stream, kOn);
        app.Set(&Table::SetAlpha, kStream1, kOn, 0.5f);
        const auto clocks = WatchClocks(app.bed);
        // The simulated GPU needs a rule for tiled surfaces. Pixels aren't compared, so rows will do.
        app.bed.gpu.GetMemory().SetTiles(
            [](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) { return uint64_t{y} * pitch + x; });
        const auto picture = [&](sim::SurfaceDescription description) {
            description.width = 640;
            description.height = 360;
            return app.Input(app.device.CreateSurface(description));
        };
        const Ticket* const output = app.Output(app.Surface(sim::kNv12, 0));
        const Ticket* const video = picture({.format = sim::kNv12});
        const Ticket* const other = picture(c.other);
        const auto expectClocks = [&](const std::vector<const Ticket*>& shown, const DriverClocks& expected) {
            EXPECT_EQ(app.Blit(output, shown), 0u);
            EXPECT_NEAR(clocks->first, expected.first, 1) << shown.size() << " streams";
            EXPECT_NEAR(clocks->second, expected.second, 1) << shown.size() << " streams";
        };
        // Before, during and after the fade.
        expectClocks({video}, kAlone);
        expectClocks({video, other}, c.fading);
        expectClocks({video}, kAlone);
    }
}

/// The user may change a setting while a frame is drawn. It applies from the next frame on, and never to a
/// part of a frame.
TEST(VideoProcessor, AppliesChangesOfBrightnessToWholeFramesOnly) {
    constexpr uint32_t kStreams = 15, kColumn = 4;  // the same video in 15 columns of 4 pixels
    Application app(sim::kChip146, Application::kContent, /*rateConversion=*/0,
                    {{"QMXNextVideoSettings_NA", "1"}});
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
    const Ticket* const output = app.Output(screen);
    const std::vector<const Ticket*> videos(kStreams, app.Input(app.Surface(sim::kNv12, 100)));
    for (uint32_t i = 0; i < kStreams; ++i) {
        const HostRect column{static_cast<int32_t>(i * kColumn), 0, static_cast<int32_t>((i + 1) * kColumn),
                              kHeight};
        app.Set(&Table::SetDestinationRect, i, kOn, &column);
    }
    // On another thread, the user moves the brightness control from 0 to 59, again and again.
    std::jthread user([&](const std::stop_token& stop) {
        HostVideoSettings settings{.hasUsualColors = 0};  // the user has chosen colours
        while (!stop.stop_requested()) {
            settings.brightness = (settings.brightness + 1) % 60;
            EventDispatcher::Post(app.device.Library(), HostEvent::VideoSettings, &settings);
        }
    });
    for (int frame = 0; frame < 20; ++frame) {
        ASSERT_EQ(app.Blit(output, videos), 0u);
        // All columns have the brightness of the first.
        for (uint32_t i = 1; i < kStreams; ++i)
            ASSERT_EQ(app.PixelAt(screen, i * kColumn + 2, 20), app.PixelAt(screen, 2, 20)) << frame;
    }
}

}  // namespace
}  // namespace mmd::processor_frames_test
