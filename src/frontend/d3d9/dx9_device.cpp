#include "frontend/d3d9/dx9_device.h"

#include <mutex>
#include <new>

#include "frontend/d3d9/dx9_blit_module.h"
#include "frontend/d3d9/dx9_gpu_context.h"
#include "frontend/d3d9/dx9_resource_module.h"
#include "frontend/d3d9/entries.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "mmd/host_interface.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/process_state.h"
#include "platform/own_library.h"
#include "power/decode_power_queue.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Asks the host for a state of the device; 0 if it can't tell.
uint32_t HostStateWord(HostHandle device, HostState kind) {
    uint32_t word = 0;
    if (const auto getState = Host().HostGetStateWord) getState(device, kind, &word);
    return word;
}

}  // namespace

GpuDevice* Dx9GpuDevice::Create(HostHandle hostDevice, AdapterCore* adapter) try {
    if (hostDevice == 0 || !adapter) return nullptr;
    auto device = std::make_unique<Dx9GpuDevice>(*adapter, hostDevice);
    if (device->Init() != Status::Ok) return nullptr;
    adapter->PowerQueue().AttachDevice(*device);
    // The library stays loaded as long as the device exists.
    return platform::KeepLibraryLoaded() ? device.release() : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

/// The last call may unload the library, and must not return into it: the macro has the compiler jump there.
MMD_TAIL_CALL void Dx9GpuDevice::Destroy(GpuDevice* device) {
    if (!device) return;
    delete device;
    platform::LetLibraryUnload();
}

void Dx9GpuDevice::FillHostDeviceTable(GpuDevice* device, HostDeviceTable* table) {
    if (!device || !table) return;
    FillDecodeEntries(*table);
    FillOverlayEntries(*table);
    FillExtensionEntries(*table);
}

Dx9GpuDevice* Dx9GpuDevice::FromHostHandle(HostHandle hostDevice) {
    const auto find = Host().HostDeviceFromHandle;
    GpuDevice* const device = find ? find(hostDevice) : nullptr;
    if (!device) TraceFailure(TraceCategory::Arguments);
    return static_cast<Dx9GpuDevice*>(device);
}

Dx9GpuDevice::Dx9GpuDevice(AdapterCore& adapter, HostHandle hostDevice)
    : GpuDevice(adapter, hostDevice,
                {std::make_unique<Dx9ResourceModule>(*this), std::make_unique<Dx9BlitModule>(*this)}) {}

Dx9GpuDevice::~Dx9GpuDevice() {
    EndHosted();
    // Services of the adapter may still use the device's parts, so they let go of it first.
    Adapter().OnDeviceDestroyed(*this);
    Teardown();
}

Status Dx9GpuDevice::Init() {
    const Status status = Initialize();
    Adapter().OnDeviceCreated(*this);  // also after a failure, as the destructor reports the end in any case
    return status;
}

std::unique_ptr<GpuJobContext> Dx9GpuDevice::CreateJobContext(EngineKind kind) {
    return std::make_unique<Dx9GpuContext>(*this, kind);
}

/// `options` go to the host: `word` is the engine that the message is about, `longWord` the fence object of
/// one of the engine's streams. Only the host knows what `flag` means.
uint32_t Dx9GpuDevice::Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                              EscapeOptions options) {
    HostEscapeRecord record{.code = code,
                            .inputSize = static_cast<uint32_t>(input.size()),
                            .input = input.data(),
                            .outputSize = static_cast<uint32_t>(output.size()),
                            .output = output.data()};
    if (options.flag) record.flags |= HostEscapeRecord::kFlag;
    if (options.word) record.flags |= HostEscapeRecord::kHasWord;
    if (options.longWord) record.flags |= HostEscapeRecord::kHasLongWord;
    record.word = options.word.value_or(0);
    record.longWord = options.longWord.value_or(0);

    // On some GPUs nothing may be sent to the driver. 0 means success, so that callers go on without it.
    if (Adapter().Info().Hardware().forbidsDriverRequests) return 0;
    const auto escape = Host().HostEscape;
    if (!escape) {
        TraceFailure(TraceCategory::Arguments);
        return kHostCallNotImplemented;
    }
    const std::scoped_lock lock(LockOf(NoticeKind::Device));
    return escape(HostDevice(), &record);
}

bool Dx9GpuDevice::SetFullScreenOptimization(bool on) {
    if (!Adapter().GetSettings().IsOn(Setting::SORTEnableFullScreenOpt)) return false;
    using Notice = FullScreenNotice;
    return Ask<Notice>(*this, driver_escape::kFullScreen, Notice{.isOn = on}, {.flag = true}).has_value();
}

bool Dx9GpuDevice::IsExclusive() { return HostStateWord(HostDevice(), HostState::Exclusive) == 1; }

bool Dx9GpuDevice::QueryHostState3() { return HostStateWord(HostDevice(), HostState::Third) != 0; }

bool Dx9GpuDevice::IsStereo() {
    const auto getState = Host().HostGetStateWord;
    if (!getState) return false;
    HostDisplayState state;
    getState(HostDevice(), HostState::Display, &state);
    return state.flags & HostDisplayState::kStereo;
}

}  // namespace mmd
