#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_resource_module.h"
#include "frontend/d3d11/dxx_surface.h"
#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "gpu/resource_module.h"
#include "gpu/video_surface.h"
#include "mmd/adapter_fields.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "support/main_film.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::dxx_surfaces_test {
namespace {

using sim::Callback;

/// Memory for the GPU alone, which may be in pieces.
constexpr SurfaceRequest kLarge{.heapType = HeapType::GpuOnly,
                                .flags = SurfaceRequest::kUseHeapType | DxxResourceModule::kMayBeInPieces};

/// Each piece of memory has 4,096,000 bytes, and X8 has one byte for each pixel. The host joins the pieces to
/// one range of addresses.
TEST(Direct3D11Surfaces, LargeGpuOnlyBuffersConsistOfSeveralAllocations) {
    struct Case {
        uint32_t width, height;
        SurfaceRequest request;
        SurfaceFormat format;
        size_t allocations;  ///< with that of the address range; 0 if the surface is a single resource
    };
    SurfaceRequest visible = kLarge;
    visible.heapType = HeapType::Visible;
    for (const Case& row : {Case{2048, 1000, kLarge, SurfaceFormat::X8, 2},
                            {4096, 1001, kLarge, SurfaceFormat::X8, 3},
                            {4096, 1000, kLarge, SurfaceFormat::NV12, 0},
                            {4096, 1000, visible, SurfaceFormat::X8, 0}}) {
        sim::Testbed bed;
        GpuDevice& device = *bed.OpenDx11().Library();
        const auto taken = [&] { return bed.journal.Count(Callback::DxxAllocateMemory); };
        OwnedSurface surface;
        ASSERT_EQ(CreateSurface(device, surface, row.width, row.height, row.format, row.request), Status::Ok);
        EXPECT_EQ(taken(), row.allocations);

        // The GPU can address the last bytes.
        const auto writer = device.MainWriter();
        const HwSurface& plane = *surface->MainPlane();
        writer->BeginCommands(/*dwords=*/500, /*wantPreamble=*/false);
        const uint64_t last = plane.GetGpuAddress() + uint64_t{row.width} * row.height - 4;
        writer->WriteWriteData(plane.allocation, last, std::array{7u});
        writer->EndCommands();
        writer->SubmitCommitted();
        if (row.allocations != 0) {
            EXPECT_EQ(surface->Lock(0), Status::Failed) << "the CPU doesn't see it";
        }
    }
}

/// The host refuses any other kind of access, and the simulated host's journal lists it as a misuse. A lock
/// that discards the contents writes only.
TEST(Direct3D11Surfaces, CanBeLockedOnlyForTheCpuAccessChosenAtCreation) {
    struct Case {
        CpuUse use;
        Status lock, discard;  // results of a lock, and of one that discards the contents
    };
    for (const Case& row : {Case{CpuUse::None, Status::Failed, Status::Failed},
                            {CpuUse::Writes, Status::Ok, Status::Ok},
                            {CpuUse::Reads, Status::Ok, Status::Failed}}) {
        sim::Testbed bed;
        bed.onProblem = [](const std::string&) {};  // the misuses are expected
        {
            OwnedSurface surface;
            ASSERT_EQ(CreateSurface(*bed.OpenDx11().Library(), surface, 64, 1, SurfaceFormat::X8,
                                    {.heapType = HeapType::Dynamic, .cpuUse = row.use}),
                      Status::Ok);
            for (const auto& [flags, status] :
                 {std::pair{0u, row.lock}, {uint32_t{VideoSurface::kDiscard}, row.discard}}) {
                EXPECT_EQ(surface->Lock(flags), status) << static_cast<uint32_t>(row.use);
                surface->Unlock();
            }
        }
        // Each failed lock is in the journal.
        const std::vector<std::string>& misuses = bed.journal.misuses;
        EXPECT_EQ(std::ssize(misuses), (row.lock != Status::Ok) + (row.discard != Status::Ok));
    }
}

/// The host has no surfaces that end within a chroma sample, so the library rounds the size up.
TEST(Direct3D11Surfaces, SupportOddWidthsAndHeightsInYuvFormats) {
    sim::Testbed bed;
    GpuDevice& device = *bed.OpenDx11().Library();
    for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::P010, SurfaceFormat::YUY2}) {
        SCOPED_TRACE(GetSurfaceFormatName(format));
        OwnedSurface surface;
        ASSERT_EQ(CreateSurface(device, surface, 37, 21, format, PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        EXPECT_EQ(surface->GetWidth(), 37u);
        EXPECT_EQ(surface->GetHeight(), 21u);
        EXPECT_EQ(FillSurface(*surface, 0x808080), Status::Ok);
    }
}

TEST(Direct3D11Surfaces, FreeTheirOtherAllocationsWhenOneFails) {
    struct Refusal {
        Callback which;
        int after;  // successful calls before the refused one
    };
    for (const Refusal& refusal : {Refusal{Callback::DxxAllocateMemory, 0},
                                   {Callback::DxxAllocateMemory, 1},
                                   {Callback::DxxAllocateMemory, 2},
                                   {Callback::DxxMapRange, 0}}) {
        sim::Testbed bed;
        GpuDevice& device = *bed.OpenDx11().Library();
        bed.faults.Fail(refusal.which, /*times=*/1, refusal.after);
        OwnedSurface surface;
        // Two pieces of memory and a range of addresses.
        EXPECT_NE(CreateSurface(device, surface, 4096, 1001, SurfaceFormat::X8, kLarge), Status::Ok);
        EXPECT_FALSE(surface);
    }
}

/// The host offers tilings, a bit for each, and takes the lowest bit of the library's answer. The answer is
/// the whole offer, unless encoders can't read that tiling: on some GPUs, RGB pictures with the rotated one
/// of 64 KiB.
TEST(Direct3D11Surfaces, UseATilingThatEncodersCanReadForRgbPictures) {
    using Table = DxxFunctionTable;
    constexpr uint32_t kEncodes = DxxResourceArguments::kEncodes;
    constexpr uint32_t kRgb = 87, kNv12 = 103;  // Direct3D 11's numbers of the formats
    // Flags of tilings.
    constexpr uint32_t kLinear = 1, kStandard4K = 1 << 5, kRotated64K = 1 << 27;
    struct Case {
        sim::Chip chip;
        uint32_t use, format;      // of the surface; 0 for no special use
        uint32_t offered, answer;  // tilings
    };
    for (const Case& row : {Case{sim::kChip143, kEncodes, kRgb, kRotated64K, kStandard4K},
                            {sim::kChip143, kEncodes, kRgb, kRotated64K | kLinear, kRotated64K | kLinear},
                            {sim::kChip143, kEncodes, kNv12, kRotated64K, kRotated64K},
                            {sim::kChip143, 0, kRgb, kRotated64K, kRotated64K},
                            {sim::kChip141, kEncodes, kRgb, kRotated64K, kRotated64K}}) {
        sim::Testbed bed({.chip = row.chip});
        sim::Dx11Device& device = bed.OpenDx11();
        const DxxResourceArguments resource{
            .width = 64, .height = 64, .bindFlags = row.use, .slices = 2, .format = row.format};
        DxxResourceResult made;
        ASSERT_EQ(device.Call(&Table::CreateResource, &resource, &made), 0u);
        for (const uint32_t slice : {0u, 1u}) {
            const DxxSliceArguments opened{.resource = made.resource,
                                           .slice = slice,
                                           .width = 64,
                                           .height = 64,
                                           .swizzleModes = row.offered};
            DxxSliceResult result;
            EXPECT_EQ(device.Call(&Table::OpenSlice, &opened, &result), 0u);
            EXPECT_EQ(result.swizzleModes, row.answer);
        }
        device.Call(&Table::DestroyResource, made.resource);
    }
}

/// The CPU's changes to a copy are written back by commands that the host may refuse to run. They must not be
/// lost.
TEST(Direct3D11Surfaces, KeepCpuWritesWhenTheHostRefusesToCopyThemBack) {
    constexpr int kBothTries = 2;  // the library asks a second time after a refusal
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx11Device& device = bed.OpenDx11();
        const sim::SurfaceHandle handle = device.CreateSurface({.width = 64, .height = 32});
        VideoSurface& surface = *FindAt<DxxVideoSurface>(device.PlaceOf(handle.resource));
        std::byte& first = device.View(handle).bytes[0];  // in the surface itself; the CPU gets a copy
        std::byte* data = nullptr;
        uint32_t pitch = 0;
        ASSERT_EQ(surface.LockAllocation(/*flags=*/0, data, pitch), Status::Ok);
        *data = std::byte{9};
        bed.faults.Fail(Callback::DxxReleaseCommandBuffer, kBothTries);
        EXPECT_NE(surface.UnlockAllocation(), Status::Ok);
        // The CPU's value is written back before the next use of the surface.
        first = std::byte{};
        surface.AnnounceUse(VideoSurface::kReadUse);
        EXPECT_EQ(first, std::byte{9});

        // Now the GPU has written to the surface. If the host refuses to copy that for the CPU, the lock
        // fails, and the next one gets the data.
        first = std::byte{5};
        surface.MarkWritten();
        bed.faults.Fail(Callback::DxxReleaseCommandBuffer, kBothTries);
        EXPECT_NE(surface.LockAllocation(0, data, pitch), Status::Ok);
        ASSERT_EQ(surface.LockAllocation(0, data, pitch), Status::Ok);
        EXPECT_EQ(*data, std::byte{5});
        EXPECT_EQ(surface.UnlockAllocation(), Status::Ok);
    }
}

