#pragma once

#include <memory>

#include "gpu/codec_flag.h"

namespace mmd {

class DecoderBase;
struct DecodeEnvironment;
struct DecodeStreamInfo;

/// Makes the decoder for a stream. Null when the codec does not take pictures of that size.
using DecoderCreator = std::unique_ptr<DecoderBase> (*)(const DecodeEnvironment& environment,
                                                        const DecodeStreamInfo& info);

// One for each family of codecs, next to its decoder.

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

/// Null for a codec that no decoder serves.
DecoderCreator FindDecoderCreator(CodecFlag codec);

}  // namespace mmd
