#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "support/failing_heap.h"
#include "videoproc/compose/frame_bed.h"
#include "videoproc/compose/frame_composer.h"

namespace mmd::compose_plan_test {
namespace {

constexpr int32_t kWidth = 1200, kHeight = 900;
constexpr PixelRect kAll{0, 0, kWidth, kHeight};

/// Graphics of a single colour.
struct PlainLayer {
    Color color{};
    float alpha = 1;
};

/// A device with a compositor, which draws the passes of a plan.
struct LayerBed : FrameBed {
    explicit LayerBed(const sim::Chip& chip) : FrameBed(chip) {}

    FrameLayer Lay(const PlainLayer& plain, const PixelRect& place) {
        VideoSurface& plane = Plane(plain.color, static_cast<int>(plain.alpha * 255));
        return {.kind = FrameLayer::Kind::Graphics,
                .surface = &plane,
                .source = {0, 0, 16, 16},
                .destination = place,
                .replaces = plain.alpha == 1};
    }

    const std::unique_ptr<Compositor> compositor =
        MakeCompositor(device, ComposesByKernels(device.Adapter()));
    ComposePlan plan;
};

/// The expected colour at a point if all layers are blended there at once. The lowest layer at a point counts
/// as opaque. Gaps between layers on the same line are black. Elsewhere, the target keeps its colour
/// `before`.
Color ColorAt(const std::vector<FrameLayer>& layers, const std::vector<PlainLayer>& plains, int32_t x,
              int32_t y, const Color& before) {
    std::array<float, 3> color{};
    bool isSeen = false, isRightOfOne = false, isLeftOfOne = false;
    for (size_t i = 0; i < layers.size(); ++i) {
        const auto& [left, top, right, bottom] = layers[i].destination;
        if (y < top || y >= bottom) continue;
        isRightOfOne |= x >= left;
        isLeftOfOne |= x < right;
        if (x < left || x >= right) continue;
        const float alpha = isSeen ? plains[i].alpha : 1;
        for (size_t part = 0; part < 3; ++part)
            color[part] += (static_cast<float>(plains[i].color[part]) - color[part]) * alpha;
        isSeen = true;
    }
    if (!isSeen) return isRightOfOne && isLeftOfOne ? kBlack : before;
    return {static_cast<int>(color[0]), static_cast<int>(color[1]), static_cast<int>(color[2])};
}

/// The plan divides the frame into passes, each of which blends some layers in some regions. Composes random
/// layers by it, and compares the result with the expected colour in the middle of each square of 100 x 100
/// pixels.
TEST(ComposePlan, MatchesBlendingAllLayersInOnePass) {
    std::mt19937 random(7);
    const auto pick = [&](int32_t count) { return static_cast<int32_t>(random() % uint32_t(count)); };
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146})
        for (int frame = 0; frame < 9; ++frame) {
            LayerBed bed(chip);
            std::vector<FrameLayer> layers;
            std::vector<PlainLayer> plains;
            const bool hasBackground = frame % 3 != 0;  // the lowest layer fills the frame
            // Two to six layers. Their edges are multiples of 100, so that no square has an edge inside.
            for (int32_t i = 0, count = 2 + pick(5); i < count; ++i) {
                PixelRect place{pick(11) * 100, pick(8) * 100, 0, 0};
                place.right = std::min(place.left + 100 + pick(11) * 100, kWidth);
                place.bottom = std::min(place.top + 100 + pick(8) * 100, kHeight);
                const std::array alphas{1.0f, 0.2f, 0.6f};
                plains.push_back({{pick(256), pick(256), pick(256)}, alphas[size_t(pick(3))]});
                layers.push_back(
                    bed.Lay(plains.back(), (hasBackground && i == 0) || pick(6) == 0 ? kAll : place));
            }
            // Rotated layers need passes of their own.
            if (hasBackground && frame % 2 == 0) layers.back().rotation = 90;
            const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::ARGB8888);
            const Color before{10, 200, 90};   // blue, green, red
            FillSurface(*target, 0xFF5AC80A);  // the same colour: alpha, red, green, blue
            const auto steps = bed.plan.Make(layers, {*target}, *bed.compositor);
            // Without a background, gaps that become black take further passes.
            if (hasBackground) {
                EXPECT_LE(steps.size(), layers.size());
            }
            ASSERT_EQ(bed.compositor->Draw(steps), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            for (int32_t y = 50; y < kHeight; y += 100)
                for (int32_t x = 50; x < kWidth; x += 100) {
                    const Color wanted = ColorAt(layers, plains, x, y, before),
                                seen = bed.PixelAt(*target, uint32_t(x), uint32_t(y));
                    for (size_t part = 0; part < 3; ++part)
                        ASSERT_NEAR(seen[part], wanted[part], 3)
                            << x << ", " << y << " of frame " << frame << " on " << chip.family;
                }
        }
}

