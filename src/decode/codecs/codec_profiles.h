#pragma once

#include <cstdint>
#include <span>

#include "gpu/codec_flag.h"
#include "mmd/decoder_names.h"

namespace mmd {

class Settings;

/// A name by which applications ask for a decoder. Some codecs have several.
struct CodecProfile {
    /// When applications are told of it, if the GPU has the codec.
    enum class Offer : uint8_t {
        Always,
        WithoutMpeg2Idct,        ///< by GPUs that don't have that codec
        StandardDefinitionOnly,  ///< where MPEG-2 is limited to it
        Level51,                 ///< where H.264 goes so far
        PublicHevc,              ///< if `IsHevcProfileEnabled`
        Direct3d11,              ///< and there whatever the GPU has
    };

    Guid profile;
    CodecFlag codec;
    Offer offer = Offer::Always;
    bool isServed = true;  ///< by a decoder, or by commands
};

/// Hosts of Direct3D 9 hear of them in this order.
std::span<const CodecProfile> CodecProfileTable();

/// `None` for a profile that no decoder serves.
CodecFlag FindCodec(const Guid& guid);

/// Whether the settings let applications see one of the two public HEVC profiles. False for any other.
bool IsHevcProfileEnabled(const Settings& settings, const Guid& guid);

}  // namespace mmd
