#pragma once

#include <array>
#include <optional>

#include "capability/engine/deinterlacing.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/enhance/fields/field_window.h"
#include "videoproc/features/enhance/fields/five_field_deinterlacer.h"

namespace mmd {

/// Deinterlaces the fields of a stream. Modes that adapt to motion keep maps of which pixels moved lately.
class DeintStage {
public:
    explicit DeintStage(GpuDevice& device) : device_(device), fiveFields_(device) {}

    /// Returns the best mode up to `wanted` for which the GPU has programs, the format is supported, and the
    /// neighbouring fields are there; `None` if there is no mode.
    DeintMode Choose(DeintMode wanted, const FieldWindow& window) const;
    /// Makes a frame of the present field, or of its part `area`. `mode` is one that `Choose` has returned.
    Status Deinterlace(DeintMode mode, VideoSurface& frame, const FieldWindow& window,
                       const std::optional<FieldArea>& area = {});
    /// Only updates the motion maps, for fields that aren't deinterlaced: the maps mustn't have a gap.
    Status UpdateMotion(DeintMode mode, const FieldWindow& window);
    /// Begins another stream: clears the motion maps.
    void Restart();

private:
    /// The motion maps of the last three fields.
    struct Maps {
        std::array<OwnedSurface, 3> surfaces;  ///< the newest first
        bool mustClear = false;                ///< before the next use, as they belong to another stream
    };

    Status RunPlanes(DeintMode mode, bool updatesOnly, VideoSurface* frame, const FieldWindow& window,
                     const std::optional<FieldArea>& area);
    Status PrepareMaps(Maps& maps, const HwSurface& plane, bool hasFields, bool isRepeated,
                       DeintPlanes& planes);

    GpuDevice& device_;
    FiveFieldDeinterlacer fiveFields_;
    std::array<Maps, 2> maps_;  ///< of luma and chroma
};

}  // namespace mmd
