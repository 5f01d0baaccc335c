#include <gtest/gtest.h>
#include <random>

#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::encoder_records_test {
namespace {

using sim::ApplicationRecord;

/// Numbers near the ends of their ranges reach more code than others.
uint32_t Number(std::minstd_rand& random) {
    constexpr uint32_t kEdges[] = {0, 1, 2, 3, 16, 64, 320, 1080, 4096, 0x7FFFFFFF, 0x80000000, UINT32_MAX};
    const auto number = static_cast<uint32_t>(random());
    return number % 4 == 0 ? number : kEdges[number % std::size(kEdges)];
}

/// Whatever applications write into the records of their commands, nothing is touched that isn't theirs, and
/// a new encoder works. Each round depends on its number alone. Addresses and lengths of lists stay right:
/// the library can't check them.
TEST(EncoderRecords, MayHoldAnything) {
    for (uint32_t round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        std::minstd_rand random(round + 1);
        sim::Testbed bed;
        bed.onProblem = [](const std::string&) {};  // the engine may complain of senseless pictures
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 320, .height = 240});
        const sim::VideoEncoder::Properties usual{.width = 320, .height = 240, .layers = round % 2 * 4};
        {
            sim::VideoEncoder encoder(device, usual);
            for (int step = 0; step < 40; ++step) {
                constexpr uint32_t kGroups[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12};
                ApplicationRecord record(1024);
                for (int i = 0; i < 12; ++i) record.Put(4 * (random() % 140 + 1), Number(random));
                const auto group = kGroups[random() % std::size(kGroups)];
                encoder.SetParameters(static_cast<sim::VideoEncoder::ParameterItem>(group), record);
                encoder.Encode(surface,
                               {.type = static_cast<sim::VideoEncoder::Type>(random() % 8),
                                .keepAs = random() % 4 == 0 ? std::optional(Number(random)) : std::nullopt});
                encoder.Take();
            }
        }
        sim::VideoEncoder encoder(device, {.width = 320, .height = 240});
        EXPECT_EQ(encoder.Encode(surface), 0u);
        EXPECT_EQ(encoder.Take().size(), 1u);
    }
}

}  // namespace
}  // namespace mmd::encoder_records_test
