#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <vector>

#include "decode/codecs/codec_profiles.h"
#include "encode/framework/interface_handler.h"
#include "frontend/host_result.h"
#include "mmd/private_devices.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_decoder.h"
#include "simulator/player/video_encoder.h"
#include "support/lifetimes.h"
#include "support/main_film.h"

namespace mmd::dxx_lifetimes_test {
namespace {

using namespace host_result;
using Table = DxxFunctionTable;

const sim::Clip::Picture& Picture() { return MainClip().pictures[0]; }

/// A Direct3D 11 application that decodes the same picture again and again. If `multiThread` is "1", a thread
/// of the library's own creates the decoder.
class DecodingScene : public Scene {
public:
    explicit DecodingScene(const char* multiThread) : bed_({.settings = {{"EnableMTDecoder", multiThread}}}) {
        const DxxOutputViewArguments arguments{.resource = dx11_.PlaceOf(target_.resource), .profile = {}};
        EXPECT_EQ(dx11_.Call(&Table::CreateOutputView, &arguments, &view_), kOk);
        Add("device", [this] { dx11_.CloseLibrary(); });
        Add("decoder", [this] { dx11_.Call(&Table::DestroyDecoder, &handle_); });
        Add("target", [this] { dx11_.DestroySurface(target_); });
        Add("view", [this] { dx11_.Call(&Table::DestroyOutputView, &view_); });
    }

    /// Decodes a picture. It must succeed as long as all objects are there, and each call must fail without
    /// the device or the decoder.
    void Step() override {
        const bool isDead = IsGone("device") || IsGone("decoder");
        const bool hasTarget = !IsGone("target") && !IsGone("view");
        const DxxFrameArguments frame{&view_};
        const uint32_t begun = dx11_.Call(&Table::DecoderBeginFrame, &handle_, &frame);
        EXPECT_EQ(begun, isDead || !hasTarget ? kFailed : kOk);
        // Both must fail without the device or the decoder, and succeed if all objects are there. If only the
        // target is missing, they may do either.
        const uint32_t executed = decoder_.Execute(decoder_.Fill(Picture().buffers));
        EXPECT_TRUE(executed == (isDead ? kFailed : kOk) || !hasTarget);
        const uint32_t ended = dx11_.Call(&Table::DecoderEndFrame, &handle_);
        EXPECT_TRUE(ended == kFailed || !isDead);
        EXPECT_TRUE(ended == kOk || isDead || !hasTarget);
    }

private:
    sim::Testbed bed_;
    sim::Dx11Device& dx11_ = bed_.OpenDx11();
    sim::VideoDecoder decoder_{dx11_, MainClip().stream, Picture().width, Picture().height};
    const Ticket handle_{decoder_.Handle()};
    const sim::SurfaceHandle target_ = dx11_.CreateSurface(
        {.width = Picture().width, .height = Picture().height, .use = sim::Use::DecodeTarget});
    Ticket view_ = Ticket::None;
};

TEST(Direct3D11ObjectLifetimes, DecoderTargetAndDeviceMayBeDestroyedInAnyOrder) {
    for (const char* multiThread : {"0", "1"}) {
        DestroyInEveryOrder([&] { return std::make_unique<DecodingScene>(multiThread); }, /*steps=*/1);
    }
}

/// The memory that a host provides for the objects of a video processor, which shows one picture.
struct Player {
    explicit Player(sim::Dx11Device& device) : dx11(device) {
        const DxxProcessorContent content{.inputWidth = 64, .inputHeight = 64};
        dx11.Call(&Table::CreateEnumerator, &content, &enumerator);
        const DxxProcessorArguments arguments{.enumerator = &enumerator};
        // The handles 5 to 7 are the host's, which the library only keeps.
        dx11.Call(&Table::CreateProcessor, &arguments, &processor, HostHandle{5});
        const DxxInputViewArguments input{
            .resource = dx11.PlaceOf(video.resource), .enumerator = &enumerator, .count = 1};
        dx11.Call(&Table::CreateInputView, &input, &source, HostHandle{6});
        const DxxProcessorOutputViewArguments output{
            .resource = dx11.PlaceOf(screen.resource), .enumerator = &enumerator, .count = 1};
        dx11.Call(&Table::CreateProcessorOutputView, &output, &target, HostHandle{7});
    }
    uint32_t Show() {
        const std::array streams{DxxProcessorStream{.isEnabled = 1, .input = &source},
                                 DxxProcessorStream{.isEnabled = 1, .input = &source}};
        const uint32_t count = ++frame % 2 + 1;  // one stream alone, then two, which the compositor draws
        return dx11.Call(&Table::BlitProcessor, &processor, &target, frame, count, streams.data());
    }

