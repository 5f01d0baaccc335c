#include "videoproc/features/enhance/chroma_remapper.h"

#include <chrono>
#include <new>
#include <thread>

#include "support/failing_heap.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::chroma_remapper_test {
namespace {

constexpr size_t kChromaPlane = 1;  // of NV12 pictures

using Pair = std::array<int, 2>;  // U and V

/// The table that `FillChromaTable` makes.
struct Table {
    explicit Table(const ChromaChange& change) {
        EXPECT_TRUE(FillChromaTable(change, std::span<std::byte, kChromaTableBytes>(bytes), isStopped));
    }
    /// The new U and V for this pair of U and V.
    Pair At(int u, int v) const {
        const size_t at = 2 * static_cast<size_t>(256 * u + v);
        return {std::to_integer<int>(bytes[at]), std::to_integer<int>(bytes[at + 1])};
    }

    std::atomic<bool> isStopped = false;
    std::vector<std::byte> bytes{kChromaTableBytes};
};

constexpr int kGrey = 128;  // U and V of all greys

// How often, and with which pauses, tests look for the table that a thread computes: for up to a second.
constexpr int kAttempts = 500;
constexpr std::chrono::milliseconds kPause(2);

constexpr ChromaChange kVivid{
    .isVivid = true, .vividness = {.red = 0.5f, .green = 0.5f, .blue = 0.5f, .yellow = 0.5f, .outer = 0.5f}};

TEST(ChromaTable, RaisesSaturationOrShiftsHuesTowardsSkinTone) {
    const Table unchanged({}), vivid(kVivid), skin({.pullsHues = true, .pull = {.strength = 0.5f}});
    for (const Pair& color : {Pair{0, 255}, Pair{kGrey, kGrey}, Pair{100, 150}})
        EXPECT_EQ(unchanged.At(color[0], color[1]), color);
    // Grey stays. Red (high V) and blue (high U) get more saturated by at least 5, and red by less than 30.
    EXPECT_NEAR(vivid.At(kGrey, kGrey)[0], kGrey, 1);
    EXPECT_GT(vivid.At(kGrey, 170)[1], 175);
    EXPECT_LT(vivid.At(kGrey, 170)[1], 200);
    EXPECT_GT(vivid.At(180, kGrey)[0], 185);
    // A hue near that of skin moves at least 30 % closer to it; green stays.
    // The angle around grey. V is divided by 1.3, as the library does to spread hues evenly.
    const auto hueOf = [](const Pair& color) {
        return std::atan2((static_cast<float>(color[1]) - 128) / 1.3f, static_cast<float>(color[0]) - 128);
    };
    constexpr Pair kSkin{112, 154}, kNearSkin{120, 156}, kGreen{100, 90};
    const float wanted = hueOf(kSkin);
    EXPECT_LT(std::abs(hueOf(skin.At(kNearSkin[0], kNearSkin[1])) - wanted),
              0.7f * std::abs(hueOf(kNearSkin) - wanted));
    EXPECT_EQ(skin.At(kGreen[0], kGreen[1]), kGreen);
}

TEST(ChromaTable, ComputationEndsEarlyWhenCancelled) {
    std::vector<std::byte> bytes(kChromaTableBytes);
    EXPECT_FALSE(FillChromaTable({}, std::span<std::byte, kChromaTableBytes>(bytes), /*isStopped=*/true));
}

/// U and V of a sample near the top left corner of an NV12 picture.
Pair ChromaAt(PictureBed& bed, const VideoSurface& picture) {
    return {bed.At(picture, kChromaPlane, 10, 5), bed.At(picture, kChromaPlane, 11, 5)};
}

/// A thread computes the table, which takes long. Until then, pictures must have either all old or all new
/// colours. If there was no memory for the table at first, the next call computes it.
TEST(ChromaRemapper, ChangesColorsOnlyOnceItsTableIsComputed) {
    const Table vivid(kVivid);
    // Which heap allocation of `Use` fails, counted from 1; 0: none.
    for (const auto& [chip, failingAllocation] :
         {std::pair{sim::kChip110, 0}, {sim::kChip130, 0}, {sim::kChip130, 1}, {sim::kChip130, 2}}) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(64, 32), target = bed.Make(64, 32, SurfaceFormat::NV12);
        ChromaRemapper remapper(bed.device);
        const ChromaRemapSettings settings{.program = Shader::RemapChroma, .change = kVivid};
        if (failingAllocation != 0) {
            const FailingHeap heap(static_cast<size_t>(failingAllocation));
            EXPECT_THROW(remapper.Use(settings), std::bad_alloc);
        }
        remapper.Use(settings);
        const Pair had = ChromaAt(bed, *source);
        const Pair wanted = vivid.At(had[0], had[1]);
        // Draws pictures until the thread has finished the table.
        Pair got{};
        for (int i = 0; i < kAttempts && got != wanted; ++i) {
            ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
            got = ChromaAt(bed, *target);
            EXPECT_TRUE(got == had || got == wanted);
            std::this_thread::sleep_for(kPause);
        }
        EXPECT_EQ(got, wanted);
    }
}

