#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Fences: tiny surfaces that commands reference so that the CPU can find out how far the GPU is. A fence is
/// busy as long as the GPU has the commands.
class SurfaceFences {
public:
    struct Fence {
        OwnedSurface surface;
        bool hasArrived = false;  ///< for users: the GPU is known to be done with the last commands
    };

    /// Returns a fence for the next commands: the one that was taken longest ago or, if it's busy, a new one.
    /// The last `unsent` ones aren't reused, as their commands weren't submitted yet. Null without memory.
    Fence* Take(GpuDevice& device, size_t unsent = 0) {
        if (fences_.size() > unsent && !IsBusy(fences_.front())) {
            std::ranges::rotate(fences_, fences_.begin() + 1);  // the first becomes the last
        } else {
            Fence fence;
            constexpr uint32_t kWidth = 256, kHeight = 1;  // bytes
            if (CreateSurface(device, fence.surface, kWidth, kHeight, SurfaceFormat::X8, kReadByCpu) !=
                Status::Ok)
                return nullptr;
            fences_.push_back(std::move(fence));
        }
        fences_.back().hasArrived = false;
        return &fences_.back();
    }
    /// All fences, in the order in which they were last taken.
    const std::vector<Fence>& All() const { return fences_; }

    /// Flags for a lock that only finds out whether a surface is busy.
    static constexpr uint32_t kBusyTest =
        VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    /// Whether the GPU still has commands that reference the fence. A lock that fails counts as busy.
    static bool IsBusy(const Fence& fence) {
        return SurfaceLock(*fence.surface, kBusyTest).Result() != Status::Ok;
    }

private:
    std::vector<Fence> fences_;
};

}  // namespace mmd
