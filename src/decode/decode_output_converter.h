#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/decode_environment.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// What the graphics engine does after decoding to bring the picture into the application's target.
enum class OutputConversion : uint32_t {
    None = 0,
    ToYuy2 = 1,
    ToNv12 = 2,
    CopyField = 3,  ///< copies a field of NV12, which the decode engine can't write into a tiled target
};

/// The functions that draw for `OutputConversion`. `lines` says whether the picture fills a frame or a field.
struct OutputPasses {
    /// From NV12 or YUY2 to YUY2.
    Status (*pack)(VideoSurface& destination, VideoSurface& source, PlaneRole lines) = nullptr;
    /// From YUY2 (`packed`) to the planes of NV12.
    Status (*unpack)(HwSurface& luma, HwSurface& chroma, HwSurface& packed, PlaneRole lines) = nullptr;
    /// From plane to plane.
    Status (*copy)(HwSurface& destination, HwSurface& source) = nullptr;
};

extern const OutputPasses kOutputPasses;  ///< The real ones. Tests have others.

/// Converts decoded pictures for targets that the engine can't write. Only Motion JPEG needs that: its engine
/// chooses YUY2 or NV12 by the image, whatever the target has, and writes YUY2 and fields only into linear
/// memory. It decodes such pictures into a surface from `TakeSurface`; `Convert` draws them into the target.
class DecodeOutputConverter {
public:
    /// Conversions fail if their function in `passes` is null.
    explicit DecodeOutputConverter(const DecodeEnvironment& environment, const OutputPasses& passes = {})
        : environment_(environment), passes_(passes) {}

    /// Returns a surface of the target's size that the engine can write the next picture into, or null if
    /// there is no memory. Both fields of a frame get the same surface.
    VideoSurface* TakeSurface(const VideoSurface& target, SurfaceFormat format,
                              PlaneRole lines = PlaneRole::Frame);
    /// Draws `picture` into the target's `lines`.
    Status Convert(OutputConversion conversion, PlaneRole lines, VideoSurface& picture, VideoSurface& target);
    /// Releases all surfaces.
    void Release();

private:
    /// Surfaces that are used in turn, and replaced if the next target has another size.
    struct Ring {
        std::array<OwnedSurface, 32> surfaces;
        size_t next = 0;
    };

    VideoSurface* Take(Ring& ring, const VideoSurface& target, SurfaceFormat format, uint32_t flags);
    template <typename Write>
    Status Fill(VideoSurface& target, PlaneRole lines, Write write);
    Status Unpack(VideoSurface& destination, VideoSurface& picture, PlaneRole lines) const;
    Status Copy(VideoSurface& destination, VideoSurface& source, PlaneRole lines) const;

    const DecodeEnvironment environment_;
    const OutputPasses passes_;
    Ring pictures_;  ///< the surfaces of `TakeSurface`
    /// The last picture, if it was a frame's first field: the second field gets the same surface.
    struct FirstField {
        Ticket targetTicket = Ticket::None;  ///< identifies the application's target; `None`: it was no field
        PlaneRole lines = PlaneRole::Frame;
        VideoSurface* surface = nullptr;
    };
    FirstField firstField_;
    Ring copies_;  ///< linear copies of targets that passes can't write: see `Fill`
};

}  // namespace mmd
