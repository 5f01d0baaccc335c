// A shaking film as applications show it.

#include <gtest/gtest.h>
#include <map>
#include <memory>

#include "mmd/dxx_processor_records.h"
#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "videoproc/features/stabilise/shaky_film.h"

namespace mmd::steady_player_test {
namespace {

// Both windows must have four bytes for each pixel, because FindShown steps through a row by 4 *
// x.
constexpr uint32_t kWidth = 480, kHeight = 272, kWindow = 22;
// The hosts' calls return no record with the zoom, so the search in the window relies on this
// fixed value.
constexpr float kZoom = 0.95f;

using Places = std::vector<ShakyFilm::Place>;

// Fills a picture with luma at full height and interleaved chroma at half height. The film's place
// is added to each position, so the wall seems to move the opposite way when the camera moves.
void Paint(const sim::SurfaceView& view, const ShakyFilm& film, int frame) {
    const ShakyFilm::Place place = film.At(frame);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            view.Row(0, y)[x] = std::byte(
                int(ShakyFilm::Wall(static_cast<float>(x) + place.x, static_cast<float>(y) + place.y)));
    // 128 is chroma without colour. This makes the window grey, which FindShown needs as it reads
    // a single byte of each pixel.
    for (uint32_t y = 0; y < kHeight / 2; ++y) std::ranges::fill(view.Row(1, y), std::byte{128});
}

/// The place that a window shows; grey has the same value in each byte.
ShakyFilm::Place FindShown(const sim::SurfaceView& window, const ShakyFilm::Place& near) {
    const auto luma = [&](uint32_t x, uint32_t y) {
        // Turns full-range grey back into studio-range luma, the scale in which Paint wrote the
        // wall: 0 becomes 16, and 255 becomes 235.
        return 16 + static_cast<float>(std::to_integer<int>(window.Row(0, y)[4 * x + 1])) * 219 / 255;
    };
    return ShakyFilm::Find(kWidth, kHeight, luma, kZoom, near);
}

// Both players start from this description. Their own calls never ask for stabilisation, so the
// setting has to be in place before a device is opened.
sim::HostDescription Computer(const sim::Chip& chip) {
    return {.chip = chip, .settings = {{"CmMode_CameraShake", "2"}}};
}

/// An application that uses a video processor of Direct3D 9.
struct Dx9Player {
    // The extension must be created first, since the render target and each later blit refer to
    // the handle that this call returns in the request.
    explicit Dx9Player(const sim::Chip& chip) : bed(Computer(chip)) {
        HostExtensionRequest request{.guid = &processor::kProgressive};
        EXPECT_EQ(dx9.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
        window = dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = kWindow});
        HostExtensionTarget target{request.extension, window.resource, window.subresource};
        EXPECT_EQ(dx9.Call<DeviceEntry::ExtensionSetRenderTarget>(target), 0u);
        blt.extension = request.extension;
        blt.target = {0, 0, kWidth, kHeight};
    }
    uint32_t Show(const ShakyFilm& film, int frame) {
        // Frames follow each other without a gap: frame 3 lasts from 1200 to 1600.
        constexpr int64_t kFrameTime = 400;
        // Surfaces are painted once and then shown again in each cycle, but the times below go on
        // with the full frame number.
        const int kept = frame % ShakyFilm::kCycle;
        if (!pictures.contains(kept)) {
            pictures[kept] = dx9.CreateSurface({.width = kWidth, .height = kHeight});
            Paint(dx9.View(pictures[kept]), film, frame);
        }
        HostVideoSample sample{.startTime = kFrameTime * frame,
                               .endTime = kFrameTime * (frame + 1),
                               .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                               .resource = pictures[kept].resource,
                               .subresource = pictures[kept].subresource,
                               .source = {0, 0, kWidth, kHeight},
                               .destination = {0, 0, kWidth, kHeight}};
        blt.targetTime = sample.startTime;
        // The sample lives only during this call, so the pointer is set anew for each frame, while
        // the extension and the target rectangle stay as the constructor left them.
        blt.samples = &sample;
        blt.sampleCount = 1;
        return dx9.Call<DeviceEntry::ExtensionExecute>(blt);
    }
    sim::SurfaceView Window() { return dx9.View(window); }

