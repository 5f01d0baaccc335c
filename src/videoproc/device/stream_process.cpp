#include "videoproc/device/stream_process.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "module/adapter_core.h"
#include "module/device_base.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/video_filter.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_compositor.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

bool Covers(const SurfaceRect& outer, const SurfaceRect& inner) {
    return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
           outer.bottom >= inner.bottom;
}

bool IsBright(const std::optional<PictureColors>& colors) {
    return colors && colors->curve != programs::LightCurve::Usual;
}

bool IsHlgRgb(const PcomFrame& frame) {
    return frame.colors && frame.colors->curve == programs::LightCurve::Hlg &&
           !IsTwoPlane420(frame.outputs[0]->GetFormat());
}

namespace {

/// What becomes of a stream that joins others: pictures for plain displays, unless the frame says otherwise.
PictureColors ColorsFor(const PcomFrame& frame) {
    return frame.colors.value_or(PictureColors{PictureColors::Matrix::Bt709});
}

/// Videos that say nothing were made for plain displays.
PictureColors ColorsOf(const PcomStream& stream) {
    const SurfaceRect& from = stream.views[0].source;
    return stream.colors.value_or(PictureColors::OfSize(from.right - from.left, from.bottom - from.top));
}

/// What the stream was made for and the display shows, or else what is usual.
std::pair<HdrMetadata, HdrMetadata> MetadataOf(const PcomStream& stream, const PcomFrame& frame) {
    const auto addressOf = [](const std::optional<HdrMetadata>& told) { return told ? &*told : nullptr; };
    const VideoSurface &picture = *stream.views[0].surface, &output = *frame.outputs[0];
    const Settings& settings = picture.Device().Adapter().GetSettings();
    return {ChooseStreamMetadata(settings, addressOf(stream.light), picture.GetFormat(), ColorsOf(stream)),
            ChooseDisplayMetadata(settings, addressOf(frame.display), output.GetFormat(), ColorsFor(frame))};
}

/// Frames are composed in one light.
bool ChangesLight(const PcomStream& stream, const PcomFrame& frame, size_t view = 0) {
    constexpr float kTolerance = 0.5f;
    const VideoSurface& picture = *stream.views[view].surface;
    if (!HdrCombinedFilter::IsThere(picture.Device())) return false;
    if (!ColorsOf(stream).Light().IsLike(ColorsFor(frame).Light())) return true;
    if (!IsBright(frame.colors) || picture.GetFormat() != SurfaceFormat::P010) return false;
    const auto [made, shown] = MetadataOf(stream, frame);
    return made.range.most > shown.range.most + kTolerance;
}

/// In which a picture with other light goes into its frame. Planes have no room for light beyond white.
SurfaceFormat FormatIn(const PcomFrame& frame, const PcomStream& stream) {
    using enum SurfaceFormat;
    const SurfaceFormat shown = frame.outputs[0]->GetFormat();
    const bool isDeep = (shown == RGB2101010 || shown == R16G16B16A16F) && !IsHlgRgb(frame);
    if (!IsBright(frame.colors)) return isDeep || shown == P010 ? P010 : NV12;
    return isDeep && !stream.key ? shown : P010;
}

/// Then the host lets the GPU write to marked surfaces only, whatever picture they are made of.
bool HasMarked(const PcomFrame& frame) {
    return std::ranges::any_of(frame.streams, [](const PcomStream& stream) {
        return stream.views[0].surface && stream.views[0].surface->GetStateFlagB();
    });
}

/// Some kinds of RGB are only composed, unless it's the picture's light that has to change.
bool DrawsItself(const PcomStream& stream, const PcomFrame& frame) {
    using enum SurfaceFormat;
    const SurfaceFormat wanted = frame.outputs[0]->GetFormat();
    if (ComposedTargetOf(wanted) != programs::ComposedTarget::Rgb || wanted == XRGB8888 || wanted == ARGB8888)
        return true;
    const bool isKnown = wanted == RGB2101010 || wanted == R16G16B16A16F || IsRgbOfEightBits(wanted);
    return isKnown && ChangesLight(stream, frame);
}

/// What is only copied keeps its values, whatever colours they mean. Ten bits are fitted to the display where
/// the GPU can.
bool MeansTheSame(const PcomStream& stream, const PcomFrame& frame) {
    const VideoSurface& picture = *stream.views[0].surface;
    const bool hasFilter = HdrCombinedFilter::IsThere(picture.Device());
    // Some GPUs change light only as they compose.
    if (!hasFilter && KernelCompositor::KnowsLight(picture.Device()) &&
        !ColorsOf(stream).Light().IsLike(ColorsFor(frame).Light()))
        return false;
    const bool isFitted = hasFilter && picture.GetFormat() == SurfaceFormat::P010;
    const bool isCopied = IsTwoPlane420(frame.outputs[0]->GetFormat()) && !isFitted;
    return !isCopied || !stream.colors || !frame.colors || stream.colors->ToRgb() == frame.colors->ToRgb();
}

/// Half floats that say nothing hold light itself.
PictureColors ColorsOfRgb(const PcomStream& stream, const VideoSurface& picture) {
    using enum programs::LightCurve;
    const bool isLight = picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    return stream.colors.value_or(PictureColors{.curve = isLight ? Linear : Usual});
}

bool IsPlain(const PictureColors& colors) { return colors.Light().IsLike(PictureColors().Light()); }

/// Whether the programs that change light read it.
bool IsDeepRgb(SurfaceFormat format) {
    return format == SurfaceFormat::RGB2101010 || format == SurfaceFormat::R16G16B16A16F;
}

/// Whether RGB without holes has other light than its frame, and composing doesn't change that.
bool NeedsOwnPass(const PcomStream& stream, size_t view, const PcomFrame& frame) {
    using enum SurfaceFormat;
    const VideoSurface& picture = *stream.views[view].surface;
    const SurfaceFormat format = picture.GetFormat();
    const bool isOpaque = !stream.alpha || format == XRGB8888;
    const PictureColors had = ColorsOfRgb(stream, picture);
    const bool isKnown = !IsBright(had) || IsDeepRgb(format);
    return isOpaque && isKnown && !had.Light().IsLike(ColorsFor(frame).Light()) &&
           HdrCombinedFilter::IsThere(picture.Device()) && !KernelCompositor::KnowsLight(picture.Device());
}

}  // namespace

