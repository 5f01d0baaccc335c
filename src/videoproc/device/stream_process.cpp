#include "videoproc/device/stream_process.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "capability/cap_manager.h"
#include "gpu/surface_layout_policy.h"
#include "gpu/surface_marks.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/features/enhance/fields/vp_cadence_stage.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/video_filter.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_matrices.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_compositor.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

bool Covers(const SurfaceRect& outer, const SurfaceRect& inner) {
    return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
           outer.bottom >= inner.bottom;
}

bool HoldsAll(const VideoSurface& picture, const SurfaceRect& part) {
    return !IsEmpty(part) && Covers(WholeRect(picture), part);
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
    const VideoSurface* const output = frame.outputs[0];  // Direct3D 9 prepares videos before it has one
    return frame.colors.value_or(output && IsTwoPlane420(output->GetFormat())
                                     ? PictureColors::UsualFor(*output)
                                     : PictureColors{PictureColors::Matrix::Bt709});
}

/// Videos that say nothing were made for plain displays.
PictureColors ColorsOf(const PcomStream& stream) {
    return stream.colors.value_or(PictureColors::UsualFor(*stream.views[0].surface));
}

/// How the light of a stream becomes that of its frame. What nobody tells is as usual.
HdrDescriptions LightOf(const PcomStream& stream, const PcomFrame& frame) {
    HdrDescriptions light{.source = ColorsOf(stream), .target = ColorsFor(frame)};
    // Planes may never go to a display. Unless somebody describes one, they keep all light.
    const VideoSurface* const output = frame.outputs[0];
    const bool hasDisplay = frame.display || (output && !IsTwoPlane420(output->GetFormat()));
    if (!light.ChangesLight() && !hasDisplay) return light;
    const auto addressOf = [](const std::optional<HdrMetadata>& told) { return told ? &*told : nullptr; };
    const VideoSurface& picture = *stream.views[0].surface;
    const Settings& settings = picture.Device().Adapter().GetSettings();
    light.stream = ChooseStreamMetadata(settings, addressOf(stream.light), picture.GetFormat(), light.source);
    light.display =
        ChooseDisplayMetadata(settings, addressOf(frame.display), output->GetFormat(), light.target);
    return light;
}

/// Frames are composed in one light, and in tones that their display has.
bool ChangesLight(const PcomStream& stream, const PcomFrame& frame) {
    return HdrCombinedFilter::IsThere(stream.views[0].surface->Device()) &&
           LightOf(stream, frame).ChangesLight();
}

/// In which a video with other light goes into its frame. Planes have no room for light beyond white.
SurfaceFormat FormatIn(const PcomFrame& frame) {
    using enum SurfaceFormat;
    const SurfaceFormat shown = frame.outputs[0]->GetFormat();
    const bool isDeep = (shown == RGB2101010 || shown == R16G16B16A16F) && !IsHlgRgb(frame);
    if (!IsBright(frame.colors)) return isDeep || shown == P010 ? P010 : NV12;
    return isDeep ? shown : P010;
}
/// RGB stays what it is wherever programs can write such a surface.
SurfaceFormat FormatOfRgbIn(const PcomFrame& frame) {
    const SurfaceFormat shown = frame.outputs[0]->GetFormat();
    if (IsHlgRgb(frame)) return SurfaceFormat::RGB2101010;
    return IsRgbOfEightBits(shown) ? shown : FormatIn(frame);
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
    if (ComposedTargetOf(wanted) != programs::ComposedTarget::Rgb || IsPlainRgb(wanted)) return true;
    const bool isKnown = wanted == RGB2101010 || wanted == R16G16B16A16F || IsRgbOfEightBits(wanted);
    return isKnown && ChangesLight(stream, frame);
}

/// Ten bits are fitted to the display where the GPU can.
bool IsFitted(const PcomStream& stream) {
    const VideoSurface& picture = *stream.views[0].surface;
    return picture.GetFormat() == SurfaceFormat::P010 && HdrCombinedFilter::IsThere(picture.Device());
}

/// What is only copied keeps its values, whatever colours they mean. Untold ones are as usual.
bool MeansTheSame(const PcomStream& stream, const PcomFrame& frame) {
    const VideoSurface& picture = *stream.views[0].surface;
    const bool hasFilter = HdrCombinedFilter::IsThere(picture.Device());
    // Some GPUs change light only as they compose.
    if (!hasFilter && KernelCompositor::KnowsLight(picture.Device()) &&
        !ColorsOf(stream).Light().IsLike(ColorsFor(frame).Light()))
        return false;
    const bool isCopied =
        IsTwoPlane420(frame.outputs[0]->GetFormat()) && !(stream.colors && IsFitted(stream));
    return !isCopied || !frame.colors || ColorsOf(stream).ToRgb() == frame.colors->ToRgb();
}

