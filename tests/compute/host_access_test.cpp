#include "compute/host_access.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

#include "compute/compute_bed.h"
#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/host_window.h"
#include "compute/sharing.h"
#include "gpu/surface_lock.h"

namespace mmd::compute::host_access_test {
namespace {

constexpr const void* kNewestMap = nullptr;  // `EnqueueUnmap` ends this one if it gets no address

/// Decoded pictures may be tiled, so the CPU reads and writes them through a copy.
TEST(CpuAccessToComputeMemory, ReadsAndMapsDecodedPicturesThroughACopy) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        ComputeBed bed({.chip = chip});
        const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12);
        ComputeBed::FillWithNoise(*surface);
        const std::vector<std::byte> luma = ComputeBed::Read(*surface),
                                     chroma = ComputeBed::Read(*surface, 1);
        surface->SetNeedsCpuCopy(true);
        const auto image = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
        ASSERT_TRUE(image);

        // Reading returns luma and then chroma.
        constexpr std::array<uint64_t, 3> kStart{}, kAll{64, 32, 1};
        std::vector<std::byte> read(64 * 48);
        const ImageTransfer out{
            .host = {.destination = read.data()}, .origin = kStart.data(), .region = kAll.data()};
        EXPECT_EQ(EnqueueImageTransfer(&bed.queue, image.Get(), out, /*blocking=*/true, {}),
                  CallStatus::Success);
        EXPECT_TRUE(std::equal(luma.begin(), luma.end(), read.begin()));
        EXPECT_TRUE(std::equal(chroma.begin(), chroma.end(), read.begin() + 64 * 32));

        // A map of the pixel in column 7 of row 5. The address also leads to the next row, by the pitch.
        for (const uint64_t flags : {kMapRead, kMapWrite}) {
            constexpr std::array<uint64_t, 3> kPixel{7, 5, 0}, kOne{1, 1, 1};
            uint64_t pitch = 0;
            const Mapped mapped = EnqueueMapImage(
                &bed.queue, *image.Get(),
                {.flags = flags, .origin = kPixel.data(), .region = kOne.data(), .rowPitchOut = &pitch},
                /*blocking=*/true, {});
            ASSERT_TRUE(mapped.address);
            EXPECT_EQ(*mapped.address, luma[64 * 5 + 7]);
            EXPECT_EQ(mapped.address[pitch], luma[64 * 6 + 7]);
            *mapped.address = ~luma[64 * 5 + 7];
            EXPECT_EQ(EnqueueUnmap(&bed.queue, image.Get(), kNewestMap, {}), CallStatus::Success);
            // Only maps for writing change the picture. To see that, the test reads the surface's own memory,
            // as if it needed no copy.
            surface->SetNeedsCpuCopy(false);
            EXPECT_EQ(ComputeBed::Read(*surface)[64 * 5 + 7] == luma[64 * 5 + 7], flags == kMapRead);
            surface->SetNeedsCpuCopy(true);
            surface->AnnounceUse(VideoSurface::kWriteUse);  // so that the next map gets a new copy
        }
    }
}

