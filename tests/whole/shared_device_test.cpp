#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "frontend/d3d9/display_plane.h"
#include "frontend/d3d9/dx9_surface.h"
#include "mmd/composition_records.h"
#include "mmd/overlay_records.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "simulator/player/video_encoder.h"
#include "support/all_features.h"
#include "support/composing_application.h"
#include "support/compute_application.h"
#include "support/families.h"
#include "support/main_film.h"
#include "support/small_applications.h"

// Playback, composition, recording and computing on one device, each on a thread of its own. Each thread must
// get the same results as when it runs alone.

namespace mmd::shared_device_test {
namespace {

/// The result of an application: a hash of each picture.
using Seen = std::vector<uint64_t>;

constexpr int kPictures = 6;

/// A different video for each seed: its size, its colours, and a bar that moves.
struct Scene {
    explicit Scene(uint32_t seed)
        : width(48 + 16 * (seed % 4)), height(32 + 16 * (seed / 4 % 3)), color(0x300000 + 0x171319 * seed) {}

    HostRect All() const { return {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)}; }
    template <typename Device>
    sim::SurfaceHandle Make(Device& device, int picture, uint32_t format = sim::kNv12,
                            bool isProtected = false) const {
        const sim::SurfaceHandle surface = device.CreateSurface(
            {.width = width, .height = height, .format = format, .isProtected = isProtected});
        const sim::SurfaceView view = device.View(surface);
        sim::Fill(view, All(), color & 0xFFFFFF);
        sim::Fill(view, {4 * picture, 4, 4 * picture + 12, 28}, 0xC04080 ^ (color & 0xFFFF));
        // Lines of the second field that differ, so that a field of another video would be noticed.
        for (uint32_t y = 1; y < height; y += 2)
            std::ranges::fill(view.Row(0, y).first(8), std::byte(color >> 3));
        return surface;
    }

