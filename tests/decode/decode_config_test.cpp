#include "decode/decode_config.h"

#include <gtest/gtest.h>

#include "decode/decode_caps.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "simulator/host/testbed.h"

namespace mmd::decode_config_test {
namespace {

using BufferType = DecodeConfig::BufferType;
using IntermediateMode = DecodeConfig::IntermediateMode;

TEST(DecodeConfig, UsesDefaultsUnlessSettingsReplaceThem) {
    struct Case {
        std::vector<std::pair<std::string, std::string>> settings;
        bool (*holds)(const DecodeConfig& config);  ///< whether the configuration is as expected
    };
    const Case cases[] = {
        // the defaults
        {{},
         [](const DecodeConfig& config) {
             return config.numInputBuffers == 32 && config.bitstreamBufferType == BufferType::Pool &&
                    config.intermediateMode == IntermediateMode::Kept && config.intermediateSurfaces == 16 &&
                    config.copiesAtOnce && !config.opensStreamLater && config.tossPoints == 0 &&
                    config.statistics == 0 && config.copiesWords;
         }},
        // the settings have the numbers of the enumerations
        {{{"HWWim_NumInputBuffers", "4"}, {"HWWim_BitstreamBufferType", "1"}, {"ADT_Mode", "0"}},
         [](const DecodeConfig& config) {
             return config.numInputBuffers == 4 && config.bitstreamBufferType == BufferType::OtherRing &&
                    config.intermediateMode == IntermediateMode::Shared;
         }},
        // unknown values are ignored
        {{{"HWWim_BitstreamBufferType", "3"}, {"ADT_Mode", "5"}},
         [](const DecodeConfig& config) {
             return config.bitstreamBufferType == BufferType::Pool &&
                    config.intermediateMode == IntermediateMode::Kept;
         }},
        // a decoder that a helper thread makes opens its stream later, unless a setting says otherwise
        {{{"EnableDx9MTDecoder", "1"}}, [](const DecodeConfig& config) { return config.opensStreamLater; }},
        {{{"EnableDx9MTDecoder", "1"}, {"HWWim_DelayedCreate", "0"}},
         [](const DecodeConfig& config) { return !config.opensStreamLater; }},
        // statistics need a pattern in the setting's other bits; the second of their two switches is inverted
        {{{"GetVS", "0x3"}}, [](const DecodeConfig& config) { return config.statistics == 0; }},
        {{{"GetVS", "0x5A3C9603"}}, [](const DecodeConfig& config) { return config.statistics == 1; }},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        sim::Testbed bed({.chip = sim::kChip130, .settings = cases[i].settings});
        EXPECT_TRUE(cases[i].holds(bed.OpenDx9().Library()->GetDecodeConfig())) << "case " << i;
    }
}

/// Newer GPUs keep protected pictures in the same heap as others, and mark them by a flag.
TEST(DecodeConfig, PutsProtectedPicturesIntoVideoMemoryOnOlderGpus) {
    for (const auto& [chip, heap] :
         {std::pair(sim::kChip143, HeapType::Video), {sim::kChip146, HeapType::System}}) {
        sim::Testbed bed({.chip = chip});
        const AdapterInfo& info = InfoOf(*bed.OpenDx9().Library());
        constexpr bool kProtected = true;
        EXPECT_EQ(PictureHeap(info, HeapType::System, !kProtected), HeapType::System);
        EXPECT_EQ(PictureHeap(info, HeapType::System, kProtected), heap);
    }
}

TEST(DecodeConfig, ChangesAtRuntimeWhenANoticeIsPublished) {
    sim::Testbed bed({.settings = {{"EnableEventDispatcher", "1"}, {"EnableMmdUIO", "1"}}});
    const GpuDevice& device = *bed.OpenDx9().Library();
    // Sends a notice, as tools do, and returns its value, in which queries get their answer.
    const auto publish = [](NoticeKind kind, uint32_t value = 0) {
        RegistryNotice notice{.kind = kind, .value = value};
        ObjectRegistry::Get()->Publish(notice);
        return notice.value;
    };
    publish(NoticeKind::DecodeTossPoints, DecodeConfig::kSubmit);
    EXPECT_TRUE(device.GetDecodeConfig().Tosses(DecodeConfig::kSubmit));
    EXPECT_EQ(publish(NoticeKind::DecodeTossPointsQuery), DecodeConfig::kSubmit);
    publish(NoticeKind::FirmwareLogMode, 3);  // the level of the log
    EXPECT_EQ(DecodeCapsOf(device).GetFirmwareLogMode(), 3u);
    EXPECT_EQ(publish(NoticeKind::FirmwareLogModeQuery), 3u);
}

}  // namespace
}  // namespace mmd::decode_config_test
