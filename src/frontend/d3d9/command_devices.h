#pragma once

#include <memory>
#include <optional>

#include "capability/queue_pause.h"
#include "encode/framework/interface_handler.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/private_devices.h"
#include "videoproc/jobs/command_op_runner.h"

namespace mmd {

/// The private device through which Direct3D 9 applications reach encoders (mmd/encoder_records.h). A blit
/// carries a command. Its first sample is the host's own; the others are surfaces that the command is about.
class EncoderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kEncoders;

    explicit EncoderCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Create(const HostExtensionRequest& request) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    std::unique_ptr<InterfaceHandler> encoder_;
    std::vector<VideoSurface*> surfaces_;  ///< of the present command
};

/// Takes commands of programs that choose which video features run, or ask which ones do
/// (mmd/capability_provider.h). The programs create it like a video processor, with the GUID `kGuid`.
class CapsProviderCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityProvider;

    explicit CapsProviderCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

/// Takes commands of programs that ask which video features would run on a computer that they describe
/// (mmd/system_description.h). The programs create it like a video processor, with the GUID `kGuid`.
class CapsReportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCapabilityReport;

    explicit CapsReportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    /// Returns 1 if features were predicted, else 0: no code of host_result.h.
    uint32_t Execute(const HostExtensionBlit& blit) override;
};

/// Tells programs that transcode which videos the GPU decodes for them (mmd/encode_support.h).
/// The programs create it like a video processor, with the GUID `kGuid`.
class EncodeSupportCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kEncodeSupport;

    explicit EncodeSupportCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t BeginFrame() override;
    uint32_t EndFrame(const HostExtensionFrame& frame) override;
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    /// From `BeginFrame` to `EndFrame`, no event of the host changes features: a frame's answers agree.
    std::optional<QueuePause> pause_;
};

/// Takes commands of tools that run single jobs of video processing (mmd/video_jobs.h). The tools create it
/// like a video processor, with the GUID `kGuid`.
class ShaderTestCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kShaderTests;

    explicit ShaderTestCommand(Dx9GpuDevice& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
};

/// Searches for motion, scales, and converts frame rates for applications that stabilise videos themselves
/// (mmd/steadying_records.h). They create it like a video processor, with the GUID `kGuid`.
class StabilizationCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kStabilization;

    explicit StabilizationCommand(Dx9GpuDevice& device);

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CommandOpRunner runner_;
};

}  // namespace mmd
