#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <list>
#include <memory_resource>
#include <utility>
#include <vector>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "videoproc/compositor/region_splitter.h"

namespace mmd {
namespace {

using Areas = std::span<const PixelRect>;

/// What layers have become where they met.
FrameLayer FinishedOn(VideoSurface& intermediate, const TargetColors& colors) {
    const PixelRect all = WholeOf(intermediate);
    return {.kind = FrameLayer::Kind::Plane,
            .surface = &intermediate,
            .source = ToSurfaceRect(all),
            .destination = all,
            .light = colors.light,
            .replaces = true};
}

/// Draws layers that are seen together.
class RegionSteps {
public:
    /// `hasCodes`: whether the target takes all that the steps leave there.
    RegionSteps(StepMaker& maker, bool hasCodes, std::pmr::memory_resource* memory)
        : maker_(maker),
          target_(maker.Output().target),
          intermediate_(maker.Output().intermediate),
          colors_(maker.Output().colors),
          hasCodes_(hasCodes),
          own_(memory) {}

    /// Further layers may follow above them.
    void Add(StepLayers layers, Areas areas, bool isLast = true) {
        if (isLast && layers.size() == 1 && layers[0] && maker_.AddCopy(*layers[0], areas)) return;
        const auto step = maker_.Describe(layers);
        // Pixels that share their chroma each get the user's curve, which isn't that of their mean.
        const bool meetsInPixels =
            intermediate_ && step && step->layers.videos != 0 && ChangesBlendedColors(target_, colors_.light);
        if (step && !meetsInPixels && (isLast || !intermediate_)) return maker_.Add(*step, layers, areas);
        // Two layers of a kind that every compositor blends tell whether it can do so here.
        const bool hasChroma =
            std::ranges::all_of(areas, [this](const PixelRect& area) { return HasOwnChroma(target_, area); });
        const bool blendsHere = !intermediate_ || (hasCodes_ && hasChroma && !holdsTarget_ &&
                                                   maker_.Describe(std::array{kHeld, layers.back()}));
        if (blendsHere) return AddInParts(layers, areas, target_);
        const std::array finished{&std::as_const(own_.emplace_back(FinishedOn(*intermediate_, colors_)))};
        for (const PixelRect& area : areas) {
            const PixelRect met = holdsTarget_ ? area : OnPairs(area);
            AddInParts(layers, {&met, 1}, *intermediate_);
            maker_.Add(maker_.Describe(finished).value(), finished, {&area, 1});
        }
    }

    /// Layers that come one by one are blended with what the target holds. Where they meet elsewhere, that
    /// has to be there, too.
    void CopyTarget() {
        const bool isVideo = IsVideo(nullptr, target_);
        if (!intermediate_ || (hasCodes_ && !isVideo)) return;
        FrameLayer held{.kind = isVideo ? FrameLayer::Kind::Video : FrameLayer::Kind::Plane,
                        .surface = &target_,
                        .destination = WholeOf(target_),
                        .matrix = CscMatrix(InverseOf(colors_.toYuv)),
                        .light = colors_.light};
        held.source = ToSurfaceRect(held.destination);
        AddInParts(std::array{&std::as_const(own_.emplace_back(held))}, {&held.destination, 1},
                   *intermediate_);
        holdsTarget_ = true;
    }

private:
    /// Each step draws as many of the next layers as it can over what is there.
    void AddInParts(StepLayers layers, Areas areas, VideoSurface& target) {
        std::pmr::vector<const FrameLayer*> part(own_.get_allocator());
        for (size_t next = 0; next < layers.size();) {
            part.assign(next != 0 ? 1 : 0, kHeld);
            const size_t below = part.size();
            part.insert(part.end(), layers.begin() + static_cast<ptrdiff_t>(next), layers.end());
            auto step = maker_.Describe(part, target);
            while (!step && part.size() > below + 1) {
                part.pop_back();
                step = maker_.Describe(part, target);
            }
            if (!step) return;  // there is no program for it at all
            maker_.Add(*step, part, areas);
            next += part.size() - below;
        }
    }

    static constexpr const FrameLayer* kHeld = nullptr;  ///< what the target holds

