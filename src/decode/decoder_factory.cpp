/*
 * Picks the function that creates a decoder; three H.264 flags share one.
 */
#include "decode/decoder_factory.h"

namespace mmd {

DecoderCreator FindDecoderCreator(CodecFlag codec) {
    switch (codec) {
        case CodecFlag::H264:
        case CodecFlag::H264View:
        case CodecFlag::H264Stereo:
            return CreateH264Decoder;
        default:
            // Null means no creator matches, so check before calling.
            return nullptr;
    }
}

}  // namespace mmd