/// Memory that only the GPU can access is read and written through a staging surface.
TEST(CpuAccessToComputeMemory, ReadsAndWritesMemoryThatOnlyTheGpuCanAccess) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip142, sim::kChip146})
        for (const SurfaceFormat format : {SurfaceFormat::ARGB8888, SurfaceFormat::NV12}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << static_cast<uint32_t>(format));
            ComputeBed bed({.chip = chip});
            const OwnedSurface hidden = bed.MakeHidden(kWidth, kHeight, format);
            const auto image = CreateMemFromD3D11Resource(&bed.context, hidden.get(), /*resource=*/1).object;
            ASSERT_TRUE(image);
            constexpr std::array<uint64_t, 3> kStart{}, kAll{kWidth, kHeight, 1}, kPixel{8, 4, 0},
                kOne{1, 1, 1};
            std::vector<std::byte> written(format == SurfaceFormat::NV12 ? kWidth * kHeight * 3 / 2
                                                                         : kWidth * kHeight * 4);
            for (size_t i = 0; i < written.size(); ++i) written[i] = std::byte(i * 7 + i / 64);
            std::vector<std::byte> read(written.size());
            const auto transfer = [&](const auto& host) {
                return EnqueueImageTransfer(&bed.queue, image.Get(),
                                            {.host = host, .origin = kStart.data(), .region = kAll.data()},
                                            /*blocking=*/true, {});
            };
            using Host = decltype(ImageTransfer::host);
            ASSERT_EQ(transfer(Host{.source = written.data()}), CallStatus::Success);
            ASSERT_EQ(transfer(Host{.destination = read.data()}), CallStatus::Success);
            EXPECT_EQ(read, written);

            // Through a map, the CPU inverts the first byte of a pixel.
            uint64_t pitch = 0;
            const Mapped mapped = EnqueueMapImage(
                &bed.queue, *image.Get(),
                {.flags = kMapWrite, .origin = kPixel.data(), .region = kOne.data(), .rowPitchOut = &pitch},
                /*blocking=*/true, {});
            ASSERT_TRUE(mapped.address);
            const size_t pixel = 4 * kWidth + 8;
            const size_t at = format == SurfaceFormat::NV12 ? pixel : 4 * pixel;  // its first byte
            EXPECT_EQ(*mapped.address, written[at]);
            *mapped.address = written[at] = ~written[at];
            EXPECT_EQ(EnqueueUnmap(&bed.queue, image.Get(), kNewestMap, {}), CallStatus::Success);
            ASSERT_EQ(transfer(Host{.destination = read.data()}), CallStatus::Success);
            EXPECT_EQ(read, written);
        }
}

/// Applications sometimes forget to unmap a buffer.
TEST(CpuAccessToComputeMemory, ReadsTheGpusLatestDataWhileTheBufferIsMapped) {
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(4096, 1, SurfaceFormat::X8);
    {
        const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
        ASSERT_TRUE(EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapRead, .offset = 0, .size = 4},
                                     /*blocking=*/true, {})
                        .address);
        // The GPU only writes the buffer while the CPU already waits for the data.
        bed.bed.gpu.Hold();
        const uint32_t written = 9;
        ASSERT_EQ(EnqueueFillBuffer(*buffer, &bed.queue, &written, /*patternSize=*/4, /*offset=*/0,
                                    /*size=*/4096, {}),
                  CallStatus::Success);
        std::thread release([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            bed.bed.gpu.Release();
        });
        uint32_t read = 0;
        const BufferTransfer transfer{.host = {.destination = &read}, .size = 4};
        EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                  CallStatus::Success);
        release.join();
        EXPECT_EQ(read, written);
    }
    EXPECT_FALSE(surface->IsLocked()) << "releasing the buffer must end its map";
}

/// The CPU has a copy of memory that only the GPU can access. Reads must not use the old copy.
TEST(CpuAccessToComputeMemory, ReadsTheGpusLatestDataWhileACopyIsMapped) {
    ComputeBed bed;
    const OwnedSurface hidden = bed.MakeHidden(4096, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *hidden, /*plane=*/0);
    const Mapped mapped = EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapRead, .offset = 0, .size = 4},
                                           /*blocking=*/true, {});
    ASSERT_TRUE(mapped.address);
    for (const uint32_t written : {9u, 10u}) {
        ASSERT_EQ(EnqueueFillBuffer(*buffer, &bed.queue, &written, /*patternSize=*/4, /*offset=*/0,
                                    /*size=*/4096, {}),
                  CallStatus::Success);
        uint32_t read = 0;
        const BufferTransfer transfer{.host = {.destination = &read}, .offset = 64, .size = 4};
        EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                  CallStatus::Success);
        EXPECT_EQ(read, written);
    }
}

