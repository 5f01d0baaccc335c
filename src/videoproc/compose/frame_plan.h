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

/// What holds for all streams of a frame. `format` and `colors` are those of its output.
struct FrameFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;  ///< Invalid: there is no output yet
    PictureColors colors{};
    HdrSupport hdrSupport{};
    /// Whether the compositor converts RGB streams to this HDR frame's transfer function. `StreamProcess`
    /// could do so, too, but by way of YUV, with four times the memory traffic.
    bool composesRgbAsHdr = false;
    float gamma = 1;  ///< the user's exponent for video on SDR frames
    /// Whether `StreamProcess` may draw videos straight onto the frame, before the compositor adds the rest.
    bool drawsVideosFirst = false;
    std::optional<RgbRange> userRange{};  ///< for videos on RGB displays; empty: the user has chosen none
    /// Where the compositor expects the chroma samples of unrotated video. Empty if it handles any siting.
    std::optional<ChromaSiting> siting{};
    bool isProtected = false;  ///< if a stream or an output is
};

/// What `PlanStream` knows of a stream.
struct StreamFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;
    PictureColors colors{};
    bool isVideo = true;
    bool hasKey = false;              ///< a luma key makes some pixels transparent
    bool needsHdrConversion = false;  ///< to the frame's transfer function and gamut, or its display's range
    bool isScaled = false;
    bool isDownscaled = false;         ///< in one direction at least
    bool isProcessed = false;          ///< by features or deinterlacing
    bool isAdjusted = false;           ///< the application changes brightness, contrast, hue or saturation
    bool hasOtherSiting = false;       ///< its chroma samples lie elsewhere than the compositor expects them
    bool composerMovesChroma = false;  ///< `FrameComposer` could move them there, by a copy of the chroma
    /// Whether it could be drawn before the other layers, as nothing below or beside it is blended with it.
    bool canBeDrawnDirectly = false;
};

/// How `StreamProcess` prepares a stream's picture for the compositor.
struct StreamPlan {
    enum class HdrState : uint8_t {
        Unchanged,
        Converted,       ///< video, tone-mapped to what the frame or its display can show
        ConvertedKeyed,  ///< the same; the luma key is then applied by the original picture
        Recoded,         ///< RGB that gets the frame's transfer function and gamut, without tone mapping
    };
    /// How a picture gets the range of RGB that its frame has: full, or limited to 16 to 235.
    enum class Range : uint8_t {
        Unchanged,           ///< it has it, or the frame is YUV
        LimitedByMatrix,     ///< limited by the matrix that converts it to RGB, or from RGB to RGB
        ExpandedToFull,      ///< limited RGB becomes full-range, by a matrix
        LimitedByGreyLayer,  ///< limited at the very end, by blending with a grey layer
    };

    HdrState hdrState{};
    Range range{};
    bool usesSource = false;  ///< nothing is prepared: the compositor reads the application's own picture
    /// Of the picture that the compositor gets. RGB made of video has colour controls and gamma already.
    SurfaceFormat format = SurfaceFormat::Invalid;
    bool isDrawnDirectly = false;  ///< straight onto the frame, where the compositor leaves it

    bool operator==(const StreamPlan&) const = default;
};

/// Decides how a stream's picture gets the range of RGB that the frame has.
StreamPlan::Range PlanRange(const StreamFacts& stream, const FrameFacts& frame);
/// Decides how a stream is prepared: with few passes, but without losing colours that the frame can show.
StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame);

}  // namespace mmd
