#include "frontend/offered_profiles.h"

#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "mmd/private_devices.h"
#include "module/adapter_core.h"

namespace mmd {
namespace {

/// What else has to hold for a profile of a codec that the adapter has.
enum class Condition : uint8_t { None, NoMpeg2Idct, StandardDefinition, Level51, HevcEnabled };

struct OfferedProfile {
    CodecFlag codec;
    Guid profile;
    Condition condition = Condition::None;
};

/// In the order of Direct3D 9. Some have no decoder behind them.
constexpr OfferedProfile kOffered[] = {
    {CodecFlag::Mpeg2, profile::kMpeg2},
    {CodecFlag::Mpeg2, profile::kMpeg2And1, Condition::NoMpeg2Idct},
    {CodecFlag::Mpeg2Idct, profile::kMpeg2Idct},
    {CodecFlag::Mpeg2Idct, profile::kMpeg2StandardDefinition, Condition::StandardDefinition},
    {CodecFlag::H264, profile::kH264},
    {CodecFlag::H264, profile::kH264Vendor},
    {CodecFlag::H264, profile::kH264Level51, Condition::Level51},
    {CodecFlag::H264View, profile::kH264View},
    {CodecFlag::Hevc, profile::kHevc, Condition::HevcEnabled},
    {CodecFlag::Hevc, profile::kHevcVendor1},
    {CodecFlag::Hevc, profile::kHevcVendor2},
    {CodecFlag::Hevc, profile::kHevcVendor3},
    {CodecFlag::Vc1, profile::kVc1},
    {CodecFlag::Vc1, profile::kVc1Vendor},
    {CodecFlag::Mpeg4Vendor, profile::kMpeg4Vendor},
    {CodecFlag::HevcMain10, profile::kHevcMain10, Condition::HevcEnabled},
    {CodecFlag::HevcMain10, profile::kHevcMain10Vendor1},
    {CodecFlag::HevcMain10, profile::kHevcMain10Vendor2},
    {CodecFlag::HevcMain10, profile::kHevcMain10Vendor3},
    {CodecFlag::H264Stereo, profile::kH264StereoProgressive},
    {CodecFlag::H264Stereo, profile::kH264Stereo},
    {CodecFlag::Mpeg4, profile::kMpeg4},
    {CodecFlag::Vc1Idct, profile::kVc1Idct},
    {CodecFlag::Vc1Idct, profile::kWmv9Idct},
    {CodecFlag::MotionJpeg, profile::kMotionJpeg},
    {CodecFlag::Vp9, profile::kVp9},
    {CodecFlag::Vp9Profile2, profile::kVp9Profile2},
    {CodecFlag::Av1, profile::kAv1},
    {CodecFlag::Private6, profile::kPrivate6},
    {CodecFlag::Private8, profile::kPrivate8},
    {CodecFlag::EncoderCommands, private_device::kEncoders},
    {CodecFlag::EncoderCommands, private_device::kEncoderLibraries},
    {CodecFlag::ComputeCommands, private_device::kCompute},
    {CodecFlag::Private18, profile::kPrivate18},
    {CodecFlag::Private14, profile::kPrivate14},
};

bool IsOffered(const OfferedProfile& offered, const AdapterCore& adapter) {
    const DecodeCaps& caps = adapter.GetDecodeCaps();
    if (!caps.HasCodec(offered.codec)) return false;
    switch (offered.condition) {
        case Condition::NoMpeg2Idct:
            return !caps.HasCodec(CodecFlag::Mpeg2Idct);
        case Condition::StandardDefinition:
            return caps.GetForceMpeg2SdOnly();
        case Condition::Level51:
            return caps.GetH264Level51Mode() != 0;
        case Condition::HevcEnabled:
            return IsHevcProfileEnabled(adapter.GetSettings(), offered.profile);
        case Condition::None:
            break;
    }
    return true;
}

/// The codecs in the order of Direct3D 11; `None` stands for the commands of tests, which are always there.
constexpr CodecFlag kDxxOrder[] = {
    CodecFlag::Mpeg2,
    CodecFlag::Mpeg2Idct,
    CodecFlag::H264,
    CodecFlag::H264View,
    CodecFlag::Hevc,
    CodecFlag::H264Stereo,
    CodecFlag::Vc1,
    CodecFlag::Mpeg4Vendor,
    CodecFlag::Mpeg4,
    CodecFlag::Vc1Idct,
    CodecFlag::MotionJpeg,
    CodecFlag::Private6,
    CodecFlag::EncoderCommands,
    CodecFlag::ComputeCommands,
    CodecFlag::HevcMain10,
    CodecFlag::Vp9,
    CodecFlag::Vp9Profile2,
    CodecFlag::Av1,
    CodecFlag::None,
    CodecFlag::Private14,
};

}  // namespace

size_t ListProfiles(const AdapterCore& adapter, ProfileOrder order, std::span<Guid> out) {
    size_t count = 0;
    const auto list = [&](const Guid& profile) {
        if (count < out.size()) out[count] = profile;
        ++count;
    };
    if (order == ProfileOrder::Dx9) {
        for (const OfferedProfile& offered : kOffered) {
            if (IsOffered(offered, adapter)) list(offered.profile);
        }
        return count;
    }
    for (const CodecFlag codec : kDxxOrder) {
        if (codec == CodecFlag::None) list(private_device::kShaderTests);
        for (const OfferedProfile& offered : kOffered) {
            if (offered.codec == codec && IsOffered(offered, adapter)) list(offered.profile);
        }
    }
    return count;
}

}  // namespace mmd
