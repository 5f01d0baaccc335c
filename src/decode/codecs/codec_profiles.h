#pragma once

#include <cstdint>
#include <span>

#include "gpu/codec_flag.h"
#include "mmd/decoder_names.h"

namespace mmd {

class Settings;

/// A GUID by which applications ask for a decoder; some codecs have several. Encoders, the compute runtime
/// and shader tests have one, too: applications find them among the decoders, and then send them commands.
struct CodecProfile {
    /// When applications see the profile. Except for `Direct3d11`, the GPU must also have the codec.
    enum class Offer : uint8_t {
        Always,
        WithoutMpeg2Idct,        ///< only if the GPU lacks `CodecFlag::Mpeg2Idct`
        StandardDefinitionOnly,  ///< only if MPEG-2 is limited to standard definition
        Level51,                 ///< only if the GPU decodes H.264 of level 5.1
        PublicHevc,              ///< only if `IsHevcProfileEnabled`
        Direct3d11,              ///< on every GPU, but only with Direct3D 11
    };

    Guid profile;
    CodecFlag codec;
    Offer offer = Offer::Always;
    /// False: applications see the profile in lists, but can't create a decoder with it.
    bool isServed = true;
};

/// All profiles, in the order in which Direct3D 9 hosts list them.
std::span<const CodecProfile> CodecProfileTable();

/// Returns the codec of a profile, or `None` if it is unknown or not served.
CodecFlag FindCodec(const Guid& guid);

/// Whether `guid` is one of the two public HEVC profiles, and the settings let applications use it.
bool IsHevcProfileEnabled(const Settings& settings, const Guid& guid);

}  // namespace mmd
