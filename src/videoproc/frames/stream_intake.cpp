#include "videoproc/frames/stream_intake.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>
#include <utility>

#include "gpu/command_scope.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_rect.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum CompositionResult;
using Stream = CompositionStream;

constexpr uint32_t kBt601 = 1, kBt709 = 2;  // `CompositionStream::matrix`

bool IsVideo(const Stream& stream) {
    return stream.kind == Stream::kMainVideo || stream.kind == Stream::kSecondVideo;
}

/// Whether the stream has what its kind needs: a colour, or a surface with YUV for videos and RGB for others.
bool IsValid(const Stream& stream, const VideoSurface* surface) {
    if (stream.kind == Stream::kPlane && stream.surface == 0) return (stream.flags & Stream::kIsColor) != 0;
    if (stream.surface == 0 || !surface) return false;
    if (IsVideo(stream)) return FrameLayer::KindOf(*surface) == FrameLayer::Kind::Video;
    return stream.kind == Stream::kPlane && IsPlainRgb(surface->GetFormat());
}

bool IsInvisible(const Stream& stream) {
    return (stream.flags & Stream::kHasAlpha) != 0 && (stream.alpha & 0xFF) == 0;
}

CompositionRect ToRecord(const PixelRect& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }
CompositionRect ToRecord(const SurfaceRect& rect) {
    const auto [left, top, right, bottom] = Truncated(rect);
    return {left, top, right, bottom};
}

/// Fills in a video's matrix and range (1: studio, 0: full) if the application doesn't give them. The matrix
/// follows from the whole picture's size, so that zooming keeps colours. Users may choose the range for RGB.
void SettleColors(Stream& stream, const VideoSurface& picture, bool becomesRgb) {
    if ((stream.flags & Stream::kHasColors) == 0) {
        const bool isHigh = PictureColors::UsualFor(picture).matrix == PictureColors::Matrix::Bt709;
        stream.matrix = isHigh ? kBt709 : kBt601;
        stream.range = 0;
        stream.flags |= Stream::kHasColors;
    }
    if (!becomesRgb) return;
    stream.range =
        RangeFor(picture.Device(), stream.range == 1 ? RgbRange::Studio : RgbRange::Full) == RgbRange::Studio;
}

/// Returns the due interpolated frame, by `ratePhase`: 1 to 5 for two pictures, 17 and 18 for a single one.
RateConversion RatesOf(uint32_t phase) {
    constexpr uint32_t kFive = 5, kBeforeDoubling = 16, kTwo = 2;
    if (phase >= 1 && phase <= kFive) return {.ratio = RateRatio::FiveForTwo, .phase = phase};
    if (phase > kBeforeDoubling && phase <= kBeforeDoubling + kTwo)
        return {.ratio = RateRatio::TwoForOne, .phase = phase - kBeforeDoubling};
    return {};
}

/// Returns which part of a video's picture is due, and when. Times that don't count are 0.
VideoTime TimeOf(const Stream& stream, const GpuDevice& device) {
    constexpr uint32_t kOdd = 2;  // the field with the odd lines; a developer can exchange both
    const bool isMain = stream.kind == Stream::kMainVideo;
    const auto forced = OverrideOf(SettingsOf(device), Setting::PcomForceFieldSelection);
    const uint32_t odd = isMain ? forced.value_or(kOdd) : kOdd;
    VideoTime time;
    if (stream.field != 0)
        time.part = stream.field == odd ? VideoTime::Part::OddField : VideoTime::Part::EvenField;
    if (isMain) time.rates = RatesOf(stream.ratePhase);
    const bool ignoresTimes = isMain && (stream.flags & Stream::kIgnoresTimes) != 0;
    constexpr uint64_t kLatest = uint64_t{1} << 60;  // leaves room to calculate
    const bool isPossible = stream.startTime < kLatest && stream.endTime < kLatest;
    if ((stream.flags & Stream::kHasTimes) != 0 && !ignoresTimes && isPossible) {
        time.start = static_cast<int64_t>(stream.startTime);
        time.end = static_cast<int64_t>(stream.endTime);
    }
    return time;
}