/// A kernel in another queue still has to write the buffer when the map is requested.
TEST(CpuAccessToComputeMemory, MapContainsDataWrittenBeforeTheEventsItWaitsFor) {
    for (const bool isBlocking : {true, false}) {
        ComputeBed bed;
        const OwnedSurface hidden = bed.MakeHidden(4096, 1, SurfaceFormat::X8);
        const auto buffer = ShowPlaneAsBuffer(bed.context, *hidden, /*plane=*/0);
        const auto other = CommandQueue::Create(bed.context, /*properties=*/0).object;
        const uint32_t written = 0x01020304;
        Event *filled = nullptr, *mappedEvent = nullptr;
        ASSERT_EQ(EnqueueFillBuffer(*buffer, other.Get(), &written, /*patternSize=*/4, /*offset=*/0,
                                    /*size=*/4096, {.eventOut = &filled}),
                  CallStatus::Success);
        // The map waits for the other queue. The CPU then changes the lowest byte.
        const Mapped mapped =
            EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapWrite, .offset = 0, .size = 4}, isBlocking,
                             {1, &filled, &mappedEvent});
        ASSERT_TRUE(mapped.address);
        EXPECT_TRUE(mappedEvent->Wait());
        EXPECT_EQ(std::memcmp(mapped.address, &written, 4), 0);
        *mapped.address = std::byte{9};
        EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), kNewestMap, {}), CallStatus::Success);
        uint32_t read = 0;
        const BufferTransfer transfer{.host = {.destination = &read}, .size = 4};
        EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                  CallStatus::Success);
        EXPECT_EQ(read, 0x01020309u);
        for (Event* const event : {filled, mappedEvent}) event->Release();
    }
}

/// The CPU's write and the kernel both wait for a signal when the application requests the map. The map
/// mustn't restore the older data that it found then.
TEST(CpuAccessToComputeMemory, MapContainsWritesThatWereEnqueuedBeforeIt) {
    for (const bool isTiled : {false, true}) {
        SCOPED_TRACE(isTiled);
        ComputeBed bed;
        const OwnedSurface surface =
            isTiled ? bed.Make(512, 16, SurfaceFormat::NV12) : bed.MakeHidden(8192, 1, SurfaceFormat::X8);
        surface->SetNeedsCpuCopy(isTiled);
        const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
        const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
        const auto signal = Ref<Event>::Adopt(new Event(bed.context));
        Event* const events[] = {signal.Get()};
        // The buffer's first three numbers: one by the CPU, one by a kernel, and later one through the map.
        const uint32_t byCpu = 0x01010101, byKernel = 0x02020202, mappedValue = 0x03030303;
        const BufferTransfer write{.host = {.source = &byCpu}, .size = 4};
        ASSERT_EQ(EnqueueBufferTransfer(deferred.Get(), buffer.Get(), write, /*blocking=*/false, {1, events}),
                  CallStatus::Success);
        ASSERT_EQ(EnqueueFillBuffer(*buffer, deferred.Get(), &byKernel, /*patternSize=*/4, /*offset=*/4,
                                    /*size=*/4, {}),
                  CallStatus::Success);
        const Mapped mapped = EnqueueMapBuffer(
            deferred.Get(), *buffer, {.flags = kMapWrite, .offset = 0, .size = 12}, /*blocking=*/false, {});
        ASSERT_TRUE(mapped.address);
        signal->SetStatus(Execution::Complete);
        ASSERT_EQ(deferred->Finish(), CallStatus::Success);
        std::array<uint32_t, 3> seen{};
        std::memcpy(seen.data(), mapped.address, sizeof(seen));
        EXPECT_EQ(seen, (std::array{byCpu, byKernel, 0u}));
        std::memcpy(mapped.address + 8, &mappedValue, 4);
        ASSERT_EQ(EnqueueUnmap(deferred.Get(), buffer.Get(), mapped.address, {}), CallStatus::Success);
        const BufferTransfer read{.host = {.destination = seen.data()}, .size = sizeof(seen)};
        ASSERT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), read, /*blocking=*/true, {}),
                  CallStatus::Success);
        EXPECT_EQ(seen, (std::array{byCpu, byKernel, mappedValue}));
    }
}