/// Half floats that say nothing hold light itself.
PictureColors ColorsOfRgb(const PcomStream& stream, const VideoSurface& picture) {
    using enum programs::LightCurve;
    const bool isLight = picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    return stream.colors.value_or(PictureColors{.curve = isLight ? Linear : Usual});
}

/// Whether RGB has other light than its frame, and composing doesn't change that.
bool NeedsOwnPass(const PcomStream& stream, size_t view, const PcomFrame& frame) {
    const VideoSurface& picture = *stream.views[view].surface;
    return !ColorsOfRgb(stream, picture).Light().IsLike(ColorsFor(frame).Light()) &&
           HdrCombinedFilter::IsThere(picture.Device()) && !KernelCompositor::KnowsLight(picture.Device());
}

constexpr PictureColors kPqPlanes{PictureColors::Matrix::Bt2020, true, programs::LightCurve::Pq},
    kHlgPlanes{PictureColors::Matrix::Bt2020, true, programs::LightCurve::Hlg};
/// Programs that change light know HLG on planes only. RGB goes there and back with its codes, as from plain
/// pictures to the same.
constexpr PictureColors kCodes{PictureColors::Matrix::Bt2020, true};

/// Four pixels share their colour on planes.
uint32_t OnPairs(uint32_t size) { return size + size % 2; }

SurfaceRect Outward(const SurfaceRect& rect) {
    return {std::floor(rect.left), std::floor(rect.top), std::ceil(rect.right), std::ceil(rect.bottom)};
}

/// What its frame shows of a picture, and how large.
PicturePlace FindPlace(const PcomStream& stream, const PcomStream::View& shown, const PcomFrame& frame) {
    PicturePlace place{shown.source, stream.destination};
    const auto& [left, top, right, bottom] = stream.destination;
    if (stream.rotation == 0) ClipTogether(place.destination, place.source, frame.target);
    if (stream.rotation % 180 != 0) place.destination = {0, 0, bottom - top, right - left};
    return place;
}

/// Where frames are composed, all videos get the display's gamma, unless its light is bright. Programs that
/// change light have none, and others only some.
bool HasOtherGamma(const PcomStream& stream, const PcomFrame& frame) {
    MmdDeviceBase& device = frame.outputs[0]->Device();
    if (GetOutputGamma(device) == 1) return false;
    const bool isPlanar = IsTwoPlane420(frame.outputs[0]->GetFormat());
    if (IsBright(frame.colors)) return !IsFitted(stream) && (isPlanar || !HdrCombinedFilter::IsThere(device));
    if (ChangesLight(stream, frame)) return true;
    const FeatureSettings settings(device);
    // Older programs take all films for those that end at 16 and 235.
    const bool hasProgram =
        settings.HasNewPrograms() ? CanCorrectGamma(device) : !IsFullRange(ColorsOf(stream));
    const bool mayBeFilm = stream.rates.cadence != Cadence::None || LooksForFilm(settings, device);
    // Alone, films of ten bits get nothing that improves others, and adjusted ones get gamma first. Films at
    // another rate are made of their last pictures, which must be alike.
    return isPlanar && (!hasProgram || mayBeFilm || stream.controls != ColorControls{} ||
                        stream.views[0].surface->GetFormat() == SurfaceFormat::P010);
}

/// Programs that change light make RGB of the full range only. Composed, the picture gets the display's.
bool HasOtherRange(const PcomStream& stream, const PcomFrame& frame) {
    const PictureColors colors = ColorsFor(frame);
    const bool isStudio = colors.isStudio && colors.matrix != PictureColors::Matrix::Bt2020;
    return !IsTwoPlane420(frame.outputs[0]->GetFormat()) && !IsBright(frame.colors) &&
           ChangesLight(stream, frame) &&
           RangeFor(stream.views[0].surface->Device(), isStudio ? RgbRange::Studio : RgbRange::Full) ==
               RgbRange::Studio;
}

/// Features know planes only. Alone on RGB, packed films have none.
bool StaysPacked(const PcomStream& stream, const PcomFrame& frame) {
    const SurfaceFormat had = stream.views[0].surface->GetFormat();
    const VideoSurface* const output = frame.outputs[0];
    return (had == SurfaceFormat::YUY2 || had == SurfaceFormat::UYVY) && output &&
           !IsTwoPlane420(output->GetFormat()) && StreamProcess::FillsFrame(stream, frame) &&
           (output->Device().Adapter().Manager().QueryCurrent(VqFeature::YUY2ToNV12) & 1) == 0;
}

}  // namespace

bool StreamProcess::KnowsLight(MmdDeviceBase& device) {
    return HdrCombinedFilter::IsThere(device) || KernelCompositor::KnowsLight(device);
}

