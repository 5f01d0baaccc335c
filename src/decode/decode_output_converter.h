#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/decode_environment.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// A pass after decoding that brings the picture into the application's target.
enum class OutputConversion : uint32_t {
    None = 0,
    Format = 1,
    Scaler = 2,
    Lines = 3,  ///< of one field, which the engine can't write between those of the other
};

/// Passes of the GPU that draw whole planes in another format.
struct OutputPasses {
    /// From two planes to packed pixels.
    Status (*pack)(VideoSurface& destination, VideoSurface& source, PlaneRole lines) = nullptr;
    /// From packed pixels to two planes.
    Status (*unpack)(HwSurface& luma, HwSurface& chroma, HwSurface& packed, PlaneRole lines) = nullptr;
    Status (*copy)(HwSurface& destination, HwSurface& source) = nullptr;
};

/// Those that the device has.
extern const OutputPasses kOutputPasses;

/// For pictures that the engine cannot write in the format of the application's target. They go into surfaces
/// of the stream's own, which take turns, and from there through a pass of the GPU into the target.
class DecodeOutputConverter {
public:
    /// Conversions fail that the GPU has no passes for.
    explicit DecodeOutputConverter(const DecodeEnvironment& environment, const OutputPasses& passes = {})
        : environment_(environment), passes_(passes) {}

    /// The surface for the next picture, as large as the target; null when there is no memory for it. Both
    /// fields of a frame share one, however often they come.
    VideoSurface* TakeSurface(const VideoSurface& target, SurfaceFormat format,
                              PlaneRole lines = PlaneRole::Frame);
    /// Draws a picture into the target. `lines` are those that it fills.
    Status Convert(OutputConversion conversion, PlaneRole lines, VideoSurface& picture, VideoSurface& target);
    void Release();

private:
    /// Surfaces that are used again as long as targets keep their size.
    struct Ring {
        std::array<OwnedSurface, 32> surfaces;
        size_t next = 0;
    };

    VideoSurface* Take(Ring& ring, const VideoSurface& target, SurfaceFormat format, uint32_t flags);
    /// Has `write` fill the target's lines, or those of a copy that the target gets as a whole.
    template <typename Write>
    Status Fill(VideoSurface& target, PlaneRole lines, Write write);
    Status Unpack(VideoSurface& destination, VideoSurface& picture, PlaneRole lines) const;
    Status Copy(VideoSurface& destination, VideoSurface& source, PlaneRole lines) const;

    const DecodeEnvironment environment_;
    const OutputPasses passes_;
    Ring pictures_;
    /// The latest first field, whose frame the other one may complete.
    struct Field {
        Ticket target = Ticket::None;
        PlaneRole lines = PlaneRole::Frame;
        VideoSurface* surface = nullptr;
    };
    Field firstField_;
    Ring copies_;  ///< for targets in tiles, which the passes write plane by plane
};

}  // namespace mmd
