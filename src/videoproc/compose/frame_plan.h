#pragma once

#include <cstdint>
#include <optional>

#include "gpu/surface_format.h"
#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

/// When a GPU changes the light of pictures: before they are laid over each other, while they are, or never.
enum class HdrPrograms : uint8_t { None, First, Composing };

/// What holds for all streams of a frame.
struct FrameFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;  ///< Invalid: there is no output yet
    PictureColors colors{};
    HdrPrograms programs{};
    /// Whether the programs that compose bring RGB into the light of this bright frame. Pictures are the same
    /// as by way of planes, for a quarter of the memory traffic.
    bool composesRgbAsHdr = false;
    float gamma = 1;  ///< the power that the user wants films raised to, unless the frame is bright
    /// Whether films may be drawn to their places before all else is composed around and over them.
    bool drawsVideosFirst = false;
    std::optional<RgbRange> usersRange{};
    /// Where the programs that compose look for the chroma of planes that aren't turned. Empty if they know
    /// where it lies.
    std::optional<ChromaSiting> siting{};
    bool isProtected = false;  ///< as some stream or output is
};

/// What an application says of a stream, and what features do for it.
struct StreamFacts {
    SurfaceFormat format = SurfaceFormat::Invalid;
    PictureColors colors{};
    bool isVideo = true;
    bool hasKey = false;              ///< luma tells where it shows
    bool needsHdrConversion = false;  ///< to the frame's colorimetry, or its display's range
    bool isScaled = false;
    bool isReduced = false;   ///< in one direction at least
    bool isImproved = false;  ///< by features, or it has fields
    bool isAdjusted = false;
    bool hasOtherSiting = false;    ///< of its chroma, which the compositor would misplace
    bool isResampledLater = false;  ///< in a copy for the compositor
    /// Whether nothing shows through, and its place on the frame shares no chroma with others.
    bool hasOwnPlace = false;
};

/// How a stream is made. Nothing here depends on what else its frame shows.
struct StreamPlan {
    enum class HdrState : uint8_t {
        Unchanged,
        Converted,       ///< to the frame's colorimetry
        ConvertedKeyed,  ///< the picture as it was then tells where the new one shows
        Recoded,         ///< RGB keeps its tones
    };
    /// Who brings RGB into the range from 16 to 235, if it has to get there.
    enum class Range : uint8_t {
        Full,
        ByMatrix,
        Widened,  ///< RGB that has this range gets the full one
        Last,     ///< once all else is done
    };

    HdrState hdrState{};
    Range range{};
    bool usesSource = false;  ///< the application's own picture is composed
    /// In which it is composed. A film that has become RGB is adjusted, and has the user's gamma.
    SurfaceFormat format = SurfaceFormat::Invalid;
    bool isFinal = false;  ///< the frame shows it as it is drawn, so that happens in its place

    bool operator==(const StreamPlan&) const = default;
};

StreamPlan::Range PlanRange(const StreamFacts& stream, const FrameFacts& frame);
StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame);

}  // namespace mmd
