#pragma once

#include "frontend/d3d11/decoder_output_view.h"

namespace mmd {

/// Slices of a resource that a video processor reads or writes.
class ProcessorView final : public HostedObject {
public:
    template <typename Arguments>
    explicit ProcessorView(const Arguments& arguments)
        : resource_(FindPictures(arguments.resource)),
          slice_(arguments.slice),
          count_(arguments.count),
          frameTime_(FrameTimeOf(arguments.enumerator)) {}

    /// The slice `next` after the first one. Null if the resource has ended, or has no such slice.
    DxxVideoSurface* Surface(uint32_t next = 0) const {
        return resource_ ? resource_->Slice(slice_ + next) : nullptr;
    }
    /// Number of slices: 2 for stereo outputs.
    uint32_t Count() const { return count_; }
    /// Duration of an output frame, in units of 100 ns; 0 if the application hasn't said it.
    int64_t FrameTime() const { return frameTime_; }

private:
    /// The resource at `place`; null if it holds no pictures, but a decoder's input.
    static DxxVideoSurface* FindPictures(const Ticket* place);
    static int64_t FrameTimeOf(const Ticket* enumerator);

    const Ref<DxxVideoSurface> resource_;
    const uint32_t slice_;
    const uint32_t count_;
    const int64_t frameTime_;
};

}  // namespace mmd
