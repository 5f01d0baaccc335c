#include "frontend/d3d9/dx9_surface.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <optional>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "module/object_registry.h"
#include "simulator/host/dx9_host.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd::dx9_surface_test {
namespace {

using sim::Callback;
using testing::ElementsAre;
using testing::IsEmpty;

// `SurfaceBed` has a device of the library (`device`), the host's side of it (`dx9`), and the simulated host
// and GPU (`bed`). The host creates surfaces with `dx9.CreateSurface`, for which the library has a
// `Dx9VideoSurface`. They are NV12 unless a format is given.

/// Flags of `HostAllocationRecord`, in which the library says what memory a surface needs: the surface isn't
/// for overlays; it is a decoder's input buffer; the library has chosen the heaps; engines access its memory
/// by physical addresses.
constexpr uint32_t kNoOverlay = 0x1, kIsBuffer = 0x10, kHasHeaps = 0x40, kPhysicalAccess = 0x800;

TEST(Direct3D9Surface, CreationChoosesTheHeapByTheMemoryPool) {
    struct Case {
        const char* what;
        HostCreateArguments arguments;
        HeapType heapType;  ///< of the surface, or `kRefused` if none is created
    };
    using enum HostCreateArguments::Pool;
    constexpr uint32_t kNoPool = 0, kAlsoVideoMemory = 3, kUnknownPool = 6;
    constexpr uint32_t kProcessorTarget = 1 << 23;
    constexpr HeapType kRefused{~0u};
    // Targets of video processors can't lie in system memory, to which the GPU's programs can't write. The
    // format doesn't matter.
    constexpr Case kCases[] = {
        {"no pool", {.format = sim::kNv12, .pool = kNoPool}, kRefused},
        {"system memory", {.format = sim::kNv12, .pool = kSystemMemory}, HeapType::System},
        {"system memory", {.format = sim::kNv12, .pool = kSystemMemory, .flags = kProcessorTarget}, kRefused},
        {"video memory",
         {.format = sim::kNv12, .pool = kAlsoVideoMemory, .flags = kProcessorTarget},
         HeapType::Video},
        {"uploads", {.format = sim::kNv12, .pool = kUploadMemory}, HeapType::Upload},
        {"the host's choice", {.format = sim::Fourcc("NV11"), .pool = kHostsChoice}, HeapType::HostsChoice},
        {"unknown pool", {.format = sim::kNv12, .pool = kUnknownPool}, kRefused},
    };
    SurfaceBed bed;
    for (const Case& each : kCases) {
        SCOPED_TRACE(each.what);
        HostAllocationRecord record{.width = 64, .height = 48};
        const Ticket ticket =
            Dx9VideoSurface::Create(&bed.device, &each.arguments, /*subresource=*/0, &record);
        const auto* const surface = Find<VideoSurface>(ticket);
        EXPECT_EQ(surface ? surface->GetHeapType() : kRefused, each.heapType);
        Dx9VideoSurface::Destroy(&bed.device, ticket);
    }
    // Calls without a device, the request, or the host's record.
    HostAllocationRecord record;
    EXPECT_EQ(Dx9VideoSurface::Create(nullptr, &kCases[1].arguments, /*subresource=*/0, &record),
              Ticket::None);
    EXPECT_EQ(Dx9VideoSurface::Create(&bed.device, nullptr, 0, &record), Ticket::None);
    EXPECT_EQ(Dx9VideoSurface::Create(&bed.device, &kCases[1].arguments, /*subresource=*/0, nullptr),
              Ticket::None);
}

TEST(Direct3D9Surface, IsNotLockedOrDestroyedWithoutADevice) {
    SurfaceBed bed;
    const HostCreateArguments arguments{.format = sim::kNv12, .pool = HostCreateArguments::kVideoMemory};
    HostAllocationRecord record{.width = 64, .height = 48};
    const Ticket ticket = Dx9VideoSurface::Create(&bed.device, &arguments, /*subresource=*/0, &record);
    Find<VideoSurface>(ticket)->SetNeedsCpuCopy(true);  // only surfaces with a copy can be locked by the host
    constexpr uint32_t kFailed = 0x80004005;
    HostLockArguments lock;
    EXPECT_EQ(Dx9VideoSurface::LockByHost(nullptr, ticket, &lock), kFailed);
    EXPECT_EQ(Dx9VideoSurface::UnlockByHost(nullptr, ticket, &lock), 0u);
    Dx9VideoSurface::Destroy(nullptr, ticket);
    EXPECT_TRUE(Find<VideoSurface>(ticket));
    Dx9VideoSurface::Destroy(&bed.device, ticket);
    EXPECT_FALSE(Find<VideoSurface>(ticket));
}

TEST(Direct3D9Surface, TellsTheHostWhichFormatAndFlagsToAllocateWith) {
    struct Case {
        uint32_t format, use;        ///< of the application's request
        uint32_t flags, hostFormat;  ///< that the host gets
    };
    constexpr uint32_t kBuffer = HostCreateArguments::kCompressedBuffer;
    constexpr Case kCases[] = {
        {sim::kNv12, 0, kNoOverlay | kPhysicalAccess, sim::kNv12},
        {sim::kYuy2, HostCreateArguments::kDecodeTarget, kNoOverlay | kPhysicalAccess, sim::kYuy2},
        {sim::kRgb565, 0, kNoOverlay, sim::kRgb565},
        {sim::kBitstream, kBuffer, kNoOverlay | kIsBuffer, sim::kXrgb8888},
    };
    // Formats of videos need memory with physical access, as encode engines may read them. The host has set
    // `kNoOverlay` and a memory layout in its record. The library only makes buffers linear, which is 0.
    constexpr uint32_t kHostsLayout = 5, kLinear = 0;
    SurfaceBed bed;
    for (const Case& each : kCases) {
        const HostCreateArguments arguments{
            .format = each.format, .pool = HostCreateArguments::kVideoMemory, .flags = each.use};
        HostAllocationRecord record{.flags = kNoOverlay, .width = 64, .height = 48, .swizzle = kHostsLayout};
        Dx9VideoSurface::Destroy(
            &bed.device, Dx9VideoSurface::Create(&bed.device, &arguments, /*subresource=*/0, &record));
        EXPECT_EQ(record.flags, each.flags);
        EXPECT_EQ(record.format, each.hostFormat);
        EXPECT_EQ(record.swizzle, each.use == kBuffer ? kLinear : kHostsLayout);
    }
}

TEST(Direct3D9Surface, RequestsTheDecodersPreferredHeapsForDecodeTargets) {
    struct Case {
        sim::Chip chip;
        uint32_t format;
        /// The preferred first; empty if the host chooses. 0: video memory that the CPU can access, 1: other
        /// video memory, 2: system memory, 3: cached system memory.
        std::vector<uint32_t> heaps;
    };
    const Case kCases[] = {
        {sim::kChip110, sim::kNv12, {0}},
        {sim::kChip130, sim::kP010, {1, 0}},
        {sim::kChip146, sim::kNv12, {3, 2, 0}},
        {sim::kChip146, sim::kYuy2, {}},
    };
    for (const Case& each : kCases) {
        SurfaceBed bed({.chip = each.chip});
        const HostCreateArguments arguments{.format = each.format,
                                            .pool = HostCreateArguments::kVideoMemory,
                                            .resource = 1,  // it belongs to an application
                                            .flags = HostCreateArguments::kDecodeTarget};
        HostAllocationRecord record{.width = 64, .height = 48};
        Dx9VideoSurface::Destroy(
            &bed.device, Dx9VideoSurface::Create(&bed.device, &arguments, /*subresource=*/0, &record));
        EXPECT_EQ(record.flags, each.heaps.empty() ? kPhysicalAccess : kPhysicalAccess | kHasHeaps);
        EXPECT_EQ(std::vector(record.heaps.begin(), record.heaps.begin() + record.heapCount), each.heaps);
    }
}

TEST(Direct3D9Surface, IsReplacedByItsRedirectionTargetUntilThatIsDestroyed) {
    SurfaceBed bed;
    const sim::SurfaceHandle handle = bed.dx9.CreateSurface({.width = 64, .height = 48});
    const auto resolve = [&] { return Dx9VideoSurface::FindForGpu(bed.device, handle.resource, 0); };
    Dx9VideoSurface* own = resolve();
    Dx9VideoSurface* other = bed.Create({.width = 64, .height = 48});
    own->RedirectTo(other);
    EXPECT_EQ(resolve(), other);
    EXPECT_EQ(bed.dx9.Facts(handle).link, bed.HandleOf(*other));
    own->RedirectTo(nullptr);
    EXPECT_EQ(resolve(), own);
    EXPECT_FALSE(bed.dx9.Facts(handle).link);

    // The other surface is destroyed, first as the target of a redirection, and then as its source. In both
    // cases the first surface stands for itself again.
    own->RedirectTo(other);
    bed.dx9.DestroySurface(bed.HandleOf(*other));
    EXPECT_EQ(resolve(), own);
    other = bed.Create({.width = 64, .height = 48});
    other->RedirectTo(own);
    bed.dx9.DestroySurface(bed.HandleOf(*other));
    EXPECT_EQ(resolve(), own);
}

TEST(Direct3D9Surface, ReadsAndSetsPropertiesOfItsHostAllocation) {
    SurfaceBed bed;
    Dx9VideoSurface& surface = *bed.Create({.width = 64, .height = 48});
    const sim::SurfaceHandle handle = bed.HandleOf(surface);
    // The host's values 13, 14 and 15, whose meaning only the host knows. Value 13 counts only if it is 1.
    bed.bed.allocations.Change(handle, [](sim::SurfaceFacts& facts) { facts.hostWords = {2, 14, 15}; });
    EXPECT_FALSE(surface.IsHostInfo13Set());
    EXPECT_EQ(surface.QueryHostInfo14(), 14u);
    EXPECT_EQ(surface.QueryHostInfo15(), 15u);

    // The number of its memory is queried once.
    EXPECT_EQ(surface.CachedAllocationNumber(), sim::ShortNameOf(bed.dx9.Facts(handle).allocation));
    bed.bed.journal.calls.clear();
    EXPECT_EQ(surface.CachedAllocationNumber(), sim::ShortNameOf(bed.dx9.Facts(handle).allocation));
    EXPECT_THAT(bed.bed.journal.calls, IsEmpty());

    // What the library tells the host.
    constexpr HostColorConversion kConversion;
    surface.SetColorConversion(&kConversion);
    EXPECT_TRUE(bed.dx9.Facts(handle).convertsColors);
    surface.SetColorConversion(nullptr);
    EXPECT_FALSE(bed.dx9.Facts(handle).convertsColors);
    surface.AnnounceUse(VideoSurface::kWriteUse);
    EXPECT_EQ(bed.bed.journal.Last(Callback::LockAllocationEx)->Record<HostAccessRecord>().flags,
              HostAccessRecord::kWrite);
    surface.ReportToHost();
    EXPECT_EQ(bed.bed.journal.Last(Callback::SetAllocationProperty)->Record<HostAllocationProperty>().kind,
              HostAllocationProperty::kPlain);
}

/// A device that can show surfaces on an underlay, and records what it sends to the driver.
struct UnderlayDevice : GpuDevice {
    using GpuDevice::GpuDevice;
    bool HasDisplayPlane() const override { return true; }
    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte>,
                    EscapeOptions) override {
        constexpr uint32_t kSurfaceLayout = 0x01003703;
        EXPECT_EQ(code, kSurfaceLayout);
        sent.emplace_back(input.size() / 4);
        std::memcpy(sent.back().data(), input.data(), input.size());
        return status;
    }

