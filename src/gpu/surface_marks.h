#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "gpu/video_surface.h"

namespace mmd {

/// The record that goes with a surface's picture. Whoever writes the picture marks it in the first bytes;
/// video processors keep more behind them.
inline constexpr size_t kPictureBlob = 0;
enum PictureByte : size_t { kDecodedByte = 0, kReadyByte = 1 };
/// All zeros until somebody marks the picture.
inline std::span<std::byte> PictureRecordOf(VideoSurface& surface) {
    SurfaceBlobSet& blobs = surface.Blobs();
    if (blobs.Blob(kPictureBlob).empty()) blobs.SetBlob(kPictureBlob, std::array<std::byte, 24>{});
    return blobs.Blob(kPictureBlob);
}

/// Tells what a surface's picture is used for. The first byte is 0 for nothing in particular.
inline constexpr size_t kUseBlob = 3;
/// The picture is on its way into a composed frame, which gives it the display's gamma.
inline void MarkAsComposed(VideoSurface& surface) {
    surface.Blobs().SetBlob(kUseBlob, std::array<std::byte, 12>{std::byte{1}});
}

/// What surfaces carry that matters to the features of video quality.
struct SurfaceMarks {
    explicit SurfaceMarks(VideoSurface& surface)
        : isDecoded(Has(surface, kPictureBlob, kDecodedByte)),
          isReady(Has(surface, kPictureBlob, kReadyByte)),
          isInternetVideo(Has(surface, kUseBlob, 0)),
          isProtected(surface.IsProtected()) {}

    bool isDecoded;        ///< by the decode engine
    bool isReady;          ///< a program of the application's made it, and it wants to be shown as it is
    bool isInternetVideo;  ///< it came from the network
    bool isProtected;      ///< only basic features may work on it

private:
    static bool Has(VideoSurface& surface, size_t blob, size_t byte) {
        const auto data = surface.Blobs().Blob(blob);
        return data.size() > byte && data[byte] != std::byte{};
    }
};

}  // namespace mmd
