#pragma once

#include <memory>

#include "gpu/codec_flag.h"

namespace mmd {

class DecoderBase;
struct DecodeEnvironment;
struct DecodeStreamInfo;

/// Makes a decoder, still without buffers (`DecoderBase::Init`). Null if the codec doesn't take that size.
using DecoderCreator = std::unique_ptr<DecoderBase> (*)(const DecodeEnvironment& environment,
                                                        const DecodeStreamInfo& info);

// One for each decoder class, defined in that decoder's file.

std::unique_ptr<DecoderBase> CreateH264Decoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateHevcDecoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateMjpegDecoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateMpeg2Decoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateMpeg4Decoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateIdctDecoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateVc1Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateAv1Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info);
std::unique_ptr<DecoderBase> CreateVp9Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info);

/// Returns the function that makes decoders for `codec`, or null for a codec without a decoder.
DecoderCreator FindDecoderCreator(CodecFlag codec);

}  // namespace mmd