    std::vector<std::vector<uint32_t>> sent;
    uint32_t status = 0;  ///< the driver's answer; 0 for success
};

/// A surface that an underlay may show.
struct UnderlaySurface : Dx9VideoSurface {
    UnderlaySurface(GpuDevice& device, HostHandle resource, uint32_t format)
        : Dx9VideoSurface(device, {.format = format, .pool = HostCreateArguments::kVideoMemory}, 0,
                          {.width = 64, .height = 48, .resource = resource}) {
        underlayCapable_ = true;
    }
};

/// Hosts free a surface's memory as soon as the library has returned from its destruction, so the commands
/// that use it must have been submitted.
TEST(Direct3D9Surface, SubmitsPendingCommandsBeforeItIsDestroyed) {
    SurfaceBed bed;
    const OwnedSurface copy = bed.Make(64, 48, SurfaceFormat::NV12);
    const sim::SurfaceHandle handle = bed.dx9.CreateSurface({.width = 64, .height = 48});
    std::ranges::fill(bed.dx9.View(handle).Row(0, 10), std::byte{99});
    BlitSurface(*copy, *Dx9VideoSurface::FindForGpu(bed.device, handle.resource, 0));
    bed.dx9.DestroySurface(handle);
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_EQ(bed.Look(*copy).Row(0, 10)[20], std::byte{99});
}

