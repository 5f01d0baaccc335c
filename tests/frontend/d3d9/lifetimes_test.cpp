#include "support/lifetimes.h"

#include <array>
#include <gtest/gtest.h>
#include <thread>
#include <utility>
#include <vector>

#include "frontend/host_result.h"
#include "mmd/event_records.h"
#include "mmd/extension_records.h"
#include "mmd/overlay_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/video_decoder.h"
#include "simulator/player/video_encoder.h"
#include "support/main_film.h"

namespace mmd::lifetimes_test {
namespace {

using namespace host_result;
using enum DeviceEntry;

const sim::Clip::Picture& Picture() { return MainClip().pictures[0]; }

sim::SurfaceHandle CreateTarget(sim::Dx9Device& dx9) {
    return dx9.CreateSurface(
        {.width = Picture().width, .height = Picture().height, .use = sim::Use::DecodeTarget});
}

/// The objects of an application, which a test destroys in each order while the application goes on (`Step`).
/// What needs a destroyed object must fail cleanly. `Add` takes an object's name and how it is destroyed, and
/// `IsGone` says whether that has happened. `DestroyInEveryOrder` begins to destroy after each number of
/// steps from 0 to `steps`.
class Dx9Scene : public Scene {
protected:
    explicit Dx9Scene(const sim::HostDescription& description = {}) : bed_(description) {
        Add("adapter", [this] { bed_.CloseAdapter(adapter_); });
        Add("device", [this] { dx9_.CloseLibrary(); });
    }

    sim::Testbed bed_;
    AdapterCore* const adapter_ = bed_.OpenAdapter();
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    /// Hosts may still pass this pointer after the device is destroyed.
    GpuDevice* const device_ = dx9_.Library();
};

/// An application that decodes the same picture again and again.
class DecodingScene : public Dx9Scene {
public:
    explicit DecodingScene(const sim::HostDescription& description) : Dx9Scene(description) {
        Add("decoder", [this] { EXPECT_EQ(DestroyDecoder(), IsGone("device") ? kFailed : kOk); });
        Add("target", [this] { dx9_.DestroySurface(target_); });
    }

    /// A picture takes three steps, so that objects are also destroyed in the middle of it.
    void Step() override {
        const bool isDead = IsGone("device") || IsGone("decoder");
        EXPECT_TRUE(!isDead || DestroyDecoder() == kFailed) << "a second time";
        enum { kBegin, kExecute, kEnd, kSteps };
        switch (step_++ % kSteps) {
            case kBegin: {
                if (!IsGone("target")) {
                    HostDecodeTarget target{decoder_.Handle(), target_.resource};
                    EXPECT_EQ(dx9_.Call<SetDecodeRenderTarget>(target), isDead ? kFailed : kOk);
                }
                HostDecodeFrame frame{decoder_.Handle()};
                EXPECT_EQ(dx9_.Call<DecodeBeginFrame>(frame), isDead ? kFailed : kOk);
                break;
            }
            case kExecute:
                executed_ = decoder_.Execute(decoder_.Fill(Picture().buffers));
                EXPECT_TRUE(executed_ == (isDead ? kFailed : kOk) || IsGone("target"));
                break;
            case kEnd:
                // Without its target, a picture that was executed can't be submitted. Hosts get the code
                // `kStillDrawing` for that.
                EXPECT_EQ(decoder_.End(), isDead                                 ? kFailed
                                          : IsGone("target") && executed_ == kOk ? kStillDrawing
                                                                                 : kOk);
                break;
        }
    }

private:
    uint32_t DestroyDecoder() { return dx9_.Call<DestroyDecodeDevice>(decoder_.Handle()); }

    sim::VideoDecoder decoder_{dx9_, MainClip().stream, Picture().width, Picture().height};
    const sim::SurfaceHandle target_ = CreateTarget(dx9_);
    uint32_t executed_ = kFailed;
    int step_ = 0;
};

/// An application whose pictures the host fills, copies and locks.
class PictureScene : public Dx9Scene {
public:
    PictureScene() {
        Add("source", [this] { dx9_.DestroySurface(source_); });
        Add("copy", [this] { dx9_.DestroySurface(copy_); });
    }

    /// The host uses the library's tickets also after their surfaces are destroyed.
    void Step() override {
        const MmdllEntryTable& entries = bed_.Entries();
        const HostRect whole{0, 0, 64, 64};
        const HostBltRequest request{
            .sourceRect = whole, .source = tickets_[0], .destinationRect = whole, .destination = tickets_[1]};
        HostRequestResult result;
        entries.BltSurface(device_, &request, &result);
        for (const auto& [name, ticket] : {std::pair("source", tickets_[0]), {"copy", tickets_[1]}}) {
            HostLockArguments lock;
            const uint32_t locked = entries.LockSurface(device_, ticket, &lock);
            const bool isDead = IsGone("device") || IsGone(name);
            EXPECT_TRUE(locked == kFailed || !isDead) << "a destroyed surface can't be locked";
            entries.UnlockSurface(device_, ticket, &lock);
            entries.SetSurfaceSize(device_, ticket, /*size=*/1000);
        }
    }

private:
    sim::SurfaceHandle Create() {
        return dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888});
    }

