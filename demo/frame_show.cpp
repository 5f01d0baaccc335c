/*
 * Has the video processor of Direct3D 11 compose and convert frames on simulated GPUs, and puts
 * the results on the page. In each case a StreamComposer gets the states of its streams first,
 * then blits their inputs into a surface that is read back as a picture. The composed frame and
 * the HDR conversion share one device. The frame rate conversion runs on a computer of its own for
 * each setting, and its frames are averaged along the path of a moving car.
 */
#include "frame_show.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

#include "computer.h"
#include "simulator/host/surface_layout.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_encoder.h"
#include "words.h"

namespace {

using Table = sim::StreamComposer::Table;

constexpr uint32_t kFrameWidth = 1280, kFrameHeight = 720;

void CheckFrame(uint32_t result) {
    if (result != 0) throw std::runtime_error("the library refuses a frame");
}

/// Copies the frame into a new surface.
sim::SurfaceHandle Upload(sim::Dx11Device& device, const sim::Frame& frame) {
    const sim::SurfaceHandle surface =
        device.CreateSurface({.width = frame.width, .height = frame.height, .format = sim::kNv12});
    sim::DrawFrame(device.View(surface), frame);
    return surface;
}

/// Draws yellow text on a translucent dark background.
void DrawWords(const sim::SurfaceView& plane, uint32_t width, uint32_t height) {
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            // The offsets leave a margin of 38 pixels on the left and 16 above. The coordinates
            // are signed, as they are negative inside that margin.
            const bool isInk = IsInk("Four streams in one picture", 4, static_cast<int32_t>(x) - 38,
                                     static_cast<int32_t>(y) - 16);
            const uint32_t alpha = isInk ? 255 : 200;
            // The bytes lie in memory as blue, green, red and alpha, so 120, 240, 255 is yellow.
            const std::array<uint32_t, 4> pixel{isInk ? 120u : 20u, isInk ? 240u : 20u, isInk ? 255u : 20u,
                                                alpha};
            for (size_t i = 0; i < pixel.size(); ++i) plane.Row(0, y)[4 * x + i] = std::byte(pixel[i]);
        }
}

/// The PQ transfer function (SMPTE ST 2084): luminance in nits to a value from 0 to 1.
double CodeOf(double nits) {
    // The curve ends at 10,000 nits: the power is then 1, and the result is 19.6875 / 19.6875 = 1.
    // The input must not be negative, as the exponent is a fraction.
    const double power = std::pow(nits / 10000, 0.1593017578125);
    return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
}

/// Draws the landscape as HDR10 video, in P010, with the luminance of a summer day: white has up to 2,000
/// nits.
void DrawBrightly(const sim::SurfaceView& video, const Picture& landscape) {
    const uint32_t width = landscape.width;
    for (uint32_t y = 0; y < landscape.height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            const uint8_t* const pixel = &landscape.colors[3 * (size_t{y} * width + x)];
            std::array<double, 3> light;  // red, green and blue
            // The picture stores blue first, hence the reversed index. The power of 2.2 turns its
            // values into linear light, which the scaling and the change of primaries below need.
            for (size_t i = 0; i < 3; ++i) light[i] = std::pow(pixel[2 - i] / 255.0, 2.2);
            // The brightest component sets the scale. The fourth power lifts only highlights:
            // white gets 2,000 nits, while a component of 0.5 gets a scale of about 266 and so
            // ends near 133 nits.
            const double most = *std::ranges::max_element(light), nits = 150 + 1850 * std::pow(most, 4);
            const auto& [r, g, b] = light;
            // Convert from BT.709 to BT.2020 primaries.
            const double red = CodeOf(nits * (0.627 * r + 0.329 * g + 0.043 * b)),
                         green = CodeOf(nits * (0.069 * r + 0.920 * g + 0.011 * b)),
                         blue = CodeOf(nits * (0.016 * r + 0.088 * g + 0.896 * b));
            // Luma is the weighted sum of the values after the transfer function, not of the
            // light, as usual for BT.2020 video.
            const double luma = 0.2627 * red + 0.678 * green + 0.0593 * blue;
            const auto put = [](std::span<std::byte> row, size_t index, double code) {
                // P010 keeps its 10 bits at the top of a 16-bit word, low byte first. White, 940,
                // becomes 0xEB00 and is stored as 00 EB.
                const auto value = static_cast<uint32_t>(std::lround(code)) << 6;
                row[2 * index] = std::byte(value);
                row[2 * index + 1] = std::byte(value >> 8);
            };
            // Limited range: luma goes from 64 to 940, and chroma spreads around 512. The divisors
            // below are twice one minus the weight of blue or red in luma, which keeps chroma
            // within half a unit on either side.
            put(video.Row(0, y), x, 64 + 876 * luma);
            // One pixel of each 2 x 2 group supplies the chroma. As x is even here, it is also the
            // index of the first chroma value in the interleaved row, with the second next to it.
            if (y % 2 != 0 || x % 2 != 0) continue;
            put(video.Row(1, y / 2), x, 512 + 896 * (blue - luma) / 1.8814);
            put(video.Row(1, y / 2), x + 1, 512 + 896 * (red - luma) / 1.4746);
        }
}

