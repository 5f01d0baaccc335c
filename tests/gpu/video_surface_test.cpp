#include "gpu/video_surface.h"

#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <map>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "gpu/surface_rect.h"
#include "module/process_state.h"
#include "support/failing_heap.h"

namespace mmd::video_surface_test {
namespace {

using sim::Callback;

constexpr uint32_t kHostFailure = 0x80004005;  // the error code that hosts get

/// A value that differs between neighbouring bytes, rows and planes.
std::byte PixelByte(size_t plane, uint32_t row, size_t column) {
    return std::byte(plane * 89 + row * 31 + column * 7 + column / 256);
}

/// Writes every plane through its CPU address, and compares the host's view of the surface.
void ExpectHostToSeeCpuWrites(SurfaceBed& bed, VideoSurface& surface) {
    SCOPED_TRACE(std::string(GetSurfaceFormatName(surface.GetFormat())) + ' ' +
                 std::to_string(surface.GetWidth()) + " x " + std::to_string(surface.GetHeight()));
    ASSERT_EQ(surface.Lock(VideoSurface::kDiscard), Status::Ok);
    EXPECT_EQ(surface.Lock(/*flags=*/0), Status::Failed) << "it is already locked";
    const SurfaceView& frame = *surface.GetPlane(PlaneRole::Frame);
    size_t planes = 0;
    for (; const HwSurface* plane = frame.GetPlaneResource(planes); ++planes) {
        for (uint32_t row = 0; row < plane->height; ++row) {
            std::byte* bytes = plane->cpuAddress + size_t{row} * plane->pitch * plane->bytesPerElement;
            for (size_t i = 0; i < size_t{plane->width} * plane->bytesPerElement; ++i) {
                bytes[i] = PixelByte(planes, row, i);
            }
        }
    }
    EXPECT_EQ(surface.Unlock(), Status::Ok);
    EXPECT_EQ(surface.Unlock(), Status::Failed);

    // The host sees the same planes, at the same addresses and with the same contents.
    const sim::SurfaceView view = bed.dx9.View(bed.HandleOf(surface));
    ASSERT_EQ(planes, view.layout.planeCount);
    for (size_t i = 0; i < planes; ++i) {
        const HwSurface& plane = *frame.GetPlaneResource(i);
        EXPECT_FALSE(plane.cpuAddress);
        EXPECT_EQ(plane.GetGpuAddress(),
                  bed.dx9.Facts(bed.HandleOf(surface)).address + view.layout.planes[i].offset);
        for (uint32_t row = 0; row < plane.height; ++row) {
            const std::span<std::byte> bytes = view.Row(i, row);
            const size_t count = size_t{plane.width} * plane.bytesPerElement;
            ASSERT_LE(count, bytes.size());
            size_t at = 0;
            while (at < count && bytes[at] == PixelByte(i, row, at)) ++at;
            ASSERT_EQ(at, count) << "plane " << i << " row " << row;
        }
    }
}

TEST(VideoSurface, CpuWritesReachTheMemoryThatTheHostSees) {
    using enum SurfaceFormat;
    struct Size {
        uint32_t width, height;
    };
    constexpr Size kSizes[] = {{64, 48}, {1, 1}, {257, 33}, {16384, 2}, {2, 16384}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip});
        for (const SurfaceFormat format :
             {XRGB8888, ARGB8888, RGB565, ARGB1555, RGB2101010, X8, XX88, X32B32G32R32F, NV12, YV12, YUY2,
              UYVY, AYUV8888, P010, ABGR8888, R16G16B16A16F, R32G32}) {
            for (const auto& [width, height] : kSizes) {
                OwnedSurface surface;
                ASSERT_EQ(CreateSurface(bed.device, surface, width, height, format,
                                        {.heapType = HeapType::Visible}),
                          Status::Ok);
                EXPECT_EQ(surface->GetWidth(), width);
                ExpectHostToSeeCpuWrites(bed, *surface);
            }
        }
    }
}

TEST(VideoSurface, SupportsTheFormatsOfDecodersBuffers) {
    SurfaceBed bed;
    for (uint32_t number = 150; number <= 158; ++number) {  // the Direct3D 9 numbers of these formats
        Dx9VideoSurface* buffer =
            bed.Create({.width = 40, .height = 3, .format = number, .use = sim::Use::CompressedBuffer});
        ASSERT_TRUE(buffer);
        EXPECT_EQ(SurfaceFormatToD3dFormat(buffer->GetFormat()), number);
        ExpectHostToSeeCpuWrites(bed, *buffer);
    }
}

