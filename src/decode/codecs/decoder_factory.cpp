/*
 * Maps codec flags to the functions that create their decoders, with variants of a codec sharing
 * one function.
 */
#include "decode/codecs/decoder_factory.h"

namespace mmd {

DecoderCreator FindDecoderCreator(CodecFlag codec) {
    switch (codec) {
        // `CreateH264Decoder` looks at `info.codec` again to choose the `Views`: `H264Stereo`
        // gives `Stereo`, `H264View` gives `Private`, and `H264` gives `None`.
        case CodecFlag::H264:
        case CodecFlag::H264View:
        case CodecFlag::H264Stereo: return CreateH264Decoder;
        case CodecFlag::Hevc:
        case CodecFlag::HevcMain10: return CreateHevcDecoder;
        case CodecFlag::MotionJpeg: return CreateMjpegDecoder;
        case CodecFlag::Mpeg2: return CreateMpeg2Decoder;
        case CodecFlag::Mpeg4:
        case CodecFlag::Mpeg4Vendor: return CreateMpeg4Decoder;
        case CodecFlag::Mpeg2Idct:
        case CodecFlag::Vc1Idct: return CreateIdctDecoder;
        case CodecFlag::Vc1: return CreateVc1Decoder;
        case CodecFlag::Av1: return CreateAv1Decoder;
        case CodecFlag::Vp9:
        case CodecFlag::Vp9Profile2: return CreateVp9Decoder;
        // Flags such as `None`, which `FindCodec` returns for unknown profiles, end here, so
        // callers must check for null before they call the result.
        default: return nullptr;
    }
}

}  // namespace mmd