    uint32_t width, height, color;
};

template <typename Device>
Seen PlayFilm(Device& device, uint32_t seed) {
    return PlayAndHash(device, seed % 2 == 0 ? MainClip() : JpegClip420());
}

/// Shows an interlaced video. Both fields of a picture are woven into one frame.
Seen PlayFields(sim::Dx9Device& device, uint32_t seed) {
    const Scene scene(seed);
    const sim::SurfaceHandle window =
        device.CreateSurface({.width = scene.width, .height = scene.height, .format = sim::kXrgb8888});
    sim::VideoBlitter blitter(device, window);
    Seen seen;
    for (int i = 0; i < 8 * kPictures; ++i) {  // each lasts for 400 units of 100 ns
        const sim::SurfaceHandle picture = scene.Make(device, i);
        const HostVideoSample sample{.startTime = 400 * i,
                                     .endTime = 400 * (i + 1),
                                     .format = static_cast<uint32_t>(HostSampleFormat::EvenFieldFirst),
                                     .resource = picture.resource,
                                     .source = scene.All(),
                                     .destination = scene.All()};
        EXPECT_EQ(blitter.Blit({sample}, {.targetTime = 400 * i, .target = scene.All()}), 0u);
        seen.push_back(HashOf(device.View(window)));
        device.DestroySurface(picture);
    }
    device.DestroySurface(window);
    return seen;
}

/// Shows a video on Direct3D 11. `fields`: 0 for progressive video, 1 for interlaced video with the even
/// field first.
Seen ShowStream(sim::Dx11Device& device, uint32_t seed, uint32_t fields, bool isProtected) {
    const Scene scene(seed);
    const sim::SurfaceHandle window = device.CreateSurface(
        {.width = scene.width, .height = scene.height, .format = sim::kArgb8888, .isProtected = isProtected});
    Seen seen;
    std::vector<sim::SurfaceHandle> pictures;
    {
        sim::StreamComposer composer(device, {.inputWidth = scene.width, .inputHeight = scene.height});
        composer.Set(&DxxFunctionTable::SetFrameFormat, 0u, fields);
        const Ticket* const output = composer.Output(window);
        for (int i = 0; i < kPictures; ++i) {
            pictures.push_back(scene.Make(device, i, sim::kNv12, isProtected));
            EXPECT_EQ(composer.Blit(output, {composer.Input(pictures.back())}), 0u);
            seen.push_back(HashOf(device.View(window)));
        }
    }
    for (const sim::SurfaceHandle picture : pictures) device.DestroySurface(picture);
    device.DestroySurface(window);
    return seen;
}
Seen PlayFields(sim::Dx11Device& device, uint32_t seed) {
    return ShowStream(device, seed, /*fields=*/1, /*isProtected=*/false);
}
Seen PlayProtected(sim::Dx11Device& device, uint32_t seed) {
    return ShowStream(device, seed, /*fields=*/0, /*isProtected=*/true);
}

/// Composes a graphics layer over a video, in a window or, without one, on the display's own plane.
bool ShowFrame(ComposingApplication& app, const Scene& scene, sim::SurfaceHandle picture,
               sim::SurfaceHandle text, sim::SurfaceHandle window) {
    const CompositionRect all{0, 0, static_cast<int32_t>(scene.width), static_cast<int32_t>(scene.height)};
    CompositionStreams streams{.count = 2};
    auto& [film, title] = *reinterpret_cast<std::array<CompositionStream, 2>*>(streams.views[0].data());
    film.surface = title.surface = 1;  // both are in the list that `Show` passes
    film.source = film.destination = title.source = all;
    title.destination = {8, 8, 40, 24};
    title.kind = CompositionStream::kPlane;
    title.flags = CompositionStream::kHasAlpha;
    return app.Show(window, all, streams, {picture, text}) &&
           (window || app.Run(CompositionFunction::Present, CompositionPresentation{}));
}

/// A hash of the buffer in which the display's plane shows the picture with this index. Its buffers take
/// turns.
uint64_t NumberOfPlane(sim::Dx9Device& device, size_t picture) {
    sim::SurfaceHandle buffer;
    {
        const auto plane = device.Library()->Get<DisplayPlane>();
        const auto* const surface =
            static_cast<const Dx9VideoSurface*>(plane->GetBuffer(picture % plane->GetBufferCount()));
        buffer = {surface->Resource(), surface->Subresource()};
    }
    return HashOf(device.View(buffer));
}

/// Composes frames of a video and a graphics layer: in a window, or on the display's plane.
Seen Compose(sim::Dx9Device& device, uint32_t seed, bool isOnPlane) {
    const Scene scene(seed);
    const sim::SurfaceHandle text = scene.Make(device, 1, sim::kArgb8888),
                             window = device.CreateSurface(
                                 {.width = scene.width, .height = scene.height, .format = sim::kXrgb8888});
    Seen seen;
    {
        ComposingApplication app(device);
        bool isOpen = !isOnPlane && app.Open();
        // Another application may hold the plane. Some GPUs have none.
        for (int i = 0; i < 500 && isOnPlane && !isOpen; ++i) {
            if (i != 0) std::this_thread::sleep_for(std::chrono::microseconds(100));
            isOpen = app.Open(CompositionOpening::kDrawsToOverlay);
        }
        EXPECT_TRUE(isOpen || isOnPlane);
        for (int i = 0; i < kPictures && isOpen; ++i) {
            const sim::SurfaceHandle picture = scene.Make(device, i);
            EXPECT_TRUE(ShowFrame(app, scene, picture, text, isOnPlane ? sim::SurfaceHandle() : window));
            seen.push_back(isOnPlane ? NumberOfPlane(device, i) : HashOf(device.View(window)));
            device.DestroySurface(picture);
        }
    }
    device.DestroySurface(text);
    device.DestroySurface(window);
    return seen;
}
Seen Compose(sim::Dx9Device& device, uint32_t seed) { return Compose(device, seed, /*isOnPlane=*/false); }
Seen ComposeOnPlane(sim::Dx9Device& device, uint32_t seed) {
    return Compose(device, seed, /*isOnPlane=*/true);
}

/// The same on Direct3D 11, in a window.
Seen Compose(sim::Dx11Device& device, uint32_t seed) {
    const Scene scene(seed);
    const sim::SurfaceHandle window = device.CreateSurface(
                                 {.width = scene.width, .height = scene.height, .format = sim::kArgb8888}),
                             text = scene.Make(device, 1, sim::kArgb8888);
    const HostRect corner{8, 8, 40, 24};
    Seen seen;
    std::vector<sim::SurfaceHandle> pictures;
    {
        sim::StreamComposer composer(device, {.inputWidth = scene.width, .inputHeight = scene.height});
        // The graphics layer is stream 1.
        composer.Set(&DxxFunctionTable::SetDestinationRect, 1u, /*isOn=*/1, &corner);
        const Ticket *const output = composer.Output(window), *const above = composer.Input(text);
        for (int i = 0; i < kPictures; ++i) {
            pictures.push_back(scene.Make(device, i));
            EXPECT_EQ(composer.Blit(output, {composer.Input(pictures.back()), above}), 0u);
            seen.push_back(HashOf(device.View(window)));
        }
    }
    for (const sim::SurfaceHandle picture : pictures) device.DestroySurface(picture);
    device.DestroySurface(text);
    device.DestroySurface(window);
    return seen;
}

template <typename Device>
Seen Record(Device& device, uint32_t seed) {
    constexpr uint32_t kWidth = 320, kHeight = 192;
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    Seen seen;
    {
        sim::VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
        if (!encoder) return {};  // this GPU has no such encoder
        const auto take = [&] {
            for (const sim::VideoEncoder::Output& output : encoder.Take()) {
                uint64_t number = 0;
                for (const auto byte : output.data) number = number * 31 + static_cast<uint64_t>(byte);
                seen.push_back(number);
            }
        };
        for (uint32_t i = 0; i < kPictures; ++i) {
            // Grey, whose luma depends on the picture and the seed.
            sim::Fill(device.View(picture), {0, 0, kWidth, kHeight}, 0x408080 + 0x10000 * (i + seed % 64));
            EXPECT_EQ(encoder.Encode(picture), 0u);
            while (seen.size() <= i) take();  // until the picture is encoded
        }
    }
    device.DestroySurface(picture);
    return seen;
}

/// Fills a buffer with another value in each round and copies it, and returns how many values have arrived.
template <typename Device>
Seen Compute(Device& device, uint32_t seed) {
    constexpr uint64_t kBytes = 4096, kNone = 0;
    // Numbers of commands.
    constexpr uint32_t kMakeQueue = 0x50000, kMakeBuffer = 0x60000;
    constexpr uint32_t kReleaseMemory = 0x60004, kReleaseQueue = 0x50002, kReleaseContext = 0x40003;
    ComputeApplication app(device);
    void* const context = app.MakeContext();
    void* const queue = app.Make(kMakeQueue, context, kNone, kNone);
    std::array<void*, 2> buffers{};
    for (void*& buffer : buffers) buffer = app.Make(kMakeBuffer, context, kNone, kBytes, kNone);
    Seen seen;
    std::vector<uint32_t> words(kBytes / 4);
    // Runs a command of the queue. It waits for no events and returns none: the last three arguments.
    const auto run = [&](uint32_t command, auto... arguments) {
        return app.Call(command, queue, arguments..., uint32_t{0}, kNone, kNone);
    };
    for (uint32_t i = 0; i < 4 * kPictures; ++i) {
        const uint32_t value = seed * 1000 + i;
        void* filled = buffers[1];
        // Fills with a pattern of 4 bytes, from offset 0 on, and copies from offset 0 to offset 0.
        if (run(ComputeFillBuffer::kCommand, buffers[0], &value, uint64_t{4}, kNone, kBytes) == 0) {
            EXPECT_EQ(run(ComputeCopyBuffer::kCommand, buffers[0], filled, kNone, kNone, kBytes), 0);
        } else {  // some GPUs have no kernels for this
            std::ranges::fill(words, value);
            EXPECT_EQ(run(ComputeWriteBuffer::kCommand, filled, /*blocking=*/1u, kNone, kBytes, words.data()),
                      0);
        }
        std::ranges::fill(words, 0);
        EXPECT_EQ(run(ComputeReadBuffer::kCommand, filled, /*blocking=*/1u, kNone, kBytes, words.data()), 0);
        seen.push_back(static_cast<uint64_t>(std::ranges::count(words, value)));
    }
    for (void* const buffer : buffers) app.Call(kReleaseMemory, buffer);
    app.Call(kReleaseQueue, queue);
    app.Call(kReleaseContext, context);
    return seen;
}

/// Creates and destroys surfaces, also for overlays, whose memory may run out.
Seen MakeSurfaces(sim::Dx9Device& device, uint32_t seed) {
    const Scene scene(seed);
    for (int i = 0; i < 5 * kPictures; ++i) {
        const sim::SurfaceHandle overlay = device.CreateSurface({.width = scene.width,
                                                                 .height = scene.height,
                                                                 .format = sim::kXrgb8888,
                                                                 .use = sim::Use::Overlay});
        device.DestroySurface(scene.Make(device, 0));
        if (!overlay) continue;
        HostCreateOverlayRequest shown{
            .picture = {.resource = overlay.resource, .destination = scene.All(), .source = scene.All()}};
        if (device.Call<DeviceEntry::CreateOverlay>(shown) == 0)
            device.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{.overlay = shown.overlay});
        device.DestroySurface(overlay);
    }
    return {};
}

