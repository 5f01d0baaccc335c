#include "videoproc/features/stabilize/logo_overlay.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "mmd/logo_file.h"
#include "platform/clock.h"
#include "services/settings.h"
#include "support/raw_programs.h"
#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::logo_overlay_test {
namespace {

constexpr uint32_t kAcross = 640, kDown = 480;  // of the video, in pixels
constexpr uint32_t kSide = 16;                  // width and height of the logo

/// A scrambled file with four bitmaps: white logos of the same size.
std::vector<std::byte> MakeLogoFile() {
    std::vector<std::byte> file;
    const auto add = [&](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) file.push_back(std::byte(value >> (8 * i) & 0xFF));
    };
    for (int i = 0; i < 4; ++i) {
        // The headers of a bitmap: "BM", the size of the file, where its pixels begin, and so on.
        add(0x4D42, 2);
        for (const uint32_t word : {54 + 4 * kSide * kSide, 0u, 54u, 40u, kSide, kSide}) add(word, 4);
        add(1, 2);   // planes
        add(32, 2);  // bits of a pixel
        for (int word = 0; word < 6; ++word) add(0, 4);
        file.insert(file.end(), size_t{4} * kSide * kSide, std::byte{255});
    }
    ScrambleLogo(file);
    return file;
}

/// A computer on which the logo's file lies in a folder of the test.
struct LogoBed : FeatureBed {
    explicit LogoBed(const std::filesystem::path& folder) : FeatureBed(Computer(folder)) {}

    static constexpr int kLuma = 100, kU = 90;
    static sim::HostDescription Computer(const std::filesystem::path& folder) {
        sim::HostDescription description{.chip = sim::kChip130};
        description.machine.systemDirectory = folder;
        return description;
    }
    /// A picture of one colour.
    OwnedSurface Plain() {
        return Paint([](uint32_t, uint32_t) { return kLuma; },
                     [](uint32_t, uint32_t) {
                         return std::pair{kU, 160};
                     },
                     kAcross, kDown);
    }
};

/// With the first shake, the logo appears for 10 seconds, of which it fades in for the first two and out for
/// the last two. It doesn't return before the video was stable for 180 seconds.
TEST(StabilizationLogo, AppearsForSecondsWhenTheVideoStartsToShake) {
    std::string name = std::filesystem::temp_directory_path() / "logoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    const std::vector<std::byte> file = MakeLogoFile();
    std::ofstream(folder / kPlainLogoFile, std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
    LogoBed bed(folder);
    platform::ManualClock clock;
    LogoOverlay overlay(bed.device);
    constexpr int kNoLogo = LogoBed::kLuma, kHalf = 168, kFull = 235;  // luma of its pixels while it fades
    // Draws a picture `after` milliseconds, and returns the luma of the logo's last pixel.
    const auto show = [&](bool isShaking, int after) {
        clock.Advance(platform::ms(after));
        const OwnedSurface picture = bed.Plain();
        EXPECT_EQ(overlay.Draw(*picture, isShaking), Status::Ok);
        // The logo ends `kEdge` pixels from the right and the bottom edge of the picture. Next to it, there
        // is only the video.
        constexpr uint32_t kEdge = 14;
        EXPECT_EQ(bed.At(*picture, /*plane=*/0, kAcross - kEdge, kDown - kEdge - 1), kNoLogo);
        EXPECT_EQ(bed.At(*picture, /*plane=*/0, kAcross - kEdge - kSide - 1, kDown - kEdge - 1), kNoLogo);
        const int corner = bed.At(*picture, /*plane=*/0, kAcross - kEdge - 1, kDown - kEdge - 1);
        EXPECT_EQ(bed.At(*picture, /*plane=*/0, kAcross - kEdge - kSide, kDown - kEdge - kSide), corner);
        // U fades from 90 to 128 while luma does from 100 to 235.
        EXPECT_NEAR(bed.At(*picture, /*plane=*/1, kAcross - kEdge - 2, (kDown - kEdge) / 2 - 1),
                    LogoBed::kU + 38 * (corner - kNoLogo) / 135, 2);
        return corner;
    };
    // At first, the host has no memory for the logo: the first allocation is for the picture, and the second
    // one fails. The next picture loads the logo again.
    bed.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/1);
    EXPECT_EQ(show(false, 0), kNoLogo);
    // The video shakes once. The logo is looked at after 1, 4, 9 and 10.5 seconds.
    EXPECT_EQ(show(true, 0), kNoLogo);
    EXPECT_NEAR(show(false, 1000), kHalf, 2);
    {
        // The real shader reads both colour matrices from fixed registers, which the simulated GPU ignores.
        size_t count = 0;
        const ProgramWatch watch(bed.bed, [&](const RawProgram& program) {
            constexpr uint32_t kOverlayShader = 1086;
            if (program.Number() != kOverlayShader) return;
            ++count;
            // Registers of four values; the matrices to RGB and back begin at these.
            constexpr size_t kRegisters = 15, kToRgb = 3, kFromRgb = 10;
            const std::vector<uint32_t> constants = program.Constants(0);
            ASSERT_GE(constants.size(), kRegisters * 4u);
            // The first rows of the matrices for BT.709 in studio range: red from Y, U and V, and luma from
            // RGB.
            constexpr float kRed[] = {1.164f, 0, 1.793f, -0.973f}, kLuma[] = {0.183f, 0.614f, 0.062f, 0.063f};
            for (size_t i = 0; i < 4; ++i) {
                EXPECT_NEAR(AsFloat(constants[4 * kToRgb + i]), kRed[i], 0.002f) << i;
                EXPECT_NEAR(AsFloat(constants[4 * kFromRgb + i]), kLuma[i], 0.002f) << i;
            }
        });
        EXPECT_NEAR(show(false, 3000), kFull, 1);
        EXPECT_EQ(count, 1u);
    }
    EXPECT_NEAR(show(false, 5000), kHalf, 2);
    EXPECT_EQ(show(false, 1500), kNoLogo);
    // Another shake soon after that has no effect. After 190 stable seconds, the next one shows the logo
    // again.
    EXPECT_EQ(show(true, 1000), kNoLogo);
    EXPECT_EQ(show(false, 100000), kNoLogo);
    EXPECT_EQ(show(false, 90000), kNoLogo);
    EXPECT_EQ(show(true, 1000), kNoLogo);
    EXPECT_NEAR(show(false, 4000), kFull, 1);
    std::filesystem::remove_all(folder);
}

