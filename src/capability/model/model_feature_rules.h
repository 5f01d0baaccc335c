#pragma once

#include <cstdint>

#include "capability/model/model_tables.h"

namespace mmd {

/// The capability model's numbers for features (`ModelFeature::id`). Some stand for several fields of a
/// `FeaturePart`, which then all have the same value.
inline constexpr uint32_t kCmDeinterlace = 1, kCmPulldown = 2, kCmDenoise = 3, kCmDetail = 4, kCmContrast = 5,
                          kCmVibrance = 6, kCmBlueStretch = 7, kCmNoiseAndBlocks = 8, kCmScaling = 9,
                          kCmOutput = 10, kCmStereo = 11, kCmCameraShake = 12, kCmSuperRes = 13,
                          kCmColors = 14, kCmArtifacts = 15, kCmHolistic = 16, kCmFalseContour = 17,
                          kCmCompression = 18, kCmFrameRate = 19, kCmNoiseAndContour = 20, kCmDeblock = 21;

/// Whether a capability class has the feature. `ceiling` has all modes that the class supports.
bool IsFeatureEnabled(uint32_t id, const FeaturePart& ceiling);
/// Whether a capability class can run the feature in this mode.
bool IsValueAllowed(uint32_t id, uint32_t value, const FeaturePart& ceiling);
/// Whether a scenario, a fixed set of features, has the feature in this mode.
bool IsValueWanted(uint32_t id, uint32_t value, const FeaturePart& scenario);
/// Stores the feature's mode in its fields of `features`.
void WriteFeature(uint32_t id, uint32_t value, FeaturePart& features);

void SortByPriority(ModelUseCase& useCase);

/// Whether a use case with this feature is useless: it only exists for a feature that the class lacks.
bool NeedsMissingFeature(uint32_t id, const FeaturePart& ceiling);

}  // namespace mmd
