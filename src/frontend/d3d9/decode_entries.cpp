#include "frontend/d3d9/decode_entries.h"

#include <memory>
#include <new>

#include "frontend/announced_work.h"
#include "frontend/d3d9/dx9_decoder.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"
#include "mmd/host_interface.h"

namespace mmd {
namespace {

using namespace host_result;

/// Null unless the host has such a decoder on this device.
MmdDecodeDevice* FindDecoder(HostHandle host, HostHandle decoder) {
    auto* const found = Find<MmdDecodeDevice>(Ticket{decoder});
    return found && host != 0 && MmdDx9Device::FromHostHandle(host) == &found->Device() ? found : nullptr;
}

uint32_t MmdCreateDecodeDevice(HostHandle host, void* argument) try {
    auto* const request = static_cast<HostDecodeDeviceRequest*>(argument);
    if (host == 0 || !request) return kFailed;
    request->decoder = 0;
    MmdDx9Device* const device = MmdDx9Device::FromHostHandle(host);
    if (!device) return kFailed;

    auto decoder = std::make_unique<MmdDecodeDevice>(*device);
    uint32_t result = kOk;
    {
        const AnnouncedWork work(*device, NoticeKind::DecodeDevice);
        result = decoder->CreateDecoder(*request);
    }
    if (result == kOk) {
        request->decoder = static_cast<HostHandle>(device->Hosted().Add(std::move(decoder)));
    }
    return result;
} catch (const std::bad_alloc&) {
    return kFailed;
}

uint32_t MmdDestroyDecodeDevice(HostHandle host, void* argument) {
    MmdDecodeDevice* const found = FindDecoder(host, reinterpret_cast<HostHandle>(argument));
    if (!found) return kFailed;
    const auto decoder = HostedObjects::Take<MmdDecodeDevice>(found->GetTicket());
    const AnnouncedWork work(decoder->Device(), NoticeKind::DecodeDevice);
    decoder->ReleaseDecoder();
    return kOk;
}

template <auto kOperation>
struct Entry;
/// An entry that is an operation of a decode device.
template <typename Request, uint32_t (MmdDecodeDevice::*kOperation)(const Request&)>
struct Entry<kOperation> {
    static uint32_t Call(HostHandle host, void* argument) try {
        const auto* const request = static_cast<const Request*>(argument);
        MmdDecodeDevice* const decoder = request ? FindDecoder(host, request->decoder) : nullptr;
        return decoder ? (decoder->*kOperation)(*request) : kFailed;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
};

}  // namespace

void FillDecodeEntries(HostDeviceTable& table) {
    table[DeviceEntry::CreateDecodeDevice] = MmdCreateDecodeDevice;
    table[DeviceEntry::DestroyDecodeDevice] = MmdDestroyDecodeDevice;
    table[DeviceEntry::SetDecodeRenderTarget] = Entry<&MmdDecodeDevice::SetRenderTarget>::Call;
    table[DeviceEntry::DecodeBeginFrame] = Entry<&MmdDecodeDevice::BeginFrame>::Call;
    table[DeviceEntry::DecodeEndFrame] = Entry<&MmdDecodeDevice::EndFrame>::Call;
    table[DeviceEntry::DecodeExecute] = Entry<&MmdDecodeDevice::Execute>::Call;
    table[DeviceEntry::DecodeExtensionExecute] = Entry<&MmdDecodeDevice::ExtensionExecute>::Call;
}

}  // namespace mmd