TEST(VideoSurface, CannotBeCreatedInFormatsThatTheHostLacks) {
    SurfaceBed bed;
    OwnedSurface surface;
    // Codes of `SurfaceFormat`. Those from 9 to 17 are decoders' input, for which only applications create
    // buffers, and hosts have no format for the others.
    for (const uint32_t code : {0, 9, 17, 25, 26, 27, 29, 31, 32, 35, 36}) {
        EXPECT_EQ(CreateSurface(bed.device, surface, 64, 48, SurfaceFormat{code}, PictureRequest(false)),
                  Status::Failed)
            << code;
        EXPECT_FALSE(surface);
    }
    EXPECT_FALSE(bed.bed.journal.Last(Callback::CreateResource)) << "the host must not even be asked";
    EXPECT_EQ(CreateSurface(bed.device, surface, /*width=*/0, 48, SurfaceFormat::NV12, PictureRequest(false)),
              Status::Failed);
    // A layout that isn't supported becomes a linear picture.
    ASSERT_EQ(CreateSurface(bed.device, surface, 64, 48, SurfaceFormat::NV12Stacked, PictureRequest(false)),
              Status::Ok);
    EXPECT_EQ(surface->GetFormat(), SurfaceFormat::NV12);
}

TEST(VideoSurface, FieldPlanesContainEverySecondLine) {
    SurfaceBed bed;
    // Luma has 486 rows, 243 in each field. Plane 1 is chroma, with 243 rows, of which a field has 121.
    VideoSurface& surface = *bed.Create({.width = 720, .height = 486});
    const HwSurface& frame = *surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(1);
    for (const PlaneRole role : {PlaneRole::TopField, PlaneRole::BottomField}) {
        const SurfaceView& view = *surface.GetPlane(role);
        const HwSurface& field = *view.GetPlaneResource(1);
        EXPECT_EQ(view.GetViewHeight(), 243u) << "of luma";
        EXPECT_EQ(field.owner, &view);
        EXPECT_EQ(field.height, 121u);
        EXPECT_EQ(field.pitch, 2 * frame.pitch);
        const uint64_t rows = role == PlaneRole::BottomField;  // before the first one of the field
        EXPECT_EQ(field.offset, frame.offset + rows * frame.pitch * frame.bytesPerElement);
        EXPECT_FALSE(view.GetPlaneResource(2));
        EXPECT_FALSE(view.GetPlaneResource(4));
    }
    // There is no further field, and pictures in RGB have none.
    EXPECT_FALSE(surface.GetPlane(PlaneRole{3}));
    EXPECT_FALSE(bed.Create({.width = 8, .height = 8, .format = sim::kArgb8888})
                     ->GetPlane(PlaneRole::TopField)
                     ->GetPlaneResource(0));
}

TEST(VideoSurface, ReportsFailedHostCallbacksAndWorksAfterwards) {
    const auto create = [](SurfaceBed& bed) {
        OwnedSurface surface;
        const Status status =
            CreateSurface(bed.device, surface, 64, 48, SurfaceFormat::NV12, {.heapType = HeapType::Dynamic});
        EXPECT_EQ(status == Status::Ok, surface != nullptr);
        return surface;
    };
    // Some hosts lack callbacks.
    for (const Callback missing : {Callback::CreateResource, Callback::QueryAllocationInfo}) {
        SurfaceBed poor({.faults = sim::FaultPlan().Without(missing)});
        EXPECT_FALSE(create(poor));
    }
    SurfaceBed unmapped({.faults = sim::FaultPlan().Without(Callback::LockAllocation)});
    EXPECT_EQ(create(unmapped)->Lock(VideoSurface::kDoNotWait), Status::Failed);

    // Others refuse a call, or have no GPU memory left. The next surface can be created and locked.
    SurfaceBed bed;
    bed.bed.faults.Fail(Callback::CreateResource);
    EXPECT_FALSE(create(bed));
    bed.bed.faults.FailAllocation(/*nth=*/1);
    EXPECT_FALSE(create(bed));
    const OwnedSurface surface = create(bed);
    ASSERT_TRUE(surface);
    bed.bed.faults.Fail(Callback::LockAllocation, /*times=*/2);
    EXPECT_EQ(surface->Lock(/*flags=*/0), Status::Failed);
    // Hosts don't say why they refuse. If the caller doesn't want to wait, the surface counts as busy.
    EXPECT_EQ(surface->Lock(VideoSurface::kDoNotWait), Status::Busy);
    EXPECT_FALSE(surface->IsLocked());
    ExpectHostToSeeCpuWrites(bed, *surface);
}

