#include <algorithm>
#include <cstddef>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d9/dx9_device.h"
#include "mmd/extension_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/all_features.h"

// Rows of a linear surface are longer than the picture is wide. The contents of this padding must never be
// seen, also where the picture ends within the four bytes that programs read at once.

namespace mmd::row_ends_test {
namespace {

using Bytes = std::vector<std::byte>;

constexpr uint32_t kWidth = 54, kHeight = 48;
constexpr HostRect kWhole{0, 0, kWidth, kHeight};
constexpr int kPictures = 8, kFirst = 2, kEnd = 7;  ///< of the video, and those that are shown
constexpr int64_t kPicture = 333'667;               ///< duration of a picture, in units of 100 ns

/// The pictures of a noisy pan. `padding` is the value of the padding.
template <typename Device>
std::vector<sim::SurfaceHandle> MakeVideo(Device& device, std::byte padding) {
    std::vector<sim::SurfaceHandle> film;
    std::minstd_rand random(1);
    for (uint32_t time = 0; time < kPictures; ++time) {
        film.push_back(device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kNv12}));
        const auto view = device.View(film.back());
        std::ranges::fill(view.bytes, padding);
        for (uint32_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < kHeight >> plane; ++y)
                for (uint32_t x = 0; x < kWidth; ++x)
                    view.Row(plane, y)[x] = std::byte(60 + (3 * (x + time) + 5 * y) % 120 + random() % 16);
    }
    return film;
}

template <typename Device>
void Append(Bytes& shown, Device& device, sim::SurfaceHandle screen) {
    device.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, device.Library());
    for (uint32_t y = 0; y < kHeight; ++y) {
        const auto row = device.View(screen).Row(0, y).first(size_t{4} * kWidth);
        shown.insert(shown.end(), row.begin(), row.end());
    }
}

/// Shows the video on Direct3D 9, and returns all frames. `hasFields`: as interlaced video.
Bytes Show9(const sim::Chip& chip, bool hasFields, std::byte padding) {
    sim::Testbed bed({.chip = chip, .settings = AllFeatures()});
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    sim::VideoBlitter blitter(device, screen,
                              {.guid = hasFields ? &processor::kWithNeighbours : &processor::kProgressive});
    const auto film = MakeVideo(device, padding);
    Bytes shown;
    for (int now = kFirst; now < kEnd; ++now) {
        std::vector<HostVideoSample> samples;
        // Deinterlacing gets the two previous pictures and the next one, too.
        for (int i = hasFields ? now - 2 : now; i <= (hasFields ? now + 1 : now); ++i)
            samples.push_back({.startTime = i * kPicture,
                               .endTime = (i + 1) * kPicture,
                               .format = hasFields ? 3u : 2u,  // even field first, progressive
                               .resource = film[static_cast<size_t>(i)].resource,
                               .source = kWhole,
                               .destination = kWhole});
        // The background is black, as V, U, Y and alpha. Brightness, contrast, hue and saturation change
        // nothing.
        EXPECT_EQ(blitter.Blit(samples, {.targetTime = now * kPicture,
                                         .target = kWhole,
                                         .background = {0x8000, 0x8000, 0x1000, 0xFFFF},
                                         .colors = {0, 65536, 0, 65536}}),
                  0u);
        Append(shown, device, screen);
    }
    return shown;
}

/// The same on Direct3D 11.
Bytes Show11(const sim::Chip& chip, bool hasFields, std::byte padding) {
    using Table = DxxFunctionTable;
    sim::Testbed bed({.chip = chip, .settings = AllFeatures()});
    sim::Dx11Device& device = bed.OpenDx11();
    const uint32_t fields = hasFields ? 1 : 0;  // frame format: even field first, or progressive
    sim::StreamComposer composer(
        device, {.frameFormat = fields, .inputWidth = kWidth, .inputHeight = kHeight, .outputRate = {60, 1}});
    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
    composer.Set(&Table::SetFrameFormat, 0u, fields);
    composer.Set(&Table::SetAutoProcessing, 0u, 1);  // lets the library improve the pictures
    std::vector<const Ticket*> film;
    for (const sim::SurfaceHandle picture : MakeVideo(device, padding))
        film.push_back(composer.Input(picture));
    const Ticket* const output = composer.Output(screen);
    Bytes shown;
    for (uint32_t now = kFirst; now < kEnd; ++now) {
        // Deinterlacing (`fields` is 1) gets the two previous pictures and the next one, too.
        DxxProcessorStream stream{.isEnabled = 1, .pastFrames = 2 * fields, .futureFrames = fields};
        stream.past = film.data() + now - 2 * fields;
        stream.input = film[now];
        stream.future = film.data() + now + 1;
        EXPECT_EQ(composer.Blit(output, std::vector{stream}, now), 0u);
        Append(shown, device, screen);
    }
    return shown;
}

TEST(RowPadding, DoesNotAffectTheShownVideo) {
    const platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141})
        for (const bool hasFields : {false, true})
            for (const auto show : {Show9, Show11})
                EXPECT_TRUE(show(chip, hasFields, std::byte{0}) == show(chip, hasFields, std::byte{255}))
                    << chip.family << (hasFields ? ", fields" : ", frames")
                    << (show == Show9 ? ", Direct3D 9" : ", Direct3D 11");
}

}  // namespace
}  // namespace mmd::row_ends_test