bool StreamProcess::FillsFrame(const PcomStream& stream, const PcomFrame& frame) {
    return stream.IsVideo() && !frame.outputs[1] && !stream.alpha && !stream.key && stream.rotation == 0 &&
           !IsHlgRgb(frame) && Covers(stream.destination, frame.target) && DrawsItself(stream, frame) &&
           (MeansTheSame(stream, frame) || ChangesLight(stream, frame));
}

Status StreamProcess::DrawAlone(const PcomStream& stream, const PcomFrame& frame) {
    BltParams params{.target = frame.target, .colors = stream.controls};
    params.light = {stream.colors, frame.colors, stream.light, frame.display};
    const PictureColors had = ColorsOf(stream), wanted = ColorsFor(frame);
    if (!had.Light().IsLike(wanted.Light())) {
        params.light.source = had;
        params.light.target = wanted;
        // Nobody describes the light of plain videos, which is known.
        if (!IsBright(had)) std::tie(params.light.stream, params.light.display) = MetadataOf(stream, frame);
    }
    return Run(*frame.outputs[0], stream, 0, std::move(params), stream.views[0].source, stream.destination);
}

void StreamProcess::Replace(PcomStream& stream, size_t view, const std::optional<PictureColors>& colors) {
    stream.views[view].surface = picture_.get();
    // The other eye's picture comes next.
    if (view == 1 || !stream.views[1].surface) stream.colors = colors;
}

Status StreamProcess::ConvertPlain(PcomStream& stream, const PcomFrame& frame) {
    if (!plainFrame_) plainFrame_.emplace(device_);
    if (!composer_) composer_.emplace(device_);
    const PcomFrame result{.outputs = {picture_.get()},
                           .target = stream.destination,
                           .colors = ColorsFor(frame),
                           .display = frame.display,
                           .tenBitsBeginWithRed = frame.tenBitsBeginWithRed};
    PcomFrame plain = result;
    plain.streams = {&stream, 1};
    const bool isPlain = IsPlain(*stream.colors);
    Status status = plainFrame_->Begin(
        plain, {&stream, 1}, isPlain ? PictureColors{PictureColors::Matrix::Bt709} : *stream.colors);
    if (status == Status::Ok) status = composer_->PrepareFrame(plain);
    return status == Status::Ok ? plainFrame_->Finish(result) : status;
}

Status StreamProcess::ConvertBright(const PcomStream& stream, const PcomFrame& frame) {
    const auto& [picture, from, start, end, past, future] = stream.views[0];
    // White is white on plain displays, however bright they are.
    PcomFrame shown = frame;
    if (!IsBright(frame.colors)) shown.display.reset();
    const auto [made, display] = MetadataOf(stream, shown);
    if (!light_) light_.emplace(device_);
    const Status status = light_->Run(*picture_, *picture, stream.destination, from,
                                      {stream.colors, ColorsFor(frame), made, display});
    if (status != Status::Ok) light_.reset();
    return status;
}

