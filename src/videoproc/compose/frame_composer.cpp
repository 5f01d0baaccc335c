#include "videoproc/compose/frame_composer.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <span>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_layout_policy.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "services/settings.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/compose/picture_alpha.h"
#include "videoproc/compositor/kernel_compositor.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Whether the picture has the planes that programs read.
bool HasPlanes(VideoSurface& surface) {
    return FindPlane(surface, 0) && (!IsTwoPlane420(surface.GetFormat()) || FindPlane(surface, 1));
}

bool HasEightBitAlpha(SurfaceFormat format) {
    return IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888;
}
/// On some GPUs, a pass that changes nothing follows the kernels.
bool EndsWithIdlePass(const AdapterCore& adapter) {
    constexpr std::array<std::array<uint32_t, 2>, 3> kDeviceIds{
        {{0x6600, 0x6631}, {0x6780, 0x679F}, {0x6800, 0x684C}}};
    const uint32_t id = adapter.Info().GetDeviceIdLow();
    return std::ranges::any_of(kDeviceIds,
                               [id](const auto& range) { return id >= range[0] && id <= range[1]; });
}

uint32_t ToByte(float part) { return static_cast<uint32_t>(std::clamp(part, 0.0f, 1.0f) * 255); }

FrameLayer MakeBackground(const ComposedFrame::Background& background, const PixelRect& area,
                          const FrameFacts& facts) {
    // A YUV background is in the frame's own colours, so that YUV frames get exactly the given values.
    PictureColors shown = facts.colors;
    // In BT.2020 RGB, `isStudio` is the range of RGB. YUV has the limited one.
    if (!IsYuv(facts.format)) shown.isStudio |= shown.matrix == PictureColors::Matrix::Bt2020;
    const std::array<float, 3> color =
        background.isYuv ? CscMatrix(shown.ToRgb()).Convert(background.color) : background.color;
    return {.destination = area,
            .color = ToByte(background.alpha) << 24 | ToByte(color[0]) << 16 | ToByte(color[1]) << 8 |
                     ToByte(color[2])};
}

constexpr uint32_t kBlack = 0xFF000000;

// XR bias has black at 384 and white at 894 of 1023: the picture blended half and half with grey.
constexpr uint32_t kBias = 0xFFBFBFBF;
constexpr uint8_t kBiasAlpha = 127;

/// Whether there is only a black background.
bool IsBlack(std::span<const FrameLayer> layers) {
    return layers.size() == 1 && layers[0].kind == FrameLayer::Kind::Color && layers[0].color == kBlack;
}

/// The stream's own values, for its original picture.
FrameStream::Processed Unprocessed(const FrameStream& stream, const FrameStream::View& view,
                                   const ComposedFrame& frame, const FrameFacts& facts) {
    return {.destination = stream.destination,
            .colors = ColorsOf(stream, *view.surface),
            .controls = stream.controls,
            .range = PlanRange(FactsOf(stream, view, frame, facts), facts)};
}

/// Empty if nothing of it lies in `area`.
std::optional<FrameLayer> MakeLayer(const FrameStream& stream, const FrameStream::View& view,
                                    const FrameStream::Processed& processed, const PixelRect& area) {
    FrameLayer layer{
        .kind = FrameLayer::KindOf(*view.surface),
        .surface = view.surface,
        .source = view.source,
        .destination = ToPixels(processed.destination),
        .wholeSource = view.source,
        .alpha = static_cast<uint8_t>(ToByte(stream.alpha.value_or(1))),
        .rotation = stream.rotation,
    };
    const VideoSurface& matte = view.matte ? *view.matte : *view.surface;
    const bool isKeyed = stream.key && FrameLayer::KindOf(matte) == FrameLayer::Kind::Video;
    layer.replaces = !stream.alpha && !isKeyed;
    if (isKeyed)
        layer.key = {static_cast<uint8_t>(ToByte((*stream.key)[0])),
                     static_cast<uint8_t>(ToByte((*stream.key)[1]))};
    if (!layer.ClipTo(area)) return {};

    const PictureColors colors = processed.colors.InRange(processed.range == StreamPlan::Range::ByMatrix);
    layer.matrix = CscMatrix(view.surface->Device(), colors.ToRgb(),
                             {.application = &processed.controls, .ignoresUser = true});
    layer.colorimetry = colors.ToColorimetry();
    return layer;
}