/// Each map covers a part of the buffer, and one of them lasts longer.
TEST(CpuAccessToComputeMemory, UnmapWritesOnlyItsOwnRangeBack) {
    ComputeBed bed;
    const OwnedSurface hidden = bed.MakeHidden(4096, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *hidden, /*plane=*/0);
    const auto map = [&](uint64_t offset) {
        return EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapWrite, .offset = offset, .size = 4},
                                /*blocking=*/true, {})
            .address;
    };
    // The first bytes of three numbers, which are written by the first map, the second map, and a kernel.
    const auto read = [&] {
        std::array<uint8_t, 12> bytes{};
        const BufferTransfer transfer{.host = {.destination = bytes.data()}, .size = bytes.size()};
        EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                  CallStatus::Success);
        return std::array{bytes[0], bytes[4], bytes[8]};
    };
    std::byte *const first = map(/*offset=*/0), *const second = map(/*offset=*/4);
    ASSERT_TRUE(first && second);
    *first = std::byte{1};
    *second = std::byte{2};
    // The first map ends, and then the GPU writes while the second one lasts.
    EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), first + 1, {}), CallStatus::InvalidValue);
    EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), first, {}), CallStatus::Success);
    EXPECT_EQ(read(), (std::array<uint8_t, 3>{1, 0, 0}));
    const uint32_t written = 3;
    ASSERT_EQ(
        EnqueueFillBuffer(*buffer, &bed.queue, &written, /*patternSize=*/4, /*offset=*/8, /*size=*/4, {}),
        CallStatus::Success);
    EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), second, {}), CallStatus::Success);
    EXPECT_EQ(read(), (std::array<uint8_t, 3>{1, 2, 3}));
}

/// The application continues to write until it signals the event.
TEST(CpuAccessToComputeMemory, UnmapWritesDataBackAfterTheEventsItWaitsFor) {
    ComputeBed bed;
    const OwnedSurface hidden = bed.MakeHidden(4096, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *hidden, /*plane=*/0);
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    Event* const events[] = {signal.Get()};
    const Mapped mapped = EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapWrite, .offset = 0, .size = 4},
                                           /*blocking=*/true, {});
    ASSERT_EQ(EnqueueUnmap(deferred.Get(), buffer.Get(), mapped.address, {1, events}), CallStatus::Success);
    EXPECT_EQ(buffer->CountMaps(), 0u);
    *mapped.address = std::byte{7};
    signal->SetStatus(Execution::Complete);
    ASSERT_EQ(deferred->Finish(), CallStatus::Success);
    std::byte read{};
    const BufferTransfer transfer{.host = {.destination = &read}, .size = 1};
    ASSERT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
              CallStatus::Success);
    EXPECT_EQ(read, std::byte{7});
}

/// While one thread waits for its result, another one must be able to create, use and release its own
/// objects.
TEST(CpuAccessToComputeMemory, WaitsForTheGpuWithoutBlockingOtherThreads) {
    for (const bool isTiled : {false, true}) {
        SCOPED_TRACE(isTiled);
        ComputeBed bed;
        const OwnedSurface surface = bed.Make(512, 16, SurfaceFormat::NV12);
        surface->SetNeedsCpuCopy(isTiled);
        const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
        const uint32_t written = 0x05050505;
        bed.bed.gpu.StandStill();
        ASSERT_EQ(EnqueueFillBuffer(*buffer, &bed.queue, &written, /*patternSize=*/4, /*offset=*/0,
                                    /*size=*/4096, {}),
                  CallStatus::Success);
        std::atomic<bool> hasRead = false;
        uint32_t read = 0;
        std::thread reader([&] {
            const BufferTransfer transfer{.host = {.destination = &read}, .size = 4};
            EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                      CallStatus::Success);
            hasRead = true;
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until it waits
        for (int i = 0; i < 20; ++i) {
            const auto own = CreateBuffer(&bed.context, {}, 4096).object;
            const auto queue = CommandQueue::Create(bed.context, /*properties=*/0).object;
            ASSERT_TRUE(own && queue);
            EXPECT_EQ(EnqueueFillBuffer(*own, queue.Get(), &written, /*patternSize=*/4, /*offset=*/0,
                                        /*size=*/4096, {}),
                      CallStatus::Success);
            EXPECT_EQ(queue->Flush(), CallStatus::Success);
        }
        EXPECT_FALSE(hasRead);
        bed.bed.gpu.Release();
        reader.join();
        EXPECT_EQ(read, written);
    }
}

/// The CPU reads a tiled picture again before the events of the first map have come.
TEST(CpuAccessToComputeMemory, ReadsATiledPictureWhileAMapOfItIsPending) {
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(64, 16, SurfaceFormat::NV12);
    ComputeBed::FillWithNoise(*surface);
    const std::byte first = ComputeBed::Read(*surface)[0];
    surface->SetNeedsCpuCopy(true);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    Event* const events[] = {signal.Get()};
    ASSERT_TRUE(EnqueueMapBuffer(deferred.Get(), *buffer, {.flags = kMapRead, .offset = 0, .size = 4},
                                 /*blocking=*/false, {.count = 1, .events = events})
                    .address);
    std::byte read{};
    const BufferTransfer transfer{.host = {.destination = &read}, .size = 1};
    EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
              CallStatus::Success);
    EXPECT_EQ(read, first);
    EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), kNewestMap, {}), CallStatus::Success);
    signal->SetStatus(Execution::Complete);
    EXPECT_EQ(deferred->Finish(), CallStatus::Success);
}

