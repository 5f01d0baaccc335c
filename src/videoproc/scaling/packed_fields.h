#pragma once

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Converts interlaced two-plane pictures to packed ones, in which each field has its own chroma.
class PackedFields {
public:
    explicit PackedFields(GpuDevice& device) : device_(device) {}

    /// Fills one field of `packed` from the same field of `planes`, which may have more lines.
    Status Pack(VideoSurface& packed, VideoSurface& planes, PlaneRole field);
    /// Both fields.
    Status Pack(VideoSurface& packed, VideoSurface& planes);
    /// Replaces the picture by a packed copy, which is valid until the next call.
    Status Copy(VideoSurface*& picture);

private:
    GpuDevice& device_;
    OwnedSurface planes_, packed_;  ///< of a single field
    OwnedSurface copy_;
};

}  // namespace mmd
