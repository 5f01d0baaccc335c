#pragma once

#include <cstdint>

#include "capability/model/model_tables.h"

namespace mmd {

/// The features that use cases know by number. Some set several modes at once.
inline constexpr uint32_t kCmDeinterlace = 1, kCmPulldown = 2, kCmDenoise = 3, kCmDetail = 4, kCmContrast = 5,
                          kCmNoiseAndBlocks = 8, kCmScaling = 9, kCmOutput = 10, kCmStereo = 11,
                          kCmCameraShake = 12, kCmSuperRes = 13, kCmColors = 14, kCmArtifacts = 15,
                          kCmHolistic = 16, kCmFalseContour = 17, kCmCompression = 18, kCmFrameRate = 19,
                          kCmNoiseAndContour = 20, kCmDeblock = 21;

/// Whether the class has the feature, and may run it this way.
bool IsFeatureEnabled(uint32_t id, const FeaturePart& ceiling);
bool IsValueAllowed(uint32_t id, uint32_t value, const FeaturePart& ceiling);
/// Whether the scenario asks for the feature in this way.
bool IsValueWanted(uint32_t id, uint32_t value, const FeaturePart& scenario);
void WriteFeature(uint32_t id, uint32_t value, FeaturePart& features);

/// Puts the features and values in order, equal priorities as they came, and counts the features anew.
void SortByPriority(ModelUseCase& useCase);

/// Whether the use case has a feature that its class lacks and can't be done without.
bool NeedsMissingFeature(uint32_t id, const FeaturePart& ceiling);

}  // namespace mmd
