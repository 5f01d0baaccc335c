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

HdrSupport HdrSupportOf(GpuDevice& device) {
    if (HdrCombinedFilter::IsAvailable(device)) return HdrSupport::BeforeCompositing;
    return KernelCompositor::ComposesHdr(device) ? HdrSupport::WhileCompositing : HdrSupport::None;
}

/// Whether videos may be drawn straight onto the frame, before the compositor adds the other layers. Not if a
/// stream reads an output, which they would overwrite. Nor if the compositor draws the layers one by one,
/// each over all that the target holds, as it does with rotated layers or by a developer's setting.
bool DrawsVideosFirst(const ComposedFrame& frame, const GpuDevice& device) {
    if (SettingsOf(device).GetValue(Setting::VForcePCOMMultipass) == 1) return false;
    return std::ranges::none_of(frame.streams, [&](const FrameStream& stream) {
        return stream.rotation != 0 || std::ranges::any_of(stream.views, [&](const FrameStream::View& view) {
                   return view.surface &&
                          std::ranges::find(frame.outputs, view.surface) != frame.outputs.end();
               });
    });
}

/// Returns the colours of a frame whose application tells none. RGB is SDR, or linear in half floats. YUV has
/// those of the lowest video, which then needn't be converted. If that is HDR or BT.2020, or lies on an
/// opaque picture such as a desktop, the frame has the colours that are usual for its size.
PictureColors DefaultColors(const ComposedFrame& frame, HdrSupport hdrSupport) {
    const VideoSurface* const output = frame.outputs[0];
    if (!output || !IsYuv(output->GetFormat())) {
        const bool isLinear = output && output->GetFormat() == SurfaceFormat::R16G16B16A16F;
        return {.matrix = PictureColors::Matrix::Bt709,
                .curve = isLinear ? TransferFunction::Linear : TransferFunction::Sdr};
    }
    const auto lowest = std::ranges::find_if(
        frame.streams, [](const FrameStream& stream) { return stream.IsVideo() || !stream.alpha; });
    if (lowest == frame.streams.end() || !lowest->IsVideo()) return PictureColors::UsualFor(*output);
    // Without support for HDR, its values are shown as if they were SDR.
    PictureColors colors = ColorsOf(*lowest, *lowest->views[0].surface);
    if (hdrSupport == HdrSupport::None) colors.curve = TransferFunction::Sdr;
    const bool isShownAsSdr =
        hdrSupport == HdrSupport::None || colors.ToColorimetry() == PictureColors{}.ToColorimetry();
    return isShownAsSdr ? colors : PictureColors::UsualFor(*output);
}

/// Returns where videos need their chroma samples for the compositor. That depends on the GPU, which composes
///     with kernels                these expect chroma where the frame has its own, and in the middle for RGB
///     with shaders                these know each video's siting: returns nothing
///     with kernels only for HDR   like the first if the frame may need these, else like the second
std::optional<ChromaSiting> FindSiting(const ComposedFrame& frame, const FrameFacts& facts,
                                       const AdapterCore& adapter) {
    const bool compositorConvertsAll = facts.hdrSupport == HdrSupport::WhileCompositing;
    const auto isConvertedByCompositor = [&](const FrameStream& stream) {
        const VideoSurface* const picture = stream.views[0].surface;
        return picture && (compositorConvertsAll || (facts.composesRgbAsHdr && !stream.IsVideo())) &&
               !ColorsOf(stream, *picture).ToColorimetry().IsLike(facts.colors.ToColorimetry());
    };
    // HDR frames need kernels once a graphics layer appears. Site videos for that now, so they won't change.
    const bool isHdr = !facts.colors.ToColorimetry().IsLike(PictureColors{}.ToColorimetry());
    const bool hasKernels = ComposesByKernels(adapter) || (compositorConvertsAll && isHdr) ||
                            std::ranges::any_of(frame.streams, isConvertedByCompositor);
    if (!hasKernels) return {};
    return IsYuv(facts.format) ? frame.outputs[0]->GetChromaSiting() : ChromaSiting::Middle;
}

/// Whether an opaque video can be drawn straight onto `destination` on the frame, before the other layers.
bool CanBeDrawnDirectly(const FrameStream& stream, const VideoSurface& picture, const PixelRect& destination,
                        const ComposedFrame& frame, const FrameFacts& facts) {
    const VideoSurface& output = *frame.outputs[0];
    const bool hasSameSiting =
        !IsYuv(output.GetFormat()) || picture.GetChromaSiting() == output.GetChromaSiting();
    // On 4:2:0 frames, these layers are blended in later: one that belongs below the video would cover it.
    const auto isBlended = [&](const FrameStream& other) {
        return !other.IsVideo() || other.alpha || other.key ||
               !IsAlignedToChroma(output, ToPixels(other.destination));
    };
    const auto own = std::ranges::find(frame.streams, &stream, [](const FrameStream& each) { return &each; });
    const bool liesAboveBlended =
        IsTwoPlane420(output.GetFormat()) && std::any_of(frame.streams.begin(), own, isBlended);
    // Unprotected streams are drawn by unprotected work, which can't write to protected frames.
    return hasSameSiting && !liesAboveBlended && IsAlignedToChroma(output, destination) &&
           picture.IsProtected() == facts.isProtected;
}

}  // namespace

