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

/// Where the host keeps pictures in tiles, programs find elements of the plane's own size only, and only in
/// whole frames. Who wants to see bytes, pairs or every second line gets a copy that lies row by row:
///
///     LinearPlanes rows(device);
///     const HwSurface* const image = rows.Take(plane, HwFormat::R8, ImageAccess::Read);
///     ...  // a scope that binds it
///     rows.WriteBack();
class LinearPlanes {
public:
    explicit LinearPlanes(GpuDevice& device);
    LinearPlanes(LinearPlanes&&) = default;
    ~LinearPlanes();

    /// Whether programs that see elements of this format find them where they lie. `None`: they see memory.
    static bool IsSeen(const HwSurface& plane, HwFormat format);

    /// The plane itself if it can be seen so, else a copy of it, which then stands for it until the end. Null
    /// without memory for that.
    const HwSurface* Take(const HwSurface& plane, HwFormat format, ImageAccess access);
    /// The same for programs that see memory and are told the plane's pitch. Rows of tiles may be shorter or
    /// longer than the host makes others.
    const HwSurface* TakeMemory(const HwSurface& plane, ImageAccess access);
    /// Brings back what was written, unless the host has lost a part of the work.
    Status WriteBack();

private:
    static constexpr size_t kPlanes = 3;

    struct Copy {
        VideoSurface* original = nullptr;
        OwnedSurface rows{};
        std::array<bool, kPlanes> has{}, isWritten{};
    };
    struct Memory;

    Copy* CopyOf(VideoSurface& surface);

    GpuDevice& device_;
    std::unique_lock<platform::Mutex> turn_;  ///< all threads share what waits for later work
    const SequenceWatch watch_;
    std::list<Copy> copies_;
    std::list<std::optional<HwSurface>> parts_;  ///< that end before their planes
    AlignedPlanes pitched_;                      ///< copies of copies whose rows have another length
};

}  // namespace mmd
