#include "videoproc/compose/frame_composer.h"

#include <algorithm>
#include <cmath>
#include <mutex>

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
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Whether the picture has the planes that programs read: one, and another one for the chroma of 4:2:0.
bool HasPlanes(VideoSurface& surface) {
    return FindPlane(surface, 0) && (!IsTwoPlane420(surface.GetFormat()) || FindPlane(surface, 1));
}

bool HasEightBitAlpha(SurfaceFormat format) {
    return IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888;
}
/// Whether a pass that changes nothing has to follow the kernels, as on these GPUs.
bool EndsWithIdlePass(const AdapterCore& adapter) {
    // The first and the last PCI device id of each range.
    constexpr std::array<std::array<uint32_t, 2>, 3> kDeviceIds{
        {{0x6600, 0x6631}, {0x6780, 0x679F}, {0x6800, 0x684C}}};
    const uint32_t id = adapter.Info().GetDeviceIdLow();
    return std::ranges::any_of(kDeviceIds,
                               [id](const auto& range) { return id >= range[0] && id <= range[1]; });
}

uint32_t ToByte(float part) { return static_cast<uint32_t>(std::clamp(part, 0.0f, 1.0f) * 255); }

/// Returns a layer that fills `area` with the background's colour, as RGB.
FrameLayer MakeBackground(const ComposedFrame::Background& background, const PixelRect& area,
                          const FrameFacts& facts) {
    // Convert YUV by the frame's own matrix: YUV frames convert the result back to exactly the given values.
    PictureColors shown = facts.colors;
    // On RGB frames, YUV in BT.2020 counts as studio range, which `ToRgb` reads from `isStudio`.
    if (!IsYuv(facts.format)) shown.isStudio |= shown.IsBt2020();
    const std::array<float, 3> color =
        background.isYuv ? CscMatrix(shown.ToRgb()).Convert(background.color) : background.color;
    return {.destination = area,
            .color = ToByte(background.alpha) << 24 | ToByte(color[0]) << 16 | ToByte(color[1]) << 8 |
                     ToByte(color[2])};
}

constexpr uint32_t kBlack = 0xFF000000;

// Blending RGB with this grey by this alpha gives XR bias: black at 384 of 1023, white at 894, room beyond.
constexpr uint32_t kBias = 0xFFBFBFBF;
constexpr uint8_t kBiasAlpha = 127;

bool IsBlack(std::span<const FrameLayer> layers) {
    return layers.size() == 1 && layers[0].kind == FrameLayer::Kind::Color && layers[0].color == kBlack;
}

/// Returns how to compose a picture that `StreamProcess` hasn't changed: with all of the stream's own values.
FrameStream::Processed Unprocessed(const FrameStream& stream, const FrameStream::View& view,
                                   const ComposedFrame& frame, const FrameFacts& facts) {
    return {.destination = stream.destination,
            .colors = ColorsOf(stream, *view.surface),
            .controls = stream.controls,
            .range = PlanRange(FactsOf(stream, view, frame, facts), facts)};
}

/// Returns the layer that shows a stream's picture, clipped to `area`. Empty if nothing of it lies there.
std::optional<FrameLayer> MakeLayer(const FrameStream& stream, const FrameStream::View& view,
                                    const FrameStream::Processed& processed, const PixelRect& area) {
    FrameLayer layer{
        .kind = FrameLayer::KindOf(*view.surface),
        .surface = view.surface,
        .source = view.source,
        .destination = ToPixels(processed.destination),
        .unclippedSource = view.source,
        .alpha = static_cast<uint8_t>(ToByte(stream.alpha.value_or(1))),
        .rotation = stream.rotation,
    };
    // A luma key needs YUV: the picture itself, or what it was before it became RGB.
    const VideoSurface& matte = view.matte ? *view.matte : *view.surface;
    const bool isKeyed = stream.key && FrameLayer::KindOf(matte) == FrameLayer::Kind::Video;
    layer.replaces = !stream.alpha && !isKeyed;
    if (isKeyed)
        layer.key = {static_cast<uint8_t>(ToByte((*stream.key)[0])),
                     static_cast<uint8_t>(ToByte((*stream.key)[1]))};
    if (!layer.ClipTo(area)) return {};
    const PictureColors colors =
        processed.colors.InRange(processed.range == StreamPlan::Range::LimitedByMatrix);
    layer.matrix = CscMatrix(view.surface->Device(), colors.ToRgb(), {.application = &processed.controls});
    layer.colorimetry = colors.ToColorimetry();
    return layer;
}