/// Plays, composes and computes while the host refuses one kind of callback after the other. The results
/// don't matter here: other tests check them.
template <typename Device>
Seen MeetRefusals(Device& device, uint32_t seed) {
    // Callbacks are numbered by their offset in the host's record, in steps of 8 bytes. Direct3D 11 has 43.
    constexpr uint16_t kFirst = std::is_same_v<Device, sim::Dx11Device> ? sim::kDxxCallbacks : 0;
    constexpr uint32_t kCallbacks = kFirst == 0 ? sizeof(MmdllHostRecord) / 8 : 43;
    sim::FaultPlan& faults = device.GetHost().faults;
    std::minstd_rand random(seed + 1);
    /// Plans the failure of a random callback: one to three times, after up to eight successful calls.
    const auto refuse = [&] {
        const auto refused = static_cast<sim::Callback>(kFirst + 8 * (random() / 7 % kCallbacks));
        const int times = 1 + static_cast<int>(random() / 7 % 3), after = static_cast<int>(random() / 7 % 9);
        if (sim::MayRefuse(refused) || refused == sim::Callback::DxxReleaseCommandBuffer)
            faults.FailHere(refused, times, after);
    };
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 64, .height = 48});
    for (int i = 0; i < kPictures; ++i) {
        refuse();
        PlayAndHash(device, MainClip(), 2);
        refuse();
        VideoWindow(device).Show(picture);
        refuse();
        ComputeBuffer(device).Fill();
    }
    faults = {};  // a later thread may get the same id
    return {};
}

