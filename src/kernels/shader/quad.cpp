#include "kernels/shader/quad.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace mmd {
namespace {

struct Corner {
    float x;
    float y;
};

/// Clockwise from the top left one.
std::array<Corner, 4> CornersOf(const SurfaceRect& rect) {
    return {
        {{rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}}};
}

}  // namespace

/// Returns position and texel of each corner. Rotating the texture by 90 degrees moves each of its corners to
/// the next one of the target.
std::array<ConstantRegister, 4> QuadVertices(const QuadPlace& place, uint32_t firstVertex) {
    const auto positions = CornersOf(place.position);
    auto texels = CornersOf(place.texture);
    if (place.rotation % 90 == 0)
        std::ranges::rotate(texels, texels.end() - place.rotation / 90 % 4);
    else
        texels = {};  // not supported: all corners get the first texel

    const auto width = static_cast<float>(std::max(place.textureWidth, 1u));
    const auto height = static_cast<float>(std::max(place.textureHeight, 1u));
    std::array<ConstantRegister, 4> vertices;
    for (uint32_t i = 0; i < vertices.size(); ++i) {
        const auto word = [](float value) { return std::bit_cast<uint32_t>(value); };
        vertices[i] = {.index = firstVertex + i,
                       .value = {word(std::floor(positions[i].x)), word(std::floor(positions[i].y)),
                                 word(texels[i].x / width), word(texels[i].y / height)}};
    }
    return vertices;
}

}  // namespace mmd
