#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "frontend/d3d9/entries.h"
#include "mmd/compute_records.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/dx11_device.h"
#include "simulator/host/dx9_device.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/compute_call.h"

// Small applications for either host, each with one task. Their surfaces are released with the device.

namespace mmd {

/// A window that shows pictures of its size, or a part of larger ones.
class VideoWindow {
public:
    static constexpr uint32_t kWidth = 64, kHeight = 48;

    explicit VideoWindow(sim::Dx9Device& device,
                         const sim::SurfaceDescription& window = {.width = kWidth,
                                                                  .height = kHeight,
                                                                  .format = sim::kXrgb8888})
        : surface_(device.CreateSurface(window)) {
        const auto blitter = std::make_shared<sim::VideoBlitter>(device, surface_);
        const HostRect all{0, 0, static_cast<int32_t>(window.width), static_cast<int32_t>(window.height)};
        show_ = [blitter, all](sim::SurfaceHandle picture) {
            const HostVideoSample sample{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                         .resource = picture.resource,
                                         .subresource = picture.subresource,
                                         .source = all,
                                         .destination = all};
            return blitter->Blit({sample}, {.target = all});
        };
    }
    explicit VideoWindow(sim::Dx11Device& device,
                         const sim::SurfaceDescription& window = {.width = kWidth,
                                                                  .height = kHeight,
                                                                  .format = sim::kArgb8888})
        : surface_(device.CreateSurface(window)) {
        const auto composer = std::make_shared<sim::StreamComposer>(
            device, DxxProcessorContent{.inputWidth = window.width, .inputHeight = window.height});
        const Ticket* const output = composer->Output(surface_);
        show_ = [composer, output](sim::SurfaceHandle picture) {
            return composer->Blit(output, {composer->Input(picture)});
        };
    }

    /// Shows the picture; returns 0 if that succeeds.
    uint32_t Show(sim::SurfaceHandle picture) const { return show_(picture); }
    sim::SurfaceHandle Surface() const { return surface_; }

private:
    const sim::SurfaceHandle surface_;
    std::function<uint32_t(sim::SurfaceHandle)> show_;
};

/// A hash of the picture's pixels, without the padding of its rows.
inline uint64_t HashOf(const sim::SurfaceView& surface) {
    uint64_t number = 0;
    for (size_t plane = 0; plane < surface.layout.planeCount; ++plane) {
        const uint32_t step = surface.layout.planes[plane].elementHeight;
        for (uint32_t y = 0; y < (surface.layout.height + step - 1) / step; ++y)
            for (const std::byte value : surface.Row(plane, y))
                number = number * 31 + std::to_integer<uint64_t>(value);
    }
    return number;
}

/// Copies between surfaces of the same format and size: by the library, or by the host, which waits for the
/// GPU, if the library refuses.
inline void CopyPicture(sim::Dx9Device& device, sim::SurfaceHandle to, sim::SurfaceHandle from) {
    const sim::SurfaceLayout layout = device.Facts(to).layout;
    const HostRect whole{0, 0, static_cast<int32_t>(layout.width), static_cast<int32_t>(layout.height)};
    const HostBltRequest request{.sourceRect = whole,
                                 .source = device.Facts(from).library,
                                 .destinationRect = whole,
                                 .destination = device.Facts(to).library};
    HostRequestResult result;
    if (MmdBltSurface(device.Library(), &request, &result) != 0)
        sim::Copy(device.View(to), whole, device.View(from), whole);
}
inline void CopyPicture(sim::Dx11Device& device, sim::SurfaceHandle to, sim::SurfaceHandle from) {
    const sim::SurfaceView target = device.View(to);
    const HostRect whole{0, 0, static_cast<int32_t>(target.layout.width),
                         static_cast<int32_t>(target.layout.height)};
    // Where the host can't read the surface, the library provides a CPU-readable copy.
    const DxxLockArguments lock{.resource = *device.PlaceOf(from.resource)};
    DxxLockedMemory memory;
    if (device.Call(&DxxFunctionTable::LockResource, &lock, &memory) != 0) {
        sim::Copy(target, whole, device.View(from), whole);
        return;
    }
    const sim::SurfaceFacts facts = device.Facts(from);
    sim::SurfaceLayout layout = facts.layout;
    if (facts.isInTiles) layout = {layout.format, layout.width, layout.height};  // the copy is linear
    sim::Copy(target, whole, {layout, {static_cast<std::byte*>(memory.data), layout.Bytes()}}, whole);
    device.Call(&DxxFunctionTable::UnlockResource, &lock);
}

/// Plays a video's first pictures as far as `pictures`. Shows a part of every other one in a window of its
/// own and copies the others for the CPU, while the next ones are decoded into the same few surfaces. Calls
/// `onTarget` with each target before it's decoded into. Returns a hash of each picture that the application
/// saw, or nothing if decoding fails.
template <typename Device>
std::vector<uint64_t> PlayAndHash(Device& device, const sim::Clip& film, size_t pictures = 6,
                                  const std::function<void(sim::SurfaceHandle)>& onTarget = {}) {
    sim::ClipPlayer player(device, film);
    std::vector<sim::SurfaceHandle> seen;
    while (player.HasNext() && seen.size() < pictures) {
        const sim::Clip::Picture& picture = player.Next();
        const sim::SurfaceHandle target = player.NextTarget();
        if (onTarget) onTarget(target);
        if (player.DecodeNext() != 0) return {};
        if (seen.size() % 2 == 0) {
            const VideoWindow window(
                device, {.width = picture.width / 2, .height = picture.height / 2, .format = sim::kArgb8888});
            window.Show(target);
            seen.push_back(window.Surface());
        } else {
            seen.push_back(device.CreateSurface(
                {.width = picture.width, .height = picture.height, .format = film.stream.format}));
            CopyPicture(device, seen.back(), target);
        }
    }
    std::vector<uint64_t> numbers;
    for (const sim::SurfaceHandle surface : seen) numbers.push_back(HashOf(device.View(surface)));
    return numbers;
}

/// Fills a buffer by the compute runtime.
class ComputeBuffer {
public:
    explicit ComputeBuffer(sim::Dx9Device& device) {
        HostExtensionRequest request{.guid = &private_device::kCompute};
        device.Call<DeviceEntry::CreateExtensionDevice>(request);
        send_ = [&device, extension = request.extension](uint32_t command, void* arguments) {
            ComputeEnvelope envelope{.command = command, .arguments = arguments, .argumentSize = 64};
            return device.Call<DeviceEntry::ExtensionExecute>(
                HostExtensionBlit{.extension = extension, .data = &envelope});
        };
        Create();
    }
    explicit ComputeBuffer(sim::Dx11Device& device) {
        using Table = DxxFunctionTable;
        const DxxDecoderArguments arguments{.description = {.profile = private_device::kCompute},
                                            .config = {}};
        const auto channel = std::make_shared<Ticket>();
        device.Call(&Table::CreateDecoder, &arguments, channel.get());
        send_ = [&device, channel](uint32_t command, void* block) {
            const DxxDecoderExtension extension{.function = command, .output = block, .outputSize = 64};
            return device.Call(&Table::DecoderExtension, channel.get(), &extension);
        };
        Create();
    }