/// The GPU reports a fault if a command writes to memory that no longer exists. Each callback fails once
/// while other commands begin, which may then not be written at all.
TEST(VideoSurface, IsDestroyedOnlyAfterItsCommandsAreSubmitted) {
    using enum sim::Callback;
    for (const sim::Callback refused : {AcquireCommandBuffer, GetCommandBufferSize, AddAllocationRefEx,
                                        AddAllocationRefEx2, QueryContextInfo}) {
        SCOPED_TRACE(sim::NameOf(refused));
        SurfaceBed bed({.chip = sim::kChip143});
        OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::ARGB8888);
        const auto writer = bed.device.MainWriter();
        const auto write = [&](const VideoSurface& target) {
            const CommandScope scope(bed.device);
            const HwSurface& plane = *target.MainPlane();
            writer->WriteWriteData(plane.allocation, plane.GetGpuAddress(), std::array{1u});
        };
        // The surface is destroyed while commands that write to it are pending.
        write(*surface);
        const OwnedSurface other = bed.Make(64, 32, SurfaceFormat::ARGB8888);
        write(*surface);
        bed.bed.faults.Fail(refused);
        write(*other);
        surface.reset();
        writer->SubmitCommitted();
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

TEST(VideoSurface, CreationFailsCleanlyAtEachFailedAllocation) {
    SurfaceBed bed;
    // The first allocation on the heap fails, then the second, until there are no more to fail.
    for (size_t nth = 1;; ++nth) {
        OwnedSurface surface;
        const FailingHeap heap(nth);
        const Status status =
            CreateSurface(bed.device, surface, 64, 48, SurfaceFormat::NV12, PictureRequest(false));
        EXPECT_EQ(status == Status::Ok, !heap.HasFailed()) << nth;
        if (!heap.HasFailed()) break;
        EXPECT_FALSE(surface);
    }
}

TEST(VideoSurface, LockReturnsBusyInsteadOfWaitingIfAsked) {
    SurfaceBed bed;
    VideoSurface& surface = *bed.Create({.width = 64, .height = 48});
    bed.bed.faults.Busy(bed.HandleOf(surface), /*locks=*/2);
    EXPECT_EQ(surface.Lock(VideoSurface::kDoNotWait), Status::Busy);
    EXPECT_EQ(surface.Lock(VideoSurface::kDoNotWait), Status::Busy);
    EXPECT_EQ(surface.Lock(VideoSurface::kDoNotWait), Status::Ok);
    surface.Unlock();
}

TEST(VideoSurface, IsLinearIfTheHostDoesntTileIt) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip});
        // Only in linear planes can a rectangle be aligned to dwords: four elements of one byte.
        OwnedSurface bytes;
        ASSERT_EQ(CreateSurface(bed.device, bytes, 64, 8, SurfaceFormat::X8, PictureRequest(false)),
                  Status::Ok);
        const HwSurface& luma = *bed.Create({.width = 64, .height = 8})->MainPlane();
        for (const HwSurface* plane : {&luma, static_cast<const HwSurface*>(bytes->MainPlane())}) {
            EXPECT_TRUE(plane->IsRectDwordAligned({.left = 4, .right = 12}));
            EXPECT_FALSE(plane->IsRectDwordAligned({.left = 6, .right = 14}));
        }
    }
}

TEST(VideoSurface, TakesItsTileOrSwizzleModeFromTheHost) {
    // Replaces the host's answers about its memory layout.
    static decltype(HostCallbacks::HostQueryAllocationInfo) ask;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip});
        ask = Host().HostQueryAllocationInfo;
        Host().HostQueryAllocationInfo = [](HostHandle device, HostHandle resource, uint32_t subresource,
                                            uint32_t query, void* answer) {
            constexpr uint32_t kTileMode = 4, kSwizzleMode = 17;  // what the library asks for
            constexpr uint32_t kTiled = 9;                        // the answer to both
            ask(device, resource, subresource, query, answer);
            if (query == kTileMode || query == kSwizzleMode) std::memcpy(answer, &kTiled, sizeof(kTiled));
        };
        for (const uint32_t format : {sim::kNv12, sim::kP010, sim::kArgb8888}) {
            VideoSurface& surface = *bed.Create({.width = 64, .height = 48, .format = format});
            const size_t planes = format == sim::kArgb8888 ? 1 : 2;
            for (size_t i = 0; i < planes; ++i) {
                const HwSurface& plane = *surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(i);
                EXPECT_EQ(chip.family < 141 ? plane.tileMode : plane.swizzleMode, 9u)
                    << chip.family << " plane " << i << " of " << GetSurfaceFormatName(surface.GetFormat());
            }
        }
    }
}

