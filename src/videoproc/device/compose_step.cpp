/*
 * Turns the layers of a frame into steps that a compositor has programs for, in the order in which
 * they have to run. MakeComposeSteps either hands the layers to StepMaker one by one, or first
 * groups the regions of the frame that show the same layers. StepMaker then looks for a program
 * for each stack, splits the stack where there is none, and goes through the intermediate surface
 * where blending on the target would give other colours. The methods of ComposeInput and
 * ComposeStep further down derive the sizes, key limits and curve of such a step.
 */
#include "videoproc/device/compose_step.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "gpu/video_surface.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "videoproc/device/region_splitter.h"
#include "videoproc/launchers/kernel_compositor.h"
#include "videoproc/passes/shader_compositor.h"
#include "videoproc/scaling/picture_part.h"

namespace mmd {
namespace {

using programs::ComposedLayers;
using programs::ComposedTarget;

/// A layer of a step: one of the frame's, or null for what the target holds.
using StepLayers = std::vector<const PcomLayer*>;

// CopyTarget has to come before the first Add, because holdsTarget_ changes how Add uses the
// intermediate surface. BlendLast reorders what is there, so it follows the last Add, and Take
// moves the steps out and ends the use. Describe only tries out a stack, and AddStep is what
// writes to the list.
class StepMaker {
public:
    /// `hasCodes`: whether the target takes all that the steps leave there.
    StepMaker(const ComposeOutput& output, const Compositor& compositor, bool hasCodes)
        : target_(output.target),
          intermediate_(output.intermediate),
          colors_(output.colors),
          compositor_(compositor),
          hasCodes_(hasCodes) {}

    /// Draws layers that are seen together in these areas. Further ones may follow above them.
    void Add(const StepLayers& layers, const std::vector<PixelRect>& areas, bool isLast = true) {
        // A lone picture whose codes can stay as they are needs no program, so the compositor
        // isn't asked. With further layers to come this is skipped, as those may have to meet on
        // the intermediate surface.
        if (isLast && layers.size() == 1 && layers[0] && (IsThere(*layers[0]) || IsCopy(*layers[0], areas)))
            return AddStep({.target = &target_, .inputs = {Describe(*layers[0])}, .isCopy = true}, layers,
                           areas);
        const auto step = Describe(layers, target_);
        // Pixels that share their chroma each get the user's curve, which isn't that of their mean.
        const bool meetsInPixels =
            intermediate_ && step && step->layers.videos != 0 && ChangesBlendedColors(target_);
        // One step is enough if a program takes the whole stack. The exceptions need an
        // intermediate surface: the curve has to wait until the layers have met, or more layers
        // follow that have to meet there, too.
        if (step && !meetsInPixels && (isLast || !intermediate_)) return AddStep(*step, layers, areas);
        // Two layers of a kind that every compositor blends tell whether it can do so here.
        const bool hasChroma =
            std::ranges::all_of(areas, [this](const PixelRect& area) { return HasOwnChroma(target_, area); });
        // Without an intermediate surface there is no choice. Otherwise the target must give back
        // what was written, which a layer with a weight of 0.5 rules out, no area may share chroma
        // with pixels outside, and there must be a program that blends over the target. Once the
        // intermediate surface holds everything, blending has to go on there.
        const bool blendsHere = !intermediate_ || (hasCodes_ && hasChroma && !holdsTarget_ &&
                                                   Describe(StepLayers{nullptr, layers.back()}, target_));
        if (blendsHere) return AddInParts(layers, areas, target_);
        // The finished picture is handled as one more plane of the target's size. Source and
        // destination are equal, so each area is read from its own place, and the light is that of
        // the output because the steps before wrote it so.
        PcomLayer result{.kind = PcomLayer::Kind::Plane,
                         .surface = intermediate_,
                         .light = colors_.light,
                         .replaces = true};
        result.destination = {0, 0, static_cast<int32_t>(target_.GetWidth()),
                              static_cast<int32_t>(target_.GetHeight())};
        result.source = {0, 0, static_cast<float>(target_.GetWidth()),
                         static_cast<float>(target_.GetHeight())};
        own_.push_back(std::make_unique<PcomLayer>(result));
        const StepLayers finished{own_.back().get()};
        for (const PixelRect& area : areas) {
            // Each area goes to the target before the next one is drawn, since the wider areas
            // overlap. Of two areas with columns 0 to 101 and 101 to 200, the second is drawn from
            // column 100 and overwrites one of the first, which has been used by then. If the
            // surface holds the whole target, the neighbours are there already and must not be
            // drawn over.
            AddInParts(layers, {holdsTarget_ ? area : OnPairs(area)}, *intermediate_);
            AddStep(*Describe(finished, target_), finished, {area});
        }
    }

