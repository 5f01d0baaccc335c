#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "gpu/surface_bed.h"

namespace mmd::bitmap_surfaces_test {
namespace {

// Offsets in a bitmap file, in bytes.
constexpr size_t kWidth = 18, kHeight = 22, kBitsPerPixel = 28, kCompression = 30, kPixels = 54;

/// A bitmap file whose pixel in column x of row y, counted from the top, is {x, y, 7, 9}. With 24 bits for
/// each pixel, the 9 is missing. Files with a compression other than 0 aren't supported.
std::vector<std::byte> MakeBitmap(int32_t width, int32_t height, uint16_t bits, uint16_t compression = 0) {
    // Rows are padded to four bytes, and the lowest one comes first.
    const size_t rowBytes = (static_cast<size_t>(width) * bits / 8 + 3) / 4 * 4;
    std::vector<std::byte> file(kPixels + rowBytes * static_cast<size_t>(height));
    std::memcpy(&file[kWidth], &width, 4);
    std::memcpy(&file[kHeight], &height, 4);
    std::memcpy(&file[kBitsPerPixel], &bits, 2);
    std::memcpy(&file[kCompression], &compression, 2);
    for (int32_t y = 0; y < height; ++y) {
        std::byte* row = &file[kPixels + rowBytes * static_cast<size_t>(height - 1 - y)];
        for (int32_t x = 0; x < width; ++x, row += bits / 8) {
            const std::array pixel{std::byte(x), std::byte(y), std::byte{7}, std::byte{9}};
            std::memcpy(row, pixel.data(), bits / 8);
        }
    }
    return file;
}

/// One file after the other. The library loads four surfaces from such data.
std::vector<std::byte> Join(std::initializer_list<std::vector<std::byte>> files) {
    std::vector<std::byte> joined;
    for (const auto& file : files) joined.insert(joined.end(), file.begin(), file.end());
    return joined;
}

TEST(BitmapSurfaces, ContainThePixelsOfTheirFiles) {
    // The surfaces have alpha, 255 unless the file has 32 bits for each pixel.
    SurfaceBed bed;
    std::array<OwnedSurface, 4> surfaces;
    const auto files =
        Join({MakeBitmap(5, 3, 24), MakeBitmap(4, 2, 32), MakeBitmap(70, 1, 24), MakeBitmap(1, 5, 24)});
    ASSERT_EQ(LoadBitmapSurfaces(bed.device, surfaces, files), Status::Ok);
    for (const OwnedSurface& surface : surfaces) {
        const sim::SurfaceView view = bed.dx9.View(bed.HandleOf(*surface));
        const bool hasAlpha = surface->GetWidth() == 4;  // the second file, which has 32 bits
        for (uint32_t y = 0; y < surface->GetHeight(); ++y) {
            for (uint32_t x = 0; x < surface->GetWidth(); ++x) {
                uint32_t pixel = 0;
                std::memcpy(&pixel, &view.Row(0, y)[4 * x], 4);
                EXPECT_EQ(pixel, x | y << 8 | 7 << 16 | (hasAlpha ? 9u : 255u) << 24);
            }
        }
    }
}

TEST(BitmapSurfaces, CannotBeLoadedFromDamagedOrUnsupportedFiles) {
    SurfaceBed bed;
    const std::vector<std::byte> good = MakeBitmap(5, 3, 24);
    std::vector<std::byte> upsideDown = good;
    const int32_t height = -3;
    std::memcpy(&upsideDown[kHeight], &height, 4);
    std::vector<std::byte> endsEarly = Join({good, good, good, good});
    endsEarly.pop_back();
    // Only three files instead of four, a truncated one, 16 bits for each pixel, a compressed file, a
    // negative height (the highest row comes first), and no data.
    for (const auto& data :
         {Join({good, good, good}), endsEarly, Join({MakeBitmap(5, 3, 16), good, good, good}),
          Join({good, MakeBitmap(5, 3, 24, 1), good, good}), Join({upsideDown, good, good, good}),
          std::vector<std::byte>{}}) {
        std::array<OwnedSurface, 4> surfaces;
        EXPECT_EQ(LoadBitmapSurfaces(bed.device, surfaces, data), Status::NotSupported);
    }
}

}  // namespace
}  // namespace mmd::bitmap_surfaces_test
