#pragma once

#include <cstdint>
#include <optional>

#include "decode/internal_targets.h"
#include "decode/status_history.h"

namespace mmd {

/// What decides how much memory the engine needs for a stream, and where. If a picture changes any of it, the
/// engine's stream is closed, and opened again with other memory. Codecs set only what matters to them.
struct StreamShape {
    uint32_t width = 0;
    uint32_t height = 0;
    std::optional<uint32_t> references{};  ///< reference frames, or with HEVC the DPB's size; unset at first
    uint32_t log2CodingTree = 0;           ///< HEVC: log2 of the side of a coding tree block, in pixels
    bool isHighBitDepth = false;
    /// H.264: references lie in one buffer, not in `InternalTargets`, as the application names the profile.
    bool hasReferenceBuffer = false;

    bool operator==(const StreamShape&) const = default;
};

/// What a codec has read in the application's picture parameters, for the base classes of its decoder.
struct CodedPicture {
    StreamShape stream;
    uint32_t width = 0;  ///< of this picture, which may differ from the size of the stream
    uint32_t height = 0;
    uint32_t granularity = 0;   ///< target widths are multiples of this from now on; 0: no change
    bool engineOption = false;  ///< the application's option for the engine; submitters ignore it
    bool hasFields = false;     ///< a field, or a frame that may be interlaced
    PictureStatus status{};     ///< the report that the application can ask for
    InternalTargets::Picture references{};  ///< unused by codecs without `InternalTargets`
};

}  // namespace mmd
