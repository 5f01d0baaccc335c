#include "encode/first/settings/config.h"

#include <gtest/gtest.h>

#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd::first::config_test {
namespace {

/// Settings can remove kinds of streams, or the whole encoder. Playing recorded streams excludes making
/// recordings.
TEST(H264EncoderConfig, FollowsTheSettingsForStreamKindsAndRecordings) {
    struct Case {
        decltype(sim::HostDescription::settings) settings;
        uint32_t modes;  ///< a bit for each kind of stream: 1 plain, 2 with temporal layers, 4 one that
                         ///< applications can only ask about, 8 of displays
        bool plays, records;
    };
    const Case cases[] = {
        {{}, 15, false, false},  // all four kinds
        {{{"QorForceH264SVC", "0"}}, 13, false, false},
        // Without an engine there are no streams, whatever the other setting allows.
        {{{"QorForceNumInstances", "0"}, {"QorForceH264Full", "1"}}, 0, false, false},
        {{{"QorEnableIBDumping", "1"}}, 15, false, true},
        {{{"QorEnableIBPlayback", "1"}, {"QorEnableIBDumping", "1"}}, 15, true, false},
    };
    for (const Case& c : cases) {
        sim::Testbed bed({.settings = c.settings});
        const auto& config = bed.OpenDx9().Library()->Get<Config>();
        EXPECT_EQ(config.modes, c.modes);
        EXPECT_EQ(config.playsRecordings, c.plays);
        EXPECT_EQ(config.makesRecordings, c.records);
    }
}

}  // namespace
}  // namespace mmd::first::config_test