/// Makes the layer read `picture`, a copy that has the layer's whole source at `part`.
void ReadFromCopy(FrameLayer& layer, VideoSurface* picture, const SurfaceRect& part) {
    layer.source =
        Moved(layer.source, part.left - layer.unclippedSource.left, part.top - layer.unclippedSource.top);
    layer.surface = picture;
    layer.unclippedSource = part;
}

/// Runs steps that copy a picture without changing its colours, unless it lies there already.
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
    Status status = Status::Ok;
    for (size_t eye = 0; eye < frame.outputs.size() && frame.outputs[eye] && status == Status::Ok; ++eye)
        status = ComposeView(frame, facts, eye);
    return status;
}

/// Lists the layers for the output of one eye, from the background up, and draws them.
Status FrameComposer::ComposeView(const ComposedFrame& frame, const FrameFacts& facts, size_t eye) {
    const TargetColors colors{.colorimetry = facts.colors.ToColorimetry(),
                              .tenBitsBeginWithRed = frame.tenBitsBeginWithRed,
                              .toYuv = InverseOf(facts.colors.ToRgb())};
    VideoSurface& target = *frame.outputs[eye];
    const PixelRect area = Intersect(ToPixels(frame.target), ToPixels(WholeRect(target)));
    if (area.IsEmpty()) return Status::Ok;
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
        // If `StreamProcess` drew the video there already, it isn't scaled again, so nothing outside is read.
        if (view.surface == &target) layer->unclippedSource = {};
        const Status status = AddStream(view, *layer, processed.range, target, colors);
        if (status != Status::Ok) return status;
    }
    return Compose(layers_, target, colors);
}

/// Adds a stream's layer to `layers_`, and a grey one if `range` asks for it: blending with grey limits RGB
/// to 16 to 235. It lies below the video, which becomes a little transparent (`LimitRange`), or above.
Status FrameComposer::AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                                VideoSurface& target, const TargetColors& colors) {
    const bool needsGrey = range == StreamPlan::Range::LimitedByGreyLayer;
    const bool isOpaque = layer.alpha == 255 && !layer.key;
    // Below the lowest layer, put black for what shows through it.
    if (needsGrey && !isOpaque && layers_.empty())
        layers_.push_back({.destination = layer.destination, .color = kBlack});
    // Some GPUs have kernels that convert HDR for a single layer only. So a translucent video on nothing but
    // black replaces the black: its alpha still fades it. Grey is then blended above, in another step.
    const bool needsHdrConversion = layer.kind == FrameLayer::Kind::Video &&
                                    !layer.colorimetry.IsLike(colors.colorimetry) &&
                                    KernelCompositor::ComposesHdr(device_);
    const bool fadesToBlack = needsHdrConversion && !layer.key && IsBlack(layers_);
    layer.replaces |= fadesToBlack;
    const bool isGreyAbove = needsGrey && needsHdrConversion && (isOpaque || fadesToBlack);
    if (needsGrey && !isGreyAbove) layers_.push_back(layer.LimitRange());
    const Status status = AddLayer(view, layer, target, colors);
    if (isGreyAbove) layers_.push_back(layer.LimitRangeFromAbove());
    return status;
}

