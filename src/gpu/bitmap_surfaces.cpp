#include <array>
#include <cstring>
#include <optional>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "services/bitmap_head.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// A picture in a bitmap file: rows from the bottom up, each padded to a multiple of four bytes.
struct Bitmap {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pixelBytes = 0;  ///< 3 or 4: blue, green, red, perhaps alpha
    size_t rowBytes = 0;
    std::span<const std::byte> rows{};

    /// Finds the picture at the beginning of `file`. Empty if there is none, or in another form.
    static std::optional<Bitmap> Read(std::span<const std::byte> file);
    /// Writes the picture to a plane of ARGB8888. Pixels without alpha become opaque.
    void CopyTo(HwSurface& plane) const;
};

std::optional<Bitmap> Bitmap::Read(std::span<const std::byte> file) {
    constexpr int32_t kLargest = 16384;
    if (file.size() < BitmapHead::kHeaders) return {};
    const auto head = At<BitmapHead>(file, BitmapHead::kOffset);
    if ((head.bits != 24 && head.bits != 32) || head.compression != 0) return {};
    if (head.width <= 0 || head.height <= 0 || head.width > kLargest || head.height > kLargest) return {};

    Bitmap bitmap{.width = static_cast<uint32_t>(head.width),
                  .height = static_cast<uint32_t>(head.height),
                  .pixelBytes = head.bits / 8u};
    bitmap.rowBytes = (size_t{bitmap.width} * bitmap.pixelBytes + 3) / 4 * 4;
    const size_t bytes = bitmap.rowBytes * bitmap.height;
    if (file.size() - BitmapHead::kHeaders < bytes) return {};
    bitmap.rows = file.subspan(BitmapHead::kHeaders, bytes);
    return bitmap;
}

void Bitmap::CopyTo(HwSurface& plane) const {
    const size_t pitch = size_t{plane.GetPitchInFormat(HwFormat::R8G8B8A8)} * 4;
    for (uint32_t row = 0; row < height; ++row) {
        const std::byte* source = &rows[(height - 1 - row) * rowBytes];
        std::byte* destination = plane.cpuAddress + row * pitch;
        for (uint32_t column = 0; column < width; ++column) {
            std::array<std::byte, 4> pixel{{{}, {}, {}, std::byte{255}}};
            std::memcpy(pixel.data(), source, pixelBytes);
            std::memcpy(destination, pixel.data(), sizeof(pixel));
            source += pixelBytes;
            destination += sizeof(pixel);
        }
    }
}

}  // namespace

/// Makes a surface of each of the four bitmap files that follow each other in `data`: a logo in four sizes,
/// which `LogoOverlay` draws onto stabilised videos. Returns `NotSupported` if one is damaged.
Status LoadBitmapSurfaces(GpuDevice& device, std::span<OwnedSurface, 4> surfaces,
                          std::span<const std::byte> data) {
    for (OwnedSurface& surface : surfaces) {
        const std::optional<Bitmap> bitmap = Bitmap::Read(data);
        if (!bitmap) return Status::NotSupported;
        const Status status = CreateSurface(device, surface, bitmap->width, bitmap->height,
                                            SurfaceFormat::ARGB8888, kWrittenByCpu);
        if (status != Status::Ok) return status;
        const SurfaceLock lock(*surface);
        if (lock.Result() != Status::Ok) return lock.Result();
        bitmap->CopyTo(*surface->MainPlane());
        data = data.subspan(BitmapHead::kHeaders + bitmap->rows.size());
    }
    return Status::Ok;
}

}  // namespace mmd
