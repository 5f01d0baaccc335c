#include "services/debug_levels.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/machine.h"
#include "services/log_folder.h"
#include "support/loaded_settings.h"

namespace mmd::debug_levels_test {
namespace {

/// Each kind of message or dump has a byte of levels: one bit for each level.
constexpr uint8_t kAnyLevel = 0xFF;
constexpr uint8_t kDefaultLevels = 0x61;  // errors, and the levels 5 and 6

TEST(DebugLevels, ApplyUntilTheLastAdapterCloses) {
    EXPECT_FALSE(IsWimLogLevelEnabled(0, kAnyLevel));
    EXPECT_EQ(GetGlobalLogLevels().general[0], kDefaultLevels);

    DebugLevels levels;
    EXPECT_FALSE(IsWimLogLevelEnabled(0, kAnyLevel));

    // Settings have two hexadecimal digits for each kind, from kind 0 on: here level 8 for kind 0 of decoders
    // ("Wim"), level 1 for kind 4 of video processing ("Vp"), and seven levels for encoders ("Qor").
    DebugLevels::Use first = levels.Apply(LoadedSettings(
        {{"WimDebugLogLevels", "0800"}, {"VpDebugLogLevels", "0000000001"}, {"QorDebugLogLevels", "7f"}}));
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 1));
    EXPECT_FALSE(IsWimLogLevelEnabled(1, kAnyLevel));
    EXPECT_FALSE(IsWimLogLevelEnabled(6, kAnyLevel)) << "decoders have only the kinds 0 to 5";
    EXPECT_TRUE(IsVpLogLevelEnabled(4, 1));
    EXPECT_EQ(GetGlobalLogLevels().encoder[0], 0x7F);
    EXPECT_EQ(GetGlobalLogLevels().general[21], kDefaultLevels) << "the adapter sets no general levels";

    // A second adapter changes only the levels in its own settings.
    DebugLevels::Use second = levels.Apply(
        LoadedSettings({{"VpDebugLogLevels", "02"}, {"DebugLogLevels", "04"}, {"VQDebugLogLevels", "10"}}));
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    EXPECT_TRUE(IsVpLogLevelEnabled(0, 2));
    EXPECT_FALSE(IsVpLogLevelEnabled(4, 1));
    constexpr uint32_t kObjectsCategory = 99, kVideoCategory = 0;
    EXPECT_EQ(GetGlobalLogLevels().GetLevelBits(kObjectsCategory), 4) << "from DebugLogLevels";
    EXPECT_EQ(GetGlobalLogLevels().GetLevelBits(kVideoCategory), 0x10) << "from VQDebugLogLevels";

    // Both adapters are closed, one after the other.
    first = {};
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    second = {};
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 8));
    EXPECT_EQ(GetGlobalLogLevels().general[0], kDefaultLevels);
}

TEST(LogFolder, IsTheTemporaryFolderUntilAValidPathIsSet) {
    platform::ScopedMachine machine({});
    machine->temporaryDirectory = "/somewhere";
    EXPECT_EQ(GetLogFolder(), "/somewhere/");

    LogFolder folder;
    EXPECT_EQ(GetLogFolder(), "/somewhere/");
    folder.Set("/logs/");
    // Invalid paths change nothing.
    folder.Set("");
    folder.Set(std::string(LogFolder::kLongestPath + 1, 'x'));
    EXPECT_EQ(GetLogFolder(), "/logs/");
}

}  // namespace
}  // namespace mmd::debug_levels_test