constexpr uint32_t kPixelsInMemory = Fourcc("ARGB");

/// Returns where `part` of the picture is in the reduced one. Rounds the edges inwards, so that no pixel
/// shows anything from outside, and to even pixels, as a 4:2:0 chroma sample covers 2x2 of them.
SurfaceRect ReducedPart(const SurfaceRect& part, const VideoSurface& whole, const VideoSurface& reduced) {
    const float across = static_cast<float>(reduced.GetWidth()) / static_cast<float>(whole.GetWidth()),
                down = static_cast<float>(reduced.GetHeight()) / static_cast<float>(whole.GetHeight());
    const auto begin = [](float edge) { return 2 * std::ceil(edge / 2); };
    const auto end = [](float edge) { return 2 * std::floor(edge / 2); };
    return {begin(part.left * across), begin(part.top * down), end(part.right * across),
            end(part.bottom * down)};
}

/// Copies an area of a picture in memory, whose pitch is in bytes, to the same place of a surface.
CompositionResult CopyPixels(const MemoryPicture& picture, const PixelRect& area, VideoSurface& surface) {
    if (area.IsEmpty()) return Ok;
    constexpr uint32_t kPixel = 4;
    const bool hasRows = picture.data && picture.pitch >= uint64_t{kPixel} * picture.width;
    if (!hasRows || surface.Device().Get<GpuHangWatch>().LockUnlessHung(surface) != Status::Ok)
        return Refused;
    const HwSurface& plane = *surface.MainPlane();
    const size_t left = size_t{kPixel} * static_cast<uint32_t>(area.left);
    const size_t bytes = size_t{kPixel} * static_cast<uint32_t>(area.right - area.left);
    for (auto row = static_cast<size_t>(area.top); row < static_cast<size_t>(area.bottom); ++row)
        std::memcpy(plane.cpuAddress + row * plane.pitch * kPixel + left,
                    picture.data + row * picture.pitch + left, bytes);
    return surface.Unlock() == Status::Ok ? Ok : Refused;
}

}  // namespace

PixelRect ToPixelRect(const CompositionRect& rect) {
    // Far beyond any surface, and safe to subtract.
    const auto limit = [](int32_t value) { return std::clamp(value, -1'000'000, 1'000'000); };
    return {limit(rect.left), limit(rect.top), limit(rect.right), limit(rect.bottom)};
}

FrameLayer MakeStreamLayer(const Stream& stream, VideoSurface* surface) {
    FrameLayer layer{.surface = surface,
                     .destination = ToPixelRect(stream.destination),
                     .alpha = static_cast<uint8_t>((stream.flags & Stream::kHasAlpha) ? stream.alpha : 255),
                     .color = stream.color};
    if (!surface) return layer;
    layer.kind = FrameLayer::KindOf(*surface);
    layer.source = {static_cast<float>(stream.source.left), static_cast<float>(stream.source.top),
                    static_cast<float>(stream.source.right), static_cast<float>(stream.source.bottom)};
    layer.unclippedSource = layer.source;
    if (stream.kind == Stream::kSecondVideo && (stream.flags & Stream::kHasKey) != 0)
        layer.key = {stream.keyLow, stream.keyHigh};
    layer.matrix = StreamColors(stream, *surface).ToRgb(surface->Device());
    return layer;
}