decltype(DxxRuntimeCallbacks::LockAllocation) hostLock = nullptr;

/// Replaces the host's callback: locks the memory, but returns no address.
uint32_t LockWithoutAddress(HostHandle device, const DxxLockRequest* request, DxxLockedMemory* memory,
                            uint32_t flags) {
    const uint32_t result = hostLock(device, request, memory, flags);
    memory->data = nullptr;
    return result;
}

TEST(Direct3D11Surfaces, AreUnlockedWhenTheHostsLockReturnsNoAddress) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11([](sim::Dx11Host::Records& records) {
        hostLock = std::exchange(records.args.callbacks.LockAllocation, LockWithoutAddress);
    });
    const sim::SurfaceHandle handle = device.CreateSurface({.width = 64, .height = 32});
    VideoSurface& surface = *FindAt<DxxVideoSurface>(device.PlaceOf(handle.resource));
    const auto count = [&](Callback which) { return bed.journal.Count(which); };
    const auto locks = count(Callback::DxxLockAllocation), unlocks = count(Callback::DxxUnlockAllocation);
    EXPECT_EQ(surface.Lock(/*flags=*/0), Status::Failed);
    EXPECT_EQ(surface.Lock(VideoSurface::kDoNotWait), Status::Busy) << "the caller may try again";
    EXPECT_EQ(count(Callback::DxxLockAllocation), locks + 2);
    EXPECT_EQ(count(Callback::DxxUnlockAllocation), unlocks + 2);
    // The surface isn't locked, so it can't be unlocked.
    EXPECT_NE(surface.Unlock(), Status::Ok);
}