TEST(VideoSurface, AttachedRecordsAreCutToTheFixedSizeOfTheirNumber) {
    // Hosts attach records to a surface, by numbers below 10. Number 3 has 12 bytes, and shorter ones are
    // refused.
    SurfaceBlobSet blobs;
    EXPECT_TRUE(blobs.Blob(3).empty());
    const std::array<std::byte, 12> first{std::byte{1}};
    const std::array<std::byte, 20> second{std::byte{2}};
    EXPECT_TRUE(blobs.SetBlob(3, first));
    EXPECT_TRUE(blobs.SetBlob(3, second));
    EXPECT_EQ(blobs.Blob(3).size(), 12u);
    EXPECT_EQ(blobs.Blob(3)[0], std::byte{2});
    EXPECT_FALSE(blobs.SetBlob(3, std::span(first).first(11)));
    EXPECT_FALSE(blobs.SetBlob(10, second));
    EXPECT_TRUE(blobs.Blob(10).empty());
}

TEST(VideoSurface, AddsItsSizeToTheMemoryStatistics) {
    SurfaceBed bed;
    const SurfaceMemoryStats& stats = bed.device.GetResourceModule().Stats();
    // The counters that aren't 0, by their numbers: 0 total, 1 decode targets, 2 shared surfaces, 6 video
    // memory, 7 memory for uploads, and 10 other memory, such as that for staging.
    const auto counters = [&] {
        std::map<size_t, int64_t> counted;
        for (size_t i = 0; i < stats.kCounters; ++i) {
            if (stats[i] != 0) counted[i] = stats[i];
        }
        return counted;
    };
    const sim::SurfaceHandle target =
        bed.dx9.CreateSurface({.width = 256, .height = 8, .use = sim::Use::DecodeTarget});
    using Counters = std::map<size_t, int64_t>;
    constexpr int64_t kBytes = 3072;  // of an NV12 surface: 256 x 8 pixels of 1.5 bytes
    EXPECT_EQ(counters(), (Counters{{0, kBytes}, {1, kBytes}, {6, kBytes}}));
    VideoSurface& surface = *Find<VideoSurface>(bed.dx9.Facts(target).library);
    surface.SetHeapType(HeapType::Staging);
    EXPECT_EQ(counters(), (Counters{{0, kBytes}, {1, kBytes}, {10, kBytes}}));
    surface.SetAccountedSize(1000);  // replaces the size above
    constexpr uint32_t kUploadPool = 4;
    const sim::SurfaceHandle other = bed.dx9.CreateSurface({.width = 256, .height = 8, .pool = kUploadPool});
    EXPECT_EQ(counters(), (Counters{{0, 1000 + kBytes}, {1, 1000}, {2, kBytes}, {7, kBytes}, {10, 1000}}));
    bed.dx9.DestroySurface(target);
    bed.dx9.DestroySurface(other);
    EXPECT_EQ(counters(), Counters{});
}

/// Pictures whose memory layout only the GPU understands are copied for applications that lock them.
class CpuCopyOfSurface : public testing::Test {
protected:
    CpuCopyOfSurface() { surface_.SetNeedsCpuCopy(true); }

    /// The first byte of the surface, not of its copy.
    std::byte& FirstByte() { return bed_.dx9.View(handle_).bytes[0]; }
    /// Locks the surface as an application. Returns the address of the copy, or null if that fails.
    std::byte* Lock(uint32_t flags = 0) {
        HostLockArguments lock{.flags = flags};
        const uint32_t result = bed_.bed.Entries().LockSurface(&bed_.device, surface_.GetTicket(), &lock);
        EXPECT_EQ(result, lock.data ? 0 : kHostFailure);
        EXPECT_EQ(lock.pitch, lock.data ? 256u : 0u) << "the host pads rows to 256 bytes";
        return static_cast<std::byte*>(lock.data);
    }
    /// Ends the newest lock. Fails the test if the host gets another answer.
    void Unlock(uint32_t answer = 0) {
        const void* const unlock = this;  // hosts pass a record, of which only the address is checked
        EXPECT_EQ(bed_.bed.Entries().UnlockSurface(&bed_.device, surface_.GetTicket(), unlock), answer);
    }

    SurfaceBed bed_;
    sim::SurfaceHandle handle_ = bed_.dx9.CreateSurface({.width = 64, .height = 8, .format = sim::kYuy2});
    VideoSurface& surface_ = *Dx9VideoSurface::FindForGpu(bed_.device, handle_.resource, 0);
};

