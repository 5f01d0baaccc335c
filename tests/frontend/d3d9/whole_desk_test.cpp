#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "encode/newer/settings/hevc_properties.h"
#include "frontend/d3d9/command_devices.h"
#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/compute_command.h"
#include "frontend/host_result.h"
#include "mmd/overlay_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_decoder.h"
#include "simulator/player/video_encoder.h"
#include "support/compute_call.h"
#include "support/lifetimes.h"
#include "support/main_film.h"

namespace mmd::whole_desk_test {
namespace {

using namespace host_result;
using enum DeviceEntry;

// A `Scene` is an application whose objects a test destroys in many orders, with a `Step` of the
// application's work after each. `Add` takes an object's name and how it is destroyed, and `IsGone` says
// whether that has happened.

/// Commands of the compute runtime.
constexpr uint32_t kCreateContext = 0x40000, kReleaseContext = 0x40003, kCreateQueue = 0x50000,
                   kReleaseQueue = 0x50002, kCreateBuffer = 0x60000, kReleaseMemory = 0x60004,
                   kFinish = 0xC0001, kFillBuffer = 0xD0004, kFillImage = 0xD0009;

/// An application that uses the compute runtime through a private device of the library.
class Computer {
public:
    Computer(sim::Dx9Device& dx9, sim::SurfaceHandle picture) : picture_(picture) {
        Open(dx9);
        void* gpu = nullptr;
        ComputeDeviceList list{
            .platform = kComputePlatform, .type = ComputeDeviceList::kGpu, .entries = 1, .devices = &gpu};
        Send(list.kCommand, &list);
        // The arguments are those of the OpenCL calls with the same names. 0 stands for the usual properties
        // and flags, and where a pointer is optional.
        context = Make(kCreateContext, uint64_t{0}, /*devices=*/uint32_t{1}, &gpu, uint64_t{0}, uint64_t{0});
        queue = Make(kCreateQueue, context, gpu, uint64_t{0});
        buffer = Make(kCreateBuffer, context, uint64_t{0}, /*bytes=*/uint64_t{4096}, uint64_t{0});
        EXPECT_TRUE(context && queue && buffer);
        MakeImage();
        EXPECT_TRUE(image);
    }

    /// Opens an extension device on `dx9`, through which all further commands go.
    void Open(sim::Dx9Device& dx9) {
        dx9_ = &dx9;
        HostExtensionRequest request{.guid = &ComputeCommand::kGuid};
        EXPECT_EQ(dx9.Call<CreateExtensionDevice>(request), kOk);
        extension = request.extension;
    }
    /// Sends a command with its record, and the application's picture if it is about that.
    uint32_t Send(uint32_t command, void* arguments, bool hasPicture = false) {
        ComputeEnvelope envelope{.command = command, .arguments = arguments, .argumentSize = 64};
        const HostVideoSample sample{.resource = picture_.resource, .subresource = picture_.subresource};
        HostExtensionBlit blit{
            .extension = extension, .data = &envelope, .samples = &sample, .sampleCount = hasPicture};
        return dx9_->Call<ExtensionExecute>(blit);
    }
    /// Creates an object. Its handle, of 8 bytes, is in front of the parameters, and the status's address
    /// after them.
    template <typename... Parameters>
    void* Make(uint32_t command, Parameters... parameters) {
        int32_t status = 1;
        ComputeCall call(/*answerBytes=*/8, parameters..., &status);
        return Send(command, call.Block()) == kOk ? call.Answer<void*>() : nullptr;
    }
    /// Runs a command, and returns its status, which has 4 bytes in front of the parameters.
    template <typename... Parameters>
    int32_t Run(uint32_t command, Parameters... parameters) {
        ComputeCall call(/*answerBytes=*/4, parameters...);
        return Send(command, call.Block()) == kOk ? call.Answer<int32_t>() : -1;
    }
    void MakeImage() {
        ComputeStatus status{1};
        constexpr uint64_t kReadWrite = 1;  // kernels read and write the image
        ComputeSurfaceImage request{.context = context, .flags = kReadWrite, .status = &status};
        if (Send(request.kCommand, &request, /*hasPicture=*/true) == kOk) image = request.image;
    }
    /// Fills a buffer and the whole picture, and waits for the GPU. Returns whether all that succeeded.
    bool Fill() {
        const std::array<uint32_t, 4> color{0x3F800000, 0, 0, 0x3F800000};  // opaque red, as float
        const std::array<uint64_t, 3> start{}, all{64, 64, 1};
        // As in OpenCL, the last three arguments are for events, of which there are none.
        const int32_t filled = Run(kFillBuffer, queue, buffer, &color, uint64_t{4}, uint64_t{0},
                                   uint64_t{4096}, uint32_t{0}, uint64_t{0}, uint64_t{0});
        const int32_t drawn =
            Run(kFillImage, queue, image, &color, &start, &all, uint32_t{0}, uint64_t{0}, uint64_t{0});
        const int32_t done = Run(kFinish, queue);
        return filled == 0 && drawn == 0 && done == 0;
    }

