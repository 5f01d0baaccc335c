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

/// What the search has found in the newest frame.
struct SearchedFrame {
    std::span<const programs::BlockVector> vectors;
    const programs::SearchLevel& level;
    float width = 0;  ///< of the whole picture
    bool restarts = false;
    bool hasBorder = false;  ///< a clear one
    bool hasAnyBorder = false;
    uint32_t change = 0;  ///< against the frame before, from 0 to 1023
};

/// Follows the path of a camera, makes it smooth, and tells how far the frames are away from it. Nothing here
/// needs the GPU.
class CameraPathEstimator {
public:
    /// The record tells the delay and the borders, and gets the rest.
    void Estimate(const SearchedFrame& frame, const PathSettings& settings, StabilizationFrameRecord& record);

private:
    static constexpr size_t kMostFrames = 256;

    // The newest frame comes first in all of them.
    struct PathFrame {
        CameraMotion motion{};
        float weight = 0;
        bool isPresent = false;
    };
    using Path = std::vector<PathFrame>;
    struct FrameState {
        bool isStill = false;
        uint32_t fade = 0;
        uint32_t strongModels = 0;
        std::array<bool, 4> agrees{};
    };
    struct Window {
        size_t start = 0;  ///< the newest frame
        size_t end = 0;

        bool Has(size_t frame) const { return frame >= start && frame < end; }
    };
    struct Smoothed {
        float smooth = 0;
        float raw = 0;
    };
    void Advance(size_t paths);
    void Restart();
    bool GoesOn(const SearchedFrame& frame) const;  ///< from the frame before: it shows the same scene
    void Merge(MotionModels& models) const;
    void AddSinglePath(const MotionModels& models, const std::array<bool, kMostModels>& isValid);
    void AddPaths(const MotionModels& models, const std::array<bool, kMostModels>& isValid);
    void AddSharedPath(const MotionModels& models, bool isPresent);
    void MarkStillFrame(size_t paths);

    void SmoothParts(const SearchedFrame& frame, MotionModels& models, StabilizationFrameRecord& record);
    void SmoothShared(const SearchedFrame& frame, MotionModels& models, StabilizationFrameRecord& record);
    float Fade(bool hasBorders);
    size_t FindHeaviestPath(size_t paths, size_t output) const;
    Smoothed SmoothTogether(size_t paths, size_t main, size_t channel, size_t output);
    void Correct(StabilizationFrameRecord& record, const Path& path, const Window& window,
                 const std::array<float, 4>& wanted, const FrameCorrection& notes) const;
    uint32_t DescribeParts(const MotionModels& models, float strength, float fade, float pathWeight) const;
    Window FindWindow(const Path& path, size_t frame) const;
    Window FindSharedWindow(const Path& path, size_t frame, size_t output) const;
    float Sum(const Path& path, size_t channel, size_t from, size_t to) const;
    Smoothed Smooth(const Path& path, size_t channel, const Window& window, size_t output) const;
    float Limit(float wanted, float raw, const Path& path, size_t channel, const Window& window,
                size_t output) const;
    void AdaptStrength(float& strength, bool isPresent, bool rises) const;
    void DetectShake(const std::array<float, 2>& deviations, StabilizationFrameRecord& record);
    uint32_t FindFlags(const Path& path, size_t output, bool restarts) const;

    PathSettings settings_;
    PooledVector<BlockMatch> lastBlocks_;
    float totalWeight_ = 0;
    std::array<Path, kMostModels> paths_;
    std::vector<FrameState> frames_;
    std::array<std::array<float, 4>, kMostModels> carried_{};  ///< for frames in which the camera is still
    std::array<float, 4> strengths_{};
    std::array<PooledVector<float>, 2> deviations_;
    float shakeRatio_ = 0;
};

}  // namespace mmd