/// Adds the layer to `layers_`. If another picture, a matte, decides by its alpha or luma key which pixels
/// are visible, that is applied first. The matte is the original that `StreamProcess` has left or, if the GPU
/// can't convert HDR and apply a luma key at once, the video itself.
Status FrameComposer::AddLayer(const FrameStream::View& view, FrameLayer layer, VideoSurface& target,
                               const TargetColors& colors) {
    Status status = Status::Ok;
    // Some GPUs have kernels that convert HDR, but none of them for keyed video over other layers.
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

/// Joins the layer's colours with `matte`'s alpha or luma key, as no program reads these from two pictures.
Status FrameComposer::ApplyMatte(FrameLayer& layer, VideoSurface& matte, bool isProtected,
                                 const TargetColors& colors) {
    const PixelRect all = WholeOf(matte);
    // Eight bits do for pictures that have no more, and whose colours aren't converted.
    const bool isDeep = !HasEightBitAlpha(matte.GetFormat()) ||
                        !layer.colorimetry.IsLike(colors.colorimetry) ||
                        !IsRgbOfEightBits(layer.surface->GetFormat());
    const SurfaceFormat format = isDeep ? SurfaceFormat::R16G16B16A16F : SurfaceFormat::ARGB8888;
    isProtected = isProtected || NeedsProtection(*layer.surface, matte);
    // Composes layers onto a surface of the matte's size.
    const auto draw = [&](OwnedSurface& kept, std::span<const FrameLayer> layers, const TargetColors& made) {
        const Status status =
            EnsureScratch(device_, kept, matte.GetWidth(), matte.GetHeight(), format, isProtected);
        return status == Status::Ok ? ComposeOnto(layers, *kept, made) : status;
    };
    matted_.resize(std::max(matted_.size(), layers_.size() + 1));
    OwnedSurface& matted = matted_[layers_.size()];
    // First the colours of the whole picture, opaque and upright: the layer itself keeps alpha and rotation.
    FrameLayer whole = layer;
    whole.source = ToSurfaceRect(all);
    whole.unclippedSource = {};
    whole.destination = all;
    whole.alpha = 255;
    whole.rotation = 0;
    FrameLayer unkeyed = whole;
    unkeyed.key.reset();
    unkeyed.replaces = true;
    Status status = draw(matted, {&unkeyed, 1}, colors);
    if (status != Status::Ok) return status;
    // Then the alpha. The video in white over black shows what its key leaves.
    if (layer.key) {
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
    // For kernels, video was prepared with the target's chroma siting (`FrameFacts::siting`).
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

/// Draws onto a target with XR bias (black is 384 of 1023). Programs only know plain RGB, so they compose
/// that on another surface, and then blend it with grey onto the target (`kBias`).
Status FrameComposer::ComposeWithBias(std::span<const FrameLayer> layers, VideoSurface& target,
                                      const TargetColors& colors) {
    Status status = EnsureSurface(device_, unbiased_, target, SurfaceFormat::XRGB8888);
    if (status != Status::Ok) return status;
    // Begin with black, as the surface still holds the last frame.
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
        // Blend where the layers lie. Skip those within the area of an earlier one, which is done already.
        const bool isCovered = std::ranges::any_of(
            biased_, [&](const FrameLayer& other) { return other.destination.Contains(area); });
        if (isCovered) continue;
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

/// Draws onto a target without XR bias, and submits the commands.
Status FrameComposer::ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target,
                                  const TargetColors& colors) {
    const CommandLossWatch watch;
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
    // The pass that changes nothing copies a corner onto itself.
    SurfaceView* const plane = target.GetPlane(PlaneRole::Frame);
    constexpr SurfaceRect kCorner{0, 0, 2, 2};
    if (usesKernels_ && plane && EndsWithIdlePass(device_.Adapter()))
        ScalePlanes(*plane, *plane, kCorner, kCorner);
    device_.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status);
}

/// Returns the compositor for these layers. For HDR, it takes kernels if there are any, as shaders can't.
Compositor& FrameComposer::CompositorFor(std::span<const FrameLayer> layers, const Colorimetry& colorimetry) {
    const bool convertsHdr = std::ranges::any_of(layers, [&](const FrameLayer& layer) {
        return layer.surface && !layer.colorimetry.IsLike(colorimetry);
    });
    if (usesKernels_ || !convertsHdr || !KernelCompositor::ComposesHdr(device_)) return *compositor_;
    if (!hdrCompositor_) hdrCompositor_ = MakeCompositor(device_, /*usesKernels=*/true);
    return *hdrCompositor_;
}

/// Plans the steps for readable layers, and runs them in order. `NotSupported` if no program can draw one.
Status FrameComposer::Draw(std::span<const FrameLayer> layers, const ComposeOutput& output) {
    Compositor& compositor = CompositorFor(layers, output.colors.colorimetry);
    const std::span<const ComposeStep> steps = plan_.Make(layers, output, compositor);
    if (steps.empty() && !layers.empty()) return Status::NotSupported;
    Status status = Status::Ok;
    // Run successive steps together if they are alike: copies, or compositions by programs.
    for (auto next = steps.begin(); next != steps.end() && status == Status::Ok;) {
        const auto end = std::find_if(next, steps.end(),
                                      [&](const ComposeStep& step) { return step.isCopy != next->isCopy; });
        const std::span<const ComposeStep> alike(next, end);
        status = next->isCopy ? CopyPictures(alike) : compositor.Draw(alike);
        next = end;
    }
    return status;
}

/// Replaces pictures in `composed_` that no program can read by copies. Each layer takes the copy of a lower
/// one with the same video, if there is one. Else NV12 is made of decode targets that store one field after
/// the other, and of packed video whose chroma has to move; translucent colours become pictures. Finally, the
/// source rectangle is cropped if filters would read pixels around it.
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
        const auto below = std::span(originals_).first(i);
        const auto other = std::ranges::find_if(below, [&](const FrameLayer& each) {
            return each.surface == layer.surface && each.unclippedSource == layer.unclippedSource;
        });
        if (layer.surface && other != below.end()) {
            const FrameLayer& made = layers[static_cast<size_t>(other - below.begin())];
            if (made.surface != layer.surface) ReadFromCopy(layer, made.surface, made.unclippedSource);
        }
        const SurfaceFormat format = layer.surface ? layer.surface->GetFormat() : SurfaceFormat::Invalid;
        // Kernels take packed video's chroma for sited in the middle, so for 4:2:0 targets with another
        // siting it becomes NV12, whose chroma can be moved. At twice the width, siting hardly shows.
        const bool isUnpacked = format == SurfaceFormat::YUY2 && usesKernels_ && layer.Scale()[0] > 0.5f &&
                                HasPlanes(*layer.surface) && IsTwoPlane420(target.GetFormat()) &&
                                target.GetChromaSiting() != ChromaSiting::Middle;
        if (isUnpacked || format == SurfaceFormat::NV12Stacked)
            status = CopyToNv12(layer, picture, areProtected);
        else if (i != 0 && layer.kind == FrameLayer::Kind::Color && !layer.IsOpaque())
            status = ColorToPicture(layer, picture, areProtected);
        if (status == Status::Ok && layer.surface) status = CropLayer(layer, crops_[i], areProtected);
        if (status != Status::Ok) return status;
    }
    return PrepareScaling(target, colors);
}

