#pragma once

#include <span>

#include "gpu/codec_flag.h"
#include "mmd/decoder_names.h"

namespace mmd {

class Settings;

struct CodecProfile {
    Guid profile;
    CodecFlag codec;
};

/// Every profile that stands for a codec. Some codecs have several.
std::span<const CodecProfile> CodecProfileTable();

/// `None` for a profile that no decoder serves.
CodecFlag FindCodec(const Guid& guid);

/// Whether the settings let applications see one of the two public HEVC profiles. False for any other.
bool IsHevcProfileEnabled(const Settings& settings, const Guid& guid);

}  // namespace mmd