    const sim::SurfaceHandle source_ = Create(), copy_ = Create();
    const std::array<Ticket, 2> tickets_{dx9_.Facts(source_).library, dx9_.Facts(copy_).library};
};

/// An application that shows pictures on an overlay. `isMirrored`: also on the underlay, a plane below the
/// desktop, which the user can switch on in the detailed control panel.
class OverlayScene : public Dx9Scene {
public:
    explicit OverlayScene(bool isMirrored)
        : Dx9Scene({.displays = {{320, 200, 32, 60, false}},
                    .settings = {{"QMXNextVideoSettings_NA", "1"}}}) {  // has the detailed control panel
        constexpr uint32_t kVideoSettings = 2;                          // the event for the user's choices
        const HostVideoSettings choices{.underlayMode = isMirrored};
        bed_.Entries().PostEvent(device_, kVideoSettings, &choices);
        Add("picture", [this] { dx9_.DestroySurface(picture_); });
        Add("overlay", [this] { EXPECT_EQ(Destroy(), IsGone("device") ? kFailed : kOk); });
        EXPECT_EQ(dx9_.Call<CreateOverlay>(create_), kOk);
    }

    void Step() override {
        const bool isDead = IsGone("device") || IsGone("overlay");
        const uint32_t refused = IsGone("device") ? kFailed : kInvalidArgument;
        EXPECT_TRUE(!isDead || Destroy() == refused) << "a second time";
        if (isDead || !IsGone("picture")) {  // a host passes existing surfaces only
            const uint32_t expected = isDead ? refused : kOk;
            HostUpdateOverlayRequest move{.overlay = create_.overlay, .picture = create_.picture};
            HostFlipOverlayRequest flip{.overlay = create_.overlay, .resource = picture_.resource};
            EXPECT_EQ(dx9_.Call<UpdateOverlay>(move), expected);
            EXPECT_EQ(dx9_.Call<FlipOverlay>(flip), expected);
        }
        // The display shows the overlay exactly as long as it exists.
        const bool isShown = bed_.displays.Get(dx9_.GraphicsStream()).overlay != 0;
        EXPECT_EQ(isShown, !isDead);
    }

private:
    uint32_t Destroy() { return dx9_.Call<DestroyOverlay>(HostDestroyOverlayRequest{create_.overlay}); }

    const sim::SurfaceHandle picture_ =
        dx9_.CreateSurface({.width = 64, .height = 32, .format = sim::kXrgb8888, .use = sim::Use::Overlay});
    HostCreateOverlayRequest create_{
        .picture = {.resource = picture_.resource, .destination = {5, 5, 69, 37}, .source = {0, 0, 64, 32}}};
};

/// A player that shows a picture in its window.
class ProcessorScene : public Dx9Scene {
public:
    ProcessorScene() {
        Add("processor", [this] { EXPECT_EQ(Destroy(), IsGone("device") ? kInvalidArgument : kOk); });
        Add("window", [this] { dx9_.DestroySurface(window_); });
        HostExtensionRequest request{.guid = &processor::kProgressive};
        EXPECT_EQ(dx9_.Call<CreateExtensionDevice>(request), kOk);
        extension_ = request.extension;
        HostExtensionTarget target{extension_, window_.resource};
        EXPECT_EQ(dx9_.Call<ExtensionSetRenderTarget>(target), kOk);
    }

    void Step() override {
        constexpr HostRect kWhole{0, 0, 64, 64};
        const HostVideoSample sample{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = picture_.resource,
                                     .source = kWhole,
                                     .destination = kWhole};
        HostExtensionBlit blit{
            .extension = extension_, .target = kWhole, .samples = &sample, .sampleCount = 1};
        const bool works = !IsGone("device") && !IsGone("processor") && !IsGone("window");
        EXPECT_EQ(dx9_.Call<ExtensionExecute>(blit) == kOk, works);
    }

private:
    uint32_t Destroy() { return dx9_.Call<DestroyExtensionDevice>(extension_); }

    const sim::SurfaceHandle window_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888});
    const sim::SurfaceHandle picture_ = dx9_.CreateSurface({.width = 64, .height = 64});
    HostHandle extension_ = 0;
};

TEST(Direct3D9Lifetimes, VideoProcessorDeviceAndWindowCanBeDestroyedInAnyOrder) {
    DestroyInEveryOrder([] { return std::make_unique<ProcessorScene>(); }, /*steps=*/1);
}

/// An application that encodes the same picture again and again.
class EncodingScene : public Dx9Scene {
public:
    EncodingScene() {
        Add("encoder", [this] {
            const uint32_t result = dx9_.Call<DestroyExtensionDevice>(encoder_.Extension());
            EXPECT_EQ(result, IsGone("device") ? kInvalidArgument : kOk);
        });
        Add("source", [this] { dx9_.DestroySurface(source_); });
    }

