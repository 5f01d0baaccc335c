#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "encode/hevc/kel_hevc_properties.h"
#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/shader_test_command.h"
#include "frontend/d3d9/stabilization_command.h"
#include "frontend/host_result.h"
#include "mmd/overlay_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_decoder.h"
#include "simulator/player/video_encoder.h"
#include "support/lifetimes.h"

namespace mmd::whole_desk_test {
namespace {

using namespace host_result;
using enum DeviceEntry;

const sim::Clip& Film() {
    static const sim::Clip film = sim::OpenClip("h264_main.h264");
    return film;
}

/// A desk on which everything runs at once that a Direct3D 9 host can make.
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
        hevc_->Set(KelHevcProperty::kPictureWidth, 64);
        hevc_->Set(KelHevcProperty::kPictureHeight, 64);
        HostCreateOverlayRequest create{.picture = Shown()};
        EXPECT_EQ(dx9_.Call<CreateOverlay>(create), kOk);
        overlay_ = create.overlay;
    }

    void Step() override {
        // The host knows which surfaces there are.
        if (!IsGone("target")) decoder_.Begin(target_);
        decoder_.Execute(decoder_.Fill(Film().pictures[0].buffers));
        decoder_.End();
        if (!IsGone("picture")) {
            dx9_.Call<UpdateOverlay>(HostUpdateOverlayRequest{.overlay = overlay_, .picture = Shown()});
            dx9_.Call<FlipOverlay>(
                HostFlipOverlayRequest{.overlay = overlay_, .resource = picture_.resource});
        }
        if (!IsGone("film")) {
            encoder_.Encode(film_);
            if (!IsGone("device") && !IsGone("encoder")) encoder_.Take();
            if (hevc_) hevc_->SetSurface(KelHevcProperty::kInputPicture, film_);
        }
        if (hevc_) {
            hevc_->Encode();
            if (!IsGone("device")) hevc_->Poll();
        }
        Compose();
        for (const HostHandle extension : extensions_) Blit(extension);
    }

private:
    HostOverlayPicture Shown() const {
        return {.resource = picture_.resource, .destination = {5, 5, 69, 69}, .source = {0, 0, 64, 64}};
    }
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
    void Compose() {
        using enum CompositionFunction;
        CompositionCall call;
        const auto run = [&](CompositionFunction function, const auto& record, sim::SurfaceHandle surface) {
            call.function = function;
            std::memcpy(call.record.data(), &record, sizeof(record));
            const HostVideoSample sample{.resource = surface.resource, .subresource = surface.subresource};
            dx9_.Call<ExtensionExecute>(HostExtensionBlit{.extension = extensions_[1],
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

    sim::Testbed bed_;
    AdapterCore* const adapter_ = bed_.OpenAdapter();
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    const sim::SurfaceHandle picture_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888, .use = sim::Use::Overlay});
    const sim::SurfaceHandle film_ = dx9_.CreateSurface({.width = 64, .height = 64});
    const sim::SurfaceHandle window_ =
        dx9_.CreateSurface({.width = 64, .height = 64, .format = sim::kXrgb8888});
    const sim::SurfaceHandle target_ = dx9_.CreateSurface({.width = Film().pictures[0].width,
                                                           .height = Film().pictures[0].height,
                                                           .use = sim::Use::DecodeTarget});
    sim::VideoDecoder decoder_{dx9_, Film().stream, Film().pictures[0].width, Film().pictures[0].height};
    sim::VideoEncoder encoder_{dx9_, {.width = 64, .height = 64}};
    std::optional<sim::PropertyEncoder> hevc_{std::in_place, dx9_, sim::PropertyEncoder::Interface::KelHevc};
    std::vector<HostHandle> extensions_;
    Ticket overlay_ = Ticket::None;
    bool isOpen_ = false;
};

TEST(Lifetimes, EverythingEndsInAnyOrder) {
    for (const char* multiThread : {"0", "1"}) {
        const sim::HostDescription description{.chip = sim::kChip130,
                                               .settings = {{"EnableDx9MTDecoder", multiThread}}};
        DestroyInRandomOrders([&] { return std::make_unique<Desk>(description); }, 2, 40);
    }
}

}  // namespace
}  // namespace mmd::whole_desk_test