    StepMaker& maker_;
    VideoSurface& target_;
    VideoSurface* const intermediate_;
    const TargetColors& colors_;
    const bool hasCodes_;
    bool holdsTarget_ = false;  ///< the intermediate surface, all of it
    std::pmr::list<FrameLayer> own_;
};

/// Layers by layers, as regions would have to turn with them.
void AddOneByOne(std::span<const FrameLayer> layers, RegionSteps& steps) {
    if (layers.size() > 1) steps.CopyTarget();
    for (const FrameLayer& layer : layers) {
        const bool isFirst = &layer == layers.data() || layer.IsOpaque();
        const std::array<const FrameLayer*, 2> seen{nullptr, &layer};
        if (!layer.destination.IsEmpty())
            steps.Add(StepLayers(seen).subspan(isFirst ? 1 : 0), {&layer.destination, 1}, layers.size() == 1);
    }
}

/// Those that are seen in several places are drawn there at once.
void AddRegions(std::span<const FrameLayer> layers, RegionSteps& steps, std::pmr::memory_resource* memory) {
    struct Group {
        std::pmr::vector<uint32_t> layers;
        std::pmr::vector<PixelRect> areas;
    };
    std::pmr::vector<Group> groups(memory);
    for (FrameRegion& region : SplitRegions(layers, memory)) {
        auto group = std::ranges::find(groups, region.layers, &Group::layers);
        if (group == groups.end())
            group =
                groups.insert(group, Group{std::move(region.layers), std::pmr::vector<PixelRect>(memory)});
        group->areas.push_back(region.area);
    }
    std::pmr::vector<const FrameLayer*> seen(memory);
    for (const Group& group : groups) {
        seen.clear();
        for (const uint32_t layer : group.layers) seen.push_back(&layers[layer]);
        steps.Add(seen, group.areas);
    }
}

/// Those along an area's edges that share their chroma with pixels beside it, in whole elements.
void FindSharedPixels(std::vector<PixelRect>& parts, const VideoSurface& target, const PixelRect& area) {
    parts.clear();
    if (area.IsEmpty() || HasOwnChroma(target, area)) return;
    const auto& [left, top, right, bottom] = OnPairs(area);
    if (area.left != left) parts.push_back({left, top, left + 2, bottom});
    if (area.right != right) parts.push_back({right - 2, top, right, bottom});
    if (area.top != top) parts.push_back({left, top, right, top + 2});
    if (area.bottom != bottom) parts.push_back({left, bottom - 2, right, bottom});
    for (PixelRect& part : parts) part = Intersect(part, WholeOf(target));
}

}  // namespace

bool ComposePlan::MeetOnPixels(std::span<const FrameLayer> layers, StepMaker& maker,
                               const Compositor& compositor, bool comeOneByOne) {
    const auto& [target, intermediate, colors] = maker.Output();
    const auto liesOverLowest = [&](const FrameLayer& layer) {
        return layer.destination.IsEmpty() || layers[0].destination.Contains(layer.destination);
    };
    if (ComposedTargetOf(target.GetFormat()) != programs::ComposedTarget::Nv12 || !intermediate ||
        !std::ranges::all_of(layers, liesOverLowest))
        return false;
    mixed_.clear();
    // Pixels that share their chroma each get the user's curve, which isn't that of their mean.
    const bool areAllMixed = comeOneByOne || ChangesBlendedColors(target, colors.light);
    if (areAllMixed) mixed_.push_back(layers[0].destination);
    for (size_t i = 1; i < layers.size() && !areAllMixed; ++i) {
        if (layers[i].IsOpaque()) {
            FindSharedPixels(parts_, target, Intersect(layers[i].destination, layers[0].destination));
        } else {
            FindVisible(parts_, layers, i);
            for (PixelRect& part : parts_) part = Intersect(OnPairs(part), layers[0].destination);
        }
        for (const PixelRect& area : mixed_) CutOut(parts_, area, kPixelsOfPlace);
        mixed_.insert(mixed_.end(), parts_.begin(), parts_.end());
    }
    if (!mixed_.empty() && !DrawOnPixels(layers, maker, compositor, comeOneByOne)) return false;
    for (size_t i = 0; i < layers.size() && !areAllMixed; ++i) {
        if (i != 0 && !layers[i].IsOpaque()) continue;
        FindVisible(parts_, layers, i, &maker);
        if (!parts_.empty() && !maker.AddAlone(layers[i], parts_)) return false;
    }
    if (mixed_.empty()) return true;
    const FrameLayer finished = FinishedOn(*intermediate, colors);
    return maker.AddAlone(finished, mixed_);
}

bool ComposePlan::DrawOnPixels(std::span<const FrameLayer> layers, const StepMaker& maker,
                               const Compositor& compositor, bool comeOneByOne) {
    const auto& [target, intermediate, colors] = maker.Output();
    PixelRect around = mixed_[0];
    for (const PixelRect& area : mixed_) around = Join(around, area);
    // Pixels beside the frame share chroma with its last ones, so it goes on there.
    const PixelRect &all = layers[0].destination, wider = Intersect(OnPairs(all), WholeOf(target));
    around = Intersect(OnPairs(around), wider);
    met_.assign(layers.begin(), layers.end());
    std::erase_if(met_, [&](FrameLayer& layer) {
        layer.Widen(all, wider);
        return !layer.ClipTo(around);
    });
    const ComposeOutput pixels{*intermediate, nullptr, colors};
    StepMaker pixelMaker(pixels, compositor, steps_);
    if (!comeOneByOne && stack_.Draw(met_, pixelMaker)) return true;
    steps_.Clear();
    RegionSteps steps(pixelMaker, true, &memory_);
    if (comeOneByOne)
        AddOneByOne(met_, steps);
    else
        AddRegions(met_, steps, &memory_);
    return pixelMaker.StepCount() != 0;
}

std::span<const ComposeStep> ComposePlan::Make(std::span<const FrameLayer> layers,
                                               const ComposeOutput& output, const Compositor& compositor) {
    const bool hasCodes = !ChangesBlendedColors(output.target, output.colors.light);
    const bool isAnyTurned =
        std::ranges::any_of(layers, [](const FrameLayer& layer) { return layer.rotation != 0; });
    const Settings& settings = SettingsOf(output.target.Device());
    const bool comeOneByOne =
        layers.size() == 1 || isAnyTurned || settings.GetValue(Setting::VForcePCOMMultipass) == 1;
    StepMaker maker(output, compositor, steps_);
    steps_.Clear();
    if (!comeOneByOne && stack_.Draw(layers, maker)) return steps_.All();
    steps_.Clear();
    if (layers.size() > 1 && MeetOnPixels(layers, maker, compositor, comeOneByOne)) return steps_.All();
    steps_.Clear();
    RegionSteps steps(maker, hasCodes, &memory_);
    if (comeOneByOne) {
        AddOneByOne(layers, steps);
        return steps_.All();
    }
    AddRegions(layers, steps, &memory_);
    return steps_.All();
}

}  // namespace mmd
