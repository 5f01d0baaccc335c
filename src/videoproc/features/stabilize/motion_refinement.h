#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "programs/block_search.h"
#include "services/status.h"

namespace mmd {

struct RefinementSettings {
    /// Whether developers see one of the pictures between pixels in place of the film.
    enum class View : uint32_t { None, Right, Lower, Diagonal };

    bool isOn = false;
    bool makesHalves = true;
    bool makesDiagonal = true;
    bool movesVectors = true;
    uint32_t margin = 32;  ///< by which half pixels have to be better
    View view{};
};

/// A picture half a pixel further right, and below that half a pixel lower. The target has twice its height.
Status MakeHalfPixels(GpuDevice& device, const HwSurface& target, const HwSurface& luma);
/// From that the picture half a pixel further right and lower.
Status MakeDiagonalPixels(GpuDevice& device, const HwSurface& target, const HwSurface& halves);
struct HalfPixelPlanes {
    const HwSurface& vectors;
    const HwSurface& now;
    const HwSurface& before;
    const HwSurface& halves;
    const HwSurface& diagonal;
};
Status MoveToHalfPixels(GpuDevice& device, const HalfPixelPlanes& planes,
                        const std::array<uint32_t, 2>& blocks, const std::array<uint32_t, 2>& groupSize,
                        uint32_t margin);

/// Moves what blocks have found in full pictures to half pixels.
class MotionRefinement {
public:
    explicit MotionRefinement(GpuDevice& device) : device_(device) {}

    Status Run(const HwSurface& vectors, const HwSurface& now, const HwSurface& before,
               const programs::SearchLevel& level, const RefinementSettings& settings);

    /// Replaces a picture by one that `Run` has made.
    Status ShowIn(const HwSurface& picture, RefinementSettings::View view) const;

private:
    GpuDevice& device_;
    OwnedSurface halves_;  ///< half a pixel further right, and below that half a pixel lower
    OwnedSurface diagonal_;
};

struct BlockViewSettings {
    bool isOn = false;
    uint32_t mode = 2;
    uint32_t doubtful = 25;
    uint32_t lost = 40;
};

/// Shows developers which blocks of a small picture have found their place.
class BlockView {
public:
    explicit BlockView(GpuDevice& device) : device_(device) {}

    /// Draws a small picture with its blocks over the whole target.
    Status Draw(VideoSurface& target, const HwSurface& picture, const HwSurface& vectors,
                const programs::SearchLevel& level, const BlockViewSettings& settings);

private:
    GpuDevice& device_;
    OwnedSurface drawn_;
};

}  // namespace mmd