    /// Layers that come one by one are blended with what the target holds. Where they meet elsewhere, that
    /// has to be there, too.
    void CopyTarget() {
        const bool isVideo = IsVideo(nullptr, target_);
        // An RGB target that keeps its codes is left out, as Add can try to blend there directly.
        if (!intermediate_ || (hasCodes_ && !isVideo)) return;
        const auto width = static_cast<int32_t>(target_.GetWidth()),
                   height = static_cast<int32_t>(target_.GetHeight());
        PcomLayer held{.kind = isVideo ? PcomLayer::Kind::Video : PcomLayer::Kind::Plane,
                       .surface = &target_,
                       .destination = {0, 0, width, height},
                       .matrix = CscMatrix(InverseOf(colors_.toYuv)),
                       .light = colors_.light};
        held.source = ToSurfaceRect(held.destination);
        own_.push_back(std::make_unique<PcomLayer>(held));
        AddInParts({own_.back().get()}, {held.destination}, *intermediate_);
        // From now on Add doesn't choose the target for blending any more. Otherwise the copy
        // would miss a layer, and the next one would be blended with old colours.
        holdsTarget_ = true;
    }

    /// Blending sees chroma that lies beside its place, so that of this frame has to be there.
    void BlendLast() {
        if (intermediate_) return;  // it holds one place after the other
        // Steps that draw A, blend over A, draw B and blend over B become draw A, draw B, blend
        // over A, blend over B. The partition has to be stable, because steps that blend in the
        // same place build on each other.
        std::ranges::stable_partition(steps_, [](const ComposeStep& step) { return !step.IsOverTarget(); });
    }

    std::vector<ComposeStep> Take() { return std::move(steps_); }

private:
    /// Whether it is RGB that the target holds already.
    bool IsThere(const PcomLayer& layer) const {
        return layer.kind == PcomLayer::Kind::Plane && layer.surface == &target_ && layer.IsOpaque() &&
               layer.rotation == 0 && layer.source == ToSurfaceRect(layer.destination) &&
               layer.light.IsLike(colors_.light);
    }
    /// Whether the codes of the layer mean the same on the target, and all lie in the same places there.
    bool IsCopy(const PcomLayer& layer, const std::vector<PixelRect>& areas) const {
        if (layer.kind != PcomLayer::Kind::Video || layer.view != PlaneRole::Frame) return false;
        const VideoSurface& picture = *layer.surface;
        const bool isAlike = picture.GetFormat() == target_.GetFormat() &&
                             picture.GetChromaSiting() == target_.GetChromaSiting() &&
                             layer.light.IsLike(colors_.light) &&
                             layer.matrix == CscMatrix(InverseOf(colors_.toYuv));
        // The curve takes a program, so it rules out a copy. It matters just for the usual light,
        // since Describe sets keepsGamma for the others.
        const bool hasCurve = colors_.light.curve == programs::LightCurve::Usual &&
                              GetOutputCurve(target_.Device()).exponent != 1;
        if (!isAlike || hasCurve || !layer.IsOpaque() || layer.rotation != 0 || layer.IsScaled())
            return false;
        return std::ranges::all_of(areas, [&](const PixelRect& area) {
            const SurfaceRect from = layer.SourceOf(area);
            // A copy moves chroma as whole pairs, so the distance has to be even: from 10 to 4
            // works, from 11 to 4 or from 10.5 to 4 doesn't. The first edges are enough, as the
            // layer is neither scaled nor turned here.
            const auto isOnPairs = [](float first, int32_t last) {
                return std::fmod(first - static_cast<float>(last), 2.0f) == 0;
            };
            return HasOwnChroma(target_, area) && isOnPairs(from.left, area.left) &&
                   isOnPairs(from.top, area.top);
        });
    }
    /// With the pixels beside the area that share their chroma with some of its own.
    static PixelRect OnPairs(const PixelRect& area) {
        // Edges move outwards to even numbers: 3, 5, 7, 8 becomes 2, 4, 8, 8.
        return {area.left & ~1, area.top & ~1, area.right + (area.right & 1),
                area.bottom + (area.bottom & 1)};
    }

