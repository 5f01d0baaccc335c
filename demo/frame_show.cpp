#include "frame_show.h"

#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "picture_file.h"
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

sim::SurfaceHandle Upload(sim::Dx11Device& device, const sim::Frame& frame) {
    const sim::SurfaceHandle surface =
        device.CreateSurface({.width = frame.width, .height = frame.height, .format = sim::kNv12});
    sim::DrawFrame(device.View(surface), frame);
    return surface;
}

void DrawWords(const sim::SurfaceView& plane, uint32_t width, uint32_t height) {
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            const bool isInk = IsInk("Four streams in one picture", 4, static_cast<int32_t>(x) - 38,
                                     static_cast<int32_t>(y) - 16);
            const uint32_t alpha = isInk ? 255 : 110;
            const std::array<uint32_t, 4> pixel{isInk ? 120u : 20u, isInk ? 240u : 20u, isInk ? 255u : 20u,
                                                alpha};
            for (size_t i = 0; i < pixel.size(); ++i)
                plane.Row(0, y)[4 * x + i] = std::byte(pixel[i] * alpha / 255);
        }
}

/// The code of light in the curve of bright video, from 0 to 1.
double CodeOf(double nits) {
    const double power = std::pow(nits / 10000, 0.1593017578125);
    return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
}

/// Bands of grey and of the strongest colours, from darkness on the left to 4,000 nits on the right.
void DrawLight(const sim::SurfaceView& video, uint32_t width, uint32_t height) {
    constexpr std::array<std::array<double, 3>, 6> kBands{
        {{1, 1, 1}, {1, 0.1, 0.1}, {0.1, 1, 0.1}, {0.1, 0.1, 1}, {1, 1, 0.1}, {1, 0.6, 0.4}}};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            const double nits = 4000 * std::pow(10, -4.5 * (1 - double(x) / (width - 1)));
            const auto& band = kBands[y * kBands.size() / height];
            const double red = CodeOf(nits * band[0]), green = CodeOf(nits * band[1]),
                         blue = CodeOf(nits * band[2]);
            const double luma = 0.2627 * red + 0.678 * green + 0.0593 * blue;
            const auto put = [](std::span<std::byte> row, size_t index, double code) {
                const auto value = static_cast<uint32_t>(std::lround(code)) << 6;
                row[2 * index] = std::byte(value);
                row[2 * index + 1] = std::byte(value >> 8);
            };
            put(video.Row(0, y), x, 64 + 876 * luma);
            if (y % 2 != 0 || x % 2 != 0) continue;
            put(video.Row(1, y / 2), x, 512 + 896 * (blue - luma) / 1.8814);
            put(video.Row(1, y / 2), x + 1, 512 + 896 * (red - luma) / 1.4746);
        }
}

}  // namespace

void ShowComposition(sim::Dx11Device& device, const std::vector<sim::Frame>& film,
                     const std::filesystem::path& folder) {
    const auto width = static_cast<int32_t>(film[0].width), height = static_cast<int32_t>(film[0].height);
    sim::StreamComposer composer(device, {.inputWidth = film[0].width,
                                          .inputHeight = film[0].height,
                                          .outputWidth = kFrameWidth,
                                          .outputHeight = kFrameHeight});
    const sim::SurfaceHandle screen = device.CreateSurface(
                                 {.width = kFrameWidth, .height = kFrameHeight, .format = sim::kArgb8888}),
                             words =
                                 device.CreateSurface({.width = 720, .height = 60, .format = sim::kArgb8888});
    DrawWords(device.View(words), 720, 60);

    const int32_t shown = static_cast<int32_t>(kFrameHeight) * width / height;
    const int32_t left = (static_cast<int32_t>(kFrameWidth) - shown) / 2;
    const mmd::HostRect main{left, 0, left + shown, kFrameHeight}, corner{880, 40, 1240, 240},
        upright{40, 90, 240, 450}, below{280, 620, 1000, 680}, part{0, 0, width / 2, height / 2};
    constexpr float kNight[]{0.05f, 0.08f, 0.2f, 1};
    constexpr uint32_t kQuarter = 1;
    composer.Set(&Table::SetBackground, 0, kNight);
    for (const auto& [stream, place] :
         {std::pair{0u, &main}, std::pair{1u, &corner}, std::pair{2u, &upright}, std::pair{3u, &below}})
        composer.Set(&Table::SetDestinationRect, stream, 1, place);
    composer.Set(&Table::SetSourceRect, 1u, 1, &part);
    composer.Set(&Table::SetAlpha, 1u, 1, 0.75f);
    composer.Set(&Table::SetAlpha, 3u, 1, 1.0f);  // shows what lies below it
    composer.Set(&Table::SetRotation, 2u, 1, kQuarter);
    CheckFrame(composer.Blit(
        composer.Output(screen),
        {composer.Input(Upload(device, film.front())), composer.Input(Upload(device, film[film.size() / 2])),
         composer.Input(Upload(device, film.back())), composer.Input(words)}));
    WritePicture(folder / "streams.png", device.View(screen));
}

void ShowBrightLight(sim::Dx11Device& device, const std::filesystem::path& folder) {
    constexpr uint32_t kPlain = 0, kBright = 13, kHdr10 = 1;
    sim::StreamComposer composer(device, {.inputWidth = kFrameWidth, .inputHeight = kFrameHeight});
    const sim::SurfaceHandle screen = device.CreateSurface(
                                 {.width = kFrameWidth, .height = kFrameHeight, .format = sim::kArgb8888}),
                             video = device.CreateSurface(
                                 {.width = kFrameWidth, .height = kFrameHeight, .format = sim::kP010});
    DrawLight(device.View(video), kFrameWidth, kFrameHeight);
    const mmd::Ticket *const output = composer.Output(screen), *const input = composer.Input(video);
    composer.Set(&Table::SetOutputColorSpace, kPlain);
    CheckFrame(composer.Blit(output, {input}));
    WritePicture(folder / "bright_light_as_plain.png", device.View(screen));

    const mmd::DxxLightData light{.mostLuminance = 4000};
    composer.Set(&Table::SetColorSpace, 0u, kBright);
    composer.Set(&Table::SetLightData, 0u, kHdr10, static_cast<uint32_t>(sizeof(light)),
                 static_cast<const void*>(&light));
    CheckFrame(composer.Blit(output, {input}));
    WritePicture(folder / "bright_light.png", device.View(screen));
}

void ShowSmoothFilm(sim::Dx11Device& device, const std::vector<sim::Frame>& film,
                    const std::filesystem::path& folder) {
    constexpr uint32_t kTwice = 2;
    const uint32_t width = film[0].width, height = film[0].height;
    sim::StreamComposer composer(device, {.inputWidth = width, .inputHeight = height}, kTwice);
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = width, .height = height, .format = sim::kArgb8888});
    const mmd::Ticket *const output = composer.Output(screen), *input = nullptr;
    composer.Set(&Table::SetAutoProcessing, 0u, 1);
    for (uint32_t frame = 0; frame < 2 * film.size(); ++frame) {
        if (frame % 2 == 0) input = composer.Input(Upload(device, film[frame / 2]));
        const mmd::DxxProcessorStream stream{.isEnabled = 1, .outputIndex = frame, .input = input};
        CheckFrame(composer.Blit(output, std::span(&stream, 1), frame));
        char name[32];
        std::snprintf(name, sizeof(name), "smooth_%02u.png", frame);
        WritePicture(folder / name, device.View(screen));
    }
}
