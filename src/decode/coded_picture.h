#pragma once

#include <cstdint>
#include <optional>

#include "decode/internal_targets.h"
#include "decode/status_history.h"

namespace mmd {

/// What the engine's stream and its memory are made for. When it changes, the stream is closed and opened
/// anew. Codecs set what matters to them and leave the rest.
struct StreamShape {
    uint32_t width = 0;
    uint32_t height = 0;
    std::optional<uint32_t> references{};  ///< as the latest picture has it; nothing before the first one
    uint32_t log2CodingTree = 0;
    bool isHighBitDepth = false;
    bool hasProfile = false;  ///< told by the application

    bool operator==(const StreamShape&) const = default;
};

/// All that a decoder's base class wants to know of a picture. The codec reads it from the application's
/// picture parameters.
struct CodedPicture {
    StreamShape stream;
    uint32_t width = 0;  ///< of this picture; some codecs change it within a stream
    uint32_t height = 0;
    uint32_t granularity = 0;   ///< the least that the widths of targets are rounded up to from now on
    bool engineOption = false;  ///< goes with the submission
    bool hasFields = false;     ///< a field, or a frame that may be interlaced
    PictureStatus status{};
    InternalTargets::Picture references{};
};

}  // namespace mmd
