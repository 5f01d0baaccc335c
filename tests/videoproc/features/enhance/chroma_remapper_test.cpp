#include "videoproc/features/enhance/chroma_remapper.h"

#include <chrono>
#include <new>
#include <thread>

#include "support/failing_heap.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::chroma_remapper_test {
namespace {

using Pair = std::array<int, 2>;

struct Table {
    explicit Table(const ChromaChange& change) {
        EXPECT_TRUE(FillChromaTable(change, std::span<std::byte, kChromaTableBytes>(bytes), isStopped));
    }
    Pair At(int u, int v) const {
        const size_t at = 2 * static_cast<size_t>(256 * u + v);
        return {std::to_integer<int>(bytes[at]), std::to_integer<int>(bytes[at + 1])};
    }

    std::atomic<bool> isStopped = false;
    std::vector<std::byte> bytes{kChromaTableBytes};
};

constexpr ChromaChange kVivid{
    .isVivid = true, .vividness = {.red = 0.5f, .green = 0.5f, .blue = 0.5f, .yellow = 0.5f, .outer = 0.5f}};

TEST(ChromaTable, ChangesWhatItIsAskedFor) {
    const Table same({}), vivid(kVivid), skin({.pullsHues = true, .pull = {.strength = 0.5f}});
    for (const Pair& color : {Pair{0, 255}, Pair{128, 128}, Pair{100, 150}})
        EXPECT_EQ(same.At(color[0], color[1]), color);
    EXPECT_NEAR(vivid.At(128, 128)[0], 128, 1);
    // Red and blue get more saturated, but not abruptly.
    EXPECT_GT(vivid.At(128, 170)[1], 175);
    EXPECT_LT(vivid.At(128, 170)[1], 200);
    EXPECT_GT(vivid.At(180, 128)[0], 185);
    // A hue near that of skin gets closer to it; green stays.
    const auto hueOf = [](const Pair& color) {
        return std::atan2((static_cast<float>(color[1]) - 128) / 1.3f, static_cast<float>(color[0]) - 128);
    };
    const float wanted = hueOf({112, 154});
    EXPECT_LT(std::abs(hueOf(skin.At(120, 156)) - wanted), 0.7f * std::abs(hueOf({120, 156}) - wanted));
    EXPECT_EQ(skin.At(100, 90), (Pair{100, 90}));
}

TEST(ChromaTable, Stops) {
    std::vector<std::byte> bytes(kChromaTableBytes);
    EXPECT_FALSE(FillChromaTable({}, std::span<std::byte, kChromaTableBytes>(bytes), true));
}

/// Also if there was no memory for the table at first.
TEST(ChromaRemapper, AppliesItsTableOnceThatIsReady) {
    const Table vivid(kVivid);
    for (const auto& [chip, failing] :
         {std::pair{sim::kChip110, 0}, {sim::kChip130, 0}, {sim::kChip130, 1}, {sim::kChip130, 2}}) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(64, 32), target = bed.Make(64, 32, SurfaceFormat::NV12);
        ChromaRemapper remapper(bed.device);
        const ChromaRemapSettings settings{.program = Shader::RemapChroma, .change = kVivid};
        if (failing != 0) {
            const FailingHeap heap(static_cast<size_t>(failing));
            EXPECT_THROW(remapper.Use(settings), std::bad_alloc);
        }
        remapper.Use(settings);
        const Pair had{bed.At(*source, 1, 10, 5), bed.At(*source, 1, 11, 5)};
        const Pair wanted = vivid.At(had[0], had[1]);
        Pair got{};
        for (int i = 0; i < 500 && got != wanted; ++i) {
            ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
            got = {bed.At(*target, 1, 10, 5), bed.At(*target, 1, 11, 5)};
            EXPECT_TRUE(got == had || got == wanted);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        EXPECT_EQ(got, wanted);
    }
}

/// The user tries other colours while memory has run out, and goes back to the first before these are ready.
TEST(ChromaRemapper, FinishesItsTableIfThereIsNoMemoryForAnother) {
    const Table vivid(kVivid);
    for (const size_t failing : {1, 2}) {
        PictureBed bed(sim::kChip130);
        const OwnedSurface source = bed.MakeNv12(64, 32), target = bed.Make(64, 32, SurfaceFormat::NV12);
        ChromaRemapper remapper(bed.device);
        const ChromaRemapSettings settings{.program = Shader::RemapChroma, .change = kVivid};
        remapper.Use(settings);
        {
            const FailingHeap heap(failing);
            EXPECT_THROW(remapper.Use({.program = Shader::RemapChroma, .change = {.pullsHues = true}}),
                         std::bad_alloc);
        }
        remapper.Use(settings);
        const Pair wanted = vivid.At(bed.At(*source, 1, 10, 5), bed.At(*source, 1, 11, 5));
        Pair got{};
        for (int i = 0; i < 500 && got != wanted; ++i) {
            ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
            got = {bed.At(*target, 1, 10, 5), bed.At(*target, 1, 11, 5)};
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        EXPECT_EQ(got, wanted) << failing;
    }
}

TEST(ChromaRemapper, MakesBrightGreysBluer) {
    PictureBed bed(sim::kChip110);
    const OwnedSurface source = bed.Make(64, 32, SurfaceFormat::NV12),
                       target = bed.Make(64, 32, SurfaceFormat::NV12);
    ASSERT_EQ(FillSurface(*source, 0x00E68080), Status::Ok);
    ASSERT_EQ(FillSurfaceRect(*source, {0, 0, 32, 32}, 0x00408080), Status::Ok);
    ChromaRemapper remapper(bed.device);
    remapper.Use({Shader::TouchWhites, {}, {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f}});
    ASSERT_EQ(remapper.Run({*target, *source, {0, 0, 64, 32}}), Status::Ok);
    EXPECT_GT(bed.At(*target, 1, 40, 5), 130);
    EXPECT_LT(bed.At(*target, 1, 41, 5), 126);
    EXPECT_EQ(bed.At(*target, 1, 10, 5), 128);
}

}  // namespace
}  // namespace mmd::chroma_remapper_test
