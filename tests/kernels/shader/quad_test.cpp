#include "kernels/shader/quad.h"

#include <bit>
#include <gtest/gtest.h>
#include <vector>

namespace mmd::quad_test {
namespace {

constexpr size_t kPosition = 0, kTexture = 2;  // where these begin among a corner's four values

/// Two values of each corner, from `first` on.
std::vector<float> Values(const QuadPlace& place, size_t first) {
    std::vector<float> values;
    for (const ConstantRegister& vertex : QuadVertices(place))
        for (const size_t i : {first, first + 1}) values.push_back(std::bit_cast<float>(vertex.value[i]));
    return values;
}

TEST(QuadVertices, RoundPositionsDownToWholePixels) {
    const QuadPlace place{
        .position = {10.7f, 20, 30.2f, 40.9f}, .texture = {1.5f, 0, 3, 2}, .textureWidth = 4};
    // Corners go clockwise from the top left. The texture keeps its fractions, and its x is divided by the
    // width of the texture. Its height is the default, 1.
    EXPECT_EQ(Values(place, kPosition), (std::vector<float>{10, 20, 30, 20, 30, 40, 10, 40}));
    EXPECT_EQ(Values(place, kTexture), (std::vector<float>{0.375f, 0, 0.75f, 0, 0.75f, 2, 0.375f, 2}));
    constexpr uint32_t kFirstRegister = 8;
    EXPECT_EQ(QuadVertices(place, kFirstRegister)[3].index, kFirstRegister + 3);
}

TEST(QuadVertices, RotateTheTextureClockwise) {
    const struct {
        uint32_t rotation;          ///< in degrees; others than multiples of 90 aren't supported
        std::vector<float> texels;  ///< x and y of each corner, clockwise from the top left
    } kCases[] = {
        {0, {1, 2, 3, 2, 3, 4, 1, 4}},   {90, {1, 4, 1, 2, 3, 2, 3, 4}}, {180, {3, 4, 1, 4, 1, 2, 3, 2}},
        {270, {3, 2, 3, 4, 1, 4, 1, 2}}, {45, {0, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& [rotation, texels] : kCases)
        EXPECT_EQ(Values({.texture = {1, 2, 3, 4}, .rotation = rotation}, kTexture), texels)
            << rotation << " degrees";
}

}  // namespace
}  // namespace mmd::quad_test
