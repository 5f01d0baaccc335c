#include "frontend/d3d11/dxx_command.h"

#include <algorithm>
#include <iterator>

#include "compute/application_calls.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/sharing.h"
#include "encode/framework/interface_handler.h"
#include "frontend/compute_devices.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"
#include "frontend/d3d11/message_jobs.h"
#include "frontend/d3d11/register_jobs.h"
#include "frontend/host_result.h"
#include "frontend/shader_test.h"
#include "services/trace.h"

namespace mmd {
namespace {

using namespace host_result;

constexpr Guid kCommandProfiles[] = {private_device::kEncoders, private_device::kEncoderLibraries,
                                     private_device::kCompute, private_device::kShaderTests};

/// Runs single steps of video processing for tools that test the GPU's shaders (mmd/video_jobs.h).
class DxxShaderTestCommand final : public DxxCommand {
public:
    using DxxCommand::DxxCommand;

    uint32_t Execute(const DxxDecoderExtension& command) override {
        const std::vector<VideoSurface*> surfaces = SurfacesOf(command, /*slices=*/nullptr);
        const ShaderTestWords words{
            .data = command.input,
            .bytes = command.input ? command.inputSize : 0,
            .answers = {static_cast<std::byte*>(command.output), command.output ? command.outputSize : 0}};
        std::vector<ResidentSurface> used;
        for (VideoSurface* const surface : surfaces)
            if (surface) used.push_back({.surface = static_cast<DxxVideoSurface*>(surface), .slices = 1});
        const ResidencyScope resident(device_.Residency(), EngineKind::Graphics, used);
        return RepeatVideoJob(device_, command.function, surfaces, words) ? kOk : kFailed;
    }
    uint32_t ErrorWithoutCommand() const override { return kFailed; }
    uint32_t ResultOfDecoding() const override { return kFailed; }
};

/// Passes compute commands on (mmd/compute_records.h), which several threads may send at the same time.
class DxxComputeCommand final : public DxxCommand {
public:
    explicit DxxComputeCommand(DxxDevice& device) : DxxCommand(device), calls_(GetTicket(), device) {}

    uint32_t Execute(const DxxDecoderExtension& command) override {
        return compute::ApplicationCalls::Run(kFailed, [&] { return Run(command); });
    }
    uint32_t ErrorWithoutCommand() const override { return kInvalidArgument; }
    /// Returns true, so that a device that ends destroys this object before those that commands use. The
    /// application's threads may still run commands then, and the destructor waits until these are done.
    bool MustEndFirst() const override { return true; }

private:
    uint32_t Run(const DxxDecoderExtension& command);
    uint32_t MakeImage(ComputeSurfaceImage& request, const DxxDecoderExtension& command) const;

    compute::ApplicationCalls calls_;
};

/// Runs the commands that `compute::Dispatch` doesn't know, as they need the host's device or surfaces, and
/// passes all others to it. `command.output` is the command's record, which also gets the answer.
uint32_t DxxComputeCommand::Run(const DxxDecoderExtension& command) {
    // Applications also send these. What they want isn't known; the commands succeed and do nothing.
    constexpr uint32_t kIgnored[] = {0x3E80001, 0x3E80004, 0x3E80005, 0x3E80006};
    if (std::ranges::find(kIgnored, command.function) != std::end(kIgnored)) return kOk;
    if (!command.output) return kInvalidArgument;
    const auto has = [&](size_t bytes) { return command.outputSize >= bytes; };
    switch (command.function) {
        // Both lists have the same single GPU. Applications that begin with a media adapter ask for the
        // second.
        case ComputeDeviceList::kCommand:
            if (!has(sizeof(ComputeDeviceList))) return kInvalidArgument;
            ListComputeDevices(device_, *static_cast<ComputeDeviceList*>(command.output));
            return kOk;
        case ComputeAdapterDeviceList::kDx11Command:
            if (!has(sizeof(ComputeAdapterDeviceList))) return kInvalidArgument;
            ListComputeDevices(device_, *static_cast<ComputeAdapterDeviceList*>(command.output));
            return kOk;
        case ComputeSurfaceImage::kDx11Command:
            if (!has(sizeof(ComputeSurfaceImage))) return kInvalidArgument;
            return MakeImage(*static_cast<ComputeSurfaceImage*>(command.output), command);
        default: return compute::Dispatch(&device_, command.function, command.output) ? kOk : kFailed;
    }
}

/// Makes an image of the command's only resource, which the application releases. The command only fails if
/// there isn't exactly one resource. `request.status`, which may be null, gets all other errors.
uint32_t DxxComputeCommand::MakeImage(ComputeSurfaceImage& request,
                                      const DxxDecoderExtension& command) const {
    constexpr ComputeStatus kNotOneResource = ComputeStatus::InvalidD3d11Resource;
    if (command.resourceCount != 1 || !command.resources) {
        if (request.status) *request.status = kNotOneResource;
        return kFailed;
    }
    auto* const surface = static_cast<DxxVideoSurface*>(SurfacesOf(command, &request.plane)[0]);
    compute::Result<compute::MemObject> image = compute::CreateMemFromD3D11Resource(
        compute::Resolve<compute::Context>(static_cast<compute::Object*>(request.context)), surface,
        surface ? surface->Resource() : 0);
    if (request.status) *request.status = image.status;
    request.image = image.object.GiveToApplication();
    return kOk;
}

/// Passes commands to an encoder's interface (mmd/encoder_records.h).
class DxxEncoderInterfaceCommand final : public DxxCommand {
public:
    DxxEncoderInterfaceCommand(DxxDevice& device, std::unique_ptr<InterfaceHandler> encoder)
        : DxxCommand(device), encoder_(std::move(encoder)) {}

