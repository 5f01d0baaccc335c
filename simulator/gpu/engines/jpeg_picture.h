#pragma once

#include <optional>

#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Decodes JPEG images.
class JpegPicture {
public:
    /// Returns nothing if the image is damaged, or if it doesn't have three components. The planes have the
    /// image's own subsampling, and are valid until the next call.
    std::optional<PlanarPicture> Decode(ByteView image, Complaints& complaints);

private:
    // Members, since errors of the library leave `Decode` by longjmp, which skips destructors of local
    // objects.
    std::array<std::vector<uint8_t>, 3> planes_;
    std::vector<uint8_t*> rows_;
};

}  // namespace sim
