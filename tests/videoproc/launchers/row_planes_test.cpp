/*
 * Takes a row-wise copy of a tiled surface, overwrites it and gives it back, checking on several
 * chips that every byte of the plane's memory survives both ways, not just the visible 8x16
 * pixels.
 */
#include "videoproc/launchers/row_planes.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::row_planes_test {
namespace {

/// Features count the elements of their memory on from row to row, so it reaches beyond the width of its
/// surface.
TEST(RowPlanes, HoldWhatLiesBesideThePicture) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        SCOPED_TRACE(chip.family);
        SurfaceBed bed({.chip = chip, .tilesPictures = true});
        VideoSurface* const memory = bed.Create({.width = 8, .height = 16, .format = sim::kArgb8888});
        ASSERT_FALSE(memory->MainPlane()->IsInRows());
        const auto bytesOf = [&](const VideoSurface& surface) {
            // Work recorded so far must run before the bytes are looked at. Both surfaces are cut
            // to the tiled plane's size, so they compare byte for byte.
            bed.device.MainWriter()->SubmitAndTime();
            return bed.Look(surface).bytes.first(memory->MainPlane()->GetSizeBytes());
        };
        const auto tiles = bytesOf(*memory);
        // 251 is prime, so shifted blocks show up: byte 256 holds 5, not 0 again.
        for (size_t i = 0; i < tiles.size(); ++i) tiles[i] = std::byte(i % 251);

        RowPlanes rows(bed.device);
        // Even with write access, the copy must start out with the old contents.
        const HwSurface* const copy = rows.Take(*memory->MainPlane(), HwFormat::None, ImageAccess::Write);
        ASSERT_TRUE(copy);
        const auto seen = bytesOf(copy->owner->Surface());
        EXPECT_TRUE(std::ranges::equal(seen, tiles));
        std::ranges::fill(seen, std::byte{99});
        EXPECT_EQ(rows.GiveBack(), Status::Ok);
        // The pattern has some 99s itself, so only a full count proves the return.
        EXPECT_EQ(std::ranges::count(bytesOf(*memory), std::byte{99}), std::ssize(seen));
    }
}

}  // namespace
}  // namespace mmd::row_planes_test
