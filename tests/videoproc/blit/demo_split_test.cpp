#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <optional>
#include <string>
#include <string_view>

#include "mmd/extension_records.h"
#include "mmd/logo_file.h"
#include "mmd/vq_feature_records.h"
#include "platform/clock.h"
#include "services/driver_escapes.h"
#include "services/escape_block.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_blitter.h"

namespace mmd::demo_split_test {
namespace {

/// Values of the setting `CmMode_DemoMode`: off; the whole video without enhancements; split into halves; and
/// the full mode, which also splits stabilised videos.
constexpr const char *kOff = "0", *kPlain = "1", *kSplit = "2", *kFullSplit = "3";

constexpr int kBlackLine = 16;  ///< luma below this is a black line, as the video has at least 90

constexpr uint32_t kWidth = 640, kHeight = 368;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};

/// A computer whose driver has an application profile, which is on but has no settings.
sim::HostDescription ComputerFor(const char* demo, bool hasProfile) {
    sim::HostDescription host{.chip = sim::kChip130,
                              .settings = {{"CmMode_DemoMode", demo},
                                           {"CmMode_DynamicContrast", "2"},  // changes luma by a curve
                                           {"Crispane_ENABLE_DEF", hasProfile ? "1" : "0"}}};  // profiles
    host.machine.process.emplace().imagePath = "C:\\Player.exe";
    // The profile has a single value: its master switch "MstrEnbl", which is on. Profiles list the name, size
    // and data of each value after their number.
    constexpr size_t kNameOffset = 8, kSizeOffset = 24, kDataOffset = 28;
    EscapeBlock<32> profile{0, 1};
    std::memcpy(&profile.Bytes()[kNameOffset], "MstrEnbl", 8);
    profile.Put(kSizeOffset, 1u);
    profile.Put(kDataOffset, 1u);
    host.profiles["Player.exe"].assign(profile.Bytes().begin(), profile.Bytes().end());
    return host;
}

/// An application whose user has switched on contrast enhancement and its demonstration.
struct Screen {
    explicit Screen(const char* demo, bool hasProfile = false, uint32_t format = sim::kNv12)
        : Screen(ComputerFor(demo, hasProfile), format) {}
    Screen(const sim::HostDescription& host, uint32_t format)
        : bed(host), window(dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format})) {
        // Paint blocks of different greys, with luma from 90 to 149.
        const sim::SurfaceView view = dx9.View(picture);
        for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x)
                view.Row(0, y)[x] = std::byte(90 + (x / 8 * 7 + y / 8 * 13) % 60);
            std::ranges::fill(view.Row(1, y / 2), std::byte{128});
        }
        // The contrast is adjusted only after the first frames were measured.
        for (int i = 0; i < 6; ++i) Show();
    }
    void Show() {
        const HostVideoSample sample{.startTime = 400 * frame,
                                     .endTime = 400 * (frame + 1),
                                     .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = picture.resource,
                                     .subresource = picture.subresource,
                                     .source = kWhole,
                                     .destination = kWhole};
        ++frame;
        EXPECT_EQ(blitter->Blit({sample}, {.targetTime = sample.startTime, .target = kWhole}), 0u);
    }
    /// Sends the event for a change in the control panel.
    void PostChange() {
        constexpr uint32_t kVideoSettings = 2;
        const std::array<std::byte, 128> nothing{};
        bed.Entries().PostEvent(dx9.Library(), kVideoSettings, nothing.data());
    }
    int At(uint32_t x, uint32_t y) { return std::to_integer<int>(dx9.View(window).Row(0, y)[x]); }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle picture = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    const sim::SurfaceHandle window;
    std::optional<sim::VideoBlitter> blitter{std::in_place, dx9, window};
    int64_t frame = 0;
};

/// The right half has the user's settings, the left one is shown without improvements.
TEST(SideBySideDemo, EnhancesOnlyTheRightHalf) {
    Screen enhanced(kOff), plain(kPlain), split(kSplit);
    // Compare some pixels. The split screen must be like the plain one on the left, like the enhanced one on
    // the right.
    constexpr int kVisible = 3;    // a larger difference in luma counts
    constexpr uint32_t kLine = 8;  // columns at the line between the halves, which aren't compared
    uint32_t differs = 0, wrong = 0;
    for (uint32_t y = 60; y < kHeight; y += 10)
        for (uint32_t x = 10; x < kWidth; x += 10) {
            differs += std::abs(enhanced.At(x, y) - plain.At(x, y)) > kVisible;
            if (x < kWidth / 2 || x > kWidth / 2 + kLine)
                wrong += std::abs(split.At(x, y) - (x < kWidth / 2 ? plain : enhanced).At(x, y)) > kVisible;
        }
    // The enhancement must change many of the 1953 pixels. In the split screen, only a few may differ from
    // what their half has to show.
    EXPECT_GT(differs, 500u);
    EXPECT_LT(wrong, 20u);
    EXPECT_LT(split.At(kWidth / 2, 200), kBlackLine) << "no line between the halves";
}

/// Stabilised videos have their own comparison with the original. Then the usual mode of the demo doesn't
/// split them again, while the full mode does.
TEST(SideBySideDemo, SplitsStabilizedVideosOnlyInTheFullMode) {
    for (const char* const demo : {kSplit, kFullSplit}) {
        sim::HostDescription host = ComputerFor(demo, /*hasProfile=*/false);
        host.settings.insert(host.settings.end(), {{"CmMode_CameraShake", "2"},
                                                   {"QMXNextVideoSettings_NA", "1"},  // detailed panel
                                                   {"CameraShakeSideBySideDemo_DEF", "1"}});
        Screen screen(host, sim::kNv12);
        const bool hasLine = screen.At(kWidth / 2, 200) < kBlackLine;  // between the halves
        EXPECT_EQ(hasLine, std::string_view(demo) == kFullSplit) << "mode " << demo;
    }
}

