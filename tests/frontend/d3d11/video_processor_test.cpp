#include "frontend/d3d11/video_processor.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <gtest/gtest.h>

#include "capability/engine/capability_engine.h"
#include "capability/quality_manager.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "frontend/d3d11/processor_application.h"
#include "mmd/capability_provider.h"
#include "module/adapter_core.h"
#include "platform/clock.h"
#include "services/driver_escapes.h"
#include "services/escape_block.h"
#include "services/thread_pool.h"
#include "support/failing_heap.h"

namespace mmd::video_processor_test {
namespace {

// Most pictures here have a single colour, so a test reads one pixel or sample: `Row(0, 20)[20]` is byte 20
// in line 20 of plane 0, which has luma or whole pixels. Plane 1 of NV12 and P010 has Cb and Cr in turn.
// Videos have studio range: a luma of 16 is black, and 235 is white.
//
// `Blit` returns 0 for success. `SetAlpha` also makes the alpha channel of a layer's pixels count, so many
// tests call it with 1. `SetAutoProcessing` allows the features that the user has chosen. A `Color` has blue
// first.
//
// Settings: `CmMode_X` has a bit for each mode in which feature X may run; 0 is off. If
// `QMXNextVideoSettings_NA` is 1, `X_ENABLE_DEF` switches features on instead of the user's control panel:
// `FrameRateConv` interpolates frames, `CameraShake` stabilises.

using Application = ProcessorApplication;
using Table = DxxFunctionTable;
using Color = Application::Color;

constexpr uint32_t kFailed = 0x80004005, kInvalidArgument = 0x80070057;
constexpr uint32_t kWidth = Application::kWidth, kHeight = Application::kHeight;
constexpr Color kRed{0, 0, 255}, kWhite{255, 255, 255}, kBlack{};
constexpr uint32_t kHdr10 = 1;  // type of HDR metadata

// Colour spaces, by their numbers in Direct3D 11: RGB, and then YUV.
constexpr uint32_t kStudioRgb = 2, kPqRgb = 12, kBt2020Rgb = 17;
constexpr uint32_t kBt709 = 8, kBt2020 = 10, kStudioPq = 13, kStudioHlg = 18;

// Modes of the features, for the settings `CmMode_...`.
constexpr const char* kContrastByCurve = "2";     // DynamicContrast, from the second frame on
constexpr const char* kInterpolateVideos = "2";   // FrameRateConv
constexpr const char* kNewerStabilization = "2";  // CameraShake

/// A surface that the host has tiled for a display plane can't be drawn to directly: frames are composed
/// elsewhere and copied as a whole.
TEST(VideoProcessor, CopiesFramesToDisplayPlanesWithASwizzledLayout) {
    for (const sim::Chip& chip : {sim::kChip141, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        constexpr uint32_t kPitch = 256;                         // bytes between two lines of the outputs
        const auto swizzle = [](uint32_t x) { return x ^ 64; };  // swaps blocks of 64 bytes in each line
        app.bed.gpu.GetMemory().SetTiles([&](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) {
            return uint64_t{y} * pitch + swizzle(x);
        });
        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 0);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) app.device.View(video).Row(0, y)[x] = std::byte(16 + x + y);
        constexpr uint32_t kLinear = 0, kSwizzled = 9;  // layouts of the output
        const auto show = [&](uint32_t tiling) {
            const sim::SurfaceHandle screen = app.device.CreateSurface(
                {.width = kWidth, .height = kHeight, .tiling = tiling, .isForUnderlay = true});
            app.bed.journal.calls.clear();
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
            return screen;
        };
        // Counts surfaces of the frame's size that the library has created since the last call of `show`.
        const auto countIntermediateSurfaces = [&] {
            return std::ranges::count_if(app.bed.journal.calls, [](const sim::HostCall& call) {
                const auto record = call.Record<DxxCreateRecord>();
                return call.callback == sim::Callback::DxxCreateResource && record.width == kWidth &&
                       record.height == kHeight;
            });
        };
        // A frame needs an intermediate surface only for the swizzled output, and its bytes are those of the
        // linear one in another order.
        const sim::SurfaceView plain = app.device.View(show(kLinear));
        EXPECT_EQ(countIntermediateSurfaces(), 0);
        const sim::SurfaceView swizzled = app.device.View(show(kSwizzled));
        EXPECT_EQ(countIntermediateSurfaces(), 1);
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight / (plane + 1); ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    const size_t at = plain.layout.planes[plane].offset + size_t{y} * kPitch;
                    ASSERT_EQ(swizzled.bytes[at + swizzle(x)], plain.bytes[at + x]) << x << ", " << y;
                }
    }
}

TEST(VideoProcessor, AppliesTheRectanglesLumaKeyAndContrastOfEachStream) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const output = app.Output(screen);
        const Ticket* const video = app.Input(app.Surface(sim::kNv12, 235));
        const Ticket* const second = app.Input(app.Surface(sim::kNv12, 16));
        const HostRect inner{8, 0, 56, 48}, corner{40, 32, 64, 48};
        constexpr float kRedColor[]{1, 0, 0, 1};
        app.Set(&Table::SetBackground, /*isYuv=*/0, kRedColor);
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &inner);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
        EXPECT_EQ(app.Blit(output, {video, second}), 0u);
        EXPECT_EQ(app.PixelAt(screen, 2, 10), kRed) << "the background";
        EXPECT_EQ(app.PixelAt(screen, 30, 10), kWhite) << "the first video";
        EXPECT_EQ(app.PixelAt(screen, 50, 40), kBlack) << "the second video";

        // The second video covers the frame. Its black is transparent now, so the first video shows through,
        // whose contrast of 0 turns its white into black.
        app.Set(&Table::SetDestinationRect, kStream1, /*enable=*/2, &corner);  // only 1 switches it on
        app.Set(&Table::SetLumaKey, kStream1, kOn, 0.0f, 0.5f);
        app.Set(&Table::SetFilter, kStream0, kContrastFilter, kOn, 0);
        EXPECT_EQ(app.Blit(output, {video, second}), 0u);
        EXPECT_EQ(app.PixelAt(screen, 50, 40), kBlack);
        EXPECT_EQ(app.PixelAt(screen, 2, 10), kRed) << "through the key";

        // A constricted frame is drawn in that size and upscaled.
        app.Set(&Table::SetFilter, kStream0, kContrastFilter, kOff, 0);
        app.Set(&Table::SetConstriction, kOn, DxxSize{32, 24});
        EXPECT_EQ(app.Blit(output, {video}), 0u);
        EXPECT_EQ(app.PixelAt(screen, 2, 10), kRed);
        EXPECT_EQ(app.PixelAt(screen, 30, 10), kWhite);
    }
}

/// A red video is red in each RGB format, whether it fills the output or not.
TEST(VideoProcessor, ShowsRedVideoAsRedInEachRgbFormat) {
    struct Case {
        uint32_t format;
        uint32_t redShift, blueShift;  // positions of these components in a pixel, in bits
        uint32_t mask;                 // largest value of a component
    };
    constexpr Case kCases[] = {
        {sim::kArgb8888, 16, 0, 0xFF}, {sim::kAbgr8888, 0, 16, 0xFF}, {sim::kRgb2101010, 0, 20, 0x3FF}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const auto& [format, redShift, blueShift, mask] : kCases) {
            for (const int32_t left : {0, 8}) {
                SCOPED_TRACE(testing::Message() << chip.family << ", " << format << " from " << left);
                Application app(chip);
                // The red of BT.709, with a Y of 63, a Cb of 102 and a Cr of 240. This small video counts as
                // BT.601, where it's a little darker: 233 of 255.
                const sim::SurfaceHandle video = app.Surface(sim::kNv12, 63),
                                         screen = app.device.CreateSurface(
                                             {.width = kWidth, .height = kHeight, .format = format});
                for (uint32_t row = 0; row < kHeight / 2; ++row)
                    for (uint32_t x = 0; x < kWidth; ++x)
                        app.device.View(video).Row(1, row)[x] = std::byte(x % 2 == 0 ? 102 : 240);
                const HostRect inner{left, 0, kWidth, kHeight};
                app.Set(&Table::SetDestinationRect, kStream0, kOn, &inner);
                EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
                uint32_t pixel = 0;
                std::memcpy(&pixel, &app.device.View(screen).Row(0, 20)[size_t{4} * 30], sizeof(pixel));
                EXPECT_GT(pixel >> redShift & mask, mask * 9 / 10);
                EXPECT_LT(pixel >> blueShift & mask, mask / 10);
            }
        }
    }
}

