#pragma once

#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

#include "mmd/composition_records.h"
#include "mmd/extension_records.h"
#include "mmd/private_devices.h"
#include "simulator/host/dx9_device.h"

namespace mmd {

/// Composes videos and graphics layers with Direct3D 9. All calls return whether they succeeded.
class ComposingApplication {
public:
    explicit ComposingApplication(sim::Dx9Device& device) : device_(device) {
        device.Call<DeviceEntry::CreateExtensionDevice>(request_);
    }
    ComposingApplication(const ComposingApplication&) = delete;
    ComposingApplication& operator=(const ComposingApplication&) = delete;
    ~ComposingApplication() { device_.Call<DeviceEntry::DestroyExtensionDevice>(request_.extension); }

    /// Begins to compose, in surfaces of the host or, with `kDrawsToOverlay`, on the display's plane.
    bool Open(uint32_t flags = CompositionOpening::kDrawsToHostSurfaces) {
        return Run(CompositionFunction::Open,
                   std::pair(CompositionOpening{.flags = flags}, CompositionOpened{}));
    }
    /// Composes a whole frame, into `window` or, if it's null, on the display's plane.
    bool Show(sim::SurfaceHandle window, const CompositionRect& target, const CompositionStreams& streams,
              const std::vector<sim::SurfaceHandle>& surfaces) {
        using enum CompositionFunction;
        return Run(SetOutput, CompositionOutput{.target = target, .surface = window ? 1u : 0u}, {window}) &&
               Run(SetStreams, streams, surfaces) && Run(Blt, CompositionRequest{});
    }
    /// Runs one function of the interface with its record. Streams and outputs refer to `surfaces`.
    template <typename Record>
    bool Run(CompositionFunction function, const Record& record,
             const std::vector<sim::SurfaceHandle>& surfaces = {}) {
        CompositionCall call{.function = function};
        std::memcpy(call.record.data(), static_cast<const void*>(&record), sizeof(record));
        std::vector<HostVideoSample> samples;
        for (const sim::SurfaceHandle& surface : surfaces)
            samples.push_back({.resource = surface.resource, .subresource = surface.subresource});
        HostExtensionBlit blit{.extension = request_.extension,
                               .data = &call,
                               .samples = samples.data(),
                               .sampleCount = static_cast<uint32_t>(samples.size())};
        return device_.Call<DeviceEntry::ExtensionExecute>(blit) == 0 && call.result == CompositionResult::Ok;
    }

private:
    sim::Dx9Device& device_;
    HostExtensionRequest request_{.guid = &private_device::kComposition};
};

}  // namespace mmd