    sim::Dx11Device& dx11;
    const sim::SurfaceHandle video = dx11.CreateSurface({.width = 64, .height = 64, .format = sim::kNv12});
    const sim::SurfaceHandle screen =
        dx11.CreateSurface({.width = 96, .height = 64, .format = sim::kArgb8888});
    Ticket enumerator{}, processor{}, source{}, target{};
    uint32_t frame = 0;
};

/// A Direct3D 11 application that shows frames, which must succeed exactly as long as all objects are there.
class ShowingScene : public Scene {
public:
    ShowingScene() {
        Add("device", [this] { player_.dx11.CloseLibrary(); });
        Add("processor", [this] { player_.dx11.Call(&Table::DestroyProcessor, &player_.processor); });
        Add("views", [this] {
            player_.dx11.Call(&Table::DestroyInputView, &player_.source);
            player_.dx11.Call(&Table::DestroyProcessorOutputView, &player_.target);
        });
        Add("video", [this] { player_.dx11.DestroySurface(player_.video); });
        Add("screen", [this] { player_.dx11.DestroySurface(player_.screen); });
    }

    void Step() override {
        const auto isGone = [this](const char* name) { return IsGone(name); };
        constexpr std::array kNeeded{"device", "processor", "views", "video", "screen"};
        EXPECT_EQ(player_.Show() == kOk, std::ranges::none_of(kNeeded, isGone));
    }

private:
    sim::Testbed bed_;
    Player player_{bed_.OpenDx11()};
};

TEST(Direct3D11ObjectLifetimes, VideoProcessorViewsAndSurfacesMayBeDestroyedInAnyOrder) {
    DestroyInEveryOrder([] { return std::make_unique<ShowingScene>(); }, /*steps=*/1);
}

/// An application with everything at once that a Direct3D 11 host can create.
class EverythingScene : public Scene {
public:
    explicit EverythingScene(const sim::HostDescription& description) : bed_(description) {
        Add("device", [this] { dx11_.CloseLibrary(); });
        Add("video", [this] { dx11_.DestroySurface(player_.video); });
        Add("screen", [this] { dx11_.DestroySurface(player_.screen); });
        Add("target", [this] { dx11_.DestroySurface(target_); });
        Add("decoder", [this] { dx11_.Call(&Table::DestroyDecoder, &handle_); });
        Add("decoder's view", [this] { dx11_.Call(&Table::DestroyOutputView, &view_); });
        Add("processor", [this] { dx11_.Call(&Table::DestroyProcessor, &player_.processor); });
        Add("source", [this] { dx11_.Call(&Table::DestroyInputView, &player_.source); });
        Add("output", [this] { dx11_.Call(&Table::DestroyProcessorOutputView, &player_.target); });
        Add("encoder", [this] { encoder_.reset(); });
        EXPECT_TRUE(*encoder_);
        const DxxOutputViewArguments arguments{.resource = dx11_.PlaceOf(target_.resource), .profile = {}};
        EXPECT_EQ(dx11_.Call(&Table::CreateOutputView, &arguments, &view_), kOk);
        // The library's private interfaces for jobs of single engines.
        constexpr uint32_t kMessageJobs = 105, kRegisterJobs = 107;
        for (size_t i = 0;
             const DxxDecoderDescription& kind :
             {DxxDecoderDescription{.profile = private_device::kEncoders, .width = kMessageJobs},
              {.profile = private_device::kEncoders, .width = kRegisterJobs},
              {.profile = private_device::kCompute},
              {.profile = private_device::kShaderTests}}) {
            Ticket& channel = channels_[i++];
            const DxxDecoderArguments decoder{.description = kind, .config = {}};
            EXPECT_EQ(dx11_.Call(&Table::CreateDecoder, &decoder, &channel), kOk);
            Add("channel " + std::to_string(i),
                [this, &channel] { dx11_.Call(&Table::DestroyDecoder, &channel); });
        }
    }