TEST(CpuAccessToComputeMemory, UnmapFailsIfDataCannotBeWrittenBack) {
    ComputeBed bed;
    const OwnedSurface hidden = bed.MakeHidden(4096, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *hidden, /*plane=*/0);
    for (const bool isRefused : {true, false}) {
        const Mapped mapped = EnqueueMapBuffer(
            &bed.queue, *buffer, {.flags = kMapWrite, .offset = 0, .size = 4}, /*blocking=*/true, {});
        ASSERT_TRUE(mapped.address);
        *mapped.address = std::byte{5};
        if (isRefused) bed.bed.faults.Fail(sim::Callback::Blt);
        EXPECT_EQ(EnqueueUnmap(&bed.queue, buffer.Get(), kNewestMap, {}),
                  isRefused ? CallStatus::InvalidOperation : CallStatus::Success);
        std::byte read{};
        const BufferTransfer transfer{.host = {.destination = &read}, .size = 1};
        EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
                  CallStatus::Success);
        EXPECT_EQ(read == std::byte{5}, !isRefused);
    }
}

/// An application has mapped the left half of an image, and a read of that half waits in a queue. Then the
/// application changes the image's format, from elements of one byte to such of 16.
TEST(CpuAccessToComputeMemory, CoversTheSamePartIfTheFormatChangesMeanwhile) {
    constexpr uint32_t kWidth = 64, kHeight = 16, kHalf = kWidth / 2 * kHeight;
    constexpr std::array<uint64_t, 3> kStart{}, kLeft{kWidth / 2, kHeight, 1}, kAll{kWidth, kHeight, 1};
    constexpr ImageFormat kBytes{ChannelOrder::R, ChannelType::UnormInt8},
        kFloats{ChannelOrder::RGBA, ChannelType::Float};
    ComputeBed bed;
    const OwnedSurface hidden = bed.MakeHidden(kWidth, kHeight, SurfaceFormat::X8);
    const auto image = ShowPlaneAsImage(bed.context, *hidden, /*plane=*/0, kBytes),
               other = ShowPlaneAsImage(bed.context, *hidden, /*plane=*/0, kBytes);
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    std::vector<std::byte> bytes(size_t{16} * kWidth * kHeight);
    const auto read = [&](MemObject& from, const std::array<uint64_t, 3>& region) {
        bytes.assign(bytes.size(), std::byte{});
        const ImageTransfer transfer{
            .host = {.destination = bytes.data()}, .origin = kStart.data(), .region = region.data()};
        EXPECT_EQ(EnqueueImageTransfer(deferred.Get(), &from, transfer, /*blocking=*/false, {}),
                  CallStatus::Success);
    };
    uint64_t pitch = 0;
    const ImageMap map{
        .flags = kMapWrite, .origin = kStart.data(), .region = kLeft.data(), .rowPitchOut = &pitch};
    const Mapped mapped = EnqueueMapImage(&bed.queue, *image, map, /*blocking=*/true, {});
    ASSERT_TRUE(mapped.address);
    // A kernel makes the image white. The unmap then has to put the mapped half, which is black, into that.
    constexpr std::array<float, 4> kWhite{1, 1, 1, 1};
    ASSERT_EQ(EnqueueFillImage(*other, &bed.queue, kWhite.data(), kStart.data(), kAll.data(), {}),
              CallStatus::Success);
    read(*image, kLeft);
    ASSERT_EQ(ChangeFormat(image.Get(), &kFloats), CallStatus::Success);
    EXPECT_EQ(deferred->Finish(), CallStatus::Success);
    EXPECT_EQ(std::ranges::count(bytes, std::byte{255}), kHalf);
    EXPECT_EQ(EnqueueUnmap(&bed.queue, image.Get(), mapped.address, {}), CallStatus::Success);
    read(*other, kAll);
    EXPECT_EQ(deferred->Finish(), CallStatus::Success);
    EXPECT_EQ(std::ranges::count(bytes, std::byte{255}), kHalf);
}

