#include <algorithm>
#include <array>
#include <bit>

#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_formats.h"
#include "frontend/d3d11/entries.h"
#include "frontend/offered_profiles.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr size_t kMostProfiles = 64;

/// The host's entries that say what decoders can do. They leave their last argument as it is if they don't
/// know the profile or index.
void GetProfileCount(DxxDevice* device, uint32_t* count) {
    if (!device || !count) return;
    *count = static_cast<uint32_t>(
        std::min(ListProfiles(device->Adapter(), ProfileOrder::Dxx, {}), kMostProfiles));
}

void GetProfile(DxxDevice* device, uint32_t index, Guid* profile) {
    if (!device || !profile) return;
    std::array<Guid, kMostProfiles> profiles;
    const size_t count = ListProfiles(device->Adapter(), ProfileOrder::Dxx, profiles);
    if (index < std::min(count, kMostProfiles)) *profile = profiles[index];
}

void CheckFormat(DxxDevice* device, const Guid* profile, uint32_t format, uint32_t* supported) {
    if (!device || !profile || !supported) return;
    const CodecFlag codec = FindCodec(*profile);
    *supported = codec != CodecFlag::None &&
                 DecodeCapsOf(*device).IsTargetFormat(codec, SurfaceFormatFromDxgi(format));
}

/// Numbers of the configurations that a stream can have, a bit for each.
uint64_t ConfigsOf(const DxxDevice& device, const DxxDecoderDescription& description) {
    const DecodeCaps& caps = DecodeCapsOf(device);
    const CodecFlag codec = FindCodec(description.profile);
    const bool isPossible =
        codec != CodecFlag::None && caps.IsSizeSupported(description.width, description.height, codec);
    return isPossible ? caps.GetSupportedConfigs(codec) : 0;
}

/// Whether the library knows the codec, but the GPU can't decode it at this size.
bool IsTooLarge(const DxxDevice& device, const DxxDecoderDescription& description) {
    const CodecFlag codec = FindCodec(description.profile);
    return codec != CodecFlag::None &&
           !DecodeCapsOf(device).IsSizeSupported(description.width, description.height, codec);
}

void GetConfigCount(DxxDevice* device, const DxxDecoderDescription* description, uint32_t* count) {
    if (!device || !description || !count) return;
    *count = static_cast<uint32_t>(std::popcount(ConfigsOf(*device, *description)));
    // Players that get 0 here don't try to create a decoder, which would log the refusal. Some ask for each
    // codec in many sizes, and would fill the log.
    if (IsTooLarge(*device, *description) && device->IsFirstTooLargeVideo())
        TraceFailure(TraceCategory::Decoding);
}

void GetConfig(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
               HostDecodeConfig* config) {
    if (!device || !description || !config) return;
    uint64_t configs = ConfigsOf(*device, *description);
    for (; configs != 0 && index > 0; --index) configs &= configs - 1;  // drops the lowest bit
    if (configs == 0) return;
    const auto found = DecodeCaps::GetDecodeConfig(static_cast<uint32_t>(std::countr_zero(configs)));
    if (found) *config = *found;
}

void GetBufferTypeCount(DxxDevice* device, const DxxDecoderDescription* description, uint32_t* count) {
    if (!device || !description || !count) return;
    const CodecFlag codec = FindCodec(description->profile);
    *count =
        codec == CodecFlag::None ? 0 : static_cast<uint32_t>(DecodeCapsOf(*device).GetBufferTypeCount(codec));
}

void GetBufferInfo(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
                   DxxBufferInfo* info) {
    constexpr uint32_t kUsage = 3;  // Direct3D 11's staging buffers
    if (!device || !description || !info) return;
    const CodecFlag codec = FindCodec(description->profile);
    if (codec == CodecFlag::None) return;
    const DecodeBufferRequirements buffers =
        DecodeCapsOf(*device).GetBufferRequirements(codec, description->width, description->height);
    if (index >= buffers.All().size()) return;
    const DecodeBufferRequirement& buffer = buffers.All()[index];
    *info = {.type = DecoderBufferFromSurfaceFormat(buffer.kind),
             .bytes = buffer.Units() * DecodeBufferRequirement::kAlignment,
             .usage = kUsage};
}

// Answers of `GetDecoderCaps`, one for each record that it takes.

/// Size and format of a description; invalid if the host passes none.
template <typename Description>
PictureDescription PictureOf(const Description* description) {
    if (!description) return {0, 0, SurfaceFormat::Invalid};
    return {description->width, description->height, SurfaceFormatFromDxgi(description->format)};
}

CodecFlag CodecOf(const DxxDecoderDescription* description) {
    return description ? FindCodec(description->profile) : CodecFlag::None;
}

