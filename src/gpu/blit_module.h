#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

class VideoSurface;

/// A copy that the host makes on a context of its own. The host alone knows what the values mean, so the
/// library hands them on without a use for them. Each host takes its part.
struct CachedBlit {
    VideoSurface* destination = nullptr;
    VideoSurface* source = nullptr;
    uint64_t firstWord = 0;
    uint64_t secondWord = 0;
    uint32_t thirdWord = 0;
    struct Data {
        uint64_t reserved0 = 0;
        std::array<std::array<uint32_t, 16>, 3> blocks{};
    } data{};
};

/// Copies and fills surfaces.
class BlitModule {
public:
    virtual ~BlitModule() = default;

    /// A copy that may scale and convert: by programs of the GPU, or else by the host.
    virtual Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                        const SurfaceRect& sourceRect) = 0;
    /// By programs of the GPU alone, for surfaces that the library has laid out.
    virtual Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) = 0;

    // Through the host alone.

    virtual Status HostBlt(VideoSurface& destination, VideoSurface& source,
                           const SurfaceRect& destinationRect, const SurfaceRect& sourceRect) = 0;
    virtual Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) = 0;
    virtual Status HostBltEx(const CachedBlit& blit) = 0;
};

/// Fills with a packed colour: RGB as it is, for others Y in bits 16 to 23, U in 8 to 15 and V in 0 to 7.
Status FillSurface(VideoSurface& surface, uint32_t color);
Status FillSurfaceRect(VideoSurface& surface, const SurfaceRect& rect, uint32_t color);

}  // namespace mmd
