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

constexpr uint32_t kAcross = 640, kDown = 480, kSign = 16;

/// A file with four white logos of the same size.
std::vector<std::byte> MakeLogoFile() {
    std::vector<std::byte> file;
    const auto add = [&](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) file.push_back(std::byte(value >> (8 * i) & 0xFF));
    };
    for (int i = 0; i < 4; ++i) {
        add(0x4D42, 2);
        for (const uint32_t word : {54 + 4 * kSign * kSign, 0u, 54u, 40u, kSign, kSign}) add(word, 4);
        add(1, 2);
        add(32, 2);
        for (int word = 0; word < 6; ++word) add(0, 4);
        file.insert(file.end(), size_t{4} * kSign * kSign, std::byte{255});
    }
    ScrambleLogo(file);
    return file;
}

struct LogoBed : FeatureBed {
    explicit LogoBed(const std::filesystem::path& folder) : FeatureBed(Computer(folder)) {}

    static sim::HostDescription Computer(const std::filesystem::path& folder) {
        sim::HostDescription description{.chip = sim::kChip130};
        description.machine.systemDirectory = folder;
        return description;
    }
    OwnedSurface Grey() {
        return Paint([](uint32_t, uint32_t) { return 100; },
                     [](uint32_t, uint32_t) {
                         return std::pair{90, 160};
                     },
                     kAcross, kDown);
    }
};

/// The logo appears with the first shake, fades out, and doesn't return for a long time.
TEST(LogoOverlay, ShowsItsSignForSomeSeconds) {
    std::string name = std::filesystem::temp_directory_path() / "logoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    const std::vector<std::byte> file = MakeLogoFile();
    std::ofstream(folder / kPlainLogoFile, std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
    LogoBed bed(folder);
    platform::ManualClock clock;
    LogoOverlay overlay(bed.device);
    const auto show = [&](bool isShaking, int after) {
        clock.Advance(platform::ms(after));
        const OwnedSurface picture = bed.Grey();
        EXPECT_EQ(overlay.Draw(*picture, isShaking), Status::Ok);
        constexpr uint32_t kEdge = 14;
        EXPECT_EQ(bed.At(*picture, 0, kAcross - kEdge, kDown - kEdge - 1), 100);
        EXPECT_EQ(bed.At(*picture, 0, kAcross - kEdge - kSign - 1, kDown - kEdge - 1), 100);
        const int corner = bed.At(*picture, 0, kAcross - kEdge - 1, kDown - kEdge - 1);
        EXPECT_EQ(bed.At(*picture, 0, kAcross - kEdge - kSign, kDown - kEdge - kSign), corner);
        EXPECT_NEAR(bed.At(*picture, 1, kAcross - kEdge - 2, (kDown - kEdge) / 2 - 1),
                    90 + 38 * (corner - 100) / 135, 2);
        return corner;
    };
    // The host may have no memory for the logo at first.
    bed.bed.faults.Fail(sim::Callback::CreateResource, 1, 1);
    EXPECT_EQ(show(false, 0), 100);
    EXPECT_EQ(show(true, 0), 100);
    EXPECT_NEAR(show(false, 1000), 168, 2);
    {
        // Real programs read both matrices from fixed registers.
        size_t count = 0;
        const ProgramWatch watch(bed.bed, [&](const RawProgram& program) {
            if (program.Number() != 1086) return;
            ++count;
            const std::vector<uint32_t> constants = program.Constants(0);
            ASSERT_GE(constants.size(), 15 * 4u);
            constexpr float kRed[] = {1.164f, 0, 1.793f, -0.973f}, kLuma[] = {0.183f, 0.614f, 0.062f, 0.063f};
            for (size_t i = 0; i < 4; ++i) {
                EXPECT_NEAR(AsFloat(constants[4 * 3 + i]), kRed[i], 0.002f) << i;
                EXPECT_NEAR(AsFloat(constants[4 * 10 + i]), kLuma[i], 0.002f) << i;
            }
        });
        EXPECT_NEAR(show(false, 3000), 235, 1);
        EXPECT_EQ(count, 1u);
    }
    EXPECT_NEAR(show(false, 5000), 168, 2);
    EXPECT_EQ(show(false, 1500), 100);
    EXPECT_EQ(show(true, 1000), 100);
    EXPECT_EQ(show(false, 100000), 100);
    EXPECT_EQ(show(false, 90000), 100);
    EXPECT_EQ(show(true, 1000), 100);
    EXPECT_NEAR(show(false, 4000), 235, 1);
    std::filesystem::remove_all(folder);
}

/// Without a valid logo, the video is still shown.
TEST(LogoOverlay, DoesWithoutAFileOrWithADamagedOne) {
    std::string name = std::filesystem::temp_directory_path() / "logoXXXXXX";
    const std::filesystem::path folder = std::string(mkdtemp(name.data())) + "/";
    const auto damaged = [](size_t at, uint32_t word) {
        std::vector<std::byte> file = MakeLogoFile();
        ScrambleLogo(file);
        std::memcpy(&file[at], &word, sizeof(word));
        ScrambleLogo(file);
        return file;
    };
    std::vector<std::byte> cut = MakeLogoFile();
    cut.resize(cut.size() / 8 * 4);
    const std::vector<std::byte> files[] = {{},
                                            cut,
                                            damaged(18, 0),           // width 0
                                            damaged(18, 0x40000000),  // wider than the file
                                            damaged(22, 0x80000000),  // negative height
                                            damaged(28, 8)};          // another pixel format
    for (const std::vector<std::byte>& file : files) {
        SCOPED_TRACE(&file - files);
        if (!file.empty())
            std::ofstream(folder / kPlainLogoFile, std::ios::binary)
                .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
        LogoBed bed(folder);
        platform::ManualClock clock;
        LogoOverlay overlay(bed.device);
        const OwnedSurface picture = bed.Grey();
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(overlay.Draw(*picture, true), Status::Ok);
            clock.Advance(platform::ms(5000));
        }
        EXPECT_EQ(bed.At(*picture, 0, kAcross - 20, kDown - 20), 100);
    }
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::logo_overlay_test
