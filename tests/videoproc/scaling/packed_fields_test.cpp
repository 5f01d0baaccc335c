#include "videoproc/scaling/packed_fields.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <thread>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::packed_fields_test {
namespace {

/// `PackedFields` converts interlaced NV12 to YUY2 for a CPU that reads decoded pictures, while another
/// thread may convert pictures to show them. Both share its buffers.
TEST(InterlacedYuy2Conversion, WorksOnTwoThreadsAtOnce) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip});
        struct Video {
            OwnedSurface planes, packed, expected;  // NV12, and YUY2 made by several threads and by one
        };
        const auto makeVideo = [&](uint32_t width, uint32_t height) {
            Video video{bed.Make(width, height, SurfaceFormat::NV12),
                        bed.Make(width, height, SurfaceFormat::YUY2),
                        bed.Make(width, height, SurfaceFormat::YUY2)};
            std::ranges::generate(bed.Look(*video.planes).bytes, [next = 0u]() mutable {
                return std::byte(next++ / 7 * 5);
            });  // any pattern
            EXPECT_EQ(bed.device.Get<PackedFields>()->Pack(*video.expected, *video.planes), Status::Ok);
            return video;
        };
        const std::array videos{makeVideo(64, 32), makeVideo(32, 64)};
        // Both threads convert videos of different sizes again and again.
        const auto pack = [&](const Video& video) {
            for (int i = 0; i < 40; ++i)
                EXPECT_EQ(bed.device.Get<PackedFields>()->Pack(*video.packed, *video.planes), Status::Ok);
        };
        std::thread other([&] { pack(videos[0]); });
        pack(videos[1]);
        other.join();
        bed.device.MainWriter()->SubmitCommitted();
        for (const Video& video : videos)
            EXPECT_TRUE(std::ranges::equal(bed.Look(*video.packed).bytes, bed.Look(*video.expected).bytes));
    }
}

}  // namespace
}  // namespace mmd::packed_fields_test
