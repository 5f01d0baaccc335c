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

/// What applications make like a decoder, but for commands that have nothing to do with decoding. All
/// operations answer 0 or one of the host's error codes.
class DxxCommand : public HostedObject {
public:
    static bool IsCommand(const Guid& profile);
    /// Null with the reason in `result`.
    static std::unique_ptr<DxxCommand> Create(DxxDevice& device, const DxxDecoderDescription& description,
                                              uint32_t& result);

    virtual uint32_t Execute(const DxxDecoderExtension& command) = 0;
    /// To a call without a command.
    virtual uint32_t AnswerNothing() const = 0;
    /// To the calls by which pictures are decoded.
    virtual uint32_t AnswerPicture() const { return 0; }

    explicit DxxCommand(DxxDevice& device) : device_(device) {}

    DxxDevice& Device() const { return device_; }

protected:
    /// The device's resources that come with a command. `slices` may name a slice of each. Null where there
    /// is none.
    std::vector<VideoSurface*> SurfacesOf(const DxxDecoderExtension& command, const uint32_t* slices) const;

    DxxDevice& device_;
};

}  // namespace mmd
