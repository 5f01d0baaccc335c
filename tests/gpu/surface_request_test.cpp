// The requests that the library sends to the host for new surfaces.

#include <array>
#include <gtest/gtest.h>
#include <optional>

#include "gpu/blit_module.h"
#include "gpu/surface_bed.h"
#include "gpu/surface_lock.h"

namespace mmd::surface_request_test {
namespace {

using Heaps = std::array<uint32_t, HostCreateRecord::kHeaps>;

/// The host's record of a request; empty if the library doesn't send one.
std::optional<HostCreateRecord> Ask(SurfaceBed& bed, const SurfaceRequest& request, uint32_t width = 64,
                                    SurfaceFormat format = SurfaceFormat::NV12) {
    bed.bed.journal.calls.clear();
    OwnedSurface surface;
    CreateSurface(bed.device, surface, width, 48, format, request);
    const sim::HostCall* call = bed.bed.journal.Last(sim::Callback::CreateResource);
    return call ? std::optional(call->Record<HostCreateRecord>()) : std::nullopt;
}

TEST(SurfaceRequest, PacksOneAndTwoByteElementsIntoFourBytes) {
    SurfaceBed bed;
    // The host gets the size in pixels of four bytes, rounded up.
    const auto bytes = Ask(bed, {}, /*width=*/7, SurfaceFormat::X8);
    const auto pairs = Ask(bed, {}, /*width=*/7, SurfaceFormat::XX88);
    EXPECT_EQ(bytes->format, sim::kXrgb8888);
    EXPECT_EQ(bytes->width, 2u);
    EXPECT_EQ(pairs->format, sim::kXrgb8888);
    EXPECT_EQ(pairs->width, 4u);
}

TEST(SurfaceRequest, TranslatesItsFlagsForTheHost) {
    struct Case {
        uint32_t request, host;  // flags of the library, and those in the host's record
    };
    // Only the host knows what most flags mean. 0x4 excludes 0x8, and hosts don't get the flags of the last
    // case.
    constexpr Case kCases[] = {{0x8000, 0x2}, {0x4, 0x4},     {0xC, 0x4},      {0x8, 0x8},
                               {0x40, 0x1},   {0x800, 0x400}, {0x2000, 0x800}, {0x5031, 0}};
    SurfaceBed older({.chip = sim::kChip130});
    for (const auto& [request, host] : kCases)
        EXPECT_EQ(Ask(older, {.flags = request})->flags, host) << "flags " << request;
    const auto extra = Ask(older, {.flags = SurfaceRequest::kUseHostWord, .hostWord = 77});
    EXPECT_EQ(extra->flags, 0x20u) << "the record has a further value";
    EXPECT_EQ(extra->word72, 77u);
}

TEST(SurfaceRequest, DescribesTheMemoryLayoutForEachGpuGeneration) {
    constexpr uint32_t kUseLayout = SurfaceRequest::kUseLayout;
    // Older GPUs get an alignment, for which the host's record has 17 bits: the highest one of 0x30010 is
    // lost.
    constexpr uint32_t kUsualLayout = 25186;  // the host's code
    SurfaceBed older({.chip = sim::kChip130});
    EXPECT_EQ(Ask(older, {.flags = kUseLayout, .layoutOrAlignment = 0x30010})->swizzle, 0x10010u);
    EXPECT_EQ(Ask(older, {.flags = SurfaceRequest::kDefaultSwizzle})->swizzle, kUsualLayout);

    // Newer GPUs have swizzle modes. The request has one bit for each, and the host gets the mode's number.
    // With several bits, nothing is requested.
    SurfaceBed newer({.chip = sim::kChip143});
    EXPECT_EQ(Ask(newer, {.flags = kUseLayout, .layoutOrAlignment = 1u << 27})->swizzle, 27u);
    EXPECT_EQ(Ask(newer, {.flags = kUseLayout})->swizzle, 0u);
    EXPECT_EQ(Ask(newer, {})->flags, HostCreateRecord::kSwizzled);
    EXPECT_FALSE(Ask(newer, {.flags = kUseLayout, .layoutOrAlignment = 0x30010}));
}

/// Hosts tile pictures unless the flags of a request forbid it.
TEST(SurfaceRequest, AsksForLinearMemoryIfTheCpuAccessesIt) {
    constexpr uint32_t kLinear = 1;
    const struct {
        sim::Chip chip;
        SurfaceRequest request;
        bool isLinear;
    } cases[] = {
        {sim::kChip130, {}, false},
        {sim::kChip130,
         {.flags = SurfaceRequest::kUseHeapType | SurfaceRequest::kUseLayout, .layoutOrAlignment = kLinear},
         true},
        {sim::kChip130, kWrittenByCpu, true},
        {sim::kChip130, kReadByCpu, true},
        {sim::kChip143, {}, true},  // swizzle mode 0 is linear
    };
    for (const auto& [chip, request, isLinear] : cases) {
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        OwnedSurface surface;
        ASSERT_EQ(CreateSurface(bed.device, surface, 64, 48, SurfaceFormat::NV12, request), Status::Ok);
        EXPECT_EQ(surface->MainPlane()->IsLinear(), isLinear)
            << chip.family << ", " << static_cast<uint32_t>(request.heapType);
        if (request.cpuUse == CpuUse::None) continue;
        EXPECT_EQ(SurfaceLock(*surface).Result(), Status::Ok);
    }
}

TEST(SurfaceRequest, ListsMemoryHeapsInOrderOfPreference) {
    struct Case {
        HeapType heapType;
        uint32_t count;  // of heaps
        /// The preferred heap first. 0: video memory that the CPU can access, 1: other video memory, 2:
        /// system memory, 3: system memory that is cached for the CPU.
        Heaps heaps;
    };
    constexpr Case kCases[] = {
        {HeapType::HostsChoice, 4, {2, 3, 1, 0}},
        {HeapType::System, 1, {2}},
        {HeapType::Visible, 1, {0}},
        {HeapType::Video, 2, {1, 0}},
        {HeapType::Upload, 2, {2, 0}},
        {HeapType::Dynamic, 2, {0, 2}},
        {HeapType::GpuOnly, 3, {1, 0, 2}},
        {HeapType::Cached, 1, {3}},
        {HeapType::Staging, 3, {3, 2, 0}},
        {HeapType{9}, 2, {0, 2}},  // no such type: the same as `Dynamic`
    };
    SurfaceBed plain({.chip = sim::kChip130});
    SurfaceBed prefersSystemMemory({.chip = sim::kChip135});
    constexpr Heaps kUploadHeaps{2, 0};
    for (const auto& [heapType, count, heaps] : kCases) {
        SCOPED_TRACE(static_cast<uint32_t>(heapType));
        const auto record = Ask(plain, {.heapType = heapType});
        EXPECT_EQ(record->heapCount, count);
        EXPECT_EQ(record->heaps, heaps);
        // On family 135, all types get the heaps of `Upload`, except for `HostsChoice` and unknown ones. But
        // the request can fix its own heaps.
        const bool isReplaced = heapType != HeapType::HostsChoice && heapType != HeapType{9};
        EXPECT_EQ(Ask(prefersSystemMemory, {.heapType = heapType})->heaps, isReplaced ? kUploadHeaps : heaps);
        EXPECT_EQ(Ask(prefersSystemMemory, {heapType, SurfaceRequest::kFixedHeap})->heaps, heaps);
    }
}

TEST(SurfaceRequest, UsesTheDefaultHeapUnlessOneIsRequested) {
    // The type is `Dynamic`, or `Upload` on family 135, unless a setting has the number of another one.
    struct Case {
        sim::HostDescription description;
        Heaps heaps;  // of the default type; `ListsMemoryHeapsInOrderOfPreference` has their numbers
    };
    const Case kCases[] = {
        {{.chip = sim::kChip130}, {0, 2}},  // `HeapType::Dynamic`
        {{.chip = sim::kChip135, .settings = {{"OverrideMemoryHeapType", "0"}}}, {2, 0}},    // `Upload`
        {{.chip = sim::kChip130, .settings = {{"DefaultMemoryHeapType", "8"}}}, {3, 2, 0}},  // `Staging`
    };
    for (const Case& each : kCases) {
        SurfaceBed bed(each.description);
        // Without `kUseHeapType`, the type in the request doesn't count.
        EXPECT_EQ(Ask(bed, {.heapType = HeapType::Cached, .flags = 0})->heaps, each.heaps);
    }
}

/// The library requests larger elements, each of which holds several small ones. All small elements must be
/// filled, up to the last one.
TEST(SurfaceRequest, FillsSurfacesOfOneAndTwoByteElementsCompletely) {
    for (const SurfaceFormat format : {SurfaceFormat::X8, SurfaceFormat::XX88}) {
        SurfaceBed bed;
        OwnedSurface surface;
        ASSERT_EQ(CreateSurface(bed.device, surface, 37, 3, format, kWrittenByCpu), Status::Ok);
        ASSERT_EQ(FillSurface(*surface, 0x5A5A5A5A), Status::Ok);
        const SurfaceLock lock(*surface);
        const HwSurface& plane = *surface->MainPlane();
        for (uint32_t y = 0; y < 3; ++y)
            for (uint32_t x = 0; x < 37 * plane.bytesPerElement; ++x)
                ASSERT_EQ(plane.cpuAddress[size_t{y} * plane.GetPitchInFormat(HwFormat::R8) + x],
                          std::byte{0x5A});
    }
}

}  // namespace
}  // namespace mmd::surface_request_test
