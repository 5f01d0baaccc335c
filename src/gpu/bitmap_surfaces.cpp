#include <array>
#include <cstring>
#include <optional>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// A picture of a bitmap file: rows from the bottom up, each filled to a multiple of four bytes.
struct Bitmap {
    static constexpr size_t kHeaders = 54;

    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pixelBytes = 0;
    size_t rowBytes = 0;
    std::span<const std::byte> rows{};

    /// Empty for what has no such picture at its beginning.
    static std::optional<Bitmap> Read(std::span<const std::byte> file);
    void CopyTo(HwSurface& plane) const;
};

std::optional<Bitmap> Bitmap::Read(std::span<const std::byte> file) {
    constexpr int32_t kLargest = 16384;
    if (file.size() < kHeaders) return {};
    const auto width = At<int32_t>(file, 18);
    const auto height = At<int32_t>(file, 22);
    const auto bits = At<uint16_t>(file, 28);
    const auto compression = At<uint16_t>(file, 30);
    if ((bits != 24 && bits != 32) || compression != 0) return {};
    if (width <= 0 || height <= 0 || width > kLargest || height > kLargest) return {};

    Bitmap bitmap{.width = static_cast<uint32_t>(width),
                  .height = static_cast<uint32_t>(height),
                  .pixelBytes = bits / 8u};
    bitmap.rowBytes = (size_t{bitmap.width} * bitmap.pixelBytes + 3) / 4 * 4;
    const size_t bytes = bitmap.rowBytes * bitmap.height;
    if (file.size() - kHeaders < bytes) return {};
    bitmap.rows = file.subspan(kHeaders, bytes);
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

/// `NotSupported` for files that are damaged.
Status LoadBitmapSurfaces(GpuDevice& device, std::span<OwnedSurface, 4> surfaces,
                          std::span<const std::byte> data) {
    for (OwnedSurface& surface : surfaces) {
        const std::optional<Bitmap> bitmap = Bitmap::Read(data);
        if (!bitmap) return Status::NotSupported;
        const Status status = CreateSurface(device, surface, bitmap->width, bitmap->height,
                                            SurfaceFormat::ARGB8888, {.heapType = HeapType::Dynamic});
        if (status != Status::Ok) return status;
        const SurfaceLock lock(*surface);
        if (lock.Result() != Status::Ok) return lock.Result();
        bitmap->CopyTo(*surface->MainPlane());
        data = data.subspan(Bitmap::kHeaders + bitmap->rows.size());
    }
    return Status::Ok;
}

}  // namespace mmd
