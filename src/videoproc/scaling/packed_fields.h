#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Makes packed pictures of planes. Lines of one field share their chroma, but not with those of the other
/// one.
class PackedFields {
public:
    explicit PackedFields(GpuDevice& device) : device_(device) {}

    /// Fills the lines of a field with those of the same one. The planes may have more lines.
    Status Pack(VideoSurface& packed, VideoSurface& planes, PlaneRole field);
    /// Both fields.
    Status Pack(VideoSurface& packed, VideoSurface& planes);
    /// The same as a copy, which holds until the next call.
    Status Copy(VideoSurface*& picture);

private:
    GpuDevice& device_;
    OwnedSurface planes_, packed_;  ///< a field alone
    OwnedSurface copy_;
};

}  // namespace mmd