/// Composes a frame of two films, a rotated one and a subtitle.
void ShowStreams(Page& page, sim::Dx11Device& device, const sim::Frame& landscape,
                 std::span<const sim::Frame> film) {
    sim::StreamComposer composer(device, {.inputWidth = landscape.width,
                                          .inputHeight = landscape.height,
                                          .outputWidth = kFrameWidth,
                                          .outputHeight = kFrameHeight});
    const sim::SurfaceHandle screen = device.CreateSurface(
                                 {.width = kFrameWidth, .height = kFrameHeight, .format = sim::kArgb8888}),
                             words =
                                 device.CreateSurface({.width = 720, .height = 60, .format = sim::kArgb8888});
    DrawWords(device.View(words), 720, 60);

    // Edges are left, top, right and bottom. The place for the text is 720 x 60, the size of its
    // surface, so it isn't scaled. The upright one is taller than wide because its stream is
    // turned by a quarter.
    constexpr mmd::HostRect kMain{0, 0, kFrameWidth, kFrameHeight}, kCorner{880, 40, 1240, 243},
        kUpright{40, 90, 240, 446}, kBelow{280, 620, 1000, 680};
    constexpr uint32_t kQuarter = 1;
    // The stream numbers must match the order of the inputs passed to Blit below: the landscape,
    // the first and the last picture of the film, then the text.
    for (const auto& [stream, place] :
         {std::pair{0u, &kMain}, std::pair{1u, &kCorner}, std::pair{2u, &kUpright}, std::pair{3u, &kBelow}})
        composer.Set(&Table::SetDestinationRect, stream, 1, place);
    composer.Set(&Table::SetAlpha, 1u, 1, 0.75f);
    composer.Set(&Table::SetAlpha, 3u, 1, 1.0f);  // each pixel's own alpha holds
    composer.Set(&Table::SetRotation, 2u, 1, kQuarter);
    CheckFrame(composer.Blit(
        composer.Output(screen),
        {composer.Input(Upload(device, landscape)), composer.Input(Upload(device, film.front())),
         composer.Input(Upload(device, film.back())), composer.Input(words)}));
    page.Add({"streams", "Composition",
              "A full-size video, a translucent one, a rotated one, and a subtitle with a dark background, "
              "in one frame.",
              "A frame of Direct3D 11 with four streams"},
             {{"", TakePicture(device.View(screen))}});
}