    /// What the target holds counts as a video if it is YUV.
    static bool IsVideo(const PcomLayer* layer, const VideoSurface& target) {
        if (!layer) return ComposedTargetOf(target.GetFormat()) == ComposedTarget::Nv12;
        return layer->kind == PcomLayer::Kind::Video;
    }

    /// How to draw them at once, wherever it will be. Empty when no program does.
    std::optional<ComposeStep> Describe(const StepLayers& layers, VideoSurface& target) const {
        // The curve is also left out for a lone layer that is read from the target, which is how
        // CopyTarget fetches it.
        ComposeStep step{.target = &target,
                         .output = colors_.light,
                         .tenBitsBeginWithRed = colors_.tenBitsBeginWithRed,
                         .toYuv = colors_.toYuv,
                         .keepsGamma = colors_.light.curve != programs::LightCurve::Usual ||
                                       (layers.size() == 1 && layers[0] && layers[0]->surface == &target_)};
        ComposedLayers& known = step.layers;
        // Programs know one order: a colour or one plane, then videos, then planes. Plane, video,
        // video, plane counts as 1, 2 and 1. For video, plane, video the count stops at 2 of 3
        // layers, and the result is empty. An empty stack is drawn as the step's default colour.
        size_t next = 0;
        if (layers.empty() || (layers[0] && layers[0]->kind == PcomLayer::Kind::Color)) {
            known.hasColor = true;
            next = layers.empty() ? 0 : 1;
        } else if (!IsVideo(layers[0], target)) {
            known.planesBelow = 1;
            next = 1;
        }
        for (; next < layers.size() && IsVideo(layers[next], target); ++next) ++known.videos;
        for (; next < layers.size() && !IsVideo(layers[next], target); ++next) ++known.planesAbove;
        if (next != layers.size()) return {};
        for (const PcomLayer* const layer : layers) {
            if (layer && layer->kind == PcomLayer::Kind::Color)
                step.color = layer->color;
            else
                step.inputs.push_back(layer ? Describe(*layer) : DescribeTarget(target));
        }
        return compositor_.Knows(step) ? std::optional(std::move(step)) : std::nullopt;
    }

    /// Each step draws as many of the next layers as it can over what is there.
    void AddInParts(const StepLayers& layers, const std::vector<PixelRect>& areas, VideoSurface& target) {
        // Takes all layers that are left and drops the topmost until a program fits. Parts after
        // the first begin with null, so that they blend over the steps before. If 3 of 5 layers
        // fit at first, the next part is null and the other two, and `below` keeps null from being
        // counted as one of them.
        for (size_t next = 0; next < layers.size();) {
            StepLayers part;
            if (next != 0) part.push_back(nullptr);
            const size_t below = part.size();
            part.insert(part.end(), layers.begin() + static_cast<ptrdiff_t>(next), layers.end());
            auto step = Describe(part, target);
            while (!step && part.size() > below + 1) {
                part.pop_back();
                step = Describe(part, target);
            }
            if (!step) return;  // there is no program for it at all
            AddStep(*step, part, areas);
            next += part.size() - below;
        }
    }

    void AddStep(ComposeStep step, const StepLayers& layers, const std::vector<PixelRect>& areas) {
        for (const PixelRect& area : areas) {
            ComposePlace place{.area = area};
            // The sources have to be in the order of the step's inputs. Colours have no input and
            // so get no source, and what the target holds is read from the area itself.
            for (const PcomLayer* const layer : layers) {
                if (!layer)
                    place.sources.push_back({static_cast<float>(area.left), static_cast<float>(area.top),
                                             static_cast<float>(area.right),
                                             static_cast<float>(area.bottom)});
                else if (layer->kind != PcomLayer::Kind::Color)
                    place.sources.push_back(layer->SourceOf(area));
            }
            step.places.push_back(std::move(place));
        }
        steps_.push_back(std::move(step));
    }

