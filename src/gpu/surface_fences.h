#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Tiny surfaces that tell where work is: each piece of work names one, which is busy while the GPU has it.
class SurfaceFences {
public:
    struct Fence {
        OwnedSurface surface;
        bool hasArrived = false;  ///< known of the last work that names it
    };

    /// For the next work: the mark that was taken longest ago or, where that is still busy, another one. The
    /// `unsent` last ones stay as they are. Null without memory.
    Fence* Take(GpuDevice& device, size_t unsent = 0) {
        if (fences_.size() > unsent && !IsBusy(fences_.front())) {
            std::ranges::rotate(fences_, fences_.begin() + 1);
        } else {
            Fence fence;
            if (CreateSurface(device, fence.surface, 256, 1, SurfaceFormat::X8, kReadByCpu) != Status::Ok)
                return nullptr;
            fences_.push_back(std::move(fence));
        }
        fences_.back().hasArrived = false;
        return &fences_.back();
    }
    /// All of them, in the order in which they were taken.
    const std::vector<Fence>& All() const { return fences_; }

    static constexpr uint32_t kAsks =
        VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    static bool IsBusy(const Fence& fence) {
        return SurfaceLock(*fence.surface, kAsks).Result() != Status::Ok;
    }

private:
    std::vector<Fence> fences_;
};

}  // namespace mmd
