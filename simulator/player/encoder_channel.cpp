/*
 * Opens a private encoder interface and sends commands to it through either version of Direct3D.
 * Each constructor stores two closures, one to send and one to close, so Send and the destructor
 * needn't know which device is behind them. If opening fails, both closures stay empty.
 */
#include "simulator/player/encoder_channel.h"

#include <array>

#include "mmd/encoder_records.h"
#include "mmd/extension_records.h"

namespace sim {
namespace {

/// Most surfaces of a command.
constexpr size_t kMostSurfaces = 12;

}  // namespace

EncoderChannel::EncoderChannel(Dx9Device& device, uint32_t interfaceId) {
    mmd::HostExtensionRequest request;
    request.guid = &mmd::private_device::kEncoders;
    // The width carries the number of the wanted interface, not a size.
    request.video.width = interfaceId;
    if (device.Call<mmd::DeviceEntry::CreateExtensionDevice>(request) != 0) return;
    extension_ = request.extension;
    // The closures capture `this` and the device by reference: the channel can't be copied, and
    // the device has to outlive it.
    close_ = [this, &device] { device.Call<mmd::DeviceEntry::DestroyExtensionDevice>(extension_); };
    send_ = [this, &device](void* command, std::span<const SurfaceHandle> surfaces) {
        // Sample 0 stays zeroed and surfaces start at 1, so two surfaces make a count of 3.
        std::array<mmd::HostVideoSample, 1 + kMostSurfaces> samples{};
        for (size_t i = 0; i < surfaces.size(); ++i) {
            samples[i + 1].resource = surfaces[i].resource;
            samples[i + 1].subresource = surfaces[i].subresource;
        }
        mmd::HostExtensionBlit blit;
        blit.extension = extension_;
        blit.data = command;
        blit.samples = samples.data();
        blit.sampleCount = static_cast<uint32_t>(1 + surfaces.size());
        return device.Call<mmd::DeviceEntry::ExtensionExecute>(blit);
    };
}

EncoderChannel::EncoderChannel(Dx11Device& device, uint32_t interfaceId) {
    using Table = mmd::DxxFunctionTable;
    mmd::DxxDecoderArguments arguments{};
    arguments.description.profile = mmd::private_device::kEncoders;
    arguments.description.width = interfaceId;
    if (device.Call(&Table::CreateDecoder, &arguments, &decoder_) != 0) return;
    close_ = [this, &device] { device.Call(&Table::DestroyDecoder, &decoder_); };
    send_ = [this, &device](void* command, std::span<const SurfaceHandle> surfaces) {
        std::array<const mmd::Ticket*, kMostSurfaces> resources{};
        std::array<uint32_t, kMostSurfaces> slices{};
        for (size_t i = 0; i < surfaces.size(); ++i) {
            resources[i] = device.PlaceOf(surfaces[i].resource);
            slices[i] = surfaces[i].subresource;
        }
        // Resources are passed as tickets without a subresource, so the slices travel beside the
        // command.
        const mmd::EncodeInput input{command, slices.data()};
        mmd::DxxDecoderExtension extension;
        extension.input = &input;
        extension.inputSize = sizeof input;
        extension.resourceCount = static_cast<uint32_t>(surfaces.size());
        extension.resources = resources.data();
        return device.Call(&Table::DecoderExtension, &decoder_, &extension);
    };
}

EncoderChannel::~EncoderChannel() {
    if (close_) close_();
}

uint32_t EncoderChannel::Send(void* command, std::span<const SurfaceHandle> surfaces) const {
    constexpr uint32_t kFailed = 0x80004005;
    // The limit protects the closures' arrays of fixed size: 12 surfaces are sent, 13 return
    // kFailed without a call.
    return send_ && surfaces.size() <= kMostSurfaces ? send_(command, surfaces) : kFailed;
}

}  // namespace sim