/// A tiled picture that is locked already still has to be accessed through a copy.
TEST(CpuAccessToComputeMemory, UsesACopyOfTiledSurfacesThatAreAlreadyLocked) {
    for (const bool isTiled : {false, true}) {
        SCOPED_TRACE(isTiled);
        ComputeBed bed;
        const OwnedSurface surface = bed.Make(64, 64, SurfaceFormat::ARGB8888);
        constexpr uint32_t kTiled = 4;  // any mode but 0
        if (isTiled) surface->MainPlane()->tileMode = surface->MainPlane()->hostTileMode = kTiled;
        const auto image = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
        const SurfaceLock lock(*surface);
        HostWindow window(*image.Get());
        ASSERT_TRUE(window.Open());
        EXPECT_EQ(window.PlaneOf(image->Planes().front()).data != lock.Bytes().data(), isTiled);
        EXPECT_TRUE(window.Close());
        EXPECT_TRUE(surface->IsLocked());
        bed.bed.gpu.TakeFaults();  // the simulated GPU reports tiled surfaces
    }
}

/// A buffer over the planes of a picture covers their memory, and nothing after it.
TEST(CpuAccessToComputeMemory, BufferOverAPictureCoversOnlyItsPlanes) {
    constexpr uint32_t kPitch = 256, kHeight = 32;
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(kPitch, kHeight, SurfaceFormat::NV12);
    ComputeBed::FillWithNoise(*surface);
    std::vector<std::byte> expected = ComputeBed::Read(*surface);
    const std::vector<std::byte> chroma = ComputeBed::Read(*surface, 1);
    const auto image = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
    const auto buffer = CreateBufferView(&bed.context, image.Get()).object;
    EXPECT_EQ(ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/1)->byteSize, chroma.size());
    expected.insert(expected.end(), chroma.begin(), chroma.end());
    ASSERT_EQ(buffer->byteSize, expected.size());
    std::vector<std::byte> read(expected.size());
    const BufferTransfer transfer{.host = {.destination = read.data()}, .size = read.size()};
    EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
              CallStatus::Success);
    EXPECT_EQ(read, expected);
}

