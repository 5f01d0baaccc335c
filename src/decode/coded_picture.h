#pragma once

#include <cstdint>
#include <optional>

#include "decode/internal_targets.h"
#include "decode/status_history.h"

namespace mmd {

/// What the engine's memory for a stream depends on. If a picture changes it, the stream is reset: closed,
/// and opened again with other memory. A codec only sets what its memory depends on.
struct StreamShape {
    uint32_t width = 0;
    uint32_t height = 0;
    std::optional<uint32_t> references{};  ///< frames that are kept; nothing before the first picture
    uint32_t log2CodingTree = 0;           ///< HEVC: the side of a coding tree block
    bool isHighBitDepth = false;
    bool hasProfile = false;  ///< H.264: the application names the profile; references then lie elsewhere

    bool operator==(const StreamShape&) const = default;
};

/// What a codec has read in the application's picture parameters, for the base classes of its decoder.
struct CodedPicture {
    StreamShape stream;
    uint32_t width = 0;  ///< of this picture; some codecs change it within a stream
    uint32_t height = 0;
    uint32_t granularity = 0;   ///< from now on, widths of targets are rounded up to a multiple of it or more
    bool engineOption = false;  ///< for the submitter; none has a use for it
    bool hasFields = false;     ///< a field, or a frame that may be interlaced
    PictureStatus status{};     ///< the report that the application can ask for
    InternalTargets::Picture references{};  ///< for codecs that may use `InternalTargets`
};

}  // namespace mmd
