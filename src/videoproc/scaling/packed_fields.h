#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Converts interlaced NV12 to YUY2 field by field, so that the chroma of both fields isn't mixed.
class PackedFields {
public:
    explicit PackedFields(GpuDevice& device) : device_(device) {}

    /// Writes one field of `packed` from the same field of `planes`, which may have more lines.
    Status Pack(VideoSurface& packed, VideoSurface& planes, PlaneRole field);
    Status Pack(VideoSurface& packed, VideoSurface& planes);  ///< writes both fields
    /// Replaces the picture by a packed copy, which is valid until the next call.
    Status Copy(VideoSurface*& picture);

private:
    GpuDevice& device_;
    OwnedSurface planes_, packed_;  ///< the lines of a single field, before and after the conversion
    OwnedSurface copy_;             ///< the result of `Copy`
};

}  // namespace mmd