TEST_F(CpuCopyOfSurface, IsWrittenBackAtTheLastUnlock) {
    // Two locks get the same copy. Only the second unlock writes it back; a third one does nothing.
    FirstByte() = std::byte{1};
    std::byte* data = Lock(HostLockArguments::kReadOnly);
    ASSERT_TRUE(data);
    EXPECT_EQ(*data, std::byte{1});
    EXPECT_EQ(Lock(), data);
    *data = std::byte{2};
    Unlock();
    EXPECT_EQ(FirstByte(), std::byte{1});
    Unlock();
    EXPECT_EQ(FirstByte(), std::byte{2});
    Unlock();

    // Releasing the copy also ends its locks, and so does the end of the surface.
    *Lock() = std::byte{3};
    EXPECT_EQ(surface_.ReleaseAllocation(), Status::Ok);
    EXPECT_EQ(FirstByte(), std::byte{3});
    EXPECT_EQ(surface_.UnlockAllocation(), Status::Failed);
    *Lock() = std::byte{4};
    bed_.dx9.DestroySurface(handle_);
}

TEST_F(CpuCopyOfSurface, KeepsChangesThatCouldNotBeWrittenBack) {
    // Writes the value to the copy, but the host refuses to copy it back.
    const auto failToWrite = [&](uint8_t value) {
        *Lock() = std::byte{value};
        bed_.bed.faults.Fail(Callback::Blt);
        Unlock(kHostFailure);
        EXPECT_NE(FirstByte(), std::byte{value});
    };
    failToWrite(1);
    EXPECT_EQ(*Lock(HostLockArguments::kReadOnly), std::byte{1});
    Unlock();
    EXPECT_EQ(FirstByte(), std::byte{1});

    // The next use by the GPU writes the change back.
    failToWrite(2);
    surface_.AnnounceUse(VideoSurface::kReadUse);
    EXPECT_EQ(FirstByte(), std::byte{2});

    // If the GPU writes the surface, the change is lost.
    failToWrite(3);
    FirstByte() = std::byte{4};
    surface_.AnnounceUse(VideoSurface::kWriteUse);
    surface_.AnnounceUse(VideoSurface::kReadUse);
    EXPECT_EQ(*Lock(HostLockArguments::kReadOnly), std::byte{4});
    Unlock();
}

TEST_F(CpuCopyOfSurface, IsRefreshedAfterTheGpuHasWrittenTheSurface) {
    // An application changes a copy that it has locked for reading: that isn't written back, but the value
    // shows whether later locks get the same copy.
    FirstByte() = std::byte{1};
    *Lock(HostLockArguments::kReadOnly) = std::byte{9};
    Unlock();
    EXPECT_EQ(FirstByte(), std::byte{1});
    // The copy is still used after the GPU has read the surface, but not once it has written it.
    FirstByte() = std::byte{2};
    surface_.AnnounceUse(VideoSurface::kReadUse);
    EXPECT_EQ(*Lock(HostLockArguments::kReadOnly), std::byte{9});
    Unlock();
    surface_.AnnounceUse(VideoSurface::kWriteUse);
    EXPECT_EQ(*Lock(HostLockArguments::kReadOnly), std::byte{2});
    Unlock();
}

TEST_F(CpuCopyOfSurface, LockFailsIfTheCopyCannotBeMade) {
    for (const Callback refused : {Callback::CreateResource, Callback::Blt, Callback::LockAllocation}) {
        bed_.bed.faults.Fail(refused);
        EXPECT_FALSE(Lock());
        Unlock();  // has nothing to do, which is no error for the host
    }
    EXPECT_TRUE(Lock());
    Unlock();
    // The host locks surfaces itself that need no copy.
    surface_.SetNeedsCpuCopy(false);
    EXPECT_FALSE(Lock());
}

TEST_F(CpuCopyOfSurface, ContainsLumaAndChroma) {
    VideoSurface& picture = *bed_.Create({.width = 64, .height = 8});
    bed_.dx9.View(bed_.HandleOf(picture)).Row(/*plane=*/1, /*row=*/3)[5] = std::byte{77};
    std::byte* data = nullptr;
    uint32_t pitch = 0;
    ASSERT_EQ(picture.LockAllocation(VideoSurface::kReadOnly, data, pitch), Status::Ok);
    EXPECT_EQ(data[(8 + 3) * pitch + 5], std::byte{77}) << "chroma follows the 8 rows of luma";
    EXPECT_EQ(picture.UnlockAllocation(), Status::Ok);
}

}  // namespace
}  // namespace mmd::video_surface_test