    /// Uses each object once. Calls may fail, as objects are missing, but must not crash.
    void Step() override {
        const DxxFrameArguments frame{&view_};
        dx11_.Call(&Table::DecoderBeginFrame, &handle_, &frame);
        decoder_.Execute(decoder_.Fill(Picture().buffers));
        dx11_.Call(&Table::DecoderEndFrame, &handle_);
        player_.Show();
        if (encoder_ && !IsGone("video")) encoder_->Encode(player_.video);
        if (encoder_ && !IsGone("device")) encoder_->Take();
        for (const Ticket& channel : channels_) OpenJob(channel);
    }

private:
    /// Opens a job on the channel. Whether a channel of another kind accepts it doesn't matter here.
    void OpenJob(const Ticket& channel) {
        // The commands that open a job by messages, and by registers.
        constexpr std::array<uint32_t, 2> kOpen{4, 101};
        for (const uint32_t number : kOpen) {
            std::array<uint32_t, 64> record{number};
            const struct {
                void* record;
                const uint32_t* slices;
            } input{record.data(), record.data()};
            constexpr uint32_t kAnyFunction = 1;  // channels for engine jobs ignore it
            const DxxDecoderExtension command{.function = kAnyFunction,
                                              .input = &input,
                                              .inputSize = sizeof input,
                                              .output = record.data(),
                                              .outputSize = sizeof record};
            dx11_.Call(&Table::DecoderExtension, &channel, &command);
        }
    }

