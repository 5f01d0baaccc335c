#pragma once

#include <array>
#include <cstddef>
#include <list>
#include <mutex>
#include <optional>

#include "gpu/aligned_planes.h"
#include "gpu/command_scope.h"
#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "platform/sync.h"

namespace mmd {

/// Gives GPU programs linear copies of planes whose tiles they can't address. Of a picture in tiles, programs
/// can only read whole frames, in elements of the plane's own size. For other elements, the lines of one
/// field, or a plane as a buffer, they get a copy that is stored row by row, and that is copied back if they
/// write it:
///
///     LinearPlanes rows(device);
///     const HwSurface* const image = rows.Take(plane, HwFormat::R8, ImageAccess::Read);
///     ...  // a `CommandScope` that binds it and runs the program
///     rows.WriteBack();
///
/// The object holds the graphics lock as long as it lives.
class LinearPlanes {
public:
    explicit LinearPlanes(GpuDevice& device);
    LinearPlanes(LinearPlanes&&) = default;
    ~LinearPlanes();

    /// Whether programs can use the plane itself in elements of `format`, or as a buffer if that is `None`.
    static bool CanAddress(const HwSurface& plane, HwFormat format);

    /// Returns the plane itself if `CanAddress`, else a linear copy, or null without memory. Later calls for
    /// the plane return the same copy. With `ImageAccess::Write`, `WriteBack` writes it back.
    const HwSurface* Take(const HwSurface& plane, HwFormat format, ImageAccess access);
    /// For programs that take the plane as a buffer, and its pitch as an argument: the copy has that pitch.
    const HwSurface* TakeBuffer(const HwSurface& plane, ImageAccess access);
    /// Copies what programs wrote back to the planes, or fails if the host has lost commands in the meantime.
    Status WriteBack();

private:
    static constexpr size_t kPlanes = 3;

    struct Copy {
        VideoSurface* original = nullptr;  ///< not valid while `Pool` keeps the copy for reuse
        OwnedSurface rows{};               ///< the linear surface
        /// For each plane, whether the copy has it, and whether a program writes it.
        std::array<bool, kPlanes> has{}, isWritten{};
    };
    struct Pool;

    Copy* CopyOf(VideoSurface& surface);

    GpuDevice& device_;
    std::unique_lock<platform::Mutex> lock_;  ///< the graphics lock, which guards the device's `Pool`
    const CommandLossWatch watch_;            ///< whether commands were lost since the object was made
    std::list<Copy> copies_;
    /// Planes of copies for callers whose own plane ends earlier than the surface's.
    std::list<std::optional<HwSurface>> shortened_;
    AlignedPlanes pitched_;  ///< copies for `TakeBuffer` with the pitch of the original
};

}  // namespace mmd
