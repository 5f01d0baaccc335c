#pragma once

#include <cstdint>

namespace mmd {

/// What an application's decoder profile comes down to. A set of codecs is the union of their flags.
enum class CodecFlag : uint32_t {
    None = 0,
    Mpeg2Idct = 0x1,  ///< the host parses the stream and sends coefficients
    H264 = 0x2,
    Vc1 = 0x4,
    Mpeg2 = 0x8,
    Mpeg4Vendor = 0x10,
    NewH264Engine = 0x20,  ///< no codec: the GPU has the newer engine for H.264
    H264View = 0x80,
    Vc1Idct = 0x200,
    MotionJpeg = 0x400,
    H264Stereo = 0x1000,
    Mpeg4 = 0x2000,
    Hevc = 0x10000,
    HevcMain10 = 0x20000,
    Vp9 = 0x100000,
    Vp9Profile2 = 0x200000,
    Av1 = 0x400000,
};

}  // namespace mmd
