#include "frontend/d3d9/caps_queries.h"

#include <algorithm>
#include <bit>
#include <new>
#include <span>
#include <vector>

#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "frontend/d3d9/command_devices.h"
#include "frontend/d3d9/composition_command.h"
#include "frontend/d3d9/compute_command.h"
#include "frontend/host_result.h"
#include "frontend/offered_profiles.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "services/trace.h"
#include "videoproc/frames/caps/processor_caps.h"

// What applications learn about overlays, decoders and video processors before they create one. The host,
// which is the driver's Direct3D 9 part, passes their queries on.

namespace mmd {
namespace {

using namespace host_result;

/// Describes the display's plane for video. All GPUs with a plane add the same bits, which Direct3D 9
/// defines, to those of the host. Without a plane the record may be missing.
uint32_t DescribeOverlay(const AdapterCore& adapter, HostOverlayCaps* overlay) {
    const bool hasOverlay = adapter.Info().Hardware().hasOverlays;
    if (!overlay) return hasOverlay ? kInvalidArgument : kOk;
    if (!hasOverlay) {
        *overlay = {.head = overlay->head, .maxOverlayStretch = overlay->maxOverlayStretch};
        return kOk;
    }
    overlay->caps |= 0x1F;
    overlay->colorKeyCaps |= 0x3;
    overlay->effectCaps |= 0x4F;
    overlay->maxVisibleOverlays = 1;
    overlay->minOverlayStretch = 32;  // in thousandths, as the next
    overlay->maxOverlayStretch = 512'000;
    return kOk;
}

/// Writes a list to the host's memory, which has `request.dataSize` bytes; 0: enough. The host has asked for
/// the number of items before, and reads as many. If the list has become shorter, its last item is repeated:
/// on battery, for example, there are fewer video processors than on mains.
template <typename Item>
uint32_t List(const std::vector<Item>& items, const HostCapsRequest& request) {
    const size_t room = request.dataSize == 0 ? items.size() : request.dataSize / sizeof(Item);
    const size_t listed = std::min(items.size(), room);
    Item* const rest = std::copy_n(items.begin(), listed, static_cast<Item*>(request.data));
    std::fill_n(rest, room - listed, items.empty() ? Item{} : items.back());
    return kOk;
}

uint32_t ListFormats(std::span<const SurfaceFormat> formats, const HostCapsRequest& request) {
    std::vector<uint32_t> names(formats.size());
    std::ranges::transform(formats, names.begin(), SurfaceFormatToD3dFormat);
    return List(names, request);
}

/// Lists the buffers of a decoder's input. Hosts make them as pictures: 1000 bytes, for example, become as
/// many rows of `kAlignment` bytes as they need.
uint32_t ListBuffers(std::span<const DecodeBufferRequirement> buffers, HostDecodeBufferInfo* out) {
    constexpr uint32_t kSystemMemoryPool = 1;
    for (const DecodeBufferRequirement& buffer : buffers) {
        *out++ = {.format = SurfaceFormatToD3dFormat(buffer.kind),  // says what the buffer is for
                  .width = DecodeBufferRequirement::kAlignment,
                  .height = buffer.Units(),
                  .pool = kSystemMemoryPool};
    }
    return kOk;
}

/// Writes a decoder's configurations. `numbers` has a bit for the number of each.
uint32_t ListConfigs(uint64_t numbers, HostDecodeConfig* out) {
    for (; numbers != 0; numbers &= numbers - 1) {
        const auto config = DecodeCaps::GetDecodeConfig(static_cast<uint32_t>(std::countr_zero(numbers)));
        if (!config) return kFailed;
        *out++ = *config;
    }
    return kOk;
}

uint32_t WriteCount(size_t count, void* out) {
    *static_cast<uint32_t*>(out) = static_cast<uint32_t>(count);
    return kOk;
}

/// Writes a count of a decoder's items. A decoder without any is an error.
uint32_t Count(size_t count, void* out) {
    WriteCount(count, out);
    return count != 0 ? kOk : kFailed;
}

/// Answers queries about decoders. `request.info` describes the decoder; for formats, it is just the profile.
uint32_t AnswerForDecoder(const DecodeCaps& caps, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    if (!request.info || !request.data) return kInvalidArgument;
    if (request.type == DecodeFormatCount || request.type == DecodeFormats) {
        const CodecFlag codec = FindCodec(*static_cast<const Guid*>(request.info));
        if (codec == CodecFlag::None) return kInvalidArgument;
        const std::span<const SurfaceFormat> formats = caps.GetOutputFormats(codec);
        return request.type == DecodeFormats ? ListFormats(formats, request)
                                             : Count(formats.size(), request.data);
    }

    const auto& decoder = *static_cast<const HostDecoderDescription*>(request.info);
    const CodecFlag codec = decoder.profile ? FindCodec(*decoder.profile) : CodecFlag::None;
    if (codec == CodecFlag::None) return kInvalidArgument;
    // For this query the record may end after the profile.
    if (request.type == DecodeBufferCount) return Count(caps.GetBufferTypeCount(codec), request.data);
    if (request.type == DecodeBuffers) {
        const auto buffers = caps.GetBufferRequirements(codec, decoder.width, decoder.height);
        if (buffers.All().empty()) return kFailed;
        return ListBuffers(buffers.All(), static_cast<HostDecodeBufferInfo*>(request.data));
    }

    if (!caps.IsSizeSupported(decoder.width, decoder.height, codec))
        return request.type == DecodeConfigCount ? kInvalidArgument : kFailed;
    const uint64_t configs = caps.GetSupportedConfigs(codec);
    if (request.type == DecodeConfigCount) return Count(std::popcount(configs), request.data);
    return configs != 0 ? ListConfigs(configs, static_cast<HostDecodeConfig*>(request.data)) : kFailed;
}

/// Devices that take commands of the library's own. Applications that know their GUIDs
/// (mmd/private_devices.h) can create all of them. The first `kListedPrivateDevices` are also listed after
/// the processors, if the format word has `kPrivateFormat`.
constexpr Guid kPrivateDevices[] = {CompositionCommand::kGuid,   EncodeSupportCommand::kGuid,
                                    ComputeCommand::kGuid,       EncoderCommand::kGuid,
                                    CapsProviderCommand::kGuid,  CapsReportCommand::kGuid,
                                    StabilizationCommand::kGuid, ShaderTestCommand::kGuid};
constexpr size_t kListedPrivateDevices = 3;
constexpr uint32_t kPrivateFormat = 100;

/// Lists the processors for a video, and private devices for applications that ask for them.
std::vector<Guid> ListDevices(const AdapterCore& adapter, const HostVideoDescription& video) {
    std::vector<Guid> kinds = ListProcessors(adapter, video);
    if ((video.extendedFormat & 0xFF) == kPrivateFormat)
        kinds.insert(kinds.end(), kPrivateDevices, kPrivateDevices + kListedPrivateDevices);
    return kinds;
}

/// Answers queries about a private device. It processes no video, so the answers only let an application
/// create it.
uint32_t AnswerForPrivateDevice(const Guid& device, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    const uint32_t format = SurfaceFormatToD3dFormat(SurfaceFormat::NV12);
    switch (request.type) {
        case ProcessorTargetCount:
        case ProcessorOverlayCount: return WriteCount(1, request.data);
        case ProcessorTargets:
        case ProcessorOverlays: *static_cast<uint32_t*>(request.data) = format; return kOk;
        case HostCapsQuery::ProcessorCaps:
            *static_cast<HostProcessorCaps*>(request.data) = {.pastSamples = 10, .targetFormat = format};
            return kOk;
        case HostCapsQuery::ControlRange:
            if (device == EncodeSupportCommand::kGuid) return kInvalidArgument;
            *static_cast<HostControlRange*>(request.data) = {};
            return kOk;
        default: return kInvalidArgument;
    }
}

/// In the host's units of 1/65536.
HostControlRange ToFixed(const ControlRange& range) {
    const auto fixed = [](float value) { return static_cast<int32_t>(value * 65536); };
    return {fixed(range.least), fixed(range.most), fixed(range.usual), fixed(range.step)};
}

/// Answers queries about one video processor, for the formats in `query`.
uint32_t AnswerForOneProcessor(const AdapterCore& adapter, const ProcessorQuery& query,
                               const HostExtensionRequest& question, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    switch (request.type) {
        case ProcessorTargetCount: return WriteCount(ListTargets(adapter, query).size(), request.data);
        case ProcessorTargets: return ListFormats(ListTargets(adapter, query), request);
        case ProcessorOverlayCount: return WriteCount(ListOverlays(adapter, query).size(), request.data);
        case ProcessorOverlays: return ListFormats(ListOverlays(adapter, query), request);
        case HostCapsQuery::ProcessorCaps: {
            // Empty if the processor doesn't take the input: the host gets an error, but also a record.
            const auto caps = DescribeProcessor(adapter, query);
            *static_cast<HostProcessorCaps*>(request.data) =
                caps.value_or(HostProcessorCaps{.targetFormat = question.targetFormat});
            return caps ? kOk : kInvalidCall;
        }
        case HostCapsQuery::ControlRange: {
            const auto range = FindControlRange(question.maxSubstreams);  // here: the control's flag
            if (!range) return kInvalidArgument;
            *static_cast<HostControlRange*>(request.data) = ToFixed(*range);
            return kOk;
        }
        default:  // also `FilterRange`: no processor has filters
            return kInvalidArgument;
    }
}

/// Answers queries about video processors, and about private devices, which are in the same list.
uint32_t AnswerForProcessor(const AdapterCore& adapter, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    if (!request.info || !request.data) return kInvalidArgument;
    if (request.type == ProcessorGuidCount || request.type == ProcessorGuids) {
        const auto kinds = ListDevices(adapter, *static_cast<const HostVideoDescription*>(request.info));
        return request.type == ProcessorGuids ? List(kinds, request) : WriteCount(kinds.size(), request.data);
    }

    const auto& question = *static_cast<const HostExtensionRequest*>(request.info);
    if (!question.guid) return kInvalidArgument;
    if (std::ranges::find(kPrivateDevices, *question.guid) != std::end(kPrivateDevices))
        return AnswerForPrivateDevice(*question.guid, request);
    const auto processor = FindProcessor(*question.guid);
    if (!processor) return kNotImplemented;
    const ProcessorQuery query{*processor, SurfaceFormatFromD3dFormat(question.video.format),
                               SurfaceFormatFromD3dFormat(question.targetFormat)};
    return AnswerForOneProcessor(adapter, query, question, request);
}

uint32_t AnswerQuery(const AdapterCore& adapter, const HostCapsRequest& request) {
    using enum HostCapsQuery;
    switch (request.type) {
        case Overlay: return DescribeOverlay(adapter, static_cast<HostOverlayCaps*>(request.data));
        case DecodeGuidCount:
            if (!request.data) return kInvalidArgument;
            return WriteCount(ListProfiles(adapter, ProfileOrder::Dx9, {}), request.data);
        case DecodeGuids:
            if (!request.data) return kInvalidArgument;
            // The host has asked how many there are.
            ListProfiles(adapter, ProfileOrder::Dx9,
                         {static_cast<Guid*>(request.data), ListProfiles(adapter, ProfileOrder::Dx9, {})});
            return kOk;
        case DecodeFormatCount:
        case DecodeFormats:
        case DecodeBufferCount:
        case DecodeBuffers:
        case DecodeConfigCount:
        case DecodeConfigs: return AnswerForDecoder(adapter.GetDecodeCaps(), request);
        case ProcessorGuidCount:
        case ProcessorGuids:
        case ProcessorTargetCount:
        case ProcessorTargets:
        case ProcessorOverlayCount:
        case ProcessorOverlays:
        case HostCapsQuery::ProcessorCaps:
        case HostCapsQuery::ControlRange:
        case FilterRange: return AnswerForProcessor(adapter, request);
        case ExtensionGuidCount:  // none: hosts find private devices among the processors
            return request.data ? WriteCount(0, request.data) : kInvalidArgument;
        case ExtensionGuids: return kOk;
    }
    return kInvalidArgument;
}

}  // namespace

uint32_t AnswerCapsQuery(const AdapterCore& adapter, const HostCapsRequest* request) try {
    const uint32_t result = request ? AnswerQuery(adapter, *request) : kFailed;
    if (result != kOk) TraceFailure(TraceCategory::Objects);
    return result;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Objects);
    return kOutOfMemory;
}

}  // namespace mmd
