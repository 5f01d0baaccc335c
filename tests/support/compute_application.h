#pragma once

#include <cstdint>
#include <gtest/gtest.h>

#include "mmd/compute_records.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/dx11_device.h"
#include "simulator/host/dx9_device.h"
#include "support/compute_call.h"

namespace mmd {

/// An application that uses the compute runtime on a device of either host, through the public interface
/// only. Several threads may share it.
class ComputeApplication {
public:
    explicit ComputeApplication(sim::Dx9Device& device) : dx9_(&device) {
        HostExtensionRequest request{.guid = &private_device::kCompute};
        EXPECT_EQ(device.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
        extension_ = request.extension;
    }
    explicit ComputeApplication(sim::Dx11Device& device) : dx11_(&device), table_(device.Table()) {
        const DxxDecoderArguments arguments{.description = {.profile = private_device::kCompute},
                                            .config = {}};
        EXPECT_EQ(device.Call(&DxxFunctionTable::CreateDecoder, &arguments, &channel_), 0u);
    }
    ComputeApplication(const ComputeApplication&) = delete;
    ComputeApplication& operator=(const ComputeApplication&) = delete;
    ~ComputeApplication() { Close(); }

    /// Ends the application's device for compute commands. Other threads may be in calls.
    void Close() {
        if (dx9_ && *dx9_) dx9_->Call<DeviceEntry::DestroyExtensionDevice>(extension_);
        if (dx11_ && *dx11_) dx11_->Call(&DxxFunctionTable::DestroyDecoder, &channel_);
    }

    /// Runs the command of this record, and returns the record with the library's answer.
    template <typename Record>
    Record Run(Record record) {
        EXPECT_TRUE(Send(record.kCommand, &record, sizeof(record)));
        return record;
    }
    /// Runs a command that returns a status.
    template <typename... Parameters>
    int32_t Call(uint32_t command, Parameters... parameters) {
        ComputeCall call(sizeof(int32_t), parameters...);
        return Send(command, call.Block(), ComputeCall::kBytes) ? call.Answer<int32_t>() : 1;
    }
    /// Runs a command that creates an object, and returns the object.
    template <typename... Parameters>
    void* Make(uint32_t command, Parameters... parameters) {
        int32_t status = 1;
        ComputeCall call(sizeof(void*), parameters..., &status);
        const bool isSent = Send(command, call.Block(), ComputeCall::kBytes);
        EXPECT_EQ(status, 0) << std::hex << command;
        return isSent ? call.Answer<void*>() : nullptr;
    }
    /// The runtime's object for the GPU.
    void* Gpu() {
        constexpr uint32_t kGpus = 4;
        void* gpu = nullptr;
        ComputeDeviceList list{.platform = 1, .type = kGpus, .entries = 1, .devices = &gpu};
        EXPECT_TRUE(Send(list.kCommand, &list, sizeof(list)));
        return gpu;
    }
    void* MakeContext() {
        constexpr uint32_t kCreateContext = 0x40000, kDevices = 1;
        constexpr uint64_t kNoProperties = 0, kNoCallback = 0, kNoUserData = 0;
        void* gpu = Gpu();
        return Make(kCreateContext, kNoProperties, kDevices, &gpu, kNoCallback, kNoUserData);
    }
    /// Makes the luma plane of a surface available to kernels.
    void* ShareLuma(void* context, sim::SurfaceHandle surface) {
        ComputeStatus status{1};
        constexpr uint32_t kReadAndWrite = 1;
        ComputeSurfaceImage request{.context = context, .flags = kReadAndWrite, .status = &status};
        if (dx9_) {
            Send(request.kCommand, &request, sizeof(request), surface);
            EXPECT_EQ(status, ComputeStatus::Success);
            return request.image;
        }
        // On Direct3D 11 there is an image of the whole surface first, and then one of its luma plane.
        constexpr uint32_t kMakeImage = 0x3E80003, kPlane = 0x13880002, kRelease = 0x60004;
        Send(kMakeImage, &request, sizeof(request), surface);
        EXPECT_EQ(status, ComputeStatus::Success);
        void* const luma = Make(kPlane, context, request.image, /*plane=*/uint32_t{0});
        EXPECT_EQ(Call(kRelease, request.image), 0);
        return luma;
    }

private:
    /// Sends a command through the host's entry for private functions.
    bool Send(uint32_t command, void* arguments, uint32_t bytes, sim::SurfaceHandle surface = {}) {
        if (dx9_) {
            ComputeEnvelope envelope{.command = command, .arguments = arguments, .argumentSize = bytes};
            const HostVideoSample sample{.resource = surface.resource, .subresource = surface.subresource};
            HostExtensionBlit blit{.extension = extension_,
                                   .data = &envelope,
                                   .samples = &sample,
                                   .sampleCount = surface ? 1u : 0u};
            return dx9_->Call<DeviceEntry::ExtensionExecute>(blit) == 0;
        }
        const Ticket* const place = surface ? dx11_->PlaceOf(surface.resource) : nullptr;
        const DxxDecoderExtension extension{.function = command,
                                            .output = arguments,
                                            .outputSize = bytes,
                                            .resourceCount = place ? 1u : 0u,
                                            .resources = &place};
        // The host may close the device in the meantime.
        const sim::LibraryScope scope(dx11_->GetHost().journal);
        return table_.DecoderExtension(table_.device, &channel_, &extension) == 0;
    }

    sim::Dx9Device* const dx9_ = nullptr;
    sim::Dx11Device* const dx11_ = nullptr;
    const DxxFunctionTable table_{};
    HostHandle extension_ = 0;
    Ticket channel_ = Ticket::None;
};

}  // namespace mmd