bool StreamProcess::FillsFrame(const PcomStream& stream, const PcomFrame& frame) {
    return stream.IsVideo() && !frame.outputs[1] && !stream.alpha && !stream.key && stream.rotation == 0 &&
           !IsHlgRgb(frame) && Covers(stream.destination, frame.target) &&
           HoldsAll(*stream.views[0].surface, stream.views[0].source) && DrawsItself(stream, frame) &&
           (MeansTheSame(stream, frame) || ChangesLight(stream, frame)) && !HasOtherRange(stream, frame) &&
           !HasOtherGamma(stream, frame);
}

Status StreamProcess::DrawAlone(const PcomStream& stream, const PcomFrame& frame) {
    BltParams params{.target = frame.target, .colors = stream.controls};
    if (ChangesLight(stream, frame)) {
        params.light = LightOf(stream, frame);
    } else if (IsTwoPlane420(frame.outputs[0]->GetFormat())) {
        params.light = {stream.colors, frame.colors, stream.light, frame.display};
    } else if (stream.colors) {
        params.getsRangeLast = GetsRangeLast(stream, frame);
        // Its matrix is all that RGB needs.
        params.light.source =
            params.getsRangeLast ? stream.colors->InFullRgb() : stream.colors->OnDisplay(device_);
    }
    return Run(*frame.outputs[0], stream, 0, std::move(params), stream.views[0].source, stream.destination);
}

void StreamProcess::ReplaceByLight(PcomStream& stream, size_t view, VideoSurface& picture,
                                   const PcomFrame& frame) {
    stream.views[view].surface = &picture;
    if (view == 0 && stream.views[1].surface) return;  // the other eye's picture comes next
    stream.colors = ColorsFor(frame);
    stream.controls = {};
}

Status StreamProcess::Redraw(VideoSurface& target, VideoSurface& picture, const PictureColors& colors,
                             const PcomFrame& frame) {
    const SurfaceRect whole = WholeRect(target);
    const PcomStream alone{
        .views = {{{.surface = &picture, .source = whole}}}, .destination = whole, .colors = colors};
    if (!composer_) composer_.emplace(device_);
    return composer_->PrepareFrame({.outputs = {&target},
                                    .target = whole,
                                    .colors = colors,
                                    .streams = {&alone, 1},
                                    .tenBitsBeginWithRed = frame.tenBitsBeginWithRed});
}

Status StreamProcess::Separate(VideoSurface& picture, PictureColors& colors, const PcomFrame& frame,
                               uint32_t scale) {
    using enum SurfaceFormat;
    const bool isMarked = picture.GetStateFlagB() || HasMarked(frame);
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    Status status =
        KeepSurface(device_, planes_, OnPairs(scale * width), OnPairs(scale * height), P010, isMarked);
    if (status != Status::Ok) return status;
    planes_->SetChromaSiting(ChromaSiting::Middle);  // a video may have been there before
    VideoSurface* deep = &picture;
    if (picture.GetFormat() != RGB2101010 && picture.GetFormat() != R16G16B16A16F) {
        status = KeepSurface(device_, deep_, width, height, RGB2101010, isMarked);
        if (status == Status::Ok) status = Redraw(*deep_, picture, colors, frame);
        if (status != Status::Ok) return status;
        deep = deep_.get();
    }
    const bool fromHlg = colors.curve == programs::LightCurve::Hlg, toHlg = IsHlgRgb(frame);
    const PictureColors had = fromHlg ? kCodes : colors;
    const PictureColors wanted = fromHlg ? kCodes : toHlg ? kHlgPlanes : kPqPlanes;
    colors = fromHlg ? kHlgPlanes : toHlg ? kCodes : kPqPlanes;
    return light_->Recode(*planes_, *deep, had, wanted, 1 / static_cast<float>(scale));
}

Status StreamProcess::ConvertRgb(PcomStream& stream, size_t view, const PcomFrame& frame) {
    PcomStream::View& shown = stream.views[view];
    VideoSurface& picture = *shown.surface;
    const SurfaceFormat format = FormatOfRgbIn(frame);
    const auto sizeOf = [&](uint32_t size) { return IsTwoPlane420(format) ? OnPairs(size) : size; };
    Status status = KeepSurface(device_, picture_, sizeOf(picture.GetWidth()), sizeOf(picture.GetHeight()),
                                format, picture.GetStateFlagB() || HasMarked(frame));
    if (status != Status::Ok) return status;
    picture_->SetChromaSiting(ChromaSiting::Middle);
    if (!light_) light_.emplace(device_);
    PictureColors colors = ColorsOfRgb(stream, picture);
    // Twice the size keeps a colour for each pixel.
    const bool isTooLarge =
        2 * std::max(picture.GetWidth(), picture.GetHeight()) > SurfaceLayoutPolicy::kLargestSide;
    const uint32_t scale = IsTwoPlane420(format) || isTooLarge ? 1 : 2;
    status = Separate(picture, colors, frame, scale);
    const PictureColors wanted = IsHlgRgb(frame) ? kCodes : ColorsFor(frame);
    if (status == Status::Ok)
        status = light_->Recode(*picture_, *planes_, colors, wanted, static_cast<float>(scale));
    if (status != Status::Ok) {
        light_.reset();  // its tables may not be there
        return status;
    }
    const bool hasAlpha = stream.alpha && picture.GetFormat() != SurfaceFormat::XRGB8888;
    if (hasAlpha) shown.shape = &picture;
    stream.key.reset();  // it has no meaning for RGB, but would have one for planes
    ReplaceByLight(stream, view, *picture_, frame);
    return Status::Ok;
}