    static ComposeInput Describe(const PcomLayer& layer) {
        const float width = layer.source.right - layer.source.left,
                    height = layer.source.bottom - layer.source.top;
        const auto across = static_cast<float>(layer.destination.right - layer.destination.left);
        const auto down = static_cast<float>(layer.destination.bottom - layer.destination.top);
        // Turned by a quarter, the source's width runs down the destination. A source of 1920 by
        // 1080 shown turned on 1080 by 1920 thus has a scale of 1 both ways.
        const bool isTurned = layer.rotation % 180 == 90;
        // Rounds up to whole groups of pixels that share chroma: an end of 1079 with 2 sharing
        // becomes 1080. The larger edge counts, so mirrored sources work, and the cap keeps the
        // conversion to an integer in range. A result of 0 sets no limit, see ExtentOf.
        const auto endOf = [](float first, float last, float sharing) {
            constexpr float kMost = 1 << 20;
            const float end = std::fmin(std::fmax(first, last), kMost);
            return end > 0 ? static_cast<uint32_t>(std::ceil(end / sharing) * sharing) : 0;
        };
        const SurfaceRect& whole = layer.wholeSource;
        const auto [columns, rows] = SharingPixels(*layer.surface);
        return {.surface = layer.surface,
                .view = layer.view,
                .isVideo = layer.kind == PcomLayer::Kind::Video,
                .alpha = layer.weight * static_cast<float>(layer.alpha) / 255,
                .key = layer.key,
                .matrix = layer.matrix,
                .light = layer.light,
                .rotation = layer.rotation,
                .scale = {width / (isTurned ? down : across), height / (isTurned ? across : down)},
                .end = {endOf(whole.left, whole.right, columns), endOf(whole.top, whole.bottom, rows)}};
    }
    // Steps write with toYuv, so its inverse gives back the colours that were blended before.
    ComposeInput DescribeTarget(VideoSurface& target) const {
        return {.surface = &target,
                .isVideo = IsVideo(nullptr, target),
                .matrix = CscMatrix(InverseOf(colors_.toYuv)),
                .light = colors_.light};
    }