/// Makes the layer read `picture`, a copy whose `part` is its whole source.
void ReadFromCopy(FrameLayer& layer, VideoSurface* picture, const SurfaceRect& part) {
    layer.source = Moved(layer.source, part.left - layer.wholeSource.left, part.top - layer.wholeSource.top);
    layer.surface = picture;
    layer.wholeSource = part;
}

Status CopyPictures(std::span<const ComposeStep> steps) {
    for (const ComposeStep& step : steps)
        for (const ComposeRegion& region : step.regions) {
            const bool isThere =
                step.inputs[0].surface == step.target && region.sources[0].LiesAt(ToSurfaceRect(region.area));
            if (isThere) continue;
            const Status status = BlitSurface(*step.target, *step.inputs[0].surface,
                                              ToSurfaceRect(region.area), region.sources[0]);
            if (status != Status::Ok) return status;
        }
    return Status::Ok;
}

}  // namespace

bool ComposesByKernels(const AdapterCore& adapter) {
    return adapter.GetSettings().GetValue(Setting::EnablePCOMShaders) == 1 ||
           adapter.Variant() >= GpuVariant::Gpu143a;
}

bool FrameStream::IsVideo() const {
    return views[0].surface && FrameLayer::KindOf(*views[0].surface) == FrameLayer::Kind::Video;
}

FrameComposer::FrameComposer(GpuDevice& device)
    : FrameComposer(device, ComposesByKernels(device.Adapter())) {}

FrameComposer::FrameComposer(GpuDevice& device, bool usesKernels)
    : device_(device),
      usesKernels_(usesKernels),
      compositor_(MakeCompositor(device, usesKernels)),
      subsampled_(device, usesKernels, *compositor_),
      graphics_(device) {}

Status FrameComposer::ComposeFrame(const ComposedFrame& frame) {
    return ComposeFrame(frame, FactsOf(frame, device_));
}

