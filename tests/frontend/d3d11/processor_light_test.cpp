#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "frontend/d3d11/processor_application.h"
#include "support/light_formulas.h"

namespace mmd::processor_light_test {
namespace {

// SDR pictures are shown on HDR outputs so that their white has 80 nits. The expected values are calculated
// by the published formulas of the transfer functions PQ and HLG. "Linear RGB" has 1.0 for 80 nits.
//
// Values of a pixel are from 0 to 1 here. `support/light_formulas.h` converts them: `LightOfVideo` and
// `LightOfDesktop` decode BT.709 video and sRGB to linear light, `VideoOf` and `DesktopOf` encode it, and
// `Mix(kBt709ToWide, ...)` converts linear light to BT.2020 primaries.

using Table = DxxFunctionTable;
using namespace light_formulas;
using Light = Color;

/// The value of a 16-bit float.
double HalfOf(uint16_t bits) { return std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15); }

constexpr uint32_t kHalfFloat = 113;                // format with 16-bit floats
constexpr uint32_t kHdr10 = 1;                      // type of HDR metadata
constexpr std::array<int, 3> kColor{180, 120, 60};  // red, green, blue

/// Draws `kColor` in an SDR format.
sim::SurfaceHandle MakePicture(ProcessorApplication& app, uint32_t format) {
    const auto [red, green, blue] = kColor;
    // The YUV matrix of BT.709, in studio range.
    const double luma = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    const auto code = [](double value) { return std::byte(std::lround(value)); };
    const std::byte y = code(16 + luma * 219 / 255), u = code(128 + (blue - luma) / 1.8556 * 224 / 255),
                    v = code(128 + (red - luma) / 1.5748 * 224 / 255);
    const sim::SurfaceHandle picture = app.Surface(format, std::to_integer<uint8_t>(y));
    const size_t plane = format == sim::kNv12 ? 1 : 0;
    // Ten-bit RGB has red in the lowest bits, and alpha in the highest two.
    const uint32_t deep = 0xC0000000 | uint32_t(blue) << 22 | uint32_t(green) << 12 | uint32_t(red) << 2;
    // The four bytes that are repeated through the plane: a pixel of RGB, two of YUY2, or two chroma samples
    // of NV12.
    const std::array<std::byte, 4> element =
        format == sim::kRgb2101010 ? std::bit_cast<std::array<std::byte, 4>>(deep)
        : format == sim::kArgb8888 ? std::array{code(blue), code(green), code(red), code(255)}
        : format == sim::kYuy2     ? std::array{y, u, y, v}
                                   : std::array{u, v, u, v};
    for (uint32_t row = 0; row < ProcessorApplication::kHeight / (plane + 1); ++row) {
        const auto bytes = app.device.View(picture).Row(plane, row);
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = element[i % 4];
    }
    return picture;
}

/// Draws a grey picture in a semi-planar format.
sim::SurfaceHandle MakeGrey(ProcessorApplication& app, uint32_t format, uint8_t luma) {
    const sim::SurfaceHandle picture = app.Surface(format, luma);
    if (format != sim::kP010) return picture;
    for (const size_t plane : {0, 1})
        for (uint32_t y = 0; y < ProcessorApplication::kHeight / (plane + 1); ++y) {
            const auto row = app.device.View(picture).Row(plane, y);
            for (size_t x = 0; x < row.size(); x += 2)
                // clears the lower byte, so the ten-bit value is four times the eight-bit one
                row[x] = std::byte{};
        }
    return picture;
}

/// A pixel of the output: linear light in units of 80 nits for half floats, else values from 0 to 1. For YUV,
/// luma only.
Light ReadPixel(ProcessorApplication& app, sim::SurfaceHandle screen, uint32_t format) {
    const auto row = app.device.View(screen).Row(0, 20);
    const auto wordAt = [&](size_t at) {
        uint16_t word = 0;
        std::memcpy(&word, &row[at], sizeof(word));
        return word;
    };
    // Pixel 20 of the line. It has 8 bytes as half floats, 4 as ten-bit RGB, and 2 as luma of P010, which is
    // in the upper ten bits, from 64 for black to 940 for white.
    if (format == kHalfFloat) return {HalfOf(wordAt(160)), HalfOf(wordAt(162)), HalfOf(wordAt(164))};
    if (format == sim::kP010) return {((wordAt(40) >> 6) - 64) / 876.0};
    const uint32_t packed = wordAt(80) | uint32_t{wordAt(82)} << 16;
    return {(packed & 0x3FF) / 1023.0, (packed >> 10 & 0x3FF) / 1023.0, (packed >> 20 & 0x3FF) / 1023.0};
}

// Direct3D 11's numbers of colour spaces. "Wide": BT.2020 primaries. `kUntold`: SDR RGB, which also counts if
// the application sets none.
constexpr uint32_t kUntold = 0, kLinearRgb = 1, kBt709 = 8, kPqRgb = 12, kStudioPq = 13, kWideRgb = 17,
                   kStudioHlg = 18, kFullHlg = 19;

/// The expected values of an output in this colour space. `light` is linear, and 1 stands for 80 nits.
Light EncodedFor(uint32_t space, Light light, bool isVideo) {
    if (space == kUntold || space == kLinearRgb) return light;
    light = Mix(kBt709ToWide, light);
    if (space == kStudioHlg || space == kFullHlg)
        return NitsToHlg({80 * light[0], 80 * light[1], 80 * light[2]});
    const auto plain = isVideo ? VideoOf : DesktopOf;
    for (double& part : light) part = space == kWideRgb ? plain(part) : NitsToPq(80 * part);
    return light;
}

/// White of SDR pictures has 80 nits in each output format, alone and with other streams, and colours don't
/// get more saturated.
TEST(HdrVideoProcessing, ShowsSdrWhiteAt80NitsInEachOutputFormat) {
    // Format and colour space of each output.
    constexpr std::pair<uint32_t, uint32_t> kOutputs[]{
        {sim::kRgb2101010, kPqRgb},   {kHalfFloat, kLinearRgb},       {kHalfFloat, kUntold},
        {sim::kP010, kStudioPq},      {sim::kP010, kStudioHlg},       {sim::kRgb2101010, kWideRgb},
        {sim::kRgb2101010, kFullHlg}, {sim::kRgb2101010, kLinearRgb}, {kHalfFloat, kPqRgb}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2, sim::kArgb8888})
            for (const auto& [shown, space] : kOutputs)
                for (const size_t streams : {1, 2}) {
                    SCOPED_TRACE(testing::Message()
                                 << chip.family << ": " << streams << " of " << format << " on " << shown);
                    ProcessorApplication app(chip);
                    const bool isRgb = format == sim::kArgb8888;
                    for (uint32_t i = 0; i < 2; ++i) app.Set(&Table::SetColorSpace, i, isRgb ? 0 : kBt709);
                    if (space != kUntold) app.Set(&Table::SetOutputColorSpace, space);
                    const HostRect corner{40, 32, 64, 48};
                    app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
                    const sim::SurfaceHandle screen = app.device.CreateSurface(
                        {.width = app.kWidth, .height = app.kHeight, .format = shown});
                    const Ticket* const picture = app.Input(MakePicture(app, format));
                    ASSERT_EQ(app.Blit(app.Output(screen), std::vector(streams, picture)), 0u);

                    // The expected colour: decoded, and encoded for the output. P010 gets the luma of
                    // BT.2020.
                    Light wanted;
                    for (size_t i = 0; i < wanted.size(); ++i)
                        wanted[i] = (isRgb ? LightOfDesktop : LightOfVideo)(kColor[i] / 255.0);
                    wanted = EncodedFor(space, wanted, !isRgb);
                    if (shown == sim::kP010)
                        wanted = {0.2627 * wanted[0] + 0.678 * wanted[1] + 0.0593 * wanted[2]};
                    const Light is = ReadPixel(app, screen, shown);
                    for (size_t i = 0; i < (shown == sim::kP010 ? 1 : 3); ++i)
                        EXPECT_NEAR(is[i], wanted[i], 0.01) << i;
                }
}

