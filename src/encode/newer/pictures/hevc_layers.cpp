#include "encode/newer/pictures/hevc_layers.h"

#include <algorithm>

namespace mmd {
namespace {

// For each number of layers: layer, position of the reference, `set`, `setWithoutAnchor`.
constexpr HevcLayers::Position kPositions1[] = {{0, 0, 0}};
constexpr HevcLayers::Position kPositions2[] = {{1, 0, 0}, {0, 0, 1}};
constexpr HevcLayers::Position kPositions3[] = {{2, 0, 0}, {1, 0, 1}, {2, 2, 2, 0}, {0, 0, 3}};
constexpr HevcLayers::Position kPositions4[] = {{3, 0, 0},    {2, 0, 1},    {3, 2, 2, 0}, {1, 0, 3},
                                                {3, 4, 4, 0}, {2, 4, 5, 1}, {3, 6, 6, 0}, {0, 0, 7}};

/// The reference picture sets of all patterns. Those with fewer layers use the first ones.
constexpr HevcLayers::Set kSets[] = {{{1}}, {{2}}, {{1, 3}}, {{4}}, {{1, 5}}, {{2, 6}}, {{1, 7}}, {{8}}};

constexpr HevcLayers kLayers[] = {{1, kPositions1, std::span(kSets).first(1)},
                                  {1, kPositions2, std::span(kSets).first(2)},
                                  {2, kPositions3, std::span(kSets).first(4)},
                                  {3, kPositions4, kSets}};

}  // namespace

const HevcLayers& HevcLayers::Of(uint32_t count) { return kLayers[std::clamp(count, 1u, 4u) - 1]; }

}  // namespace mmd
