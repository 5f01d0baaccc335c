#include "videoproc/scaling/packed_fields.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <thread>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::packed_fields_test {
namespace {

/// The CPU may read decoded pictures on one thread while another one shows them.
TEST(PackedFields, ServeSeveralThreads) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        SurfaceBed bed({.chip = chip});
        struct Film {
            OwnedSurface planes, packed, alone;
        };
        const auto makeFilm = [&](uint32_t width, uint32_t height) {
            Film film{bed.Make(width, height, SurfaceFormat::NV12),
                      bed.Make(width, height, SurfaceFormat::YUY2),
                      bed.Make(width, height, SurfaceFormat::YUY2)};
            std::ranges::generate(bed.Look(*film.planes).bytes,
                                  [next = 0u]() mutable { return std::byte(next++ / 7 * 5); });
            EXPECT_EQ(bed.device.Get<PackedFields>()->Pack(*film.alone, *film.planes), Status::Ok);
            return film;
        };
        const std::array films{makeFilm(64, 32), makeFilm(32, 64)};
        const auto pack = [&](const Film& film) {
            for (int i = 0; i < 40; ++i)
                EXPECT_EQ(bed.device.Get<PackedFields>()->Pack(*film.packed, *film.planes), Status::Ok);
        };
        std::thread other([&] { pack(films[0]); });
        pack(films[1]);
        other.join();
        bed.device.MainWriter()->SubmitCommitted();
        for (const Film& film : films)
            EXPECT_TRUE(std::ranges::equal(bed.Look(*film.packed).bytes, bed.Look(*film.alone).bytes));
    }
}

}  // namespace
}  // namespace mmd::packed_fields_test
