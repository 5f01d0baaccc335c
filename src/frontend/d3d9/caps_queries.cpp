#include "frontend/d3d9/caps_queries.h"

#include <algorithm>
#include <bit>
#include <span>

#include "decode/codec_profiles.h"
#include "decode/decode_caps.h"
#include "frontend/d3d9/host_result.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "services/trace.h"

namespace mmd {
namespace {

using namespace host_result;

/// What else has to hold for a profile of a codec that the adapter has.
enum class Condition : uint8_t { None, NoMpeg2Idct, StandardDefinition, Level51, HevcEnabled };

struct OfferedProfile {
    CodecFlag codec;
    Guid profile;
    Condition condition = Condition::None;
};

/// In the order in which the host hears of them. Some have no decoder behind them.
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
    {CodecFlag::EncoderCommands, profile::kEncoderCommands},
    {CodecFlag::EncoderCommands, profile::kFirstEncoderCommands},
    {CodecFlag::ComputeCommands, profile::kComputeCommands},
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

/// Writes the profiles into `out`, or only counts them when it is null.
uint32_t ListProfiles(const AdapterCore& adapter, Guid* out) {
    uint32_t count = 0;
    for (const OfferedProfile& offered : kOffered) {
        if (!IsOffered(offered, adapter)) continue;
        if (out) out[count] = offered.profile;
        ++count;
    }
    return count;
}

uint32_t DescribeOverlay(const AdapterCore& adapter, HostOverlayCaps* overlay) {
    const bool hasOverlay = adapter.Info().GetHwFlag368();
    if (!overlay) return hasOverlay ? kInvalidArgument : kOk;
    if (!hasOverlay) {
        *overlay = {.head = overlay->head, .maxOverlayStretch = overlay->maxOverlayStretch};
        return kOk;
    }
    overlay->caps |= 0x1F;
    overlay->colorKeyCaps |= 0x3;
    overlay->effectCaps |= 0x4F;
    overlay->maxVisibleOverlays = 1;
    overlay->minOverlayStretch = 32;
    overlay->maxOverlayStretch = 512'000;
    return kOk;
}

uint32_t ListFormats(const DecodeCaps& caps, CodecFlag codec, uint32_t* out) {
    std::ranges::transform(caps.GetOutputFormats(codec), out, SurfaceFormatToD3dFormat);
    return kOk;
}

/// Buffers are described as pictures with rows of one alignment unit.
uint32_t ListBuffers(std::span<const DecodeBufferRequirement> buffers, HostDecodeBufferInfo* out) {
    constexpr uint32_t kSystemMemoryPool = 1;
    for (const DecodeBufferRequirement& buffer : buffers) {
        *out++ = {.format = SurfaceFormatToD3dFormat(buffer.kind),
                  .width = DecodeBufferRequirement::kAlignment,
                  .height = buffer.Units(),
                  .pool = kSystemMemoryPool};
    }
    return kOk;
}

uint32_t ListConfigs(uint64_t numbers, HostDecodeConfig* out) {
    for (; numbers != 0; numbers &= numbers - 1) {
        const auto config = DecodeCaps::GetDecodeConfig(static_cast<uint32_t>(std::countr_zero(numbers)));
        if (!config) return kFailed;
        *out++ = *config;
    }
    return kOk;
}

uint32_t Count(size_t count, void* out) {
    *static_cast<uint32_t*>(out) = static_cast<uint32_t>(count);
    return count != 0 ? kOk : kFailed;
}

uint32_t AnswerForDecoder(const DecodeCaps& caps, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    if (!request.info || !request.data) return kInvalidArgument;
    if (request.type == DecodeFormatCount || request.type == DecodeFormats) {
        const CodecFlag codec = FindCodec(*static_cast<const Guid*>(request.info));
        if (codec == CodecFlag::None) return kInvalidArgument;
        return request.type == DecodeFormats ? ListFormats(caps, codec, static_cast<uint32_t*>(request.data))
                                             : Count(caps.GetOutputFormats(codec).size(), request.data);
    }

    const auto& decoder = *static_cast<const HostDecoderDescription*>(request.info);
    const CodecFlag codec = decoder.profile ? FindCodec(*decoder.profile) : CodecFlag::None;
    if (codec == CodecFlag::None) return kInvalidArgument;
    // Nothing but the profile is sure to be there.
    if (request.type == DecodeBufferCount) return Count(caps.GetBufferTypeCount(codec), request.data);
    if (request.type == DecodeBuffers) {
        const auto buffers = caps.GetBufferRequirements(codec, decoder.width, decoder.height);
        if (buffers.All().empty()) return kFailed;
        return ListBuffers(buffers.All(), static_cast<HostDecodeBufferInfo*>(request.data));
    }

    if (!caps.IsSizeSupported(decoder.width, decoder.height, codec)) {
        return request.type == DecodeConfigCount ? kInvalidArgument : kFailed;
    }
    const uint64_t configs = caps.GetSupportedConfigs(codec);
    if (request.type == DecodeConfigCount) return Count(std::popcount(configs), request.data);
    return configs != 0 ? ListConfigs(configs, static_cast<HostDecodeConfig*>(request.data)) : kFailed;
}

uint32_t AnswerQuery(const AdapterCore& adapter, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    switch (request.type) {
        case Overlay:
            return DescribeOverlay(adapter, static_cast<HostOverlayCaps*>(request.data));
        case DecodeGuidCount:
            if (!request.data) return kInvalidArgument;
            *static_cast<uint32_t*>(request.data) = ListProfiles(adapter, nullptr);
            return kOk;
        case DecodeGuids:
            if (!request.data) return kInvalidArgument;
            ListProfiles(adapter, static_cast<Guid*>(request.data));
            return kOk;
        case DecodeFormatCount:
        case DecodeFormats:
        case DecodeBufferCount:
        case DecodeBuffers:
        case DecodeConfigCount:
        case DecodeConfigs:
            return AnswerForDecoder(adapter.GetDecodeCaps(), request);
        case ExtensionGuidCount:
            if (!request.data) return kInvalidArgument;
            *static_cast<uint32_t*>(request.data) = 0;
            return kOk;
        case ExtensionGuids:
            return kOk;
    }
    return kInvalidArgument;
}

}  // namespace

uint32_t AnswerCapsQuery(const AdapterCore& adapter, const HostCapsRequest* request) {
    const uint32_t result = request ? AnswerQuery(adapter, *request) : kFailed;
    if (result != kOk) TracePoint(TraceCategory::Objects);
    return result;
}

}  // namespace mmd