    void Step() override {
        const bool works = !IsGone("device") && !IsGone("encoder");
        if (!IsGone("source")) {  // a host passes existing surfaces only
            EXPECT_EQ(encoder_.Encode(source_) == kOk, works);
        }
        if (works) encoder_.Take();  // encoded data of this or an earlier step
    }

private:
    sim::VideoEncoder encoder_{dx9_, {.width = 64, .height = 64}};
    const sim::SurfaceHandle source_ = dx9_.CreateSurface({.width = 64, .height = 64});
};

TEST(Direct3D9Lifetimes, EncoderDeviceAndSourceCanBeDestroyedInAnyOrder) {
    DestroyInEveryOrder([] { return std::make_unique<EncodingScene>(); }, /*steps=*/2);
}

TEST(Direct3D9Lifetimes, DecoderDeviceAndTargetCanBeDestroyedInAnyOrder) {
    for (const char* multiThread : {"0", "1"}) {  // whether a thread in the background creates decoders
        const sim::HostDescription description{.settings = {{"EnableDx9MTDecoder", multiThread}}};
        DestroyInEveryOrder([&] { return std::make_unique<DecodingScene>(description); }, /*steps=*/3);
    }
}

TEST(Direct3D9Lifetimes, OverlayDeviceAndPictureCanBeDestroyedInAnyOrder) {
    for (const bool isMirrored : {false, true}) {
        DestroyInEveryOrder([&] { return std::make_unique<OverlayScene>(isMirrored); }, /*steps=*/2);
    }
}

TEST(Direct3D9Lifetimes, SurfacesAndDeviceCanBeDestroyedInAnyOrder) {
    DestroyInEveryOrder([] { return std::make_unique<PictureScene>(); }, /*steps=*/1);
}

TEST(Direct3D9Lifetimes, DevicesCanBeDestroyedOnDifferentThreadsWhileDecoding) {
    for (const char* multiThread : {"0", "1"}) {  // whether a thread in the background creates decoders
        sim::Testbed bed({.settings = {{"EnableDx9MTDecoder", multiThread}}});
        AdapterCore* const adapter = bed.OpenAdapter();
        std::vector<sim::Dx9Device*> devices;
        for (int i = 0; i < 4; ++i) devices.push_back(&bed.OpenDx9());
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < devices.size(); ++i) {
            threads.emplace_back([&, i] {
                sim::Dx9Device& dx9 = *devices[i];
                sim::VideoDecoder decoder(dx9, MainClip().stream, Picture().width, Picture().height);
                const sim::SurfaceHandle target = CreateTarget(dx9);
                if (i == 0) bed.CloseAdapter(adapter);
                EXPECT_EQ(decoder.Begin(target), kOk);
                EXPECT_EQ(decoder.Execute(decoder.Fill(Picture().buffers)), kOk);
                // While the picture is open, the thread loses its device or the target. If only the target is
                // gone, the picture fails with `kStillDrawing`, as hosts get it for each picture that fails.
                const bool losesDevice = i % 2 != 0;
                losesDevice ? dx9.CloseLibrary() : dx9.DestroySurface(target);
                EXPECT_EQ(decoder.End(), losesDevice ? kFailed : kStillDrawing);
            });
        }
    }
}

/// Each callback is refused once, early or late in the life of a decoder.
TEST(Direct3D9Lifetimes, DecodingSurvivesEachFailingHostCallback) {
    using enum sim::Callback;
    for (const sim::Callback callback : {DeviceFromHandle,
                                         CreateResource,
                                         DestroyResource,
                                         LockAllocation,
                                         UnlockAllocation,
                                         ColorFill,
                                         Blt,
                                         QueryAllocationInfo,
                                         CreateContext,
                                         CreateContextEx,
                                         DestroyContext,
                                         CreateObject,
                                         DestroyObject,
                                         AcquireObject,
                                         ReleaseObject,
                                         Escape,
                                         GetStateWord,
                                         AcquireCommandBuffer,
                                         CommitCommandBuffer,
                                         CreateSyncObject,
                                         DestroySyncObject,
                                         ReleaseCommandBuffer,
                                         LockAllocationEx,
                                         AddAllocationRef,
                                         AddAllocationRefEx,
                                         AddAllocationRefEx2,
                                         QueryContextInfo,
                                         SetAllocationProperty}) {
        for (const int after : {0, 5, 50, 500}) {  // calls that succeed before
            SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
            sim::Testbed bed;
            // the host itself causes a leak if it refuses to release something
            bed.onProblem = [](const std::string&) {};
            bed.faults.Fail(callback, /*times=*/1, /*after=*/after);
            // Decodes a picture, if device and decoder could be created. Nothing may crash.
            sim::Dx9Device& dx9 = bed.OpenDx9();
            if (dx9) {
                sim::VideoDecoder decoder(dx9, MainClip().stream, Picture().width, Picture().height);
                if (decoder) decoder.Decode(CreateTarget(dx9), Picture().buffers);
            }
            bed.CloseDx9(dx9);
        }
    }
}

}  // namespace
}  // namespace mmd::lifetimes_test
