#include "simulator/host/loaded_library.h"

#include <atomic>
#include <chrono>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <memory>
#include <string>
#include <thread>

#include "mmd/video_command_records.h"
#include "simulator/host/adapter_records.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"
#include "simulator/player/clip_player.h"
#include "support/compute_application.h"

extern const unsigned mmdSourcesChecksum;

namespace mmd::loaded_library_test {
namespace {

TEST(SharedLibrary, IsUnloadedWhenTheHostHasClosedItsDevices) {
    for (int load = 0; load < 3; ++load) {
        {
            // Load the library, and exchange the tables of callbacks and entries.
            const sim::LoadedLibrary library(MMD_LIBRARY);
            ASSERT_TRUE(library) << library.Error();
            sim::Host host({});
            sim::Dx9Host dx9(host);
            MmdllHostRecord callbacks = dx9.Callbacks();
            const MmdllEntryTable entries = library.TakeEntries(callbacks);
            ASSERT_EQ(entries.size, sizeof(entries));
            // Open and close an adapter with one device.
            const HostAdapterRecordA a = sim::MakeAdapterRecordA({});
            const HostAdapterRecordB b = sim::MakeAdapterRecordB({});
            const void* records[] = {nullptr, &b};  // the library reads only the second one
            AdapterCore* adapter = entries.OpenAdapter(nullptr, &a, records);
            ASSERT_TRUE(adapter);
            dx9.SetEntries(entries);
            EXPECT_TRUE(dx9.OpenDevice(adapter));
            dx9.CloseDevices();
            entries.CloseAdapter(adapter);
            EXPECT_TRUE(host.Problems().empty());
        }
        EXPECT_FALSE(sim::LoadedLibrary::IsLoaded(MMD_LIBRARY));
    }
}

TEST(SharedLibrary, DecodesWithDirect3D11EachTimeItIsLoaded) {
    const sim::Clip clip = sim::OpenClip("h264_main.h264");
    const HostAdapterRecordA a = sim::MakeAdapterRecordA({});
    const HostAdapterRecordB b = sim::MakeAdapterRecordB({});
    for (int load = 0; load < 2; ++load) {
        const sim::LoadedLibrary library(MMD_LIBRARY);
        const auto create = library.Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice");
        ASSERT_TRUE(create) << library.Error();
        sim::Host host({});
        sim::Dx11Host dx11(host);
        sim::Dx11Device& device = dx11.OpenDevice(create, a, b);
        ASSERT_TRUE(device);
        EXPECT_EQ(sim::ClipPlayer(device, clip).DecodeNext(), 0u);
        dx11.CloseDevices();
        EXPECT_TRUE(host.Problems().empty());
    }
}

/// The library stays in memory as long as a host has an object of it, even if the host has closed the
/// library.
TEST(SharedLibrary, StaysLoadedUntilTheHostClosesItsLastDevice) {
    const sim::Clip clip = sim::OpenClip("h264_main.h264");
    const HostAdapterRecordA a = sim::MakeAdapterRecordA({});
    const HostAdapterRecordB b = sim::MakeAdapterRecordB({});
    sim::Host host({});
    sim::Dx9Host dx9(host);
    sim::Dx11Host dx11(host);
    auto library = std::make_unique<sim::LoadedLibrary>(MMD_LIBRARY);
    MmdllHostRecord callbacks = dx9.Callbacks();
    dx9.SetEntries(library->TakeEntries(callbacks));
    const void* records[] = {nullptr, &b};  // the library reads only the second one
    AdapterCore* const adapter = dx9.Entries().OpenAdapter(nullptr, &a, records);
    // The first call closes the library between two pictures. For the second one, it's closed already.
    const auto decodeOn = [&](auto& device) {
        sim::ClipPlayer player(device, clip);
        EXPECT_EQ(player.DecodeNext(), 0u);
        library.reset();
        EXPECT_EQ(player.DecodeNext(), 0u);
    };

    // Both devices go on decoding after the host has closed the library.
    sim::Dx9Device& older = dx9.OpenDevice(adapter);
    sim::Dx11Device& newer =
        dx11.OpenDevice(library->Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice"), a, b);
    decodeOn(newer);
    dx11.CloseDevices();
    decodeOn(older);
    dx9.Entries().CloseAdapter(adapter);
    EXPECT_TRUE(sim::LoadedLibrary::IsLoaded(MMD_LIBRARY));
    dx9.CloseDevices();
    EXPECT_FALSE(sim::LoadedLibrary::IsLoaded(MMD_LIBRARY));
    EXPECT_TRUE(host.Problems().empty());
}

/// Looks at the process's memory map. `sim::LoadedLibrary::IsLoaded` would open the library for a moment, and
/// so might be the one that unloads it.
bool IsInMemory() {
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);)
        if (line.ends_with("/libmmd.so")) return true;
    return false;
}

/// The library calls an application back when compute commands have been submitted. This callback may close
/// the last object that kept the library in memory, on the library's own thread.
TEST(SharedLibrary, StaysLoadedWhileItsOwnThreadClosesTheLastDevice) {
    // Commands of the compute runtime.
    constexpr uint32_t kCreateUserEvent = 0xA0002, kSetEventCallback = 0xA0006;
    const HostAdapterRecordA a = sim::MakeAdapterRecordA({});
    const HostAdapterRecordB b = sim::MakeAdapterRecordB({});
    for (const bool isNewer : {false, true}) {
        SCOPED_TRACE(isNewer ? "Direct3D 11" : "Direct3D 9");
        sim::Host host({});
        sim::Dx9Host dx9(host);
        sim::Dx11Host dx11(host);
        auto library = std::make_unique<sim::LoadedLibrary>(MMD_LIBRARY);
        const auto closeWhenCalledBack = [&](auto& device, const std::function<void()>& closeRest) {
            ComputeApplication application(device);
            std::atomic<bool> isClosed = false;
            // What the callback does: it closes everything that the host has of the library.
            std::function<void()> close = [&] {
                library.reset();
                closeRest();
                device.CloseLibrary();
                isClosed = true;
            };
            const auto call = [](void*, int32_t, void* data) {
                (*static_cast<std::function<void()>*>(data))();
            };
            void* const signal = application.Make(kCreateUserEvent, application.MakeContext());
            constexpr int32_t kSubmitted = 2;
            using Callback = void (*)(void*, int32_t, void*);
            // The callback may come on this thread, so the library must stay until the thread ends.
            std::thread([&] {
                EXPECT_EQ(application.Call(kSetEventCallback, signal, kSubmitted, static_cast<Callback>(call),
                                           &close, uint64_t{0}),
                          0);
            }).join();
            // The library unloads itself on its own thread, soon after the callback.
            const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
            while ((!isClosed || IsInMemory()) && std::chrono::steady_clock::now() < end)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            EXPECT_TRUE(isClosed);
            EXPECT_FALSE(IsInMemory());
        };
        if (isNewer) {
            closeWhenCalledBack(
                dx11.OpenDevice(library->Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice"), a, b),
                [] {});
        } else {
            MmdllHostRecord callbacks = dx9.Callbacks();
            dx9.SetEntries(library->TakeEntries(callbacks));
            const void* records[] = {nullptr, &b};  // the library reads only the second one
            AdapterCore* const adapter = dx9.Entries().OpenAdapter(nullptr, &a, records);
            closeWhenCalledBack(dx9.OpenDevice(adapter), [&] { dx9.Entries().CloseAdapter(adapter); });
        }
        dx9.CloseDevices();
        dx11.CloseDevices();
        EXPECT_TRUE(host.Problems().empty());
    }
}

/// By this text, developers find the sources of a library that somebody else uses.
TEST(SharedLibrary, ContainsTheChecksumOfItsSourcesAsText) {
    std::ifstream file(MMD_LIBRARY, std::ios::binary);
    const std::string library(std::istreambuf_iterator<char>(file), {});
    EXPECT_NE(library.find("mmd sources " + std::to_string(mmdSourcesChecksum)), std::string::npos);
}

TEST(SharedLibrary, ReturnsTheHighestVideoFeatureLevelOfAGpuWithoutAnAdapter) {
    const sim::LoadedLibrary library(MMD_LIBRARY);
    const auto ask = library.Find<decltype(TQVideoCommandDispatcher)>("TQVideoCommandDispatcher");
    ASSERT_TRUE(ask);
    const TQVideoCommandInput input{.family = 141};
    TQVideoCommandOutput output;
    constexpr auto kQuestion = static_cast<uint32_t>(VideoCommand::NativeMaxLevel);
    EXPECT_EQ(ask(kQuestion, &input, &output), 0u);
    EXPECT_EQ(output.nativeMaxLevel, 7u) << "this family supports all levels, from 0 to 7";
}

}  // namespace
}  // namespace mmd::loaded_library_test
