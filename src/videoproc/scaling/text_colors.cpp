#include "videoproc/scaling/text_colors.h"

#include <array>
#include <cmath>

#include "module/device_base.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr float kPair = 2;  ///< columns or lines that share chroma

/// Chroma beside the middle of its pixels has the mean of their colours and of those so many pixels further
/// to the left and up.
struct Neighbours {
    explicit Neighbours(const ChromaSiting& siting)
        : left(-kPair * siting.right), above(-kPair * siting.below) {}

    bool AreThere() const { return left != 0 || above != 0; }

    float left, above;
};

/// Each pixel gets a word of its own for a while, with the chroma that it shares. Texts blend with that, and
/// only then does it come together again: no letter's colour mixes with one that nobody sees.
Status DrawColors(VideoSurface& video, const HwSurface& text, const SurfaceRect& from,
                  const SurfaceRect& to) {
    GpuDevice& device = video.Device();
    BlitParts& parts = device.Get<BlitParts>();
    const bool isDeep = video.GetFormat() == SurfaceFormat::P010;
    const HwFormat word = isDeep ? HwFormat::R16G16B16A16 : HwFormat::R8G8B8A8;
    OwnedSurface& words = isDeep ? parts.deepWords : parts.words;
    const HwSurface& chroma = *FindPlane(video, 1);
    const PixelRect pairs = OnPairs(ToPixels(to));
    const SurfaceRect area = ToSurfaceRect(pairs), all{0, 0, area.right - area.left, area.bottom - area.top},
                      shared{area.left / kPair, area.top / kPair, area.right / kPair, area.bottom / kPair};
    Status status =
        KeepRoom(device, words, static_cast<uint32_t>(all.right), static_cast<uint32_t>(all.bottom),
                 isDeep ? SurfaceFormat::R32G32 : SurfaceFormat::ARGB8888, video.IsProtected());
    // Colours of a few pixels at once, and of some that nobody sees, are better than none.
    if (status != Status::Ok)
        return RunPass(device, passes::OverlayOnChroma(),
                       {.targets = {&chroma},
                        .images = {&chroma, &text},
                        .to = chroma.ScaleRectToSurface(to),
                        .from = PartToRead(chroma, to, text, from),
                        .sizes = {{}, SizeUpTo(text, from)}});
    const HwSurface& pixels = *words->MainPlane();
    constexpr float kInside = 0.25f;  // of an element, where nothing rounds to the one beside it
    status = RunPass(device, passes::DivideAmongPixels(word),
                     {.targets = {&pixels},
                      .images = {&chroma},
                      .to = all,
                      .from = {shared.left + kInside, shared.top + kInside, shared.right + kInside,
                               shared.bottom + kInside}});
    if (status != Status::Ok) return status;
    const Neighbours beside(video.GetChromaSiting());
    const float x = (from.right - from.left) / (to.right - to.left),
                y = (from.bottom - from.top) / (to.bottom - to.top);
    const TextureSize size = SizeUpTo(text, from);
    // The program looks halfway between a pixel and the next one, which here are the neighbour and itself.
    const float left = (1 - 3 * beside.left) / 2, above = -3 * beside.above / 2;
    const auto edge = [](float begin, float scale, float pixel) { return begin + scale * pixel; };
    status = RunPass(device, passes::BlendOnWords(word),
                     {.targets = {&pixels},
                      .images = {&pixels, &text},
                      .to = all,
                      .from = {edge(from.left, x, area.left - to.left + left),
                               edge(from.top, y, area.top - to.top + above),
                               edge(from.right, x, area.right - to.right + left),
                               edge(from.bottom, y, area.bottom - to.bottom + above)},
                      .sizes = {{}, size},
                      .step = {{0, 0, beside.left * x / static_cast<float>(size.width),
                                beside.above * y / static_cast<float>(size.height)}}});
    return status == Status::Ok
               ? RunPass(device, passes::JoinPixels(word),
                         {.targets = {&chroma}, .images = {&pixels}, .to = shared, .from = all})
               : status;
}

/// A text over chroma that a kernel reads from one plane and writes to another one. `area`: in elements.
struct TextOnChroma {
    const HwSurface& text;
    const SurfaceRect& from;
    SurfaceRect area{};

    /// The mean of each four pixels, which may lie before their place.
    Status Blend(const HwSurface& below, const HwSurface& target, const SurfaceRect& part, float left = 0,
                 float above = 0) const {
        constexpr auto kBytes = compute::ChannelType::UnsignedInt8;
        const auto at = [](float begin, float elements, float before) {
            return static_cast<int32_t>(begin + kPair * elements - before);
        };
        return KernelLaunch(target.owner->Surface().Device(), KernelName::SubstreamOnChroma)
            .Image(below, compute::ChannelOrder::RG, kBytes)
            .Image(target, compute::ChannelOrder::RG, kBytes)
            .Image(text, compute::ChannelOrder::RGBA, kBytes, SizeUpTo(text, from))
            .Set(static_cast<int32_t>(part.left), static_cast<int32_t>(part.top),
                 at(from.left, part.left - area.left, left), at(from.top, part.top - area.top, above))
            .Run(static_cast<uint64_t>(part.right - part.left),
                 static_cast<uint64_t>(part.bottom - part.top));
    }
};

