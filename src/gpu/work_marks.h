#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Tiny surfaces that tell where work is: each piece of work names one, which is busy while the GPU has it.
class WorkMarks {
public:
    struct Mark {
        OwnedSurface surface;
        bool hasArrived = false;  ///< known of the last work that names it
    };

    /// For the next work: the mark that was taken longest ago or, where that is still busy, another one. The
    /// `unsent` last ones stay as they are. Null without memory.
    Mark* Take(GpuDevice& device, size_t unsent = 0) {
        if (marks_.size() > unsent && !IsBusy(marks_.front())) {
            std::ranges::rotate(marks_, marks_.begin() + 1);
        } else {
            Mark mark;
            if (CreateSurface(device, mark.surface, 256, 1, SurfaceFormat::X8, kReadByCpu) != Status::Ok)
                return nullptr;
            marks_.push_back(std::move(mark));
        }
        marks_.back().hasArrived = false;
        return &marks_.back();
    }
    /// All of them, in the order in which they were taken.
    const std::vector<Mark>& All() const { return marks_; }

    static constexpr uint32_t kAsks =
        VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    static bool IsBusy(const Mark& mark) { return SurfaceLock(*mark.surface, kAsks).Result() != Status::Ok; }

private:
    std::vector<Mark> marks_;
};

}  // namespace mmd
