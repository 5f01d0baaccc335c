#pragma once

#include <cstdint>
#include <initializer_list>

namespace mmd {

/// A set of numbers below 64, as a bit mask.
constexpr uint64_t NumberSet(std::initializer_list<uint32_t> numbers) {
    uint64_t set = 0;
    for (const uint32_t number : numbers) set |= uint64_t{1} << number;
    return set;
}

constexpr bool Has(uint64_t set, uint32_t number) { return (set >> number & 1) != 0; }

/// A shader or kernel of video-quality features, for the capability model.
struct ShaderKind {
    uint32_t kind;  ///< its number in the model
    bool isKernel;
    uint32_t planes;      ///< the surfaces that it reads and writes at least
    uint32_t mostPlanes;  ///< and at most
    uint64_t features;    ///< a set of `ModelFeature::id`
    uint64_t classes;     ///< the capability classes on which they use it
};

/// Columns as in `ShaderKind`, rows by `kind`. Simple shaders of a feature come before expensive ones.
inline constexpr ShaderKind kShaderKinds[] = {
    {1, false, 4, 8, NumberSet({1}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {3, false, 4, 8, NumberSet({1}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {5, false, 2, 3, NumberSet({1}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {6, false, 2, 2, NumberSet({2}), NumberSet({53, 56})},
    {7, false, 2, 2, NumberSet({2}), NumberSet({53, 56})},
    {8, false, 2, 2, NumberSet({2}), NumberSet({53, 56})},
    {9, false, 2, 5, NumberSet({2}), NumberSet({53, 56, 57})},
    {21, false, 2, 2, NumberSet({3, 4, 8, 10, 12, 13, 16, 17, 18, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {22, false, 4, 8, NumberSet({1}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {28, false, 2, 4, NumberSet({1}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {32, false, 2, 3, NumberSet({3}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {39, false, 3, 3, NumberSet({9}), NumberSet({50, 51, 53, 54, 56, 58})},
    {40, false, 4, 4, NumberSet({9}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {41, false, 3, 3, NumberSet({3, 12, 13}), NumberSet({50, 51, 53, 54, 56, 58})},
    {45, false, 1, 1, NumberSet({1, 5}), NumberSet({50, 51, 53, 54, 56, 58})},
    {52, false, 2, 2, NumberSet({4}), NumberSet({50, 51, 53, 54, 56, 58})},
    {55, true, 3, 3, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {56, true, 2, 2, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {57, true, 5, 5, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {58, true, 8, 8, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {59, true, 2, 3, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {73, true, 5, 5, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {75, false, 2, 2, NumberSet({12}), NumberSet({50, 51, 54, 56, 58})},
    {76, false, 2, 2, NumberSet({12}), NumberSet({50, 51, 54, 56, 58})},
    {77, false, 9, 9, NumberSet({12}), NumberSet({50, 51, 53, 54, 56})},
    {78, false, 9, 9, NumberSet({12}), NumberSet({50, 51, 53, 54, 56})},
    {81, true, 2, 2, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {82, true, 2, 2, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {83, true, 2, 2, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {84, true, 5, 5, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {86, true, 3, 3, NumberSet({17}), NumberSet({50, 51, 53, 56})},
    {87, true, 5, 5, NumberSet({17}), NumberSet({50, 51, 53, 56})},
    {88, true, 2, 2, NumberSet({17}), NumberSet({50, 51, 53, 56})},
    {89, true, 2, 2, NumberSet({17}), NumberSet({53, 56})},
    {90, true, 4, 4, NumberSet({17}), NumberSet({53, 56})},
    {91, true, 5, 5, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {92, true, 4, 4, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {93, true, 4, 4, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {94, true, 4, 4, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {95, true, 4, 4, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {96, true, 3, 3, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {97, true, 3, 3, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {98, true, 11, 11, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {99, true, 11, 11, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {100, true, 5, 5, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {101, true, 3, 3, NumberSet({1}), NumberSet({50, 51, 53, 56})},
    {104, true, 2, 2, NumberSet({5, 17}), NumberSet({50, 51, 53, 54, 56, 58})},
    {105, true, 4, 4, NumberSet({5}), NumberSet({50, 51, 53, 54, 56, 58})},
    {106, true, 3, 3, NumberSet({5}), NumberSet({50, 51, 53, 54, 56, 58})},
    {109, true, 2, 2, NumberSet({18}), NumberSet({50, 51, 53, 54, 56, 58})},
    {110, true, 3, 3, NumberSet({18}), NumberSet({50, 51, 53, 54, 56, 58})},
    {112, true, 3, 3, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {113, true, 2, 2, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {114, true, 3, 3, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {115, true, 5, 5, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {116, true, 4, 4, NumberSet({8, 21}), NumberSet({50, 51, 53, 54, 56, 58})},
    {117, true, 2, 2, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {118, true, 2, 2, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {119, true, 5, 5, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {120, true, 2, 2, NumberSet({13}), NumberSet({50, 51, 53, 56})},
    {121, true, 5, 5, NumberSet({13}), NumberSet({50, 51, 53, 56})},
    {122, true, 8, 8, NumberSet({13}), NumberSet({50, 51, 53, 56})},
    {124, true, 3, 3, NumberSet({16}), NumberSet({50, 51, 53, 56})},
    {125, true, 4, 4, NumberSet({16}), NumberSet({50, 51, 53, 56})},
    {126, true, 2, 2, NumberSet({16}), NumberSet({50, 51, 53, 56})},
    {127, true, 2, 2, NumberSet({16}), NumberSet({50, 51, 53, 56})},
    {128, true, 7, 8, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {129, true, 3, 4, NumberSet({3}), NumberSet({50, 51, 53, 56})},
    {131, false, 3, 3, NumberSet({11}), NumberSet({51, 57})},
    {147, false, 1, 1, NumberSet({11}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {151, false, 2, 2, NumberSet({11}), NumberSet({50, 51, 53, 54, 56})},
    {191, false, 3, 3, NumberSet({11}), NumberSet({50, 51, 53, 54, 56, 57, 58})},
    {208, true, 2, 2, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {209, true, 4, 4, NumberSet({3, 12}), NumberSet({50, 51, 53, 54, 56, 58})},
    {210, true, 2, 2, NumberSet({18}), NumberSet({50, 51, 53, 54, 56, 58})},
    {249, true, 2, 2, NumberSet({19}), NumberSet({50, 51, 58})},
    {251, true, 7, 9, NumberSet({19}), NumberSet({50, 51, 54, 56, 58})},
    {252, true, 4, 4, NumberSet({19}), NumberSet({50, 51, 54, 56, 58})},
    {255, true, 14, 14, NumberSet({19}), NumberSet({56})},
    {257, true, 7, 7, NumberSet({19}), NumberSet({54, 56})},
    {259, true, 12, 12, NumberSet({19}), NumberSet({54, 56})},
    {260, true, 6, 6, NumberSet({19}), NumberSet({50, 51, 54, 56, 58})},
    {266, true, 1, 2, NumberSet({19}), NumberSet({50, 51, 58})},
    {272, true, 6, 6, NumberSet({9}), NumberSet({56})},
    {278, true, 4, 4, NumberSet({5}), NumberSet({50, 51, 53, 54, 56, 58})},
    {279, true, 7, 7, NumberSet({14}), NumberSet({50, 51, 53, 54, 56})},
    {280, true, 4, 4, NumberSet({17}), NumberSet({50, 51, 53, 56})},
    {281, true, 4, 4, NumberSet({4}), NumberSet({50, 54, 56, 58})},
    {282, true, 4, 5, NumberSet({4}), NumberSet({50, 51, 56, 58})},
    {283, true, 5, 5, NumberSet({4}), NumberSet({50, 51, 54, 56, 58})},
    {284, true, 2, 2, NumberSet({5}), NumberSet({57})},
    {285, true, 2, 2, NumberSet({5}), NumberSet({57})},
    {286, true, 1, 1, NumberSet({5}), NumberSet({57})},
    {287, true, 3, 3, NumberSet({5}), NumberSet({57})},
    {288, true, 3, 3, NumberSet({4}), NumberSet({57})},
    {289, true, 2, 2, NumberSet({4}), NumberSet({57})},
    {290, true, 3, 3, NumberSet({4}), NumberSet({57})},
    {291, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {292, true, 2, 2, NumberSet({8}), NumberSet({57})},
    {293, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {294, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {295, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {296, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {297, true, 3, 3, NumberSet({8}), NumberSet({57})},
    {298, true, 2, 2, NumberSet({8}), NumberSet({57})},
    {299, true, 2, 2, NumberSet({8}), NumberSet({57})},
    {300, true, 4, 4, NumberSet({8}), NumberSet({57})},
    {303, true, 4, 4, NumberSet({20}), NumberSet({54, 58})},
    {304, true, 6, 6, NumberSet({20}), NumberSet({54, 58})},
    {305, true, 3, 3, NumberSet({20}), NumberSet({54, 58})},
    {306, true, 7, 7, NumberSet({20}), NumberSet({54, 58})},
    {307, true, 4, 4, NumberSet({2}), NumberSet({50, 51, 54, 58})},
    {313, true, 5, 6, NumberSet({19}), NumberSet({50, 51, 58})},
    {314, true, 2, 3, NumberSet({19}), NumberSet({50, 51, 58})},
    {315, true, 3, 4, NumberSet({19}), NumberSet({50, 51, 58})},
    {316, true, 2, 2, NumberSet({19}), NumberSet({50, 51, 58})},
    {317, true, 8, 8, NumberSet({19}), NumberSet({50, 51, 58})},
    {321, true, 14, 14, NumberSet({19}), NumberSet({50, 51, 58})},
    {323, true, 5, 5, NumberSet({19}), NumberSet({50, 51, 58})},
    {324, true, 2, 2, NumberSet({19}), NumberSet({50, 51, 58})},
    {332, false, 3, 3, NumberSet({12}), NumberSet({58})},
    {333, false, 3, 3, NumberSet({12}), NumberSet({58})},
};

}  // namespace mmd