Status FrameComposer::ComposeFrame(const ComposedFrame& frame, const FrameFacts& facts) {
    if (!frame.outputs[0]) return Status::Failed;
    const TargetColors colors{.colorimetry = facts.colors.ToColorimetry(),
                              .tenBitsBeginWithRed = frame.tenBitsBeginWithRed,
                              .toYuv = InverseOf(facts.colors.ToRgb())};
    for (size_t eye = 0; eye < frame.outputs.size() && frame.outputs[eye]; ++eye) {
        VideoSurface& target = *frame.outputs[eye];
        const PixelRect area = Intersect(ToPixels(frame.target), ToPixels(WholeRect(target)));
        if (area.IsEmpty()) continue;
        layers_.clear();
        if (frame.background) layers_.push_back(MakeBackground(*frame.background, area, facts));
        for (const FrameStream& stream : frame.streams) {
            const FrameStream::View& view = stream.views[eye];
            if (!view.surface) continue;
            const FrameStream::Processed processed =
                view.processed ? *view.processed : Unprocessed(stream, view, frame, facts);
            auto layer = MakeLayer(stream, view, processed, area);
            // Even a transparent lowest layer has to hide the previous frame.
            if (!layer || (layer->alpha == 0 && !layers_.empty())) continue;
            if (view.surface == &target) layer->wholeSource = {};  // in place, nothing is scaled
            const Status status = AddStream(view, *layer, processed.range, target, colors);
            if (status != Status::Ok) return status;
        }
        const Status status = Compose(layers_, target, colors);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Adds a stream's layer, and the grey one that limits its RGB range.
Status FrameComposer::AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                                VideoSurface& target, const TargetColors& colors) {
    const bool isLimitedLast = range == StreamPlan::Range::Last;
    const bool isOpaque = layer.alpha == 255 && !layer.key;
    // The lowest layer is blended with black.
    if (isLimitedLast && !isOpaque && layers_.empty())
        layers_.push_back({.destination = layer.destination, .color = kBlack});
    // Some kernels convert HDR only without layers below. They fade video to black by its own alpha, and the
    // grey is blended above it.
    const bool needsHdrConversion = layer.kind == FrameLayer::Kind::Video &&
                                    !layer.colorimetry.IsLike(colors.colorimetry) &&
                                    KernelCompositor::ComposesHdr(device_);
    const bool fadesAlone = needsHdrConversion && !layer.key && IsBlack(layers_);
    layer.replaces |= fadesAlone;
    const bool isLimitedFromAbove = isLimitedLast && needsHdrConversion && (isOpaque || fadesAlone);
    if (isLimitedLast && !isLimitedFromAbove) layers_.push_back(layer.LimitRange());
    const Status status = AddLayer(view, layer, target, colors);
    if (isLimitedFromAbove) layers_.push_back(layer.LimitRangeFromAbove());
    return status;
}

/// Adds the layer, cut out by the matte that it has, or that its HDR conversion needs.
Status FrameComposer::AddLayer(const FrameStream::View& view, FrameLayer layer, VideoSurface& target,
                               const TargetColors& colors) {
    Status status = Status::Ok;
    // Some GPUs convert keyed HDR video only without layers below.
    const bool needsMatte = layer.key && !layer.colorimetry.IsLike(colors.colorimetry) &&
                            KernelCompositor::ComposesHdr(device_) &&
                            !KernelCompositor::ComposesKeyedHdr(device_);
    VideoSurface* const matte = needsMatte && !view.matte ? layer.surface : view.matte;
    // Below the lowest layer, there is nothing to show through its key.
    if (matte && layers_.empty())
        layer.key.reset();
    else if (matte)
        status = ApplyMatte(layer, *matte, target.IsProtected(), colors);
    layers_.push_back(layer);
    return status;
}

/// Gives the layer a surface with its colours and the alpha of `matte`, as no program reads these from two
/// pictures.
Status FrameComposer::ApplyMatte(FrameLayer& layer, VideoSurface& matte, bool isProtected,
                                 const TargetColors& colors) {
    const PixelRect all = WholeOf(matte);
    const bool isDeep = !HasEightBitAlpha(matte.GetFormat()) ||
                        !layer.colorimetry.IsLike(colors.colorimetry) ||
                        !IsRgbOfEightBits(layer.surface->GetFormat());
    const SurfaceFormat format = isDeep ? SurfaceFormat::R16G16B16A16F : SurfaceFormat::ARGB8888;
    isProtected = isProtected || NeedsProtection(*layer.surface, matte);
    const auto draw = [&](OwnedSurface& kept, std::span<const FrameLayer> layers, const TargetColors& made) {
        const Status status =
            EnsureScratch(device_, kept, matte.GetWidth(), matte.GetHeight(), format, isProtected);
        return status == Status::Ok ? ComposeOnto(layers, *kept, made) : status;
    };
    matted_.resize(std::max(matted_.size(), layers_.size() + 1));
    OwnedSurface& matted = matted_[layers_.size()];
    FrameLayer whole = layer;
    whole.source = ToSurfaceRect(all);
    whole.wholeSource = {};
    whole.destination = all;
    whole.alpha = 255;
    whole.rotation = 0;
    FrameLayer unkeyed = whole;
    unkeyed.key.reset();
    unkeyed.replaces = true;
    Status status = draw(matted, {&unkeyed, 1}, colors);
    if (status != Status::Ok) return status;
    if (layer.key) {  // draw the matte in white over black: its key leaves holes
        FrameLayer white = whole;
        white.kind = FrameLayer::Kind::Video;
        white.surface = &matte;
        white.matrix = CscMatrix::ToGrey(1);
        white.colorimetry = {};
        status = draw(mask_, std::array{FrameLayer{.destination = all, .color = kBlack}, white}, {});
        if (status == Status::Ok) status = JoinAlpha(*matted, *matted, *mask_, all, AlphaSource::Grey);
    } else {
        matte.AnnounceUse(VideoSurface::kReadUse);
        status = JoinAlpha(*matted, *matted, matte, all);
    }
    // Kernels don't move the chroma of video.
    layer.hasTargetSiting = FrameLayer::KindOf(matte) == FrameLayer::Kind::Video && usesKernels_;
    layer.kind = FrameLayer::Kind::Graphics;
    layer.surface = matted.get();
    layer.key.reset();
    layer.colorimetry = colors.colorimetry;
    return status;
}

Status FrameComposer::Compose(std::span<const FrameLayer> layers, VideoSurface& target,
                              const TargetColors& colors) {
    const bool isBiased = target.GetFormat() == SurfaceFormat::RGB2101010_XR_BIAS;
    if (isBiased && !layers.empty()) return ComposeWithBias(layers, target, colors);
    return ComposeOnto(layers, target, colors);
}

/// For XR bias targets, whose black and white lie inside of their range.
Status FrameComposer::ComposeWithBias(std::span<const FrameLayer> layers, VideoSurface& target,
                                      const TargetColors& colors) {
    Status status = EnsureSurface(device_, unbiased_, target, SurfaceFormat::XRGB8888);
    if (status != Status::Ok) return status;
    PixelRect all = layers[0].destination;
    for (const FrameLayer& layer : layers) all = Join(all, layer.destination);
    biased_.assign(1, {.destination = all});
    biased_.insert(biased_.end(), layers.begin(), layers.end());
    status =
        ComposeOnto(biased_, *unbiased_,
                    {.colorimetry = colors.colorimetry, .tenBitsBeginWithRed = colors.tenBitsBeginWithRed});
    if (status != Status::Ok) return status;
    biased_.clear();
    for (const FrameLayer& layer : layers) {
        const PixelRect& area = layer.destination;
        const bool isThere = std::ranges::any_of(
            biased_, [&](const FrameLayer& other) { return other.destination.Contains(area); });
        if (isThere) continue;
        biased_.push_back({.destination = area, .color = kBias, .colorimetry = colors.colorimetry});
        biased_.push_back({.kind = FrameLayer::Kind::Graphics,
                           .surface = unbiased_.get(),
                           .source = ToSurfaceRect(area),
                           .destination = area,
                           .alpha = kBiasAlpha,
                           .colorimetry = colors.colorimetry});
    }
    return ComposeOnto(biased_, target, {.colorimetry = colors.colorimetry, .tenBitsBeginWithRed = true});
}

/// Composes onto all other targets.
Status FrameComposer::ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target,
                                  const TargetColors& colors) {
    const SequenceWatch watch;
    const std::scoped_lock turn(device_.GraphicsLock());
    for (const FrameLayer& layer : layers)
        if (layer.surface) layer.surface->AnnounceUse(VideoSurface::kReadUse);
    composed_.assign(layers.begin(), layers.end());
    Status status = ReplaceUnreadable(target, colors);
    if (status != Status::Ok) return status;
    const bool areReadable = HasPlanes(target) && std::ranges::all_of(composed_, [](const FrameLayer& layer) {
                                 return !layer.surface || HasPlanes(*layer.surface);
                             });
    if (!areReadable) return Status::Failed;
    target.AnnounceUse(VideoSurface::kWriteUse);
    const auto draw = [this](std::span<const FrameLayer> each, const ComposeOutput& output) {
        return Draw(each, output);
    };
    status = IsTwoPlane420(target.GetFormat()) ? subsampled_.Draw(composed_, {target, colors}, draw)
                                               : draw(composed_, {target, colors});
    SurfaceView* const plane = target.GetPlane(PlaneRole::Frame);
    constexpr SurfaceRect kCorner{0, 0, 2, 2};
    if (usesKernels_ && plane && EndsWithIdlePass(device_.Adapter()))
        ScalePlanes(*plane, *plane, kCorner, kCorner);
    device_.MainWriter()->SubmitAndTime();
    return watch.Judge(status);
}

