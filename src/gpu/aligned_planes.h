#pragma once

#include <cstdint>
#include <list>
#include <optional>

#include "gpu/command_scope.h"
#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"

namespace mmd {

class GpuDevice;

/// Gives GPU programs aligned copies of planes that they can't address as images. Image descriptors hold an
/// address divided by 256, but the third plane of YV12 and the bottom field of any picture may begin in
/// between. Programs read and write the copy; what they wrote is then copied back:
///
///     AlignedPlanes planes(device);
///     const HwSurface* const image = planes.Take(plane, ImageAccess::Write);
///     ...  // a `CommandScope` that binds it and runs the program
///     planes.WriteBack();
///
/// The caller holds the graphics lock as long as the object lives.
class AlignedPlanes {
public:
    explicit AlignedPlanes(GpuDevice& device) : device_(device) {}
    AlignedPlanes(AlignedPlanes&&) = default;
    ~AlignedPlanes() { Release(); }

    /// Whether the plane begins where an image descriptor can address it.
    static bool IsAligned(const HwSurface& plane);

    /// Returns the plane itself if it is aligned, else an aligned copy, or null if there is no memory for
    /// one. With `ImageAccess::Write`, `WriteBack` writes the copy back.
    const HwSurface* Take(const HwSurface& plane, ImageAccess access);
    /// Returns a plane whose rows are `pitch` elements apart: the same one or a copy, as in `Take`. For
    /// programs that read it as a buffer, and have the pitch among their arguments.
    const HwSurface* TakeWithPitch(const HwSurface& plane, uint32_t pitch, ImageAccess access);
    /// Copies what programs wrote back to the original planes, and releases the copies. If the host has lost
    /// some of this thread's commands, the copies may hold anything, and nothing more is written back.
    void WriteBack();

private:
    /// A plane's copy. While it is spare, only `memory` means something.
    struct Copy {
        const HwSurface* original = nullptr;  ///< the plane that it is a copy of
        OwnedSurface memory{};                ///< what the copy lies in; kept for the next copy of this size
        std::optional<HwSurface> plane{};     ///< describes `memory` as `original` is described
        bool isWritten = false;               ///< has to be copied back
    };
    struct Pool;

    const HwSurface* CopyOf(const HwSurface& plane, uint32_t pitch, ImageAccess access);
    void Fill(Copy& copy, const HwSurface& plane, uint32_t pitch) const;
    void Release();
    void Move(const HwSurface& from, const HwSurface& to, bool byLine) const;

    GpuDevice& device_;
    const CommandLossWatch watch_;  ///< tells whether commands were lost since the object was made
    std::list<Copy> copies_;
};

}  // namespace mmd
