#include "capability/model/decode_classes.h"

namespace mmd {
namespace {

/// GPUs support decoding by classes of streams, which are bits.
struct CodecClasses {
    uint32_t codecs;                ///< a set of `CodecFlag`
    decode_class::OfCodec classes;  ///< SD interlaced, SD progressive, HD interlaced, HD progressive
    bool hasUhd = false;            ///< larger streams have a class of their own; otherwise they count as HD
};

using enum CodecFlag;
constexpr CodecClasses kCodecClasses[] = {
    {CodecSet(Mpeg2Idct, Mpeg2), decode_class::kMpeg2},
    {CodecSet(H264), decode_class::kH264, true},
    {CodecSet(Vc1), decode_class::kVc1},
    {CodecSet(Mpeg4Vendor, Mpeg4), decode_class::kMpeg4},
    {CodecSet(H264View, H264Stereo), decode_class::kH264Views},
    {CodecSet(Vc1Idct), decode_class::kVc1Idct},
    {CodecSet(MotionJpeg), decode_class::kMotionJpeg},
    {CodecSet(Hevc, HevcMain10), decode_class::kHevc, true},
    {CodecSet(Vp9, Vp9Profile2), decode_class::kVp9},
    {CodecSet(Av1), decode_class::kAv1},
};

}  // namespace

/// The classes of a stream, by codec and size, for both interlaced and progressive pictures.
uint32_t DecodeClassesOf(CodecFlag codec, uint32_t width, uint32_t height) {
    const uint64_t pixels = uint64_t{width} * height;
    if (pixels == 0 || pixels > kLargestUhdPicture) return 0;
    for (const auto& [codecs, classes, hasUhd] : kCodecClasses) {
        if (!(codecs & static_cast<uint32_t>(codec))) continue;
        const auto& [sdInterlaced, sdProgressive, hdInterlaced, hdProgressive] = classes;
        if (pixels <= kLargestSdPicture) return sdInterlaced | sdProgressive;
        return pixels > kLargestHdPicture && hasUhd ? decode_class::kUhd : hdInterlaced | hdProgressive;
    }
    return 0;
}

/// The HD class of the same codec as an SD class, also interlaced or progressive; 0 if there is none. SD
/// streams may also run in use cases for that class.
uint32_t HighDefinitionClassOf(uint32_t sdClass) {
    for (const auto& [codecs, classes, hasUhd] : kCodecClasses) {
        const auto& [sdInterlaced, sdProgressive, hdInterlaced, hdProgressive] = classes;
        if (sdClass == sdInterlaced) return hdInterlaced;
        if (sdClass == sdProgressive) return hdProgressive;
    }
    return 0;
}

}  // namespace mmd
