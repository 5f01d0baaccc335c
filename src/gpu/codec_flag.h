#pragma once

#include <cstdint>

namespace mmd {

/// The codec of a decoder profile, and other things that an application can ask for as a decoder. Each is a
/// bit, so that a number can stand for a set of them.
enum class CodecFlag : uint32_t {
    None = 0,
    Mpeg2Idct = 0x1,  ///< inverse DCT only: the application parses the stream and sends coefficients
    H264 = 0x2,
    Vc1 = 0x4,
    Mpeg2 = 0x8,
    Mpeg4Vendor = 0x10,
    NewH264Engine = 0x20,  ///< not a codec: the GPU has the newer H.264 engine
    Private6 = 0x40,       ///< private profiles are offered, but nothing decodes them
    H264View = 0x80,       ///< one view of a stereo stream
    Private8 = 0x100,
    Vc1Idct = 0x200,  ///< inverse DCT only, as `Mpeg2Idct`
    MotionJpeg = 0x400,
    EncoderCommands = 0x800,  ///< not a codec: applications send encoders their commands as if to a decoder
    H264Stereo = 0x1000,      ///< both views of a stereo stream
    Mpeg4 = 0x2000,
    Private14 = 0x4000,
    ComputeCommands = 0x8000,  ///< as `EncoderCommands`, for compute programs
    Hevc = 0x10000,
    HevcMain10 = 0x20000,
    Private18 = 0x40000,
    PipeJpeg = 0x80000,  ///< not a codec: a display pipe has a JPEG decoder
    Vp9 = 0x100000,
    Vp9Profile2 = 0x200000,
    Av1 = 0x400000,
    ShaderTestCommands = 0x800000,  ///< as `EncoderCommands`, for tests of GPU programs
};

/// A set of codecs: the bits of all of them.
template <typename... Codecs>
constexpr uint32_t CodecSet(Codecs... codecs) {
    return (static_cast<uint32_t>(codecs) | ... | 0u);
}

}  // namespace mmd
