#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "programs/block_search.h"
#include "services/pooled_memory.h"
#include "videoproc/features/stabilize/frame_record.h"
#include "videoproc/features/stabilize/motion_models.h"
#include "videoproc/features/stabilize/path_settings.h"

namespace mmd {

/// What the motion search has found in the newest frame.
struct SearchedFrame {
    std::span<const programs::BlockVector> vectors;
    const programs::SearchLevel& level;  ///< in which the vectors were found
    float width = 0;                     ///< of the whole picture, in pixels
    bool restarts = false;               ///< the frame begins another video
    bool hasBorder = false;              ///< there are black bars on both sides
    uint32_t change = 0;                 ///< how much the scene has changed, 0 to 1023
};

/// Finds a camera's path by how a video's blocks move, smooths it, and computes how to move each frame there.
/// Blocks that move alike make up a model, which has one motion. Paths hold the motion of the last frames. By
/// the kind in `PathSettings`, `SmoothParts` or `SmoothShared` adds the models to paths, and smooths these.
class CameraPathEstimator {
public:
    /// Takes the next frame, and writes the corrections into `record`, whose borders the caller has set.
    void Estimate(const SearchedFrame& frame, const PathSettings& settings, StabilizationFrameRecord& record);

private:
    static constexpr size_t kMostFrames = 256;

    // Paths and states have the newest frame first, at index 0. A channel is one of the four numbers of
    // `CameraMotion`. `output` is the index of the frame that is shown now, some frames after it came.

    struct PathFrame {
        CameraMotion motion{};   ///< since the frame before
        float weight = 0;        ///< of the blocks that moved like this
        bool isPresent = false;  ///< false: the frame doesn't continue the path
    };
    using Path = std::vector<PathFrame>;
    struct FrameState {
        bool isStill = false;          ///< the camera doesn't move
        uint32_t fade = 0;             ///< frames for which stabilisation has faded out
        uint32_t strongModels = 0;     ///< moving parts with more than a small share of all blocks
        std::array<bool, 4> agrees{};  ///< by channel: all strong models move in the same direction
    };
    /// Consecutive frames of a path, by their index.
    struct Window {
        size_t start = 0;  ///< the newest frame
        size_t end = 0;    ///< after the oldest one

        bool Has(size_t frame) const { return frame >= start && frame < end; }
    };
    /// The position of a frame on the smooth path and on the real one.
    struct Smoothed {
        float smooth = 0, raw = 0;
    };

    // Both kinds of motion: keep the frames of paths, smooth them, and write the corrections.
    void Advance(size_t paths);
    void Restart();
    bool ContinuesScene(const SearchedFrame& frame) const;
    void Merge(MotionModels& models) const;
    Window FindWindow(const Path& path, size_t frame) const;
    float Sum(const Path& path, size_t channel, size_t newer, size_t older) const;
    Smoothed Smooth(const Path& path, size_t channel, const Window& window, size_t output) const;
    float Limit(float wanted, float raw, const Path& path, size_t channel, const Window& window,
                size_t output) const;
    void AdaptStrength(float& strength, bool isPresent, bool rises) const;
    void Correct(StabilizationFrameRecord& record, const Path& path, const Window& window,
                 const std::array<float, 4>& wanted, const FrameCorrection& details) const;

    // For `Kind::SeparateParts`.
    void SmoothParts(const SearchedFrame& frame, MotionModels& models, StabilizationFrameRecord& record);
    void AddSinglePath(const MotionModels& models, const std::array<bool, kMostModels>& isValid);
    void AddPaths(const MotionModels& models, const std::array<bool, kMostModels>& isValid);
    void MarkStillFrame(size_t paths);
    float Fade(bool hasBorders);
    size_t FindHeaviestPath(size_t paths, size_t output) const;
    Smoothed SmoothTogether(size_t paths, size_t main, size_t channel, size_t output);
    uint32_t PackParts(const MotionModels& models, float strength, float fade, float pathWeight) const;

    // For `Kind::SharedMotion`.
    void SmoothShared(const SearchedFrame& frame, MotionModels& models, StabilizationFrameRecord& record);
    void AddSharedPath(const MotionModels& models, bool isPresent);
    Window FindSharedWindow(const Path& path, size_t frame, size_t output) const;
    void DetectShake(const std::array<float, 2>& deviations, StabilizationFrameRecord& record);
    uint32_t PackFlags(const Path& path, size_t output, bool restarts) const;

    PathSettings settings_;
    PooledVector<BlockMatch> lastBlocks_;  ///< of the last frame
    float totalWeight_ = 0;                ///< of all blocks of the newest frame
    std::array<Path, kMostModels> paths_;  ///< of each part; or of the shared motion, and of the mean
    std::vector<FrameState> frames_;
    /// The last smooth position of each path, by channel. It stays while the camera doesn't move.
    std::array<std::array<float, 4>, kMostModels> lastSmooth_{};
    std::array<float, 4> strengths_{};  ///< by channel: how closely frames follow the smooth path
    std::array<PooledVector<float>, 2> deviations_;  ///< of up to ten frames from the smooth path, x and y
    float shakeRatio_ = 0;                           ///< the last ratio that `DetectShake` has found
};

}  // namespace mmd