/// The left half of the video, which is for the left eye, is white, and the right half is black. The output
/// has a slice for each eye.
TEST(VideoProcessor, WritesTheRightViewOfASideBySideVideoOnlyInStereo) {
    Application app;
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0, /*count=*/2),
                             video = app.Surface(sim::kNv12, 235);
    for (uint32_t row = 0; row < kHeight; ++row)
        std::ranges::fill(app.device.View(video).Row(0, row).subspan(kWidth / 2, kWidth / 2), std::byte{16});
    constexpr uint32_t kSideBySide = 1;
    app.Set(&Table::SetStereoFormat, kStream0, kOn, kSideBySide, /*leftIsFirst=*/1, /*baseIsFirst=*/1,
            /*flip=*/0u, /*offset=*/0);
    EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
    EXPECT_EQ(app.PixelAt(screen, 60, 10), kWhite) << "only the first view";
    app.Set(&Table::SetStereoOutput, kOn);
    EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), kInvalidArgument) << "only one slice";
    EXPECT_EQ(app.Blit(app.Output(screen, /*count=*/2), {app.Input(video)}), 0u);
    EXPECT_EQ(app.PixelAt(screen, 60, 10), kWhite);
    EXPECT_EQ(app.PixelAt({screen.resource, 1}, 20, 10), kBlack);
}

/// A developer setting leaves blits to the host, to show what is left without the library's programs.
TEST(VideoProcessor, LetsTheHostScaleRgbWhenADeveloperSettingAsksForIt) {
    // The setting's value, and how many copies the host makes. 0 composes the frame as usual, 1 has the host
    // copy the source rectangle, and with 2 the library copies the whole picture.
    for (const auto& [mode, blits] : {std::pair{"0", 0}, {"1", 1}, {"2", 0}}) {
        Application app(sim::kChip130, Application::kContent, /*rateConversion=*/0,
                        {{"DX11_1_VpBltMode", mode}});
        const sim::SurfaceHandle picture = app.Surface(sim::kArgb8888, 200),
                                 screen = app.Surface(sim::kArgb8888, 0);
        const HostRect place{8, 4, 40, 20};  // contains the pixel that is compared
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
        app.Set(&Table::SetSourceRect, kStream0, kOn, &place);
        app.bed.journal.calls.clear();
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
        EXPECT_EQ(app.bed.journal.Count(sim::Callback::DxxBlt), blits) << mode;
        EXPECT_EQ(std::to_integer<int>(app.device.View(screen).Row(0, 10)[4 * 20]), 200) << mode;
    }
}

/// The host opens a slice of a texture array first, and provides its address later. The frame is
/// composed as usual ("0"), or the picture is only copied, by a developer setting ("2").
TEST(VideoProcessor, RefusesTextureSlicesWithoutMemory) {
    for (const char* const mode : {"0", "2"}) {
        Application app(sim::kChip110, Application::kContent, /*rateConversion=*/0,
                        {{"DX11_1_VpBltMode", mode}});
        const sim::SurfaceHandle whole = app.Surface(sim::kArgb8888, 0, /*count=*/2), bare{whole.resource, 1};
        // Open the second slice, which has no address yet.
        constexpr uint32_t kLinear = 1;
        const DxxSliceArguments opened{.resource = *app.device.PlaceOf(whole.resource),
                                       .slice = bare.subresource,
                                       .width = kWidth,
                                       .height = kHeight,
                                       .swizzleModes = kLinear};
        DxxSliceResult room;
        ASSERT_EQ(app.device.Call(&Table::OpenSlice, &opened, &room), 0u);
        const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(whole)}), 0u);
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(bare)}), kFailed);
        EXPECT_EQ(app.Blit(app.Output(bare), {app.Input(screen)}), kFailed);
    }
}

/// The left view is white, and the right one is black with a grey corner, which shows where the view begins.
/// Both are halves of the same picture, or two pictures.
TEST(VideoProcessor, WritesBothViewsOfEachStereoFormat) {
    enum Format : uint32_t { kSideBySide = 1, kTopAndBottom, kSeparate };
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t format : {kSideBySide, kTopAndBottom, kSeparate}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", format " << format);
            Application app(chip);
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0, /*count=*/2),
                                     video = app.Surface(sim::kNv12, 235),
                                     other = app.Surface(sim::kNv12, 235);
            // Where both views are in one picture, the right one is its right or its lower half.
            const uint32_t left = format == kSideBySide ? kWidth / 2 : 0,
                           top = format == kTopAndBottom ? kHeight / 2 : 0;
            const auto paint = [&](uint32_t width, uint32_t height, uint8_t luma) {
                for (uint32_t row = top; row < top + height; ++row)
                    std::ranges::fill(
                        app.device.View(format == kSeparate ? other : video).Row(0, row).subspan(left, width),
                        std::byte{luma});
            };
            paint(kWidth - left, kHeight - top, 16);
            paint((kWidth - left) / 4, (kHeight - top) / 4, 126);
            app.Set(&Table::SetStereoFormat, kStream0, kOn, format, /*leftIsFirst=*/1, /*baseIsFirst=*/1,
                    /*flip=*/0u, /*offset=*/0);
            app.Set(&Table::SetStereoOutput, kOn);
            const DxxProcessorStream stream{
                .isEnabled = 1, .input = app.Input(video), .inputRight = app.Input(other)};
            ASSERT_EQ(app.Blit(app.Output(screen, /*count=*/2), std::span(&stream, 1)), 0u);
            const sim::SurfaceHandle rightScreen{screen.resource, 1};
            for (const auto& [x, y] : {std::pair{5u, 5u}, {60u, 10u}, {20u, 40u}})
                EXPECT_EQ(app.PixelAt(screen, x, y), kWhite) << x << ", " << y;
            EXPECT_NEAR(app.PixelAt(rightScreen, 5, 5)[0], 128, 1) << "the corner";
            EXPECT_EQ(app.PixelAt(rightScreen, 60, 10), kBlack);
            EXPECT_EQ(app.PixelAt(rightScreen, 20, 40), kBlack);
        }
}

/// HDR pictures are tone-mapped to an SDR display by the brightness in their metadata.
TEST(VideoProcessor, ToneMapsHdrVideoByThePeakBrightnessInItsMetadata) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        const Ticket* const output = app.Output(screen);
        const Ticket* const video = app.Input(app.Surface(sim::kP010, 120));
        // The grey that is shown for a video with this peak brightness, in nits.
        const auto greyFor = [&](uint32_t brightest) {
            const DxxLightData light{.mostLuminance = brightest};
            app.Set(&Table::SetLightData, kStream0, kHdr10, uint32_t(sizeof(light)),
                    static_cast<const void*>(&light));
            EXPECT_EQ(app.Blit(output, {video}), 0u);
            return app.PixelAt(screen, 20, 20)[1];
        };
        app.Set(&Table::SetOutputColorSpace, kSdrRgb);
        app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
        // The same luma is shown brighter if the video has no brighter parts that need the display's range.
        const int narrow = greyFor(200), wide = greyFor(4000);
        EXPECT_GT(narrow, wide + 10);
        EXPECT_EQ(greyFor(200), narrow);
        const uint32_t wrongType = 0;
        app.Set(&Table::SetLightData, kStream0, wrongType, 0u, static_cast<const void*>(nullptr));
        EXPECT_EQ(app.Blit(output, {video}), 0u);
        EXPECT_EQ(app.PixelAt(screen, 20, 20)[1], wide) << "without metadata, 4,000 nits are assumed";

        // The result is the same in a frame with another stream.
        const HostRect corner{40, 32, 64, 48};
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
        EXPECT_EQ(app.Blit(output, {video, app.Input(app.Surface(sim::kNv12, 16))}), 0u);
        EXPECT_NEAR(app.PixelAt(screen, 20, 20)[1], wide, 2);
        EXPECT_EQ(app.PixelAt(screen, 50, 40), kBlack);
    }
}

