#pragma once

#include "frontend/d3d11/decoder_output_view.h"
#include "mmd/dxx_processor_records.h"

namespace mmd {

/// The slices of a resource that a video processor reads or writes.
class ProcessorView final : public HostedObject {
public:
    template <typename Arguments>
    explicit ProcessorView(const Arguments& arguments)
        : resource_(FindPictures(arguments.resource)),
          slice_(arguments.slice),
          count_(arguments.count),
          frameTime_(FrameTimeOf(arguments.enumerator)) {}

    /// Null once the surface is gone, and for slices that don't exist.
    DxxVideoSurface* Surface(uint32_t next = 0) const {
        return resource_ ? resource_->Slice(slice_ + next) : nullptr;
    }
    uint32_t Count() const { return count_; }
    /// That of a frame, as the output's rate says; 0 if it says nothing. In units of 100 ns.
    int64_t FrameTime() const { return frameTime_; }

private:
    /// Null for what holds none.
    static DxxVideoSurface* FindPictures(const Ticket* place);
    static int64_t FrameTimeOf(const Ticket* enumerator);

    const Ref<DxxVideoSurface> resource_;
    const uint32_t slice_;
    const uint32_t count_;
    const int64_t frameTime_;
};

}  // namespace mmd
