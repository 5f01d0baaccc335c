#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "mmd/compute_records.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/adapter_records.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/loaded_library.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"
#include "support/compute_call.h"

// Applications end when they like: without closing anything, from any thread, with others in the library.

namespace mmd::ended_processes_test {
namespace {

constexpr uint32_t kWidth = 64, kHeight = 48;

/// Shows films in a window of either device.
class Window {
public:
    explicit Window(sim::Dx9Device& device) {
        const sim::SurfaceHandle target =
            device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
        HostExtensionRequest request{.guid = &processor::kProgressive};
        device.Call<DeviceEntry::CreateExtensionDevice>(request);
        device.Call<DeviceEntry::ExtensionSetRenderTarget>(
            HostExtensionTarget{request.extension, target.resource, target.subresource});
        show_ = [&device, extension = request.extension](sim::SurfaceHandle picture) {
            const HostVideoSample sample{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                         .resource = picture.resource,
                                         .subresource = picture.subresource,
                                         .source = {0, 0, kWidth, kHeight},
                                         .destination = {0, 0, kWidth, kHeight}};
            return device.Call<DeviceEntry::ExtensionExecute>(
                HostExtensionBlit{.extension = extension,
                                  .target = {0, 0, kWidth, kHeight},
                                  .samples = &sample,
                                  .sampleCount = 1});
        };
    }
    explicit Window(sim::Dx11Device& device) {
        auto* const composer =
            new sim::StreamComposer(device, {.inputWidth = kWidth, .inputHeight = kHeight});
        const Ticket* const output = composer->Output(
            device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888}));
        show_ = [composer, output](sim::SurfaceHandle picture) {
            return composer->Blit(output, {composer->Input(picture)});
        };
    }
    uint32_t Show(sim::SurfaceHandle picture) const { return show_(picture); }

private:
    std::function<uint32_t(sim::SurfaceHandle)> show_;
};

/// Has either device fill a buffer.
class Computer {
public:
    explicit Computer(sim::Dx9Device& device) {
        HostExtensionRequest request{.guid = &private_device::kCompute};
        device.Call<DeviceEntry::CreateExtensionDevice>(request);
        send_ = [&device, extension = request.extension](uint32_t command, void* arguments) {
            ComputeEnvelope envelope{.command = command, .arguments = arguments, .argumentSize = 64};
            return device.Call<DeviceEntry::ExtensionExecute>(
                HostExtensionBlit{.extension = extension, .data = &envelope});
        };
        Start();
    }
    explicit Computer(sim::Dx11Device& device) {
        using Table = DxxFunctionTable;
        const DxxDecoderArguments arguments{.description = {.profile = private_device::kCompute},
                                            .config = {}};
        auto* const channel = new Ticket{};
        device.Call(&Table::CreateDecoder, &arguments, channel);
        send_ = [&device, channel](uint32_t command, void* block) {
            const DxxDecoderExtension extension{.function = command, .output = block, .outputSize = 64};
            return device.Call(&Table::DecoderExtension, channel, &extension);
        };
        Start();
    }

    bool Fill() {
        const std::array<uint32_t, 4> color{};
        ComputeCall fill(4, queue_, buffer_, &color, uint64_t{4}, uint64_t{0}, uint64_t{4096}, uint32_t{0},
                         uint64_t{0}, uint64_t{0});
        ComputeCall finish(4, queue_);
        return send_(0xD0004, fill.Block()) == 0 && fill.Answer<int32_t>() == 0 &&
               send_(0xC0001, finish.Block()) == 0 && finish.Answer<int32_t>() == 0;
    }

private:
    template <typename... Parameters>
    void* Make(uint32_t command, Parameters... parameters) {
        int32_t status = 1;
        ComputeCall call(8, parameters..., &status);
        return send_(command, call.Block()) == 0 ? call.Answer<void*>() : nullptr;
    }
    void Start() {
        void* gpu = nullptr;
        ComputeDeviceList list{.platform = 1, .type = 4, .entries = 1, .devices = &gpu};
        send_(list.kCommand, &list);
        void* const context = Make(0x40000, uint64_t{0}, uint32_t{1}, &gpu, uint64_t{0}, uint64_t{0});
        queue_ = Make(0x50000, context, gpu, uint64_t{0});
        buffer_ = Make(0x60000, context, uint64_t{0}, uint64_t{4096}, uint64_t{0});
    }

    std::function<uint32_t(uint32_t, void*)> send_;
    void *queue_ = nullptr, *buffer_ = nullptr;
};

/// A host of both kinds, with the library as it is released. Nobody ends it.
class Desktop {
public:
    Desktop() {
        MmdllHostRecord callbacks = dx9_.Callbacks();
        dx9_.SetEntries(library_.TakeEntries(callbacks));
    }

    /// A device that goes on with its work on a thread of its own.
    template <typename Device>
    void Start(void (*work)(Device&)) {
        Device& device = Open(static_cast<Device*>(nullptr));
        std::thread([work, &device] {
            work(device);
            std::abort();  // something was refused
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
    const HostAdapterRecordA a_ = sim::MakeAdapterRecordA({});
    const HostAdapterRecordB b_ = sim::MakeAdapterRecordB({});
    sim::Host host_{{}};
    sim::Dx9Host dx9_{host_};
    sim::Dx11Host dx11_{host_};
};

template <typename Device>
void Play(Device& device) {
    const sim::Clip clip = sim::OpenClip("h264_main.h264");
    const Window window(device);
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
    Computer computer(device);
    while (computer.Fill()) {
    }
}

constexpr std::string_view kText = "not written before the end";

/// The process ends at some moment, with all devices at work.
[[noreturn]] void EndAtWork(const std::string& file, bool isOnOtherThread) {
    static Desktop& desktop = *new Desktop;
    desktop.Start(Play<sim::Dx9Device>);
    desktop.Start(Play<sim::Dx11Device>);
    desktop.Start(Record<sim::Dx9Device>);
    desktop.Start(Record<sim::Dx11Device>);
    desktop.Start(Compute<sim::Dx9Device>);
    desktop.Start(Compute<sim::Dx11Device>);
    std::fputs(kText.data(), std::fopen(file.c_str(), "w"));
    std::this_thread::sleep_for(std::chrono::microseconds(std::random_device()() % 100'000));
    if (isOnOtherThread) std::thread([] { std::exit(0); }).join();
    std::exit(0);
}

TEST(EndedProcesses, LeaveWhatTheirApplicationsWrote) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const std::string file = testing::TempDir() + "ended_process.txt";
    for (const bool isOnOtherThread : {false, true}) {
        std::filesystem::remove(file);
        EXPECT_EXIT(EndAtWork(file, isOnOtherThread), testing::ExitedWithCode(0), "");
        std::ifstream written(file);
        EXPECT_EQ(std::string(std::istreambuf_iterator(written), {}), kText);
    }
}

}  // namespace
}  // namespace mmd::ended_processes_test
