#include <gtest/gtest.h>
#include <memory>
#include <random>

#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"

namespace mmd::encoder_properties_test {
namespace {

using sim::PropertyEncoder;
using Interface = PropertyEncoder::Interface;

/// A random number, often near the limits of a type or a range, where faults are most likely.
uint64_t Number(std::minstd_rand& random) {
    constexpr uint64_t kEdges[] = {0,   1,    2,          3,          4,          16,        64,
                                   320, 1080, 0x7FFFFFFF, 0x80000000, UINT32_MAX, INT64_MAX, UINT64_MAX};
    const auto number = static_cast<uint64_t>(random());
    return number % 8 == 0 ? number : kEdges[number % std::size(kEdges)];
}

struct Engine {
    Interface interface;
    sim::Chip chip;
    uint32_t input;  ///< id of the property with the picture
};
constexpr Engine kEngines[] = {{Interface::Hevc, sim::kChip143, Hevc102Property::kInputPicture},
                               {Interface::H264, sim::kChip142, H264Property::kInputPicture},
                               {Interface::DecodeEngineHevc, sim::kChip141, Hevc106Property::kInputPicture},
                               {Interface::Hevc, sim::kChip141, Hevc102Property::kInputPicture},
                               {Interface::H264, sim::kChip146, H264Property::kInputPicture}};

/// Whatever properties an application sets, in any state of its session, the library touches no memory
/// outside the encoder's, and a new encoder works. The round's number is the random seed.
TEST(RandomEncoderProperties, LeaveTheNextEncoderWorking) {
    constexpr uint32_t kIds = 110;  // ids of all properties are below
    for (uint32_t round = 0; round < std::size(kEngines); ++round) {
        const auto& [number, chip, input] = kEngines[round];
        SCOPED_TRACE(round);
        std::minstd_rand random(round + 1);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 320, .height = 240});
        const bool isH264 = number == Interface::H264;
        const auto open = [&] {
            auto encoder = std::make_unique<PropertyEncoder>(device, number);
            const uint32_t width = isH264 ? 2 : 1, height = isH264 ? 3 : 2;  // ids of properties
            encoder->Set(width, 320);
            encoder->Set(height, 240);
            return encoder;
        };
        auto encoder = open();
        ASSERT_TRUE(*encoder);
        int done = 0;  // encoded pictures
        // Many steps set a random property. Others encode, or change the session's state or the GPU's
        // pace.
        for (int step = 0; step < 200; ++step) {
            switch (random() % 12) {
                case 0: encoder->SetState(uint32_t(random() % 4)); break;
                case 1:
                    if (random() % 8 == 0) encoder = open();
                    break;
                case 2:
                    if (random() % 8 == 0) bed.gpu.Hold();
                    break;
                case 3: bed.gpu.Release(); break;
                case 4:
                case 5:
                case 6:
                    encoder->SetState(PropertyEncoder::kRunning);
                    encoder->SetSurface(input, surface);
                    // Sometimes other properties that take a surface get one, too.
                    for (uint32_t id = 0, end = random() % 8 == 0 ? kIds : 0; id < end; ++id) {
                        PropertyEncoder::Value value;
                        if (encoder->Get(id, value) == 0 && value.type == PropertyEncoder::kHandle &&
                            random() % 4 == 0)
                            encoder->SetSurface(id, surface);
                    }
                    done += encoder->Encode() == 0;
                    while (encoder->Poll()) {
                    }
                    break;
                default: encoder->Set(uint32_t(random() % kIds), Number(random));
            }
        }
        EXPECT_GT(done, 0) << "the values were never valid";
        bed.gpu.Release();
        encoder = open();
        EXPECT_EQ(encoder->SetState(PropertyEncoder::kRunning), 0u);
    }
}

}  // namespace
}  // namespace mmd::encoder_properties_test
