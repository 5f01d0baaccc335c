#include "overlay_show.h"

#include <stdexcept>
#include <vector>

#include "mmd/overlay_records.h"
#include "picture_file.h"

namespace {

constexpr int32_t kScreenWidth = 1920, kScreenHeight = 1080;

/// Luma, then both kinds of chroma in turns.
void Upload(const sim::Frame& frame, const sim::SurfaceView& surface) {
    for (uint32_t y = 0; y < frame.height; ++y) {
        const auto luma = surface.Row(0, y), chroma = surface.Row(1, y / 2);
        for (uint32_t x = 0; x < frame.width; ++x) {
            luma[x] = std::byte(frame.planes[0][y * frame.width + x]);
            const size_t pair = y / 2 * (frame.width / 2) + x / 2;
            chroma[x] = std::byte(frame.planes[1 + x % 2][pair]);
        }
    }
}

/// A desktop with whatever is shown over it.
void Photograph(sim::Dx9Device& device, const std::filesystem::path& path) {
    sim::SurfaceView screen{.layout = {sim::kXrgb8888, kScreenWidth, kScreenHeight}, .bytes = {}};
    std::vector<std::byte> pixels(screen.layout.Bytes());
    screen.bytes = pixels;
    for (int32_t y = 0; y < kScreenHeight; y += 60) {
        for (int32_t x = 0; x < kScreenWidth; x += 60)
            sim::Fill(screen, {x, y, x + 60, y + 60}, (x + y) % 120 != 0 ? 0x30506F : 0x35587A);
    }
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

void ShowOverlay(sim::Dx9Device& device, std::span<const sim::Frame> film,
                 const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    const auto width = static_cast<int32_t>(film[0].width), height = static_cast<int32_t>(film[0].height);
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = film[0].width, .height = film[0].height, .use = sim::Use::Overlay});
    if (!picture) throw std::runtime_error("the library refuses a surface for overlays");

    Upload(film.front(), device.View(picture));
    mmd::HostCreateOverlayRequest create{.picture = {.resource = picture.resource,
                                                     .destination = {400, 300, 1360, 840},
                                                     .source = {0, 0, width, height}}};
    Expect(device.Call<mmd::DeviceEntry::CreateOverlay>(create));
    Photograph(device, folder / "1_shown.png");

    Upload(film.back(), device.View(picture));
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