/// The video must still be shown.
TEST(StabilizationLogo, IsLeftOutIfItsFileIsMissingOrDamaged) {
    std::string name = std::filesystem::temp_directory_path() / "logoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    // A file with another value at an offset of the first bitmap's header.
    constexpr size_t kWidthOffset = 18, kHeightOffset = 22, kBitsOffset = 28;
    const auto damaged = [](size_t at, uint32_t word) {
        std::vector<std::byte> file = MakeLogoFile();
        ScrambleLogo(file);  // doing so again gives the plain file
        std::memcpy(&file[at], &word, sizeof(word));
        ScrambleLogo(file);
        return file;
    };
    std::vector<std::byte> truncated = MakeLogoFile();
    // Half of the file, in whole dwords, as it's scrambled by these.
    truncated.resize(truncated.size() / 8 * 4);
    const std::vector<std::byte> files[] = {{},  // missing
                                            truncated,
                                            damaged(kWidthOffset, 0),            // width 0
                                            damaged(kWidthOffset, 0x40000000),   // wider than the file
                                            damaged(kHeightOffset, 0x80000000),  // negative height
                                            damaged(kBitsOffset, 8)};            // another pixel format
    for (const std::vector<std::byte>& file : files) {
        SCOPED_TRACE(testing::Message() << "file " << &file - files);
        if (!file.empty())
            std::ofstream(folder / kPlainLogoFile, std::ios::binary)
                .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
        LogoBed bed(folder);
        platform::ManualClock clock;
        LogoOverlay overlay(bed.device);
        const OwnedSurface picture = bed.Plain();
        // By the second picture, after 5 seconds, a logo would be fully visible.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(overlay.Draw(*picture, /*isShaking=*/true), Status::Ok);
            clock.Advance(platform::ms(5000));
        }
        // A pixel in the logo, which begins 14 pixels from the right and the bottom edge.
        constexpr uint32_t kInLogo = 20;
        EXPECT_EQ(bed.At(*picture, /*plane=*/0, kAcross - kInLogo, kDown - kInLogo), LogoBed::kLuma);
    }
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::logo_overlay_test