bool IsInside(const VideoSurface& picture, const SurfaceRect& part) {
    const SurfaceRect all = WholeRect(picture);
    return !IsEmpty(part) && part.left >= 0 && part.top >= 0 && part.right <= all.right &&
           part.bottom <= all.bottom;
}

/// Graphics without a description are SDR, too, except for half floats.
PictureColors ColorsOf(const FrameStream& stream, const VideoSurface& picture) {
    if (stream.colors) return *stream.colors;
    if (FrameLayer::KindOf(picture) == FrameLayer::Kind::Video) return PictureColors::UsualFor(picture);
    const bool isLinear = picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    return {.curve = isLinear ? TransferFunction::Linear : TransferFunction::Sdr};
}

FrameFacts FactsOf(const ComposedFrame& frame, GpuDevice& device) {
    const HdrSupport hdrSupport = HdrSupportOf(device);
    const SurfaceFormat format = frame.outputs[0] ? frame.outputs[0]->GetFormat() : SurfaceFormat::Invalid;
    const PictureColors colors = frame.colors.value_or(DefaultColors(frame, hdrSupport));
    FrameFacts facts{
        .format = format,
        .colors = IsYuv(format) ? colors.InFullRgb() : colors,  // only RGB frames can have limited RGB
        .hdrSupport = hdrSupport,
        .gamma = GetOutputCurve(device).exponent,
        .drawsVideosFirst = DrawsVideosFirst(frame, device),
        .userRange = UsersRange(device),
        .isProtected = frame.IsProtected()};
    // Kernels convert graphics for RGB frames in HDR while they compose; for others, `StreamProcess` may.
    facts.composesRgbAsHdr =
        !IsYuv(format) && colors.curve != TransferFunction::Sdr && KernelCompositor::ComposesHdr(device);
    facts.siting = FindSiting(frame, facts, device.Adapter());
    return facts;
}

/// Describes colours and brightness of a stream's picture and of its frame, for HDR conversion.
HdrDescriptions HdrOf(const FrameStream& stream, const VideoSurface& picture, const ComposedFrame& frame,
                      const FrameFacts& facts) {
    HdrDescriptions hdr{.source = ColorsOf(stream, picture), .target = facts.colors};
    // With metadata, even video that is encoded like the frame is tone-mapped, to the display's brightness.
    // On 4:2:0 frames, which may never be displayed, only do that if the application describes a display.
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
    if (!frame.outputs[0] || !IsInside(*shown.surface, shown.source)) return {};
    FrameLayer layer{
        .source = shown.source, .destination = ToPixels(stream.destination), .rotation = stream.rotation};
    // Clipping the destination also crops the source in proportion.
    if (!layer.ClipTo(Intersect(ToPixels(frame.target), WholeOf(*frame.outputs[0])))) return {};
    return {layer.source, ToSurfaceRect(layer.destination)};
}

/// Collects what decides how the stream's picture is prepared for the compositor (`PlanStream`).
StreamFacts FactsOf(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame,
                    const FrameFacts& facts, bool isProcessed) {
    StreamFacts known{.format = shown.surface->GetFormat(),
                      .colors = ColorsOf(stream, *shown.surface),
                      .isVideo = FrameLayer::KindOf(*shown.surface) == FrameLayer::Kind::Video,
                      .hasKey = stream.key.has_value(),
                      .isProcessed = isProcessed,
                      .isAdjusted = stream.controls != ColorControls{}};
    if (facts.format != SurfaceFormat::Invalid && facts.hdrSupport != HdrSupport::None) {
        known.needsHdrConversion = !known.colors.ToColorimetry().IsLike(facts.colors.ToColorimetry());
        // Only videos that are converted before compositing are also tone-mapped to the display, even if both
        // are encoded alike.
        if (known.isVideo && facts.hdrSupport == HdrSupport::BeforeCompositing)
            known.needsHdrConversion = HdrOf(stream, *shown.surface, frame, facts).NeedsHdrConversion();
    }
    if (known.isVideo && facts.siting) {
        // Packed video counts as sited in the middle, as all programs know where its chroma lies.
        const ChromaSiting had =
            IsPacked(known.format) ? ChromaSiting::Middle : shown.surface->GetChromaSiting();
        known.hasOtherSiting = had != facts.siting->TurnedBack(stream.rotation);
        known.composerMovesChroma =
            ComposesByKernels(shown.surface->Device().Adapter()) && !IsYuv(facts.format);
    }
    const PicturePlace place = FindPlace(stream, shown, frame);
    const FrameLayer layer{
        .source = place.source, .destination = ToPixels(place.destination), .rotation = stream.rotation};
    known.isScaled = !IsEmpty(place.source) && layer.IsScaled();
    const auto [across, down] = layer.Scale();
    known.isDownscaled = known.isScaled && std::max(across, down) > 1;
    known.canBeDrawnDirectly = !IsEmpty(place.source) && !stream.alpha && !stream.key &&
                               CanBeDrawnDirectly(stream, *shown.surface, layer.destination, frame, facts);
    return known;
}

}  // namespace mmd
