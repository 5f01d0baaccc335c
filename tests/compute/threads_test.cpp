#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "compute/container.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/compute_application.h"
#include "support/main_film.h"

namespace mmd::compute::threads_test {
namespace {

constexpr uint64_t kNone = 0;      // a null pointer
constexpr uint32_t kNoEvents = 0;  // how many events a command waits for; their list and its own follow
constexpr uint64_t kImmediate = 0x10000;  // a queue with this property submits commands without a flush
using Size = std::array<uint64_t, 3>;

constexpr uint32_t kWidth = 64, kHeight = 16;  // of the filtered part

/// A decoded picture, and its correct luma.
struct Picture {
    sim::SurfaceHandle surface;
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> luma;

    /// The luma of a part of kWidth x kHeight pixels.
    std::vector<uint8_t> Part(uint64_t left, uint64_t top) const {
        std::vector<uint8_t> part;
        for (uint64_t y = top; y < top + kHeight; ++y)
            part.insert(part.end(), &luma[y * width + left], &luma[y * width + left] + kWidth);
        return part;
    }
};

/// Decodes up to `count` pictures, and reads their luma.
template <typename Device>
std::vector<Picture> Decode(sim::ClipPlayer& player, Device& device, size_t count) {
    std::vector<Picture> pictures;
    while (pictures.size() < count && player.HasNext()) {
        const sim::Clip::Picture& next = player.Next();
        const sim::SurfaceHandle target = player.NextTarget();
        EXPECT_EQ(player.DecodeNext(), 0u);
        const bool isKnown = std::ranges::any_of(
            pictures, [&](const Picture& picture) { return picture.surface.resource == target.resource; });
        if (isKnown) break;  // the player reuses the surface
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

/// The largest difference between two bytes.
int Difference(const std::vector<uint8_t>& one, const std::vector<uint8_t>& other) {
    int largest = 0;
    for (size_t i = 0; i < one.size(); ++i) largest = std::max(largest, std::abs(one[i] - other[i]));
    return largest;
}

/// A video in a window of the application.
class PlayedVideo {
public:
    template <typename Device>
    explicit PlayedVideo(Device& device)
        : player_(device, MainClip()),
          window_(device.CreateSurface({.width = 160, .height = 96, .format = sim::kArgb8888})),
          draw_(Processor(device, window_)),
          read_([&device, this](std::vector<uint8_t>& shown) {
              const sim::SurfaceView view = device.View(window_);
              for (uint32_t y = 0; y < kRows; ++y)
                  for (const std::byte byte : view.Row(0, y).first(kRowBytes)) shown.push_back(uint8_t(byte));
          }) {}

    /// Plays the first eight pictures, and returns what the window has shown of each.
    std::vector<uint8_t> Play() {
        std::vector<uint8_t> shown;
        player_.Rewind();
        for (int i = 0; i < 8; ++i) {
            const sim::SurfaceHandle picture = player_.NextTarget();
            EXPECT_EQ(player_.DecodeNext(), 0u);
            EXPECT_EQ(draw_(picture), 0u);
            read_(shown);
        }
        return shown;
    }

private:
    using Draw = std::function<uint32_t(sim::SurfaceHandle picture)>;
    static constexpr uint32_t kRows = 96, kRowBytes = 640;  // of the window

    static Draw Processor(sim::Dx9Device& device, sim::SurfaceHandle window) {
        const auto blitter = std::make_shared<sim::VideoBlitter>(device, window);
        return [blitter](sim::SurfaceHandle picture) {
            const HostVideoSample sample{.format = uint32_t(HostSampleFormat::Progressive),
                                         .resource = picture.resource,
                                         .subresource = picture.subresource,
                                         .source = {0, 0, 320, 180},  // a quarter of the picture
                                         .destination = {0, 0, 160, 96}};
            return blitter->Blit({sample}, {.target = sample.destination});
        };
    }
    static Draw Processor(sim::Dx11Device& device, sim::SurfaceHandle window) {
        const DxxProcessorContent content{.inputWidth = 320, .inputHeight = 180};
        const auto composer = std::make_shared<sim::StreamComposer>(device, content);
        return [composer, output = composer->Output(window)](sim::SurfaceHandle picture) {
            return composer->Blit(output, {composer->Input(picture)});
        };
    }

    sim::ClipPlayer player_;
    const sim::SurfaceHandle window_;
    const Draw draw_;
    const std::function<void(std::vector<uint8_t>& shown)> read_;
};

/// A thread of an application, which creates and releases everything that it needs for each picture.
class Worker {
public:
    Worker(ComputeApplication& app, uint32_t seed) : app_(app), random_(seed) {}

    /// Copies a part of the picture twice, as a filter with two passes would, and returns whether the result
    /// is right.
    bool Filter(const Picture& picture) {
        if (Random(8) == 0) EndContext();  // now and then, also the context is new
        if (!context_) context_ = app_.MakeContext();
        void* const queue = app_.Make(ComputeCreateQueue::kCommand, context_, kNone, Random(2) * kImmediate);
        void* const source = app_.ShareLuma(context_, picture.surface);
        const ImageFormat format{ChannelOrder::R, ChannelType::UnormInt8};
        const ImageDesc desc{.width = kWidth, .height = kHeight};
        std::array<void*, 2> made;
        for (void*& image : made)
            image = app_.Make(ComputeCreateImage::kCommand, context_, kNone, &format, &desc, kNone);
        const Size start{}, all{kWidth, kHeight, 1},
            place{Random(picture.width - kWidth), Random(picture.height - kHeight), 0};
        const auto copy = [&](void* from, const Size& origin, void* to) {
            return app_.Call(ComputeCopyImage::kCommand, queue, from, to, &origin, &start, &all, kNoEvents,
                             kNone, kNone);
        };
        // Objects are released while the commands may still be waiting.
        bool isDone = copy(source, place, made[0]) == 0 && copy(made[0], start, made[1]) == 0;
        app_.Call(ComputeUse::kReleaseMemory, source);
        app_.Call(ComputeUse::kReleaseMemory, made[0]);
        std::vector<uint8_t> seen(kWidth * kHeight);
        isDone &= app_.Call(ComputeReadImage::kCommand, queue, made[1], /*blocking=*/uint32_t{1}, &start,
                            &all, kNone, kNone, seen.data(), kNoEvents, kNone, kNone) == 0;
        app_.Call(ComputeUse::kReleaseMemory, made[1]);
        app_.Call(ComputeUse::kReleaseQueue, queue);
        return isDone && seen == picture.Part(place[0], place[1]);
    }
    void EndContext() {
        if (context_) app_.Call(ComputeUse::kReleaseContext, std::exchange(context_, nullptr));
    }
    uint64_t Random(uint64_t end) { return random_() % end; }

private:
    ComputeApplication& app_;
    std::minstd_rand random_;
    void* context_ = nullptr;
};

/// Filters `count` pictures on each of several threads, while the application does `meanwhile`.
template <typename Device>
void ComputeOnThreads(Device& device, uint32_t count, const std::function<void()>& meanwhile = {}) {
    constexpr uint32_t kThreads = 4;
    sim::ClipPlayer player(device, MainClip());
    const std::vector<Picture> pictures = Decode(player, device, 4);
    ASSERT_FALSE(pictures.empty());
    ComputeApplication app(device);
    std::atomic<uint32_t> working = kThreads;
    std::vector<std::thread> threads;
    for (uint32_t seed = 1; seed <= kThreads; ++seed)
        threads.emplace_back([&, seed] {
            Worker worker(app, seed);
            uint32_t wrong = 0;
            for (uint32_t i = 0; i < count; ++i)
                wrong += !worker.Filter(pictures[worker.Random(pictures.size())]);
            worker.EndContext();
            EXPECT_EQ(wrong, 0u);
            --working;
        });
    while (meanwhile && working > 0) meanwhile();
    for (std::thread& thread : threads) thread.join();
}

TEST(ComputeOnSeveralThreads, CopiesPicturesCorrectlyWithNewObjectsForEachPicture) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        sim::Testbed bed({.chip = chip});
        ComputeOnThreads(bed.OpenDx9(), /*count=*/250);
        ComputeOnThreads(bed.OpenDx11(), /*count=*/250);
    }
}

template <typename Device>
void ComputeDuringPlayback(Device& device) {
    // The noise filter remembers the last picture, so the second run may differ by as much as it changes.
    constexpr int kNoiseFilter = 4;
    PlayedVideo film(device);
    const std::vector<uint8_t> shown = film.Play();
    ComputeOnThreads(device, /*count=*/20, [&] { EXPECT_LE(Difference(film.Play(), shown), kNoiseFilter); });
}

TEST(ComputeOnSeveralThreads, DoesntDisturbVideoPlaybackOnTheSameDevice) {
    sim::Testbed bed({.chip = sim::kChip130});
    ComputeDuringPlayback(bed.OpenDx9());
    ComputeDuringPlayback(bed.OpenDx11());
}

}  // namespace
}  // namespace mmd::compute::threads_test
