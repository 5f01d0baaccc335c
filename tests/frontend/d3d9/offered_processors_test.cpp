// Everything that the library offers to Direct3D 9 players must work.

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

#include "frontend/d3d9/processor_player.h"

namespace mmd::offered_processors_test {
namespace {

using namespace processor_player;

constexpr uint32_t kUyvy = 0x59565955;
constexpr std::array kInputs{sim::kNv12, kYuy2, kUyvy, sim::kP010};  // formats of videos

/// Luma, Cb and Cr, in eight bits.
using Yuv = std::array<double, 3>;
constexpr Yuv kFilm{110, 112, 146};

/// Brightness, contrast, hue and saturation.
using Controls = std::array<double, 4>;
constexpr Controls kUsual{0, 1, 0, 1};  // change nothing

/// What the colour controls make of a colour: brightness raises luma, contrast multiplies its distance from
/// black, hue rotates chroma by so many degrees, and contrast and saturation multiply chroma.
Yuv Adjusted(const Yuv& film, const Controls& controls) {
    const auto& [brightness, contrast, hue, saturation] = controls;
    const double angle = hue * M_PI / 180, u = film[1] - 128, v = film[2] - 128, much = contrast * saturation;
    return {(film[0] - 16 + brightness) * contrast + 16,
            (u * std::cos(angle) + v * std::sin(angle)) * much + 128,
            (v * std::cos(angle) - u * std::sin(angle)) * much + 128};
}

/// The colour in RGB, by BT.601.
Color ToRgb(const Yuv& film) {
    const double y = 1.16438 * (film[0] - 16), u = film[1] - 128, v = film[2] - 128;
    Color color;
    const Yuv rgb{y + 1.59603 * v, y - 0.39176 * u - 0.81297 * v, y + 2.01723 * u};
    for (size_t i = 0; i < 3; ++i) color[i] = int(std::lround(std::clamp(rgb[i], 0.0, 255.0)));
    return color;
}

/// For each of luma, Cb and Cr: its plane, and the byte of the first sample in a row. Of P010's 16-bit
/// values, that is the higher byte.
std::array<std::array<uint32_t, 2>, 3> PlacesOf(uint32_t format) {
    if (format == kYuy2) return {{{0, 0}, {0, 1}, {0, 3}}};
    if (format == kUyvy) return {{{0, 1}, {0, 0}, {0, 2}}};
    if (format == sim::kP010) return {{{0, 1}, {1, 1}, {1, 3}}};
    return {{{0, 0}, {1, 0}, {1, 1}}};
}

/// Creates a video in this format whose pixels all have the colour `kFilm`.
sim::SurfaceHandle Paint(Player& player, uint32_t format) {
    const sim::SurfaceHandle film =
        player.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format});
    const bool isPacked = format == kYuy2 || format == kUyvy;
    const auto places = PlacesOf(format);
    for (size_t part = 0; part < 3; ++part) {
        const auto [plane, first] = places[part];
        // Bytes from one sample to the next. Packed formats have luma in every second byte, and Cb and Cr in
        // every fourth. Else Cb and Cr alternate in the second plane.
        const uint32_t sampleBytes = format == sim::kP010 ? 2 : 1;
        const uint32_t packedStep = part == 0 ? 2 : 4,
                       planarStep = plane == 0 ? sampleBytes : 2 * sampleBytes;
        const uint32_t step = isPacked ? packedStep : planarStep;
        for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
            const auto row = player.dx9.View(film).Row(plane, y);
            for (size_t x = first; x < row.size(); x += step) row[x] = std::byte(int(kFilm[part]));
        }
    }
    return film;
}

/// Fails unless the window, which has the format `target`, shows this colour.
void ExpectShown(Player& player, uint32_t target, const Yuv& wanted) {
    if (target == kXrgb) return ExpectNear(player.At(20, 20), ToRgb(wanted), 3);
    const auto places = PlacesOf(target);
    for (size_t part = 0; part < 3; ++part) {
        const auto [plane, byte] = places[part];
        const uint32_t left = target == sim::kP010 || plane == 0 ? 40 : 20;  // some sample in the middle
        const auto is = player.dx9.View(player.window).Row(plane, 20 / (plane + 1))[left + byte];
        EXPECT_NEAR(std::to_integer<int>(is), std::clamp(wanted[part], 0.0, 255.0), 2) << "part " << part;
    }
}

TEST(OfferedVideoProcessors, ConvertEachListedFormatWithAllColorControls) {
    constexpr double kFixed = 65536;  // unit of the colour controls
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const auto ask = [&](HostCapsQuery type, const void* info, auto& answer) {
            return dx9.GetCaps({.type = type, .info = info, .data = &answer, .dataSize = sizeof(answer)});
        };
        for (const uint32_t input : kInputs) {
            // Queries in which formats the GPU can show such a video. Some GPUs don't take each input.
            HostExtensionRequest question{
                .guid = &processor::kProgressive, .video = {.format = input}, .targetFormat = kXrgb};
            uint32_t count = 0;
            std::array<uint32_t, 4> targets{};
            if (ask(HostCapsQuery::ProcessorTargetCount, &question, count) != 0 || count == 0) continue;
            ASSERT_EQ(ask(HostCapsQuery::ProcessorTargets, &question, targets), 0u);
            // Each colour control alone, at a quarter and at 60 % of its range, and two of them together.
            std::vector<Controls> tried{kUsual};
            for (uint32_t control = 0; control < 4; ++control) {
                question.maxSubstreams = 1 << control;  // queries for ranges have the control's bit here
                HostControlRange range;
                ASSERT_EQ(ask(HostCapsQuery::ControlRange, &question, range), 0u);
                EXPECT_EQ(range.usual, kFixed * kUsual[control]);
                for (const double part : {0.25, 0.6}) {
                    tried.push_back(kUsual);
                    tried.back()[control] = (range.least + part * (range.most - range.least)) / kFixed;
                }
            }
            tried.push_back({40, 0.5, 0, 1});
            // Shows the video in each of these formats, with all of these controls.
            for (uint32_t i = 0; i < count; ++i) {
                Player player(chip, processor::kProgressive, targets[i]);
                player.Add(Paint(player, input), kWindow);
                for (const Controls& controls : tried) {
                    SCOPED_TRACE(testing::Message() << chip.family << ": " << input << " on " << targets[i]
                                                    << " with " << controls[0] << ' ' << controls[1] << ' '
                                                    << controls[2] << ' ' << controls[3]);
                    for (size_t part = 0; part < 4; ++part)
                        player.blit.colors[part] = int32_t(controls[part] * kFixed);
                    ASSERT_EQ(player.Show(), 0u);
                    ExpectShown(player, targets[i], Adjusted(kFilm, controls));
                }
            }
        }
    }
}

}  // namespace
}  // namespace mmd::offered_processors_test