    sim::Testbed bed_;
    sim::Dx11Device& dx11_ = bed_.OpenDx11();
    Player player_{dx11_};
    sim::VideoDecoder decoder_{dx11_, MainClip().stream, Picture().width, Picture().height};
    const Ticket handle_{decoder_.Handle()};
    const sim::SurfaceHandle target_ = dx11_.CreateSurface(
        {.width = Picture().width, .height = Picture().height, .use = sim::Use::DecodeTarget});
    std::optional<sim::VideoEncoder> encoder_{std::in_place, dx11_,
                                              sim::VideoEncoder::Properties{.width = 64, .height = 64}};
    Ticket view_ = Ticket::None;
    std::array<Ticket, 4> channels_{};
};

TEST(Direct3D11ObjectLifetimes, AllKindsOfObjectsMayBeDestroyedInRandomOrder) {
    for (const char* multiThread : {"0", "1"}) {
        const sim::HostDescription description{.chip = sim::kChip143,
                                               .settings = {{"EnableMTDecoder", multiThread}}};
        DestroyInRandomOrders([&] { return std::make_unique<EverythingScene>(description); }, /*steps=*/2,
                              /*orders=*/25);
    }
}

/// Each callback is refused once, early or late in the life of a decoder and a video processor.
TEST(Direct3D11ObjectLifetimes, NothingCrashesWhenTheHostRefusesAnyCallbackOnce) {
    using enum sim::Callback;
    for (const sim::Callback callback :
         {DxxEscape,           DxxQueryDeviceState,    DxxAllocateMemory,       DxxFreeMemory,
          DxxCreateResource,   DxxDestroyResource,     DxxLockAllocation,       DxxUnlockAllocation,
          DxxCreateContext,    DxxDestroyContext,      DxxReleaseCommandBuffer, DxxPrepareCommandBuffer,
          DxxGetCommandBuffer, DxxCommitCommandBuffer, DxxAddAllocationRef,     DxxBlt,
          DxxColorFill,        DxxQueryContext,        DxxMakeResident,         DxxEvict,
          DxxCreateSyncObject, DxxSignalSyncObject,    DxxWaitSyncObject,       DxxDestroySyncObject,
          DxxRegisterEngine,   DxxUnregisterEngine,    DxxSendEngineValues}) {
        for (const int after : {0, 5, 50, 500}) {  // successful calls before the refused one
            SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
            // One of the cases has an older GPU.
            sim::Testbed bed({.chip = after % 2 == 0 ? sim::kChip143 : sim::kChip130});
            // the host itself causes a leak if it refuses to release something
            bed.onProblem = [](const std::string&) {};
            bed.faults.Fail(callback, /*times=*/1, after);
            sim::Dx11Device& dx11 = bed.OpenDx11();
            if (dx11) {
                sim::VideoDecoder decoder(dx11, MainClip().stream, Picture().width, Picture().height);
                const sim::SurfaceHandle target = dx11.CreateSurface(
                    {.width = Picture().width, .height = Picture().height, .use = sim::Use::DecodeTarget});
                if (decoder && target) decoder.Decode(target, Picture().buffers);
                Player player(dx11);
                player.Show();
                player.Show();
            }
            bed.CloseDx11(dx11);
        }
    }
}

/// The video is a grey of 180. `Hold` delays the GPU's work, so that frames are composed while earlier ones
/// are pending.
TEST(Direct3D11ObjectLifetimes, VideoProcessorShowsTheSameFrameOnABusyGpu) {
    sim::Testbed bed;
    Player player(bed.OpenDx11());
    const auto paint = [&](uint8_t value) {
        for (uint32_t row = 0; row < 64; ++row)
            std::ranges::fill(player.dx11.View(player.video).Row(0, row), std::byte{value});
        for (uint32_t row = 0; row < 32; ++row)
            std::ranges::fill(player.dx11.View(player.video).Row(1, row), std::byte{128});
    };
    const auto shown = [&] {
        const auto row = player.dx11.View(player.screen).Row(0, 20);
        return std::vector(row.begin(), row.end());
    };
    paint(180);
    // Shown alone, and then as two streams.
    ASSERT_EQ(player.Show(), kOk);
    ASSERT_EQ(player.Show(), kOk);
    const auto expected = shown();
    // Clear the output, so that the old frame isn't taken for a new one.
    for (uint32_t row = 0; row < 64; ++row)
        std::ranges::fill(player.dx11.View(player.screen).Row(0, row), std::byte{});
    bed.gpu.Hold();
    // An even number of frames, so that the last one has two streams, as expected.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(player.Show(), kOk);
    bed.gpu.Release();
    EXPECT_EQ(shown(), expected);
}

TEST(Direct3D11ObjectLifetimes, VideoProcessorsMayBeDestroyedOnSeveralThreads) {
    sim::Testbed bed({.chip = sim::kChip146});
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&bed, i] {
            for (int round = 0; round < 3; ++round) {
                sim::Dx11Device& dx11 = bed.OpenDx11();
                Player player(dx11);
                EXPECT_EQ(player.Show(), kOk);
                // Every second processor is destroyed before its device is closed, and then shows nothing.
                if ((i + round) % 2 == 0) dx11.Call(&Table::DestroyProcessor, &player.processor);
                EXPECT_EQ(player.Show() == kOk, (i + round) % 2 != 0);
                bed.CloseDx11(dx11);
            }
        });
    }
}

}  // namespace
}  // namespace mmd::dxx_lifetimes_test