/// Takes the application's description, or else the colours that are usual for the picture's size.
StreamColors::StreamColors(const Stream& stream, const VideoSurface& picture) {
    colors = PictureColors::UsualFor(picture);
    if ((stream.flags & Stream::kHasColors) != 0) {
        if (stream.matrix == kBt601) colors.matrix = PictureColors::Matrix::Bt601;
        if (stream.matrix == kBt709) colors.matrix = PictureColors::Matrix::Bt709;
        colors.isStudio = stream.range == 1;
    }
    if ((stream.flags & Stream::kHasControls) != 0)
        controls = {.brightness = stream.brightness,
                    .contrast = stream.contrast,
                    .hue = stream.hue,
                    .saturation = stream.saturation};
}

CscMatrix StreamColors::ToRgb(const GpuDevice& device) const {
    return {device, colors.ToRgb(), {.application = &controls}};
}

/// The lists keep their memory. All other members get their default values.
void ViewLayers::Clear() {
    all.clear();
    colors.clear();
    pictures.clear();
    videos.clear();
    *this = {.all = std::move(all),
             .colors = std::move(colors),
             .pictures = std::move(pictures),
             .videos = std::move(videos)};
}

void ViewLayers::Add(const FrameLayer& layer, StreamColors ofLayer) {
    if (layer.surface) pictures.emplace_back(layer.surface);
    all.push_back(layer);
    colors.push_back(ofLayer);
}

bool ViewLayers::RefreshAllocations() const {
    return std::ranges::all_of(pictures, [](const Ref<VideoSurface>& picture) {
        VideoSurface* const surface = picture.Get();
        return surface && surface->RefreshAllocation() == Status::Ok;
    });
}

const VideoTime* ViewLayers::TimeOf(uint32_t kind) const {
    const auto last =
        std::find_if(videos.rbegin(), videos.rend(), [&](const Video& video) { return video.kind == kind; });
    return last != videos.rend() ? &last->time : nullptr;
}

void StreamIntake::BeginFrame(const PixelRect& target, bool isRgb) {
    target_ = target;
    isRgb_ = isRgb;
    mayReduce_ = true;
}

/// Checks the streams of one view, and adds layers for them, up to the first stream that is wrong.
CompositionResult StreamIntake::Take(CompositionStreams& streams, size_t view,
                                     std::span<VideoSurface*> surfaces, ViewLayers& layers) {
    if (streams.size != sizeof(streams) || streams.count == 0 || streams.count > CompositionStreams::kMost ||
        view >= streams.views.size() || surfaces.size() < streams.count)
        return Invalid;
    if (!layers.RefreshAllocations()) return Refused;
    const std::span taken(streams.views[view].data(), streams.count);
    CompositionResult result = ReadMemory(taken, view, surfaces);
    for (size_t i = 0; i < taken.size() && result == Ok; ++i) result = Add(taken[i], surfaces[i], layers);
    return result;
}

void StreamIntake::Release() {
    planes_ = {};
    reduced_.reset();
}

bool StreamIntake::MemoryPlane::Holds(const Stream& stream) const {
    // `surface` is the address of the picture's description.
    const MemoryPicture& picture = *reinterpret_cast<const MemoryPicture*>(stream.surface);
    return surface && id == stream.memoryId && surface->GetWidth() == picture.width &&
           surface->GetHeight() == picture.height && picture.fourcc == kPixelsInMemory;
}

/// Copies pictures in the application's memory to surfaces. Their streams become graphics layers (`kPlane`).
CompositionResult StreamIntake::ReadMemory(std::span<Stream> streams, size_t view,
                                           std::span<VideoSurface*> surfaces) {
    const std::span<MemoryPlane> planes = planes_[view];
    size_t used = 0;
    for (size_t i = 0; i < streams.size(); ++i) {
        Stream& stream = streams[i];
        if (stream.kind != Stream::kMemoryPicture) continue;
        if ((stream.flags & Stream::kIsInMemory) == 0) return Refused;
        if (used == planes.size() || stream.surface == 0) return Invalid;
        // Applications may pass their pictures in another order than for the last frame.
        const auto rest = planes.subspan(used++);
        MemoryPlane& next = rest.front();
        const auto known = std::ranges::find_if(
            rest, [&](const MemoryPlane& plane) { return plane.surface && plane.id == stream.memoryId; });
        if (known != rest.end()) std::swap(next, *known);
        const MemoryPlane* read = &next;
        // If the other view has the same picture, don't copy it again.
        const auto& others = planes_[1 - view];
        const auto other =
            std::ranges::find_if(others, [&](const MemoryPlane& plane) { return plane.Holds(stream); });
        if ((stream.flags & Stream::kIsChanged) == 0 && !next.Holds(stream) && other != others.end()) {
            read = &*other;
        } else if (const CompositionResult result = ReadPicture(stream, next); result != Ok) {
            return result;
        }
        surfaces[i] = read->surface.get();
        stream.kind = Stream::kPlane;
    }
    return Ok;
}

