#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <new>
#include <span>

#include "capability/provider_requests.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/entries.h"
#include "frontend/d3d11/processor_enumerator.h"
#include "frontend/d3d11/video_processor.h"
#include "frontend/host_result.h"
#include "mmd/capability_provider.h"
#include "mmd/private_devices.h"
#include "module/process_state.h"
#include "services/bytes.h"
#include "services/trace.h"
#include "videoproc/frames/caps/processor_caps.h"

namespace mmd {
namespace {

using namespace host_result;
using Stream = VideoProcessor::Stream;

/// Makes an object, and stores its ticket at `place`.
template <typename Object, typename... Arguments>
uint32_t Make(DxxDevice* device, Ticket* place, Arguments&... arguments) try {
    *place = Ticket::None;
    *place = device->Hosted().Add(std::make_unique<Object>(arguments...));
    return kOk;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

template <typename Object>
void Destroy(DxxDevice*, const Ticket* place) {
    if (place) HostedObjects::Take<Object>(*place);
}

template <typename Arguments>
uint32_t CreateView(DxxDevice* device, const Arguments* arguments, Ticket* place, HostHandle /*hostHandle*/) {
    return device && arguments && place ? Make<ProcessorView>(device, place, *arguments) : kInvalidArgument;
}

// Entries that say what processors can do with the video of an enumerator. They leave their last argument as
// it is if there is no such enumerator.

uint32_t CreateEnumerator(DxxDevice* device, const DxxProcessorContent* content, Ticket* place) {
    return device && content && place ? Make<ProcessorEnumerator>(device, place, *device, *content) : kFailed;
}

void CheckFormat(DxxDevice*, const Ticket* place, uint32_t format, uint32_t* uses) {
    const auto* const enumerator = FindAt<ProcessorEnumerator>(place);
    if (enumerator && uses) *uses |= enumerator->GetUses(format);
}

void GetCaps(DxxDevice*, const Ticket* place, DxxProcessorCaps* caps) {
    const auto* const enumerator = FindAt<ProcessorEnumerator>(place);
    if (enumerator && caps) *caps = enumerator->GetCaps();
}

void GetRateConversion(DxxDevice*, const Ticket* place, uint32_t index, DxxRateConversion* conversion) {
    constexpr uint32_t kConversions = 3;  // see `ProcessorEnumerator::GetRateConversion`
    const auto* const enumerator = FindAt<ProcessorEnumerator>(place);
    if (enumerator && conversion && index < kConversions) *conversion = enumerator->GetRateConversion(index);
}

void GetCustomRate(DxxDevice*, const Ticket* place, uint32_t index, uint32_t /*rate*/,
                   DxxCustomRate* custom) {
    // Frames per picture, frames, interlaced, pictures.
    constexpr DxxCustomRate kRates[] = {{{1, 1}, 1, 0, 1}, {{5, 2}, 5, 0, 2}, {{2, 1}, 2, 0, 1}};
    if (FindAt<ProcessorEnumerator>(place) && custom) *custom = kRates[index < std::size(kRates) ? index : 0];
}

void GetFilterRange(DxxDevice*, const Ticket* place, uint32_t filter, DxxFilterRange* range) {
    // Filters count from 0, colour controls are bits: brightness, contrast, hue, saturation. The host expects
    // each value as a number of steps, and the size of a step.
    const auto values = filter < 4 ? FindControlRange(1u << filter) : std::nullopt;
    if (!FindAt<ProcessorEnumerator>(place) || !range || !values) return;
    const auto steps = [&](float value) { return static_cast<int32_t>(value / values->step); };
    *range = {steps(values->least), steps(values->most), steps(values->usual), values->step};
}

void CheckColors(DxxDevice*, const Ticket* place, DxxColorConversion* conversion) {
    const auto* const enumerator = FindAt<ProcessorEnumerator>(place);
    if (enumerator && conversion) conversion->isSupported = enumerator->Converts(*conversion);
}

// Entries that create a processor and set its state. A switch is on only if it is 1.

uint32_t CreateProcessor(DxxDevice* device, const DxxProcessorArguments* arguments, Ticket* place,
                         HostHandle /*hostHandle*/) {
    const auto* const enumerator = arguments ? FindAt<ProcessorEnumerator>(arguments->enumerator) : nullptr;
    return device && enumerator && place
               ? Make<VideoProcessor>(device, place, *device, arguments->rateConversion)
               : kInvalidArgument;
}

/// The value if it is switched on.
template <typename T>
std::optional<T> If(int32_t enable, const T& value) {
    return enable == 1 ? std::optional(value) : std::nullopt;
}
std::optional<SurfaceRect> If(int32_t enable, const HostRect* rect) {
    if (enable != 1 || !rect) return {};
    return SurfaceRect{static_cast<float>(rect->left), static_cast<float>(rect->top),
                       static_cast<float>(rect->right), static_cast<float>(rect->bottom)};
}

/// Calls `change` with the processor at `place`, if there is one: these entries can't return an error.
template <typename Change>
void With(const Ticket* place, const Change& change) {
    if (auto* const processor = FindAt<VideoProcessor>(place)) change(*processor);
}
/// Traces if there is no processor. Only the newer entries do so.
void ExpectProcessor(const Ticket* place) {
    if (!FindAt<VideoProcessor>(place)) TraceFailure(TraceCategory::ProcessorFrames);
}
template <typename Change>
void WithStream(const Ticket* place, uint32_t index, const Change& change) {
    With(place, [&](VideoProcessor& processor) {
        if (index < processor.streams.size()) change(processor.streams[index]);
    });
}

void SetTargetRect(DxxDevice*, const Ticket* place, int32_t enable, const HostRect* rect) {
    With(place, [&](VideoProcessor& processor) { processor.target = If(enable, rect); });
}

/// Limits a value to the range from 0 to 1. NaN becomes 0.
float PartOf(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

void SetBackground(DxxDevice*, const Ticket* place, int32_t isYuv, const float* color) {
    With(place, [&](VideoProcessor& processor) {
        if (!color) return;
        processor.background = {
            {PartOf(color[0]), PartOf(color[1]), PartOf(color[2])}, PartOf(color[3]), isYuv == 1};
    });
}

/// `bits` has flags, the older form of a colour space; it isn't a colour depth. The same holds for streams.
void SetOutputColorBits(DxxDevice*, const Ticket* place, const uint32_t* bits) {
    With(place, [&](VideoProcessor& processor) {
        if (bits) processor.colors = {ProcessorColors::Kind::Bits, *bits};
    });
}

void SetOutputColorSpace(DxxDevice*, const Ticket* place, uint32_t space) {
    ExpectProcessor(place);
    With(place, [&](VideoProcessor& processor) { processor.colors = {ProcessorColors::Kind::Space, space}; });
}

/// An empty size switches it off.
void SetConstriction(DxxDevice*, const Ticket* place, int32_t enable, DxxSize size) {
    const bool isEmpty = size.width == 0 || size.height == 0;
    With(place, [&](VideoProcessor& processor) { processor.constriction = If(isEmpty ? 0 : enable, size); });
}

void SetStereoOutput(DxxDevice*, const Ticket* place, int32_t enable) {
    With(place, [&](VideoProcessor& processor) { processor.isStereo = enable == 1; });
}

void SetColorBits(DxxDevice*, const Ticket* place, uint32_t index, const uint32_t* bits) {
    WithStream(place, index, [&](Stream& stream) {
        if (bits) stream.colors = {ProcessorColors::Kind::Bits, *bits};
    });
}

void SetColorSpace(DxxDevice*, const Ticket* place, uint32_t index, uint32_t space) {
    ExpectProcessor(place);
    WithStream(place, index, [&](Stream& stream) { stream.colors = {ProcessorColors::Kind::Space, space}; });
}

void SetSourceRect(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable, const HostRect* rect) {
    WithStream(place, index, [&](Stream& stream) { stream.source = If(enable, rect); });
}

void SetDestinationRect(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable,
                        const HostRect* rect) {
    WithStream(place, index, [&](Stream& stream) { stream.destination = If(enable, rect); });
}

void SetAlpha(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable, float alpha) {
    WithStream(place, index, [&](Stream& stream) { stream.alpha = If(enable, PartOf(alpha)); });
}

void SetLumaKey(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable, float low, float high) {
    WithStream(place, index, [&](Stream& stream) {
        stream.key = If(enable, std::array{PartOf(low), PartOf(high)});
    });
}

/// The right view can't be flipped or shifted: `flip` and `offset` are ignored.
void SetStereoFormat(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable, uint32_t format,
                     int32_t leftIsFirst, int32_t baseIsFirst, uint32_t /*flip*/, int32_t /*offset*/) {
    WithStream(place, index, [&](Stream& stream) {
        stream.isStereo = enable == 1;
        stream.stereoFormat = format;
        stream.leftIsFirst = leftIsFirst == 1;
        stream.baseIsFirst = baseIsFirst == 1;
    });
}

void SetFilter(DxxDevice*, const Ticket* place, uint32_t index, uint32_t filter, int32_t enable,
               int32_t level) {
    WithStream(place, index, [&](Stream& stream) {
        if (filter < stream.filters.size()) stream.filters[filter] = If(enable, level);
    });
}

void SetRotation(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable, uint32_t quarters) {
    WithStream(place, index, [&](Stream& stream) { stream.rotation = enable == 1 ? quarters % 4 * 90 : 0; });
}

void SetFrameFormat(DxxDevice*, const Ticket* place, uint32_t index, uint32_t format) {
    WithStream(place, index, [&](Stream& stream) { stream.frameFormat = format; });
}

/// The rate was chosen with the processor. `repeats`: repeat pictures instead of interpolating frames.
void SetOutputRate(DxxDevice*, const Ticket* place, uint32_t index, uint32_t /*rate*/, int32_t repeats,
                   const uint32_t* /*custom*/) {
    WithStream(place, index, [&](Stream& stream) { stream.isRepeated = repeats == 1; });
}

void SetAutoProcessing(DxxDevice*, const Ticket* place, uint32_t index, int32_t enable) {
    WithStream(place, index, [&](Stream& stream) { stream.isAutomatic = enable == 1; });
}

/// Converts HDR metadata: chromaticities in 1/50,000, least luminance in 1/10,000 nit. Empty: unknown type.
std::optional<HdrMetadata> ReadLightData(uint32_t type, uint32_t size, const void* data) {
    constexpr uint32_t kKnownType = 1;  // Direct3D 11's HDR10 metadata
    DxxLightData told;
    if (type != kKnownType || size != sizeof(told) || !data) return {};
    std::memcpy(&told, data, sizeof(told));
    const auto placeOf = [](const std::array<uint16_t, 2>& place) {
        return ColorPrimaries::Place{static_cast<float>(place[0]) / 50000,
                                     static_cast<float>(place[1]) / 50000};
    };
    return HdrMetadata{
        {placeOf(told.red), placeOf(told.green), placeOf(told.blue), placeOf(told.white)},
        {static_cast<float>(told.leastLuminance) / 10000, static_cast<float>(told.mostLuminance)}};
}

void SetOutputLightData(DxxDevice*, const Ticket* place, uint32_t type, uint32_t size, const void* data) {
    ExpectProcessor(place);
    With(place,
         [&](VideoProcessor& processor) { processor.displayMetadata = ReadLightData(type, size, data); });
}

void SetLightData(DxxDevice*, const Ticket* place, uint32_t index, uint32_t type, uint32_t size,
                  const void* data) {
    ExpectProcessor(place);
    WithStream(place, index, [&](Stream& stream) { stream.hdrMetadata = ReadLightData(type, size, data); });
}

uint32_t Blit(DxxDevice*, const Ticket* place, const Ticket* output, uint32_t frame, uint32_t count,
              const DxxProcessorStream* streams) try {
    auto* const processor = FindAt<VideoProcessor>(place);
    if (!processor || (!streams && count != 0)) return kFailed;
    return processor->Blit(FindAt<ProcessorView>(output), frame, std::span(streams, count));
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

/// Passes on the request of a capability provider, with the processor's number. That is a program which
/// chooses the video features that run: feature by feature in a callback, or in a table
/// (mmd/capability_provider.h). Processors have no other extension.
uint32_t SetOutputExtension(DxxDevice* device, const Ticket* place, const Guid* kind, uint32_t size,
                            void* data) {
    constexpr uint32_t kDone = 1;
    const auto* const processor = FindAt<VideoProcessor>(place);
    if (!device || !processor || !kind || *kind != private_device::kCapabilityProvider || !data)
        return kFailed;
    uint32_t recordSize = 0;  // the record begins with its own size
    if (size < sizeof recordSize) return kFailed;
    std::memcpy(&recordSize, data, sizeof recordSize);
    const bool isWhole = recordSize <= size;
    return isWhole && HandleCapabilityProviderRequest(data, *device, processor->Number()) == kDone ? kOk
                                                                                                   : kFailed;
}

/// Tells a capability provider that works with a table of features which function the library calls before
/// each blit, with its context; both are null if there is no such provider. `data` may be unaligned.
uint32_t GetOutputExtension(DxxDevice*, const Ticket*, const Guid* kind, uint32_t size, void* data) {
    using Answer = CapabilityCallbackRequest;
    if (!kind || *kind != private_device::kCapabilityProvider || !data || size < sizeof(Answer))
        return kFailed;
    const std::span answer(static_cast<std::byte*>(data), sizeof(Answer));
    if (At<ProviderType>(answer, offsetof(Answer, type)) != ProviderType::Table) return kFailed;
    const auto provider = ProcessState::Get()->capabilityProvider.Get();
    const bool hasTable = provider->type == ProviderType::Table;
    Put(answer, offsetof(Answer, callback), hasTable ? provider->tableCallback : nullptr);
    Put(answer, offsetof(Answer, context), hasTable ? provider->context : nullptr);
    return kOk;
}

/// Allows all three optimisations that applications can ask about.
uint32_t GetHints(DxxDevice*, const Ticket*, uint32_t, uint32_t, uint32_t, uint32_t,
                  const DxxProcessorStream*, uint32_t* hints) {
    constexpr uint32_t kAll = 7;
    if (!hints) TraceFailure(TraceCategory::ProcessorFrames);
    if (hints) *hints = kAll;
    return kOk;
}

/// Entries for settings that this library doesn't have, and for extensions that it refuses.
template <typename... Parameters>
void Ignore(Parameters...) {}
template <typename... Parameters>
uint32_t Refuse(Parameters...) {
    return kFailed;
}

}  // namespace

void FillProcessorEntries(DxxFunctionTable& table) {
    table.GetEnumeratorSize = TicketSize;
    table.CreateEnumerator = CreateEnumerator;
    table.DestroyEnumerator = Destroy<ProcessorEnumerator>;
    table.CheckProcessorFormat = CheckFormat;
    table.GetProcessorCaps = GetCaps;
    table.GetRateConversion = GetRateConversion;
    table.GetCustomRate = GetCustomRate;
    table.GetFilterRange = GetFilterRange;
    table.CheckColorConversion = CheckColors;

    table.GetProcessorSize = TicketSize;
    table.CreateProcessor = CreateProcessor;
    table.DestroyProcessor = Destroy<VideoProcessor>;
    table.SetTargetRect = SetTargetRect;
    table.SetBackground = SetBackground;
    table.SetOutputColorBits = SetOutputColorBits;
    table.SetOutputColorSpace = SetOutputColorSpace;
    table.SetAlphaFill = Ignore;
    table.SetConstriction = SetConstriction;
    table.SetStereoOutput = SetStereoOutput;
    table.SetOutputExtension = SetOutputExtension;
    table.GetOutputExtension = GetOutputExtension;
    table.SetOutputLightData = SetOutputLightData;
    table.SetFrameFormat = SetFrameFormat;
    table.SetColorBits = SetColorBits;
    table.SetColorSpace = SetColorSpace;
    table.SetOutputRate = SetOutputRate;
    table.SetSourceRect = SetSourceRect;
    table.SetDestinationRect = SetDestinationRect;
    table.SetAlpha = SetAlpha;
    table.SetLumaKey = SetLumaKey;
    table.SetStereoFormat = SetStereoFormat;
    table.SetAutoProcessing = SetAutoProcessing;
    table.SetFilter = SetFilter;
    table.SetRotation = SetRotation;
    table.SetLightData = SetLightData;
    table.StreamExtension = {Refuse, Refuse};
    table.BlitProcessor = Blit;
    table.GetBehaviourHints = GetHints;

    table.GetInputViewSize = TicketSize;
    table.CreateInputView = CreateView<DxxInputViewArguments>;
    table.DestroyInputView = Destroy<ProcessorView>;
    table.GetProcessorOutputViewSize = TicketSize;
    table.CreateProcessorOutputView = CreateView<DxxProcessorOutputViewArguments>;
    table.DestroyProcessorOutputView = Destroy<ProcessorView>;

    // Hosts may call these entries, which do nothing. Those with a number are named by their offset in the
    // table, in bytes.
    table.IgnoredPalette = Ignore;
    table.IgnoredAspectRatio = Ignore;
    table.Ignored656 = Ignore;
    table.Ignored904 = Ignore;
    table.Ignored928 = Ignore;
}

}  // namespace mmd