/// For eight-bit outputs, the picture is converted and downscaled in one pass.
TEST(HdrVideoProcessing, ConvertsDownscaledSdrDesktopsToPq) {
    constexpr HostRect kSmaller{0, 0, 48, 36};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        app.Set(&Table::SetOutputColorSpace, kPqRgb);
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &kSmaller);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kArgb8888))}), 0u);
        Light wanted;
        for (size_t i = 0; i < wanted.size(); ++i) wanted[i] = LightOfDesktop(kColor[i] / 255.0);
        wanted = EncodedFor(kPqRgb, wanted, /*isVideo=*/false);
        // Pixel 20, with blue in its first byte.
        const auto pixel = app.device.View(screen).Row(0, 20).subspan(80, 4);
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_NEAR(std::to_integer<int>(pixel[2 - i]) / 255.0, wanted[i], 0.01) << i;
    }
}

/// Developer settings can split the conversion into several passes, and choose a method of tone mapping: 0
/// maps nothing, 1 by the metadata of the stream, 2 by the picture, and 3 by the display.
TEST(HdrVideoProcessing, ShowsSdrWhiteAt80NitsWithEachDeveloperSetting) {
    for (const char* const isInOnePass : {"0", "1"})
        for (const char* const mapsTones : {"0", "1", "2", "3"}) {
            ProcessorApplication app(
                sim::kChip130, ProcessorApplication::kContent, /*rateConversion=*/0,
                {{"HDREnableCombinedFilter", isInOnePass}, {"ToneMapper_Enable", mapsTones}});
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            const sim::SurfaceHandle screen = app.device.CreateSurface(
                {.width = app.kWidth, .height = app.kHeight, .format = sim::kRgb2101010});
            ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, /*white*/ 235))}), 0u);
            for (const double part : ReadPixel(app, screen, sim::kRgb2101010))
                EXPECT_NEAR(part, NitsToPq(80), 0.01) << isInOnePass << ' ' << mapsTones;
        }
}

/// The application passes the background in the colour space of the output.
TEST(HdrVideoProcessing, DoesNotConvertTheBackgroundColor) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ProcessorApplication app(chip);
        app.Set(&Table::SetOutputColorSpace, kLinearRgb);
        const std::array<float, 4> color{0.8f, 0.8f, 0.8f, 1};
        app.Set(&Table::SetBackground, /*isYuv=*/0, color.data());
        const HostRect corner{0, 0, 16, 16};
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &corner);
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = app.kWidth, .height = app.kHeight, .format = kHalfFloat});
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kArgb8888))}), 0u);
        EXPECT_NEAR(ReadPixel(app, screen, kHalfFloat)[0], 0.8, 0.01) << chip.family;
        // NaN isn't a colour, and counts as 0.
        const std::array<float, 4> none{std::nanf(""), 0.8f, 0.8f, 1};
        app.Set(&Table::SetBackground, /*isYuv=*/0, none.data());
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kArgb8888))}), 0u);
        EXPECT_NEAR(ReadPixel(app, screen, kHalfFloat)[0], 0, 0.01) << chip.family;
    }
}

