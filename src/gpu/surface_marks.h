#pragma once

#include <cstddef>

#include "gpu/video_surface.h"

namespace mmd {

/// What surfaces carry that matters to the features of video quality.
struct SurfaceMarks {
    explicit SurfaceMarks(VideoSurface& surface)
        : isDecoded(Has(surface, kStatus, 0)),
          isReady(Has(surface, kStatus, 1)),
          isInternetVideo(Has(surface, kOrigin, 0)),
          isRestricted(surface.GetStateFlagB()) {}

    bool isDecoded;        ///< by the decode engine
    bool isReady;          ///< a program of the application's made it, and it wants to be shown as it is
    bool isInternetVideo;  ///< it came from the network
    bool isRestricted;     ///< only basic features may work on it

private:
    static constexpr size_t kStatus = 0, kOrigin = 3;

    static bool Has(VideoSurface& surface, size_t blob, size_t byte) {
        const auto data = surface.Blobs().Blob(blob);
        return data.size() > byte && data[byte] != std::byte{};
    }
};

}  // namespace mmd