    sim::Testbed bed;
    // Must be declared after the testbed, because members are initialised in this order and the
    // device comes from it.
    sim::Dx9Device& dx9 = bed.OpenDx9();
    sim::SurfaceHandle window;
    std::map<int, sim::SurfaceHandle> pictures;
    HostExtensionBlit blt;
};

/// The same with Direct3D 11.
struct Dx11Player {
    using Table = DxxFunctionTable;

    // The enumerator comes first, as the processor and the views are created from it. The output
    // view also needs the window, which therefore exists before it.
    explicit Dx11Player(const sim::Chip& chip) : bed(Computer(chip)) {
        const DxxProcessorContent content{.inputWidth = kWidth, .inputHeight = kHeight};
        EXPECT_EQ(device.Call(&Table::CreateEnumerator, &content, &enumerator), 0u);
        const DxxProcessorArguments arguments{.enumerator = &enumerator};
        EXPECT_EQ(device.Call(&Table::CreateProcessor, &arguments, &processor, HostHandle{5}), 0u);
        window = device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        const DxxProcessorOutputViewArguments view{
            .resource = device.PlaceOf(window.resource), .enumerator = &enumerator, .count = 1};
        EXPECT_EQ(device.Call(&Table::CreateProcessorOutputView, &view, &output, HostHandle{7}), 0u);
    }
    uint32_t Show(const ShakyFilm& film, int frame) {
        // The first access to a key creates an empty pointer, which tells that this picture of the
        // cycle still has to be painted and given a view. Later cycles reuse the view.
        std::unique_ptr<Ticket>& input = pictures[frame % ShakyFilm::kCycle];
        if (!input) {
            const sim::SurfaceHandle picture =
                device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12});
            Paint(device.View(picture), film, frame);
            const DxxInputViewArguments view{
                .resource = device.PlaceOf(picture.resource), .enumerator = &enumerator, .count = 1};
            input = std::make_unique<Ticket>();
            EXPECT_EQ(device.Call(&Table::CreateInputView, &view, input.get(), HostHandle{6}), 0u);
        }
        const DxxProcessorStream stream{.isEnabled = 1, .input = input.get()};
        // This host gets no times, only the number of the frame and a single stream.
        return device.Call(&Table::BlitProcessor, &processor, &output, static_cast<uint32_t>(frame), 1u,
                           &stream);
    }
    sim::SurfaceView Window() { return device.View(window); }

    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    Ticket enumerator{}, processor{}, output{};
    sim::SurfaceHandle window;
    std::map<int, std::unique_ptr<Ticket>> pictures;
};

/// The film is shown two frames late.
template <typename Player>
Places Play(Player& player, const ShakyFilm& film, int frames, int first) {
    Places places;
    for (int frame = 0; frame < frames; ++frame) {
        EXPECT_EQ(player.Show(film, frame), 0u) << frame;
        // The window holds just the latest output, so it's read before the next Show. Frame 26 is
        // compared with the film at frame 24, so `first` must be at least 2.
        if (frame >= first) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    }
    return places;
}

TEST(SteadyPlayer, CalmsShakingFilmsThroughBothHosts) {
    const ShakyFilm film;
    Dx9Player dx9(sim::kChip130);
    // Frames 26 to 35 give ten places, after 26 frames in which the stabiliser learns the motion.
    EXPECT_LT(ShakyFilm::Unrest(Play(dx9, film, 36, 26)), 2.5f);
    Dx11Player dx11(sim::kChip130);
    EXPECT_LT(ShakyFilm::Unrest(Play(dx11, film, 36, 26)), 2.5f);
}

// Has a loop of its own because the GPU is held around single calls. Frames 30 and 35 are held and
// also measured, so the lag falls within the result as well as before it.
TEST(SteadyPlayer, CalmsThemWhenTheGpuLags) {
    const ShakyFilm film;
    Dx9Player player(sim::kChip130);
    Places places;
    for (int frame = 0; frame < 38; ++frame) {
        if (frame % 5 == 0) player.bed.gpu.Hold();
        EXPECT_EQ(player.Show(film, frame), 0u);
        // The release has to come before the window is read below, so that the held work can reach
        // it.
        if (frame % 5 == 0) player.bed.gpu.Release();
        if (frame >= 26) places.push_back(FindShown(player.Window(), film.At(frame - 2)));
    }
    EXPECT_LT(ShakyFilm::Unrest(places), 2.5f);
}

}  // namespace
}  // namespace mmd::steady_player_test