TEST(HdrVideoProcessing, ShowsSdrLayersAtTheirOwnBrightnessAboveHdrVideos) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146})
        for (const uint32_t format : {sim::kArgb8888, sim::kRgb2101010}) {
            ProcessorApplication app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
            app.Set(&Table::SetColorSpace, kStream1, kUntold);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            // The key covers every luma, but only keys videos: the RGB layer stays opaque.
            app.Set(&Table::SetLumaKey, kStream1, kOn, 0.0f, 1.0f);
            const HostRect part{16, 8, 64, 48};
            app.Set(&Table::SetDestinationRect, kStream1, kOn, &part);
            const sim::SurfaceHandle screen = app.device.CreateSurface(
                {.width = app.kWidth, .height = app.kHeight, .format = sim::kRgb2101010});
            const Ticket* const video = app.Input(app.Surface(sim::kP010, 120));
            ASSERT_EQ(app.Blit(app.Output(screen), {video, app.Input(MakePicture(app, format))}), 0u);
            const Light is = ReadPixel(app, screen, sim::kRgb2101010);
            constexpr Light kLight{0.456, 0.188, 0.045};  // the layer's `kColor` as linear light
            for (size_t i = 0; i < is.size(); ++i)
                EXPECT_NEAR(is[i], NitsToPq(80 * Mix(kBt709ToWide, kLight)[i]), 0.03)
                    << chip.family << ' ' << i;
        }
}

/// Some GPUs have no program that converts HDR videos to YUV outputs in one pass. The video has 27 nits, and
/// SDR white stands for 203, so its luma is (27 / 203) ^ (1 / 2.2) = 0.4.
TEST(HdrVideoProcessing, ConvertsHdrVideosToSdrYuvEquallyWithAndWithoutALayer) {
    for (const uint32_t space : {kStudioPq, kStudioHlg}) {
        ProcessorApplication app(sim::kChip120);
        app.Set(&Table::SetColorSpace, kStream0, space);
        app.Set(&Table::SetOutputColorSpace, kBt709);
        const sim::SurfaceHandle screen = app.Surface(sim::kP010, 0);
        app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kP010, 100),
                                   [&] { EXPECT_NEAR(ReadPixel(app, screen, sim::kP010)[0], 0.4, 0.01); });
    }
}

/// Shows a video whose Cb is a gradient from left to right, or back if `isMirrored`. Returns a row of blue,
/// or of Cb, in 8-bit steps.
std::vector<double> ShowSlope(const sim::Chip& chip, uint32_t space, uint32_t format, uint32_t shownSpace,
                              bool hasGamma, bool isMirrored) {
    using Settings = std::vector<std::pair<std::string, std::string>>;
    constexpr double kWidth = ProcessorApplication::kWidth;
    ProcessorApplication app(
        chip, ProcessorApplication::kContent, /*rateConversion=*/0,
        hasGamma ? Settings{{"StaticGamma_ENABLE", "1"}, {"StaticGamma", "220"}, {"CmMode_StaticGamma", "1"}}
                 : Settings{});
    app.Set(&Table::SetColorSpace, kStream0, space);
    app.Set(&Table::SetOutputColorSpace, shownSpace);
    const sim::SurfaceHandle video = app.Surface(sim::kP010, 120), screen = app.Surface(format, 0);
    for (uint32_t y = 0; y < ProcessorApplication::kHeight / 2; ++y)
        for (size_t x = 0; x < ProcessorApplication::kWidth; x += 2) {
            const double place = static_cast<double>(x) + 0.5;  // HDR videos have left-sited chroma
            const double part = (isMirrored ? kWidth - place : place) / kWidth - 0.5;
            // A ten-bit Cb, from 437 to 587, in the upper bits of 16.
            const auto code = static_cast<uint16_t>(std::lround(512 + 150 * part) << 6);
            std::memcpy(&app.device.View(video).Row(1, y)[2 * x], &code, sizeof(code));
        }
    // Some features run from the second frame on, so that one is returned.
    for (int frame = 0; frame < 2; ++frame) EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(video)}), 0u);
    std::vector<double> row;
    const bool hasPlanes = format == sim::kNv12;
    const auto bytes = app.device.View(screen).Row(hasPlanes ? 1 : 0, 10);
    for (size_t i = 0; i < bytes.size(); i += hasPlanes ? 2 : 4)
        row.push_back(std::to_integer<int>(bytes[i]));
    return row;
}

/// A mirrored video must look like the mirror image of the original, whichever chroma siting both sides have.
TEST(HdrVideoProcessing, KeepsChromaAlignedForEachChromaSiting) {
    constexpr uint32_t kMiddle = 5, kLeft = 7;  // colour spaces of YUV, by their chroma siting
    constexpr struct {
        uint32_t video, format, space;  // colour space of the video; format and colour space of the output
        bool hasGamma = false;          // the user's gamma is on
    } kShown[] = {{kStudioPq, sim::kArgb8888, kSdrRgb},
                  {kStudioPq, sim::kArgb8888, kSdrRgb, true},
                  {kStudioPq, sim::kNv12, kMiddle},
                  {kFullHlg, sim::kNv12, kLeft}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146})
        for (const auto& [video, format, space, hasGamma] : kShown) {
            const std::vector<double> usual = ShowSlope(chip, video, format, space, hasGamma,
                                                        /*isMirrored=*/false),
                                      mirrored = ShowSlope(chip, video, format, space, hasGamma,
                                                           /*isMirrored=*/true);
            // If chroma is shifted, both rows differ by twice the shift times the slope. Outputs with
            // left-sited chroma have their mirrored samples between two others.
            double difference = 0, slope = 0;
            for (size_t i = 8; i < usual.size() - 8; ++i) {
                const size_t other = usual.size() - 1 - i;
                difference += usual[i] - (space == kLeft ? (mirrored[other] + mirrored[other + 1]) / 2
                                                         : mirrored[other]);
                slope += (usual[i + 1] - usual[i - 1]) / 2;
            }
            const double pixels = format == sim::kNv12 ? 2 : 1;  // for each sample
            const double shift = difference / slope / 2 * pixels;
            EXPECT_NEAR(shift, 0, 0.25)
                << chip.family << ": " << video << " on " << format << " space " << space << ' ' << hasGamma;
        }
}

