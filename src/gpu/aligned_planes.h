#pragma once

#include <cstdint>
#include <list>
#include <optional>

#include "gpu/command_scope.h"
#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"

namespace mmd {

class GpuDevice;

/// Programs find images at multiples of 256 bytes only. Where chroma has a plane for each colour, the last
/// one may begin between two, and so may every second line. Such planes are read and written elsewhere:
///
///     AlignedPlanes planes(device);
///     const HwSurface* const image = planes.Take(plane, ImageAccess::Write);
///     ...  // a scope that binds it
///     planes.GiveBack();
///
/// Who has one holds the graphics lock.
class AlignedPlanes {
public:
    explicit AlignedPlanes(GpuDevice& device) : device_(device) {}
    AlignedPlanes(AlignedPlanes&&) = default;
    ~AlignedPlanes() { Release(); }

    static bool IsAligned(const HwSurface& plane);

    /// The plane itself if it is aligned, else a copy of it. Null without memory for that.
    const HwSurface* Take(const HwSurface& plane, ImageAccess access);
    /// The same for programs that see memory, whose rows have to be so many elements apart.
    const HwSurface* TakeWithPitch(const HwSurface& plane, uint32_t pitch, ImageAccess access);
    /// Brings back what was written, unless the host has lost a part of the work: the copies may then hold
    /// something else.
    void GiveBack();

private:
    struct Copy {
        const HwSurface* original = nullptr;
        OwnedSurface memory{};
        std::optional<HwSurface> plane{};
        bool isWritten = false;
    };
    struct Memory;

    const HwSurface* CopyOf(const HwSurface& plane, uint32_t pitch, ImageAccess access);
    void Release();
    void Move(const HwSurface& from, const HwSurface& to, bool byLine) const;

    GpuDevice& device_;
    const SequenceWatch watch_;
    std::list<Copy> copies_;
};

}  // namespace mmd
