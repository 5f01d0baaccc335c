/*
 * Renders two entries for the demo page by playing one landscape frame through simulated video
 * players. The first entry composes two surfaces in one blit: the film, and a subtitle whose
 * pixels are computed here with their own alpha. The second shows the same frame twice on another
 * player and changes only the colour controls between the two pictures.
 */
#include "window_show.h"

#include <array>

#include "computer.h"
#include "player.h"
#include "simulator/player/video_encoder.h"
#include "words.h"

namespace {

/// Draws white text on a translucent dark background, in AYUV: V, U, Y and alpha of each pixel.
void DrawSubtitle(const sim::SurfaceView& view) {
    for (uint32_t y = 0; y < view.layout.height; ++y) {
        const auto row = view.Row(0, y);
        for (uint32_t x = 0; x < view.layout.width; ++x) {
            // The offsets centre the text: 28 letters of 6 dots at 2 pixels make 336 x 16, which
            // leaves 12 pixels at each side and 8 above and below in 360 x 32. In the margins left
            // and above, the signed coordinates turn negative, which IsInk answers with false.
            const bool isInk = IsInk("Do you want some bread, too?", 2, static_cast<int32_t>(x) - 12,
                                     static_cast<int32_t>(y) - 8);
            // Chroma 128 is neutral, so only luma tells ink (235) from background (16). Alpha 110
            // of 255 lets more than half of the film through.
            const std::array pixel{128, 128, isInk ? 235 : 16, isInk ? 255 : 110};
            for (size_t i = 0; i < pixel.size(); ++i) row[4 * size_t{x} + i] = std::byte(pixel[i]);
        }
    }
}

}  // namespace

void ShowWindow(Page& page, const sim::Frame& landscape) {
    Computer computer(sim::kChip130);
    sim::Dx9Device& device = computer.OpenDx9();
    {
        constexpr Player::Size kWindow{800, 520}, kText{360, 32};
        Player player(device, mmd::processor::kProgressive, kWindow);
        const sim::SurfaceHandle film = device.CreateSurface({.width = 640, .height = 360}),
                                 text = device.CreateSurface(
                                     {.width = kText.width, .height = kText.height, .format = sim::kAyuv});
        sim::DrawFrame(device.View(film), landscape);
        DrawSubtitle(device.View(text));
        // `size` becomes the source rectangle, so it has to fit the surface that is passed with
        // it.
        const auto sample = [](sim::SurfaceHandle surface, Player::Size size, const mmd::HostRect& place,
                               mmd::HostSampleFormat format) {
            return mmd::HostVideoSample{.format = static_cast<uint32_t>(format),
                                        .resource = surface.resource,
                                        .subresource = surface.subresource,
                                        .source = size.Whole(),
                                        .destination = place};
        };
        // The film fills 800 x 450 of the 800 x 520 window, which leaves bars of 35 rows above and
        // below. The subtitle keeps its size, 360 x 32, and ends 18 rows above the film's lower
        // edge.
        std::array samples{
            sample(film, Player::kUsual, {0, 35, 800, 485}, mmd::HostSampleFormat::Progressive),
            sample(text, kText, {220, 435, 580, 467}, mmd::HostSampleFormat::Overlay)};
        player.Show(samples);
        page.Add({"window", "Video in a window", "Scaled, with black bars and a subtitle.",
                  "A blit of a Direct3D 9 video processor"},
                 {{"", TakePicture(player.Window())}});
    }
    constexpr int32_t kOne = 65536;
    Player player(device);
    player.Show(landscape);
    // This has to come before the second Show, which draws into the same player's window.
    const Picture before = TakePicture(player.Window());
    // Saturation is the value that is lowered: 65536 / 4 = 16384, a quarter of kOne.
    player.Show(landscape, {0, kOne, 0, kOne / 4});
    page.Add({"colours", "Colour controls",
              "Saturation is turned down here. There are controls for brightness, contrast and hue, too.",
              "Colors in the blit"},
             {{"before", before}, {"after", TakePicture(player.Window())}});
}