/// With a subtitle, chroma stays in place, too. On GPUs that can compose the video's transfer function, the
/// subtitle needs only a few more programs.
TEST(HdrVideoProcessing, KeepsChromaAlignedUnderSubtitles) {
    constexpr uint32_t kMostMore = 3;  // programs that the subtitle may add
    // The video is made for the same display: BT.2020 primaries, in units of 1/50,000, and 4,000 nits.
    const DxxLightData display{.red = {35400, 14600},
                               .green = {8500, 39850},
                               .blue = {6550, 2300},
                               .white = {15635, 16450},
                               .mostLuminance = 4000};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip142, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
        app.Set(&Table::SetColorSpace, kStream1, kUntold);
        app.Set(&Table::SetOutputColorSpace, kPqRgb);
        const auto data = static_cast<const void*>(&display);
        app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(display)), data);
        app.Set(&Table::SetLightData, kStream0, kHdr10, uint32_t(sizeof(display)), data);
        const sim::SurfaceHandle video = app.Surface(sim::kP010, 120),
                                 screen = app.Surface(sim::kRgb2101010, 0);
        for (uint32_t y = 0; y < app.kHeight / 2; ++y)
            for (uint32_t x = 0; x < app.kWidth; x += 2) {
                // A ten-bit gradient of Cb, which is seen as one of blue.
                const auto code = static_cast<uint16_t>((352 + 5 * x) << 6);
                std::memcpy(&app.device.View(video).Row(1, y)[2 * x], &code, sizeof(code));
            }
        uint32_t programs = 0, alone = 0;
        std::vector<int> usual;
        app.bed.gpu.Watch([&](const sim::ProgramStart&) { ++programs; });
        app.ShowAloneAndUnderLayer(screen, video, [&] {
            std::vector<int> blue;
            for (uint32_t x = 4; x < app.kWidth - 4; ++x) {
                uint32_t pixel = 0;
                std::memcpy(&pixel, &app.device.View(screen).Row(0, 10)[4 * x], sizeof(pixel));
                blue.push_back(int(pixel >> 20 & 0x3FF));
            }
            // The first frame, without a subtitle, sets what is expected of the second.
            if (usual.empty()) usual = blue;
            for (size_t i = 0; i < blue.size(); ++i) EXPECT_NEAR(blue[i], usual[i], 2) << i;
            if (alone == 0) alone = programs;
            EXPECT_LE(programs, alone + kMostMore);
            programs = 0;
        });
        app.bed.gpu.Watch({});
    }
}

/// During a cross-fade, the brightness stays between those of both videos.
TEST(HdrVideoProcessing, CrossFadesFromHdrToSdrVideoWithoutBrightnessJumps) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2}) {
            ProcessorApplication app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
            app.Set(&Table::SetColorSpace, kStream1, kBt709);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
            const std::vector videos{app.Input(app.Surface(sim::kP010, 120)),
                                     app.Input(MakePicture(app, format))};
            // The second video has less blue, so blue must fall with each step.
            Light before{1, 1, 1};
            for (const float alpha : {0.0f, 0.25f, 0.5f, 0.75f, 1.0f}) {
                app.Set(&Table::SetAlpha, kStream1, kOn, alpha);
                ASSERT_EQ(app.Blit(app.Output(screen), videos), 0u);
                const Light shown = ReadPixel(app, screen, sim::kRgb2101010);
                EXPECT_LT(shown[2], before[2]) << chip.family << ": " << format << " at " << alpha;
                before = shown;
            }
            // At the end, only the SDR video is seen, with the blue of `kColor`.
            EXPECT_NEAR(before[2],
                        NitsToPq(80 * Mix(kBt709ToWide,
                                          {LightOfVideo(kColor[0] / 255.0), LightOfVideo(kColor[1] / 255.0),
                                           LightOfVideo(kColor[2] / 255.0)})[2]),
                        0.03)
                << chip.family << ": " << format;
        }
}

/// The dark parts of a keyed video show the one below. Each has its own transfer function.
TEST(HdrVideoProcessing, ShowsHdrVideoThroughTheLumaKeyOfAnSdrVideo) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip143, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kYuy2}) {
            SCOPED_TRACE(std::to_string(chip.family) + ", " + std::to_string(format));
            ProcessorApplication app(chip);
            app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
            app.Set(&Table::SetColorSpace, kStream1, kBt709);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
            const sim::SurfaceHandle above = MakePicture(app, format);
            const std::vector videos{app.Input(MakeGrey(app, sim::kP010, 120)), app.Input(above)};
            // The SDR video's `kColor` in nits, and then in the primaries of the output.
            Light light;
            for (size_t i = 0; i < 3; ++i) light[i] = 80 * LightOfVideo(kColor[i] / 255.0);
            const Light own = Mix(kBt709ToWide, light);
            for (const bool isSeenThrough : {false, true}) {
                // Lumas from 0 to the second value are transparent. The SDR video's is about 0.5.
                app.Set(&Table::SetLumaKey, kStream1, kOn, 0.0f, isSeenThrough ? 0.9f : 0.1f);
                ASSERT_EQ(app.Blit(app.Output(screen), videos), 0u);
                const Light shown = ReadPixel(app, screen, sim::kRgb2101010);
                // Through the key, the grey PQ video is seen unchanged.
                for (size_t i = 0; i < 3; ++i)
                    EXPECT_NEAR(shown[i], isSeenThrough ? (120 - 16) / 219.0 : NitsToPq(own[i]), 0.03)
                        << isSeenThrough << i;
            }
        }
}

/// GPUs without programs for transfer functions leave the values unchanged on outputs without a colour space.
TEST(HdrVideoProcessing, LeavesHlgValuesUnchangedOnGpusWithoutHdrPrograms) {
    for (const sim::Chip& chip : {sim::kChip125, sim::kChip135}) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        app.Set(&Table::SetColorSpace, kStream0, kFullHlg);
        const sim::SurfaceHandle screen = app.Surface(sim::kNv12, 0);
        app.ShowAloneAndUnderLayer(screen, app.Surface(sim::kNv12, 180), [&] {
            EXPECT_NEAR(std::to_integer<int>(app.device.View(screen).Row(0, 20)[20]), 180, 1);
        });
    }
}