Status StreamProcess::ConvertRgb(PcomStream& stream, size_t view, const PcomFrame& frame) {
    PcomStream::View& shown = stream.views[view];
    VideoSurface& picture = *shown.surface;
    const PictureColors had = ColorsOfRgb(stream, picture);
    stream.key.reset();  // it has no meaning for RGB, but would have one for planes
    const bool isPlain = IsPlain(had) || !IsDeepRgb(picture.GetFormat());
    const SurfaceFormat format = isPlain ? FormatIn(frame, stream) : SurfaceFormat::P010;
    const uint32_t unit = IsTwoPlane420(format) ? 2 : 1;
    const auto whole = [unit](uint32_t size) { return (size + unit - 1) / unit * unit; };
    Status status = KeepSurface(device_, picture_, whole(picture.GetWidth()), whole(picture.GetHeight()),
                                format, picture.GetStateFlagB() || HasMarked(frame));
    if (status != Status::Ok) return status;
    picture_->SetChromaSiting(ChromaSiting::Middle);  // a video may have been there before
    const SurfaceRect from = WholeRect(picture), to = WholeRect(*picture_);
    PcomStream alone{.views = {{{.surface = &picture, .source = from}}},
                     .destination = to,
                     .colors = had,
                     .light = stream.light};
    status = isPlain ? ConvertPlain(alone, frame) : ConvertBright(alone, frame);
    if (status != Status::Ok) return status;
    const float across = to.right / from.right, down = to.bottom / from.bottom;
    shown.source = {shown.source.left * across, shown.source.top * down, shown.source.right * across,
                    shown.source.bottom * down};
    Replace(stream, view, ColorsFor(frame));
    return Status::Ok;
}

Status StreamProcess::Prepare(PcomStream& stream, size_t view, const PcomFrame& frame) {
    PcomStream::View& shown = stream.views[view];
    if (PcomLayer::KindOf(*shown.surface) != PcomLayer::Kind::Video)
        return NeedsOwnPass(stream, view, frame) ? ConvertRgb(stream, view, frame) : Status::Ok;
    const bool changesLight = ChangesLight(stream, frame, view);
    const bool isReady = stream.fields == HostSampleFormat::Progressive && !changesLight &&
                         !stream.rates.IsWanted() && !FeatureSettings(device_).ImprovesFrames();
    if (isReady) return Status::Ok;
    const SurfaceFormat format = changesLight ? FormatIn(frame, stream) : SurfaceFormat::NV12;
    const Status kept = KeepSurface(device_, picture_, shown.surface->GetWidth(), shown.surface->GetHeight(),
                                    format, shown.surface->GetStateFlagB() || HasMarked(frame));
    if (kept != Status::Ok) return kept;
    picture_->SetChromaSiting(shown.surface->GetChromaSiting());
    const SurfaceRect whole = WholeRect(*shown.surface);
    // The frame adjusts the colours of what still has planes.
    BltParams params{.target = whole};
    if (IsRgb(format)) params.colors = stream.controls;
    if (changesLight) {
        // A picture with planes only gets other tones if all is known.
        const auto [made, display] = MetadataOf(stream, frame);
        params.light = {ColorsOf(stream), ColorsFor(frame), made, display};
    }
    const Status status = Run(*picture_, stream, view, std::move(params), whole, whole);
    if (status != Status::Ok) return status;
    Replace(stream, view, changesLight ? ColorsFor(frame) : stream.colors);
    return Status::Ok;
}

Status StreamProcess::Run(VideoSurface& target, const PcomStream& stream, size_t view, BltParams params,
                          const SurfaceRect& from, const SurfaceRect& to) {
    const PcomStream::View& shown = stream.views[view];
    std::vector<BltSample> samples;
    const auto add = [&](const PcomStream::Picture& picture) {
        BltSample sample{.start = picture.start,
                         .end = picture.end,
                         .surface = picture.surface,
                         .source = from,
                         .destination = to};
        sample.format.fields = stream.fields;
        samples.push_back(sample);
    };
    for (const PcomStream::Picture& picture : shown.past) add(picture);
    add({shown.surface, shown.start, shown.end});
    for (const PcomStream::Picture& picture : shown.future) add(picture);
    params.time = shown.start;
    params.processor = stream.deinterlacer;
    params.rates = stream.rates;
    AddSamples(params, std::move(samples), static_cast<uint32_t>(shown.future.size()));
    params.showsOddField = stream.showsOddField;
    params.isRepeated =
        stream.rates.IsWanted() && !VideoFilter::IsNewInputPhase(stream.rates.cadence, stream.rates.phase);
    return process_.Blt(target, params, stream.isMain);
}

}  // namespace mmd
