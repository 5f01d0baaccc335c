#include "videoproc/compose/frame_facts.h"

#include <algorithm>

#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/compositor/kernel_compositor.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"

namespace mmd {
namespace {

using programs::TransferFunction;

HdrPrograms ProgramsOf(GpuDevice& device) {
    if (HdrCombinedFilter::IsAvailable(device)) return HdrPrograms::First;
    return KernelCompositor::ComposesHdr(device) ? HdrPrograms::Composing : HdrPrograms::None;
}

/// Turned pictures come one after the other, each over all of what the target holds.
bool DrawsVideosFirst(const ComposedFrame& frame, const GpuDevice& device) {
    if (SettingsOf(device).GetValue(Setting::VForcePCOMMultipass) == 1) return false;
    return std::ranges::none_of(frame.streams, [&](const FrameStream& stream) {
        return stream.rotation != 0 || std::ranges::any_of(stream.views, [&](const FrameStream::View& view) {
                   return view.surface &&
                          std::ranges::find(frame.outputs, view.surface) != frame.outputs.end();
               });
    });
}

/// Where nobody tells the colours of planes, they are those of the lowest film, unless its light is bright or
/// it lies on a picture without alpha, such as a desktop.
PictureColors UsualColors(const ComposedFrame& frame, HdrPrograms programs) {
    const VideoSurface* const output = frame.outputs[0];
    if (!output || !IsYuv(output->GetFormat())) {
        const bool isLight = output && output->GetFormat() == SurfaceFormat::R16G16B16A16F;
        return {.matrix = PictureColors::Matrix::Bt709,
                .curve = isLight ? TransferFunction::Linear : TransferFunction::Sdr};
    }
    const auto film = std::ranges::find_if(
        frame.streams, [](const FrameStream& stream) { return stream.IsVideo() || !stream.alpha; });
    if (film == frame.streams.end() || !film->IsVideo()) return PictureColors::UsualFor(*output);
    PictureColors colors = ColorsOf(*film, *film->views[0].surface);
    if (programs == HdrPrograms::None) colors.curve = TransferFunction::Sdr;
    const bool isPlain =
        programs == HdrPrograms::None || colors.ToColorimetry() == PictureColors{}.ToColorimetry();
    return isPlain ? colors : PictureColors::UsualFor(*output);
}

/// Kernels leave chroma where it is, as if the frame had its own in the same place. Some GPUs have them only
/// for frames in which light changes.
std::optional<ChromaSiting> FindSiting(const ComposedFrame& frame, const FrameFacts& facts,
                                       const AdapterCore& adapter) {
    const bool lightsAll = facts.programs == HdrPrograms::Composing;
    const auto isLitLater = [&](const FrameStream& stream) {
        const VideoSurface* const picture = stream.views[0].surface;
        return picture && (lightsAll || (facts.composesRgbAsHdr && !stream.IsVideo())) &&
               !ColorsOf(stream, *picture).ToColorimetry().IsLike(facts.colors.ToColorimetry());
    };
    // On bright frames they are needed as soon as a text comes. Films have their chroma in place before.
    const bool isHdr = !facts.colors.ToColorimetry().IsLike(PictureColors{}.ToColorimetry());
    const bool hasKernels =
        ComposesByKernels(adapter) || (lightsAll && isHdr) || std::ranges::any_of(frame.streams, isLitLater);
    if (!hasKernels) return {};
    return IsYuv(facts.format) ? frame.outputs[0]->GetChromaSiting() : ChromaSiting::Middle;
}

}  // namespace

bool HoldsAll(const VideoSurface& picture, const SurfaceRect& part) {
    const SurfaceRect all = WholeRect(picture);
    return !IsEmpty(part) && part.left >= 0 && part.top >= 0 && part.right <= all.right &&
           part.bottom <= all.bottom;
}

PictureColors ColorsOf(const FrameStream& stream, const VideoSurface& picture) {
    if (stream.colors) return *stream.colors;
    if (FrameLayer::KindOf(picture) == FrameLayer::Kind::Video) return PictureColors::UsualFor(picture);
    const bool isLight = picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    return {.curve = isLight ? TransferFunction::Linear : TransferFunction::Sdr};
}

FrameFacts FactsOf(const ComposedFrame& frame, GpuDevice& device) {
    const HdrPrograms programs = ProgramsOf(device);
    const SurfaceFormat format = frame.outputs[0] ? frame.outputs[0]->GetFormat() : SurfaceFormat::Invalid;
    const PictureColors colors = frame.colors.value_or(UsualColors(frame, programs));
    FrameFacts facts{
        .format = format,
        .colors = IsYuv(format) ? colors.InFullRgb() : colors,  // whose range says nothing of planes
        .programs = programs,
        .gamma = GetOutputCurve(device).exponent,
        .drawsVideosFirst = DrawsVideosFirst(frame, device),
        .usersRange = UsersRange(device),
        .isProtected = frame.IsProtected()};
    facts.composesRgbAsHdr =
        !IsYuv(format) && colors.curve != TransferFunction::Sdr && KernelCompositor::ComposesHdr(device);
    facts.siting = FindSiting(frame, facts, device.Adapter());
    return facts;
}

HdrDescriptions HdrOf(const FrameStream& stream, const VideoSurface& picture, const ComposedFrame& frame,
                      const FrameFacts& facts) {
    HdrDescriptions hdr{.source = ColorsOf(stream, picture), .target = facts.colors};
    // Planes may never go to a display. Unless somebody describes one, they keep all light.
    const bool hasDisplay = frame.display || !IsTwoPlane420(facts.format);
    if (!hdr.NeedsHdrConversion() && !hasDisplay) return hdr;
    const auto addressOf = [](const std::optional<HdrMetadata>& told) { return told ? &*told : nullptr; };
    const Settings& settings = SettingsOf(picture.Device());
    hdr.stream =
        ChooseStreamMetadata(settings, addressOf(stream.hdrMetadata), picture.GetFormat(), hdr.source);
    hdr.display = ChooseDisplayMetadata(settings, addressOf(frame.display), facts.format, hdr.target);
    return hdr;
}

PicturePlace FindPlace(const FrameStream& stream, const FrameStream::View& shown,
                       const ComposedFrame& frame) {
    if (!frame.outputs[0] || !HoldsAll(*shown.surface, shown.source)) return {};
    FrameLayer layer{
        .source = shown.source, .destination = ToPixels(stream.destination), .rotation = stream.rotation};
    if (!layer.ClipTo(Intersect(ToPixels(frame.target), WholeOf(*frame.outputs[0])))) return {};
    return {layer.source, ToSurfaceRect(layer.destination)};
}

StreamFacts FactsOf(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame,
                    const FrameFacts& facts, bool isImproved) {
    StreamFacts known{.format = shown.surface->GetFormat(),
                      .colors = ColorsOf(stream, *shown.surface),
                      .isVideo = FrameLayer::KindOf(*shown.surface) == FrameLayer::Kind::Video,
                      .hasKey = stream.key.has_value(),
                      .isImproved = isImproved,
                      .isAdjusted = stream.controls != ColorControls{}};
    if (facts.format != SurfaceFormat::Invalid && facts.programs != HdrPrograms::None) {
        known.needsHdrConversion = !known.colors.ToColorimetry().IsLike(facts.colors.ToColorimetry());
        // Programs that work on a whole picture also fit it to its display.
        if (known.isVideo && facts.programs == HdrPrograms::First)
            known.needsHdrConversion = HdrOf(stream, *shown.surface, frame, facts).NeedsHdrConversion();
    }
    if (known.isVideo && facts.siting) {
        // All programs know where packed pixels have theirs.
        const ChromaSiting had =
            IsPacked(known.format) ? ChromaSiting::Middle : shown.surface->GetChromaSiting();
        known.hasOtherSiting = had != facts.siting->TurnedBack(stream.rotation);
        known.isResampledLater = ComposesByKernels(shown.surface->Device().Adapter()) && !IsYuv(facts.format);
    }
    const PicturePlace place = FindPlace(stream, shown, frame);
    const FrameLayer layer{
        .source = place.source, .destination = ToPixels(place.destination), .rotation = stream.rotation};
    known.isScaled = !IsEmpty(place.source) && layer.IsScaled();
    const auto [across, down] = layer.Scale();
    known.isReduced = known.isScaled && std::max(across, down) > 1;
    if (IsEmpty(place.source) || stream.alpha || stream.key) return known;
    const VideoSurface& output = *frame.outputs[0];
    const bool hasSameChroma =
        !IsYuv(output.GetFormat()) || shown.surface->GetChromaSiting() == output.GetChromaSiting();
    // Where pixels share their chroma, what is mixed comes over all that is there already.
    const auto isMixed = [&](const FrameStream& other) {
        return !other.IsVideo() || other.alpha || other.key ||
               !HasOwnChroma(output, ToPixels(other.destination));
    };
    const auto own = std::ranges::find(frame.streams, &stream, [](const FrameStream& each) { return &each; });
    const bool liesOverMixed =
        IsTwoPlane420(output.GetFormat()) && std::any_of(frame.streams.begin(), own, isMixed);
    // What isn't protected has work of its own, which may not write to protected frames.
    known.hasOwnPlace = hasSameChroma && !liesOverMixed && HasOwnChroma(output, layer.destination) &&
                        shown.surface->IsProtected() == facts.isProtected;
    return known;
}

}  // namespace mmd
