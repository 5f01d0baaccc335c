#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

class VideoSurface;

/// A copy that the host has prepared, for `BlitModule::HostBltEx` to repeat. Only the host knows what the
/// values mean; each front end passes some of them back.
struct PreparedBlit {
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

/// Copies and fills surfaces, by GPU programs or by the host. Each front end has its own.
class BlitModule {
public:
    virtual ~BlitModule() = default;

    /// Copies a picture, and scales and converts it if needed: by GPU programs, or by the host where there is
    /// none for it.
    virtual Status Blit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                        const SurfaceRect& sourceRect) = 0;
    /// Fills by a GPU program. The host can't fill surfaces whose layout the library chose.
    virtual Status DrawFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) = 0;

    // These leave the work to the host.

    virtual Status HostBlt(VideoSurface& destination, VideoSurface& source,
                           const SurfaceRect& destinationRect, const SurfaceRect& sourceRect) = 0;
    virtual Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) = 0;
    virtual Status HostBltEx(const PreparedBlit& blit) = 0;
};

/// Fills with a packed colour: RGB as it is; for YUV, bits 16 to 23 are Y, 8 to 15 are U, and 0 to 7 are V.
Status FillSurface(VideoSurface& surface, uint32_t color);
Status FillSurfaceRect(VideoSurface& surface, const SurfaceRect& rect, uint32_t color);

}  // namespace mmd