/// The user's colour settings are a part of the demonstration.
TEST(SideBySideDemo, AppliesTheUsersColorsOnlyToTheRightHalf) {
    constexpr uint32_t kBytes = 4, kCustomPreset = 1 << 7;  // of a pixel; an option of the control panel
    Screen screen(kSplit, /*hasProfile=*/false, sim::kXrgb8888);
    const auto green = [&](uint32_t x) { return screen.At(kBytes * x + 1, 200); };
    const int left = green(100), right = green(500);
    // The user chooses a custom preset, with more brightness.
    screen.bed.driver.Choose("Brightness", {.value = 500});
    screen.bed.driver.Choose("Preset", {.option = kCustomPreset});
    screen.PostChange();
    for (int i = 0; i < 6; ++i) screen.Show();
    EXPECT_EQ(green(100), left);
    EXPECT_GT(green(500), right + 20);
}

/// The logo is in a corner of the improved half.
TEST(SideBySideDemo, DrawsItsLogoInEachTargetFormat) {
    std::string name = std::filesystem::temp_directory_path() / "demoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    // Write a white bitmap file of 40 x 40 pixels with 24 bits each.
    constexpr uint32_t kHeaders = 54, kSide = 40;
    std::string bitmap(kHeaders + 3 * kSide * kSide, '\xFF');  // white
    const auto put = [&](size_t at, uint32_t value) { std::memcpy(&bitmap[at], &value, sizeof(value)); };
    constexpr size_t kWidthOffset = 18, kHeightOffset = 22, kBitsOffset = 28;
    put(kWidthOffset, kSide);
    put(kHeightOffset, kSide);
    put(kBitsOffset, 24);
    std::ofstream(folder / kDemoLogoFile, std::ios::binary) << bitmap;
    struct Target {
        uint32_t format, pixel, part;  // bytes of a pixel, and the offset of luma or blue in it
        int white;                     // its luma or blue
    };
    for (const auto& [format, pixel, part, white] : {Target{sim::kNv12, 1, 0, 235},
                                                     {sim::kYuy2, 2, 0, 235},
                                                     {sim::kAyuv, 4, 2, 235},
                                                     {sim::kXrgb8888, 4, 0, 255}}) {
        sim::HostDescription host = ComputerFor(kSplit, /*hasProfile=*/false);
        host.machine.systemDirectory = folder;  // where the library looks for the logo
        Screen split(host, format);
        std::ranges::fill(split.dx9.View(split.window).bytes, std::byte{});
        split.Show();
        EXPECT_NEAR(split.At(pixel * (kWidth - 3) + part, 3), white, 2)
            << "format " << format << ", in the corner";
        EXPECT_LT(split.At(pixel * (kWidth - 3) + part, 60), 200)
            << "format " << format << ", below the logo";
    }
    // Windows may alternate. The logo is kept in each format, so no new surfaces are needed.
    sim::HostDescription host = ComputerFor(kSplit, /*hasProfile=*/false);
    host.machine.systemDirectory = folder;
    Screen screen(host, sim::kNv12);
    const sim::SurfaceHandle windows[] = {
        screen.window, screen.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2})};
    size_t begin = 0;
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(screen.blitter->SetWindow(windows[i % 2]), 0u);
        if (i == 6) begin = screen.bed.journal.calls.size();  // both windows have been shown three times
        screen.Show();
    }
    EXPECT_EQ(screen.bed.journal.Count(sim::Callback::CreateResource, begin), 0u);
    std::filesystem::remove_all(folder);
}

TEST(SideBySideDemo, DrawsABorderForApplicationsWithAProfile) {
    for (const bool hasProfile : {false, true}) {
        Screen split(kSplit, hasProfile);
        // Pixels at the upper, the right and the lower edge of the right half.
        for (const auto& [x, y] : {std::pair{500u, 1u}, {kWidth - 1, 200u}, {500u, kHeight - 1}})
            EXPECT_EQ(split.At(x, y) < kBlackLine, hasProfile) << x << ", " << y;
        EXPECT_GT(split.At(100, 1), kBlackLine) << "the left half has a border";
    }
}

/// The control panel asks to be notified once video plays. This must also work while the demo, which uses two
/// video processors, is on.
TEST(SideBySideDemo, ReportsPlaybackToTheControlPanelAfterTenSeconds) {
    for (const char* const demo : {kOff, kSplit}) {
        platform::ManualClock clock;
        Screen screen(demo);
        screen.bed.driver.Choose("VideoProbe", {.level = 1});  // the panel's request
        screen.PostChange();
        const auto isAnswered = [&] { return screen.bed.journal.Last(VqEscapes::kSetState) != nullptr; };
        // After ten seconds, the application replaces its video processor.
        clock.Advance(std::chrono::seconds(10));
        screen.Show();
        screen.blitter.emplace(screen.dx9, screen.window);
        EXPECT_FALSE(isAnswered()) << "not for long enough";
        clock.Advance(std::chrono::milliseconds(1));
        EXPECT_FALSE(isAnswered()) << "processors alone show nothing";
        screen.Show();
        EXPECT_TRUE(isAnswered()) << "demo mode " << demo << ": the time of the first video counts, too";
    }
}

}  // namespace
}  // namespace mmd::demo_split_test
