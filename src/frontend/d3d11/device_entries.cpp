// The first call of a Direct3D 11 host: it passes its callbacks, and gets a device and its entries.

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <optional>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/entries.h"
#include "frontend/d3d11/record_adaptation.h"
#include "frontend/host_result.h"
#include "module/process_state.h"
#include "platform/own_library.h"
#include "services/traced.h"

namespace mmd {
namespace {

using namespace host_result;

/// Converts the host's arguments to the library's form; empty if their sizes make no sense. They have three
/// parts: a head, the record of callbacks, and the rest, from `recordA` on. In older and newer hosts the
/// record of callbacks has another size, so the rest begins at another offset.
std::optional<DxxDeviceArgs> Adapt(const DxxDeviceArgs& args) {
    if (args.size == sizeof(args)) return args;
    constexpr size_t kCallbacks = offsetof(DxxDeviceArgs, callbacks);
    constexpr size_t kRest = offsetof(DxxDeviceArgs, recordA);
    if (args.size < kCallbacks + sizeof(args.callbacks.size)) return {};
    const size_t callbacks = args.callbacks.size;
    if (callbacks < sizeof(args.callbacks.size) || args.size < kCallbacks + callbacks) return {};

    auto adapted = ZeroedRecord<DxxDeviceArgs>();
    const auto* const from = reinterpret_cast<const std::byte*>(&args);
    auto* const to = reinterpret_cast<std::byte*>(&adapted);
    std::memcpy(to, from, kCallbacks + std::min(callbacks, sizeof(args.callbacks)));
    std::memcpy(to + kRest, from + kCallbacks + callbacks,
                std::min(args.size - kCallbacks - callbacks, sizeof(args) - kRest));
    adapted.size = sizeof(adapted);
    adapted.callbacks.size = sizeof(adapted.callbacks);
    return adapted;
}

/// Whether none of the first 20 callbacks is missing, which all hosts have.
bool HasRequired(const DxxRuntimeCallbacks& callbacks) {
    constexpr size_t kRequired = 20;
    std::array<void*, kRequired> required;
    const auto* const first =
        reinterpret_cast<const std::byte*>(&callbacks) + offsetof(DxxRuntimeCallbacks, Escape);
    std::memcpy(required.data(), first, sizeof(required));
    return std::ranges::find(required, nullptr) == required.end();
}

/// Destroys the device, and releases the library. If the host has unloaded that, this very code is gone after
/// the last call, so nothing may follow it (`MMD_TAIL_CALL`).
MMD_TAIL_CALL void DestroyDevice(DxxDevice* device) {
    if (!device) return;
    delete device;
    platform::LetLibraryUnload();
}

/// Creates a device for the host whose callbacks are in `record`. `table` gets the device and its entries.
uint32_t CreateDevice(const DxxDeviceArgs& record, DxxFunctionTable& table) {
    const auto args = Adapt(record);
    if (!args || !HasRequired(args->callbacks))
        return TraceRefusal(TraceCategory::Arguments, kInvalidArgument);
    // All devices of a process have the same host. Optional callbacks that are missing here, such as those
    // for synchronisation objects, are taken from an earlier device.
    const DxxRuntimeCallbacks callbacks = ProcessState::Get()->dxxHost.Merge(args->callbacks);
    // Hosts expect these entries also if the device can't be made.
    FillResourceEntries(table);
    FillServiceEntries(table);
    // `DestroyDevice` releases the library again, which stays loaded until then even if the host unloads it.
    std::unique_ptr<DxxDevice> device = DxxDevice::Create(*args, callbacks);
    if (!device || !platform::KeepLibraryLoaded()) return kFailed;
    FillDecoderQueries(table);
    FillDecoderEntries(table);
    FillProcessorEntries(table);
    table.DestroyDevice = DestroyDevice;
    table.device = device.release();
    return kOk;
}

}  // namespace
}  // namespace mmd

uint32_t MmdDxxCreateDevice(const mmd::DxxDeviceArgs* args, mmd::DxxFunctionTable* table) try {
    const mmd::ProcessUse process;  // keeps the state that all devices of the process share
    if (!args || !table || !process) return mmd::host_result::kFailed;
    const mmd::VersionedOutput adapted(*table);
    return mmd::CreateDevice(*args, *adapted);
} catch (const std::bad_alloc&) {
    return mmd::host_result::kFailed;
}
