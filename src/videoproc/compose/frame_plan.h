#pragma once

#include <cstdint>
#include <optional>

#include "gpu/surface_format.h"
#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

/// When a GPU converts between HDR and SDR: before compositing, while compositing, or never.
enum class HdrSupport : uint8_t { None, BeforeCompositing, WhileCompositing };

/// What holds for all streams of a frame.
struct FrameFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;  ///< Invalid: there is no output yet
    PictureColors colors{};
    HdrSupport hdrSupport{};
    /// Whether the compositor converts RGB to this HDR frame's transfer function. The result is the same as
    /// by way of YUV, for a quarter of the memory traffic.
    bool composesRgbAsHdr = false;
    float gamma = 1;  ///< the user's exponent for video on SDR frames
    /// Whether videos may be drawn straight onto the frame, and all else composed around and over them.
    bool drawsVideosFirst = false;
    std::optional<RgbRange> userRange{};
    /// Where the compositor expects the chroma of unrotated video. Empty if it handles any siting.
    std::optional<ChromaSiting> siting{};
    bool isProtected = false;  ///< if a stream or an output is
};

/// What an application says of a stream, and what features do for it.
struct StreamFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;
    PictureColors colors{};
    bool isVideo = true;
    bool hasKey = false;              ///< a luma key makes some pixels transparent
    bool needsHdrConversion = false;  ///< to the frame, or to its display's range
    bool isScaled = false;
    bool isDownscaled = false;  ///< in one direction at least
    bool isProcessed = false;   ///< by features or deinterlacing
    bool isAdjusted = false;
    bool hasOtherSiting = false;    ///< not sited where the compositor expects it
    bool isResampledLater = false;  ///< from a copy of the chroma
    /// Whether it can be drawn before the other layers: it's opaque, and shares no chroma samples with them.
    bool canBeDrawnDirectly = false;
};

/// How a stream's picture is prepared for compositing.
struct StreamPlan {
    enum class HdrState : uint8_t {
        Unchanged,
        Converted,       ///< to the range of the frame
        ConvertedKeyed,  ///< the original picture's luma key masks the result
        Recoded,         ///< RGB, without tone mapping
    };
    /// What limits RGB to the range from 16 to 235.
    enum class Range : uint8_t {
        Full,      ///< nothing: it keeps its range
        ByMatrix,  ///< the matrix that makes RGB, or changes it
        Widened,   ///< the other way round: limited RGB becomes full-range
        Last,      ///< a grey layer that is blended with the video
    };

    HdrState hdrState{};
    Range range{};
    bool usesSource = false;  ///< the application's own picture is composed
    /// What the compositor gets. Video in RGB is already adjusted and has the user's gamma.
    SurfaceFormat format = SurfaceFormat::Invalid;
    bool isDrawnDirectly = false;  ///< straight onto the frame, where the compositor leaves it

    bool operator==(const StreamPlan&) const = default;
};

StreamPlan::Range PlanRange(const StreamFacts& stream, const FrameFacts& frame);
StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame);

}  // namespace mmd
