#include "frontend/d3d11/dxx_device.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>
#include <vector>

#include "decode/decode_config.h"
#include "frontend/d3d11/dxx_blit_module.h"
#include "frontend/d3d11/dxx_gpu_context.h"
#include "frontend/d3d11/dxx_resource_module.h"
#include "mmd/host_result.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "power/decode_power_queue.h"
#include "services/thread_pool.h"

namespace mmd {

std::unique_ptr<DxxDevice> DxxDevice::Create(const DxxDeviceArgs& args,
                                             const DxxRuntimeCallbacks& callbacks) {
    if (!args.recordA || !args.recordB) return nullptr;  // both describe the GPU
    // Ends this function's use of the adapter. The device has a use of its own.
    auto letGo = [](AdapterCore* used) { used->LetGo(); };
    const std::unique_ptr<AdapterCore, decltype(letGo)> adapter(new AdapterCore(FrontEnd::Direct3d11));
    if (adapter->Initialize(*args.recordA, *args.recordB) != Status::Ok) return nullptr;
    auto device = std::make_unique<DxxDevice>(*adapter, args, callbacks);
    if (device->Init() != Status::Ok) return nullptr;
    adapter->PowerQueue().AttachDevice(*device);
    return device;
}

DxxDevice::DxxDevice(AdapterCore& adapter, const DxxDeviceArgs& args, const DxxRuntimeCallbacks& callbacks)
    : GpuDevice(adapter, args.device,
                {std::make_unique<DxxResourceModule>(*this), std::make_unique<DxxBlitModule>(*this)}),
      callbacks_(callbacks),
      graphicsContext_(args.context),
      engines_(ListedEngines(*args.recordB)) {
    // The engine gets a decoder's first message with its first picture: a thread of the library's own may
    // create the decoder, but only the host's thread may submit.
    DecodeConfig start;
    start.numInputBuffers = 16;  // the most pictures that a stream decodes at a time
    start.opensStreamLater = true;
    SetDecodeConfig(
        DecodeConfig::Load(adapter.GetSettings(), adapter.GetDecodeCaps(), adapter.Info(), start));
}

/// Ends first what needs the device's parts: the host's objects with their threads, and then queued work. The
/// context for the host's copies ends last, when nothing can copy any more.
DxxDevice::~DxxDevice() {
    EndHosted();
    if (ThreadPool* const pool = Adapter().Pool()) pool->WaitIdle(WorkerKind::Dx11);
    Adapter().OnDeviceDestroyed(*this);
    Teardown();
    static_cast<DxxBlitModule&>(GetBlitModule()).EndContext();
}

Status DxxDevice::Init() {
    const Status status = Initialize();
    // Also after a failure, as the destructor calls `OnDeviceDestroyed` in any case.
    Adapter().OnDeviceCreated(*this);
    return status;
}

std::unique_ptr<GpuJobContext> DxxDevice::CreateJobContext(EngineKind kind) {
    return std::make_unique<DxxGpuContext>(*this, kind);
}

uint32_t DxxDevice::Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                           EscapeOptions options) try {
    // The driver reads and writes the same block: header, input, and output, which begins with the caller's.
    std::vector<std::byte> block(sizeof(DxxEscapeHeader) + input.size() + output.size());
    DxxEscapeHeader header{.code = code};
    std::memcpy(block.data(), &header, sizeof(header));
    std::ranges::copy(input, block.begin() + sizeof(header));
    const auto answer = std::span(block).last(output.size());
    std::ranges::copy(output, answer.begin());

    // If escapes are forbidden, the caller gets `output` back as it was, and success.
    if (!Adapter().Info().Hardware().forbidsDriverRequests) {
        const DxxEscapeRecord record{.block = block.data(),
                                     .blockSize = static_cast<uint32_t>(block.size()),
                                     .flag = options.flag,
                                     .longWord = options.longWord.value_or(0),
                                     .flags32 = options.word.has_value()};  // not the word itself
        const std::scoped_lock lock(LockOf(NoticeKind::Device));
        if (const uint32_t result = callbacks_.Escape(HostDevice(), &record); result != 0) return result;
    }
    std::memcpy(&header, block.data(), sizeof(header));
    std::ranges::copy(answer, output.begin());
    return header.status;
} catch (const std::bad_alloc&) {
    return host_result::kOutOfMemory;
}

uint32_t DxxDevice::QueryState() const {
    DxxDeviceState state;
    callbacks_.QueryDeviceState(HostDevice(), &state);
    return state.flags;
}

}  // namespace mmd
