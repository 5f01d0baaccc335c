#include <array>
#include <cstddef>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "encode/interfaces/subjects.h"
#include "mmd/composition_records.h"
#include "mmd/compute_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "support/composing_application.h"
#include "support/compute_application.h"
#include "support/small_applications.h"

// Applications register a surface once and use it many times. On Direct3D 9 the host doesn't notify the
// library when it moves the surface in memory, so the library must not rely on an old address.

namespace mmd::moved_surfaces_test {
namespace {

constexpr uint32_t kWidth = 256, kHeight = 128;

/// A GPU whose work can be held, so that surfaces move while they are in use.
struct Computer {
    sim::Testbed bed{{.chip = sim::kChip142}};
    sim::Dx9Device& device = bed.OpenDx9();

    sim::SurfaceHandle MakePicture(uint32_t luma) {
        const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
        Paint(picture, luma);
        return picture;
    }
    void Paint(sim::SurfaceHandle picture, uint32_t luma) {
        sim::Fill(device.View(picture), {0, 0, kWidth, kHeight}, luma << 16 | 0x8080);
    }
    /// Gives the surface other memory, as a host does for a lock with "discard" while the GPU still uses the
    /// old memory.
    void Discard(sim::SurfaceHandle surface) {
        const uint64_t address = device.Facts(surface).address;
        EXPECT_TRUE(bed.allocations.Lock(surface, {.discard = true}));
        EXPECT_TRUE(bed.allocations.Unlock(surface));
        EXPECT_NE(device.Facts(surface).address, address);
    }
};

TEST(MovedSurfaces, ReceiveVideoAtTheirNewAddress) {
    Computer computer;
    const sim::SurfaceHandle picture = computer.MakePicture(100);
    const VideoWindow window(computer.device);
    EXPECT_EQ(window.Show(picture), 0u);
    const uint64_t shown = HashOf(computer.device.View(window.Surface()));
    // The GPU still has to write to the old memory when the window moves. The next frame must reach the new
    // memory, which was empty.
    computer.bed.gpu.Hold();
    EXPECT_EQ(window.Show(picture), 0u);
    computer.Discard(window.Surface());
    EXPECT_EQ(window.Show(picture), 0u);
    EXPECT_EQ(HashOf(computer.device.View(window.Surface())), shown);
}

/// Composing a frame takes three calls; the surfaces may move between them.
TEST(MovedSurfaces, AreComposedFromAndToTheirNewAddress) {
    Computer computer;
    const sim::SurfaceHandle film = computer.MakePicture(100),
                             window = computer.device.CreateSurface(
                                 {.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    ComposingApplication app(computer.device);
    EXPECT_TRUE(app.Open());
    computer.bed.gpu.Hold();
    for (const bool isMoved : {false, true}) {
        constexpr CompositionRect kAll{0, 0, kWidth, kHeight};
        CompositionStreams streams{.count = 1};
        // A surface of 1 means that it's in the list that `Run` gets.
        streams.views[0][0] = {.surface = 1, .source = kAll, .destination = kAll};
        EXPECT_TRUE(app.Run(CompositionFunction::SetOutput, CompositionOutput{.target = kAll, .surface = 1},
                            {window}));
        EXPECT_TRUE(app.Run(CompositionFunction::SetStreams, streams, {film}));
        if (isMoved) {
            computer.Discard(window);
            computer.Discard(film);
            computer.Paint(film, 235);  // white in studio range
        }
        EXPECT_TRUE(app.Run(CompositionFunction::Blt, CompositionRequest{}));
    }
    // The second frame has the new picture, white, and lies in the window's new memory.
    EXPECT_EQ(computer.device.View(window).Row(0, kHeight - 1)[0], std::byte{255});
}

TEST(MovedSurfaces, AreEncodedFromTheirNewAddress) {
    Computer computer;
    const sim::SurfaceHandle picture = computer.MakePicture(40);
    const auto& codec = encode_test::kCodecs[1];  // H.264
    sim::PropertyEncoder encoder(computer.device, codec.interface);
    EXPECT_EQ(encoder.Set(codec.width, kWidth), 0u);
    EXPECT_EQ(encoder.Set(codec.height, kHeight), 0u);
    EXPECT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    EXPECT_EQ(encoder.SetSurface(codec.input, picture), 0u);
    computer.bed.gpu.Hold();
    EXPECT_EQ(encoder.Encode(), 0u);
    // The first picture waits to be encoded from the old memory, the second one is in the new memory.
    computer.Discard(picture);
    computer.Paint(picture, 90);
    EXPECT_EQ(encoder.Encode(), 0u);
    computer.bed.gpu.Release();
    sim::ByteList stream;
    encoder.Collect(stream);
    const std::vector<sim::Frame> frames = codec.decode(stream);
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_EQ(frames[0].planes[0][0], 40);  // the luma of each picture
    EXPECT_EQ(frames[1].planes[0][0], 90);
}

TEST(MovedSurfaces, AreFilledByComputeKernelsAtTheirNewAddress) {
    Computer computer;
    const sim::SurfaceHandle picture = computer.MakePicture(40);
    ComputeApplication application(computer.device);
    void* const context = application.MakeContext();
    ComputeStatus status{};
    const ComputeHandle queue =
        application
            .Run(ComputeCreateQueue{
                .context = context, .properties = ComputeCreateQueue::kImmediate, .status = &status})
            .queue;
    void* const luma = application.ShareLuma(context, picture);
    // Fills the luma plane with a value from 0 to 1.
    const auto fill = [&](float grey) {
        constexpr std::array<uint64_t, 3> kStart{}, kAll{kWidth, kHeight, 1};
        const std::array color{grey, grey, grey, grey};
        const auto filled = application.Run(ComputeFillImage{.queue = queue,
                                                             .image = luma,
                                                             .color = color.data(),
                                                             .origin = kStart.data(),
                                                             .region = kAll.data()});
        EXPECT_EQ(filled.status, ComputeStatus::Success);
    };
    // The second fill must change the new memory.
    computer.bed.gpu.Hold();
    fill(0);  // black
    computer.Discard(picture);
    fill(1);  // white: 255
    EXPECT_EQ(computer.device.View(picture).Row(0, kHeight - 1)[kWidth - 1], std::byte{255});
    for (const auto& [command, object] : {std::pair{ComputeUse::kReleaseMemory, luma},
                                          {ComputeUse::kReleaseQueue, queue},
                                          {ComputeUse::kReleaseContext, context}})
        EXPECT_EQ(application.Call(command, object), 0);
}

}  // namespace
}  // namespace mmd::moved_surfaces_test
