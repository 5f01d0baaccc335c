#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/stabilize/motion_models.h"

namespace mmd {

class FeatureSettings;

/// How a camera's path is found and made smooth. Windows and limits are those of scale, angle and the two
/// ways.
struct PathSettings {
    /// Whether pictures consist of parts that go their own ways, or of one motion that all of them share.
    enum class Kind : uint8_t { SeparateParts, SharedMotion };

    Kind kind = Kind::SharedMotion;
    ModelSettings models{};
    MatchOptions matches{};

    float zoom = 0.95f;
    uint32_t delay = 1;

    // What of a picture counts.
    uint32_t changeLimit = 211;  ///< pictures that change more begin another scene
    bool ignoresUnreliable = false;
    float mergeDistance = 2.5f / 1920;
    float strongShare = 2;  ///< per cent of all weights
    float coveredShare = 80;
    bool testsLoneModel = true;
    float loneStillLimit = 1.0f / 1920;
    float stillLimit = 0;  ///< below it the camera counts as still; 0: never
    bool hasSinglePath = true;
    float leastPathWeight = 0.01f;
    bool takesMean = false;

    // The smooth path.
    std::array<uint32_t, 4> windows{8, 16, 16, 16};  ///< frames
    uint32_t degree = 2;
    float fitErrorLimit = 0.05f;
    float keptShare = 1;
    uint32_t fitRounds = 813;
    bool usesWeights = true;

    // How far it is followed.
    bool adaptsStrength = true;
    float strengthUp = 0.05f;
    float strengthDown = 0.05f;
    float overshoot = 0.25f;
    uint32_t fadeFrames = 30;
    bool limitsCorrection = true;
    std::array<float, 4> limits{0.1f, 0.1f, 1, 1};
    float limitMargin = 0;

    bool reportsShake = false;
    float shakeSmoothing = 0.1f;
    float shakeLeak = 0.5f;
    std::array<float, 2> shakeRange{1, 12};
    bool writesCodes = false;
};

PathSettings ReadPathSettings(const FeatureSettings& features, PathSettings::Kind kind);

}  // namespace mmd