    VideoSurface& target_;
    // May be null: then Add does all blending on the target.
    VideoSurface* const intermediate_;
    const TargetColors colors_;
    const Compositor& compositor_;
    const bool hasCodes_;
    bool holdsTarget_ = false;  ///< the intermediate surface, all of it
    std::vector<ComposeStep> steps_;
    // Stacks hold bare pointers to these layers, which stay valid when the list grows because each
    // has its own allocation.
    std::vector<std::unique_ptr<PcomLayer>> own_;
};

}  // namespace

bool HasOwnChroma(const VideoSurface& target, const PixelRect& area) {
    const auto isWhole = [](int32_t edge, uint32_t size) {
        // An odd edge is fine just where the surface ends: at a width of 1919, the last column has
        // no neighbour to share chroma with.
        return edge % 2 == 0 || static_cast<uint32_t>(edge) == size;
    };
    const uint32_t width = target.GetWidth(), height = target.GetHeight();
    return ComposedTargetOf(target.GetFormat()) != ComposedTarget::Nv12 ||
           (isWhole(area.left, width) && isWhole(area.right, width) && isWhole(area.top, height) &&
            isWhole(area.bottom, height));
}

OutputCurve ComposeStep::GetCurve() const {
    return keepsGamma ? OutputCurve{} : GetOutputCurve(target->Device());
}

std::array<float, 2> ComposeInput::KeyLimits() const {
    constexpr float kRounded = 0.1f;  // filters round even where all is alike
    // An upper limit of 0 counts as no key, and both results are 0.
    if (!key || (*key)[1] == 0) return {};
    // Ten bits have zeros below them, also where all are ones.
    const float steps = surface->GetFormat() == SurfaceFormat::P010 ? 65535.0f / 256 : 255;
    const auto [low, high] = *key;
    // For eight bits, a key from 16 to 235 becomes 15.9 / 255 to 235.1 / 255, about 0.062 to
    // 0.922.
    return {(static_cast<float>(low) - kRounded) / steps, (static_cast<float>(high) + kRounded) / steps};
}

TextureSize ComposeInput::SizeOf(const HwSurface& plane) const {
    const auto part = [](uint32_t pixels, uint32_t covered, uint32_t all) {
        // A plane that covers 2 rows of pixels with each of its own needs 540 for an end of 1080.
        // The plane's real size is the upper bound, and 0 is passed on as no limit.
        return pixels == 0 ? 0 : std::min(static_cast<uint32_t>(DivideUp(pixels, covered)), all);
    };
    return {part(end[0], plane.columnsOfPixels, plane.width), part(end[1], plane.rowsOfPixels, plane.height)};
}

std::array<float, 2> ComposeInput::ExtentOf(const HwSurface& plane) const {
    // The result is in pixels again, whatever the plane: 960 columns that cover 2 pixels each give
    // 1920. Without a limit the whole plane counts.
    const auto [width, height] = SizeOf(plane);
    return {static_cast<float>((width != 0 ? width : plane.width) * plane.columnsOfPixels),
            static_cast<float>((height != 0 ? height : plane.height) * plane.rowsOfPixels)};
}

bool ComposeStep::BlendsSharedChroma() const {
    // One place with shared chroma is enough. Steps that don't read the target can't blend with
    // it, so their places don't matter.
    return IsOverTarget() && !std::ranges::all_of(places, [this](const ComposePlace& place) {
               return HasOwnChroma(*target, place.area);
           });
}

ComposedTarget ComposedTargetOf(SurfaceFormat format) {
    switch (format) {
        case SurfaceFormat::XRGB8888:
        case SurfaceFormat::ARGB8888:
        case SurfaceFormat::RGB2101010:
        case SurfaceFormat::ARGB8888_SRGB:
        case SurfaceFormat::ABGR8888:
        case SurfaceFormat::ABGR8888_SRGB:
        case SurfaceFormat::RGB2101010_XR_BIAS:
        case SurfaceFormat::R16G16B16A16F:
            return ComposedTarget::Rgb;
        case SurfaceFormat::NV12:
        case SurfaceFormat::P010:
            // Ten bits share chroma in the same way, so whatever is tested for Nv12 here holds for
            // both formats.
            return ComposedTarget::Nv12;
        default:
            return ComposedTarget::Other;
    }
}

bool IsRedFirst(const ComposeStep& step, SurfaceFormat format) {
    switch (format) {
        case SurfaceFormat::ABGR8888:
        case SurfaceFormat::ABGR8888_SRGB:
        case SurfaceFormat::R16G16B16A16F:
            return true;
        case SurfaceFormat::RGB2101010:
        case SurfaceFormat::RGB2101010_XR_BIAS:
            // These formats don't tell the order of their components, so the step has to bring it
            // along from the output's colours.
            return step.tenBitsBeginWithRed;
        default:
            return false;
    }
}

std::unique_ptr<Compositor> MakeCompositor(MmdDeviceBase& device, bool usesKernels) {
    if (usesKernels) return std::make_unique<KernelCompositor>(device);
    return std::make_unique<ShaderCompositor>(device);
}

bool ChangesBlendedColors(const VideoSurface& target) {
    return ComposedTargetOf(target.GetFormat()) == ComposedTarget::Nv12 &&
           GetOutputCurve(target.Device()).exponent != 1;
}

std::vector<ComposeStep> MakeComposeSteps(std::span<const PcomLayer> layers, const ComposeOutput& output,
                                          const Compositor& compositor) {
    // Later steps may read back what earlier ones left on the target just if nothing alters it on
    // the way, be it a layer's weight or the user's curve.
    const bool hasCodes =
        std::ranges::all_of(layers, [](const PcomLayer& layer) { return layer.weight == 1; }) &&
        !ChangesBlendedColors(output.target);
    StepMaker steps(output, compositor, hasCodes);
    const bool isAnyTurned =
        std::ranges::any_of(layers, [](const PcomLayer& layer) { return layer.rotation != 0; });
    const Settings& settings = output.target.Device().Adapter().GetSettings();
    // Regions would have to turn with their layers.
    if (isAnyTurned || settings.GetValue(Setting::VForcePCOMMultipass) == 1) {
        if (layers.size() > 1) steps.CopyTarget();
        for (const PcomLayer& layer : layers) {
            // An opaque layer hides what is below and starts afresh, as the first one does, so
            // neither reads the target.
            const bool isFirst = &layer == layers.data() || layer.IsOpaque();
            if (!layer.destination.IsEmpty())
                steps.Add(isFirst ? StepLayers{&layer} : StepLayers{nullptr, &layer}, {layer.destination},
                          layers.size() == 1);
        }
        return steps.Take();
    }
    // Those that are seen in several places are drawn there at once.
    struct Group {
        StepLayers seen;
        std::vector<PixelRect> areas;
    };
    std::vector<Group> groups;
    std::map<std::vector<uint32_t>, size_t> places;
    for (const PcomRegion& region : SplitRegions(layers)) {
        // The size is taken before the group is added and so is its index. Regions that show
        // layers {0}, {0, 1} and {0} make two groups, the first with two areas. A list that is
        // known already leaves the map as it is.
        const auto [place, isNew] = places.try_emplace(region.layers, groups.size());
        if (isNew) {
            groups.emplace_back();
            for (const uint32_t layer : region.layers) groups.back().seen.push_back(&layers[layer]);
        }
        groups[place->second].areas.push_back(region.area);
    }
    for (const Group& group : groups) steps.Add(group.seen, group.areas);
    steps.BlendLast();
    return steps.Take();
}

}  // namespace mmd
