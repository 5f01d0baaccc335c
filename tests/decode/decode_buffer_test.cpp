#include <algorithm>
#include <gtest/gtest.h>
#include <set>
#include <vector>

#include "decode/bitstream_pool.h"
#include "decode/decode_bed.h"

namespace mmd::decode_buffer_test {
namespace {

using Bytes = std::vector<std::byte>;
using Kind = DecodeBufferRing::Kind;

/// Data of which neighbouring bytes differ.
Bytes Ramp(size_t size, size_t first = 1) {
    Bytes bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = std::byte(i * 3 + i / 256 + first);
    return bytes;
}

/// The sides of surfaces are limited. The width is the next multiple of 1024 above the square root of the
/// size, and the height follows from it.
TEST(DecodeBuffers, AreAllocatedAsNearlySquareSurfaces) {
    DecodeBed bed{{}};
    struct Case {
        uint32_t bytes;          ///< that are requested
        uint32_t width, height;  ///< expected sides of the surface
    };
    for (const auto& [bytes, width, height] :
         {Case{1, 1024, 1}, {1'048'576, 2048, 512}, {7'077'888, 3072, 2304}}) {
        OwnedSurface buffer;
        ASSERT_EQ(AllocateDecodeBuffer(bed.environment, {.bytes = bytes}, buffer), Status::Ok);
        EXPECT_EQ(buffer->GetWidth(), width);
        EXPECT_EQ(buffer->GetHeight(), height);
        EXPECT_GE(GetBufferBytes(*buffer), bytes);
    }
}

TEST(DecodeBufferRing, AppendsAndPadsDataUpToItsCapacity) {
    // Some GPUs' memory only takes writes of aligned 32-bit values.
    for (const bool copiesWords : {false, true}) {
        DecodeBed bed({}, {.copiesWords = copiesWords});
        DecodeBufferRing ring(bed.environment);
        EXPECT_EQ(ring.Open(), Status::Failed) << "there are no buffers yet";
        EXPECT_EQ(ring.Append(Ramp(1)), Status::Failed) << "there are no buffers yet";
        ASSERT_EQ(ring.Create(Kind::Renamed, /*count=*/5, {.bytes = 2048}), Status::Ok);
        ASSERT_EQ(ring.Open(), Status::Ok);
        Bytes expected;
        // Append data of odd sizes, so that most of them begin and end within a 32-bit value.
        for (size_t size : {3, 1, 2, 17, 0, 1000}) {
            const Bytes part = Ramp(size, size);
            EXPECT_EQ(ring.Append(part), Status::Ok);
            expected.insert(expected.end(), part.begin(), part.end());
        }
        EXPECT_EQ(ring.PadTo(100), Status::Ok) << "the contents are already longer";
        EXPECT_EQ(ring.PadTo(1100), Status::Ok);
        expected.resize(1100);
        EXPECT_TRUE(std::ranges::equal(ring.Contents(), expected));
        // What would end after the 2048 bytes of the buffer changes nothing.
        EXPECT_EQ(ring.Append(Ramp(2048 - 1100 + 1)), Status::Failed);
        EXPECT_EQ(ring.PadTo(2049), Status::Failed);
        EXPECT_EQ(ring.Used(), 1100u);
        // Writing replaces the contents, and opening the ring for the next picture empties it.
        EXPECT_EQ(ring.Write(Ramp(2049)), Status::Failed);
        EXPECT_EQ(ring.Write(Ramp(5)), Status::Ok);
        EXPECT_TRUE(std::ranges::equal(ring.Contents(), Ramp(5)));
        EXPECT_EQ(ring.Open(), Status::Ok);
        EXPECT_EQ(ring.Used(), 0u);
        EXPECT_EQ(ring.Close(), Status::Ok);
    }
}

TEST(DecodeBufferRing, SwitchesBuffersOnlyAfterTheCurrentOneIsClosed) {
    DecodeBed bed{{}};
    DecodeBufferRing ring(bed.environment);
    ASSERT_EQ(ring.Create(Kind::RoundRobin, /*count=*/3, {.bytes = 100}), Status::Ok);
    std::set<VideoSurface*> seen;
    // Six pictures use the three buffers twice.
    for (int i = 0; i < 6; ++i) {
        ASSERT_EQ(ring.Open(), Status::Ok);
        VideoSurface* const buffer = ring.Current();
        EXPECT_EQ(seen.insert(buffer).second, i < 3);
        ASSERT_EQ(ring.Open(), Status::Ok);  // opened twice, without being closed
        EXPECT_EQ(ring.Current(), buffer);
        ASSERT_EQ(ring.Close(), Status::Ok);
    }
}

TEST(DecodeBufferRing, GrowsByAtLeastOneMebibyteWhenFull) {
    constexpr uint32_t kBytes = 1'843'200, kMebibyte = 0x100000;
    DecodeBed bed{{}};
    for (const Kind kind : {Kind::Renamed, Kind::RoundRobin}) {
        DecodeBufferRing ring(bed.environment);
        constexpr bool kGrowable = true;
        ASSERT_EQ(ring.Create(kind, 2, {.bytes = kBytes}, kGrowable), Status::Ok);
        ASSERT_EQ(ring.Open(), Status::Ok);
        ASSERT_EQ(ring.Capacity(), kBytes);
        // Fill the buffer, so that one more byte needs a larger one with the same contents.
        const Bytes contents = Ramp(kBytes);
        ASSERT_EQ(ring.Append(contents), Status::Ok);
        EXPECT_EQ(ring.Append(Ramp(1)), Status::Ok);
        EXPECT_GE(ring.Capacity(), 2'891'776u) << "one mebibyte more";
        EXPECT_TRUE(std::ranges::equal(ring.Contents().first(contents.size()), contents));
        const uint32_t capacity = ring.Capacity();
        ASSERT_EQ(ring.PadTo(capacity + kMebibyte), Status::Ok);
        EXPECT_GE(ring.Capacity(), capacity + 0x200000) << "one mebibyte more than needed";

        bed.bed.faults.FailAllocation(1);  // the GPU has no memory for the next surface
        EXPECT_NE(ring.PadTo(ring.Capacity() + 1), Status::Ok);
        EXPECT_EQ(ring.Used(), capacity + kMebibyte) << "the failed call changed the contents";
    }
}

/// The sizes are the base with one, two and three steps, and the maximum. One buffer has the largest size,
/// 28 percent have the second one and 4 percent the third, rounded down; all others are small.
TEST(BitstreamPool, DividesItsBuffersAmongFourSizes) {
    constexpr BitstreamPool::Sizes kSizes{.maximum = 0x40000, .base = 0x10000, .step = 0x1000};
    constexpr std::array<uint32_t, 4> kBytes{0x11000, 0x12000, 0x13000, 0x40000};
    struct Case {
        uint32_t count;                 ///< of all buffers
        std::array<size_t, 4> buffers;  ///< expected number of each size
    };
    for (const auto& [count, buffers] : {Case{25, {16, 7, 1, 1}}, Case{3, {2, 0, 0, 1}}}) {
        DecodeBed bed{{}};
        BitstreamPool pool(bed.environment);
        EXPECT_EQ(pool.Acquire(1), Status::Failed) << "there are no buffers yet";
        ASSERT_EQ(pool.Create(Kind::RoundRobin, count, kSizes, HeapType::Visible), Status::Ok);
        for (size_t i = 0; i < kBytes.size(); ++i) {
            if (buffers[i] == 0) continue;
            std::set<VideoSurface*> seen;
            // The pool takes buffers of a size in turn, so that this many pictures use all of them.
            for (uint32_t turn = 0; turn < count; ++turn) {
                ASSERT_EQ(pool.Acquire(kBytes[i]), Status::Ok);
                seen.insert(pool.Current()->Current());
            }
            EXPECT_EQ(seen.size(), buffers[i]);
        }
        EXPECT_EQ(pool.Acquire(0x40001), Status::Failed) << "larger than the largest size";
    }
}

TEST(BitstreamPool, UsesLargerBuffersWhileTheGpuReadsTheSmallOnes) {
    DecodeBed bed{{}};
    BitstreamPool pool(bed.environment);
    // Two small buffers and a large one.
    ASSERT_EQ(pool.Create(Kind::RoundRobin, 3, {.maximum = 0x4000, .base = 0x800, .step = 0x400},
                          HeapType::Visible),
              Status::Ok);
    std::array<VideoSurface*, 2> small;
    for (VideoSurface*& buffer : small) {
        ASSERT_EQ(pool.Acquire(100), Status::Ok);
        buffer = pool.Current()->Current();
    }
    // The next two locks find the first small buffer busy, and later one lock the large one.
    bed.bed.faults.Busy(bed.HandleOf(*small[0]), 2);
    ASSERT_EQ(pool.Acquire(100), Status::Ok);
    EXPECT_GE(pool.Current()->Capacity(), 0x4000u);
    VideoSurface* const large = pool.Current()->Current();
    bed.bed.faults.Busy(bed.HandleOf(*large), 1);
    ASSERT_EQ(pool.Acquire(100), Status::Ok);
    EXPECT_EQ(pool.Current()->Current(), small[0]) << "all are busy: it waits for the smallest one";
}

}  // namespace
}  // namespace mmd::decode_buffer_test