/// Only the host's swizzle mode is set here. Descriptors don't contain it, so the simulated GPU copies linear
/// rows, for which the pitch of a tiled surface must not be used.
TEST(CpuAccessToComputeMemory, CopiesTiledImagesToBuffersAsLinearRows) {
    constexpr std::array<uint64_t, 3> kOrigin{4, 3, 0}, kRegion{8, 5, 1};
    ComputeBed bed({.chip = sim::kChip142});
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    ComputeBed::FillWithNoise(*surface);
    const std::vector<std::byte> before = ComputeBed::Read(*surface);
    const auto image = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
    surface->MainPlane()->hostSwizzleMode = 4;  // any mode but 0 is tiled
    image->desc.rowPitch = 1024;                // of the tiled surface; its linear rows have 256 bytes
    const auto buffer = CreateBuffer(&bed.context, {}, 4096).object;
    std::array<std::byte, 8 * 5 * 4> rows;
    // Reads or writes the part of the buffer that begins at byte 64.
    const auto transfer = [&](HostMemory host) {
        return EnqueueBufferTransfer(&bed.queue, buffer.Get(), {host, /*offset=*/64, rows.size()},
                                     /*blocking=*/true, {});
    };
    Event* event = nullptr;
    ASSERT_EQ(EnqueueCopyImageToBuffer(&bed.queue, image.Get(), buffer.Get(), kOrigin.data(), kRegion.data(),
                                       /*offset=*/64, {.eventOut = &event}),
              CallStatus::Success);
    constexpr uint32_t kCopyImageToBuffer = 0x11F9, kCopyBufferToImage = 0x11FA;
    EXPECT_EQ(event->GetCommandType(), kCopyImageToBuffer);
    event->Release();

    // The buffer has the region's five rows of 32 bytes. They are inverted, and copied back.
    ASSERT_EQ(transfer({.destination = rows.data()}), CallStatus::Success);
    for (size_t i = 0; i < rows.size(); ++i) {
        const size_t row = kOrigin[1] + i / 32, rowBytes = 4 * 64;  // of the image
        ASSERT_EQ(rows[i], before[rowBytes * row + 4 * kOrigin[0] + i % 32]) << i;
        rows[i] = ~rows[i];
    }
    ASSERT_EQ(transfer({.source = rows.data()}), CallStatus::Success);
    ASSERT_EQ(EnqueueCopyBufferToImage(&bed.queue, buffer.Get(), image.Get(), /*offset=*/64, kOrigin.data(),
                                       kRegion.data(), {.eventOut = &event}),
              CallStatus::Success);
    EXPECT_EQ(event->GetCommandType(), kCopyBufferToImage);
    event->Release();

    // Only the region has changed.
    const std::vector<std::byte> after = ComputeBed::Read(*surface);
    for (size_t i = 0; i < after.size(); ++i) {
        const size_t x = i / 4 % 64, y = i / 256;
        const bool isCopied = x >= 4 && x < 12 && y >= 3 && y < 8;
        ASSERT_EQ(after[i], isCopied ? ~before[i] : before[i]) << x << ' ' << y;
    }
}

/// A tiled surface may need more memory than the linear copy that the CPU gets.
TEST(CpuAccessToComputeMemory, ReadsZerosBeyondTheLinearCopyOfATiledSurface) {
    ComputeBed bed;
    const OwnedSurface surface = bed.Make(64, 64, SurfaceFormat::ARGB8888);
    surface->MainPlane()->tileMode = surface->MainPlane()->hostTileMode = 4;  // any mode but 0 is tiled
    surface->MainPlane()->paddedHeight = 4096;  // rows that have memory; the copy has 64
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    std::vector<std::byte> read(buffer->byteSize, std::byte{1});
    const BufferTransfer transfer{.host = {.destination = read.data()}, .size = read.size()};
    EXPECT_EQ(EnqueueBufferTransfer(&bed.queue, buffer.Get(), transfer, /*blocking=*/true, {}),
              CallStatus::Success);
    EXPECT_EQ(read.back(), std::byte{0});
    const auto map = [&](uint64_t size) {
        return EnqueueMapBuffer(&bed.queue, *buffer, {.flags = kMapRead, .offset = 0, .size = size},
                                /*blocking=*/true, {})
            .status;
    };
    // Only the part in the copy can be mapped.
    EXPECT_EQ(map(read.size()), CallStatus::OutOfResources);
    EXPECT_EQ(map(64 * 64 * 4), CallStatus::Success);
    bed.bed.gpu.TakeFaults();  // the simulated GPU reports tiled surfaces
}

}  // namespace
}  // namespace mmd::compute::host_access_test