/// Chooses kernels for HDR conversion, if the GPU has them, as shaders can't do it.
Compositor& FrameComposer::CompositorFor(std::span<const FrameLayer> layers, const Colorimetry& colorimetry) {
    const bool convertsHdr = std::ranges::any_of(layers, [&](const FrameLayer& layer) {
        return layer.surface && !layer.colorimetry.IsLike(colorimetry);
    });
    if (usesKernels_ || !convertsHdr || !KernelCompositor::ComposesHdr(device_)) return *compositor_;
    if (!hdrCompositor_) hdrCompositor_ = MakeCompositor(device_, true);
    return *hdrCompositor_;
}

Status FrameComposer::Draw(std::span<const FrameLayer> layers, const ComposeOutput& output) {
    Compositor& compositor = CompositorFor(layers, output.colors.colorimetry);
    const std::span<const ComposeStep> steps = plan_.Make(layers, output, compositor);
    if (steps.empty() && !layers.empty()) return Status::NotSupported;
    Status status = Status::Ok;
    for (auto next = steps.begin(); next != steps.end() && status == Status::Ok;) {
        const auto end = std::find_if(next, steps.end(),
                                      [&](const ComposeStep& step) { return step.isCopy != next->isCopy; });
        const std::span<const ComposeStep> alike(next, end);
        status = next->isCopy ? CopyPictures(alike) : compositor.Draw(alike);
        next = end;
    }
    return status;
}