struct Case {
    const char* what;
    std::vector<std::pair<float, PixelRect>> layers;  ///< opacity and position of each layer
    std::vector<size_t> regions;                      ///< expected number of regions in each pass
    uint32_t rotation = 0;                            ///< of the highest layer
};

/// Each pass blends some layers in some regions. Layers that others hide must not cost any.
TEST(ComposePlan, UsesAsFewPassesAsPossible) {
    const PixelRect video{0, 100, kWidth, 800}, subtitles{300, 700, 900, 780};
    // A translucent layer joins the pass of the layers below if it covers all of their region. Otherwise, it
    // takes another pass. Black between layers also takes one.
    const Case kCases[] = {
        {"subtitles on a video", {{1, kAll}, {0.5f, subtitles}}, {1, 1}},
        {"a menu over a whole video", {{1, kAll}, {0.5f, kAll}}, {1}},
        {"black bars, a video, and a menu over both", {{1, kAll}, {1, video}, {0.5f, kAll}}, {2, 1}},
        {"a video that hides another", {{1, kAll}, {1, kAll}}, {1}},
        {"a rotated video over a background", {{1, kAll}, {1, kAll}}, {1}, 90},
        {"a small opaque window on a video", {{1, kAll}, {1, subtitles}}, {1, 1}},
        {"subtitles across the edge of a video", {{1, video}, {0.5f, {300, 700, 900, 880}}}, {1, 1, 1}},
        {"three overlapping windows",
         {{1, kAll}, {0.5f, {0, 0, 500, 500}}, {0.5f, {100, 100, 600, 600}}, {0.5f, {200, 200, 700, 700}}},
         {1, 1, 1, 1}},
        {"two videos with black between them", {{1, {0, 0, 500, 900}}, {1, {700, 0, 1200, 900}}}, {1, 1, 1}},
    };
    for (const Case& c : kCases) {
        LayerBed bed(sim::kChip130);
        const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::XRGB8888);
        std::vector<FrameLayer> layers;
        for (const auto& [alpha, place] : c.layers) layers.push_back(bed.Lay({kRed, alpha}, place));
        layers.back().rotation = c.rotation;
        std::vector<size_t> regions;
        const auto make = [&] { return bed.plan.Make(layers, {*target}, *bed.compositor); };
        for (const ComposeStep& step : make()) regions.push_back(step.regions.size());
        EXPECT_EQ(regions, c.regions) << c.what;
        EXPECT_EQ(CountAllocationsAfterWarmUp(make), 0u) << c.what << ": allocates for each frame";
    }
}

/// The source rectangle is twice as wide as the destination, and has the same height.
TEST(FrameLayer, MapsPartsOfItsDestinationToItsSource) {
    const FrameLayer layer{.source = {100, 200, 300, 300}, .destination = {10, 20, 110, 120}};
    // The part begins 10 columns and 25 lines inside the destination: 20 columns and 25 lines in the source.
    const SurfaceRect part = layer.SourceOf({20, 45, 60, 120});
    EXPECT_FLOAT_EQ(part.left, 120);
    EXPECT_FLOAT_EQ(part.top, 225);
    EXPECT_FLOAT_EQ(part.right, 200);
    EXPECT_FLOAT_EQ(part.bottom, 300);
}

/// The margin is what filters read around the source rectangle. A source rectangle with negative edges would
/// not be recognised as a part of the picture.
TEST(FrameLayer, MarginNeverBeginsOutsideThePicture) {
    for (int32_t width = 10; width <= 100; ++width) {
        // One column and one line are outside of the frame.
        FrameLayer layer{.source = {0, 0, 200, 200}, .destination = {-1, -1, width - 1, width - 1}};
        layer.unclippedSource = layer.source;
        ASSERT_TRUE(layer.ClipTo({0, 0, width, width}));
        const SurfaceRect part = layer.WithMargin(1).source;
        EXPECT_TRUE(part.left >= 0 && part.top >= 0) << width;
    }
}

}  // namespace
}  // namespace mmd::compose_plan_test