TEST(HdrVideoProcessing, ConvertsBt2020DesktopsToPq) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ProcessorApplication app(chip);
        app.Set(&Table::SetColorSpace, kStream0, kWideRgb);
        app.Set(&Table::SetOutputColorSpace, kPqRgb);
        const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kArgb8888))}), 0u);
        const Light shown = ReadPixel(app, screen, sim::kRgb2101010);
        for (size_t i = 0; i < shown.size(); ++i)
            EXPECT_NEAR(shown[i], NitsToPq(80 * LightOfDesktop(kColor[i] / 255.0)), 0.01) << chip.family;
    }
}

/// Pixels aren't blended with their neighbours, so letters stay sharp.
TEST(HdrVideoProcessing, ConvertsEachDesktopPixelWithoutBlendingNeighbours) {
    constexpr uint32_t kRed = 0xFFFF0000, kBlue = 0xFF0000FF;
    // Colour spaces of the desktop and the output.
    constexpr std::pair<uint32_t, uint32_t> kSpaces[]{
        {kUntold, kPqRgb}, {kUntold, kFullHlg}, {kFullHlg, kPqRgb}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const auto& [had, wanted] : kSpaces)
            for (const bool isRed : {false, true}) {
                ProcessorApplication app(chip);
                app.Set(&Table::SetColorSpace, kStream0, had);
                app.Set(&Table::SetOutputColorSpace, wanted);
                const sim::SurfaceHandle picture = app.Surface(sim::kArgb8888, 0),
                                         screen = app.Surface(sim::kRgb2101010, 0);
                for (uint32_t y = 0; y < app.kHeight; ++y)
                    for (size_t x = 0; x < app.kWidth; ++x) {
                        const uint32_t color = (x % 2 == 0) == isRed ? kRed : kBlue;
                        std::memcpy(&app.device.View(picture).Row(0, y)[4 * x], &color, sizeof(color));
                    }
                ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
                // The compared pixel is in an even column. It is decoded to nits, and encoded for the
                // output.
                const Light color = isRed ? Light{1, 0, 0} : Light{0, 0, 1};
                Light light = had == kFullHlg ? HlgToNits(color) : Mix(kBt709ToWide, color);
                if (had != kFullHlg)
                    for (double& part : light) part *= 80;  // white has 80 nits
                if (wanted == kFullHlg)
                    light = NitsToHlg(light);
                else
                    for (double& part : light) part = NitsToPq(part);
                const Light shown = ReadPixel(app, screen, sim::kRgb2101010);
                for (size_t i = 0; i < shown.size(); ++i)
                    EXPECT_NEAR(shown[i], light[i], 0.01)
                        << chip.family << ", " << had << " to " << wanted << ", " << isRed;
            }
}

/// Videos are tone-mapped if they were made for brighter displays, or if they are in HLG. Without metadata,
/// PQ videos count as made for 4,000 nits; HLG is decoded for 1,000 nits.
TEST(HdrVideoProcessing, ToneMapsVideosToThePeakBrightnessOfTheDisplay) {
    constexpr uint32_t kNits = 400;  // peak brightness of the display
    constexpr uint8_t kLuma = 170;
    const DxxLightData display{.mostLuminance = kNits};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kNv12, sim::kP010})
            for (const bool isHlg : {false, true})
                for (const size_t streams : {1, 2}) {
                    ProcessorApplication app(chip);
                    for (uint32_t i = 0; i < 2; ++i)
                        app.Set(&Table::SetColorSpace, i, isHlg ? kStudioHlg : kStudioPq);
                    app.Set(&Table::SetOutputColorSpace, isHlg ? kFullHlg : kPqRgb);
                    app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(display)),
                            static_cast<const void*>(&display));
                    // PQ videos get empty metadata. Those of HLG videos are ignored.
                    app.Set(&Table::SetLightData, kStream0, kHdr10, uint32_t(isHlg ? sizeof(display) : 0),
                            static_cast<const void*>(&display));
                    const HostRect corner{40, 32, 64, 48};
                    app.Set(&Table::SetDestinationRect, kStream1, kOn, &corner);
                    const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
                    const Ticket* const video = app.Input(MakeGrey(app, format, kLuma));
                    ASSERT_EQ(app.Blit(app.Output(screen), std::vector(streams, video)), 0u);
                    const double code = (kLuma - 16) / 219.0;
                    const double nits = isHlg ? HlgToNits({code, code, code})[0] : PqToNits(code);
                    const double shown =
                        MapTone(nits, /*darkest=*/isHlg ? 0.05 : 0, /*brightest=*/isHlg ? 1000 : 4000, kNits);
                    EXPECT_NEAR(ReadPixel(app, screen, sim::kRgb2101010)[1],
                                isHlg ? NitsToHlg({shown, shown, shown})[1] : NitsToPq(shown), 0.005)
                        << chip.family << ": " << streams << " of " << format << ", " << isHlg;
                }
}

/// White stays neutral, whatever white point the display has.
TEST(HdrVideoProcessing, KeepsWhiteNeutralWhateverTheDisplaysWhitePoint) {
    constexpr uint32_t kStudioWide = 10;  // colour space: BT.2020 YUV
    constexpr uint8_t kWhite = 235;
    // Primaries and white point of digital cinema, in units of 1/50,000.
    const DxxLightData cinema{.red = {34000, 16000},
                              .green = {13250, 34500},
                              .blue = {7500, 3000},
                              .white = {15700, 17550},
                              .mostLuminance = 400};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t space : {kStudioWide, kStudioPq}) {
            ProcessorApplication app(chip);
            app.Set(&Table::SetColorSpace, kStream0, space);
            app.Set(&Table::SetOutputColorSpace, space == kStudioPq ? kPqRgb : kWideRgb);
            app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(cinema)),
                    static_cast<const void*>(&cinema));
            const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
            ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(MakeGrey(app, sim::kP010, kWhite))}), 0u);
            const Light is = ReadPixel(app, screen, sim::kRgb2101010);
            for (const double part : is) EXPECT_NEAR(part, is[1], 0.003) << chip.family << ", " << space;
        }
}

