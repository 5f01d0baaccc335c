#include "window_show.h"

#include <array>
#include <cstdio>
#include <stdexcept>
#include <vector>

#include "mmd/extension_records.h"
#include "picture_file.h"
#include "simulator/player/clip_player.h"
#include "words.h"

namespace {

namespace fs = std::filesystem;

constexpr int32_t kWindowWidth = 960, kWindowHeight = 640;
constexpr uint32_t kWindowFormat = 22, kTextFormat = 0x56555941;

class Window {
public:
    explicit Window(sim::Dx9Device& device)
        : device_(device),
          surface_(device.CreateSurface(
              {.width = kWindowWidth, .height = kWindowHeight, .format = kWindowFormat})),
          text_(device.CreateSurface({.width = 320, .height = 32, .format = kTextFormat})) {
        mmd::HostExtensionRequest request{.guid = &mmd::processor::kProgressive};
        Expect(device.Call<mmd::DeviceEntry::CreateExtensionDevice>(request));
        processor_ = request.extension;
        mmd::HostExtensionTarget target{processor_, surface_.resource, surface_.subresource};
        Expect(device.Call<mmd::DeviceEntry::ExtensionSetRenderTarget>(target));
        DrawText();
    }
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;
    ~Window() {
        device_.Call<mmd::DeviceEntry::DestroyExtensionDevice>(processor_);
        device_.DestroySurface(text_);
        device_.DestroySurface(surface_);
    }

    void Show(sim::SurfaceHandle picture, int32_t width, int32_t height, const std::array<int32_t, 4>& colors,
              const fs::path& path) {
        const int32_t shown = kWindowWidth * height / width, bar = (kWindowHeight - shown) / 2;
        const std::array samples{
            Sample(picture, {0, 0, width, height}, {0, bar, kWindowWidth, bar + shown},
                   mmd::HostSampleFormat::Progressive),
            Sample(text_, {0, 0, 320, 32}, {320, 540, 640, 572}, mmd::HostSampleFormat::Overlay)};
        mmd::HostExtensionBlit blt{.targetTime = time_, .extension = processor_};
        blt.target = {0, 0, kWindowWidth, kWindowHeight};
        blt.background = {0x8000, 0x8000, 0x1000, 0xFFFF};
        blt.colors = colors;
        blt.samples = samples.data();
        blt.sampleCount = static_cast<uint32_t>(samples.size());
        Expect(device_.Call<mmd::DeviceEntry::ExtensionExecute>(blt));
        WritePicture(path, device_.View(surface_));
        time_ += kDuration;
    }

private:
    static constexpr int64_t kDuration = 400'000;

    static void Expect(uint32_t result) {
        if (result != 0) throw std::runtime_error("the library refuses the video processor");
    }
    mmd::HostVideoSample Sample(sim::SurfaceHandle surface, const mmd::HostRect& from,
                                const mmd::HostRect& to, mmd::HostSampleFormat format) const {
        return {.startTime = time_,
                .endTime = time_ + kDuration,
                .format = static_cast<uint32_t>(format),
                .resource = surface.resource,
                .subresource = surface.subresource,
                .source = from,
                .destination = to};
    }
    /// White on a dark ground that the film shines through.
    void DrawText() {
        const sim::SurfaceView view = device_.View(text_);
        for (int32_t y = 0; y < 32; ++y) {
            const auto row = view.Row(0, static_cast<uint32_t>(y));
            for (int32_t x = 0; x < 320; ++x) {
                const bool isInk = IsInk("Where does he go so late?", 2, x - 11, y - 8);
                const std::array pixel{128, 128, isInk ? 235 : 16, isInk ? 255 : 110};
                for (size_t i = 0; i < 4; ++i) row[4 * static_cast<size_t>(x) + i] = std::byte(pixel[i]);
            }
        }
    }

    sim::Dx9Device& device_;
    const sim::SurfaceHandle surface_, text_;
    mmd::HostHandle processor_ = 0;
    int64_t time_ = kDuration;
};

}  // namespace

size_t ShowInWindow(sim::Dx9Device& device, const sim::Clip& film, const fs::path& folder) {
    fs::create_directories(folder);
    sim::ClipPlayer player(device, film);
    Window window(device);
    std::vector<sim::SurfaceHandle> decoded;
    size_t shown = 0;
    while (player.HasNext()) {
        decoded.push_back(player.NextTarget());
        if (player.DecodeNext() != 0) throw std::runtime_error("the library refuses a picture");
        for (; shown < film.order.size() && film.order[shown] < decoded.size(); ++shown) {
            const sim::Clip::Picture& picture = film.pictures[film.order[shown]];
            char name[32];
            std::snprintf(name, sizeof(name), "%02zu.png", shown);
            // Brighter, with more contrast, other hues and stronger colours.
            constexpr int32_t kOne = 65536;
            constexpr std::array kVivid{10 * kOne, kOne * 6 / 5, 30 * kOne, kOne * 3 / 2};
            const bool isLast = shown + 1 == film.order.size();
            window.Show(decoded[film.order[shown]], static_cast<int32_t>(picture.shownWidth),
                        static_cast<int32_t>(picture.shownHeight), isLast ? kVivid : std::array<int32_t, 4>{},
                        folder / name);
        }
    }
    return shown;
}
