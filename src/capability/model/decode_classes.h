#pragma once

#include <cstdint>

#include "gpu/codec_flag.h"

namespace mmd {

/// The sizes by which streams are told apart: standard, high and ultra high definition.
inline constexpr uint64_t kLargestSdPicture = 768 * 576;
inline constexpr uint64_t kLargestHdPicture = 1920 * 1088;
inline constexpr uint64_t kLargestUhdPicture = 4096 * 4096;

/// Classes of streams that a GPU decodes, a bit for each codec, size and kind of scan, as the records of use
/// cases name them.
inline constexpr uint32_t kProgressiveClasses = 0x3FAF51C7;
inline constexpr uint32_t kInterlacedClasses = 0x0050AE38;
inline constexpr uint32_t kHighDefinitionClasses = 0x1B61CFC0;

/// Those of a stream, which may be interlaced or not; 0 for one that no record names.
uint32_t DecodeClassesOf(CodecFlag codec, uint32_t width, uint32_t height);
/// The high-definition class for a single one of standard definition; 0 if there is none.
uint32_t HighDefinitionClassOf(uint32_t sdClass);

}  // namespace mmd
