#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

#include "compute/container.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "support/compute_application.h"
#include "support/main_film.h"

namespace mmd::compute::threads_test {
namespace {

constexpr uint64_t kNone = 0;
constexpr uint32_t kReleaseMemory = 0x60004, kReleaseQueue = 0x50002, kReleaseContext = 0x40003,
                   kReleaseProgram = 0x80004, kReleaseKernel = 0x90003, kCopyImage = 0xD000A,
                   kReadImage = 0xD0007, kCreateImage = 0x60002, kCreateQueue = 0x50000;
constexpr uint64_t kImmediate = 0x10000;
using Size = std::array<uint64_t, 3>;

constexpr uint32_t kWidth = 64, kHeight = 16;  // of the part that is filtered

/// A decoded picture and the luma that it should have.
struct Picture {
    sim::SurfaceHandle surface;
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> luma;

    std::vector<uint8_t> Part(uint64_t left, uint64_t top) const {
        std::vector<uint8_t> part;
        for (uint64_t y = top; y < top + kHeight; ++y)
            part.insert(part.end(), &luma[y * width + left], &luma[y * width + left] + kWidth);
        return part;
    }
};

template <typename Device>
std::vector<Picture> Decode(sim::ClipPlayer& player, Device& device, size_t count) {
    std::vector<Picture> pictures;
    while (pictures.size() < count && player.HasNext()) {
        const sim::Clip::Picture& next = player.Next();
        const sim::SurfaceHandle target = player.NextTarget();
        EXPECT_EQ(player.DecodeNext(), 0u);
        const bool isKnown = std::ranges::any_of(
            pictures, [&](const Picture& picture) { return picture.surface.resource == target.resource; });
        if (isKnown) break;  // the player uses it again
        pictures.push_back({target, next.width, next.height, {}});
    }
    for (Picture& picture : pictures) {
        const sim::SurfaceView view = device.View(picture.surface);
        for (uint32_t y = 0; y < picture.height; ++y)
            for (const std::byte byte : view.Row(0, y).first(picture.width))
                picture.luma.push_back(uint8_t(byte));
    }
    return pictures;
}

/// One thread of an application. It makes and ends all that it needs for each picture.
class Worker {
public:
    template <typename Device>
    Worker(Device& device, uint32_t seed) : app_(device), random_(seed) {}

    /// Whether a filter of two passes has made of a part of the picture what it should.
    bool Filter(const Picture& picture) {
        if (Random(8) == 0) EndContext();
        if (!context_) context_ = app_.MakeContext();
        void* const queue = app_.Make(kCreateQueue, context_, kNone, Random(2) * kImmediate);
        void* const source = app_.ShareLuma(context_, picture.surface);
        const ImageFormat format{ChannelOrder::R, ChannelType::UnormInt8};
        const ImageDesc desc{.width = kWidth, .height = kHeight};
        std::array<void*, 2> made;
        for (void*& image : made) image = app_.Make(kCreateImage, context_, kNone, &format, &desc, kNone);
        const Size start{}, all{kWidth, kHeight, 1},
            place{Random(picture.width - kWidth), Random(picture.height - kHeight), 0};
        const auto copy = [&](void* from, const Size& origin, void* to) {
            return app_.Call(kCopyImage, queue, from, to, &origin, &start, &all, uint32_t{0}, kNone, kNone);
        };
        bool isDone = copy(source, place, made[0]) == 0 && copy(made[0], start, made[1]) == 0;
        app_.Call(kReleaseMemory, source);
        app_.Call(kReleaseMemory, made[0]);
        std::vector<uint8_t> seen(kWidth * kHeight);
        isDone &= app_.Call(kReadImage, queue, made[1], uint32_t{1}, &start, &all, kNone, kNone, seen.data(),
                            uint32_t{0}, kNone, kNone) == 0;
        app_.Call(kReleaseMemory, made[1]);
        app_.Call(kReleaseQueue, queue);
        return isDone && seen == picture.Part(place[0], place[1]);
    }
    void EndContext() {
        if (context_) app_.Call(kReleaseContext, std::exchange(context_, nullptr));
    }
    uint64_t Random(uint64_t end) { return random_() % end; }

private:
    ComputeApplication app_;
    std::minstd_rand random_;
    void* context_ = nullptr;
};

template <typename Device>
void ComputeOnThreads(Device& device) {
    constexpr uint32_t kThreads = 4, kPictures = 250;
    sim::ClipPlayer player(device, MainFilm());
    const std::vector<Picture> pictures = Decode(player, device, 4);
    ASSERT_FALSE(pictures.empty());
    std::vector<std::thread> threads;
    for (uint32_t seed = 1; seed <= kThreads; ++seed)
        threads.emplace_back([&, seed] {
            Worker worker(device, seed);
            uint32_t wrong = 0;
            for (uint32_t i = 0; i < kPictures; ++i)
                wrong += !worker.Filter(pictures[worker.Random(pictures.size())]);
            worker.EndContext();
            EXPECT_EQ(wrong, 0u);
        });
    for (std::thread& thread : threads) thread.join();
}

TEST(Threads, MakeAndEndWhatTheyNeedForEachPicture) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        sim::Testbed bed({.chip = chip});
        ComputeOnThreads(bed.OpenDx9());
        ComputeOnThreads(bed.OpenDx11());
    }
}

}  // namespace
}  // namespace mmd::compute::threads_test