    uint32_t Execute(const DxxDecoderExtension& command) override {
        if (!command.input || command.inputSize < sizeof(EncodeInput)) return kUnexpected;
        const auto& input = *static_cast<const EncodeInput*>(command.input);
        if (!input.command) return kFailed;
        if (command.resourceCount != 0 && !input.slices) return kUnexpected;
        const std::vector<VideoSurface*> surfaces = SurfacesOf(command, input.slices);
        if (std::ranges::find(surfaces, nullptr) != surfaces.end()) return kFailed;
        return encoder_->Execute(ClientRecord(input.command), surfaces) ? kOk : kFailed;
    }
    uint32_t ErrorWithoutCommand() const override { return kUnexpected; }

private:
    const std::unique_ptr<InterfaceHandler> encoder_;
};

/// Creates the encoder interface with this number; null if there is none. Only Direct3D 11 has the first two,
/// by which applications run jobs on an engine with messages or register values of their own.
std::unique_ptr<InterfaceHandler> MakeEncoderInterface(DxxDevice& device, uint32_t interfaceId) {
    const auto kind = static_cast<EncoderInterface>(interfaceId);
    if (kind == EncoderInterface::Messages) return std::make_unique<MessageJobHandler>(device);
    if (kind == EncoderInterface::Registers) return std::make_unique<RegisterJobHandler>(device);
    return InterfaceHandler::Create(device, interfaceId);
}

}  // namespace

bool DxxCommand::IsCommand(const Guid& profile) {
    return std::ranges::find(kCommandProfiles, profile) != std::end(kCommandProfiles);
}

std::unique_ptr<DxxCommand> DxxCommand::Create(DxxDevice& device, const DxxDecoderDescription& description,
                                               uint32_t& result) {
    result = kOk;
    if (description.profile == private_device::kCompute) return std::make_unique<DxxComputeCommand>(device);
    if (description.profile == private_device::kShaderTests)
        return std::make_unique<DxxShaderTestCommand>(device);
    // With `kEncoders`, applications pass the number of an encoder interface as the width of the video.
    // `kEncoderLibraries` always means the interface that loads an encoder from a library of its own.
    constexpr auto kLibraryLoader = static_cast<uint32_t>(EncoderInterface::Libraries);
    const bool hasInterfaceNumber = description.profile == private_device::kEncoders;
    auto encoder = MakeEncoderInterface(device, hasInterfaceNumber ? description.width : kLibraryLoader);
    if (encoder) return std::make_unique<DxxEncoderInterfaceCommand>(device, std::move(encoder));
    TraceFailure(TraceCategory::Encoders);
    result = kFailed;
    return nullptr;
}

std::vector<VideoSurface*> DxxCommand::SurfacesOf(const DxxDecoderExtension& command,
                                                  const uint32_t* slices) const {
    std::vector<VideoSurface*> surfaces;
    for (uint32_t i = 0; command.resources && i < command.resourceCount; ++i) {
        auto* surface = FindAt<DxxVideoSurface>(command.resources[i]);
        if (surface && slices) surface = surface->Slice(slices[i]);
        surfaces.push_back(OfDevice(device_, surface));
    }
    return surfaces;
}

}  // namespace mmd
