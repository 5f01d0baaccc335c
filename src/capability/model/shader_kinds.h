/*
 * Holds the constant table that says which shaders and kernels each video-quality feature may run
 * on each capability class, and how many surfaces they touch. `ShadersOf` walks the groups, tests
 * the feature and the class against two bit masks, and returns pointers to the matching
 * `ShaderKind` entries, sorted by number. `MakePass` then turns such an entry into a cost, looking
 * up measured figures by its number and falling back on the plane counts given here. Nothing here
 * changes at run time, so the table can be read without any set-up.
 */
#pragma once

#include <cstdint>
#include <initializer_list>

#include "capability/model/model_feature_rules.h"

namespace mmd {

/// A set of numbers below 64, as a bit mask.
constexpr uint64_t NumberSet(std::initializer_list<uint32_t> numbers) {
    // An empty list leaves 0, which matches no number.
    uint64_t set = 0;
    // The one must be 64 bits wide before the shift, as classes such as 57 lie beyond the range of
    // a 32-bit integer. A repeated number sets the same bit again and does no harm.
    for (const uint32_t number : numbers) set |= uint64_t{1} << number;
    return set;
}

// The shift binds tighter than `&`, so this moves the wanted bit to the lowest place and then
// isolates it. `number` must be below 64 here too, since a longer shift is undefined.
constexpr bool Has(uint64_t set, uint32_t number) { return (set >> number & 1) != 0; }

/// A shader or kernel of video-quality features, for the capability model.
struct ShaderKind {
    // Also the key into the tables of `shader_passes.cpp`, so a changed number would silently lose
    // its measured costs and get the usual ones.
    uint32_t kind;  ///< its number in the model
    // Decides whether `MakePass` counts the work as groups or as drawn pixels, and which usual
    // metrics apply if none were measured.
    bool isKernel;
    // Only affects the cost of kinds without a row in `kWork`. Shader 1 on a 1920 x 1088 picture
    // is taken to cover a quarter, 522,240 pixels, so its 4 planes make 2,088,960 bytes of
    // traffic.
    uint32_t planes;      ///< the surfaces that it reads and writes at least
    // Used instead of `planes` for the best mode: the 8 planes of shader 1 double that traffic.
    uint32_t mostPlanes;  ///< and at most
};

// Capability classes. "Joint" ones remove mosquito noise and blocking as one feature, and banding as another.
// On "split" ones, mosquito noise and banding belong together.
inline constexpr uint64_t kSmallClass = NumberSet({57}), kSplitClasses = NumberSet({54, 58}),
                          kJointClasses = NumberSet({50, 51, 53, 56, 59}),
                          kLargeClasses = kJointClasses | kSplitClasses,
                          kAllClasses = kLargeClasses | kSmallClass;
/// The features that copy pictures with shader 21.
inline constexpr uint64_t kCopyingFeatures =
    NumberSet({kCmDenoise, kCmDetail, kCmNoiseAndBlocks, kCmOutput, kCmCameraShake, kCmSuperRes, kCmHolistic,
               kCmFalseContour, kCmCompression, kCmDeblock});

// Long lists of kernels for the groups below. The columns are the members of `ShaderKind`.
using ShaderKinds = std::initializer_list<ShaderKind>;
// `kWork` has a row for kernel 99, so its traffic doesn't come from the 11 planes here; that of
// the other five does.
inline constexpr ShaderKinds kDeinterlaceKernels = {{96, true, 3, 3},   {97, true, 3, 3},  {98, true, 11, 11},
                                                    {99, true, 11, 11}, {100, true, 5, 5}, {101, true, 3, 3}};
inline constexpr ShaderKinds kDenoiseKernels = {{84, true, 5, 5},  {117, true, 2, 2}, {118, true, 2, 2},
                                                {119, true, 5, 5}, {128, true, 7, 8}, {129, true, 3, 4}};
// Kernel 73 has measured instruction counts for all large classes, but its traffic is still
// estimated from its 5 planes.
inline constexpr ShaderKinds kMotionKernels = {{73, true, 5, 5}, {81, true, 2, 2},  {82, true, 2, 2},
                                               {83, true, 2, 2}, {208, true, 2, 2}, {209, true, 4, 4}};
inline constexpr ShaderKinds kSmallNoiseKernels = {
    {291, true, 3, 3}, {292, true, 2, 2}, {293, true, 3, 3}, {294, true, 3, 3}, {295, true, 3, 3},
    {296, true, 3, 3}, {297, true, 3, 3}, {298, true, 2, 2}, {299, true, 2, 2}, {300, true, 4, 4}};
inline constexpr ShaderKinds kBlockingKernels = {
    {91, true, 5, 5},  {92, true, 4, 4},  {93, true, 4, 4},  {94, true, 4, 4},  {95, true, 4, 4},
    {112, true, 3, 3}, {113, true, 2, 2}, {114, true, 3, 3}, {115, true, 5, 5}, {116, true, 4, 4}};
inline constexpr ShaderKinds kColorKernels = {{55, true, 3, 3}, {56, true, 2, 2}, {57, true, 5, 5},
                                              {58, true, 8, 8}, {59, true, 2, 3}, {279, true, 7, 7}};
// Another group adds 251, 252 and 260 on the same classes. `ShadersOf` sorts them in between 249
// and 266, so the order of rows and groups doesn't matter.
inline constexpr ShaderKinds kFrameRateKernels = {
    {249, true, 2, 2}, {266, true, 1, 2}, {313, true, 5, 6},   {314, true, 2, 3}, {315, true, 3, 4},
    {316, true, 2, 2}, {317, true, 8, 8}, {321, true, 14, 14}, {323, true, 5, 5}, {324, true, 2, 2}};

/// Shaders and kernels that the same features use on the same GPUs.
struct ShaderGroup {
    uint64_t features;  ///< a set of `ModelFeature::id`
    // Class 59 is looked up as 56, so a group that is meant for it must contain 56.
    uint64_t classes;   ///< capability classes, which are groups of GPUs
    ShaderKinds kinds;
};
// A group applies if both of its sets match, and the results of all matching groups are joined.
// For `kCmScaling` on class 56 that gives 39, 40 and 272. Duplicates aren't removed, so a kind
// must not be in two groups that match the same feature and class. The returned pointers lead into
// these lists, which therefore have to be constants that live as long as the program.
inline constexpr ShaderGroup kShaderGroups[] = {
    {kCopyingFeatures, kLargeClasses, {{21, false, 2, 2}}},
    {NumberSet({kCmDeinterlace}),
     kAllClasses,
     {{1, false, 4, 8}, {3, false, 4, 8}, {5, false, 2, 3}, {22, false, 4, 8}, {28, false, 2, 4}}},
    {NumberSet({kCmDeinterlace}), kJointClasses, kDeinterlaceKernels},
    {NumberSet({kCmDeinterlace, kCmContrast}), kLargeClasses, {{45, false, 1, 1}}},
    {NumberSet({kCmPulldown}), NumberSet({53, 56}), {{6, false, 2, 2}, {7, false, 2, 2}, {8, false, 2, 2}}},
    {NumberSet({kCmPulldown}), NumberSet({53, 56, 57}), {{9, false, 2, 5}}},
    {NumberSet({kCmPulldown}), NumberSet({50, 51, 54, 58}), {{307, true, 4, 4}}},
    {NumberSet({kCmDenoise}), kAllClasses, {{32, false, 2, 3}}},
    {NumberSet({kCmDenoise}), kJointClasses, kDenoiseKernels},
    {NumberSet({kCmDenoise, kCmCameraShake}), kLargeClasses, kMotionKernels},
    {NumberSet({kCmDenoise, kCmCameraShake, kCmSuperRes}), kLargeClasses, {{41, false, 3, 3}}},
    {NumberSet({kCmDetail}), kLargeClasses, {{52, false, 2, 2}}},
    {NumberSet({kCmDetail}), NumberSet({50, 54, 56, 58}), {{281, true, 4, 4}}},
    {NumberSet({kCmDetail}), NumberSet({50, 51, 56, 58}), {{282, true, 4, 5}}},
    {NumberSet({kCmDetail}), NumberSet({50, 51, 54, 56, 58}), {{283, true, 5, 5}}},
    {NumberSet({kCmDetail}), kSmallClass, {{288, true, 3, 3}, {289, true, 2, 2}, {290, true, 3, 3}}},
    {NumberSet({kCmContrast}), kLargeClasses, {{105, true, 4, 4}, {106, true, 3, 3}, {278, true, 4, 4}}},
    {NumberSet({kCmContrast}),
     kSmallClass,
     {{284, true, 2, 2}, {285, true, 2, 2}, {286, true, 1, 1}, {287, true, 3, 3}}},
    {NumberSet({kCmContrast, kCmFalseContour}), kLargeClasses, {{104, true, 2, 2}}},
    {NumberSet({kCmNoiseAndBlocks}), kSmallClass, kSmallNoiseKernels},
    {NumberSet({kCmNoiseAndBlocks, kCmDeblock}), kLargeClasses, kBlockingKernels},
    {NumberSet({kCmScaling}), kLargeClasses, {{39, false, 3, 3}}},
    {NumberSet({kCmScaling}), kAllClasses, {{40, false, 4, 4}}},
    {NumberSet({kCmScaling}), NumberSet({56}), {{272, true, 6, 6}}},
    {NumberSet({kCmStereo}), NumberSet({51, 57}), {{131, false, 3, 3}}},
    {NumberSet({kCmStereo}), kAllClasses, {{147, false, 1, 1}, {191, false, 3, 3}}},
    {NumberSet({kCmStereo}), NumberSet({50, 51, 53, 54, 56}), {{151, false, 2, 2}}},
    {NumberSet({kCmCameraShake}), NumberSet({50, 51, 54, 56, 58}), {{75, false, 2, 2}, {76, false, 2, 2}}},
    {NumberSet({kCmCameraShake}), NumberSet({50, 51, 53, 54, 56}), {{77, false, 9, 9}, {78, false, 9, 9}}},
    {NumberSet({kCmCameraShake}), NumberSet({58}), {{332, false, 3, 3}, {333, false, 3, 3}}},
    {NumberSet({kCmSuperRes}), kJointClasses, {{120, true, 2, 2}, {121, true, 5, 5}, {122, true, 8, 8}}},
    {NumberSet({kCmColors}), NumberSet({50, 51, 53, 54, 56}), kColorKernels},
    {NumberSet({kCmHolistic}),
     kJointClasses,
     {{124, true, 3, 3}, {125, true, 4, 4}, {126, true, 2, 2}, {127, true, 2, 2}}},
    {NumberSet({kCmFalseContour}),
     kJointClasses,
     {{86, true, 3, 3}, {87, true, 5, 5}, {88, true, 2, 2}, {280, true, 4, 4}}},
    {NumberSet({kCmFalseContour}), NumberSet({53, 56}), {{89, true, 2, 2}, {90, true, 4, 4}}},
    {NumberSet({kCmCompression}), kLargeClasses, {{109, true, 2, 2}, {110, true, 3, 3}, {210, true, 2, 2}}},
    {NumberSet({kCmFrameRate}), NumberSet({50, 51, 58}), kFrameRateKernels},
    {NumberSet({kCmFrameRate}),
     NumberSet({50, 51, 54, 56, 58}),
     {{251, true, 7, 9}, {252, true, 4, 4}, {260, true, 6, 6}}},
    {NumberSet({kCmFrameRate}), NumberSet({56}), {{255, true, 14, 14}}},
    {NumberSet({kCmFrameRate}), NumberSet({54, 56}), {{257, true, 7, 7}, {259, true, 12, 12}}},
    {NumberSet({kCmNoiseAndContour}),
     kSplitClasses,
     {{303, true, 4, 4}, {304, true, 6, 6}, {305, true, 3, 3}, {306, true, 7, 7}}},
};

}  // namespace mmd
