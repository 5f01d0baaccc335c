#include <cstdlib>
#include <gtest/gtest.h>
#include <span>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

#include "mmd/composition_records.h"
#include "mmd/overlay_records.h"
#include "platform/clock.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/video_encoder.h"
#include "support/composing_application.h"
#include "support/failing_heap.h"
#include "support/main_film.h"
#include "support/small_applications.h"

// Allocations fail from some request on, while an application starts its work. As soon as there is memory
// again, the same work must succeed.

namespace mmd::missing_memory_test {
namespace {

/// Each function works on a device and returns its output; nothing if a call was refused.
template <typename Device>
using Work = std::vector<std::byte> (*)(Device& device);

std::vector<std::byte> BytesOf(const sim::SurfaceView& view, uint32_t rows) {
    std::vector<std::byte> bytes;
    for (uint32_t y = 0; y < rows; ++y)
        bytes.insert(bytes.end(), view.Row(0, y).begin(), view.Row(0, y).end());
    return bytes;
}

/// Decodes a picture and shows it.
template <typename Device>
std::vector<std::byte> Play(Device& device) {
    sim::ClipPlayer player(device, MainClip());
    const sim::SurfaceHandle picture = player.NextTarget();
    if (!picture || player.DecodeNext() != 0) return {};
    const VideoWindow window(device);
    for (int i = 0; i < 2; ++i)
        if (window.Show(picture) != 0) return {};
    return BytesOf(device.View(window.Surface()), VideoWindow::kHeight);
}

template <typename Device>
std::vector<std::byte> Record(Device& device) {
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 64, .height = 64});
    if (!picture) return {};
    sim::VideoEncoder encoder(device, {.width = 64, .height = 64});
    if (!encoder || encoder.Encode(picture) != 0 || encoder.Finish() != 0) return {};
    const auto coded = encoder.Take();
    return coded.empty() ? std::vector<std::byte>() : std::vector(coded[0].data.begin(), coded[0].data.end());
}

/// Fills a buffer on the GPU. The output only says whether that succeeded.
template <typename Device>
std::vector<std::byte> Compute(Device& device) {
    return std::vector<std::byte>(ComputeBuffer(device).Fill() ? 1 : 0);
}

constexpr uint32_t kSize = 64;
constexpr HostRect kAll{0, 0, kSize, kSize};

/// Composes the layer `text` above `film` into `window`. Returns whether all calls succeeded.
bool ShowBoth(sim::Dx9Device& device, sim::SurfaceHandle window, sim::SurfaceHandle film,
              sim::SurfaceHandle text) {
    CompositionStreams streams{.count = 2};
    for (CompositionStream& stream : std::span(streams.views[0]).first(2)) {
        stream.surface = 1;  // it's in the list that `Show` passes
        stream.source = stream.destination = {0, 0, kSize, kSize};
    }
    streams.views[0][1].kind = CompositionStream::kPlane;
    streams.views[0][1].flags = CompositionStream::kHasAlpha;
    ComposingApplication app(device);
    return app.Open() && app.Show(window, {0, 0, kSize, kSize}, streams, {film, text});
}
bool ShowBoth(sim::Dx11Device& device, sim::SurfaceHandle window, sim::SurfaceHandle film,
              sim::SurfaceHandle text) {
    sim::StreamComposer composer(device, {.inputWidth = kSize, .inputHeight = kSize});
    return composer.Blit(composer.Output(window), {composer.Input(film), composer.Input(text)}) == 0;
}

/// Composes a video and a graphics layer above it into one frame.
template <typename Device>
std::vector<std::byte> Compose(Device& device) {
    const auto make = [&](uint32_t format) {
        return device.CreateSurface({.width = kSize, .height = kSize, .format = format});
    };
    const sim::SurfaceHandle film = make(sim::kNv12), text = make(sim::kArgb8888),
                             window = make(sim::kArgb8888);
    if (!film || !text || !window) return {};
    sim::Fill(device.View(film), kAll, 0x515AF0);     // Y, U and V of red
    sim::Fill(device.View(text), kAll, 0x40'0000FF);  // a quarter of blue: alpha, red, green, blue
    const bool isDone = ShowBoth(device, window, film, text);
    return isDone ? BytesOf(device.View(window), kSize) : std::vector<std::byte>();
}

/// Shows a picture on the display's overlay plane.
std::vector<std::byte> ShowOverlay(sim::Dx9Device& device) {
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = kSize, .height = kSize, .use = sim::Use::Overlay});
    if (!picture) return {};
    HostCreateOverlayRequest request{
        .picture = {.resource = picture.resource, .destination = kAll, .source = kAll}};
    if (device.Call<DeviceEntry::CreateOverlay>(request) != 0) return {};
    const uint32_t result = device.Call<DeviceEntry::FlipOverlay>(
        HostFlipOverlayRequest{.overlay = request.overlay, .resource = picture.resource});
    device.Call<DeviceEntry::DestroyOverlay>(HostDestroyOverlayRequest{.overlay = request.overlay});
    device.DestroySurface(picture);
    return std::vector<std::byte>(result == 0 ? 1 : 0);
}

