#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "gpu/video_surface.h"

namespace mmd {

/// Index of the record about a surface's current picture (`SurfaceBlobSet`). Its first bytes are flags, which
/// are set when the picture is written; video processors keep data of their own in the rest.
inline constexpr size_t kPictureBlob = 0, kPictureBlobBytes = 24;
enum PictureByte : size_t { kDecodedByte = 0, kBypassedByte = 1 };
/// Returns the record. It is all zeros until something sets a flag.
inline std::span<std::byte> PictureRecordOf(VideoSurface& surface) {
    SurfaceBlobSet& blobs = surface.Blobs();
    if (blobs.Blob(kPictureBlob).empty())
        blobs.SetBlob(kPictureBlob, std::array<std::byte, kPictureBlobBytes>{});
    return blobs.Blob(kPictureBlob);
}

/// Marks a surface whose pictures are composed into a frame. The composed frame gets the display's gamma, so
/// the picture itself must not.
inline constexpr size_t kComposedBlob = 3, kComposedBlobBytes = 12;
inline void MarkAsComposed(VideoSurface& surface) {
    surface.Blobs().SetBlob(kComposedBlob, std::array<std::byte, kComposedBlobBytes>{std::byte{1}});
}
inline bool IsComposed(VideoSurface& surface) { return !surface.Blobs().Blob(kComposedBlob).empty(); }

/// What the features that improve pictures have to know about one.
struct PictureFlags {
    explicit PictureFlags(VideoSurface& surface)
        : isDecoded(Has(surface, kDecodedByte)),
          isBypassed(Has(surface, kBypassedByte)),
          isProtected(surface.IsProtected()) {}

    bool isDecoded;  ///< the decode engine made it
    /// No feature may change it: the application has written it with the library's compute functions.
    bool isBypassed;
    bool isProtected;  ///< only features that work on protected surfaces may change it

private:
    static bool Has(VideoSurface& surface, PictureByte byte) {
        const auto data = surface.Blobs().Blob(kPictureBlob);
        return data.size() > byte && data[byte] != std::byte{};
    }
};

}  // namespace mmd
