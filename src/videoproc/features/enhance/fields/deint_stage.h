#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "capability/engine/deinterlacing.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/enhance/fields/field_window.h"
#include "videoproc/features/enhance/fields/five_field_deinterlacer.h"

namespace mmd {

/// Makes frames of fields. It keeps what moved in the last fields.
class DeintStage {
public:
    explicit DeintStage(GpuDevice& device) : device_(device), fiveFields_(device) {}

    /// The best mode up to `wanted` that the GPU has, and that knows the format and has its fields.
    DeintMode Choose(DeintMode wanted, const FieldWindow& window) const;
    /// Makes a frame of the present field, all of it or the part that `area` names.
    Status Deinterlace(DeintMode mode, VideoSurface& frame, const FieldWindow& window,
                       const std::optional<FieldArea>& area = {});
    /// Goes on to follow what moves while frames come about in another way.
    Status UpdateMotion(DeintMode mode, const FieldWindow& window);
    /// What moved before is no longer of interest.
    void Restart();

private:
    struct Maps {
        std::array<OwnedSurface, 3> surfaces;  ///< the newest first
        bool areOld = false;                   ///< what they hold is no longer of interest
    };

    Status RunPlanes(DeintMode mode, bool updatesOnly, VideoSurface* frame, const FieldWindow& window,
                     const std::optional<FieldArea>& area);
    /// Turns the ring for new fields: the oldest map will be the new one.
    Status PrepareMaps(Maps& maps, const HwSurface& plane, bool hasFields, bool isRepeated,
                       DeintPlanes& planes);

    GpuDevice& device_;
    FiveFieldDeinterlacer fiveFields_;
    std::array<Maps, 2> maps_;  ///< of luma and chroma
};

}  // namespace mmd