/// Runs an application that gives up as soon as a call is refused.
template <typename Device>
std::vector<std::byte> Do(Work<Device> work, Device& device) {
    const sim::HostScope scope;
    try {
        return work(device);
    } catch (const std::runtime_error&) {
        return {};
    }
}

/// The distance between the requests that are tested: all of them if MMD_EVERY_REQUEST is set, else at most
/// four.
size_t StepFor(size_t requests) { return std::getenv("MMD_EVERY_REQUEST") ? 1 : 1 + requests / 4; }

sim::Dx9Device& Open(sim::Testbed& bed, sim::Dx9Device*) { return bed.OpenDx9(); }
sim::Dx11Device& Open(sim::Testbed& bed, sim::Dx11Device*) { return bed.OpenDx11(); }

/// Runs `work` several times, each time without memory from another request on, and then once more with
/// memory. The second result must be that of a computer that always had memory.
template <typename Device>
void BeginWithoutMemory(const sim::HostDescription& computer, const char* name, Work<Device> work) {
    SCOPED_TRACE(testing::Message() << name << (std::is_same_v<Device, sim::Dx9Device> ? " on 9" : " on 11"));
    const auto open = [](sim::Testbed& bed) -> Device& { return Open(bed, static_cast<Device*>(nullptr)); };
    const platform::ManualClock clock;  // with real time, a busy computer would look like a paused video
    // First with memory: the expected output, and how many requests the work makes.
    std::vector<std::byte> wanted;
    size_t requests = 0;
    {
        sim::Testbed bed(computer);
        Device& device = open(bed);
        const size_t before = CountedAllocations();
        wanted = Do(work, device);
        requests = CountedAllocations() - before;
    }
    constexpr uint32_t kLastThatDoesAll = 142;  // newer GPU families lack an encoder, for example
    ASSERT_TRUE(!wanted.empty() || computer.chip.family > kLastThatDoesAll);
    // Then on a new computer each time, without memory from the nth request on.
    for (size_t n = 1; n <= requests; n += StepFor(requests)) {
        SCOPED_TRACE(testing::Message()
                     << computer.chip.family << ", from request " << n << " of " << requests);
        sim::Testbed bed(computer);
        Device& device = open(bed);
        {
            const FailingHeap heap(n, FailingHeap::Fails::FromThereOn);
            Do(work, device);
        }
        EXPECT_TRUE(Do(work, device) == wanted);
        if (testing::Test::HasFailure()) return;
    }
}

class OutOfMemory : public testing::TestWithParam<sim::Chip> {};

TEST_P(OutOfMemory, FailsTheCallAndLaterTheSameWorkSucceeds) {
    // The display has 320 x 200 pixels of 32 bits, at 60 Hz.
    const sim::HostDescription computer{.chip = GetParam(), .displays = {{320, 200, 32, 60, false}}};
    BeginWithoutMemory<sim::Dx9Device>(computer, "Play", Play);
    BeginWithoutMemory<sim::Dx11Device>(computer, "Play", Play);
    BeginWithoutMemory<sim::Dx9Device>(computer, "Record", Record);
    BeginWithoutMemory<sim::Dx11Device>(computer, "Record", Record);
    BeginWithoutMemory<sim::Dx9Device>(computer, "Compute", Compute);
    BeginWithoutMemory<sim::Dx11Device>(computer, "Compute", Compute);
    BeginWithoutMemory<sim::Dx9Device>(computer, "Compose", Compose);
    BeginWithoutMemory<sim::Dx11Device>(computer, "Compose", Compose);
    BeginWithoutMemory<sim::Dx9Device>(computer, "ShowOverlay", ShowOverlay);
}

/// After memory has run out, videos play correctly again with all picture improvements on.
TEST_P(OutOfMemory, DoesNotAffectLaterVideosWithPictureImprovements) {
    // The first setting replaces the user's choices by the others.
    const sim::HostDescription computer{.chip = GetParam(),
                                        .settings = {{"QMXNextVideoSettings_NA", "1"},
                                                     {"MosquitoNoiseRemoval_ENABLE_DEF", "1"},
                                                     {"Deblocking_ENABLE_DEF", "1"},
                                                     {"Detail_ENABLE_DEF", "1"},
                                                     {"DynamicContrast_ENABLE_DEF", "1"},
                                                     {"W7VideoExperience_ENABLE_DEF", "1"}}};
    BeginWithoutMemory<sim::Dx9Device>(computer, "Play", Play);
    BeginWithoutMemory<sim::Dx11Device>(computer, "Play", Play);
}

INSTANTIATE_TEST_SUITE_P(Gpu, OutOfMemory, testing::ValuesIn(sim::kChipOfEachFamily),
                         [](const auto& chip) { return std::to_string(chip.param.family); });

}  // namespace
}  // namespace mmd::missing_memory_test
