#include <memory>
#include <new>

#include "frontend/d3d9/dx9_decoder.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/entries.h"
#include "frontend/exclusive_work.h"
#include "frontend/host_result.h"
#include "mmd/host_interface.h"

namespace mmd {
namespace {

using namespace host_result;

/// The decoder with that handle; null if there is none, or it belongs to another device.
Dx9Decoder* FindDecoder(HostHandle host, HostHandle decoder) {
    auto* const found = Find<Dx9Decoder>(Ticket{decoder});
    return found && host != 0 && Dx9GpuDevice::FromHostHandle(host) == &found->Device() ? found : nullptr;
}

uint32_t MmdCreateDecodeDevice(HostHandle host, void* argument) try {
    auto* const request = static_cast<HostDecodeDeviceRequest*>(argument);
    if (host == 0 || !request) return kFailed;
    request->decoder = 0;
    Dx9GpuDevice* const device = Dx9GpuDevice::FromHostHandle(host);
    if (!device) return kFailed;

    auto decoder = std::make_unique<Dx9Decoder>(*device);
    uint32_t result = kOk;
    {
        // Keeps other threads from creating or ending a decoder on this device meanwhile.
        const ExclusiveWork work(*device, NoticeKind::DecodeDevice);
        result = decoder->CreateDecoder(*request);
    }
    if (result == kOk) request->decoder = static_cast<HostHandle>(device->Hosted().Add(std::move(decoder)));
    return result;
} catch (const std::bad_alloc&) {
    return kFailed;
}

uint32_t MmdDestroyDecodeDevice(HostHandle host, void* argument) {
    Dx9Decoder* const found = FindDecoder(host, reinterpret_cast<HostHandle>(argument));
    if (!found) return kFailed;
    const auto decoder = HostedObjects::Take<Dx9Decoder>(found->GetTicket());
    const ExclusiveWork work(decoder->Device(), NoticeKind::DecodeDevice);
    decoder->ReleaseDecoder();  // now, as the destructor runs after that of `work`
    return kOk;
}

template <auto kOperation>
struct Entry;
/// An entry that finds the decoder which its record names, and calls the operation `kOperation` of it.
template <typename Request, uint32_t (Dx9Decoder::*kOperation)(const Request&)>
struct Entry<kOperation> {
    static uint32_t Call(HostHandle host, void* argument) try {
        const auto* const request = static_cast<const Request*>(argument);
        Dx9Decoder* const decoder = request ? FindDecoder(host, request->decoder) : nullptr;
        return decoder ? (decoder->*kOperation)(*request) : kFailed;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
};

}  // namespace

void FillDecodeEntries(HostDeviceTable& table) {
    table[DeviceEntry::CreateDecodeDevice] = MmdCreateDecodeDevice;
    table[DeviceEntry::DestroyDecodeDevice] = MmdDestroyDecodeDevice;
    table[DeviceEntry::SetDecodeRenderTarget] = Entry<&Dx9Decoder::SetRenderTarget>::Call;
    table[DeviceEntry::DecodeBeginFrame] = Entry<&Dx9Decoder::BeginFrame>::Call;
    table[DeviceEntry::DecodeEndFrame] = Entry<&Dx9Decoder::EndFrame>::Call;
    table[DeviceEntry::DecodeExecute] = Entry<&Dx9Decoder::Execute>::Call;
    table[DeviceEntry::DecodeExtensionExecute] = Entry<&Dx9Decoder::ExtensionExecute>::Call;
}

}  // namespace mmd