/// Replaces layers that no program can read by copies: decode targets with separate fields, translucent
/// colours, and scaled parts outside of which programs would read pixels.
Status FrameComposer::ReplaceUnreadable(const VideoSurface& target, const TargetColors& colors) {
    const bool areProtected = target.IsProtected();
    std::vector<FrameLayer>& layers = composed_;
    copies_.resize(std::max(copies_.size(), layers.size()));
    crops_.resize(copies_.size());
    originals_ = layers;
    for (size_t i = 0; i < layers.size(); ++i) {
        FrameLayer& layer = layers[i];
        OwnedSurface& picture = copies_[i];
        Status status = Status::Ok;
        // Layers that show the same video share its copy.
        const auto below = std::span(originals_).first(i);
        const auto other = std::ranges::find_if(below, [&](const FrameLayer& each) {
            return each.surface == layer.surface && each.wholeSource == layer.wholeSource;
        });
        if (layer.surface && other != below.end()) {
            const FrameLayer& made = layers[static_cast<size_t>(other - below.begin())];
            if (made.surface != layer.surface) ReadFromCopy(layer, made.surface, made.wholeSource);
        }
        const SurfaceFormat format = layer.surface ? layer.surface->GetFormat() : SurfaceFormat::Invalid;
        // Kernels would site the chroma of packed video in the middle of its pixels. Video at twice the width
        // or more isn't unpacked: it hardly shows there, and each line keeps its chroma.
        const bool isUnpacked = format == SurfaceFormat::YUY2 && usesKernels_ && layer.Scale()[0] > 0.5f &&
                                HasPlanes(*layer.surface) && IsTwoPlane420(target.GetFormat()) &&
                                target.GetChromaSiting() != ChromaSiting::Middle;
        if (isUnpacked || format == SurfaceFormat::NV12Stacked)
            status = CopyToNv12(layer, picture, areProtected);
        else if (i != 0 && layer.kind == FrameLayer::Kind::Color && !layer.IsOpaque())
            status = MakePicture(layer, picture, areProtected);
        if (status == Status::Ok && layer.surface) status = CropLayer(layer, crops_[i], areProtected);
        if (status != Status::Ok) return status;
    }
    return ScaleGraphics(target, colors);
}

/// Makes the layer show a copy of its video in NV12.
Status FrameComposer::CopyToNv12(FrameLayer& layer, OwnedSurface& copy, bool isProtected) const {
    VideoSurface& video = *layer.surface;
    const Status status = EnsureSurface(copy, video, video.GetWidth(), video.GetHeight(), SurfaceFormat::NV12,
                                        isProtected || video.IsProtected());
    if (status != Status::Ok) return status;
    layer.surface = copy.get();
    const SurfaceRect all = WholeRect(*copy);
    return IsPacked(video.GetFormat())
               ? ConvertPackedToNv12(*FindPlane(*copy, 0), *FindPlane(*copy, 1), *video.MainPlane(), all, all)
               : BlitSurface(*copy, video);
}

/// Makes a translucent colour a picture, as programs draw plain colours below all else only.
Status FrameComposer::MakePicture(FrameLayer& color, OwnedSurface& picture, bool isProtected) const {
    constexpr uint32_t kSide = 2;
    const Status status = EnsureSurface(device_, picture, kSide, kSide, SurfaceFormat::XRGB8888, isProtected);
    if (status != Status::Ok) return status;
    color.kind = FrameLayer::Kind::Graphics;
    color.surface = picture.get();
    color.source = {0, 0, kSide, kSide};
    color.hasTargetSiting = true;  // it's the same everywhere
    return FillSurface(*picture, color.color);
}

