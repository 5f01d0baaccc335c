#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhance/fields/field_window.h"

namespace mmd {

// The passes of the work. Luma has other programs for larger pictures, up to full HD but not beyond.

/// Whether the frame of this luma field needs the programs for larger pictures.
bool NeedsLargeProgram(const HwSurface& field);
/// Makes a frame of only this field, in `frame` and `copy`: missing lines are the mean of their neighbours.
Status SpreadField(GpuDevice& device, const HwSurface& field, const HwSurface& frame, const HwSurface& copy,
                   bool isOdd, bool isLarge);
/// Adds the pixels of two fields to 32 counts, by how much they differ.
Status CountFieldChanges(GpuDevice& device, const HwSurface& field, const HwSurface& later,
                         const HwSurface& counts, bool isOdd);
struct LumaJoin {
    std::array<const HwSurface*, 5> fields;  ///< the present one, the two before, the two after
    const HwSurface& copy;                   ///< from `SpreadField`
    const HwSurface& motion;                 ///< gets a byte for four pixels: whether these move
    const HwSurface& frame;                  ///< gets the missing lines
    const HwSurface& lastHistory;            ///< what moved in the last field with the same lines
    const HwSurface& history;                ///< gets the same for the present field
    const HwSurface& counts;                 ///< from `CountFieldChanges`
};
/// Makes the missing lines of luma: from the neighbouring fields where nothing moves, else from
/// `planes.copy`. `mode` has the bits 1 for a field with the odd lines, and 8 while there is no history.
Status JoinLuma(GpuDevice& device, const LumaJoin& planes, uint32_t mode, bool isLarge);
struct ChromaJoin {
    const HwSurface& field;  ///< the present one
    const HwSurface& previous;
    const HwSurface& next;
    const HwSurface& motion;  ///< from `JoinLuma`
    const HwSurface& frame;
};
/// Makes a frame of chroma, by the motion of luma. `motionPitch` is that of `planes.motion` in bytes.
Status JoinChroma(GpuDevice& device, const ChromaJoin& planes, uint32_t motionPitch, bool isOdd);

/// Deinterlaces NV12 video by the two fields before and after the present one, and by earlier motion.
class FiveFieldDeinterlacer {
public:
    explicit FiveFieldDeinterlacer(GpuDevice& device) : device_(device) {}

    /// Whether the GPU has the programs, and the window has the fields next to the present one.
    bool Knows(const FieldWindow& window) const;
    Status Deinterlace(VideoSurface& frame, const FieldWindow& window);
    void Restart();

private:
    struct Field;

    Status Prepare(const HwSurface& luma, uint32_t pitch);
    Status MakeLuma(const Field& field);
    Status MakeChroma(const Field& field) const;

    GpuDevice& device_;
    OwnedSurface spread_;      ///< `LumaJoin::copy`
    OwnedSurface motion_;      ///< `LumaJoin::motion`
    OwnedSurface statistics_;  ///< `LumaJoin::counts`
    /// `LumaJoin::lastHistory` and `history`, first for fields with the even lines, then for the others.
    std::array<std::array<OwnedSurface, 2>, 2> history_;
    std::array<uint32_t, 3> size_{};  ///< width and height of the fields, and pitch of the frame
    uint32_t frames_ = 0;             ///< of the stream so far
    bool mustClearHistory_ = false;   ///< it belongs to another stream
};

}  // namespace mmd