/// Whatever the metadata say, brighter values stay brighter, and grey stays grey.
TEST(VideoProcessor, KeepsGreyNeutralAndBrightnessInOrderWithInvalidHdrMetadata) {
    constexpr uint32_t kMost = UINT32_MAX, kNit = 10'000;  // the least luminance is in units of 1/10,000 nit
    // The primaries and the white point of DCI-P3 displays, in units of 1/50,000.
    constexpr DxxLightData kUsual{.red = {34000, 16000},
                                  .green = {13250, 34500},
                                  .blue = {7500, 3000},
                                  .white = {15635, 16450},
                                  .mostLuminance = 1000};
    struct Case {
        const char* what;                    // for messages
        void (*change)(DxxLightData& told);  // makes the metadata invalid
    };
    constexpr Case kCases[] = {
        {"all zeros", [](auto& told) { told = {}; }},
        {"no peak brightness", [](auto& told) { told.mostLuminance = 0; }},
        {"brighter than the sun", [](auto& told) { told.mostLuminance = kMost; }},
        {"least luminance above the peak", [](auto& told) { told.leastLuminance = 2000 * kNit; }},
        {"least luminance equal to the peak", [](auto& told) { told.leastLuminance = 1000 * kNit; }},
        {"no white point", [](auto& told) { told.white = {}; }},
        {"white point beyond red",
         [](auto& told) {
             told.white = {45000, 2500};
         }},
        {"three equal primaries", [](auto& told) { told.red = told.blue = told.green; }},
    };
    Application app;
    app.Set(&Table::SetOutputColorSpace, kSdrRgb);
    app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
    const Ticket* const output = app.Output(screen);
    const Ticket* const dark = app.Input(app.Surface(sim::kP010, 90));
    const Ticket* const bright = app.Input(app.Surface(sim::kP010, 150));
    for (const auto& [what, change] : kCases) {
        for (const bool isDisplay : {false, true}) {
            SCOPED_TRACE(testing::Message() << what << (isDisplay ? " of the display" : ""));
            DxxLightData stream = kUsual, display = kUsual;
            change(isDisplay ? display : stream);
            const auto size = uint32_t(sizeof(DxxLightData));
            app.Set(&Table::SetLightData, kStream0, kHdr10, size, static_cast<const void*>(&stream));
            app.Set(&Table::SetOutputLightData, kHdr10, size, static_cast<const void*>(&display));
            EXPECT_EQ(app.Blit(output, {dark}), 0u);
            const Color first = app.PixelAt(screen, 20, 20);
            EXPECT_EQ(app.Blit(output, {bright}), 0u);
            const Color second = app.PixelAt(screen, 20, 20);
            // The brighter luma is seen as brighter. Blue and red may differ a little from green.
            EXPECT_GT(second[1], first[1] + 5);
            EXPECT_NEAR(second[0], second[1], 12);
            EXPECT_NEAR(second[2], second[1], 12);
        }
    }
}

/// The user's contrast enhancement works in each output format, and if the video covers only a part of the
/// output.
TEST(VideoProcessor, EnhancesContrastEquallyInEachRgbFormatAndPosition) {
    constexpr uint32_t kBigWidth = 640, kBigHeight = 368;
    // Shows the video from column `left` on, with contrast enhancement in this mode ("0" for none). Returns
    // the difference between the brightest and the darkest green in a line of the output.
    const auto contrastOf = [&](uint32_t format, int32_t left, const char* mode) {
        // "VQOnDX11" applies video improvements to Direct3D 11, too.
        Application app(sim::kChip130, {.inputWidth = kBigWidth, .inputHeight = kBigHeight},
                        /*rateConversion=*/0, {{"CmMode_DynamicContrast", mode}, {"VQOnDX11", "1"}});
        const auto make = [&](uint32_t kind) {
            return app.device.CreateSurface({.width = kBigWidth, .height = kBigHeight, .format = kind});
        };
        const sim::SurfaceHandle video = make(sim::kNv12), screen = make(format);
        // Blocks of 8 x 8 pixels, with lumas from 90 to 149.
        for (uint32_t y = 0; y < kBigHeight; ++y) {
            const auto row = app.device.View(video).Row(0, y);
            for (uint32_t x = 0; x < kBigWidth; ++x) row[x] = std::byte(90 + (x / 8 * 7 + y / 8 * 13) % 60);
            std::ranges::fill(app.device.View(video).Row(1, y / 2), std::byte{128});
        }
        const HostRect place{left, 0, left + int32_t(kBigWidth), kBigHeight};
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
        const Ticket* const output = app.Output(screen);
        const Ticket* const input = app.Input(video);
        // The enhancement uses statistics of earlier frames.
        for (int frame = 0; frame < 6; ++frame) EXPECT_EQ(app.Blit(output, {input}), 0u);
        int least = 255, most = 0;
        for (uint32_t x = 100; x < kBigWidth; ++x) {
            const int green = app.PixelAt(screen, x, 100)[1];
            least = std::min(least, green);
            most = std::max(most, green);
        }
        return most - least;
    };
    const int plain = contrastOf(sim::kArgb8888, 0, "0"),
              improved = contrastOf(sim::kArgb8888, 0, kContrastByCurve);
    EXPECT_GT(improved, plain + 5);
    // In another format, and then from column 8 on.
    EXPECT_NEAR(contrastOf(sim::kAbgr8888, 0, kContrastByCurve), improved, 4);
    EXPECT_NEAR(contrastOf(sim::kArgb8888, 8, kContrastByCurve), improved, 4);
}

TEST(VideoProcessor, AppliesTheUsersNewBrightnessToTheNextFrame) {
    constexpr uint32_t kOwnMixture = 1 << 7;  // the preset for which the user's brightness applies
    constexpr uint32_t kVideoSettings = 2;    // the host's event that tells of changes
    Application app;
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
    const Ticket* const output = app.Output(screen);
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 100));
    EXPECT_EQ(app.Blit(output, {video}), 0u);
    const int before = app.PixelAt(screen, 20, 20)[0];
    constexpr float kMuchBrighter = 500;
    app.bed.driver.Choose("Brightness", {.value = kMuchBrighter});
    app.bed.driver.Choose("Preset", {.option = kOwnMixture});
    const std::array<std::byte, 128> nothing{};  // the event's record
    const DxxEvent event{.event = kVideoSettings, .data = nothing.data()};
    EXPECT_EQ(app.device.Call(&Table::PostEvent, &event, nullptr), 0u);
    EXPECT_EQ(app.Blit(output, {video}), 0u);
    EXPECT_GT(app.PixelAt(screen, 20, 20)[0], before + 20) << "not much brighter";
}

/// The target also has values below black, which is 384, and above white, which is 894.
TEST(VideoProcessor, WritesBlackAs384AndWhiteAs894InBiasedTenBitRgb) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kBiased2101010});
        const std::array<float, 4> black{0, 0, 0, 1};
        app.Set(&Table::SetBackground, /*isYuv=*/0, black.data());
        const HostRect left{0, 0, 24, kHeight};
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &left);
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 235))}), 0u);
        const auto redAt = [&](size_t x) {  // red has the lowest ten bits
            uint32_t pixel = 0;
            std::memcpy(&pixel, &app.device.View(screen).Row(0, 20)[4 * x], sizeof(pixel));
            return int(pixel & 1023);
        };
        EXPECT_NEAR(redAt(10), 894, 2);
        EXPECT_NEAR(redAt(40), 384, 2) << "the background";
    }
}

