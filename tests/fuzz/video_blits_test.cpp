#include <array>
#include <gtest/gtest.h>
#include <map>
#include <mutex>
#include <random>
#include <thread>

#include "mmd/extension_records.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "support/all_features.h"

namespace mmd::video_blits_test {
namespace {

using sim::Callback;

// Surface formats, as Direct3D 9 numbers them.
constexpr uint32_t kArgb = 21, kXrgb = 22, kAyuv = 0x56555941, kYuy2 = 0x32595559, kUyvy = 0x59565955,
                   kP010 = 0x30313050;

/// Creates, uses and destroys video objects in random order, on a GPU that is late now and then.
struct Application {
    Application(sim::Testbed& computer, uint32_t seed) : random(seed), bed(computer) {}

    uint32_t Below(size_t count) { return static_cast<uint32_t>(random() % count); }
    bool OneIn(size_t count) { return !isUsual && Below(count) == 0; }
    template <typename T>
    T& Any(std::vector<T>& things) {
        return things[Below(things.size())];
    }

    void AddSurface(std::vector<sim::SurfaceHandle>& list, std::initializer_list<uint32_t> formats) {
        constexpr std::array<std::array<uint32_t, 2>, 8> kSizes{
            {{64, 32}, {320, 192}, {128, 96}, {160, 96}, {2, 2}, {4, 4}, {6, 10}, {200, 114}}};
        const auto [width, height] = kSizes[Below(kSizes.size())];
        const uint32_t format = formats.begin()[Below(formats.size())];
        const sim::SurfaceHandle surface =
            device->CreateSurface({.width = width, .height = height, .format = format});
        if (!surface) return;
        list.push_back(surface);
        sizes[surface] = {int32_t(width), int32_t(height)};
    }
    void AddProcessor() {
        constexpr std::array kKinds{processor::kProgressive,     processor::kBob,
                                    processor::kWithPrevious,    processor::kWithNeighbours,
                                    processor::kWithNeighbours2, processor::kWithNeighbours3};
        HostExtensionRequest request{.guid = &kKinds[Below(kKinds.size())]};
        if (device->Call<DeviceEntry::CreateExtensionDevice>(request) == 0)
            processors.push_back(request.extension);
    }
    /// Mostly the whole surface, else a random rectangle, which may be empty, reversed or outside.
    HostRect Rect(sim::SurfaceHandle surface) {
        const auto [width, height] = sizes[surface];
        if (!OneIn(6)) return {0, 0, width, height};
        const auto number = [&] { return int32_t(Below(size_t(width + height) + 40)) - 20; };
        if (OneIn(20)) return {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
        return {number(), number(), number(), number()};
    }
    /// Blits `count` random samples to the window, and returns the library's result.
    uint32_t Show(HostHandle extension, sim::SurfaceHandle window, size_t count) {
        HostExtensionTarget target{extension, window.resource, window.subresource};
        device->Call<DeviceEntry::ExtensionSetRenderTarget>(target);
        std::vector<HostVideoSample> samples;
        // Half of the videos are progressive (2), others have any format up to 6.
        const auto fields = static_cast<HostSampleFormat>(isUsual || OneIn(2) ? 2 : Below(7));
        if (time > INT64_MAX / 2 || time < 0) time = 0;
        // Mostly the next picture, at times a pause or an extreme time. Pictures last for 40 units of 100 ns.
        time = OneIn(50) ? INT64_MAX - 5000 : OneIn(50) ? INT64_MIN : time + 40 * (OneIn(8) ? Below(5) : 1);
        for (size_t i = 0; i < count; ++i) {
            const bool isText = i > 0 && OneIn(4) && !texts.empty();
            const sim::SurfaceHandle surface = isText ? Any(texts) : pictures[(frame + i) % pictures.size()];
            samples.push_back({.startTime = time + 40 * int64_t(i),
                               .endTime = time + 40 * int64_t(i) + 40,
                               .format = isText ? uint32_t(HostSampleFormat::Overlay) : uint32_t(fields),
                               .resource = surface.resource,
                               .subresource = surface.subresource,
                               .source = Rect(surface),
                               .destination = Rect(window)});
        }
        ++frame;
        HostExtensionBlit blit;
        blit.targetTime = time;
        blit.extension = extension;
        blit.target = Rect(window);
        blit.background = {0x8000, 0x8000, 0x1000, 0xFFFF};  // black, as V, U, Y and alpha
        // Brightness, contrast, hue and saturation, in units of 1/65536: mostly neutral, else all changed.
        blit.colors = {0, 65536, 0, 65536};
        if (OneIn(5)) blit.colors = {65536 * 5, 60000, 65536 * 20, 50000};
        blit.samples = samples.data();
        blit.sampleCount = uint32_t(samples.size());
        return device->Call<DeviceEntry::ExtensionExecute>(blit);
    }
    void Destroy(std::vector<sim::SurfaceHandle>& list) {
        if (list.size() < 2) return;
        const size_t i = Below(list.size());
        device->DestroySurface(list[i]);
        list.erase(list.begin() + ptrdiff_t(i));
    }
    void Open() {
        {
            const std::scoped_lock lock(opening);
            device = &bed.OpenDx9();
        }
        while (pictures.size() < 4) AddSurface(pictures, {sim::kNv12});
        while (windows.size() < 2) AddSurface(windows, {kXrgb});
        while (processors.size() < 1) AddProcessor();
    }
    void Close() {
        pictures.clear();
        windows.clear();
        texts.clear();
        processors.clear();
        const std::scoped_lock lock(opening);
        bed.CloseDx9(*device);
    }

    /// Blits once. Before that, things are created, destroyed and reopened now and then, and the GPU's work
    /// is held, run or released.
    void Step() {
        if (OneIn(30)) AddSurface(pictures, {sim::kNv12, kYuy2, kUyvy, kP010});
        if (OneIn(30)) AddSurface(windows, {kXrgb, sim::kNv12, kArgb, kYuy2, kP010});
        if (OneIn(30)) AddSurface(texts, {kAyuv, kArgb});
        if (OneIn(30)) AddProcessor();
        if (OneIn(30)) Destroy(pictures);
        if (OneIn(30)) Destroy(windows);
        if (OneIn(30)) Destroy(texts);
        if (OneIn(40) && processors.size() > 1) {
            const size_t i = Below(processors.size());
            device->Call<DeviceEntry::DestroyExtensionDevice>(processors[i]);
            processors.erase(processors.begin() + ptrdiff_t(i));
        }
        if (OneIn(20)) bed.gpu.Hold();
        if (OneIn(10)) bed.gpu.RunNext();
        if (OneIn(10)) bed.gpu.Release();
        if (OneIn(20)) PoolOf(*device->Library())->Flush(WorkerKind::CapabilityRequests, device->Library());
        if (OneIn(200)) {
            Close();
            Open();
        }
        Show(Any(processors), windows[OneIn(10) ? Below(windows.size()) : 0], 1 + Below(6));
    }

    static inline std::mutex opening;  // the host opens and closes one device at a time

    std::minstd_rand random;
    bool isUsual = false;  ///< from now on, nothing happens that the library may refuse
    sim::Testbed& bed;
    sim::Dx9Device* device = nullptr;
    std::vector<sim::SurfaceHandle> pictures, windows, texts;
    std::vector<HostHandle> processors;
    std::map<sim::SurfaceHandle, std::array<int32_t, 2>> sizes;
    int64_t time = 0;
    size_t frame = 0;
};

/// The round's number is the random seed.
TEST(RandomBlitSequences, DoNotCrashTheLibrary) {
    for (uint32_t round = 0; round < sim::kChipOfEachFamily.size(); ++round) {
        SCOPED_TRACE(round);
        sim::Testbed bed({.chip = sim::kChipOfEachFamily[round], .settings = AllFeatures()});
        Application application(bed, round + 1);
        application.Open();
        for (int i = 0; i < 50; ++i) application.Step();
    }
}

/// Each application has a device and a thread of its own. The GPU is late for both, and sometimes it hangs
/// until the host gives up waiting.
TEST(RandomBlitSequences, MayRunOnTwoDevicesAtOnce) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        sim::Testbed bed({.chip = chip, .settings = AllFeatures()});
        const auto work = [&bed](uint32_t seed) {
            Application application(bed, seed);
            application.Open();
            for (int i = 0; i < 30; ++i) {
                if (application.OneIn(25)) {
                    bed.gpu.Hold();
                    bed.faults.Fail(Callback::LockAllocation, 5);  // the host gives up waiting
                }
                application.Step();
            }
        };
        std::thread other(work, 2);
        work(1);
        other.join();
        bed.gpu.Release();
        bed.faults = {};
        bed.gpu.TakeFaults();
        Application application(bed, 3);
        application.Open();
        application.isUsual = true;
        EXPECT_EQ(application.Show(application.processors[0], application.windows[0], 1), 0u);
    }
}

/// The host refuses callbacks at random. Once it stops, blits must work again.
TEST(RandomBlitSequences, WorkAgainAfterTheHostRefusedCallbacks) {
    using enum Callback;
    constexpr std::array kRefusals{CreateResource,
                                   LockAllocation,
                                   ColorFill,
                                   Blt,
                                   BltEx,
                                   QueryAllocationInfo,
                                   AcquireCommandBuffer,
                                   AddAllocationRef,
                                   CommitCommandBuffer,
                                   CreateObject,
                                   AcquireObject,
                                   Escape,
                                   AddAllocationRefEx,
                                   SetAllocationProperty,
                                   GetCommandBufferSize,
                                   LockAllocationEx,
                                   AddAllocationRefEx2};
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip125, sim::kChip130, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        sim::Testbed bed({.chip = chip, .settings = AllFeatures()});
        Application application(bed, 1);
        application.Open();
        for (int i = 0; i < 100; ++i) {
            // One call of a random callback fails, after up to 29 successful ones.
            bed.faults.Fail(kRefusals[application.Below(kRefusals.size())], /*times=*/1,
                            /*after=*/int(application.Below(30)));
            application.Step();
        }
        bed.gpu.Release();
        bed.faults = {};
        bed.gpu.TakeFaults();  // commands may refer to objects that the host refused to create
        application.Close();
        application.Open();
        application.isUsual = true;
        EXPECT_EQ(application.Show(application.processors[0], application.windows[0], 1), 0u);
    }
}

}  // namespace
}  // namespace mmd::video_blits_test
