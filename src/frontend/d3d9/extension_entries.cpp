/*
 * Lets the host create, drive and destroy extension devices through entries of its device table.
 * Creation picks a class by GUID, hands the new object to the device's hosted objects, and gives
 * the host the resulting ticket as a handle. Each later entry turns that handle back into the
 * object with `FindExtension`, which also checks the device, and then calls a virtual method or
 * ends the object. Except for destruction, the entries answer a failed allocation with an error
 * code.
 */
#include <algorithm>
#include <iterator>
#include <memory>
#include <new>

#include "compute/application_calls.h"
#include "frontend/d3d9/command_devices.h"
#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/compute_command.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/entries.h"
#include "frontend/d3d9/extension_device.h"
#include "frontend/d3d9/video_process_command.h"
#include "frontend/host_result.h"
#include "services/traced.h"

namespace mmd {
namespace {

using namespace host_result;

// Gives each class a plain function of the same signature, so that the constexpr table can hold
// its address.
template <typename Kind>
std::unique_ptr<ExtensionDevice> MakeExtension(Dx9GpuDevice& device) {
    return std::make_unique<Kind>(device);
}

/// The class that serves each identifier.
struct ExtensionKind {
    Guid guid;
    std::unique_ptr<ExtensionDevice> (*make)(Dx9GpuDevice& device);
};

// Video processors differ in their deinterlacer, which `VideoProcessCommand::Create` finds by the GUID.
constexpr ExtensionKind kExtensionKinds[] = {
    {processor::kProgressive, MakeExtension<VideoProcessCommand>},
    {processor::kBob, MakeExtension<VideoProcessCommand>},
    {processor::kWithPrevious, MakeExtension<VideoProcessCommand>},
    {processor::kWithNeighbours, MakeExtension<VideoProcessCommand>},
    {processor::kWithNeighbours2, MakeExtension<VideoProcessCommand>},
    {processor::kWithNeighbours3, MakeExtension<VideoProcessCommand>},
    {ComputeCommand::kGuid, MakeExtension<ComputeCommand>},
    {EncoderCommand::kGuid, MakeExtension<EncoderCommand>},
    {CompositionCommand::kGuid, MakeExtension<CompositionCommand>},
    {ShaderTestCommand::kGuid, MakeExtension<ShaderTestCommand>},
    {StabilizationCommand::kGuid, MakeExtension<StabilizationCommand>},
    {CapsProviderCommand::kGuid, MakeExtension<CapsProviderCommand>},
    {CapsReportCommand::kGuid, MakeExtension<CapsReportCommand>},
    {EncodeSupportCommand::kGuid, MakeExtension<EncodeSupportCommand>},
};

/// The extension with that handle; null if there is none, or it belongs to another device.
ExtensionDevice* FindExtension(HostHandle host, HostHandle extension) {
    auto* const found = Find<ExtensionDevice>(Ticket{extension});
    if (!found || host == 0) return nullptr;
    // Compare handles first: a frame that has begun must be able to end even if the host finds no device.
    const bool isItsOwn = host == found->Device().HostDevice();
    // `==` and `||` bind tighter than `?:`, so `found` is returned if either test holds. The
    // second accepts another host handle that leads to the same device.
    return isItsOwn || Dx9GpuDevice::FromHostHandle(host) == &found->Device() ? found : nullptr;
}

uint32_t MmdCreateExtensionDevice(HostHandle host, void* argument) try {
    auto* const request = static_cast<HostExtensionRequest*>(argument);
    if (!request) return kInvalidArgument;
    // Cleared before the other checks, so that any failure from here on leaves the host with 0 and
    // not with an old handle.
    request->extension = 0;
    Dx9GpuDevice* const device = host != 0 ? Dx9GpuDevice::FromHostHandle(host) : nullptr;
    if (!device || !request->guid) return kInvalidArgument;

    const auto* const kind = std::ranges::find(kExtensionKinds, *request->guid, &ExtensionKind::guid);
    if (kind == std::end(kExtensionKinds)) return TraceRefusal(TraceCategory::Arguments, kNotImplemented);
    auto extension = kind->make(*device);
    // If this fails, `extension` still owns the object and destroys it on return, and the host
    // gets no handle.
    const uint32_t result = extension->Create(*request);
    if (result == kOk)
        request->extension = static_cast<HostHandle>(device->Hosted().Add(std::move(extension)));
    return result;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

uint32_t MmdDestroyExtensionDevice(HostHandle host, void* argument) {
    const ExtensionDevice* const found = FindExtension(host, reinterpret_cast<HostHandle>(argument));
    if (!found) return kInvalidArgument;
    // `found` only served to check the device and supply the ticket; don't use it after this line.
    HostedObjects::Take<ExtensionDevice>(found->GetTicket());
    return kOk;
}

uint32_t MmdExtensionBeginFrame(HostHandle host, void* argument) try {
    ExtensionDevice* const extension = FindExtension(host, reinterpret_cast<HostHandle>(argument));
    return extension ? extension->BeginFrame() : kInvalidArgument;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

/// An entry that finds the extension which its record names, and calls the operation `kOperation` of it.
/// `ApplicationCalls::Call` keeps a compute device from ending while one of its commands runs.
template <auto kOperation>
struct ExtensionEntry;
// Deduces the record's type from the method. For `&ExtensionDevice::EndFrame`, `Request` is
// `HostExtensionFrame`, and `argument` is cast to that. A method fits only if it takes a single
// const reference.
template <typename Request, uint32_t (ExtensionDevice::*kOperation)(const Request&)>
struct ExtensionEntry<kOperation> {
    static uint32_t Call(HostHandle host, void* argument) try {
        const auto* const request = static_cast<const Request*>(argument);
        if (!request) return kInvalidArgument;
        // Must come before the lookup and live until the operation returns; otherwise a compute
        // device could end between being found and being used.
        const compute::ApplicationCalls::Call call(Ticket{request->extension});
        ExtensionDevice* const extension = FindExtension(host, request->extension);
        return extension ? (extension->*kOperation)(*request) : kInvalidArgument;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
};

}  // namespace

void FillExtensionEntries(HostDeviceTable& table) {
    table[DeviceEntry::CreateExtensionDevice] = MmdCreateExtensionDevice;
    table[DeviceEntry::DestroyExtensionDevice] = MmdDestroyExtensionDevice;
    // Has a function of its own because its argument is the handle itself, not a record that
    // contains one.
    table[DeviceEntry::ExtensionBeginFrame] = MmdExtensionBeginFrame;
    table[DeviceEntry::ExtensionEndFrame] = ExtensionEntry<&ExtensionDevice::EndFrame>::Call;
    table[DeviceEntry::ExtensionSetRenderTarget] = ExtensionEntry<&ExtensionDevice::SetRenderTarget>::Call;
    table[DeviceEntry::ExtensionExecute] = ExtensionEntry<&ExtensionDevice::Execute>::Call;
}

}  // namespace mmd