/// Orange, from and to each RGB format, with a black bar between two pictures. Biased RGB has black at 384
/// and white at 894, plain RGB at 0 and 1023.
TEST(VideoProcessor, ConvertsBetweenBiasedAndPlainTenBitRgb) {
    constexpr std::array<double, 3> kOrange{1, 0.5, 0};
    constexpr double kTenBits = 1023, kBlackStep = 384, kWhiteStep = 894;
    const auto rangeOf = [&](uint32_t format) {
        return format == sim::kBiased2101010 ? std::pair(kBlackStep, kWhiteStep) : std::pair(0.0, kTenBits);
    };
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146})
        for (const uint32_t from : {sim::kBiased2101010, sim::kRgb2101010})
            for (const uint32_t to : {sim::kBiased2101010, sim::kRgb2101010})
                for (const uint32_t space : {kSdrRgb, kStudioRgb}) {
                    SCOPED_TRACE(testing::Message()
                                 << chip.family << ", " << from << " on " << to << ", space " << space);
                    Application app(chip);
                    const auto make = [&](uint32_t format) {
                        return app.device.CreateSurface(
                            {.width = kWidth, .height = kHeight, .format = format});
                    };
                    const sim::SurfaceHandle picture = make(from), screen = make(to);
                    const auto [black, white] = rangeOf(from);
                    uint32_t pixel = 3u << 30;  // opaque
                    for (uint32_t i = 0; i < 3; ++i)
                        pixel |= uint32_t(std::lround(black + kOrange[i] * (white - black))) << 10 * i;
                    for (uint32_t y = 0; y < kHeight; ++y)
                        for (size_t x = 0; x < kWidth; ++x)
                            std::memcpy(&app.device.View(picture).Row(0, y)[4 * x], &pixel, sizeof(pixel));
                    const HostRect left{0, 0, 20, kHeight}, right{40, 0, kWidth, kHeight};
                    app.Set(&Table::SetOutputColorSpace, space);
                    app.Set(&Table::SetDestinationRect, kStream0, kOn, &left);
                    app.Set(&Table::SetDestinationRect, kStream1, kOn, &right);
                    EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture), app.Input(picture)}), 0u);
                    for (const size_t x : {10, 30, 50}) {  // the first picture, the bar, the second picture
                        std::memcpy(&pixel, &app.device.View(screen).Row(0, 20)[4 * x], sizeof(pixel));
                        const auto [darkest, brightest] = rangeOf(to);
                        for (uint32_t i = 0; i < 3; ++i) {
                            // In studio range, the output has 16 for black and 235 for white, of 255.
                            const double code =
                                space == kStudioRgb ? (16 + 219 * kOrange[i]) / 255 : kOrange[i];
                            const double wanted = darkest + (x == 30 ? 0 : code * (brightest - darkest));
                            EXPECT_NEAR(pixel >> 10 * i & 1023, wanted, 6) << "part " << i << " at " << x;
                        }
                    }
                }
}

/// An HDR video on an HDR display. The first format's green, from 0 to 1, is what the others must have.
TEST(VideoProcessor, WritesTheSameHdrBrightnessInEachRgbFormat) {
    struct Case {
        uint32_t format, greenShift, greenBits;  // position and size of green in a pixel
    };
    constexpr Case kCases[] = {{sim::kRgb2101010, 10, 10}, {sim::kArgb8888, 8, 8}, {sim::kAbgr8888, 8, 8}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        for (const int luma : {60, 120, 180}) {
            std::optional<double> expected;
            for (const auto& [format, greenShift, greenBits] : kCases) {
                SCOPED_TRACE(testing::Message() << chip.family << ", luma " << luma << ", format " << format);
                Application app(chip);
                const sim::SurfaceHandle screen =
                    app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
                app.Set(&Table::SetOutputColorSpace, kPqRgb);
                app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
                EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kP010, luma))}), 0u);
                uint32_t pixel = 0;
                std::memcpy(&pixel, &app.device.View(screen).Row(0, 20)[size_t{4} * 30], sizeof(pixel));
                const uint32_t most = (1u << greenBits) - 1;
                const double green = double(pixel >> greenShift & most) / most;
                if (!expected) expected = green;
                EXPECT_GT(green, 0.1) << "black";
                EXPECT_NEAR(green, *expected, 0.004) << "more than one step of eight bits";
            }
        }
    }
}

/// The requested field is shown by default on each GPU, whatever frame format the processor was created for.
/// The top field is white, and the bottom field is black.
TEST(VideoProcessor, ShowsTheRequestedFieldOfInterlacedVideo) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t madeFor : {kProgressive, kTopFieldFirst}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", created for frame format " << madeFor);
            Application app(chip, {.frameFormat = madeFor, .inputWidth = kWidth, .inputHeight = kHeight});
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0),
                                     video = app.Surface(sim::kNv12, 235);
            for (uint32_t row = 1; row < kHeight; row += 2)
                std::ranges::fill(app.device.View(video).Row(0, row), std::byte{16});
            const Ticket* const output = app.Output(screen);
            const Ticket* const input = app.Input(video);
            for (const uint32_t format : {kTopFieldFirst, kBottomFieldFirst}) {
                app.Set(&Table::SetFrameFormat, kStream0, format);
                for (const uint32_t field : {0u, 1u}) {
                    const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = field, .input = input};
                    EXPECT_EQ(app.Blit(output, std::span(&stream, 1)), 0u);
                    const bool isTop = (format == kTopFieldFirst) == (field == 0);
                    for (const uint32_t line : {20u, 21u})
                        EXPECT_EQ(app.PixelAt(screen, 20, line), isTop ? kWhite : kBlack) << format << field;
                }
            }
        }
}

/// If the application passes the neighbouring pictures that the library asks for, each field is seen once and
/// in time: in steady playback, after a seek, and where the video changes between interlaced and progressive.
TEST(VideoProcessor, ShowsEachFieldOnceAndInOrderAlsoAfterSeeks) {
    struct Picture {
        uint32_t number;
        bool hasFields;
    };
    // The parts between two seeks: number of the first picture, and for each one 1 if it's interlaced.
    std::vector<std::vector<Picture>> parts;
    for (const auto& [first, fields] :
         {std::pair{0u, "111110001111"}, {40u, "1111"}, {3u, "0001"}, {9u, "11"}}) {
        parts.emplace_back();
        for (uint32_t i = 0; fields[i] != 0; ++i) parts.back().push_back({first + i, fields[i] == '1'});
    }
    // Each field has a luma of its own, which tells it apart.
    const auto lumaOf = [](uint32_t picture, uint32_t field) { return 40 + picture % 8 * 22 + field * 11; };
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t madeFor : {kProgressive, kTopFieldFirst}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", created for frame format " << madeFor);
            Application app(chip, {.frameFormat = madeFor, .inputWidth = kWidth, .inputHeight = kHeight});
            DxxRateConversion asked;  // has the numbers of neighbours that the library asks for
            app.device.Call(&Table::GetRateConversion, &app.enumerator, 0u, &asked);
            const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
            const Ticket* const output = app.Output(screen);
            uint32_t frame = 0;
            for (const std::vector<Picture>& part : parts) {
                std::vector<const Ticket*> inputs;
                // Draw all pictures of this part.
                for (const auto& [number, hasFields] : part) {
                    const sim::SurfaceHandle surface = app.Surface(sim::kNv12, 128);
                    for (uint32_t y = 0; y < kHeight; ++y)
                        std::ranges::fill(app.device.View(surface).Row(0, y),
                                          std::byte(lumaOf(number, hasFields ? y % 2 : 0)));
                    inputs.push_back(app.Input(surface));
                }
                // Show them, with two frames for an interlaced picture: one for each field.
                for (uint32_t i = 0; i < part.size(); ++i) {
                    const auto& [number, hasFields] = part[i];
                    app.Set(&Table::SetFrameFormat, kStream0, uint32_t{hasFields});
                    // The stream gets as many neighbours as the library asks for, if this part has them.
                    DxxProcessorStream stream{.isEnabled = 1, .input = inputs[i]};
                    stream.pastFrames = std::min(asked.pastFrames, i);
                    stream.past = &inputs[i - stream.pastFrames];
                    stream.futureFrames = std::min(asked.futureFrames, uint32_t(part.size()) - 1 - i);
                    stream.future = inputs.data() + i + 1;
                    for (uint32_t field = 0; field < (hasFields ? 2u : 1u); ++field) {
                        stream.outputIndex = field;
                        ASSERT_EQ(app.Blit(output, std::span(&stream, 1), frame++), 0u);
                        // A line that the field has itself; the others are made by deinterlacing.
                        const auto line = app.device.View(screen).Row(0, 20 + field);
                        EXPECT_NEAR(std::to_integer<int>(line[20]), lumaOf(number, field), 3)
                            << "picture " << number << ", field " << field;
                    }
                }
            }
        }
}