/// The host may not know the tiling yet. If the library took the answer 0 for linear, it would write linear
/// data into a tiled surface.
TEST(Direct3D9Surface, IsUnusableUntilTheHostReportsItsTiling) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        // In each round, the host refuses to answer another query about a new surface, until there are no
        // more queries to refuse.
        bool isRefused = true;
        for (int question = 0; isRefused; ++question) {
            SCOPED_TRACE(testing::Message() << chip.family << ", question " << question);
            const sim::SurfaceHandle handle = bed.dx9.CreateSurface({.width = 64, .height = 48});
            // Whether the library takes the surface for a tiled one; empty if it can't use it.
            const auto isInTiles = [&] {
                const auto* surface = Dx9VideoSurface::FindForGpu(bed.device, handle.resource, 0);
                return surface ? std::optional(!surface->MainPlane()->IsLinear()) : std::nullopt;
            };
            bed.bed.faults.Fail(Callback::QueryAllocationInfo, /*times=*/1, /*after=*/question);
            const std::optional<bool> answer = isInTiles();
            bed.bed.faults = {};
            isRefused = !answer;
            EXPECT_NE(answer, false);
            EXPECT_EQ(isInTiles(), true) << "once the host answers";
        }
    }
}

/// The last three queries concern tiling only, so a linear surface can be used even if the host refuses them.
TEST(Direct3D9Surface, IsUsableIfLinearEvenIfTilingQueriesFail) {
    SurfaceBed bed({.chip = sim::kChip130});
    const auto countQuestions = [&] { return bed.bed.journal.Count(Callback::QueryAllocationInfo); };
    // Whether the GPU can use a new surface.
    const auto use = [&] {
        const sim::SurfaceHandle handle = bed.dx9.CreateSurface({.width = 64, .height = 48});
        return Dx9VideoSurface::FindForGpu(bed.device, handle.resource, 0) != nullptr;
    };
    const auto before = countQuestions();
    ASSERT_TRUE(use());
    // Refuses one of the last four queries, counted from the end.
    const auto questions = static_cast<int>(countQuestions() - before);
    for (int last = 1; last <= 4; ++last) {
        bed.bed.faults.Fail(Callback::QueryAllocationInfo, /*times=*/1, /*after=*/questions - last);
        EXPECT_EQ(use(), last <= 3) << last;
        bed.bed.faults = {};
    }
}

