#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "mmd/dxx_records.h"
#include "mmd/guid.h"
#include "module/hosted_object.h"

namespace mmd {

class DxxDevice;
class VideoSurface;

/// A private device on Direct3D 11 (mmd/private_devices.h). Applications create it like a decoder, but send
/// it commands. All operations return codes of host_result.h.
class DxxCommand : public HostedObject {
public:
    /// Whether the profile stands for a private device.
    static bool IsCommand(const Guid& profile);
    /// Returns null if the device can't be created, with the error in `result`.
    static std::unique_ptr<DxxCommand> Create(DxxDevice& device, const DxxDecoderDescription& description,
                                              uint32_t& result);

    /// Runs a command.
    virtual uint32_t Execute(const DxxDecoderExtension& command) = 0;
    /// Result code for a call without a command: an error, of which each kind of device has its own.
    virtual uint32_t ErrorWithoutCommand() const = 0;
    /// Result code for a decoder's calls, such as `DecoderBeginFrame`, which do nothing here.
    virtual uint32_t ResultOfDecoding() const { return 0; }

    explicit DxxCommand(DxxDevice& device) : device_(device) {}

    DxxDevice& Device() const { return device_; }

protected:
    /// Surface of each resource, null if on another device. `slices`: a slice for each; null: the first ones.
    std::vector<VideoSurface*> SurfacesOf(const DxxDecoderExtension& command, const uint32_t* slices) const;

    DxxDevice& device_;
};

}  // namespace mmd