    HostHandle extension = 0;
    void *context = nullptr, *queue = nullptr, *buffer = nullptr, *image = nullptr;

private:
    sim::Dx9Device* dx9_ = nullptr;
    const sim::SurfaceHandle picture_;
};

/// The objects of a compute application, which are released in any order.
class ComputeScene : public Scene {
public:
    ComputeScene() {
        Add("device", [this] {
            dx9_.CloseLibrary();
            app_.Open(neighbour_);  // the other device knows the handles, too
        });
        Add("picture", [this] { dx9_.DestroySurface(picture_); });
        Add("context", [this] { Release(kReleaseContext, app_.context); });
        Add("queue", [this] { Release(kReleaseQueue, app_.queue); });
        Add("image", [this] { Release(kReleaseMemory, app_.image); });
    }
    void Step() override {
        // The queue keeps the context alive.
        const bool works = !IsGone("device") && !IsGone("picture") && !IsGone("queue") && !IsGone("image");
        EXPECT_EQ(app_.Fill(), works);
    }

private:
    /// Releases an object twice. The second time it must fail, as the object isn't the application's any
    /// more.
    void Release(uint32_t command, void* object) {
        EXPECT_EQ(app_.Run(command, object) == 0, !IsGone("device"));
        EXPECT_NE(app_.Run(command, object), 0);
    }

    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    sim::Dx9Device& neighbour_ = bed_.OpenDx9();
    const sim::SurfaceHandle picture_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888});
    Computer app_{dx9_, picture_};
};

TEST(Direct3D9Lifetimes, ComputeObjectsCanBeDestroyedInAnyOrder) {
    DestroyInEveryOrder([] { return std::make_unique<ComputeScene>(); }, /*steps=*/1);
}

/// An application with everything at once that a Direct3D 9 host can create. Each step uses all of it. The
/// results don't matter, as most calls fail without the objects that they need: the library must only neither
/// crash nor misuse the host, which the test bed reports.
class Desk : public Scene {
public:
    explicit Desk(const sim::HostDescription& description) : bed_(description) {
        Add("adapter", [this] { bed_.CloseAdapter(adapter_); });
        Add("device", [this] { dx9_.CloseLibrary(); });
        Add("picture", [this] { dx9_.DestroySurface(picture_); });
        Add("film", [this] { dx9_.DestroySurface(film_); });
        Add("window", [this] { dx9_.DestroySurface(window_); });
        Add("target", [this] { dx9_.DestroySurface(target_); });
        Add("decoder", [this] { dx9_.Call<DestroyDecodeDevice>(decoder_.Handle()); });
        Add("overlay", [this] { dx9_.Call<DestroyOverlay>(HostDestroyOverlayRequest{overlay_}); });
        Add("encoder", [this] { dx9_.Call<DestroyExtensionDevice>(encoder_.Extension()); });
        Add("hevc", [this] { hevc_.reset(); });
        Add("compute", [this] { dx9_.Call<DestroyExtensionDevice>(computer_.extension); });
        for (const auto& [name, guid] : {std::pair("processor", &processor::kWithPrevious),
                                         {"composition", &CompositionCommand::kGuid},
                                         {"stabilization", &StabilizationCommand::kGuid},
                                         {"shaders", &ShaderTestCommand::kGuid}}) {
            HostExtensionRequest request{.guid = guid};
            EXPECT_EQ(dx9_.Call<CreateExtensionDevice>(request), kOk);
            extensions_.push_back(request.extension);
            Add(name,
                [this, extension = request.extension] { dx9_.Call<DestroyExtensionDevice>(extension); });
        }
        // The HEVC encoder and the overlay need some preparation.
        hevc_->Set(Hevc102Property::kWidth, 64);
        hevc_->Set(Hevc102Property::kHeight, 64);
        HostCreateOverlayRequest create{.picture = Shown()};
        EXPECT_EQ(dx9_.Call<CreateOverlay>(create), kOk);
        overlay_ = create.overlay;
    }

