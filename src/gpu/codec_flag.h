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
    Private6 = 0x40,       ///< the private ones are offered, but no decoder is behind them
    H264View = 0x80,
    Private8 = 0x100,
    Vc1Idct = 0x200,
    MotionJpeg = 0x400,
    EncoderCommands = 0x800,  ///< "decoders" that carry commands to other parts of the library
    H264Stereo = 0x1000,
    Mpeg4 = 0x2000,
    Private14 = 0x4000,
    ComputeCommands = 0x8000,
    Hevc = 0x10000,
    HevcMain10 = 0x20000,
    Private18 = 0x40000,
    PipeJpeg = 0x80000,  ///< no codec: a display pipe has a JPEG decoder
    Vp9 = 0x100000,
    Vp9Profile2 = 0x200000,
    Av1 = 0x400000,
    ShaderTestCommands = 0x800000,
};

/// The union of some codecs' flags.
template <typename... Codecs>
constexpr uint32_t CodecSet(Codecs... codecs) {
    return (static_cast<uint32_t>(codecs) | ... | 0u);
}

}  // namespace mmd