/// Data that the library passes to the host: when it creates a context, and for a copy on that context.
struct GivenData {
    const void* toContext = nullptr;
    std::array<const void*, 3> toCopy{};
} given;
decltype(DxxRuntimeCallbacks::CreateContext) hostCreateContext = nullptr;

/// The host repeats a copy that it has prepared. It gets three pointers into the data that the context was
/// created with, and only the host knows what is there.
TEST(Direct3D11SurfaceCopies, PassPointersIntoTheContextsDataToTheHost) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11([](sim::Dx11Host::Records& records) {
        hostCreateContext = std::exchange(records.args.callbacks.CreateContext,
                                          [](HostHandle host, const DxxContextRequest* request,
                                             DxxCreatedObject* created, const void* data) {
                                              given.toContext = data;
                                              return hostCreateContext(host, request, created, data);
                                          });
        records.args.callbacks.BltOnContext = [](HostHandle, HostHandle, const DxxContextBltRecord* blit) {
            std::ranges::copy(blit->data, given.toCopy.begin());
            return 0u;
        };
    });
    const auto surfaceOf = [&](sim::SurfaceHandle handle) {
        return FindAt<DxxVideoSurface>(device.PlaceOf(handle.resource));
    };
    const PreparedBlit blit{.destination = surfaceOf(device.CreateSurface({.width = 64, .height = 32})),
                            .source = surfaceOf(device.CreateSurface({.width = 64, .height = 32}))};
    ASSERT_EQ(device.Library()->GetBlitModule().HostBltEx(blit), Status::Ok);
    const auto* const start = static_cast<const std::byte*>(given.toContext);
    constexpr size_t kFirst = 8, kSecond = 72, kThird = 136;  // offsets of the parts in the context's data
    EXPECT_EQ(given.toCopy, (std::array<const void*, 3>{start + kFirst, start + kSecond, start + kThird}));
}