/// The upper layer is an interlaced video whose lines are dark and bright in turn, and which doesn't move.
TEST(VideoProcessor, KeepsTheFullVerticalResolutionOfStaticInterlacedVideo) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        Application app(chip);
        const HostRect corner{0, 0, 32, 24};
        app.Set(&Table::SetFrameFormat, kStream1, uint32_t{kTopFieldFirst});
        app.Set(&Table::SetSourceRect, kStream1, kOn, &corner);
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0), lines = app.Surface(sim::kNv12, 60);
        for (uint32_t y = 1; y < kHeight; y += 2)
            std::ranges::fill(app.device.View(lines).Row(0, y), std::byte{200});
        const Ticket* const still = app.Input(lines);
        std::array<DxxProcessorStream, 2> streams{
            // The lower layer, and the interlaced video with the same picture before and after it.
            {{.isEnabled = 1, .input = app.Input(app.Surface(sim::kNv12, 100))},
             {.isEnabled = 1,
              .pastFrames = 1,
              .futureFrames = 1,
              .past = &still,
              .input = still,
              .future = &still}}};
        // Show both fields twice. As nothing moves, each frame has the lines of both.
        for (uint32_t frame = 0; frame < 4; ++frame) {
            streams[1].outputIndex = frame % 2;
            ASSERT_EQ(app.Blit(app.Output(screen), streams, frame), 0u);
        }
        EXPECT_NEAR(app.PixelAt(screen, 10, 10)[1], 51, 2) << "(60 - 16) * 255 / 219";
        EXPECT_NEAR(app.PixelAt(screen, 10, 11)[1], 214, 2) << "(200 - 16) * 255 / 219";
    }
}

/// Applications may switch the improvements off and on again (automatic processing).
TEST(VideoProcessor, SwitchesImprovementsOnAndOffWithAutomaticProcessing) {
    for (const sim::Chip& chip : {sim::kChip130, sim::ChipFor(130, /*revision=*/20), sim::kChip141}) {
        SCOPED_TRACE(testing::Message() << chip.family << " " << chip.revision);
        Application app(chip);
        const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
        const Ticket* const picture = app.Input(app.Surface(sim::kNv12, 100));
        std::vector<FeatureModes> modes;
        for (const int32_t isOn : {1, 0, 1}) {
            app.Set(&Table::SetAutoProcessing, kStream0, isOn);
            EXPECT_EQ(app.Blit(output, {picture}), 0u);
            AdapterCore& adapter = app.device.Library()->Adapter();
            // The features in use change on another thread.
            adapter.Pool()->Flush(WorkerKind::CapabilityRequests, app.device.Library());
            adapter.Quality().WithEngine(
                [&](CapabilityEngine& engine) { modes.push_back(engine.GetCurrentModes()); });
        }
        EXPECT_FALSE(modes[0] == modes[1]) << "still the same features after switching them off";
        EXPECT_TRUE(modes[0] == modes[2]) << "other features after switching them on again";
    }
}

/// An application that shows an interlaced video, which the GPU deinterlaces by default. The setting applies
/// video improvements to Direct3D 11, too.
struct FieldsApplication : Application {
    FieldsApplication()
        : Application(sim::kChip120,
                      {.frameFormat = kTopFieldFirst, .inputWidth = kWidth, .inputHeight = kHeight},
                      /*rateConversion=*/0, {{"W7VideoExperience_ENABLE_DEF", "1"}}) {
        Set(&Table::SetFrameFormat, kStream0, uint32_t{kTopFieldFirst});
    }
    bool Deinterlaces() {
        return device.Library()->Adapter().Quality().QueryCurrent(VqFeature::Deinterlace) != 0;
    }
};

/// The features in use depend on the video, so players that share a device must not get each other's.
TEST(VideoProcessor, DeinterlacesOneVideoWhileAProgressiveOnePlaysOnTheSameDevice) {
    FieldsApplication app;
    sim::StreamComposer other(app.device, Application::kContent);
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0), video = app.Surface(sim::kNv12, 100);
    // Both players show a frame in turn. The other one's video is progressive.
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
        EXPECT_TRUE(app.Deinterlaces());
        EXPECT_EQ(other.Blit(other.Output(screen), {other.Input(video)}), 0u);
    }
}

/// The largest stream decides which features run, also one with extreme coordinates, whose size would
/// overflow.
TEST(VideoProcessor, TreatsAStreamWithExtremeCoordinatesAsTheLargest) {
    FieldsApplication app;
    const HostRect endless{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    app.Set(&Table::SetDestinationRect, kStream0, kOn, &endless);
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 100));
    EXPECT_EQ(app.Blit(app.Output(app.Surface(sim::kArgb8888, 0)), {video, video}), 0u);
    EXPECT_TRUE(app.Deinterlaces());
}

/// A grey wave pattern that moves to the left and never repeats.
int WaveAt(double x) { return static_cast<int>(120 + 45 * std::sin(x / 7) + 45 * std::sin(x / 11.3)); }

/// The video has 10 pictures, which move by 8 pixels each, for 20 frames. The movement in a frame is found
/// by comparing it with the pattern in all positions; in interpolated frames, it's half way between two
/// pictures. The output is two pictures late: the frame that comes with a new picture shows the one two
/// before it.
TEST(VideoProcessor, InterpolatesMotionAtTwiceTheVideosFrameRate) {
    platform::ManualClock clock;    // with real time, a busy computer would look like a paused player
    constexpr uint32_t kTwice = 2;  // index of the rate conversion
    constexpr uint32_t kLarge = 320, kHigh = 192, kStep = 8;
    Application app(sim::kChip130, Application::kContent, kTwice,
                    {{"QMXNextVideoSettings_NA", "1"}, {"FrameRateConv_ENABLE_DEF", "1"}});
    app.Set(&Table::SetAutoProcessing, kStream0, kOn);
    const auto make = [&](uint32_t format) {
        return app.device.CreateSurface({.width = kLarge, .height = kHigh, .format = format});
    };
    const sim::SurfaceHandle screen = make(sim::kArgb8888);
    const Ticket* const output = app.Output(screen);
    const Ticket* picture = nullptr;
    for (uint32_t frame = 0; frame < 20; ++frame) {
        const uint32_t moved = frame / 2 * kStep;
        if (frame % 2 == 0) {
            const sim::SurfaceHandle video = make(sim::kNv12);
            for (uint32_t y = 0; y < kHigh; ++y) {
                const auto row = app.device.View(video).Row(0, y);
                for (uint32_t x = 0; x < kLarge; ++x) row[x] = std::byte(WaveAt(x + moved + y / 3.0));
                if (y % 2 == 0) std::ranges::fill(app.device.View(video).Row(1, y / 2), std::byte{128});
            }
            picture = app.Input(video);
        }
        const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame, .input = picture};
        // A frame isn't shown if the host refuses to commit some of its commands (here at the fourth time),
        // and the following frames can't use its pictures.
        constexpr uint32_t kRefused = 5;
        if (frame == kRefused)
            app.bed.faults.Fail(sim::Callback::DxxCommitCommandBuffer, /*times=*/1, /*after=*/3);
        ASSERT_EQ(app.Blit(output, std::span(&stream, 1), frame) != 0, frame == kRefused);
        app.device.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, app.device.Library());
        if (frame < 12) continue;  // until there are enough pictures after the refused frame
        // Line 90 is compared, in which the pattern is shifted by 90 / 3.
        std::array<double, 160> errors{};  // for each movement in pixels
        for (uint32_t shift = 0; shift < errors.size(); ++shift)
            for (uint32_t x = 40; x < kLarge - 40; ++x)
                errors[shift] +=
                    std::abs(app.PixelAt(screen, x, 90)[1] - (WaveAt(x + shift + 30.0) - 16) * 255 / 219);
        const auto best = static_cast<uint32_t>(std::ranges::min_element(errors) - errors.begin());
        EXPECT_NEAR(best, moved - (frame % 2 == 0 ? 2 * kStep : kStep * 3 / 2), 1) << "frame " << frame;
    }
}