/// Brings the copy of a picture in memory up to date.
CompositionResult StreamIntake::ReadPicture(Stream& stream, MemoryPlane& plane) {
    const MemoryPicture picture = *reinterpret_cast<const MemoryPicture*>(stream.surface);
    const bool isKnown = plane.Holds(stream), isChanged = (stream.flags & Stream::kIsChanged) != 0;
    plane.id = stream.memoryId;
    // Other formats can't be copied. If nothing has changed, `Add` reports the error, as it finds no surface.
    if (picture.fourcc != kPixelsInMemory) {
        plane.surface.reset();
        return isChanged ? Refused : Ok;
    }
    if (!isKnown) {
        plane.surface.reset();
        const auto makeIn = [&](HeapType heap) {
            return CreateSurface(device_, plane.surface, picture.width, picture.height,
                                 SurfaceFormat::ARGB8888,
                                 {.heapType = heap, .cpuUse = CpuUse::Writes}) == Status::Ok;
        };
        if (!makeIn(HeapType::System) && !makeIn(HeapType::Upload)) return Refused;
    }
    if (isKnown && !isChanged) return Ok;
    const PixelRect whole{0, 0, static_cast<int32_t>(picture.width), static_cast<int32_t>(picture.height)};
    const CompositionResult result =
        CopyPixels(picture, isKnown ? Intersect(ToPixelRect(stream.changed), whole) : whole, *plane.surface);
    // After a failure, copy the whole picture next time, and not only what changes.
    if (result != Ok) plane.surface.reset();
    return result;
}

/// Checks a stream, and adds a layer for it and, for the main video, for each further place that shows it.
CompositionResult StreamIntake::Add(Stream& stream, VideoSurface*& surface, ViewLayers& layers) {
    if (!IsValid(stream, surface)) return Invalid;
    const bool isColor = stream.surface == 0;
    if (IsVideo(stream)) SettleColors(stream, *surface, isRgb_);
    if (IsInvisible(stream)) return Ok;
    FrameLayer layer = MakeStreamLayer(stream, isColor ? nullptr : surface);
    if (!layer.ClipTo(target_)) return Ok;
    stream.destination = ToRecord(layer.destination);
    if (!isColor) stream.source = ToRecord(layer.source);
    if ((stream.moreFlags & Stream::kIsReduced) != 0) {
        const VideoSurface* const whole = surface;
        const CompositionResult result = DownscaleMainVideo(stream, surface);
        if (result != Ok) return result;
        const SurfaceRect part = ReducedPart(layer.unclippedSource, *whole, *surface);
        layer = MakeStreamLayer(stream, surface);
        layer.unclippedSource = part;
    }
    // Graphics above other layers have valid alpha: note that, as they may lie lowest in a later frame.
    if (layers.all.empty())
        AddBackground(stream, layer, layers);
    else if (layer.kind == FrameLayer::Kind::Graphics && !HasValidAlpha(*surface))
        withValidAlpha_[nextValidAlpha_++ % withValidAlpha_.size()] = surface->GetTicket();
    const bool isFirst = stream.kind == Stream::kMainVideo && !layers.lastVideos[Stream::kMainVideo];
    if (isFirst && (stream.flags & Stream::kHasRate) != 0) layers.rate = stream.rate;
    layers.Add(layer, isColor ? StreamColors() : StreamColors(stream, *surface));
    if (IsVideo(stream)) {
        layers.lastVideos[stream.kind] = layers.all.size() - 1;
        layers.videos.push_back({layers.all.size() - 1, stream.kind, TimeOf(stream, device_)});
    }
    return (stream.flags & Stream::kHasParts) == 0 ? Ok : AddParts(stream, layers);
}