    void Step() override {
        // A host passes existing surfaces only.
        if (!IsGone("target")) decoder_.Begin(target_);
        decoder_.Execute(decoder_.Fill(MainClip().pictures[0].buffers));
        decoder_.End();
        // Moves the overlay, and shows the next picture on it.
        if (!IsGone("picture")) {
            dx9_.Call<UpdateOverlay>(HostUpdateOverlayRequest{.overlay = overlay_, .picture = Shown()});
            dx9_.Call<FlipOverlay>(
                HostFlipOverlayRequest{.overlay = overlay_, .resource = picture_.resource});
        }
        // Encodes a picture with both encoders.
        if (!IsGone("film")) {
            encoder_.Encode(film_);
            if (!IsGone("device") && !IsGone("encoder")) encoder_.Take();
            if (hevc_) hevc_->SetSurface(Hevc102Property::kInputPicture, film_);
        }
        if (hevc_) {
            hevc_->Encode();
            if (!IsGone("device")) hevc_->Poll();
        }
        computer_.Fill();
        Compose();
        for (const HostHandle extension : extensions_) Blit(extension);
    }

private:
    HostOverlayPicture Shown() const {
        return {.resource = picture_.resource, .destination = {5, 5, 69, 69}, .source = {0, 0, 64, 64}};
    }
    /// Sends the same request to a video processor or a private device, each of which reads other parts of
    /// it.
    void Blit(HostHandle extension) {
        constexpr HostRect kWhole{0, 0, 64, 64};
        if (!IsGone("window"))
            dx9_.Call<ExtensionSetRenderTarget>(HostExtensionTarget{extension, window_.resource});
        if (IsGone("film")) return;
        std::array<uint32_t, 64> words{};
        const HostVideoSample sample{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                     .resource = film_.resource,
                                     .source = kWhole,
                                     .destination = kWhole};
        const std::array samples{sample, sample, sample};
        dx9_.Call<ExtensionExecute>(HostExtensionBlit{.extension = extension,
                                                      .target = kWhole,
                                                      .function = 1,
                                                      .data = words.data(),
                                                      .samples = samples.data(),
                                                      .sampleCount = uint32_t(samples.size())});
    }
    /// Composes a frame with the video on the window.
    void Compose() {
        using enum CompositionFunction;
        CompositionCall call;
        const auto run = [&](CompositionFunction function, const auto& record, sim::SurfaceHandle surface) {
            call.function = function;
            std::memcpy(call.record.data(), &record, sizeof(record));
            const HostVideoSample sample{.resource = surface.resource, .subresource = surface.subresource};
            dx9_.Call<ExtensionExecute>(HostExtensionBlit{.extension = extensions_[kComposition],
                                                          .data = &call,
                                                          .samples = &sample,
                                                          .sampleCount = surface ? 1u : 0u});
        };
        if (!isOpen_) run(Open, CompositionOpening{.flags = CompositionOpening::kDrawsToHostSurfaces}, {});
        isOpen_ = true;
        if (!IsGone("window"))
            run(SetOutput, CompositionOutput{.target = {0, 0, 64, 64}, .surface = 1}, window_);
        CompositionStreams streams;
        streams.count = 1;
        streams.views[0][0].surface = 1;
        streams.views[0][0].source = streams.views[0][0].destination = {0, 0, 64, 64};
        if (!IsGone("film")) run(SetStreams, streams, film_);
        run(CompositionFunction::Blt, CompositionRequest{}, {});
    }

    static constexpr size_t kComposition = 1;  // index in `extensions_`

    sim::Testbed bed_;
    AdapterCore* const adapter_ = bed_.OpenAdapter();
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    const sim::SurfaceHandle picture_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888, .use = sim::Use::Overlay});
    const sim::SurfaceHandle film_ = dx9_.CreateSurface({.width = 64, .height = 64});
    const sim::SurfaceHandle window_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888});
    const sim::SurfaceHandle target_ = dx9_.CreateSurface({.width = MainClip().pictures[0].width,
                                                           .height = MainClip().pictures[0].height,
                                                           .use = sim::Use::DecodeTarget});
    sim::VideoDecoder decoder_{dx9_, MainClip().stream, MainClip().pictures[0].width,
                               MainClip().pictures[0].height};
    sim::VideoEncoder encoder_{dx9_, {.width = 64, .height = 64}};
    std::optional<sim::PropertyEncoder> hevc_{std::in_place, dx9_, sim::PropertyEncoder::Interface::Hevc};
    Computer computer_{dx9_, window_};
    std::vector<HostHandle> extensions_;
    Ticket overlay_ = Ticket::None;
    bool isOpen_ = false;
};

TEST(Direct3D9Lifetimes, AllKindsOfObjectsCanBeDestroyedInRandomOrder) {
    for (const char* multiThread : {"0", "1"}) {  // whether a thread in the background creates decoders
        const sim::HostDescription description{.chip = sim::kChip130,
                                               .displays = {{320, 200, 32, 60, false}},
                                               .settings = {{"EnableDx9MTDecoder", multiThread}}};
        DestroyInRandomOrders([&] { return std::make_unique<Desk>(description); }, /*steps=*/2,
                              /*orders=*/40);
    }
}

}  // namespace
}  // namespace mmd::whole_desk_test
