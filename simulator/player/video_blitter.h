#pragma once

#include <cstdint>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// A Direct3D 9 application whose video processor shows pictures in a window. If the library refuses the
/// processor, `Blit` returns an error.
class VideoBlitter {
public:
    VideoBlitter(Dx9Device& device, SurfaceHandle window,
                 mmd::HostExtensionRequest request = {.guid = &mmd::processor::kProgressive})
        : device_(device) {
        device.Call<mmd::DeviceEntry::CreateExtensionDevice>(request);
        processor_ = request.extension;
        SetWindow(window);
    }
    VideoBlitter(const VideoBlitter&) = delete;
    VideoBlitter& operator=(const VideoBlitter&) = delete;
    ~VideoBlitter() { device_.Call<mmd::DeviceEntry::DestroyExtensionDevice>(processor_); }

    /// Returns 0 or the host's error code.
    uint32_t SetWindow(SurfaceHandle window) {
        return device_.Call<mmd::DeviceEntry::ExtensionSetRenderTarget>(
            mmd::HostExtensionTarget{processor_, window.resource, window.subresource});
    }
    /// Returns the same. `blit` contains everything except the processor and the samples.
    uint32_t Blit(const std::vector<mmd::HostVideoSample>& samples, mmd::HostExtensionBlit blit) {
        blit.extension = processor_;
        blit.samples = samples.data();
        blit.sampleCount = static_cast<uint32_t>(samples.size());
        return device_.Call<mmd::DeviceEntry::ExtensionExecute>(blit);
    }

private:
    Dx9Device& device_;
    mmd::HostHandle processor_ = 0;
};

/// The video processor that the library lists first for a video.
struct OfferedProcessor {
    /// `request` contains everything except the processor. Throws if there is none.
    OfferedProcessor(Dx9Device& device, mmd::HostExtensionRequest request) {
        using enum mmd::HostCapsQuery;
        uint32_t count = 0;
        device.GetCaps({.type = ProcessorGuidCount, .info = &request.video, .data = &count});
        std::vector<mmd::Guid> all(count);
        device.GetCaps({.type = ProcessorGuids, .info = &request.video, .data = all.data()});
        guid = all.at(0);
        request.guid = &guid;
        device.GetCaps({.type = ProcessorCaps, .info = &request, .data = &caps});
    }

    mmd::Guid guid;
    mmd::HostProcessorCaps caps;  ///< including how many previous and next pictures it needs
};

}  // namespace sim
