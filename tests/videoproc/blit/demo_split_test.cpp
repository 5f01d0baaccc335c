#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <optional>
#include <string>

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

constexpr uint32_t kWidth = 640, kHeight = 368;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};

/// A computer whose driver has an application profile, which is on but has no settings.
sim::HostDescription ComputerFor(const char* demo, bool hasProfile) {
    sim::HostDescription host{.chip = sim::kChip130,
                              .settings = {{"CmMode_DemoMode", demo},
                                           {"CmMode_DynamicContrast", "2"},
                                           {"Crispane_ENABLE_DEF", hasProfile ? "1" : "0"}}};
    host.machine.process.emplace().imagePath = "C:\\Player.exe";
    EscapeBlock<32> profile{0, 1};
    std::memcpy(&profile.Bytes()[8], "MstrEnbl", 8);
    profile.Put(24, 1u);
    profile.Put(28, 1u);
    host.profiles["Player.exe"].assign(profile.Bytes().begin(), profile.Bytes().end());
    return host;
}

/// An application whose user has switched on contrast enhancement and its demonstration.
struct Screen {
    explicit Screen(const char* demo, bool hasProfile = false, uint32_t format = sim::kNv12)
        : Screen(ComputerFor(demo, hasProfile), format) {}
    Screen(const sim::HostDescription& host, uint32_t format)
        : bed(host), window(dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format})) {
        const sim::SurfaceView view = dx9.View(picture);
        for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x)
                view.Row(0, y)[x] = std::byte(90 + (x / 8 * 7 + y / 8 * 13) % 60);
            std::ranges::fill(view.Row(1, y / 2), std::byte{128});
        }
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
TEST(DemoSplit, ComparesTwoHalves) {
    Screen usual("0"), plain("1"), split("2");
    uint32_t differs = 0, wrong = 0;
    for (uint32_t y = 60; y < kHeight; y += 10)
        for (uint32_t x = 10; x < kWidth; x += 10) {
            differs += std::abs(usual.At(x, y) - plain.At(x, y)) > 3;
            if (x < kWidth / 2 || x > kWidth / 2 + 8)
                wrong += std::abs(split.At(x, y) - (x < kWidth / 2 ? plain : usual).At(x, y)) > 3;
        }
    EXPECT_GT(differs, 500u);
    EXPECT_LT(wrong, 20u);
    EXPECT_LT(split.At(kWidth / 2, 200), 16) << "a line lies between them";
}

/// Stabilised videos have a comparison with the original of their own. Then the split demo adds nothing,
/// while the full one does.
TEST(DemoSplit, ComparesSteadiedFilmsIfBothModesAreWished) {
    for (const char* const demo : {"2", "3"}) {
        sim::HostDescription host = ComputerFor(demo, false);
        host.settings.insert(host.settings.end(), {{"CmMode_CameraShake", "2"},
                                                   {"QMXNextVideoSettings_NA", "1"},
                                                   {"CameraShakeSideBySideDemo_DEF", "1"}});
        Screen screen(host, sim::kNv12);
        EXPECT_EQ(screen.At(kWidth / 2, 200) < 16, *demo == '3') << demo << ": a line lies between halves";
    }
}

/// The user's colour settings are a part of the demonstration.
TEST(DemoSplit, ShowsTheUsersColorsInTheBetterHalfAlone) {
    constexpr uint32_t kBytes = 4, kOwnMixture = 1 << 7;
    Screen screen("2", false, sim::kXrgb8888);
    const auto green = [&](uint32_t x) { return screen.At(kBytes * x + 1, 200); };
    const int left = green(100), right = green(500);
    screen.bed.driver.Choose("Brightness", {.value = 500});
    screen.bed.driver.Choose("Preset", {.option = kOwnMixture});
    screen.PostChange();
    for (int i = 0; i < 6; ++i) screen.Show();
    EXPECT_EQ(green(100), left);
    EXPECT_GT(green(500), right + 20);
}

/// The logo is in a corner of the improved half.
TEST(DemoSplit, ShowsItsSignOnEachTarget) {
    std::string name = std::filesystem::temp_directory_path() / "demoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    constexpr uint32_t kHeaders = 54, kSide = 40;
    std::string bitmap(kHeaders + 3 * kSide * kSide, '\xFF');  // white
    const auto put = [&](size_t at, uint32_t value) { std::memcpy(&bitmap[at], &value, sizeof(value)); };
    put(18, kSide);
    put(22, kSide);
    put(28, 24);
    std::ofstream(folder / kDemoLogoFile, std::ios::binary) << bitmap;
    struct Target {
        uint32_t format, pixel, part;
        int white;  // luma, or blue
    };
    for (const auto& [format, pixel, part, white] : {Target{sim::kNv12, 1, 0, 235},
                                                     {sim::kYuy2, 2, 0, 235},
                                                     {sim::kAyuv, 4, 2, 235},
                                                     {sim::kXrgb8888, 4, 0, 255}}) {
        sim::HostDescription host = ComputerFor("2", false);
        host.machine.systemDirectory = folder;
        Screen split(host, format);
        std::ranges::fill(split.dx9.View(split.window).bytes, std::byte{});
        split.Show();
        EXPECT_NEAR(split.At(pixel * (kWidth - 3) + part, 3), white, 2) << format;
        EXPECT_LT(split.At(pixel * (kWidth - 3) + part, 60), 200) << format;
    }
    // Windows may alternate. The logo is kept in each format, so no new surfaces are needed.
    sim::HostDescription host = ComputerFor("2", false);
    host.machine.systemDirectory = folder;
    Screen screen(host, sim::kNv12);
    const sim::SurfaceHandle windows[] = {
        screen.window, screen.dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kYuy2})};
    size_t begin = 0;
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(screen.blitter->SetWindow(windows[i % 2]), 0u);
        if (i == 6) begin = screen.bed.journal.calls.size();
        screen.Show();
    }
    EXPECT_EQ(screen.bed.journal.Count(sim::Callback::CreateResource, begin), 0u);
    std::filesystem::remove_all(folder);
}

TEST(DemoSplit, FramesTheBetterHalfWithTheApplicationsOwnSettings) {
    for (const bool hasProfile : {false, true}) {
        Screen split("2", hasProfile);
        for (const auto& [x, y] : {std::pair{500u, 1u}, {kWidth - 1, 200u}, {500u, kHeight - 1}})
            EXPECT_EQ(split.At(x, y) < 16, hasProfile) << x << ", " << y;
        EXPECT_GT(split.At(100, 1), 16);
    }
}

/// With and without a demonstration.
TEST(DemoSplit, TellsTheControlPanelThatVideoIsShown) {
    for (const char* const demo : {"0", "2"}) {
        platform::ManualClock clock;
        Screen screen(demo);
        screen.bed.driver.Choose("VideoProbe", {.level = 1});
        screen.PostChange();
        const auto isAnswered = [&] { return screen.bed.journal.Last(VqEscapes::kSetState) != nullptr; };
        clock.Advance(std::chrono::seconds(10));
        screen.Show();
        screen.blitter.emplace(screen.dx9, screen.window);
        EXPECT_FALSE(isAnswered()) << "not for long enough";
        clock.Advance(std::chrono::milliseconds(1));
        EXPECT_FALSE(isAnswered()) << "processors alone show nothing";
        screen.Show();
        EXPECT_TRUE(isAnswered()) << demo << ": the next film counts from the first one on";
    }
}

}  // namespace
}  // namespace mmd::demo_split_test