/// Makes layers smaller, and premultiplies graphics layers, where the compositor's plain filters wouldn't do.
Status FrameComposer::ScaleGraphics(const VideoSurface& target, const TargetColors& colors) {
    // The lowest layer's alpha is ignored.
    const auto isScaledGraphic = [&](const FrameLayer& layer) {
        return &layer != composed_.data() && layer.kind == FrameLayer::Kind::Graphics && !layer.replaces &&
               HasAlpha(layer.surface->GetFormat()) && layer.IsScaled() &&
               Clipped(layer.source, WholeRect(*layer.surface)).HasSizeOf(layer.source);
    };
    graphics_.Begin();
    for (size_t i = 0; i < composed_.size(); ++i) {
        FrameLayer& layer = composed_[i];
        if (isScaledGraphic(layer))
            graphics_.Add(layer);
        else
            Downscale(layer, i, target);
        ResampleChroma(layer, i, target);
    }
    const Status status = graphics_.Make(
        [&](const FrameLayer& graphic) -> Compositor& {
            return CompositorFor({&graphic, 1}, colors.colorimetry);
        },
        colors, target.IsProtected());
    if (status != Status::Ok) return status;
    originals_.clear();
    size_t next = 0;
    for (const FrameLayer& layer : composed_) {
        if (!isScaledGraphic(layer)) {
            originals_.push_back(layer);
            continue;
        }
        const auto& [shadow, additive] = graphics_.LayersOf(next++);
        // Groups the shadows of graphics layers that don't intersect.
        auto position = originals_.end();
        while (position[-1].isAdditive && Intersect(position[-1].destination, shadow.destination).IsEmpty())
            --position;
        originals_.insert(position, shadow);
        originals_.push_back(additive);
    }
    composed_.swap(originals_);
    return Status::Ok;
}

/// Kernels expect chroma in the middle of its pixels, in the source and in the target.
void FrameComposer::ResampleChroma(FrameLayer& layer, size_t index, const VideoSurface& target) {
    if (!usesKernels_ || !layer.surface || layer.view != PlaneRole::Frame ||
        !IsTwoPlane420(layer.surface->GetFormat()) || !FindPlane(*layer.surface, 1))
        return;
    VideoSurface& video = *layer.surface;
    ChromaSiting siting = video.GetChromaSiting();
    if (IsTwoPlane420(target.GetFormat())) {
        const ChromaSiting wanted = target.GetChromaSiting().TurnedBack(layer.rotation);
        const std::array<float, 2> scale = layer.Scale();
        siting.right -= wanted.right * scale[0];
        siting.below -= wanted.below * scale[1];
    }
    while (resamplers_.size() <= index) resamplers_.emplace_back(device_);
    layer.chromaOverride =
        &resamplers_[index].Centered(video, {video.GetWidth(), video.GetHeight()}, siting, target);
}

/// Downscales first, as the compositor only has plain filters.
void FrameComposer::Downscale(FrameLayer& layer, size_t index, const VideoSurface& target) {
    if (!layer.surface || layer.view != PlaneRole::Frame) return;
    const bool hasAlpha = layer.surface->GetFormat() != SurfaceFormat::XRGB8888;
    const PictureReader::Use use{.isProtected = NeedsProtection(target, *layer.surface),
                                 .toFinalSize = true,
                                 .hasFullChroma = !IsTwoPlane420(target.GetFormat()),
                                 .keepsAlpha = index != 0 && !layer.replaces && hasAlpha,
                                 .isOneSurface = true,
                                 .rotation = layer.rotation};
    // Keep a source pixel around what the frame shows, for filters.
    const std::array<float, 2> scale = layer.Scale();
    constexpr float kLeast = 1.0f / SurfaceLayoutPolicy::kLargestSide;  // a zoom may show less of a pixel
    const float margin = std::ceil(1 / std::clamp(std::min(scale[0], scale[1]), kLeast, 1.0f));
    FrameLayer shown = layer.WithMargin(static_cast<int32_t>(margin));
    while (readers_.size() <= index) readers_.emplace_back(device_);
    const ReadPicture read =
        readers_[index].Read(*layer.surface, shown.source, ToSurfaceRect(shown.destination), use);
    if (read.surface == layer.surface) return;
    shown.surface = read.surface;
    shown.source = read.part;
    shown.wholeSource = {};
    shown.ClipTo(layer.destination);
    layer = shown;
}

/// Cuts the source out of its picture if programs would also read the pixels around it.
Status FrameComposer::CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const {
    VideoSurface& picture = *layer.surface;
    // Chroma of video is interpolated even if nothing is scaled.
    const bool mixesPixels = layer.IsScaled() || layer.kind == FrameLayer::Kind::Video;
    if (!mixesPixels) layer.wholeSource = {};
    if (layer.wholeSource == SurfaceRect{}) return Status::Ok;
    if (!ReadsOutside(picture, layer.wholeSource, layer.IsScaled(), usesKernels_)) return Status::Ok;
    VideoSurface* copy = &picture;
    SurfaceRect shown = layer.wholeSource;
    const Status status = CropToCopy(copy, shown, part, isProtected || picture.IsProtected());
    ReadFromCopy(layer, copy, shown);
    return status;
}

}  // namespace mmd