/// The user tries other colours while memory has run out, and goes back to the first before these are ready.
TEST(ChromaRemapper, AppliesItsColorTableAfterAllocatingAnotherFailed) {
    const Table vivid(kVivid);
    for (const size_t failingAllocation : {1, 2}) {
        PictureBed bed(sim::kChip130);
        const OwnedSurface source = bed.MakeNv12(64, 32), target = bed.Make(64, 32, SurfaceFormat::NV12);
        ChromaRemapper remapper(bed.device);
        const ChromaRemapSettings settings{.program = Shader::RemapChroma, .change = kVivid};
        remapper.Use(settings);
        {
            // The user tries skin tones (`pullsHues`).
            const FailingHeap heap(failingAllocation);
            EXPECT_THROW(remapper.Use({.program = Shader::RemapChroma, .change = {.pullsHues = true}}),
                         std::bad_alloc);
        }
        remapper.Use(settings);
        // Draws pictures until they have the colours of the first settings.
        const Pair had = ChromaAt(bed, *source), wanted = vivid.At(had[0], had[1]);
        Pair got{};
        for (int i = 0; i < kAttempts && got != wanted; ++i) {
            ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
            got = ChromaAt(bed, *target);
            std::this_thread::sleep_for(kPause);
        }
        EXPECT_EQ(got, wanted) << "allocation " << failingAllocation << " failed";
    }
}

TEST(ChromaRemapper, MakesBrightGreysBluer) {
    PictureBed bed(sim::kChip110);
    const OwnedSurface source = bed.Make(64, 32, SurfaceFormat::NV12),
                       target = bed.Make(64, 32, SurfaceFormat::NV12);
    // The left half is dark grey, the right half bright grey.
    constexpr uint32_t kBrightGrey = 0x00E68080, kDarkGrey = 0x00408080;  // a byte each of Y, U and V
    ASSERT_EQ(FillSurface(*source, kBrightGrey), Status::Ok);
    ASSERT_EQ(FillSurfaceRect(*source, {0, 0, 32, 32}, kDarkGrey), Status::Ok);
    ChromaRemapper remapper(bed.device);
    // From luma 0.59 (149 of 255) on, greys get bluer, fully from 0.75 (191) on. The others are the largest
    // saturation that counts as grey, and how much U rises and V falls.
    constexpr std::array kBlueWhites{0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f};
    remapper.Use({.program = Shader::TouchWhites, .blueWhites = kBlueWhites});
    ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
    EXPECT_GT(bed.At(*target, kChromaPlane, 40, 5), 130) << "U of bright grey";
    EXPECT_LT(bed.At(*target, kChromaPlane, 41, 5), 126) << "V of bright grey";
    EXPECT_EQ(bed.At(*target, kChromaPlane, 10, 5), 128) << "U of dark grey";
}

}  // namespace
}  // namespace mmd::chroma_remapper_test
