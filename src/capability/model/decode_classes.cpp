#include "capability/engine/decode_classes.h"

#include <algorithm>
#include <array>

#include "gpu/codec_flag.h"

namespace mmd {
namespace {

struct CodecClasses {
    uint32_t codecs;
    uint32_t sd;
    uint32_t hd;
    uint32_t uhd = 0;  ///< 0: as `hd`
};

using enum CodecFlag;
constexpr CodecClasses kCodecClasses[] = {
    {CodecSet(Mpeg2Idct, Mpeg2), 0x24, 0x900},
    {CodecSet(H264), 0x9, 0x240, 0x8000000},
    {CodecSet(Vc1), 0x12, 0x480},
    {CodecSet(Mpeg4Vendor, Mpeg4), 0x3000, 0xC000},
    {CodecSet(H264View, H264Stereo), 0x20000, 0x10000},
    {CodecSet(Vc1Idct), 0x180000, 0x600000},
    {CodecSet(MotionJpeg), 0x800000, 0x1000000},
    {CodecSet(Hevc, HevcMain10), 0x4000000, 0x2000000, 0x8000000},
    {CodecSet(Vp9, Vp9Profile2), 0x20000000, 0x10000000},
    {CodecSet(Av1), 0x40000000, 0x80000000},
};

/// The numbers of the bits.
constexpr std::array<std::array<uint8_t, 2>, 14> kPartners{{{0, 6},
                                                            {1, 7},
                                                            {2, 8},
                                                            {3, 9},
                                                            {4, 10},
                                                            {5, 11},
                                                            {12, 14},
                                                            {13, 15},
                                                            {17, 16},
                                                            {19, 21},
                                                            {20, 22},
                                                            {23, 24},
                                                            {26, 25},
                                                            {29, 28}}};

}  // namespace

uint32_t DecodeClassesOf(CodecFlag codec, uint32_t width, uint32_t height) {
    const auto row = std::ranges::find_if(kCodecClasses, [codec](const CodecClasses& classes) {
        return (classes.codecs & static_cast<uint32_t>(codec)) != 0;
    });
    const uint64_t pixels = uint64_t{width} * height;
    if (row == std::end(kCodecClasses) || pixels == 0 || pixels > kLargestUhdPicture) return 0;
    if (pixels <= kLargestSdPicture) return row->sd;
    return pixels <= kLargestHdPicture || row->uhd == 0 ? row->hd : row->uhd;
}

uint32_t HighDefinitionClassOf(uint32_t sdClass) {
    for (const auto [sd, hd] : kPartners) {
        if (sdClass == 1u << sd) return 1u << hd;
    }
    return 0;
}

}  // namespace mmd
