#pragma once

#include <memory>

#include "gpu/codec_flag.h"
#include "gpu/decode_stream_info.h"

namespace mmd {

class DecoderBase;
struct DecodeEnvironment;

/// Makes a decoder, whose buffers `DecoderBase::Init` makes later. Null if the codec doesn't take that size.
using DecoderFactory = std::unique_ptr<DecoderBase>(const DecodeEnvironment& environment,
                                                    const DecodeStreamInfo& info);
using DecoderCreator = DecoderFactory*;

// Functions of this type, one for each decoder class, defined in the file of that class.
DecoderFactory CreateAv1Decoder, CreateH264Decoder, CreateHevcDecoder, CreateIdctDecoder, CreateMjpegDecoder,
    CreateMpeg2Decoder, CreateMpeg4Decoder, CreateVc1Decoder, CreateVp9Decoder;

/// Returns the function that makes decoders for `codec`, or null for a codec without a decoder.
DecoderCreator FindDecoderCreator(CodecFlag codec);

}  // namespace mmd
