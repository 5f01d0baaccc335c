#include "decode/codecs/codec_profiles.h"

#include <gtest/gtest.h>
#include <set>

#include "support/loaded_settings.h"

namespace mmd::codec_profiles_test {
namespace {

TEST(DecoderProfiles, MapEachGuidToItsCodec) {
    struct Case {
        Guid profile;
        uint32_t codec;  ///< a `CodecFlag`; 0: the library doesn't decode the profile
    };
    const Case cases[] = {
        {"bf22ad00-03ea-4690-8077-473346209b7e"_guid, 0x1},       // MPEG-2, inverse DCT only
        {"1b81be68-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x2},       // H.264
        {"4245f676-2bbc-4166-a0bb-54e7b849c380"_guid, 0x2},       // H.264
        {"6719b6fb-5cad-4acb-b00a-f3bfdec38727"_guid, 0x2},       // H.264
        {"1b81bea3-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x4},       // VC-1
        {"ca15d19a-2b48-43d6-979e-7a6e9c802ff8"_guid, 0x4},       // VC-1
        {"86695f12-340e-4f04-9fd3-9253dd327460"_guid, 0x8},       // MPEG-2
        {"ee27417f-5e28-4e65-beea-1d26b508adc9"_guid, 0x8},       // MPEG-2
        {"7c74adc6-e2ba-4ade-86de-30beabb40cc1"_guid, 0x10},      // MPEG-4, private parameters
        {"9e5a0dca-2b9c-414e-93fb-d2cfae7e8e63"_guid, 0x40},      // private
        {"9901ccd3-ca12-4b7e-867a-e2223d9255c3"_guid, 0x80},      // one view of H.264 stereo
        {"1b81be94-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x200},     // VC-1, inverse DCT only
        {"1b81bea2-a0c7-11d3-b984-00c04f2e73c5"_guid, 0x200},     // VC-1, inverse DCT only
        {"d1c20509-ae7b-4e72-ae3b-49f88d58992f"_guid, 0x400},     // Motion JPEG
        {"725ad240-786c-471e-ad3c-38f739936517"_guid, 0x800},     // commands for encoders
        {"84ad67f6-4c21-419a-9f0b-24f0578906c1"_guid, 0x800},     // commands for encoders
        {"d79be8da-0cf1-4c81-b82a-69a4e236f43d"_guid, 0x1000},    // both views of H.264 stereo
        {"f9aaccbb-c2b6-4cfc-8779-5707b1760552"_guid, 0x1000},    // both views of H.264 stereo
        {"ed418a9f-010d-4eda-9ae3-9a65358d8d2e"_guid, 0x2000},    // MPEG-4
        {"c58b9a06-7e89-11e1-bb00-70b34824019b"_guid, 0x4000},    // private
        {"95664ff5-9e03-4c74-bb4f-9178d6035e58"_guid, 0x8000},    // commands for compute programs
        {"514a356c-7027-4aff-8a60-afd2c1f672f1"_guid, 0x10000},   // HEVC
        {"5b11d51b-2f4c-4452-bcc3-09f2a1160cc0"_guid, 0x10000},   // HEVC
        {"c152ca8f-738c-461b-ad89-fc292cf8f162"_guid, 0x10000},   // HEVC
        {"ea72396a-67ec-4781-bede-56f498f04ef2"_guid, 0x10000},   // HEVC
        {"107af0e0-ef1a-4d19-aba8-67a163073d13"_guid, 0x20000},   // HEVC Main 10
        {"2db154b6-dbb2-4079-a3ff-60d7a898a6ab"_guid, 0x20000},   // HEVC Main 10
        {"65d1fa41-58af-453a-9cab-5d981156da9f"_guid, 0x20000},   // HEVC Main 10
        {"c74a3fd0-d713-4581-a02e-8edfb112ace3"_guid, 0x20000},   // HEVC Main 10
        {"463707f8-a1d0-4585-876d-83aa6d60b89e"_guid, 0x100000},  // VP9
        {"a4c749ef-6ecf-48aa-8448-50a7a1165ff7"_guid, 0x200000},  // VP9 profile 2
        {"b8be4ccb-cf53-46ba-8d59-d6b8a6da5d2a"_guid, 0x400000},  // AV1
        {"603a4756-a864-4f91-bb62-2c935b7a1391"_guid, 0x800000},  // commands for tests of shaders
        {{}, 0},                                                  // no profile
        {"1b81be68-a0c7-11d3-b984-00c04f2e73c6"_guid, 0},  // differs from an H.264 profile in one digit
        {profile::kPrivate8, 0},                           // known, but not decoded
    };
    for (const Case& test : cases) {
        EXPECT_EQ(FindCodec(test.profile), CodecFlag{test.codec}) << std::hex << test.codec;
    }

    std::set<Guid> profiles;
    for (const CodecProfile& row : CodecProfileTable()) {
        EXPECT_TRUE(profiles.insert(row.profile).second) << "the table has a profile twice";
        EXPECT_EQ(FindCodec(row.profile), row.isServed ? row.codec : CodecFlag::None);
    }
}

/// Each profile has a switch. Where it is off, the settings for computer makers (OEM) and software vendors
/// (ISV) can allow the profile again: by bit 0 for Main, and bit 1 for Main 10.
TEST(DecoderProfiles, SettingsDisableHevcMainAndMain10) {
    struct Case {
        std::initializer_list<std::pair<const char*, const char*>> settings;
        bool main;    ///< whether the Main profile is enabled
        bool main10;  ///< whether the Main 10 profile is enabled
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
        EXPECT_FALSE(IsHevcProfileEnabled(settings, profile::kHevcVendor1)) << "neither Main nor Main 10";
    }
}

}  // namespace
}  // namespace mmd::codec_profiles_test
