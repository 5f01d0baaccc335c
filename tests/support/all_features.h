/*
 * Builds a new list of setting names and values, both as text, so a caller can add to its copy or
 * change it without affecting others.
 */
#pragma once

#include <string>
#include <utility>
#include <vector>

namespace mmd {

/// Settings that switch on every feature that improves pictures.
inline std::vector<std::pair<std::string, std::string>> AllFeatures() {
    std::vector<std::pair<std::string, std::string>> settings;
    for (const char* const name :
         {"QMXNextVideoSettings_NA", "Denoise_ENABLE_DEF", "Fleshtone_ENABLE_DEF", "ColorVibrance_ENABLE_DEF",
          "Detail_ENABLE_DEF", "DynamicContrast_ENABLE_DEF", "StaticGamma_ENABLE_DEF", "BlueStretch_DEF",
          "OverridePA_ENABLE_DEF", "MosquitoNoiseRemoval_ENABLE_DEF", "Deblocking_ENABLE_DEF",
          "ColorStretch_ENABLE_DEF", "FalseContour_ENABLE_DEF", "UpsampleArtifact_ENABLE_DEF",
          "ChromaCorrector_ENABLE_DEF", "FrameRateConv_ENABLE_DEF", "CameraShake_ENABLE_DEF",
          "OverridePowerAllFeatures_DEF", "W7VideoExperience_ENABLE_DEF"})
        settings.emplace_back(name, "1");
    // The loop gives every name the value 1. This entry needs 0, so it is added separately, next
    // to the 1 for ChromaCorrector_ENABLE_DEF.
    settings.emplace_back("ChromaCorrector_NA", "0");
    return settings;
}

}  // namespace mmd
