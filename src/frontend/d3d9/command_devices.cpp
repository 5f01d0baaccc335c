#include "frontend/d3d9/command_devices.h"

#include <cstring>

#include "capability/provider_requests.h"
#include "capability/queue_pause.h"
#include "capability/system_report.h"
#include "decode/encode_support.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"
#include "frontend/shader_test.h"
#include "module/adapter_core.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Answers a question with `query`, on a copy of the program's record, which may be unaligned.
template <typename Record, typename Source>
uint32_t AnswerQuestion(void* data, void (*query)(Source&, Record&), Source& source) {
    Record record;
    std::memcpy(&record, data, sizeof(record));
    query(source, record);
    std::memcpy(data, &record, sizeof(record));
    return host_result::kOk;
}

}  // namespace

uint32_t EncoderCommand::Create(const HostExtensionRequest& request) {
    // The device processes no video. Applications pass the number of an encoder interface as its width.
    const uint32_t interfaceId = request.video.width;
    encoder_ = InterfaceHandler::Create(Device(), interfaceId);
    if (!encoder_) TraceFailure(TraceCategory::Encoders);
    return encoder_ ? host_result::kOk : host_result::kFailed;
}

/// Passes the blit's command to the encoder, with the surfaces that the command is about. These are in all
/// samples but the first one, which is the host's own.
uint32_t EncoderCommand::Execute(const HostExtensionBlit& blit) {
    const ClientRecord command(blit.data);
    if (!command) return host_result::kFailed;
    surfaces_.clear();
    for (uint32_t i = 1; blit.samples && i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces_.push_back(Dx9VideoSurface::FindForGpu(Device(), sample.resource, sample.subresource));
        if (!surfaces_.back()) return host_result::kFailed;
    }
    return encoder_->Execute(command, surfaces_) ? host_result::kOk : host_result::kFailed;
}

/// Passes on the request of a program that chooses video features, or asks which ones run.
uint32_t CapsProviderCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kDone = 1;
    // On Direct3D 9 no video processor belongs to the request, so the program gets 0 as its number.
    return HandleCapabilityProviderRequest(blit.data, Device(), /*processor=*/0) == kDone
               ? host_result::kOk
               : host_result::kFailed;
}

/// Reports which features would run on the computer that the program describes. The video for which they
/// would run has the format of the blit's first surface.
uint32_t CapsReportCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kReported = 1, kNothing = 0;
    SystemReportRequest request;
    if (!blit.data) return kNothing;
    std::memcpy(&request, blit.data, sizeof(request));
    if (!request.system || !request.report) return kNothing;

    std::array<uint32_t, 2> header{};  // version and size; descriptions of other versions may end after these
    std::memcpy(header.data(), request.system, sizeof(header));
    const bool isKnown =
        header == std::array<uint32_t, 2>{SystemDescription::kVersion, sizeof(SystemDescription)};
    SystemReport report{.isRefused = 1};
    if (isKnown) {
        SystemDescription system;
        std::memcpy(&system, request.system, sizeof(system));
        // As only its format is read, the surface may lie in memory that the GPU can't access.
        const Dx9VideoSurface* const picture =
            blit.samples && blit.sampleCount != 0
                ? Dx9VideoSurface::FindForCpu(Device(), blit.samples[0].resource, blit.samples[0].subresource)
                : nullptr;
        report = PredictFeatures(system, picture ? picture->GetFormat() : SurfaceFormat::NV12, Device());
    }
    std::memcpy(request.report, &report, sizeof(report));
    return isKnown ? kReported : kNothing;
}

uint32_t EncodeSupportCommand::BeginFrame() {
    if (!pause_) pause_.emplace(Device());
    return host_result::kOk;
}

uint32_t EncodeSupportCommand::EndFrame(const HostExtensionFrame& /*frame*/) {
    pause_.reset();
    return host_result::kOk;
}

uint32_t EncodeSupportCommand::Execute(const HostExtensionBlit& blit) {
    if (!blit.data) return host_result::kOk;
    switch (static_cast<EncodeSupportQuestion>(blit.function)) {
        case EncodeSupportQuestion::Streams:  // which videos can the GPU decode?
            return AnswerQuestion(blit.data, QueryEncodeFeatureSupport, Device().Adapter().Quality());
        case EncodeSupportQuestion::Copies:  // can the CPU read copies of decoded pictures?
            return AnswerQuestion<EncodeCopySupport, GpuDevice>(blit.data, QueryCopySupport, Device());
    }
    return host_result::kFailed;
}

/// Runs the job `function` on the blit's surfaces. `repeat` is the address of the number of runs; 0: one run.
uint32_t ShaderTestCommand::Execute(const HostExtensionBlit& blit) {
    uint32_t repeats = 1;
    const uint64_t address = blit.repeat;
    if (address != 0) std::memcpy(&repeats, reinterpret_cast<const void*>(address), sizeof repeats);
    return RepeatVideoJob(Device(), blit.function, SurfacesOf(blit), {.data = blit.data}, repeats)
               ? host_result::kOk
               : host_result::kFailed;
}

StabilizationCommand::StabilizationCommand(Dx9GpuDevice& device) : ExtensionDevice(device), runner_(device) {}

uint32_t StabilizationCommand::Execute(const HostExtensionBlit& blit) {
    const QueuePause pause(Device());  // the host's events could change features during the step
    const Status status = runner_.Run(SteadyingStep{blit.function}, SurfacesOf(blit), blit.data);
    // Applications get the same code for every failure.
    return status == Status::Ok ? host_result::kOk : host_result::kOutOfMemory;
}

}  // namespace mmd
