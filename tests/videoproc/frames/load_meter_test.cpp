#include "videoproc/frames/load_meter.h"

#include <gtest/gtest.h>
#include <random>

#include "videoproc/compose/frame_bed.h"

namespace mmd::load_meter_test {
namespace {

constexpr int kSide = 24;  // width and height of the frame

/// Counts the visible pixels of each layer one by one, for comparison. Opaque layers that show the main
/// video's surface count as main, all others as substreams.
ComposingReport CountPixelByPixel(const ViewLayers& layers) {
    ComposingReport report{.usesPcom = true};
    std::vector<int> visible(layers.all.size());  // pixels of each layer
    // `lastVideos[0]` is the index of the layer with the main video.
    const auto isMain = [&](const FrameLayer& layer) {
        return layers.lastVideos[0] && layer.surface == layers.all[*layers.lastVideos[0]].surface &&
               layer.alpha == 255;
    };
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
            std::array<bool, 2> shows{};  // whether this pixel shows a substream (0), and the main video (1)
            // From the highest layer down to the first opaque one.
            for (size_t i = layers.all.size(); i-- > 0;) {
                const FrameLayer& layer = layers.all[i];
                if (!layer.destination.Contains({x, y, x + 1, y + 1})) continue;
                ++visible[i];
                shows[isMain(layer)] = true;
                if (layer.IsOpaque()) break;
            }
            report.mainTarget += shows[1];
            report.substreamTarget += shows[0];
        }
    // A layer's source counts by the share of its pixels that is visible.
    for (size_t i = 0; i < visible.size(); ++i) {
        const FrameLayer& layer = layers.all[i];
        const auto& [left, top, right, bottom] = layer.destination;
        if (layer.destination.IsEmpty()) continue;
        (isMain(layer) ? report.mainArea : report.substreamArea) += layer.source.right * layer.source.bottom *
                                                                    float(visible[i]) /
                                                                    float((right - left) * (bottom - top));
    }
    return report;
}

/// GPU clocks depend on how many pixels of the layers are read and drawn. Pixels below opaque layers don't
/// count.
TEST(CompositionLoad, CountsTheVisiblePixelsOfRandomLayers) {
    FrameBed bed(sim::kChip130);
    // The main video, a second one, graphics, and none for a colour.
    VideoSurface* const surfaces[] = {&bed.Video(99), &bed.Video(99), &bed.Plane(kRed), nullptr};
    std::mt19937 random(1);
    const auto choose = [&](int count) { return int(random() % uint32_t(count)); };
    LoadMeter meter;
    for (int round = 0; round < 300; ++round) {
        ViewLayers layers;
        // Up to twelve layers: videos, graphics and colours, some of them translucent or empty.
        for (int i = choose(12); i >= 0; --i) {
            VideoSurface* const surface = surfaces[choose(4)];
            const int left = choose(kSide), top = choose(kSide);
            FrameLayer layer{
                .kind = surface ? FrameLayer::KindOf(*surface) : FrameLayer::Kind::Color,
                .surface = surface,
                .destination = {left, top, left + choose(kSide - left + 1), top + choose(kSide - top + 1)},
                .alpha = choose(3) == 0 ? uint8_t{99} : uint8_t{255}};
            if (surface) layer.source = {0, 0, float(1 + choose(32)), 32};
            if (surface == surfaces[0]) layers.lastVideos[0] = layers.all.size();
            layers.Add(layer);
        }
        const ComposingReport wanted = CountPixelByPixel(layers), report = meter.Measure(layers);
        EXPECT_EQ(report.mainTarget, wanted.mainTarget) << round;
        EXPECT_EQ(report.substreamTarget, wanted.substreamTarget) << round;
        EXPECT_FLOAT_EQ(report.mainArea, wanted.mainArea) << round;
        EXPECT_FLOAT_EQ(report.substreamArea, wanted.substreamArea) << round;
    }
}

}  // namespace
}  // namespace mmd::load_meter_test
