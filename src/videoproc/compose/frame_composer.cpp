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

/// Whether programs can reach the picture.
bool HasPlanes(VideoSurface& surface) {
    return FindPlane(surface, 0) && (!IsTwoPlane420(surface.GetFormat()) || FindPlane(surface, 1));
}

bool HasAlphaOfEightBits(SurfaceFormat format) {
    return IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888;
}
/// Some GPUs want another pass behind the kernels, which changes nothing. Frames are whole without it.
bool NeedsLastPass(const AdapterCore& adapter) {
    constexpr std::array<std::array<uint32_t, 2>, 3> kDeviceIds{
        {{0x6600, 0x6631}, {0x6780, 0x679F}, {0x6800, 0x684C}}};
    const uint32_t id = adapter.Info().GetDeviceIdLow();
    return std::ranges::any_of(kDeviceIds,
                               [id](const auto& range) { return id >= range[0] && id <= range[1]; });
}

uint32_t ToByte(float part) { return static_cast<uint32_t>(std::clamp(part, 0.0f, 1.0f) * 255); }

FrameLayer MakeBackground(const ComposedFrame::Background& background, const PixelRect& area,
                          const FrameFacts& facts) {
    // YUV is meant as the frame's own, so that planes show the very codes that were told.
    PictureColors shown = facts.colors;
    // The range of wide RGB isn't that of luma, which has the usual one.
    if (!IsYuv(facts.format)) shown.isStudio |= shown.matrix == PictureColors::Matrix::Bt2020;
    const std::array<float, 3> color =
        background.isYuv ? CscMatrix(shown.ToRgb()).Convert(background.color) : background.color;
    return {.destination = area,
            .color = ToByte(background.alpha) << 24 | ToByte(color[0]) << 16 | ToByte(color[1]) << 8 |
                     ToByte(color[2])};
}

constexpr uint32_t kBlack = 0xFF000000;

// With bias, black is 384 and white 894 of 1023 steps: half of the picture over grey.
constexpr uint32_t kBias = 0xFFBFBFBF;
constexpr uint8_t kBiasedPart = 127;

/// Whether there is only a black background.
bool IsBlack(std::span<const FrameLayer> layers) {
    return layers.size() == 1 && layers[0].kind == FrameLayer::Kind::Color && layers[0].color == kBlack;
}

/// An application's own picture.
FrameStream::Processed AsTold(const FrameStream& stream, const FrameStream::View& view,
                              const ComposedFrame& frame, const FrameFacts& facts) {
    return {.destination = stream.destination,
            .colors = ColorsOf(stream, *view.surface),
            .controls = stream.controls,
            .range = PlanRange(FactsOf(stream, view, frame, facts), facts)};
}

/// Empty if the frame shows nothing of it.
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
    const VideoSurface& shape = view.shape ? *view.shape : *view.surface;
    const bool isKeyed = stream.key && FrameLayer::KindOf(shape) == FrameLayer::Kind::Video;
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

/// Another picture that has the layer's part in this place.
void ShowInstead(FrameLayer& layer, VideoSurface* picture, const SurfaceRect& part) {
    layer.source = Moved(layer.source, part.left - layer.wholeSource.left, part.top - layer.wholeSource.top);
    layer.surface = picture;
    layer.wholeSource = part;
}

Status CopyPictures(std::span<const ComposeStep> steps) {
    for (const ComposeStep& step : steps)
        for (const ComposePlace& place : step.places) {
            const bool isThere =
                step.inputs[0].surface == step.target && place.sources[0].LiesAt(ToSurfaceRect(place.area));
            if (isThere) continue;
            const Status status = BlitSurface(*step.target, *step.inputs[0].surface,
                                              ToSurfaceRect(place.area), place.sources[0]);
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
                view.processed ? *view.processed : AsTold(stream, view, frame, facts);
            auto layer = MakeLayer(stream, view, processed, area);
            // What lies lowest may have to hide an older frame.
            if (!layer || (layer->alpha == 0 && !layers_.empty())) continue;
            if (view.surface == &target) layer->wholeSource = {};  // nothing is scaled there
            const Status status = AddStream(view, *layer, processed.range, target, colors);
            if (status != Status::Ok) return status;
        }
        const Status status = Compose(layers_, target, colors);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status FrameComposer::AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                                VideoSurface& target, const TargetColors& colors) {
    const bool isLimitedLast = range == StreamPlan::Range::Last;
    const bool isSolid = layer.alpha == 255 && !layer.key;
    // What lies lowest fades to black.
    if (isLimitedLast && !isSolid && layers_.empty())
        layers_.push_back({.destination = layer.destination, .color = kBlack});
    // Some kernels know other light only where nothing lies below. There films fade to black by themselves,
    // and the grey comes above.
    const bool isLightOfLowest = layer.kind == FrameLayer::Kind::Video &&
                                 !layer.colorimetry.IsLike(colors.colorimetry) &&
                                 KernelCompositor::ComposesHdr(device_);
    const bool fadesAlone = isLightOfLowest && !layer.key && IsBlack(layers_);
    layer.replaces |= fadesAlone;
    const bool isGreyAbove = isLimitedLast && isLightOfLowest && (isSolid || fadesAlone);
    if (isLimitedLast && !isGreyAbove) layers_.push_back(layer.LimitRange());
    const Status status = AddLayer(view, layer, target, colors);
    if (isGreyAbove) layers_.push_back(layer.LimitRangeFromAbove());
    return status;
}

