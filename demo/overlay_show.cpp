/*
 * Puts a picture on an overlay, moves the overlay, and adds a view of the display after each step
 * to the page. The views are composed here: a drawn desktop, with the plane that the simulated
 * host currently has copied over it. So each view must be taken before the next call changes the
 * overlay. A refusal at any step throws.
 */
#include "overlay_show.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "computer.h"
#include "mmd/overlay_records.h"
#include "simulator/player/video_encoder.h"

namespace {

constexpr int32_t kScreenWidth = 1920, kScreenHeight = 1080;

/// Returns what the display shows: a desktop, and the overlay if there is one.
Picture Photograph(sim::Dx9Device& device) {
    // The layout comes first, because it tells how many bytes the view needs.
    sim::SurfaceView screen{.layout = {sim::kXrgb8888, kScreenWidth, kScreenHeight}, .bytes = {}};
    std::vector<std::byte> pixels(screen.layout.Bytes());
    screen.bytes = pixels;
    // Squares of 60 fill the screen exactly, 32 by 18. They alternate because `x + y` grows by 60
    // from one to the next.
    for (int32_t y = 0; y < kScreenHeight; y += 60) {
        for (int32_t x = 0; x < kScreenWidth; x += 60)
            sim::Fill(screen, {x, y, x + 60, y + 60}, (x + y) % 120 != 0 ? 0x30506F : 0x35587A);
    }
    sim::Host& host = device.GetHost();
    const sim::Displays::Plane plane = host.displays.Get(device.GraphicsStream());
    // An overlay of 0 means that there is none, and the desktop stays bare.
    if (plane.overlay != 0) {
        const auto shown = host.allocations.ViewAllocation(plane.allocation);
        // Limits the copy to the screen on the right and at the bottom. One rectangle serves both
        // sides, so pixels keep their position.
        const mmd::HostRect seen{plane.where.left, plane.where.top, std::min(plane.where.right, kScreenWidth),
                                 std::min(plane.where.bottom, kScreenHeight)};
        sim::Copy(screen, seen, shown.value(), seen);
    }
    return TakePicture(screen);
}

void Expect(uint32_t result) {
    if (result != 0) throw std::runtime_error("the library refuses the overlay");
}

}  // namespace

void ShowOverlay(Page& page, const sim::Frame& picture) {
    Computer computer(sim::kChip130);
    sim::Dx9Device& device = computer.OpenDx9();
    const auto width = static_cast<int32_t>(picture.width), height = static_cast<int32_t>(picture.height);
    const sim::SurfaceHandle surface =
        device.CreateSurface({.width = picture.width, .height = picture.height, .use = sim::Use::Overlay});
    if (!surface) throw std::runtime_error("the library refuses a surface for overlays");
    sim::DrawFrame(device.View(surface), picture);

    mmd::HostCreateOverlayRequest create{.picture = {.resource = surface.resource,
                                                     .destination = {360, 270, 1560, 945},
                                                     .source = {0, 0, width, height}}};
    // The request also brings back the overlay's handle, which the calls below need.
    Expect(device.Call<mmd::DeviceEntry::CreateOverlay>(create));
    const Picture shown = Photograph(device);

    mmd::HostUpdateOverlayRequest move{.overlay = create.overlay, .picture = create.picture};
    // The same size of 1200 by 675, but 740 further right and 520 higher, so it reaches past the
    // top and right edges. The surface isn't drawn again.
    move.picture.destination = {1100, -250, 2300, 425};
    Expect(device.Call<mmd::DeviceEntry::UpdateOverlay>(move));
    page.Add({"overlay", "Overlay",
              "The display hardware shows the video over the desktop. It moves without being drawn again.",
              "CreateOverlay and UpdateOverlay"},
             {{"shown", shown}, {"moved", Photograph(device)}});

    // The overlay goes before the surface that it shows.
    mmd::HostDestroyOverlayRequest hide{create.overlay};
    Expect(device.Call<mmd::DeviceEntry::DestroyOverlay>(hide));
    device.DestroySurface(surface);
}
