#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/stabilize/motion_models.h"

namespace mmd {

class FeatureSettings;

/// How a camera's path is found and smoothed. Arrays of four are for the channels of `CameraMotion`: scale,
/// angle, across and down. Distances are in widths of the picture. Blocks that move alike make up a
/// model, whose weight is the sum of theirs.
struct PathSettings {
    /// Whether a picture's parts have a motion each, or all share the motion of the camera.
    enum class Kind : uint8_t { SeparateParts, SharedMotion };

    Kind kind = Kind::SharedMotion;
    ModelSettings models{};
    MatchOptions matches{};

    float zoom = 0.95f;  ///< the part of a frame that is shown, so that moved edges are hidden
    uint32_t delay = 1;  ///< frames by which output is delayed, to know where the camera goes

    // Which motion counts.
    uint32_t changeLimit = 211;          ///< change of brightness, up to 1023, that begins a scene
    bool ignoresUnreliable = false;      ///< ignores models that don't fit their blocks
    float mergeDistance = 2.5f / 1920;   ///< models that differ by less are merged
    float strongShare = 2;               ///< per cent of all weights that make a model strong
    float coveredShare = 80;             ///< per cent of all weights that a single path has to have
    bool testsLoneModel = true;          ///< ignores a single strong model that is nearly still
    float loneStillLimit = 1.0f / 1920;  ///< the motion below which that is so
    float stillLimit = 0;                ///< motion below which the camera counts as still; 0: it never does
    bool hasSinglePath = true;           ///< separate parts have one mean path, not one each
    float leastPathWeight = 0.01f;       ///< of paths that limit how far frames are moved
    bool takesMean = false;  ///< shared motion is the mean of all models, not what they have in common

    // The smooth path.
    std::array<uint32_t, 4> windows{8, 16, 16, 16};  ///< frames after which a position counts little
    uint32_t degree = 2;                             ///< of the polynomial, 0 to 2
    float fitErrorLimit = 0.05f;                     ///< positions that the fit misses by more are removed
    float keptShare = 1;  ///< the part of all weights that has to stay; 1: the path is fitted only once
    uint32_t mostRemoved = 813;  ///< the most positions that are removed; never reached, as paths have 256
    bool usesWeights = true;     ///< positions count by the weight of their blocks

    // How far the smooth path is followed.
    bool adaptsStrength = true;    ///< less while the parts of the picture move in different directions
    float strengthUp = 0.05f;      ///< for each frame
    float strengthDown = 0.05f;    ///< for each frame
    float overshoot = 0.25f;       ///< by which the strength may leave its range of 0 to 1
    uint32_t fadeFrames = 30;      ///< for which stabilisation fades out once there are black bars
    bool limitsCorrection = true;  ///< limits how far frames are moved, by the next two
    std::array<float, 4> limits{0.1f, 0.1f, 1, 1};
    float limitMargin = 0;  ///< beyond where the camera was in the frames around

    bool reportsShake = false;               ///< judges whether the camera shakes, by the next three
    float shakeSmoothing = 0.1f;             ///< of the moving average
    float shakeLeak = 0.5f;                  ///< what is left of a change with the next frame
    std::array<float, 2> shakeRange{1, 12};  ///< it shakes if the ratio of `DetectShake` is between
    bool writesCodes = false;                ///< writes what `DrawPathMeter` shows
};

PathSettings ReadPathSettings(const FeatureSettings& features, PathSettings::Kind kind);

}  // namespace mmd