/// Players that pass the following pictures that the library asks for see each frame in time, also after a
/// seek. After a missed frame, the next one takes at most twice as many programs.
TEST(VideoProcessor, ShowsInterpolatedFramesAtTheRightTimeAlsoAfterSeeks) {
    platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    constexpr uint32_t kLarge = 320, kHigh = 64, kStep = 8;
    // Columns: index of the library's rate conversion, which shows `frames` frames for `pictures` pictures.
    // The third player counts the display's frames, but chooses pictures by a clock that is ahead of them: by
    // `ahead` steps, of which a picture lasts `frames`.
    for (const auto& [conversion, frames, pictures, ahead] :
         {std::array{1u, 5u, 2u, 0u}, {2u, 2u, 1u, 0u}, {1u, 5u, 2u, 1u}}) {
        Application app(sim::kChip130, {.inputWidth = kLarge, .inputHeight = kHigh, .outputRate = {60, 1}},
                        conversion, {{"QMXNextVideoSettings_NA", "1"}, {"FrameRateConv_ENABLE_DEF", "1"}});
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        DxxRateConversion asked;
        app.device.Call(&Table::GetRateConversion, &app.enumerator, conversion, &asked);
        const auto make = [&](uint32_t format) {
            return app.device.CreateSurface({.width = kLarge, .height = kHigh, .format = format});
        };
        const sim::SurfaceHandle screen = make(sim::kNv12);
        const Ticket* const output = app.Output(screen);
        // The video: a pattern that moves by 8 pixels from each picture to the next.
        std::vector<const Ticket*> film;
        for (uint32_t picture = 0; picture < 20; ++picture) {
            const sim::SurfaceHandle video = make(sim::kNv12);
            for (uint32_t y = 0; y < kHigh; ++y)
                for (uint32_t x = 0; x < kLarge; ++x) {
                    app.device.View(video).Row(0, y)[x] = std::byte(WaveAt(x + picture * kStep + y / 3.0));
                    app.device.View(video).Row(1, y / 2)[x] = std::byte(WaveAt(x - x % 2 + picture * kStep));
                }
            film.push_back(app.Input(video));
        }
        uint32_t frame = 0, programs = 0;
        uint32_t usual = 0;  // most programs of a frame before the missed one
        app.bed.gpu.Watch([&](const sim::ProgramStart&) { ++programs; });
        // Each part begins with a seek to its first picture.
        for (const uint32_t first : {0u, 10u, 3u})
            for (uint32_t i = 0; i < 14; ++i) {
                constexpr uint32_t kMissed = 9;  // the player is too late for this frame
                if (i == kMissed) {
                    ++frame;
                    continue;
                }
                programs = 0;
                // The time since the seek, in steps. From it follow the picture to show, and how far the
                // pattern must have moved.
                const uint32_t time = i * pictures + ahead, moved = time * kStep / frames,
                               present = first + time / frames,
                               past = ahead != 0 ? std::min(present, asked.pastFrames) : 0;
                const DxxProcessorStream stream{.isEnabled = 1,
                                                .outputIndex = i,
                                                .pastFrames = past,
                                                .futureFrames = asked.futureFrames,
                                                .past = &film[present - past],
                                                .input = film[present],
                                                .future = &film[present + 1]};
                ASSERT_EQ(app.Blit(output, std::span(&stream, 1), frame++), 0u);
                app.device.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests,
                                                              app.device.Library());
                // The frames just before the missed one show how many programs are usual.
                if (i < kMissed && i + frames >= kMissed) usual = std::max(usual, programs);
                EXPECT_TRUE(i != kMissed + 1 || programs <= 2 * usual) << programs;
                // Find the shift of the wave pattern that suits the frame best, in line 30, where the pattern
                // itself is shifted by 30 / 3.
                std::array<int, 160> errors{};
                const auto line = app.device.View(screen).Row(0, 30);
                for (uint32_t shift = 0; shift < errors.size(); ++shift)
                    for (uint32_t x = 40; x < kLarge - 40; ++x)
                        errors[shift] += std::abs(std::to_integer<int>(line[x]) - WaveAt(x + shift + 10.0));
                const auto best = uint32_t(std::ranges::min_element(errors) - errors.begin());
                // Between the first two pictures, the motion isn't known yet.
                EXPECT_NEAR(best, first * kStep + moved, i * pictures < frames ? kStep : 1)
                    << conversion << (ahead != 0 ? " by a clock" : "") << ", frame " << i
                    << " behind picture " << first;
                // Chroma stays aligned with luma: it fits better there than half a pixel to the left or
                // right.
                std::array<double, 3> misplaced{};
                const auto colors = app.device.View(screen).Row(1, 15);
                for (uint32_t x = 40; x < kLarge - 40; ++x)
                    for (uint32_t halves = 0; halves < misplaced.size(); ++halves)
                        misplaced[halves] += std::abs(std::to_integer<int>(colors[x]) -
                                                      WaveAt(x - x % 2 + best + halves / 2.0 - 0.5));
                EXPECT_LT(misplaced[1], std::min(misplaced[0], misplaced[2]));
            }
    }
}

/// The history for interpolated frames must not be used after a seek. Stabilised videos still show their last
/// pictures before they continue at the new position.
TEST(VideoProcessor, StopsShowingOldPicturesAfterASeek) {
    platform::ManualClock clock;    // with real time, a busy computer would look like a paused player
    constexpr uint32_t kTwice = 2;  // index of the rate conversion
    constexpr uint32_t kWide = 96, kHigh = 80, kFrames = 8;
    constexpr uint32_t kLate = 2;               // frames by which stabilisation delays a video
    for (const uint32_t rate : {0u, kTwice}) {  // first a stabilised video, then an interpolated one
        SCOPED_TRACE(rate);
        Application app(sim::kChip130, {.inputWidth = kWide, .inputHeight = kHigh, .outputRate = {25, 1}},
                        rate,
                        {{"CmMode_CameraShake", rate == 0 ? kNewerStabilization : "0"},
                         {"CmMode_FrameRateConv", kInterpolateVideos}});
        const auto make = [&](uint32_t format, uint8_t luma) {
            const sim::SurfaceHandle surface =
                app.device.CreateSurface({.width = kWide, .height = kHigh, .format = format});
            std::ranges::fill(app.device.View(surface).bytes, std::byte{128});
            for (uint32_t y = 0; y < kHigh; ++y)
                std::ranges::fill(app.device.View(surface).Row(0, y), std::byte{luma});
            return surface;
        };
        const sim::SurfaceHandle screen = make(sim::kArgb8888, 0);
        const Ticket* const output = app.Output(screen);
        const Ticket* const dark = app.Input(make(sim::kNv12, 60));
        const Ticket* const bright = app.Input(make(sim::kNv12, 200));
        // The seek goes from a dark to a bright scene, and frames are counted from 0 again.
        for (const Ticket* const picture : {dark, bright})
            for (uint32_t frame = 0; frame < kFrames; ++frame) {
                const DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame, .input = picture};
                ASSERT_EQ(app.Blit(output, std::span(&stream, 1), frame), 0u);
                // Interpolated videos show the new scene at once, stabilised ones after their delay.
                EXPECT_EQ(app.PixelAt(screen, kWide / 2, kHigh / 2)[1] > 128,
                          picture == bright && (rate != 0 || frame >= kLate))
                    << frame;
                app.device.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests,
                                                              app.device.Library());
            }
    }
}

/// Players reuse a few surfaces, and some count frames on over a seek, so neither reveals it.
TEST(VideoProcessor, StopsShowingOldPicturesAfterASeekWithReusedSurfaces) {
    platform::ManualClock clock;    // with real time, a busy computer would look like a paused player
    constexpr uint32_t kTwice = 2;  // index of the rate conversion
    constexpr uint32_t kWide = 96, kHigh = 80;
    constexpr int kJump = 8;  // number of the first picture after the seek
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130}) {
        Application app(chip, {.inputWidth = kWide, .inputHeight = kHigh, .outputRate = {60, 1}}, kTwice,
                        {{"QMXNextVideoSettings_NA", "1"}, {"FrameRateConv_ENABLE_DEF", "1"}});
        app.Set(&Table::SetAutoProcessing, kStream0, kOn);
        const auto make = [&](uint32_t format) {
            return app.device.CreateSurface({.width = kWide, .height = kHigh, .format = format});
        };
        const sim::SurfaceHandle screen = make(sim::kArgb8888);
        const Ticket* const output = app.Output(screen);
        std::array<sim::SurfaceHandle, 4> pool;
        std::array<const Ticket*, pool.size()> views;
        for (size_t i = 0; i < pool.size(); ++i) views[i] = app.Input(pool[i] = make(sim::kNv12));
        // Writes a picture to the surface whose turn it is.
        const auto decode = [&](size_t picture, bool isNewScene) {
            const sim::SurfaceHandle& surface = pool[picture % pool.size()];
            FindAt<DxxVideoSurface>(app.device.PlaceOf(surface.resource))->MarkWritten();
            std::ranges::fill(app.device.View(surface).bytes, std::byte{128});
            for (uint32_t y = 0; y < kHigh; ++y)
                std::ranges::fill(app.device.View(surface).Row(0, y), std::byte(isNewScene ? 200 : 60));
        };
        // The player decodes two pictures ahead. The scene before the seek is dark, the one after it is
        // bright.
        for (size_t i = 0; i < 2; ++i) decode(i, /*isNewScene=*/false);
        for (uint32_t frame = 0; frame < 4 * kJump; ++frame) {
            const size_t picture = frame / 2;
            const bool isNewScene = picture >= kJump;
            // After the seek, the player decodes the first two pictures anew.
            if (frame == 2 * kJump)
                for (size_t i = 0; i < 2; ++i) decode(picture + i, isNewScene);
            if (frame % 2 == 0) decode(picture + 2, isNewScene);
            const std::array future{views[(picture + 1) % pool.size()], views[(picture + 2) % pool.size()]};
            const DxxProcessorStream stream{.isEnabled = 1,
                                            .outputIndex = frame,
                                            .futureFrames = future.size(),
                                            .input = views[picture % pool.size()],
                                            .future = future.data()};
            ASSERT_EQ(app.Blit(output, std::span(&stream, 1), frame), 0u);
            app.device.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests,
                                                          app.device.Library());
            EXPECT_EQ(app.PixelAt(screen, kWide / 2, kHigh / 2)[1] > 128, isNewScene)
                << chip.family << ", frame " << frame;
        }
    }
}

