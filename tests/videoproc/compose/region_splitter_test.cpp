/*
 * Checks how a stack of layers is cut into rectangles, each listing the indices of the layers to
 * draw there, lowest first. Helpers build a layer and vary it, so that a table can pair stacks
 * with the regions expected. A second test maps part of a destination back to its source.
 */
#include "videoproc/compositor/region_splitter.h"

#include <gtest/gtest.h>
#include <ostream>

namespace mmd {

// GoogleTest finds this by argument-dependent lookup, so it belongs in the namespace of
// `FrameRegion`. A region prints like `0 0 100 10: 0`.
void PrintTo(const FrameRegion& region, std::ostream* out) {
    const auto& [left, top, right, bottom] = region.area;
    *out << left << ' ' << top << ' ' << right << ' ' << bottom << ':';
    for (const uint32_t layer : region.layers) *out << ' ' << layer;
}

namespace region_splitter_test {
namespace {

using enum FrameLayer::Kind;

FrameLayer At(FrameLayer::Kind kind, const PixelRect& destination) {
    return {.kind = kind, .destination = destination};
}
// With this alpha, a video no longer hides the layers below it; a key has the same effect.
FrameLayer Faint(FrameLayer layer) {
    layer.alpha = 100;
    return layer;
}
FrameLayer Keyed(FrameLayer layer) {
    layer.key = {10, 20};
    return layer;
}
// Makes even a plane hide what it covers; otherwise the layers below stay in the region's list.
FrameLayer Replacing(FrameLayer layer) {
    layer.replaces = true;
    return layer;
}

struct Case {
    const char* what;
    std::vector<FrameLayer> layers;
    std::pmr::vector<FrameRegion> regions;
};

TEST(SplitRegions, ShowsTheSameLayersInEach) {
    const PixelRect all{0, 0, 100, 80}, middle{20, 30, 60, 50};
    const FrameLayer background = At(Color, all), film = At(Video, all), title = At(Plane, middle);
    const Case kCases[] = {
        {"nothing", {}, {}},
        {"one layer", {film}, {{all, {0}}}},
        {"an empty layer", {film, At(Plane, {5, 5, 5, 9})}, {{all, {0}}}},
        {"letterbox",
         {background, At(Video, {0, 10, 100, 70})},
         {{{0, 0, 100, 10}, {0}}, {{0, 10, 100, 70}, {1}}, {{0, 70, 100, 80}, {0}}}},
        {"a title on a film",
         {background, film, title},
         {{{0, 0, 100, 30}, {1}},
          {{0, 30, 20, 50}, {1}},
          {middle, {1, 2}},
          {{60, 30, 100, 50}, {1}},
          {{0, 50, 100, 80}, {1}}}},
        {"a plane that hides what lies below", {film, Replacing(At(Plane, all))}, {{all, {1}}}},
        {"videos that let through", {film, Faint(At(Video, all)), Keyed(At(Video, all))}, {{all, {0, 1, 2}}}},
        {"two videos apart: black lies between them, and nothing around",
         {At(Video, {10, 10, 30, 40}), At(Video, {50, 10, 90, 40})},
         {{{10, 10, 30, 40}, {0}}, {{30, 10, 50, 40}, {}}, {{50, 10, 90, 40}, {1}}}},
        {"videos in different rows",
         {At(Video, {10, 0, 30, 20}), At(Video, {50, 20, 90, 40})},
         {{{10, 0, 30, 20}, {0}}, {{50, 20, 90, 40}, {1}}}},
    };
    // Order counts in this comparison: regions run from top to bottom, and from left to right
    // within a row.
    for (const Case& c : kCases) EXPECT_EQ(SplitRegions(c.layers), c.regions) << c.what;
}

TEST(SplitRegions, PartsOfALayerShowPartsOfItsSource) {
    const FrameLayer layer{.kind = Video, .source = {100, 200, 300, 300}, .destination = {10, 20, 110, 120}};
    // Horizontally, 200 source pixels fill 100, so left is 100 + (20 - 10) * 2 = 120. Vertically
    // the scale is 1: top is 200 + (45 - 20) = 225.
    const SurfaceRect part = layer.SourceOf({20, 45, 60, 120});
    EXPECT_FLOAT_EQ(part.left, 120);
    EXPECT_FLOAT_EQ(part.top, 225);
    EXPECT_FLOAT_EQ(part.right, 200);
    EXPECT_FLOAT_EQ(part.bottom, 300);
}

}  // namespace
}  // namespace region_splitter_test
}  // namespace mmd
