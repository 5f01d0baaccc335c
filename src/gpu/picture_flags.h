#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "gpu/video_surface.h"

namespace mmd {

/// The record that goes with a surface's picture. Whoever writes the picture marks it in the first bytes;
/// video processors keep more behind them.
inline constexpr size_t kPictureBlob = 0;
enum PictureByte : size_t { kDecodedByte = 0, kBypassedByte = 1 };
/// All zeros until somebody marks the picture.
inline std::span<std::byte> PictureRecordOf(VideoSurface& surface) {
    SurfaceBlobSet& blobs = surface.Blobs();
    if (blobs.Blob(kPictureBlob).empty()) blobs.SetBlob(kPictureBlob, std::array<std::byte, 24>{});
    return blobs.Blob(kPictureBlob);
}

/// The surface's pictures are on their way into a composed frame, which gives them the display's gamma.
inline constexpr size_t kComposedBlob = 3;
inline void MarkAsComposed(VideoSurface& surface) {
    surface.Blobs().SetBlob(kComposedBlob, std::array<std::byte, 12>{std::byte{1}});
}
inline bool IsComposed(VideoSurface& surface) { return !surface.Blobs().Blob(kComposedBlob).empty(); }

/// What surfaces carry that matters to the features of video quality.
struct PictureFlags {
    explicit PictureFlags(VideoSurface& surface)
        : isDecoded(Has(surface, kDecodedByte)),
          isBypassed(Has(surface, kBypassedByte)),
          isProtected(surface.IsProtected()) {}

    bool isDecoded;    ///< by the decode engine
    bool isBypassed;   ///< a program of the application's made it, and it wants to be shown as it is
    bool isProtected;  ///< only basic features may work on it

private:
    static bool Has(VideoSurface& surface, PictureByte byte) {
        const auto data = surface.Blobs().Blob(kPictureBlob);
        return data.size() > byte && data[byte] != std::byte{};
    }
};

}  // namespace mmd