TEST(VideoProcessor, RefusesDestroyedSurfacesMissingViewsAndTooManyStreams) {
    Application app;
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0), video = app.Surface(sim::kNv12, 235);
    const Ticket* const output = app.Output(screen);
    const Ticket* const input = app.Input(video);
    EXPECT_EQ(app.Blit(nullptr, {input}), kInvalidArgument);
    EXPECT_EQ(app.Blit(output, {nullptr}), kFailed);
    EXPECT_EQ(app.Blit(output, std::vector(17, input)), kFailed) << "there may be 16 streams";
    const HostRect rect{0, 0, 8, 8};
    app.Set(&Table::SetSourceRect, 16u, kOn, &rect);  // there is no stream 16
    // A view whose surface is gone, and then a video processor that is gone itself.
    app.device.DestroySurface(video);
    EXPECT_EQ(app.Blit(output, {input}), kFailed);
    app.device.Call(&Table::DestroyProcessor, &app.processor);
    EXPECT_EQ(app.Blit(output, std::vector<const Ticket*>()), kFailed);
}

/// Without a list of neighbours, their number may be anything.
TEST(VideoProcessor, IgnoresTheCountOfPreviousAndNextPicturesWithoutTheirList) {
    Application app;
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 180));
    const DxxProcessorStream stream{.isEnabled = 1, .pastFrames = ~0u, .futureFrames = ~0u, .input = video};
    const std::clock_t start = std::clock();
    EXPECT_EQ(app.Blit(output, std::span(&stream, 1), 0), 0u);
    // A loop over four billion pictures would take longer than half a second.
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 2);
}

/// The library doesn't offer YUV with alpha as an input, so it's refused.
TEST(VideoProcessor, RefusesYuvWithAlpha) {
    Application app;
    const Ticket* const screen = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 180));
    const Ticket* const layer =
        app.Input(app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kAyuv}));
    EXPECT_EQ(app.Blit(screen, {layer}), kFailed);
    EXPECT_EQ(app.Blit(screen, {video, layer}), kFailed);
    EXPECT_EQ(app.Blit(screen, {video}), 0u);
}

/// A buffer with compressed data isn't a picture, and is smaller than one.
TEST(VideoProcessor, RefusesBuffersOfCompressedData) {
    Application app;
    const sim::SurfaceHandle data = app.device.CreateSurface(
        {.width = 4096, .height = 1, .format = sim::kBitstream, .use = sim::Use::CompressedBuffer});
    const Ticket* const screen = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const video = app.Input(app.Surface(sim::kNv12, 180));
    EXPECT_EQ(app.Blit(screen, {app.Input(data)}), kFailed);
    EXPECT_EQ(app.Blit(screen, {video, app.Input(data)}), kFailed);
    EXPECT_EQ(app.Blit(app.Output(data), {video}), kFailed);
}

TEST(VideoProcessor, RefusesSurfacesOfOtherDevices) {
    Application app;
    sim::Dx11Device& other = app.bed.OpenDx11();
    const auto viewOf = [&other](uint32_t format, Ticket& view) {
        const sim::SurfaceHandle surface =
            other.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
        const DxxInputViewArguments arguments{.resource = other.PlaceOf(surface.resource), .count = 1};
        constexpr HostHandle kHandle{5};  // only the host uses it
        EXPECT_EQ(other.Call(&Table::CreateInputView, &arguments, &view, kHandle), 0u);
    };
    Ticket video{}, screen{};
    viewOf(sim::kNv12, video);
    viewOf(sim::kArgb8888, screen);
    const Ticket* const output = app.Output(app.Surface(sim::kArgb8888, 0));
    const Ticket* const input = app.Input(app.Surface(sim::kNv12, 235));
    EXPECT_EQ(app.Blit(output, {input}), 0u);
    EXPECT_EQ(app.Blit(output, {&video}), kFailed);
    EXPECT_EQ(app.Blit(&screen, {input}), kFailed);
}

TEST(VideoProcessor, ReportsSupportedFormatsColorConversionsAndFilterRanges) {
    Application app(sim::kChip146);
    const auto uses = [&](uint32_t format) {
        uint32_t flags = 0;
        app.device.Call(&Table::CheckProcessorFormat, &app.enumerator, format, &flags);
        return flags;
    };
    // Direct3D 11's numbers of formats.
    constexpr uint32_t kBgra = 87, kP010 = 104, kNv12 = 103, k420Opaque = 106, kRgb10 = 24, kFloat32 = 2;
    constexpr uint32_t kAsInput = 1, kAsBoth = 3;  // flags: 2 is for outputs
    EXPECT_EQ(uses(kBgra), kAsBoth);
    EXPECT_EQ(uses(k420Opaque), kAsInput);
    EXPECT_EQ(uses(kP010), kAsBoth);
    EXPECT_EQ(uses(kFloat32), 0u);
    const auto converts = [&](uint32_t from, uint32_t fromColors, uint32_t to, uint32_t toColors) {
        constexpr uint32_t kNoAnswer = 7;  // is overwritten
        DxxColorConversion conversion{from, fromColors, to, toColors, kNoAnswer};
        app.device.Call(&Table::CheckColorConversion, &app.enumerator, &conversion);
        return conversion.isSupported;
    };
    // The library offers P010 to each output format, NV12 to eight-bit formats, and 8-bit RGB only to NV12.
    EXPECT_EQ(converts(kNv12, kBt709, kBgra, kSdrRgb), 1u);
    EXPECT_EQ(converts(kNv12, kBt709, kP010, kBt709), 0u);
    EXPECT_EQ(converts(kP010, kStudioPq, kRgb10, kPqRgb), 1u);
    EXPECT_EQ(converts(kP010, kStudioHlg, kBgra, kSdrRgb), 0u);  // unless a setting allows it
    EXPECT_EQ(converts(kBgra, kSdrRgb, kBgra, kSdrRgb), 0u);
    DxxFilterRange range;
    app.device.Call(&Table::GetFilterRange, &app.enumerator, kContrastFilter, &range);
    EXPECT_EQ(range.most, 200);  // percent
    EXPECT_EQ(range.usual, 100);
    DxxProcessorCaps caps;
    app.device.Call(&Table::GetProcessorCaps, &app.enumerator, &caps);
    EXPECT_EQ(caps.streams, 16u);
    EXPECT_GE(caps.rateConversions, 1u);
    const FailingHeap heap(1);
    EXPECT_EQ(uses(kP010), kAsBoth) << "also while memory is short";
}

TEST(VideoProcessor, OffersP010OutputOnlyOnGpusThatSupportP010) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Application app(chip);
        uint32_t uses = 0;
        constexpr uint32_t kP010 = 104, kRgb10 = 24;  // Direct3D 11's numbers of formats
        app.device.Call(&Table::CheckProcessorFormat, &app.enumerator, kP010, &uses);
        DxxColorConversion conversion{kRgb10, kBt2020Rgb, kP010, kBt2020, /*isSupported, is overwritten*/ 7};
        app.device.Call(&Table::CheckColorConversion, &app.enumerator, &conversion);
        EXPECT_EQ(conversion.isSupported, uses == 0 ? 0u : 1u) << chip.family;
    }
}