    /// Returns false also if an earlier call was refused.
    bool Fill() const {
        const std::array<uint32_t, 4> color{};
        // Fills 4096 bytes with a pattern of 4 bytes, and waits for no events.
        ComputeCall fill(/*answerBytes=*/4, queue_, buffer_, &color, uint64_t{4}, /*offset=*/uint64_t{0},
                         uint64_t{4096}, uint32_t{0}, uint64_t{0}, uint64_t{0});
        ComputeCall finish(/*answerBytes=*/4, queue_);
        return send_(ComputeFillBuffer::kCommand, fill.Block()) == 0 && fill.Answer<int32_t>() == 0 &&
               send_(ComputeFinish::kCommand, finish.Block()) == 0 && finish.Answer<int32_t>() == 0;
    }

private:
    template <typename... Parameters>
    void* Make(uint32_t command, Parameters... parameters) const {
        int32_t status = 1;
        ComputeCall call(/*answerBytes=*/8, parameters..., &status);
        return send_(command, call.Block()) == 0 ? call.Answer<void*>() : nullptr;
    }
    /// Makes a context for the GPU, a queue, and a buffer of 4096 bytes.
    void Create() {
        constexpr uint32_t kGpus = 4;
        void* gpu = nullptr;
        ComputeDeviceList list{.platform = 1, .type = kGpus, .entries = 1, .devices = &gpu};
        send_(list.kCommand, &list);
        void* const context =
            Make(ComputeCreateContext::kCommand, uint64_t{0}, uint32_t{1}, &gpu, uint64_t{0}, uint64_t{0});
        queue_ = Make(ComputeCreateQueue::kCommand, context, gpu, uint64_t{0});
        buffer_ = Make(ComputeCreateBuffer::kCommand, context, uint64_t{0}, uint64_t{4096}, uint64_t{0});
    }

    std::function<uint32_t(uint32_t, void*)> send_;
    void *queue_ = nullptr, *buffer_ = nullptr;
};

}  // namespace mmd