/// The source rectangle is copied through other surfaces, which must keep its opacity.
TEST(HdrVideoProcessing, KeepsTheColorsOfUpscaledSourceRectangles) {
    const HostRect part{20, 10, 50, 40};  // of a picture with a single colour
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        const auto show = [&](bool isPart) {
            ProcessorApplication app(chip);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            app.Set(&Table::SetAlpha, kStream0, kOn, 1.0f);
            app.Set(&Table::SetSourceRect, kStream0, int{isPart}, &part);
            const sim::SurfaceHandle screen = app.Surface(sim::kRgb2101010, 0);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kRgb2101010))}), 0u);
            return ReadPixel(app, screen, sim::kRgb2101010);
        };
        // With the source rectangle, and without it.
        const Light is = show(true), wanted = show(false);
        for (size_t i = 0; i < is.size(); ++i) EXPECT_NEAR(is[i], wanted[i], 0.002) << chip.family;
    }
}

/// Composed frames crop the video between two of its pixels.
TEST(HdrVideoProcessing, KeepsZoomedVideosInPlaceUnderALayer) {
    // The 64 columns are scaled to 120, of which 28 lie outside at each side.
    const HostRect zoomed{-28, 0, ProcessorApplication::kWidth + 28, ProcessorApplication::kHeight};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        app.Set(&Table::SetColorSpace, kStream0, kStudioPq);
        app.Set(&Table::SetOutputColorSpace, kUntold);
        app.Set(&Table::SetDestinationRect, kStream0, kOn, &zoomed);
        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 0), screen = app.Surface(sim::kArgb8888, 0);
        for (uint32_t y = 0; y < app.kHeight; ++y)
            for (uint32_t x = 0; x < app.kWidth; ++x)
                app.device.View(video).Row(0, y)[x] = std::byte(40 + 2 * x);
        std::vector<int> shown;
        app.ShowAloneAndUnderLayer(screen, video, [&] {
            for (uint32_t x = 0; x < app.kWidth; x += 8) shown.push_back(app.PixelAt(screen, x, 20)[1]);
        });
        // The first half of the values is from the frame without a layer.
        const size_t count = shown.size() / 2;
        for (size_t i = 0; i < count; ++i) EXPECT_NEAR(shown[i], shown[count + i], 2) << i;
    }
}

/// HDR outputs have 4:4:4 chroma, which is interpolated from that of the video. Nothing may bleed in from
/// outside the source rectangle.
TEST(HdrVideoProcessing, LetsNoChromaBleedInFromOutsideTheSourceRectangle) {
    constexpr uint32_t kTop = 20;
    for (const sim::Chip& chip : {sim::kChip142, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        const HostRect part{0, kTop, ProcessorApplication::kWidth, ProcessorApplication::kHeight};
        app.Set(&Table::SetColorSpace, kStream0, kStudioHlg);
        app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
        const sim::SurfaceHandle video = app.Surface(sim::kNv12, 150), screen = app.Surface(kHalfFloat, 0);
        for (uint32_t row = 0; row < kTop / 2; ++row)
            std::ranges::fill(app.device.View(video).Row(1, row), std::byte{90});
        app.ShowAloneAndUnderLayer(screen, video, [&] {
            const auto view = app.device.View(screen);
            // The visible part has a single colour, so its first line must equal the others.
            EXPECT_TRUE(std::ranges::equal(view.Row(0, 0), view.Row(0, kTop)));
        });
    }
}

/// All intermediate results use the same memory, also for videos with a luma key.
TEST(HdrVideoProcessing, CreatesNoNewSurfacesDuringASlowZoom) {
    constexpr int32_t kSide = 256, kSteps = 12;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kArgb8888, sim::kNv12}) {
            SCOPED_TRACE(testing::Message() << chip.family << ", format " << format);
            ProcessorApplication app(chip);
            const bool isFilm = format == sim::kNv12;
            app.Set(&Table::SetColorSpace, kStream0, isFilm ? kBt709 : kUntold);
            app.Set(&Table::SetLumaKey, kStream0, /*enable=*/int32_t{isFilm}, 0.0f, 0.1f);  // keeps white
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            const sim::SurfaceHandle picture = app.device.CreateSurface(
                                         {.width = kSide, .height = kSide, .format = format}),
                                     screen = app.Surface(sim::kRgb2101010, 0);
            // White, which has 80 nits.
            sim::Fill(app.device.View(picture), {0, 0, kSide, kSide}, isFilm ? 0xEB'80'80 : ~0u);
            const Ticket* const input = app.Input(picture);
            const Ticket* const output = app.Output(screen);
            // Each step crops one more pixel at each edge, and draws the rest one pixel smaller.
            const auto zoom = [&](int32_t step) {
                const HostRect part{step, step, kSide - step, kSide - step},
                    place{0, 0, 64 - step, 48 - step};
                app.Set(&Table::SetSourceRect, kStream0, kOn, &part);
                app.Set(&Table::SetDestinationRect, kStream0, kOn, &place);
                ASSERT_EQ(app.Blit(output, {input}), 0u);
                for (const double light : ReadPixel(app, screen, sim::kRgb2101010))
                    EXPECT_NEAR(light, NitsToPq(80), 0.01) << "step " << step;
            };
            zoom(0);
            zoom(1);  // from now on, the source rectangle is cropped
            const size_t first = app.bed.journal.calls.size();
            for (int32_t step = 2; step < kSteps; ++step) zoom(step);
            const auto created = std::count_if(
                app.bed.journal.calls.begin() + std::ptrdiff_t(first), app.bed.journal.calls.end(),
                [](const sim::HostCall& call) { return call.callback == sim::Callback::DxxCreateResource; });
            EXPECT_EQ(created, 0);
        }
}

