#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/device/stream_process.h"

namespace mmd {

/// The field of a picture that is due.
struct FieldTime {
    bool isOdd = false;
    int64_t start = 0;  ///< of the whole picture
    int64_t end = 0;
};

/// Makes frames of a video that is handed over picture by picture. Keeps the one before, which the host may
/// overwrite.
class FieldFrames {
public:
    explicit FieldFrames(MmdDeviceBase& device) : device_(device), process_(device) {}

    /// Puts a frame in the place of the picture. It lasts until the next one.
    Status Replace(VideoSurface*& picture, const FieldTime& shown);
    void Release();

private:
    struct Kept {
        OwnedSurface surface;
        int64_t start = 0;
        int64_t end = 0;
    };

    Status Keep(VideoSurface& picture, const FieldTime& shown);
    bool HasPrevious(const VideoSurface& picture) const;

    MmdDeviceBase& device_;
    StreamProcess process_;
    std::array<Kept, 2> kept_;  ///< copies of the present picture and of the one before
};

}  // namespace mmd