Status FrameComposer::AddLayer(const FrameStream::View& view, FrameLayer layer, VideoSurface& target,
                               const TargetColors& colors) {
    Status status = Status::Ok;
    // Some GPUs know the light of keyed films only where nothing lies below.
    const bool isDrawnApart = layer.key && !layer.colorimetry.IsLike(colors.colorimetry) &&
                              KernelCompositor::ComposesHdr(device_) &&
                              !KernelCompositor::ComposesKeyedHdr(device_);
    VideoSurface* const shape = isDrawnApart && !view.shape ? layer.surface : view.shape;
    // What lies lowest has nothing to let through.
    if (shape && layers_.empty())
        layer.key.reset();
    else if (shape)
        status = GiveShape(layer, *shape, target.IsProtected(), colors);
    layers_.push_back(layer);
    return status;
}

Status FrameComposer::GiveShape(FrameLayer& layer, VideoSurface& shape, bool isProtected,
                                const TargetColors& colors) {
    const PixelRect all = WholeOf(shape);
    const bool isDeep = !HasAlphaOfEightBits(shape.GetFormat()) ||
                        !layer.colorimetry.IsLike(colors.colorimetry) ||
                        !IsRgbOfEightBits(layer.surface->GetFormat());
    const SurfaceFormat format = isDeep ? SurfaceFormat::R16G16B16A16F : SurfaceFormat::ARGB8888;
    isProtected = isProtected || NeedsProtection(*layer.surface, shape);
    const auto draw = [&](OwnedSurface& kept, std::span<const FrameLayer> layers, const TargetColors& made) {
        const Status status =
            EnsureScratch(device_, kept, shape.GetWidth(), shape.GetHeight(), format, isProtected);
        return status == Status::Ok ? ComposeOnto(layers, *kept, made) : status;
    };
    shapes_.resize(std::max(shapes_.size(), layers_.size() + 1));
    OwnedSurface& shaped = shapes_[layers_.size()];
    const auto whole = [&](const FrameLayer& part) {
        FrameLayer picture = part;
        picture.source = ToSurfaceRect(all);
        picture.wholeSource = {};
        picture.destination = all;
        picture.alpha = 255;
        picture.rotation = 0;
        return picture;
    };
    FrameLayer picture = whole(layer);
    picture.key.reset();
    picture.replaces = true;
    Status status = draw(shaped, {&picture, 1}, colors);
    if (status != Status::Ok) return status;
    if (layer.key) {
        FrameLayer white = whole(layer);
        white.kind = FrameLayer::Kind::Video;
        white.surface = &shape;
        white.matrix = CscMatrix::ToGrey(1);
        white.colorimetry = {};
        status = draw(mask_, std::array{FrameLayer{.destination = all, .color = kBlack}, white}, {});
        if (status == Status::Ok) status = JoinAlpha(*shaped, *shaped, *mask_, all, AlphaSource::Grey);
    } else {
        shape.AnnounceUse(VideoSurface::kReadUse);
        status = JoinAlpha(*shaped, *shaped, shape, all);
    }
    // Kernels leave the chroma of films where it is.
    layer.isSited = FrameLayer::KindOf(shape) == FrameLayer::Kind::Video && usesKernels_;
    layer.kind = FrameLayer::Kind::Graphics;
    layer.surface = shaped.get();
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
        const PixelRect& place = layer.destination;
        const bool isThere = std::ranges::any_of(
            biased_, [&](const FrameLayer& other) { return other.destination.Contains(place); });
        if (isThere) continue;
        biased_.push_back({.destination = place, .color = kBias, .colorimetry = colors.colorimetry});
        biased_.push_back({.kind = FrameLayer::Kind::Graphics,
                           .surface = unbiased_.get(),
                           .source = ToSurfaceRect(place),
                           .destination = place,
                           .alpha = kBiasedPart,
                           .colorimetry = colors.colorimetry});
    }
    return ComposeOnto(biased_, target, {.colorimetry = colors.colorimetry, .tenBitsBeginWithRed = true});
}