template <typename Device>
struct Application {
    const char* name;
    Seen (*use)(Device&, uint32_t seed);
    bool needsPlane = false;  ///< of which the display has only one
};
constexpr Application<sim::Dx9Device> kOnDx9[] = {
    {"decoded video", PlayFilm}, {"interlaced video", PlayFields},
    {"composition", Compose},    {"composition on the display's plane", ComposeOnPlane, true},
    {"recording", Record},       {"computing", Compute},
    {"surfaces", MakeSurfaces},  {"refused callbacks", MeetRefusals},
};
constexpr Application<sim::Dx11Device> kOnDx11[] = {
    {"decoded video", PlayFilm},
    {"interlaced video", PlayFields},
    {"composition", Compose},
    {"protected video", PlayProtected},
    {"recording", Record},
    {"computing", Compute},
    {"refused callbacks", MeetRefusals},
};

sim::Dx9Device& Open(sim::Testbed& bed, const Application<sim::Dx9Device>&) { return bed.OpenDx9(); }
sim::Dx11Device& Open(sim::Testbed& bed, const Application<sim::Dx11Device>&) { return bed.OpenDx11(); }

/// An application, and the seed of its video.
template <typename Device>
using Choice = std::pair<const Application<Device>*, uint32_t>;

/// Runs applications one after the other and then at the same time, and compares their results.
template <typename Device>
void UseTogether(const std::vector<Choice<Device>>& chosen, const sim::Chip& chip) {
    std::string names;
    for (const auto& [application, film] : chosen)
        names += std::string(application->name) + ' ' + std::to_string(film) + ", ";
    SCOPED_TRACE(names + "on " + std::to_string(chip.family));
    std::vector<Seen> alone(chosen.size()), together(chosen.size());
    // The display has 160 x 100 pixels of 32 bits, at 60 Hz.
    sim::Testbed bed({.chip = chip, .displays = {{160, 100, 32, 60, false}}});
    Device& device = Open(bed, *chosen[0].first);
    const auto start = [&](size_t i, std::vector<Seen>& seen) {
        return std::jthread([&, i] { seen[i] = chosen[i].first->use(device, chosen[i].second); });
    };
    // One after the other, as each thread is joined at once.
    for (size_t i = 0; i < chosen.size(); ++i) start(i, alone);
    {
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < chosen.size(); ++i) threads.push_back(start(i, together));
    }
    for (size_t i = 0; i < chosen.size(); ++i) EXPECT_EQ(together[i], alone[i]) << chosen[i].first->name;
}