/// GPUs without programs that convert transfer functions show the values as they are.
TEST(VideoProcessor, ShowsHdrVideoBetweenBlackBarsOnEachGpu) {
    constexpr HostRect kPlace{8, 8, 40, 40};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const uint32_t space : {kBt2020, kStudioPq, kStudioHlg}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << space);
            Application app(chip);
            const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
            app.Set(&Table::SetColorSpace, kStream0, space);
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &kPlace);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 150))}), 0u);
            EXPECT_GT(app.PixelAt(screen, 20, 20), (Color{100, 100, 100})) << "the video";
            EXPECT_EQ(app.PixelAt(screen, 50, 20), kBlack) << "the bar at the right";
        }
}

/// The numbers are Direct3D 11's for YUV colour spaces, whose names there say `LEFT` or `TOPLEFT`.
TEST(VideoProcessor, DerivesLeftOrTopLeftChromaSitingFromTheColorSpace) {
    const auto sitingOf = [](uint32_t space) {
        return ProcessorColors{ProcessorColors::Kind::Space, space}.Siting();
    };
    for (const uint32_t space : {6u, 7u, 8u, 9u, 10u, 11u, 13u})
        EXPECT_EQ(sitingOf(space), ChromaSiting::Left) << space;
    for (const uint32_t space : {15u, 16u, 18u, 19u})
        EXPECT_EQ(sitingOf(space), ChromaSiting::TopLeft) << space;
}

/// GPUs of family 110 deinterlace a picture without its neighbours.
TEST(VideoProcessor, ReportsDeinterlacingModesAndHowManyOtherPicturesTheyNeed) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        Application app(chip, {.frameFormat = kTopFieldFirst, .inputWidth = kWidth, .inputHeight = kHeight});
        DxxRateConversion told;
        app.device.Call(&Table::GetRateConversion, &app.enumerator, 0u, &told);
        const bool hasNeighbours = chip.family != 110;
        // Bits of `processor`: two kinds of deinterlacing, of which only the second needs other pictures, and
        // the removal of pulldown.
        constexpr uint32_t kBob = 0x2, kAdaptive = 0x4, kInverseTelecine = 0x10;
        EXPECT_EQ(told.processor, hasNeighbours ? kBob | kAdaptive | kInverseTelecine : kBob) << chip.family;
        EXPECT_EQ(told.telecine, hasNeighbours ? 0xFFu : 0u) << chip.family << ", known cadences";
        EXPECT_EQ(told.pastFrames + told.futureFrames, hasNeighbours ? 2u : 0u) << chip.family;
    }
}

/// Besides the conversion that shows each picture once, some GPUs offer two that interpolate frames.
TEST(VideoProcessor, OffersFrameRateConversionOnlyWhenGpuAndUserAllowIt) {
    platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    constexpr uint32_t kNewPictures = 2;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const char* const isWanted : {"0", "1"}) {
            Application app(chip, Application::kContent, /*rateConversion=*/0,
                            {{"FrameRateConv_ENABLE_DEF", isWanted}});
            DxxProcessorCaps caps;
            app.device.Call(&Table::GetProcessorCaps, &app.enumerator, &caps);
            const bool isThere = chip.family == 120 || chip.family == 130 || chip.family == 141;
            EXPECT_EQ(caps.rateConversions, 1 + (isThere && *isWanted == '1' ? kNewPictures : 0))
                << chip.family << ' ' << isWanted;
        }
}

/// A feature provider is an application's function that may change which video features run for a frame. It's
/// registered through an extension of the video processor. Both records have unaligned fields, so they are
/// written by their offsets.
TEST(VideoProcessor, CallsTheApplicationsFeatureProviderForEachFrame) {
    constexpr Guid kProvider = "ef00f9ac-1c38-4a82-b5f9-ac2079b12c6f"_guid, kOther{};
    constexpr uint32_t kTable = 2;     // kind of provider: one that gets all features in a table
    constexpr uint32_t kRegister = 6;  // the request
    constexpr uint32_t kTableBytes = 24, kRequestBytes = 32, kAnswerBytes = 28;
    // Offsets in the table: the function, its first argument, and the numbers that the library returns.
    constexpr size_t kFunction = 0, kContext = 8, kProcessorNumber = 16, kDeviceNumber = 20;
    Application app;
    Ticket second{};
    const DxxProcessorArguments arguments{.enumerator = &app.enumerator};
    app.device.Call(&Table::CreateProcessor, &arguments, &second, HostHandle{5});
    const FeatureTableCallback function = [](void* told, FeatureTableNotice* notice) {
        *static_cast<FeatureTableNotice*>(told) = *notice;
    };
    FeatureTableNotice told{};
    EscapeBlock<kTableBytes> table;
    table.Put(kFunction, function);
    table.Put(kContext, &told);
    // Its size, the kind of provider, 0, what is requested, and the size of the table.
    EscapeBlock<kRequestBytes> request{kRequestBytes, kTable, 0, kRegister, kTableBytes};
    constexpr size_t kTableAddress = 20;
    request.Put(kTableAddress, table.Bytes().data());
    const auto call = [&](auto entry, const Guid& kind, uint32_t size) {
        return app.device.Call(entry, &second, &kind, size, static_cast<void*>(request.Bytes().data()));
    };
    EXPECT_EQ(call(&Table::SetOutputExtension, kOther, kRequestBytes), kFailed);
    EXPECT_EQ(call(&Table::SetOutputExtension, kProvider, kRequestBytes - 1), kFailed)
        << "shorter than it says";
    ASSERT_EQ(call(&Table::SetOutputExtension, kProvider, kRequestBytes), 0u);
    EXPECT_EQ(table.At<uint32_t>(kProcessorNumber), 1u) << "the second processor, counted from 0";

    // The application can ask for the registered function, but only as a provider with a table.
    constexpr size_t kKind = 4, kAnswerFunction = 12, kAnswerContext = 20;  // offsets in the answer
    EXPECT_EQ(call(&Table::GetOutputExtension, kProvider, kAnswerBytes - 1), kFailed);
    ASSERT_EQ(call(&Table::GetOutputExtension, kProvider, kAnswerBytes), 0u);
    EXPECT_EQ(request.At<FeatureTableCallback>(kAnswerFunction), function);
    EXPECT_EQ(request.At<void*>(kAnswerContext), &told);
    constexpr uint32_t kWithoutTable = 1;
    request.Put(kKind, kWithoutTable);
    EXPECT_EQ(call(&Table::GetOutputExtension, kProvider, kAnswerBytes), kFailed);

    // The library calls the function when the first processor draws a frame.
    const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0), video = app.Surface(sim::kNv12, 235);
    ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
    EXPECT_EQ(told.count, 31u) << "the number of features";
    EXPECT_EQ(told.device, table.At<uint32_t>(kDeviceNumber));
    EXPECT_EQ(told.processor, 0u) << "the first processor";
}

/// Pictures without a stream alpha are opaque, whatever their own alpha channel says, and however much they
/// are downscaled.
TEST(VideoProcessor, IgnoresThePixelsAlphaWithoutAStreamAlpha) {
    constexpr int32_t kSide = 50;
    constexpr uint32_t kSeen = 0x806020, kTranslucent = 0x40u << 24;  // colour and alpha of the pixels
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t side : {50u, 60u, 100u, 200u}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", " << side);
            Application app(chip);
            const sim::SurfaceHandle picture = app.device.CreateSurface(
                                         {.width = side, .height = side, .format = sim::kArgb8888}),
                                     screen = app.device.CreateSurface(
                                         {.width = kSide, .height = kSide, .format = sim::kArgb8888});
            const std::vector<uint32_t> row(side, kTranslucent | kSeen);
            for (uint32_t y = 0; y < side; ++y)
                std::ranges::copy(std::as_bytes(std::span(row)), app.device.View(picture).Row(0, y).begin());
            const HostRect all{0, 0, static_cast<int32_t>(side), static_cast<int32_t>(side)},
                window{0, 0, kSide, kSide};
            app.Set(&Table::SetSourceRect, kStream0, kOn, &all);
            app.Set(&Table::SetDestinationRect, kStream0, kOn, &window);
            app.Set(&Table::SetTargetRect, kOn, &window);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
            uint32_t pixel = 0;
            std::memcpy(&pixel, &app.device.View(screen).Row(0, 20)[size_t{4} * 30], sizeof(pixel));
            EXPECT_EQ(pixel, 0xFF000000 | kSeen);
        }
}

}  // namespace
}  // namespace mmd::video_processor_test