/// Scales the main video to 720 x 480 pixels, and `stream.source` with it. Returns `Invalid` for other
/// streams, and for a second one in a frame, as there is only one surface for that.
CompositionResult StreamIntake::DownscaleMainVideo(Stream& stream, VideoSurface*& surface) {
    constexpr uint32_t kWidth = 720, kHeight = 480;
    if (stream.kind != Stream::kMainVideo || !mayReduce_) return Invalid;
    mayReduce_ = false;
    if (EnsureSurface(device_, reduced_, kWidth, kHeight, surface->GetFormat(), surface->IsProtected()) !=
        Status::Ok)
        return NoRoom;
    {
        const std::scoped_lock graphics(device_.GraphicsLock());
        const CommandLossWatch watch;  // notices commands that don't get to the GPU
        const Status status = BlitSurface(*reduced_, *surface);
        device_.MainWriter()->SubmitCommitted();
        if (watch.FailIfLost(status) != Status::Ok) return NoRoom;
    }
    const auto scale = [](int32_t value, uint32_t to, uint32_t from) {
        return static_cast<int32_t>(std::clamp<int64_t>(int64_t{value} * to / from, INT32_MIN, INT32_MAX));
    };
    const uint32_t width = surface->GetWidth(), height = surface->GetHeight();
    const auto [left, top, right, bottom] = stream.source;
    stream.source = {scale(left, kWidth, width), scale(top, kHeight, height), scale(right, kWidth, width),
                     scale(bottom, kHeight, height)};
    surface = reduced_.get();
    return Ok;
}

/// Adds a layer for each further place of the main video, some of them with the second video above it.
CompositionResult StreamIntake::AddParts(const Stream& stream, ViewLayers& layers) const {
    if (stream.partCount > stream.parts.size()) return Invalid;
    for (const CompositionPart& part : std::span(stream.parts).first(stream.partCount)) {
        if (part.withSecondVideo > 1) continue;  // unknown values show nothing
        for (uint32_t video = Stream::kMainVideo; video <= part.withSecondVideo; ++video) {
            if (!layers.lastVideos[video]) return Invalid;
            FrameLayer layer = layers.all[*layers.lastVideos[video]];
            layer.destination = ToPixelRect(part.place);
            if (layer.ClipTo(target_)) layers.Add(layer, layers.colors[*layers.lastVideos[video]]);
        }
    }
    return Ok;
}

bool StreamIntake::HasValidAlpha(const VideoSurface& plane) const {
    return std::ranges::find(withValidAlpha_, plane.GetTicket()) != withValidAlpha_.end();
}

/// Adds a colour below the lowest layer if that doesn't cover the whole target.
void StreamIntake::AddBackground(const Stream& stream, const FrameLayer& lowest, ViewLayers& layers) const {
    const bool isOpaque = lowest.kind == FrameLayer::Kind::Graphics
                              ? lowest.alpha == 255 && !HasValidAlpha(*lowest.surface)  // invalid: ignored
                              : lowest.IsOpaque();
    if (isOpaque && lowest.destination.Contains(target_)) return;
    // A colour as the lowest stream fills the whole target. Below pictures, the background is black.
    layers.Add({.destination = target_, .color = lowest.surface ? 0 : stream.color});
}

}  // namespace mmd
