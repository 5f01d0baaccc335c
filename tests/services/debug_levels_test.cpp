#include "services/debug_levels.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/machine.h"
#include "services/log_folder.h"
#include "support/loaded_settings.h"

namespace mmd::debug_levels_test {
namespace {

TEST(DebugLevels, HoldFromTheFirstAdapterToTheLast) {
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 0xFF));
    EXPECT_EQ(GetGlobalLogLevels().general[0], 0x61);

    DebugLevels levels;
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 0xFF));

    DebugLevels::Use first = levels.Apply(LoadedSettings(
        {{"WimDebugLogLevels", "0800"}, {"VpDebugLogLevels", "0000000001"}, {"QorDebugLogLevels", "7f"}}));
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 1));
    EXPECT_FALSE(IsWimLogLevelEnabled(1, 0xFF));
    EXPECT_FALSE(IsWimLogLevelEnabled(6, 0xFF));
    EXPECT_TRUE(IsVpLogLevelEnabled(4, 1));
    EXPECT_EQ(GetGlobalLogLevels().encoder[0], 0x7F);
    EXPECT_EQ(GetGlobalLogLevels().general[21], 0x61);

    // A second adapter changes only the levels in its own settings.
    DebugLevels::Use second = levels.Apply(
        LoadedSettings({{"VpDebugLogLevels", "02"}, {"DebugLogLevels", "04"}, {"VQDebugLogLevels", "10"}}));
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    EXPECT_TRUE(IsVpLogLevelEnabled(0, 2));
    EXPECT_FALSE(IsVpLogLevelEnabled(4, 1));
    EXPECT_EQ(GetGlobalLogLevels().GetLevelBits(99), 4);
    EXPECT_EQ(GetGlobalLogLevels().GetLevelBits(0), 0x10);

    first = {};
    EXPECT_TRUE(IsWimLogLevelEnabled(0, 8));
    second = {};
    EXPECT_FALSE(IsWimLogLevelEnabled(0, 8));
    EXPECT_EQ(GetGlobalLogLevels().general[0], 0x61);
}

TEST(LogFolder, IsTheTemporaryFolderUntilAnAdapterChooses) {
    platform::ScopedMachine machine({});
    machine->temporaryDirectory = "/somewhere";
    EXPECT_EQ(GetLogFolder(), "/somewhere/");

    LogFolder folder;
    EXPECT_EQ(GetLogFolder(), "/somewhere/");
    folder.Set("/logs/");
    folder.Set("");
    folder.Set(std::string(LogFolder::kLongestPath + 1, 'x'));
    EXPECT_EQ(GetLogFolder(), "/logs/");
}

}  // namespace
}  // namespace mmd::debug_levels_test