/// Commands that the host defers still write to the surface. Its memory must not be reused before they have
/// run: the simulated GPU reports writes to freed memory.
TEST(Direct3D11Surfaces, KeepTheirMemoryUntilDeferredDrawsHaveRun) {
    constexpr int kBothTries = 2;  // the library asks a second time after a refusal
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const sim::SurfaceHandle kept = device.CreateSurface({.width = 64, .height = 32}),
                             gone = device.CreateSurface({.width = 64, .height = 32});
    const auto writer = device.Library()->MainWriter();
    const auto fill = [&](sim::SurfaceHandle handle) {
        VideoSurface& surface = *FindAt<DxxVideoSurface>(device.PlaceOf(handle.resource));
        EXPECT_EQ(FillByDrawing(surface, {0, 0, 64, 32}, 0x108080), Status::Ok);
    };
    // The host defers the commands that fill the first surface, and runs them with those for the second one.
    fill(gone);
    bed.faults.Fail(Callback::DxxReleaseCommandBuffer, kBothTries);
    writer->SubmitCommitted();
    device.DestroySurface(gone);
    fill(kept);
    writer->SubmitCommitted();
}

/// The host defers the decode engine's commands, and the picture is reported as failed. The engine writes to
/// the target later, which must still exist.
TEST(Direct3D11Surfaces, KeepTheirMemoryUntilDeferredDecodingHasRun) {
    constexpr int kBothTries = 2;  // the library asks a second time after a refusal
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    sim::ClipPlayer player(device, MainClip());
    const sim::Clip::Picture& picture = MainClip().pictures[0];
    const auto decode = [&] {
        const sim::SurfaceHandle target = device.CreateSurface(
            {.width = picture.width, .height = picture.height, .use = sim::Use::DecodeTarget});
        const uint32_t result = player.Decoder().Decode(target, picture.buffers);
        device.DestroySurface(target);
        return result;
    };
    const auto countReleases = [&] { return bed.journal.Count(Callback::DxxReleaseCommandBuffer); };
    // Count the submissions of a picture, to refuse the last one of the next: the decode engine's job.
    ASSERT_EQ(decode(), 0u);
    const auto before = countReleases();
    ASSERT_EQ(decode(), 0u);
    bed.faults.Fail(Callback::DxxReleaseCommandBuffer, kBothTries,
                    static_cast<int>(countReleases() - before) - 1);
    EXPECT_NE(decode(), 0u);
    EXPECT_EQ(decode(), 0u);
}

/// Large pictures are decoded into memory that the CPU can't see.
TEST(Direct3D11Surfaces, SlicesOfLargeDecodeTargetsLieInGpuOnlyMemory) {
    sim::Testbed bed;
    sim::Dx11Device& device = bed.OpenDx11();
    const SurfaceMemoryStats& stats = device.Library()->GetResourceModule().Stats();
    const sim::SurfaceHandle targets =
        device.CreateSurface({.width = 3840, .height = 2160, .use = sim::Use::DecodeTarget, .count = 2});
    EXPECT_GT(stats[SurfaceMemoryStats::CounterOf(HeapType::GpuOnly)], 0);
    EXPECT_EQ(stats[SurfaceMemoryStats::CounterOf(HeapType::GpuOnly)], stats[SurfaceMemoryStats::kDecode]);
    EXPECT_FALSE(FindAt<DxxVideoSurface>(device.PlaceOf(targets.resource))->Slice(1)->IsLockable());
}

TEST(Direct3D11EngineContext, IsReportedAsHealthyOnlyWhileTheDecodeEngineIsDone) {
    sim::Testbed bed;
    // The host reports the end of each decode job. Without these reports, each context counts as healthy.
    adapter_b::kEngineFlags.Put(bed.recordB, adapter_b::kMarksJobs);
    sim::Dx11Device& device = bed.OpenDx11();
    GpuJobContext& context = device.Library()->GetEngineWriter(EngineKind::Decode)->Context();
    const sim::Clip film = sim::OpenClip("h264_main.h264");
    sim::ClipPlayer player(device, film);
    ASSERT_EQ(player.DecodeNext(), 0u);
    EXPECT_TRUE(context.IsContextHealthy());
    bed.gpu.Hold();
    ASSERT_EQ(player.DecodeNext(), 0u);
    EXPECT_FALSE(context.IsContextHealthy());
    bed.gpu.Release();
    EXPECT_TRUE(context.IsContextHealthy());
}

}  // namespace
}  // namespace mmd::dxx_surfaces_test
