#include "decode/codecs/codec_profiles.h"

#include <algorithm>

#include "mmd/private_devices.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum CodecFlag;
using enum CodecProfile::Offer;

/// Profiles named `Vendor` are for applications that know this library. Whatever their number, they get the
/// same decoder. Nothing decodes the `Private` ones. Entries with `Commands` aren't decoders.
constexpr CodecProfile kTable[] = {
    // profile, codec, when it is offered (by default always), whether it is served (by default it is)
    {profile::kMpeg2, Mpeg2},
    {profile::kMpeg2And1, Mpeg2, WithoutMpeg2Idct},
    {profile::kMpeg2Idct, Mpeg2Idct},
    {profile::kMpeg2StandardDefinition, Mpeg2Idct, StandardDefinitionOnly, false},
    {profile::kH264, H264},
    {profile::kH264Vendor, H264},
    {profile::kH264Level51, H264, Level51},
    {profile::kH264View, H264View},
    {profile::kHevc, Hevc, PublicHevc},
    {profile::kHevcVendor1, Hevc},
    {profile::kHevcVendor2, Hevc},
    {profile::kHevcVendor3, Hevc},
    {profile::kVc1, Vc1},
    {profile::kVc1Vendor, Vc1},
    {profile::kMpeg4Vendor, Mpeg4Vendor},
    {profile::kHevcMain10, HevcMain10, PublicHevc},
    {profile::kHevcMain10Vendor1, HevcMain10},
    {profile::kHevcMain10Vendor2, HevcMain10},
    {profile::kHevcMain10Vendor3, HevcMain10},
    {profile::kH264StereoProgressive, H264Stereo},
    {profile::kH264Stereo, H264Stereo},
    {profile::kMpeg4, Mpeg4},
    {profile::kVc1Idct, Vc1Idct},
    {profile::kWmv9Idct, Vc1Idct},
    {profile::kMotionJpeg, MotionJpeg},
    {profile::kVp9, Vp9},
    {profile::kVp9Profile2, Vp9Profile2},
    {profile::kAv1, Av1},
    {profile::kPrivate6, Private6},
    {profile::kPrivate8, Private8, Always, false},
    {private_device::kEncoders, EncoderCommands},
    {private_device::kEncoderLibraries, EncoderCommands},
    {private_device::kCompute, ComputeCommands},
    {profile::kPrivate18, Private18, Always, false},
    {profile::kPrivate14, Private14},
    {private_device::kShaderTests, ShaderTestCommands, Direct3d11},
};

}  // namespace

std::span<const CodecProfile> CodecProfileTable() { return kTable; }

CodecFlag FindCodec(const Guid& guid) {
    const auto found = std::ranges::find(kTable, guid, &CodecProfile::profile);
    return found != std::end(kTable) && found->isServed ? found->codec : None;
}

bool IsHevcProfileEnabled(const Settings& settings, const Guid& guid) {
    constexpr uint32_t kMainBit = 1, kMain10Bit = 2;
    const bool isMain10 = guid == profile::kHevcMain10;
    if (!isMain10 && guid != profile::kHevc) return false;
    if (settings.IsOn(isMain10 ? Setting::VForceWimH265MAIN10 : Setting::VForceWimH265)) return true;
    // If the profile's own switch is off, software vendors (ISV) or makers of computers (OEM) may allow it.
    const uint32_t allowed =
        settings.GetValue(Setting::VForceWimH265ISV) | settings.GetValue(Setting::VForceWimH265OEM);
    return allowed & (isMain10 ? kMain10Bit : kMainBit);
}

}  // namespace mmd
