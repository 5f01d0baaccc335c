/*
 * Turns the descriptions that Direct3D 9 and Direct3D 11 blits give into one common form,
 * `DecisionInputs`, so that an engine needn't know the front end. `InputsOf` comes first, as it
 * makes a new object in which areas and device state have their defaults. `AddLoad` then puts in
 * how a frame is composed, and `DescribeDevice` what only the device, its streams and the settings
 * can tell.
 */
#include "capability/engine/stream_descriptions.h"

#include <algorithm>
#include <span>

#include "capability/engine/activity_list.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/frame_rate_tracker.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

PictureDescription PictureOf(const Dx11StreamDescriptor::Stream& stream) {
    return {WholePixels(stream.source.left, stream.source.right),
            WholePixels(stream.source.top, stream.source.bottom), stream.format};
}

}  // namespace

uint32_t WholePixels(float from, float to) {
    // The limit is applied before the conversion, since converting a float that doesn't fit the
    // integer is undefined. Fractions are cut off: from 10.5 to 20.25 gives 9.
    constexpr float kMost = 65536;
    const float length = to - from;
    return length > 0 ? static_cast<uint32_t>(std::min(length, kMost)) : 0;
}

/// The area of the other streams in percent of the main one, limited: applications may send any float.
float DecisionInputs::Coverage() const {
    constexpr float kMost = 1e6f;
    // Written as a negated test so that NaN, for which each comparison is false, also gives 0. A
    // main area of 2073600 with 518400 for the others gives 25.
    if (!(mainArea > 0 && substreamArea > 0)) return 0;
    return std::min(substreamArea * 100 / mainArea, kMost);
}

DecisionInputs InputsOf(const StreamDescriptor& streams) {
    return {.main = streams.main,
            .isDecoded = streams.isDecoded,
            .streamCount = streams.streamCount,
            .others = streams.streams,
            .isInterlaced = streams.deinterlaceMode != 0,
            .deinterlaceMode = streams.deinterlaceMode,
            .internetVideoMode = streams.isInternetVideo ? static_cast<uint32_t>(streams.outputKind) : 0};
}

DecisionInputs InputsOf(const Dx11StreamDescriptor& streams) {
    const Dx11StreamDescriptor::Stream& main = streams.Main();
    // `enabledCount` has to include the main stream: 3 enabled streams give a `streamCount` of 2.
    DecisionInputs inputs{
        .main = PictureOf(main),
        .isDecoded = streams.isDecoded,
        .streamCount = streams.enabledCount - 1,  // without the main stream
        .isInterlaced = main.isInterlaced,
        .deinterlaceMode = main.deinterlaceMode,
        .internetVideoMode = streams.isInternetVideo ? static_cast<uint32_t>(streams.outputKind) : 0};
    // Counts the entries written, so `others` has no gaps: if stream 1 is the main one and stream
    // 2 is off, streams 0 and 3 become entries 0 and 1.
    size_t next = 0;
    for (const Dx11StreamDescriptor::Stream& stream :
         std::span(streams.streams).first(std::min<size_t>(streams.streamTotal, kDescribedStreams)))
        if (&stream != &main && stream.isEnabled) {
            const PictureDescription picture = inputs.others[next++] = PictureOf(stream);
            inputs.hasOtherVideos = inputs.hasOtherVideos || (IsYuv(stream.format) && !stream.fades);
            // Only NV12 is stabilised. YUY2 is converted to that if the frame is YUV, too.
            const bool becomesNv12 = IsNv12Layout(stream.format) || (stream.format == SurfaceFormat::YUY2 &&
                                                                     streams.outputKind == OutputKind::Yuv);
            // Multiplied in 64 bits, as both sides can be 65536 and their product, 2^32, doesn't
            // fit in 32.
            if (stream.fades && becomesNv12)
                inputs.fadingArea += static_cast<float>(uint64_t{picture.width} * picture.height);
        }
    return inputs;
}

void AddLoad(DecisionInputs& inputs, const ComposingReport& info) {
    inputs.isInterlaced = info.isInterlaced;
    // A mode left over from the blit's description would contradict a progressive frame. For
    // interlaced ones, the mode from `InputsOf` stays.
    if (!info.isInterlaced) inputs.deinterlaceMode = 0;
    inputs.usesPcom = info.usesPcom;
    inputs.mainArea = info.mainArea;
    inputs.substreamArea = info.substreamArea;
    inputs.mainTarget = info.mainTarget;
    inputs.substreamTarget = info.substreamTarget;
    inputs.frameRateConversion = info.frameRateConversion;
}

uint32_t CadenceRateOf(GpuDevice& device) {
    const auto forced = OverrideOf(SettingsOf(device), Setting::FrameRateEstimateForceFps);
    // Taken as it is, so it may be a rate other than 30 or 60.
    if (forced) return *forced;
    const auto rate = device.Get<FrameRateTracker>().GetRate();
    const bool isSlow = rate == FrameRateTracker::Rate::Slow || rate == FrameRateTracker::Rate::SlowMaybeFast;
    return isSlow ? 30 : 60;
}

bool IsStereo(const ActivityList& streams, GpuDevice& device) {
    // The tweak is only read if no stream has either flag, so it can't turn stereo off for such
    // streams.
    return streams.Has(CodecFlag::H264View) || streams.Has(CodecFlag::H264Stereo) ||
           TweaksOf(device).GetBool("CM_Tweak_IsStereo", device.IsStereo());
}

void DescribeDevice(DecisionInputs& inputs, const ActivityList& streams, GpuDevice& device) {
    inputs.isStereo = IsStereo(streams, device);
    inputs.isExclusive = TweaksOf(device).GetBool("CM_Tweak_IsExclusive", device.IsExclusive());
    inputs.cadenceRate = CadenceRateOf(device);
}

}  // namespace mmd