/// Shows HDR video on an SDR display, first without telling the library that it is HDR.
void ShowBrightLight(Page& page, sim::Dx11Device& device, const Picture& landscape) {
    constexpr uint32_t kPlain = 0, kBright = 13, kHdr10 = 1;  // DXGI: RGB, BT.2020 PQ; metadata type
    const uint32_t width = landscape.width, height = landscape.height;
    sim::StreamComposer composer(device, {.inputWidth = width, .inputHeight = height});
    const sim::SurfaceHandle screen = device.CreateSurface(
                                 {.width = width, .height = height, .format = sim::kArgb8888}),
                             video = device.CreateSurface(
                                 {.width = width, .height = height, .format = sim::kP010});
    DrawBrightly(device.View(video), landscape);
    const mmd::Ticket *const output = composer.Output(screen), *const input = composer.Input(video);
    composer.Set(&Table::SetOutputColorSpace, kPlain);
    CheckFrame(composer.Blit(output, {input}));
    // The picture has to be taken now, since the next blit draws into the same surface.
    const Picture before = TakePicture(device.View(screen));

    // Matches the brightest white that DrawBrightly produces. The other fields are left zero or at
    // their defaults.
    const mmd::DxxLightData light{.mostLuminance = 2000};
    composer.Set(&Table::SetColorSpace, 0u, kBright);
    composer.Set(&Table::SetLightData, 0u, kHdr10, static_cast<uint32_t>(sizeof(light)),
                 static_cast<const void*>(&light));
    CheckFrame(composer.Blit(output, {input}));
    page.Add({"bright", "HDR on an SDR display",
              "This video reaches 2,000 nits. Shown without conversion, it looks grey.",
              "SetColorSpace and SetLightData"},
             {{"before", before}, {"after", TakePicture(device.View(screen))}});
}

/// Plays `film` at twice its frame rate, and returns what eyes see that follow the car: the average of
/// several frames, cropped to the car's position. `isSmooth`: with interpolated frames.
Picture PlayTwiceAsFast(std::span<const sim::Frame> film, bool isSmooth) {
    // The film is read up to the picture (first + 8 - 1) / 2, so at least 12 pictures are needed
    // with interpolation and 10 without.
    constexpr uint32_t kTwice = 2, kShown = 8;
    constexpr mmd::HostRect kCar{74, 246, 254, 348};
    constexpr int32_t kSpeed = 9;               // pixels from one of the film's pictures to the next
    const uint32_t first = isSmooth ? 16 : 12;  // interpolation starts two pictures of the film later
    Computer computer(sim::kChip130, {{"FrameRateConv_ENABLE_DEF", isSmooth ? "1" : "0"}});
    sim::Dx11Device& device = computer.OpenDx11();
    const uint32_t width = film[0].width, height = film[0].height;
    sim::StreamComposer composer(device, {.inputWidth = width, .inputHeight = height}, kTwice);
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = width, .height = height, .format = sim::kArgb8888});
    // The input lives outside the loop because odd frames show the one set by the even frame
    // before them.
    const mmd::Ticket *const output = composer.Output(screen), *input = nullptr;
    composer.Set(&Table::SetAutoProcessing, 0u, 1);
    Exposure seen;
    for (uint32_t frame = 0; frame < first + kShown; ++frame) {
        if (frame % 2 == 0) input = composer.Input(Upload(device, film[frame / 2]));
        const mmd::DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame, .input = input};
        CheckFrame(composer.Blit(output, std::span(&stream, 1), frame));
        if (frame < first) continue;
        // The crop follows the car by half its speed with each frame, rounded down: 0, 4, 9, 13
        // pixels and so on. A car that is drawn at its right place stays still in the crop and so
        // stays sharp in the average.
        const int32_t way = static_cast<int32_t>(frame - first) * kSpeed / static_cast<int32_t>(kTwice);
        seen.Add(Cut(TakePicture(device.View(screen)),
                     {kCar.left + way, kCar.top, kCar.right + way, kCar.bottom}));
    }
    return seen.Develop();
}

}  // namespace

// The film must not be empty, as its first and last pictures are composed.
void ShowFrames(Page& page, std::span<const sim::Frame> film, const sim::Frame& landscape) {
    Computer computer(sim::kChip130);
    sim::Dx11Device& device = computer.OpenDx11();
    ShowStreams(page, device, landscape, film);
    ShowBrightLight(page, device, TakePicture(landscape));
}

// Each call opens a new computer, so the two runs share no state and differ in the setting, and in
// the frames that are averaged.
void ShowSmoothness(Page& page, std::span<const sim::Frame> film) {
    page.Add(
        {"smooth", "Frame rate conversion",
         "What an eye sees that follows the car: the average of eight frames. At a low frame rate the car "
         "judders, so it is blurred. Interpolated frames keep it in place.",
         "FrameRateConv_ENABLE_DEF = 1"},
        {{"before", PlayTwiceAsFast(film, false)}, {"after", PlayTwiceAsFast(film, true)}});
}
