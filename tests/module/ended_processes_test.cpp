#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

#include "simulator/host/adapter_records.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/video_encoder.h"
#include "support/small_applications.h"

// Applications may exit at any time, without closing anything, from any thread, and while others are in the
// library.

namespace mmd::ended_processes_test {
namespace {

/// A host for both interfaces, with the release build of the library. It's never destroyed.
class Desktop {
public:
    Desktop() {
        MmdllHostRecord callbacks = dx9_.Callbacks();
        dx9_.SetEntries(library_.TakeEntries(callbacks));
    }

    /// Opens a device that works on a thread of its own until the process ends.
    template <typename Device>
    void Start(void (*work)(Device&)) {
        Device& device = Open(static_cast<Device*>(nullptr));
        std::thread([work, &device] {
            work(device);
            std::abort();  // a call was refused
        }).detach();
    }

private:
    sim::Dx9Device& Open(sim::Dx9Device*) {
        const void* records[] = {nullptr, &b_};
        return dx9_.OpenDevice(dx9_.Entries().OpenAdapter(nullptr, &a_, records));
    }
    sim::Dx11Device& Open(sim::Dx11Device*) {
        return dx11_.OpenDevice(library_.Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice"), a_, b_);
    }

    const sim::LoadedLibrary library_{MMD_LIBRARY};
    const HostAdapterRecordA a_ = sim::MakeAdapterRecordA(sim::HostDescription());
    const HostAdapterRecordB b_ = sim::MakeAdapterRecordB(sim::HostDescription());
    sim::Host host_{sim::HostDescription()};
    sim::Dx9Host dx9_{host_};
    sim::Dx11Host dx11_{host_};
};

template <typename Device>
void Play(Device& device) {
    const sim::Clip clip = sim::OpenClip("h264_main.h264");
    const VideoWindow window(device);
    sim::ClipPlayer player(device, clip);
    while (true) {
        if (!player.HasNext()) player.Rewind();
        const sim::SurfaceHandle picture = player.NextTarget();
        if (player.DecodeNext() != 0 || window.Show(picture) != 0) return;
    }
}

template <typename Device>
void Record(Device& device) {
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 64, .height = 64});
    sim::VideoEncoder encoder(device, {.width = 64, .height = 64});
    while (encoder.Encode(picture) == 0) encoder.Take();
}

template <typename Device>
void Compute(Device& device) {
    const ComputeBuffer buffer(device);
    while (buffer.Fill()) {
    }
}

constexpr std::string_view kText = "not written before the end";

/// Ends the process while all devices are working.
[[noreturn]] void ExitWhileDevicesWork(const std::string& file, bool isOnOtherThread) {
    static Desktop& desktop = *new Desktop;
    desktop.Start(Play<sim::Dx9Device>);
    desktop.Start(Play<sim::Dx11Device>);
    desktop.Start(Record<sim::Dx9Device>);
    desktop.Start(Record<sim::Dx11Device>);
    desktop.Start(Compute<sim::Dx9Device>);
    desktop.Start(Compute<sim::Dx11Device>);
    std::fputs(kText.data(), std::fopen(file.c_str(), "w"));
    // Up to 0.1 s, so that the devices are doing something else each time.
    std::this_thread::sleep_for(std::chrono::microseconds(std::random_device()() % 100'000));
    if (isOnOtherThread) std::thread([] { std::exit(0); }).join();
    std::exit(0);
}

/// `ExitWhileDevicesWork` runs in a process of its own. Its text is written to the file only by an orderly
/// exit.
TEST(ProcessExit, SucceedsAndFlushesFilesWhileTheLibraryIsWorking) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Threads of the ended processes aren't joined.
    setenv("TSAN_OPTIONS", "report_thread_leaks=0", 0);
    const std::string file = testing::TempDir() + "ended_process_" + std::to_string(geteuid()) + ".txt";
    for (const bool isOnOtherThread : {false, true}) {
        std::filesystem::remove(file);
        EXPECT_EXIT(ExitWhileDevicesWork(file, isOnOtherThread), testing::ExitedWithCode(0), "");
        std::ifstream written(file);
        EXPECT_EQ(std::string(std::istreambuf_iterator(written), {}), kText);
    }
}

}  // namespace
}  // namespace mmd::ended_processes_test