Status FrameComposer::ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target,
                                  const TargetColors& colors) {
    const SequenceWatch watch;
    const std::scoped_lock turn(device_.GraphicsLock());
    for (const FrameLayer& layer : layers)
        if (layer.surface) layer.surface->AnnounceUse(VideoSurface::kReadUse);
    composed_.assign(layers.begin(), layers.end());
    Status status = MakePictures(target, colors);
    if (status != Status::Ok) return status;
    const bool areAllThere = HasPlanes(target) && std::ranges::all_of(composed_, [](const FrameLayer& layer) {
                                 return !layer.surface || HasPlanes(*layer.surface);
                             });
    if (!areAllThere) return Status::Failed;
    target.AnnounceUse(VideoSurface::kWriteUse);
    const auto draw = [this](std::span<const FrameLayer> each, const ComposeOutput& output) {
        return Draw(each, output);
    };
    status = IsTwoPlane420(target.GetFormat()) ? subsampled_.Draw(composed_, {target, colors}, draw)
                                               : draw(composed_, {target, colors});
    SurfaceView* const plane = target.GetPlane(PlaneRole::Frame);
    constexpr SurfaceRect kCorner{0, 0, 2, 2};
    if (usesKernels_ && plane && NeedsLastPass(device_.Adapter()))
        ScalePlanes(*plane, *plane, kCorner, kCorner);
    device_.MainWriter()->SubmitAndTime();
    return watch.Judge(status);
}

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

Status FrameComposer::MakePictures(const VideoSurface& target, const TargetColors& colors) {
    const bool areProtected = target.IsProtected();
    std::vector<FrameLayer>& layers = composed_;
    pictures_.resize(std::max(pictures_.size(), layers.size()));
    parts_.resize(pictures_.size());
    given_ = layers;
    for (size_t i = 0; i < layers.size(); ++i) {
        FrameLayer& layer = layers[i];
        OwnedSurface& picture = pictures_[i];
        Status status = Status::Ok;
        // Some videos are shown in several places.
        const auto below = std::span(given_).first(i);
        const auto other = std::ranges::find_if(below, [&](const FrameLayer& each) {
            return each.surface == layer.surface && each.wholeSource == layer.wholeSource;
        });
        if (layer.surface && other != below.end()) {
            const FrameLayer& made = layers[static_cast<size_t>(other - below.begin())];
            if (made.surface != layer.surface) ShowInstead(layer, made.surface, made.wholeSource);
        }
        const SurfaceFormat format = layer.surface ? layer.surface->GetFormat() : SurfaceFormat::Invalid;
        // Kernels would put the chroma of packed pixels in the middle of those that share it. That is hardly
        // seen in much larger films, which keep the chroma of each line.
        const bool isUnpacked = format == SurfaceFormat::YUY2 && usesKernels_ && layer.Scale()[0] > 0.5f &&
                                HasPlanes(*layer.surface) && IsTwoPlane420(target.GetFormat()) &&
                                target.GetChromaSiting() != ChromaSiting::Middle;
        if (isUnpacked || format == SurfaceFormat::NV12Stacked) {
            const VideoSurface& video = *layer.surface;
            status = EnsureSurface(device_, picture, video.GetWidth(), video.GetHeight(), SurfaceFormat::NV12,
                                   areProtected || video.IsProtected());
            if (status == Status::Ok) {
                picture->SetChromaSiting(video.GetChromaSiting());
                const SurfaceRect all = WholeRect(*picture);
                status = isUnpacked ? ConvertPackedToNv12(*FindPlane(*picture, 0), *FindPlane(*picture, 1),
                                                          *layer.surface->MainPlane(), all, all)
                                    : BlitSurface(*picture, *layer.surface);
            }
            layer.surface = picture.get();
        } else if (i != 0 && layer.kind == FrameLayer::Kind::Color && !layer.IsOpaque()) {
            constexpr uint32_t kSide = 2;
            status = EnsureSurface(device_, picture, kSide, kSide, SurfaceFormat::XRGB8888, areProtected);
            if (status == Status::Ok) status = FillSurface(*picture, layer.color);
            layer.kind = FrameLayer::Kind::Graphics;
            layer.source = {0, 0, kSide, kSide};
            layer.surface = picture.get();
            layer.isSited = true;
        }
        if (status == Status::Ok && layer.surface) status = CropLayer(layer, parts_[i], areProtected);
        if (status != Status::Ok) return status;
    }
    return ScaleGraphics(target, colors);
}