/// The mean of two planes.
Status MixPlanes(const HwSurface& target, const HwSurface& first, const HwSurface& second,
                 const SurfaceRect& area) {
    constexpr int32_t kSine = 0, kCosine = 1;
    constexpr float kAll = 1, kHalf = 0.5f;
    const std::array step{1 / static_cast<float>(first.width), 1 / static_cast<float>(first.height)};
    const std::array start{(area.left + kHalf) * step[0], (area.top + kHalf) * step[1]};
    return KernelLaunch(target.owner->Surface().Device(), KernelName::ComposeRgb2)
        .Image(first, compute::ChannelOrder::RG)
        .Image(second, compute::ChannelOrder::RG)
        .Image(target, compute::ChannelOrder::RG)
        .Set(kAll, kHalf, static_cast<int32_t>(area.left), static_cast<int32_t>(area.top))
        .Set(start[0], start[1], start[0], start[1])
        .Set(step[0], step[1], step[0], step[1], kSine, kCosine)
        .Run(static_cast<uint64_t>(area.right - area.left), static_cast<uint64_t>(area.bottom - area.top));
}

/// Kernels know no filter for neighbours, so chroma gets the mean of two pictures. They also know only bytes,
/// which have to do where texts lie.
Status ComputeColors(VideoSurface& video, const HwSurface& text, const SurfaceRect& from,
                     const SurfaceRect& to, std::span<const PixelRect> seen) {
    BlitParts& parts = video.Device().Get<BlitParts>();
    const HwSurface& chroma = *FindPlane(video, 1);
    const auto keep = [&](OwnedSurface& surface) {
        return KeepRoom(video.Device(), surface, video.GetWidth(), video.GetHeight(), SurfaceFormat::NV12,
                        video.IsProtected());
    };
    // Chroma belongs to the last one of its four pixels.
    const auto elementsOf = [&](const SurfaceRect& area) {
        const auto [left, top, right, bottom] = chroma.ScaleRectToSurface(area);
        return SurfaceRect{std::trunc(left), std::trunc(top), std::trunc(right), std::trunc(bottom)};
    };
    const float right = std::trunc(to.left) + std::trunc(from.right - from.left),
                bottom = std::trunc(to.top) + std::trunc(from.bottom - from.top);
    const TextOnChroma blend{text, from, elementsOf({to.left, to.top, right, bottom})};
    const SurfaceRect& all = blend.area;
    if (IsEmpty(all)) return Status::Ok;
    const bool isDeep = video.GetFormat() == SurfaceFormat::P010;
    Status status = isDeep ? keep(parts.bytes) : Status::Ok;
    const HwSurface& shown = isDeep && status == Status::Ok ? *FindPlane(*parts.bytes, 1) : chroma;
    if (isDeep && status == Status::Ok) status = ScalePlane(shown, chroma, all, all);
    if (status != Status::Ok) return status;

    const Neighbours beside(video.GetChromaSiting());
    // The first pixels have none. Colours beside their place are better than no text.
    const SurfaceRect behind{all.left + (beside.left > 0), all.top + (beside.above > 0), all.right,
                             all.bottom};
    const HwSurface* other = nullptr;
    if (beside.AreThere() && !IsEmpty(behind) && keep(parts.beside) == Status::Ok) {
        other = FindPlane(*parts.beside, 1);
        if (blend.Blend(shown, *other, behind, beside.left, beside.above) != Status::Ok) other = nullptr;
    }
    status = blend.Blend(shown, shown, all);
    if (!isDeep) return other && status == Status::Ok ? MixPlanes(chroma, chroma, *other, behind) : status;
    for (const PixelRect& place : seen) {
        // The film around keeps its depth.
        const PixelRect own = OnPairs({place.left, place.top, place.right + static_cast<int32_t>(beside.left),
                                       place.bottom + static_cast<int32_t>(beside.above)});
        const SurfaceRect colored = Clipped(elementsOf(ToSurfaceRect(Intersect(own, WholeOf(video)))), all),
                          mixed = other ? Clipped(colored, behind) : SurfaceRect{};
        if (status == Status::Ok && !IsEmpty(mixed)) status = MixPlanes(chroma, shown, *other, mixed);
        for (const SurfaceRect& band : BandsAround(mixed, colored))
            if (status == Status::Ok && !IsEmpty(band)) status = ScalePlane(chroma, shown, band, band);
    }
    return status;
}

}  // namespace

Status BlendColors(VideoSurface& video, const HwSurface& text, const SurfaceRect& from, const SurfaceRect& to,
                   std::span<const PixelRect> seen) {
    return UsesKernels(video.Device()) ? ComputeColors(video, text, from, to, seen)
                                       : DrawColors(video, text, from, to);
}

}  // namespace mmd
