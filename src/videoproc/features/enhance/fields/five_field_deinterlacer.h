#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/fields/field_window.h"

namespace mmd {

// The steps of the work. Programs for larger pictures are others.

bool NeedsLargeProgram(const HwSurface& field);
/// The field's lines into a frame, and into a copy of it; their means between them.
Status SpreadField(GpuDevice& device, const HwSurface& field, const HwSurface& frame, const HwSurface& copy,
                   bool isOdd, bool isLarge);
/// Adds to 32 counts how much two fields differ.
Status CountFieldChanges(GpuDevice& device, const HwSurface& field, const HwSurface& later,
                         const HwSurface& counts, bool isOdd);
struct LumaJoin {
    std::array<const HwSurface*, 5> fields;  ///< the present one, the two before, the two after
    const HwSurface& copy;
    const HwSurface& motion;  ///< a byte for four pixels
    const HwSurface& frame;
    const HwSurface& lastHistory;
    const HwSurface& history;
    const HwSurface& counts;
};
/// The mode's lowest bit: the field is odd; the fourth: there is no history yet.
Status JoinLuma(GpuDevice& device, const LumaJoin& planes, uint32_t mode, bool isLarge);
struct ChromaJoin {
    const HwSurface& field;
    const HwSurface& previous;
    const HwSurface& next;
    const HwSurface& motion;
    const HwSurface& frame;
};
Status JoinChroma(GpuDevice& device, const ChromaJoin& planes, uint32_t motionPitch, bool isOdd);

/// Makes frames of fields with two neighbours on each side, and remembers what moved. For pictures with
/// chroma in pairs.
class FiveFieldDeinterlacer {
public:
    explicit FiveFieldDeinterlacer(GpuDevice& device) : device_(device) {}

    /// The fields next to the present one have to be there.
    bool Knows(const FieldWindow& window) const;
    Status Deinterlace(VideoSurface& frame, const FieldWindow& window);
    void Restart();

private:
    struct Field;

    Status Prepare(const HwSurface& luma, uint32_t pitch);
    Status MakeLuma(const Field& field);
    Status MakeChroma(const Field& field) const;

    GpuDevice& device_;
    OwnedSurface spread_;  ///< the frame as the present field alone would make it
    OwnedSurface motion_;  ///< a byte for four pixels
    OwnedSurface statistics_;
    std::array<std::array<OwnedSurface, 2>, 2>
        history_;                     ///< for each parity: what moved last, and what moves
    std::array<uint32_t, 3> size_{};  ///< of the fields, and the frame's pitch
    uint32_t frames_ = 0;
    bool isOld_ = false;  ///< what the history holds is no longer of interest
};

}  // namespace mmd
