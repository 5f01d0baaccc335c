#include "encode/newer/settings/encode_config.h"

#include <gtest/gtest.h>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::encode_config_test {
namespace {

using Settings = decltype(sim::HostDescription::settings);

/// Some GPUs encode on their decode engine. Others have up to three instances of an encode engine, which the
/// host knows by numbers.
TEST(EncoderConfig, SelectsTheEncodeEngineByGpuAndSettings) {
    struct Case {
        sim::Chip chip;
        Settings settings;
        std::optional<uint32_t> first,
            third;  ///< the host's numbers of the first and the third engine instance
    };
    // 12 is the decode engine, 14 to 16 and 21 to 23 are instances of encode engines.
    const Case cases[] = {
        {sim::kChip141, {}, 12, {}},
        {sim::kChip142, {}, 14, 16},
        {sim::kChip146, {{"KelZam3EncodeInstance", "0"}}, 14, 16},
        {sim::kChip146, {{"KelZam3EncodeInstance", "1"}}, 21, 23},
        {sim::kChip142, {{"KelEnableZam", "0"}, {"KelEnableZam2", "0"}, {"KelEnableZam3", "0"}}, 12, {}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "GPU family " << c.chip.family);
        sim::Testbed bed({.chip = c.chip, .settings = c.settings});
        const auto& config = bed.OpenDx9().Library()->Get<EncodeConfig>();
        const auto engineOf = [&](uint32_t instance) -> std::optional<uint32_t> {
            const auto engine = config.EngineOf(instance);
            return engine ? std::optional(static_cast<uint32_t>(*engine)) : std::nullopt;
        };
        EXPECT_EQ(engineOf(0), c.first);
        EXPECT_EQ(engineOf(2), c.third);
        EXPECT_EQ(engineOf(3), std::nullopt) << "no GPU has a fourth instance";
    }
}

/// The settings are the sizes of the buffers for outputs and reports. A session with size 0 could encode
/// nothing.
TEST(EncoderConfig, KeepsSpaceForPicturesWhenSettingsAskForNone) {
    for (const auto& [chip, codec] : {std::pair{sim::kChip146, encode_test::kHevcCodec},
                                      {sim::kChip146, encode_test::kH264Codec},
                                      {sim::kChip141, encode_test::kDecodeEngineCodec}}) {
        sim::Testbed bed({.chip = chip,
                          .settings = {{"HevcEncEnable", "1"},
                                       {"HevcEncWorstCaseNumOutputs", "0"},
                                       {"KelHevcNumWorstCaseOutputs", "0"},
                                       {"KelHevcFeedbackRingSize", "0"}}});
        encode_test::PropertyFilm film(bed.OpenDx9(), codec);
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll()) << encode_test::NameOf(codec.interface);
    }
}

/// Later revisions of a GPU lack encoding of a smaller copy for large pictures, or need more memory.
TEST(EncoderConfig, EnablesFeaturesByThePciRevision) {
    struct Case {
        sim::Chip chip;
        uint32_t revision;  ///< PCI revision
        bool preEncodesUhd, buffersCodedPictures;
    };
    const Case cases[] = {{sim::kChip146, 0, true, false},
                          {sim::kChip146, 40, true, true},
                          {sim::kChip146, 50, false, true},
                          {sim::kChip142, 50, true, false}};
    for (Case c : cases) {
        SCOPED_TRACE(testing::Message() << "GPU family " << c.chip.family << ", PCI revision " << c.revision);
        c.chip.pciRevision = c.revision;
        sim::Testbed bed({.chip = c.chip});
        const auto& config = bed.OpenDx9().Library()->Get<EncodeConfig>();
        EXPECT_EQ(config.preEncodesUhd, c.preEncodesUhd);
        EXPECT_EQ(config.buffersCodedPictures, c.buffersCodedPictures);
    }
}

}  // namespace
}  // namespace mmd::encode_config_test
