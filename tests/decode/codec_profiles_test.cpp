#include "decode/codecs/codec_profiles.h"

#include <gtest/gtest.h>
#include <set>

#include "support/loaded_settings.h"

namespace mmd::codec_profiles_test {
namespace {

TEST(CodecProfiles, EachStandsForItsCodec) {
    struct Case {
        Guid profile;
        uint32_t codec;
    };
    const Case cases[] = {
        {"1b81be68-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x2},
        {"ee27417f-5e28-4e65-beea-1d26b508adc9"_guid, 0x8},
        {"86695f12-340e-4f04-9fd3-9253dd327460"_guid, 0x8},
        {"1b81be94-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x200},
        {"1b81bea2-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x200},
        {"5b11d51b-2f4c-4452-bcc3-09f2a1160cc0"_guid, 0x10000},
        {"107af0e0-ef1a-4d19-aba8-67a163073d13"_guid, 0x20000},
        {"b8be4ccb-cf53-46ba-8d59-d6b8a6da5d2a"_guid, 0x400000},
        {"603a4756-a864-4f91-bb62-2c935b7a1391"_guid, 0x800000},
        {{}, 0},
        {"1b81be68-a0c7-11d3-b984-00c04f2e73c6"_guid, 0},
        {profile::kPrivate8, 0},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(FindCodec(test.profile), CodecFlag{test.codec}) << std::hex << test.codec;
    }

    std::set<Guid> profiles;
    for (const CodecProfile& row : CodecProfileTable()) {
        EXPECT_TRUE(profiles.insert(row.profile).second) << "a profile stands for one codec";
        EXPECT_EQ(FindCodec(row.profile), row.isServed ? row.codec : CodecFlag::None);
    }
}

TEST(CodecProfiles, SettingsHidePublicHevc) {
    struct Case {
        std::initializer_list<std::pair<const char*, const char*>> settings;
        bool main;
        bool main10;
    };
    const Case cases[] = {
        {{}, true, true},
        {{{"VForceWimH265", "0"}, {"VForceWimH265MAIN10", "0"}}, false, false},
        {{{"VForceWimH265", "0"}, {"VForceWimH265MAIN10", "0"}, {"VForceWimH265OEM", "1"}}, true, false},
        {{{"VForceWimH265", "0"}, {"VForceWimH265MAIN10", "0"}, {"VForceWimH265ISV", "2"}}, false, true},
    };
    for (const Case& test : cases) {
        const Settings settings = LoadedSettings(test.settings);
        EXPECT_EQ(IsHevcProfileEnabled(settings, profile::kHevc), test.main);
        EXPECT_EQ(IsHevcProfileEnabled(settings, profile::kHevcMain10), test.main10);
        EXPECT_FALSE(IsHevcProfileEnabled(settings, profile::kHevcVendor1));
    }
}

}  // namespace
}  // namespace mmd::codec_profiles_test