TEST(Direct3D9Surface, ReportsItsLayoutToTheDriverWhenTheUnderlayStateChanges) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        SurfaceBed bed({.chip = chip, .underlay = true});
        UnderlayDevice device(bed.device.Adapter(), bed.dx9.Handle());
        const sim::SurfaceHandle handle = bed.dx9.CreateSurface({.width = 64, .height = 48});
        UnderlaySurface surface(device, handle.resource, sim::kNv12);
        ASSERT_EQ(surface.SetupAllocation(), Status::Ok);
        // Without a registration for the underlay's events, nothing is sent.
        surface.ApplyUnderlayState(/*force=*/true);
        EXPECT_THAT(device.sent, IsEmpty());
        EXPECT_EQ(surface.EnsureUnderlayEvents(), Status::Ok);
        EXPECT_EQ(surface.EnsureUnderlayEvents(), Status::Failed) << "only once for each surface";

        // The driver refuses the first message, gets it again, and needs no third one.
        constexpr uint32_t kRefuses = 1, kAccepts = 0;
        device.status = kRefuses;
        surface.ApplyUnderlayState(/*force=*/false);
        device.status = kAccepts;
        surface.ApplyUnderlayState(/*force=*/false);
        surface.ApplyUnderlayState(/*force=*/false);
        if (chip.family >= 142) {  // these GPUs report nothing
            EXPECT_THAT(device.sent, IsEmpty());
            continue;
        }
        EXPECT_EQ(device.sent.size(), 2u);
        surface.ApplyUnderlayState(/*force=*/true);
        ASSERT_EQ(device.sent.size(), 3u);
        device.sent.back().resize(15);  // the values after these are reserved
        const auto allocation = sim::ShortNameOf(bed.dx9.Facts(handle).allocation);
        const uint32_t linear = chip.family == 141 ? 0 : 9;  // the GPU's number of the memory layout
        // The message has the number of the surface's memory, and at last for luma and chroma the offset in
        // bytes and the pitch in elements: rows have 256 bytes, and a Cb and Cr together are one element.
        EXPECT_THAT(device.sent.back(),
                    ElementsAre(/*size=*/128, /*constant=*/2, allocation, /*most videos, by two rules=*/2, 2,
                                /*state=*/2, linear, /*for tiles=*/0, 0, /*reserved=*/0, /*luma=*/0, 256,
                                /*chroma=*/256 * 48, 128, /*reserved=*/0));

        // The driver knows the state that it has announced itself, so it gets no message. But if it announces
        // a change of the underlay, it needs the layout again.
        RegistryNotice notice{.kind = NoticeKind::UnderlayState, .device = &device, .value = 1};
        ObjectRegistry::Get()->Publish(notice);
        surface.ApplyUnderlayState(/*force=*/false);
        EXPECT_EQ(device.sent.size(), 3u);
        notice = {.kind = NoticeKind::UnderlayChange, .device = &device, .value = 2};
        ObjectRegistry::Get()->Publish(notice);
        surface.ApplyUnderlayState(/*force=*/false);
        EXPECT_EQ(device.sent.size(), 4u);
    }
}

}  // namespace
}  // namespace mmd::dx9_surface_test
