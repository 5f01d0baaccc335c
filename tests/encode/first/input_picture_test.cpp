#include "encode/first/engine/input_picture.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "gpu/surface_bed.h"
#include "gpu/surface_lock.h"

namespace mmd::first::input_picture_test {
namespace {

/// The bottom field of a frame consists of its odd lines.
TEST(EncoderInputPicture, CopyOfAFieldHasOnlyTheLinesOfThatField) {
    constexpr uint32_t kSize = 64;
    SurfaceBed bed({.chip = sim::kChip110});
    const OwnedSurface frame = bed.Make(kSize, kSize, SurfaceFormat::NV12);
    {
        const SurfaceLock lock(*frame);
        const HwSurface& luma = *frame->MainPlane();
        // Each line has its number as luma.
        for (uint32_t y = 0; y < kSize; ++y)
            std::fill_n(luma.cpuAddress + y * luma.pitch, kSize, std::byte{static_cast<uint8_t>(y)});
    }
    AllocationPool copies(bed.device, {.width = kSize,
                                       .height = kSize,
                                       .format = SurfaceFormat::NV12,
                                       .request = {.heapType = HeapType::Visible}});
    const InputPicture::Source source{copies, copies, copies, kSize, kSize};
    InputPicture picture;
    ASSERT_EQ(picture.Take(source, *frame, {.view = PlaneRole::BottomField}), Status::Ok);
    ASSERT_EQ(picture.Prepare(), Status::Ok);
    ASSERT_NE(picture.Surface(), frame.get()) << "the field wasn't copied";
    const InputPicture::Layout layout = picture.GetLayout();
    const uint64_t start = layout.luma->GetGpuAddress() - picture.Surface()->MainPlane()->GetGpuAddress();
    const SurfaceLock lock(*picture.Surface());
    // The copy has lines 1, 3, 5 and so on.
    for (uint32_t y = 0; y < kSize / 2; ++y) {
        EXPECT_EQ(lock.Bytes()[start + y * layout.lumaPitch], std::byte{static_cast<uint8_t>(2 * y + 1)});
    }
}

/// An application may pass several maps with a value for each macroblock: quantisers, and offsets that are
/// added to them or to the picture's quantiser. The engine gets one map, whatever their order.
TEST(EncoderInputPicture, AddsUpTheQuantizerMapsOfTheApplication) {
    constexpr uint32_t kWidth = 2048, kHeight = 2560, kCount = kWidth / 16 * (kHeight / 16);  // macroblocks
    constexpr uint32_t kQuantizers = 1, kOffsets = 2;                                         // kinds of maps
    constexpr uint32_t kHeaderBytes = 64;  // of the engine's map
    SurfaceBed bed({.chip = sim::kChip141});
    const OwnedSurface frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // Surfaces for the engine's map, with space for its header and a byte for each of the 20,480 macroblocks.
    const AllocationPool::Kind kind{.width = 1024,
                                    .height = 21,
                                    .format = SurfaceFormat::NV12,
                                    .request = {.heapType = HeapType::Visible}};
    AllocationPool pool(bed.device, kind);
    const InputPicture::Source source{pool, pool, pool, kWidth, kHeight};
    const std::vector<std::byte> base(kCount, std::byte{200}), more(kCount, std::byte{100});
    struct Case {
        std::vector<std::pair<uint32_t, const std::vector<std::byte>*>> maps;  ///< kind and values
        // Of the engine's map: its kind, and the value of all macroblocks.
        uint32_t kind;
        uint8_t value;
    };
    const Case cases[] = {{{{kQuantizers, &base}}, kQuantizers, 200},
                          // 200 + 100 = 44 in eight bits
                          {{{kOffsets, &base}, {kOffsets, &more}}, kOffsets, 44},
                          // The second map of quantisers replaces the first, and the offsets are added to it.
                          {{{kOffsets, &more}, {kQuantizers, &more}, {kQuantizers, &base}}, kQuantizers, 44}};
    for (const auto& [maps, mapKind, value] : cases) {
        InputPicture picture;
        ASSERT_EQ(picture.Take(source, *frame, {.copies = false}), Status::Ok);
        for (const auto& [given, values] : maps) {
            ASSERT_EQ(picture.AddMap(source, given, *values), Status::Ok);
        }
        ASSERT_EQ(picture.Prepare(), Status::Ok);
        EXPECT_EQ(picture.MapBytes(), kCount + kHeaderBytes);
        const auto bytes =
            bed.bed.gpu.GetMemory().Resolve(picture.MapPlane()->GetGpuAddress(), picture.MapBytes());
        ASSERT_EQ(bytes.size(), picture.MapBytes());
        // The header begins with the map's kind. Compare the values of the first and the last macroblock.
        EXPECT_EQ(bytes[0], std::byte{static_cast<uint8_t>(mapKind)});
        EXPECT_EQ(bytes[kHeaderBytes], std::byte{value});
        EXPECT_EQ(bytes[kHeaderBytes - 1 + kCount], std::byte{value});
        const std::vector<std::byte> wrong(kCount - 1);
        EXPECT_NE(picture.AddMap(source, kQuantizers, wrong), Status::Ok) << "a value is missing";
    }
}

}  // namespace
}  // namespace mmd::first::input_picture_test