Status StreamProcess::ConvertKeyed(PcomStream& stream, size_t view, const PcomFrame& frame) {
    Status status = Improve(stream, view, frame, false, keyed_);
    if (status != Status::Ok) return status;
    VideoSurface* const shape = stream.views[view].surface;
    const SurfaceFormat format = FormatIn(frame);
    status = KeepSurface(device_, picture_, shape->GetWidth(), shape->GetHeight(), format,
                         shape->GetStateFlagB() || HasMarked(frame));
    if (status != Status::Ok) return status;
    picture_->SetChromaSiting(shape->GetChromaSiting());
    if (!light_) light_.emplace(device_);
    const SurfaceRect all = WholeRect(*shape);
    status = light_->Run(*picture_, *shape, all, all, LightOf(stream, frame), stream.controls);
    if (status != Status::Ok) {
        light_.reset();
        return status;
    }
    stream.views[view].shape = shape;
    ReplaceByLight(stream, view, *picture_, frame);
    return Status::Ok;
}

Status StreamProcess::Prepare(PcomStream& stream, size_t view, const PcomFrame& frame) {
    if (PcomLayer::KindOf(*stream.views[view].surface) != PcomLayer::Kind::Video)
        return NeedsOwnPass(stream, view, frame) ? ConvertRgb(stream, view, frame) : Status::Ok;
    const bool changesLight = ChangesLight(stream, frame);
    if (changesLight && stream.key) return ConvertKeyed(stream, view, frame);
    return Improve(stream, view, frame, changesLight, picture_);
}

Status StreamProcess::Improve(PcomStream& stream, size_t view, const PcomFrame& frame, bool changesLight,
                              OwnedSurface& kept) {
    const PcomStream::View& shown = stream.views[view];
    const SurfaceFormat had = shown.surface->GetFormat();
    const bool isReadable = had == SurfaceFormat::NV12 || had == SurfaceFormat::P010 || &kept != &keyed_;
    const FeatureSettings settings(device_);
    const bool staysPacked = !changesLight && StaysPacked(stream, frame);
    const bool hasRates = stream.rates.IsWanted() || LooksForFilm(settings, device_);
    const bool isReady = stream.fields == HostSampleFormat::Progressive && !changesLight && isReadable &&
                         (staysPacked || !(hasRates || settings.ImprovesFrames()));
    if (isReady) return Status::Ok;
    const SurfaceFormat format = changesLight                                ? FormatIn(frame)
                                 : staysPacked || had == SurfaceFormat::P010 ? had
                                                                             : SurfaceFormat::NV12;
    Status status = KeepSurface(device_, kept, shown.surface->GetWidth(), shown.surface->GetHeight(), format,
                                shown.surface->GetStateFlagB() || HasMarked(frame));
    if (status != Status::Ok) return status;
    MarkAsComposed(*kept);
    kept->SetChromaSiting(shown.surface->GetChromaSiting());
    // Pixels that get colours of their own don't take them from what lies beside the part.
    const bool hasOwnColors =
        changesLight && !IsTwoPlane420(format) && HoldsAll(*shown.surface, shown.source);
    const SurfaceRect part = hasOwnColors ? Outward(shown.source) : WholeRect(*shown.surface);
    // The frame adjusts the colours of what has the stream's own light.
    BltParams params{.target = part};
    const PicturePlace place = FindPlace(stream, shown, frame);
    // Films at another rate are made of their last pictures, of which other parts may have been shown.
    if (!hasRates) params.part = place.source;
    if (!IsEmpty(place.source) && !IsEmpty(place.destination)) params.place = place;
    if (changesLight) {
        params.colors = stream.controls;
        params.light = LightOf(stream, frame);
    }
    status = Run(*kept, stream, view, std::move(params), part, part);
    if (status != Status::Ok) return status;
    if (changesLight)
        ReplaceByLight(stream, view, *kept, frame);
    else
        stream.views[view].surface = kept.get();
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