Status FrameComposer::ScaleGraphics(const VideoSurface& target, const TargetColors& colors) {
    // Nobody looks through the lowest one.
    const auto isScaledText = [&](const FrameLayer& layer) {
        return &layer != composed_.data() && layer.kind == FrameLayer::Kind::Graphics && !layer.replaces &&
               HasAlpha(layer.surface->GetFormat()) && layer.IsScaled() &&
               Clipped(layer.source, WholeRect(*layer.surface)).HasSizeOf(layer.source);
    };
    graphics_.Begin();
    for (size_t i = 0; i < composed_.size(); ++i) {
        FrameLayer& layer = composed_[i];
        if (isScaledText(layer))
            graphics_.Add(layer);
        else
            Shrink(layer, i, target);
        ResampleChroma(layer, i, target);
    }
    const Status status = graphics_.Make(
        [&](const FrameLayer& text) -> Compositor& {
            return CompositorFor({&text, 1}, colors.colorimetry);
        },
        colors, target.IsProtected());
    if (status != Status::Ok) return status;
    given_.clear();
    size_t next = 0;
    for (const FrameLayer& layer : composed_) {
        if (!isScaledText(layer)) {
            given_.push_back(layer);
            continue;
        }
        const auto& [shadow, light] = graphics_.LayersOf(next++);
        // Those of texts that lie apart come together.
        auto place = given_.end();
        while (place[-1].isAdded && Intersect(place[-1].destination, shadow.destination).IsEmpty()) --place;
        given_.insert(place, shadow);
        given_.push_back(light);
    }
    composed_.swap(given_);
    return Status::Ok;
}

/// Kernels look for them in the middle of their pixels, also of the target's.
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
        &resamplers_[index].Of(video, {video.GetWidth(), video.GetHeight()}, siting, target);
}

void FrameComposer::Shrink(FrameLayer& layer, size_t index, const VideoSurface& target) {
    if (!layer.surface || layer.view != PlaneRole::Frame) return;
    const bool hasAlpha = layer.surface->GetFormat() != SurfaceFormat::XRGB8888;
    const PictureReader::Use use{.isProtected = NeedsProtection(target, *layer.surface),
                                 .isLast = true,
                                 .hasPixels = !IsTwoPlane420(target.GetFormat()),
                                 .keepsAlpha = index != 0 && !layer.replaces && hasAlpha,
                                 .isOneSurface = true,
                                 .rotation = layer.rotation};
    const std::array<float, 2> scale = layer.Scale();
    constexpr float kLeast = 1.0f / SurfaceLayoutPolicy::kLargestSide;  // a zoom may leave less of a pixel
    const float pixel = std::ceil(1 / std::clamp(std::min(scale[0], scale[1]), kLeast, 1.0f));
    FrameLayer shown = layer.WithSurroundings(static_cast<int32_t>(pixel));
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

Status FrameComposer::CropLayer(FrameLayer& layer, OwnedSurface& part, bool isProtected) const {
    VideoSurface& picture = *layer.surface;
    // Colours of videos lie between those beside them also when nothing is scaled.
    const bool mixesPixels = layer.IsScaled() || layer.kind == FrameLayer::Kind::Video;
    if (!mixesPixels) layer.wholeSource = {};
    if (layer.wholeSource == SurfaceRect{}) return Status::Ok;
    if (!ReadsOutside(picture, layer.wholeSource, layer.IsScaled(), usesKernels_)) return Status::Ok;
    VideoSurface* copy = &picture;
    SurfaceRect shown = layer.wholeSource;
    const Status status = CropToCopy(copy, shown, part, isProtected || picture.IsProtected());
    ShowInstead(layer, copy, shown);
    return status;
}

}  // namespace mmd