/// Menus are often small parts of large pictures, and only these parts may be copied.
TEST(HdrVideoProcessing, AllocatesMemoryForTheSourceRectangleOnly) {
    constexpr uint32_t kSide = 1024, kMostBytes = 1 << 20;  // a copy of all menus would have 4 MiB
    constexpr HostRect kPart{501, 301, 517, 313};           // a white menu of 16 x 12 pixels
    ProcessorApplication app(sim::kChip146);
    app.Set(&Table::SetColorSpace, kStream0, kUntold);
    app.Set(&Table::SetOutputColorSpace, kPqRgb);
    app.Set(&Table::SetSourceRect, kStream0, kOn, &kPart);
    const sim::SurfaceHandle menus = app.device.CreateSurface(
                                 {.width = kSide, .height = kSide, .format = sim::kArgb8888}),
                             screen = app.Surface(sim::kRgb2101010, 0);
    for (int y = kPart.top; y < kPart.bottom; ++y)
        std::ranges::fill(app.device.View(menus).Row(0, uint32_t(y)).subspan(4 * kPart.left, 4 * 16),
                          std::byte{255});
    const Ticket* const input = app.Input(menus);
    const Ticket* const output = app.Output(screen);
    const auto held = [&] {  // all GPU memory, in bytes
        size_t bytes = 0;
        for (const sim::Memory::Pin& block : app.bed.gpu.GetMemory().All()) bytes += block->bytes.size();
        return bytes;
    };
    const size_t before = held();
    ASSERT_EQ(app.Blit(output, {input}), 0u);
    EXPECT_LT(held() - before, kMostBytes);
    for (const double part : ReadPixel(app, screen, sim::kRgb2101010)) EXPECT_NEAR(part, NitsToPq(80), 0.01);
}

TEST(HdrVideoProcessing, DrawsVideosOnlyWithinTheirDestinationRectangles) {
    // The output is smaller than the videos, which have 64 x 48 pixels. The dark one fills it, and the bright
    // one lies above it, with odd edges.
    constexpr uint32_t kWidth = 62, kHeight = 46;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ProcessorApplication app(chip);
        for (uint32_t i = 0; i < 2; ++i) app.Set(&Table::SetColorSpace, i, kStudioPq);
        app.Set(&Table::SetOutputColorSpace, kStudioPq);
        const HostRect part{21, 13, 40, 31};
        app.Set(&Table::SetDestinationRect, kStream1, kOn, &part);
        const sim::SurfaceHandle screen =
            app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kP010});
        const Ticket* const dark = app.Input(MakeGrey(app, sim::kP010, 50));
        const Ticket* const bright = app.Input(MakeGrey(app, sim::kP010, 150));
        ASSERT_EQ(app.Blit(app.Output(screen), {dark, bright}), 0u);
        for (int y = 0; y < int(kHeight); ++y)
            for (int x = 0; x < int(kWidth); ++x) {
                const bool isPart = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
                const auto row = app.device.View(screen).Row(0, uint32_t(y));
                ASSERT_NEAR(std::to_integer<int>(row[size_t(2 * x + 1)]), isPart ? 150 : 50, 1)
                    << chip.family << ": " << x << ", " << y;
            }
    }
}

/// Linear RGB has values from 0 to the white of SDR displays, whatever the brightness of the display is.
TEST(HdrVideoProcessing, ConvertsLinearHalfFloatsToSdrWhateverTheDisplaysPeak) {
    constexpr uint16_t kQuarter = 0x3400;  // 0.25 as a half float
    const DxxLightData display{.mostLuminance = 1000};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        ProcessorApplication app(chip);
        app.Set(&Table::SetOutputLightData, kHdr10, uint32_t(sizeof(display)),
                static_cast<const void*>(&display));
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0),
                                 picture = app.device.CreateSurface(
                                     {.width = app.kWidth, .height = app.kHeight, .format = kHalfFloat});
        for (uint32_t y = 0; y < app.kHeight; ++y) {
            const auto row = app.device.View(picture).Row(0, y);
            for (size_t x = 0; x < size_t{4} * app.kWidth; ++x)
                std::memcpy(&row[2 * x], &kQuarter, sizeof(kQuarter));
        }
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
        EXPECT_NEAR(app.PixelAt(screen, 20, 20)[1], 255 * DesktopOf(0.25), 1) << chip.family;
    }
}

TEST(HdrVideoProcessing, WritesTheSameColorsForBothEyesInStereo) {
    constexpr uint32_t kSideBySide = 1;
    struct Case {
        uint32_t format;                 // of the picture, whose halves are the two views
        bool isScreenProtected = false;  // the output has two protected slices
    };
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (const auto& [format, isScreenProtected] :
             {Case{sim::kNv12}, {sim::kNv12, true}, {sim::kArgb8888}}) {
            ProcessorApplication app(chip);
            app.Set(&Table::SetStereoFormat, kStream0, kOn, kSideBySide, /*leftIsFirst=*/1, /*baseIsFirst=*/1,
                    /*flip=*/0u, /*offset=*/0);
            app.Set(&Table::SetStereoOutput, kOn);
            app.Set(&Table::SetOutputColorSpace, kPqRgb);
            const sim::SurfaceHandle screen = app.device.CreateSurface({.width = app.kWidth,
                                                                        .height = app.kHeight,
                                                                        .format = sim::kRgb2101010,
                                                                        .count = 2,
                                                                        .isProtected = isScreenProtected});
            ASSERT_EQ(app.Blit(app.Output(screen, /*count=*/2), {app.Input(MakePicture(app, format))}), 0u);
            const Light left = ReadPixel(app, screen, sim::kRgb2101010),
                        right = ReadPixel(app, {screen.resource, 1}, sim::kRgb2101010);
            EXPECT_EQ(left, right) << chip.family << ": " << format;
            // The red of `kColor`, in PQ.
            EXPECT_NEAR(left[0], 0.4, 0.02);
        }
}