/// Makes the layer show a copy of its video in NV12, with both fields woven.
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

/// Makes a translucent colour a small picture, as programs only draw plain colours below all else.
Status FrameComposer::ColorToPicture(FrameLayer& color, OwnedSurface& picture, bool isProtected) const {
    constexpr uint32_t kSide = 2;
    const Status status = EnsureSurface(device_, picture, kSide, kSide, SurfaceFormat::XRGB8888, isProtected);
    if (status != Status::Ok) return status;
    color.kind = FrameLayer::Kind::Graphics;
    color.surface = picture.get();
    color.source = {0, 0, kSide, kSide};
    color.hasTargetSiting = true;  // true of any siting, as all pixels are alike
    return FillSurface(*picture, color.color);
}

/// Prepares layers whose size changes, as the compositor only has bilinear filters: downscales pictures, and
/// lets `PremultipliedGraphics` turn each graphics layer with alpha into two. Also resamples videos' chroma.
Status FrameComposer::PrepareScaling(const VideoSurface& target, const TargetColors& colors) {
    graphics_.Begin();
    for (size_t i = 0; i < composed_.size(); ++i) {
        FrameLayer& layer = composed_[i];
        if (IsScaledGraphic(layer))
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
    if (status == Status::Ok) ReplaceScaledGraphics();
    return status;
}

/// Whether `PremultipliedGraphics` has to scale a layer of `composed_`. Not the lowest one, as its alpha is
/// ignored, nor one whose source extends beyond its surface.
bool FrameComposer::IsScaledGraphic(const FrameLayer& layer) const {
    return &layer != composed_.data() && layer.kind == FrameLayer::Kind::Graphics && !layer.replaces &&
           HasAlpha(layer.surface->GetFormat()) && layer.IsScaled() &&
           Clipped(layer.source, WholeRect(*layer.surface)).HasSizeOf(layer.source);
}

/// Replaces each scaled graphics layer by the two that `PremultipliedGraphics` has made of it.
void FrameComposer::ReplaceScaledGraphics() {
    originals_.clear();
    size_t next = 0;
    for (const FrameLayer& layer : composed_) {
        if (!IsScaledGraphic(layer)) {
            originals_.push_back(layer);
            continue;
        }
        const auto& [shadow, additive] = graphics_.LayersOf(next++);
        // The shadow darkens what lies below, and the other layer adds the colours. Graphics layers that
        // don't intersect get the order shadow, shadow, colours, colours: one step draws both shadows, and
        // another one both colours. The search ends at the lowest layer, which is never additive.
        auto position = originals_.end();
        while (position[-1].isAdditive && Intersect(position[-1].destination, shadow.destination).IsEmpty())
            --position;
        originals_.insert(position, shadow);
        originals_.push_back(additive);
    }
    composed_.swap(originals_);
}

/// Resamples a 4:2:0 video's chroma for its siting and that of a 4:2:0 target, as kernels assume chroma in
/// the centre of 2x2 pixels. Single fields keep theirs, as the resampler only takes whole frames.
void FrameComposer::ResampleChroma(FrameLayer& layer, size_t index, const VideoSurface& target) {
    if (!usesKernels_ || !layer.surface || layer.view != PlaneRole::Frame ||
        !IsTwoPlane420(layer.surface->GetFormat()) || !FindPlane(*layer.surface, 1))
        return;
    VideoSurface& video = *layer.surface;
    ChromaSiting siting = video.GetChromaSiting();  // in pixels of the source, from the middle of 2x2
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

/// Makes the layer read a smaller copy of its picture if the compositor's two taps would skip pixels.
void FrameComposer::Downscale(FrameLayer& layer, size_t index, const VideoSurface& target) {
    if (!layer.surface || layer.view != PlaneRole::Frame) return;
    const bool hasAlpha = layer.surface->GetFormat() != SurfaceFormat::XRGB8888;
    const PictureReader::Use use{.isProtected = NeedsProtection(target, *layer.surface),
                                 .toFinalSize = true,  // the compositor only has two taps
                                 .writesFullChroma = !IsTwoPlane420(target.GetFormat()),
                                 .keepsAlpha = index != 0 && !layer.replaces && hasAlpha,
                                 .readsOneSurface = true,  // `ResampleChroma` reads the chroma there
                                 .rotation = layer.rotation};
    // For filters, add a margin to what the frame shows: one source pixel or more, in pixels of the frame.
    const std::array<float, 2> scale = layer.Scale();
    constexpr float kLeast = 1.0f / SurfaceLayoutPolicy::kLargestSide;  // limits the margin of extreme zooms
    const float margin = std::ceil(1 / std::clamp(std::min(scale[0], scale[1]), kLeast, 1.0f));
    FrameLayer shown = layer.WithMargin(static_cast<int32_t>(margin));
    while (readers_.size() <= index) readers_.emplace_back(device_);
    const ReadPicture read =
        readers_[index].Read(*layer.surface, shown.source, ToSurfaceRect(shown.destination), use);
    if (read.surface == layer.surface) return;
    shown.surface = read.surface;
    shown.source = read.part;
    shown.unclippedSource = {};       // empty: filters may read all of the smaller copy
    shown.ClipTo(layer.destination);  // removes the margin
    layer = shown;
}

/// Makes the layer read a copy of its source rectangle alone if filters would mix in pixels from around it.
Status FrameComposer::CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const {
    VideoSurface& picture = *layer.surface;
    // The chroma of video is interpolated even if nothing is scaled.
    const bool mixesPixels = layer.IsScaled() || layer.kind == FrameLayer::Kind::Video;
    if (!mixesPixels) layer.unclippedSource = {};
    if (layer.unclippedSource == SurfaceRect{}) return Status::Ok;
    if (!ReadsOutside(picture, layer.unclippedSource, layer.IsScaled(), usesKernels_)) return Status::Ok;
    VideoSurface* copy = &picture;
    SurfaceRect shown = layer.unclippedSource;
    const Status status = CropToCopy(copy, shown, part, isProtected || picture.IsProtected());
    ReadFromCopy(layer, copy, shown);
    return status;
}

}  // namespace mmd