/// Whether the decoder can scale or convert its pictures.
bool SupportsOutput(const DecodeCaps& caps, CodecFlag codec) {
    return caps.SupportsOutputScaling(codec) || caps.SupportsFormatConversion(codec);
}

void Answer(const DecodeCaps& caps, DxxConversionQuery& query) {
    const CodecFlag codec = CodecOf(query.input);
    const bool convertsColors = query.inputColorSpace != query.outputColorSpace;
    // Traced, because all codecs but H.264 refuse an output with another colour space.
    if (convertsColors) TraceFailure(TraceCategory::Decoding);
    query.isSupported = query.isSupportedToo =
        codec != CodecFlag::None && (!convertsColors || codec == CodecFlag::H264) &&
        caps.IsOutputDescriptionSupported(codec, PictureOf(query.input), PictureOf(query.output));
}

void Answer(const DecodeCaps& caps, DxxRecommendedOutput& query) {
    const CodecFlag codec = CodecOf(query.input);
    if (codec == CodecFlag::None || !query.output) return;
    query.outputColorSpace = query.colorSpace;
    const PictureDescription output = caps.RecommendOutputDescription(codec, PictureOf(query.input));
    query.output->width = output.width;
    query.output->height = output.height;
    query.output->format = SurfaceFormatToDxgi(output.format);
}

void Answer(const DecodeCaps& caps, DxxScalingQuery& query) {
    const CodecFlag codec = FindCodec(query.profile);
    query.flags = 0;
    if (codec == CodecFlag::None || !caps.IsSizeSupported(query.width, query.height, codec)) {
        query.flags = DxxScalingQuery::kUnknownStream;  // the GPU can't decode codec or size
    } else if (caps.SupportsOutputScaling(codec)) {
        query.flags = DxxScalingQuery::kScales;
        if (caps.GetDownsamplingRealTimeHint(codec)) query.flags |= DxxScalingQuery::kInRealTime;
    }
}

void Answer(const DecodeCaps& caps, DxxOutputFormatQuery& query) {
    const CodecFlag codec = FindCodec(query.profile);
    query.isSupported = codec != CodecFlag::None && SupportsOutput(caps, codec) &&
                        caps.IsTargetFormat(codec, SurfaceFormatFromDxgi(query.format));
}

void Answer(const DecodeCaps& caps, DxxDecoderCapsQuery& query) {
    // A codec's record has three numbers. Any of the `codecBits` in the first one sets Direct3D's `hostFlag`.
    // Today, no codec has other bits than 0x1.
    struct Bit {
        uint32_t codecBits;
        uint32_t hostFlag;
    };
    constexpr Bit kBits[] = {{0x1 | 0x8, 0x1}, {0x2 | 0x10, 0x2}, {0x4 | 0x20, 0x4}, {0x40, 0x8}};
    const CodecFlag codec = FindCodec(query.profile);
    query.flags = 0;
    if (codec == CodecFlag::None) return;
    const std::array<uint32_t, 3> record = caps.GetDecoderCapsRecord(codec);
    for (const Bit& bit : kBits) {
        if (record[0] & bit.codecBits) query.flags |= bit.hostFlag;
    }
    query.words = {record[1], record[2]};
}

/// Answers if `kind` is the number of `Query`; else returns false.
template <typename Query>
bool AnswerIf(const DecodeCaps& caps, uint32_t kind, uint32_t size, void* record) {
    if (kind != Query::kKind) return false;
    // A longer record may be a newer form. A shorter one has no space for the answer.
    if (size != sizeof(Query)) TraceFailure(TraceCategory::Decoding);
    if (size >= sizeof(Query)) Answer(caps, *static_cast<Query*>(record));
    return true;
}

template <typename... Queries>
void AnswerAny(const DecodeCaps& caps, uint32_t kind, uint32_t size, void* record) {
    (AnswerIf<Queries>(caps, kind, size, record) || ...);
}

void GetCaps(DxxDevice* device, uint32_t kind, uint32_t size, void* record) {
    if (!device || !record) return TraceFailure(TraceCategory::Decoding);
    AnswerAny<DxxConversionQuery, DxxRecommendedOutput, DxxScalingQuery, DxxOutputFormatQuery,
              DxxDecoderCapsQuery>(DecodeCapsOf(*device), kind, size, record);
}

}  // namespace

void FillDecoderQueries(DxxFunctionTable& table) {
    table.GetDecoderProfileCount = GetProfileCount;
    table.GetDecoderProfile = GetProfile;
    table.CheckDecoderFormat = CheckFormat;
    table.GetDecoderConfigCount = GetConfigCount;
    table.GetDecoderConfig = GetConfig;
    table.GetDecoderBufferTypeCount = GetBufferTypeCount;
    table.GetDecoderBufferInfo = GetBufferInfo;
    table.GetDecoderCaps = GetCaps;
}

}  // namespace mmd