/// Runs five random applications at a time.
template <typename Device, size_t kCount>
void UseAny(const Application<Device> (&all)[kCount], const sim::Chip& chip, uint32_t seed) {
    constexpr size_t kThreads = 5;
    std::minstd_rand random(seed + 1);
    std::vector<Choice<Device>> chosen;
    while (chosen.size() < kThreads) {
        const Application<Device>& next = all[random() / 7 % kCount];
        const auto needsPlane = [](const auto& other) { return other.first->needsPlane; };
        if (next.needsPlane && std::ranges::any_of(chosen, needsPlane)) continue;
        chosen.emplace_back(&next, static_cast<uint32_t>(random() / 7 % 60));
    }
    UseTogether(chosen, chip);
}

TEST(SharedDevice, GivesThreadsTheSameResultsTogetherAsAlone) {
    const char* const runs = std::getenv("MMD_SHARING_RUNS");
    for (uint32_t seed = 0; seed < (runs ? static_cast<uint32_t>(std::atoi(runs)) : 2); ++seed)
        for (const sim::Chip& chip : ChipsForWholeVideos()) {
            UseAny(kOnDx9, chip, seed);
            UseAny(kOnDx11, chip, seed);
        }
}

/// The features of a composed video read what the GPU has counted. Only their own thread waits for that.
TEST(SharedDevice, ServesOtherThreadsWhileOneWaitsForTheGpu) {
    sim::Testbed bed({.chip = sim::kChip130, .settings = AllFeatures()});
    sim::Dx9Device& device = bed.OpenDx9();
    const Scene scene(0);
    const sim::SurfaceHandle picture = scene.Make(device, 0), text = scene.Make(device, 1, sim::kArgb8888),
                             window = device.CreateSurface(
                                 {.width = scene.width, .height = scene.height, .format = sim::kXrgb8888});
    ComposingApplication app(device);
    ASSERT_TRUE(app.Open());
    const auto show = [&] { return ShowFrame(app, scene, picture, text, window); };
    // After a few frames, features read the counts of earlier ones.
    for (int i = 0; i < kPictures; ++i) ASSERT_TRUE(show());
    bed.gpu.StandStill();  // hangs until it is released
    std::atomic<bool> isComposed = false, isShown = false;
    {
        const std::jthread composing([&] {
            for (int i = 0; i < kPictures; ++i) show();
            isComposed = true;
        });
        // Let the composition reach the point at which it waits. Then another thread shows a picture.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        const std::jthread other([&] {
            VideoWindow(device).Show(text);
            isShown = true;
        });
        for (int i = 0; i < 5000 && !isShown; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_TRUE(isShown);
        EXPECT_FALSE(isComposed) << "the composition must still wait for the GPU";
        bed.gpu.Release();
    }
}

/// Fields are woven in a copy before they are shown, so the decoded picture keeps its own fields.
TEST(SharedDevice, DoesNotMixFieldsOfInterlacedVideos) {
    const auto fields =
        std::ranges::find(kOnDx9, std::string_view("interlaced video"),
                          [](const auto& application) { return std::string_view(application.name); });
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        // Four interlaced videos of different sizes and colours play at once. Their numbers are the seeds.
        for (uint32_t film = 0; film < 30; film += 5)
            UseTogether<sim::Dx9Device>(
                {{fields, film}, {fields, film + 1}, {fields, film + 2}, {fields, film + 3}}, chip);
}

}  // namespace
}  // namespace mmd::shared_device_test
