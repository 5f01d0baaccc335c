#pragma once

#include <optional>

#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Decodes the images of Motion JPEG streams.
class JpegPicture {
public:
    /// Nothing when the image is damaged or has other than three components. The planes keep the image's own
    /// sampling and live until the next call.
    std::optional<PlanarPicture> Decode(ByteView image, Complaints& complaints);

private:
    // Members, since the library's errors jump over the end of local objects.
    std::array<std::vector<uint8_t>, 3> planes_;
    std::vector<uint8_t*> rows_;
};

}  // namespace sim
