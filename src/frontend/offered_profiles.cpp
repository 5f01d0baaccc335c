#include "frontend/offered_profiles.h"

#include <algorithm>

#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "module/adapter_core.h"

namespace mmd {
namespace {

/// Whether the adapter offers a profile. The GPU must have its codec, and `row.offer` may be a further
/// condition. Only the profile for shader tests, which `Direct3d11` stands for, needs no codec.
bool IsOffered(const CodecProfile& row, const AdapterCore& adapter, ProfileOrder order) {
    using enum CodecProfile::Offer;
    if (row.offer == Direct3d11) return order == ProfileOrder::Dxx;
    const DecodeCaps& caps = adapter.GetDecodeCaps();
    if (!caps.HasCodec(row.codec)) return false;
    switch (row.offer) {
        case WithoutMpeg2Idct:  // a profile for MPEG-1 and 2
            return !caps.HasCodec(CodecFlag::Mpeg2Idct);
        case StandardDefinitionOnly: return caps.GetForceMpeg2SdOnly();
        case Level51: return caps.GetH264Level51Mode() != 0;
        case PublicHevc: return IsHevcProfileEnabled(adapter.GetSettings(), row.profile);
        default: return true;
    }
}

/// The codecs in the order in which Direct3D 11 hosts expect their profiles. `CodecFlag` explains them.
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
    CodecFlag::ShaderTestCommands,
    CodecFlag::Private14,
};

}  // namespace

size_t ListProfiles(const AdapterCore& adapter, ProfileOrder order, std::span<Guid> out) {
    size_t count = 0;
    const auto list = [&](const CodecProfile& row) {
        if (!IsOffered(row, adapter, order)) return;
        if (count < out.size()) out[count] = row.profile;
        ++count;
    };
    if (order == ProfileOrder::Dx9) std::ranges::for_each(CodecProfileTable(), list);
    if (order == ProfileOrder::Dxx)
        for (const CodecFlag codec : kDxxOrder)
            for (const CodecProfile& row : CodecProfileTable())
                if (row.codec == codec) list(row);
    return count;
}

}  // namespace mmd
