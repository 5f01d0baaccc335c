#pragma once

#include <array>
#include <cstdint>

#include "gpu/codec_flag.h"

namespace mmd {

/// The most pixels of standard, high and ultra high definition (SD, HD, UHD).
inline constexpr uint64_t kLargestSdPicture = 768 * 576;
inline constexpr uint64_t kLargestHdPicture = 1920 * 1088;
inline constexpr uint64_t kLargestUhdPicture = 4096 * 4096;

/// Classes of streams that GPUs decode. Each combination of a codec, SD or HD, and interlaced or progressive
/// has a bit. Use cases and the features `Decode1stStream` and `Decode2ndStream` have masks of them.
namespace decode_class {
// All codecs together.
inline constexpr uint32_t kSdInterlaced = 0x102038, kSdProgressive = 0x248A1007;
inline constexpr uint32_t kHdInterlaced = 0x408E00, kHdProgressive = 0x132141C0;
inline constexpr uint32_t kUhd = 0x8000000;
inline constexpr uint32_t kStereo = 0x30000;
inline constexpr uint32_t kSmallInternet = 0x40000;  ///< small videos that browsers show, of any codec

inline constexpr uint32_t kInterlaced = kSdInterlaced | kHdInterlaced;
inline constexpr uint32_t kProgressive = kSdProgressive | kHdProgressive | kUhd | kSmallInternet;
inline constexpr uint32_t kHighDefinition = kHdInterlaced | kHdProgressive | kUhd;

/// The classes of a codec: SD interlaced, SD progressive, HD interlaced, HD progressive. 0 if there is none.
using OfCodec = std::array<uint32_t, 4>;
inline constexpr OfCodec kH264{0x8, 0x1, 0x200, 0x40};
inline constexpr OfCodec kVc1{0x10, 0x2, 0x400, 0x80};
inline constexpr OfCodec kMpeg2{0x20, 0x4, 0x800, 0x100};
inline constexpr OfCodec kMpeg4{0x2000, 0x1000, 0x8000, 0x4000};
inline constexpr OfCodec kH264Views{0, 0x20000, 0, 0x10000};
inline constexpr OfCodec kVc1Idct{0x100000, 0x80000, 0x400000, 0x200000};
inline constexpr OfCodec kMotionJpeg{0, 0x800000, 0, 0x1000000};
inline constexpr OfCodec kHevc{0, 0x4000000, 0, 0x2000000};
inline constexpr OfCodec kVp9{0, 0x20000000, 0, 0x10000000};
inline constexpr OfCodec kAv1{0, 0x40000000, 0, 0x80000000};
}  // namespace decode_class

/// The classes of a stream, both interlaced and progressive. 0 if no class fits.
uint32_t DecodeClassesOf(CodecFlag codec, uint32_t width, uint32_t height);
/// The HD class of the same codec and scan type as a single SD class. 0 if there is none.
uint32_t HighDefinitionClassOf(uint32_t sdClass);

}  // namespace mmd
