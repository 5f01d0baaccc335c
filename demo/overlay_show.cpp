#include "overlay_show.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <vector>

#include "mmd/overlay_records.h"
#include "picture_file.h"

namespace {

constexpr int32_t kScreenWidth = 1920, kScreenHeight = 1080;
constexpr uint32_t kPictureWidth = 320, kPictureHeight = 180;

using Colour = std::function<uint32_t(uint32_t x, uint32_t y)>;

void Paint(const sim::SurfaceView& surface, const Colour& colour) {
    for (uint32_t y = 0; y < surface.layout.height; ++y) {
        const auto row = surface.Row(0, y);
        for (uint32_t x = 0; x < surface.layout.width; ++x) {
            const uint32_t pixel = colour(x, y);
            std::memcpy(&row[x * sizeof(pixel)], &pixel, sizeof(pixel));
        }
    }
}

/// A desktop with whatever is shown over it.
void Photograph(sim::Dx9Device& device, const std::filesystem::path& path) {
    sim::SurfaceView screen{.layout = {sim::kXrgb8888, kScreenWidth, kScreenHeight}, .bytes = {}};
    std::vector<std::byte> pixels(screen.layout.Bytes());
    screen.bytes = pixels;
    Paint(screen, [](uint32_t x, uint32_t y) { return (x / 60 + y / 60) % 2 ? 0x30506F : 0x35587A; });
    sim::Host& host = device.GetHost();
    const sim::Displays::Plane plane = host.displays.Get(device.GraphicsStream());
    if (plane.overlay != 0) {
        const auto shown = host.allocations.ViewAllocation(plane.allocation);
        sim::Copy(screen, plane.where, shown.value(), plane.where);
    }
    WritePicture(path, screen);
}

void Expect(uint32_t result) {
    if (result != 0) throw std::runtime_error("the library refuses the overlay");
}

}  // namespace

void ShowOverlay(sim::Dx9Device& device, const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kPictureWidth,
                                                             .height = kPictureHeight,
                                                             .format = sim::kXrgb8888,
                                                             .use = sim::Use::Overlay});
    if (!picture) throw std::runtime_error("the library refuses a surface for overlays");
    const auto paint = [&](uint32_t number) {
        Paint(device.View(picture), [number](uint32_t x, uint32_t y) {
            const bool isBall = (x - 60 * number) * (x - 60 * number) + (y - 90) * (y - 90) < 900;
            return isBall ? 0xFFC020
                          : 0x400000 + (x * 255 / kPictureWidth) * 0x100 + y * 255 / kPictureHeight;
        });
    };

    paint(1);
    mmd::HostCreateOverlayRequest create{.picture = {.resource = picture.resource,
                                                     .destination = {400, 300, 1360, 840},
                                                     .source = {0, 0, kPictureWidth, kPictureHeight}}};
    Expect(device.Call<mmd::DeviceEntry::CreateOverlay>(create));
    Photograph(device, folder / "1_shown.png");

    paint(3);
    mmd::HostFlipOverlayRequest flip{.overlay = create.overlay, .resource = picture.resource};
    Expect(device.Call<mmd::DeviceEntry::FlipOverlay>(flip));
    Photograph(device, folder / "2_next_picture.png");

    mmd::HostUpdateOverlayRequest move{.overlay = create.overlay, .picture = create.picture};
    move.picture.destination = {1300, -200, 2260, 340};
    Expect(device.Call<mmd::DeviceEntry::UpdateOverlay>(move));
    Photograph(device, folder / "3_over_the_edge.png");

    mmd::HostDestroyOverlayRequest hide{create.overlay};
    Expect(device.Call<mmd::DeviceEntry::DestroyOverlay>(hide));
    Photograph(device, folder / "4_hidden.png");
    device.DestroySurface(picture);
}