/// Each eye has a picture of its own; both are equal here, with a chroma edge in the middle.
TEST(HdrVideoProcessing, KeepsChromaAlignedInBothOfSeparateStereoViews) {
    constexpr uint32_t kSeparate = 3;  // stereo format
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ProcessorApplication app(chip);
        app.Set(&Table::SetStereoFormat, kStream0, kOn, kSeparate, /*leftIsFirst=*/1, /*baseIsFirst=*/1,
                /*flip=*/0u, /*offset=*/0);
        app.Set(&Table::SetStereoOutput, kOn);
        app.Set(&Table::SetColorSpace, kStream0, kBt709);
        const auto makeView = [&] {
            const sim::SurfaceHandle picture = app.Surface(sim::kNv12, 100);
            for (uint32_t y = 0; y < app.kHeight / 2; ++y)
                std::ranges::fill(app.device.View(picture).Row(1, y).first(app.kWidth / 2), std::byte{200});
            return app.Input(picture);
        };
        const DxxProcessorStream stream{.isEnabled = 1, .input = makeView(), .inputRight = makeView()};
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0, /*count=*/2);
        ASSERT_EQ(app.Blit(app.Output(screen, /*count=*/2), std::span(&stream, 1)), 0u);
        for (uint32_t x = app.kWidth / 2 - 3; x < app.kWidth / 2 + 3; ++x)
            EXPECT_EQ(app.PixelAt(screen, x, 20), app.PixelAt({screen.resource, 1}, x, 20)) << x;
    }
}

/// An earlier video has set the chroma siting of the stream, which must not apply to RGB.
TEST(HdrVideoProcessing, IgnoresTheChromaSitingOfAnEarlierVideoForRgb) {
    const auto show = [](bool hasVideoBefore) {
        ProcessorApplication app(sim::kChip146);
        app.Set(&Table::SetOutputColorSpace, kStudioPq);
        const sim::SurfaceHandle screen = app.Surface(sim::kP010, 128);
        if (hasVideoBefore) {
            app.Set(&Table::SetColorSpace, kStream0, kBt709);
            app.Set(&Table::SetAlpha, kStream0, kOn, 0.9f);
            EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(MakePicture(app, sim::kNv12))}), 0u);
            app.Set(&Table::SetAlpha, kStream0, kOff, 0.0f);
        }
        app.Set(&Table::SetColorSpace, kStream0, kWideRgb);
        const sim::SurfaceHandle picture = MakePicture(app, sim::kRgb2101010);
        // A vertical edge between two pixels that share chroma on the output: there, siting makes a
        // difference.
        for (uint32_t y = 0; y < app.kHeight; ++y)
            std::ranges::fill(app.device.View(picture).Row(0, y).first(size_t{4} * 31), std::byte{});
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
        const auto chroma = app.device.View(screen).Row(1, 10);
        return std::vector(chroma.begin(), chroma.end());
    };
    // The same RGB picture after a video, and as the first one.
    EXPECT_EQ(show(true), show(false));
}

/// Pixels next to the target rectangle share chroma samples with pixels inside, so old contents could be
/// blended in.
TEST(HdrVideoProcessing, BlendsNoOldPixelsIntoTheEdgesOfTranslucentPictures) {
    const auto show = [](bool hasFrameBefore) {
        ProcessorApplication app(sim::kChip146);
        app.Set(&Table::SetOutputColorSpace, kStudioPq);
        const std::array<float, 4> grey{0.5f, 0.5f, 0.5f, 1};
        app.Set(&Table::SetBackground, /*isYuv=*/0, grey.data());
        app.Set(&Table::SetAlpha, kStream0, kOn, 0.6f);
        const Ticket* const picture = app.Input(MakePicture(app, sim::kArgb8888));
        if (hasFrameBefore) app.Blit(app.Output(app.Surface(sim::kP010, 128)), {picture});
        const HostRect target{7, 5, 41, 33};
        app.Set(&Table::SetTargetRect, kOn, &target);
        const sim::SurfaceHandle screen = app.Surface(sim::kP010, 128);
        EXPECT_EQ(app.Blit(app.Output(screen), {picture}), 0u);
        const auto chroma = app.device.View(screen).Row(1, 10);
        return std::vector(chroma.begin(), chroma.end());
    };
    // With and without an earlier frame.
    EXPECT_EQ(show(true), show(false));
}

/// The edges of a frame must not contain pixels of an earlier one.
TEST(HdrVideoProcessing, ShowsNoPixelsOfEarlierFramesAtTheEdges) {
    constexpr uint32_t kWidth = 63, kHeight = 47;  // of the output
    ProcessorApplication app(sim::kChip146);
    app.Set(&Table::SetOutputColorSpace, kPqRgb);
    const sim::SurfaceHandle screen =
        app.device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kRgb2101010});
    const auto show = [&](const sim::SurfaceHandle& picture) {
        EXPECT_EQ(app.Blit(app.Output(screen), {app.Input(picture)}), 0u);
        std::vector<std::byte> pixels;
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto row = app.device.View(screen).Row(0, y).first(4 * kWidth);
            pixels.insert(pixels.end(), row.begin(), row.end());
        }
        return pixels;
    };
    const sim::SurfaceHandle picture = MakePicture(app, sim::kArgb8888);
    // The picture has a single colour, so each pixel equals the one before. A white frame in between must
    // leave nothing behind.
    const auto alone = show(picture);
    for (size_t at = 4; at < alone.size(); ++at) ASSERT_EQ(alone[at], alone[at - 4]) << at;
    show(app.Surface(sim::kArgb8888, 255));
    EXPECT_TRUE(show(picture) == alone);
}

}  // namespace
}  // namespace mmd::processor_light_test
