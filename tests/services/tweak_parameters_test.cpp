#include "services/tweak_parameters.h"

#include <gtest/gtest.h>
#include <limits>
#include <string>

#include "support/loaded_settings.h"
#include "support/tweak_tool.h"

namespace mmd::tweak_parameters_test {
namespace {

/// A developers' tool changes these values while the library runs, if the setting TPActive allows it.
TEST(TweakParameters, IgnoreTheTweakToolUnlessTPActiveIsSet) {
    TweakTool tool;
    tool.Set(0, "strength", 0.0f);
    const TweakParameters tweaks{Settings()};
    // The second argument is the value that the library uses without the tool.
    EXPECT_EQ(tweaks.GetFloat("strength", 0.5f), 0.5f);
    EXPECT_TRUE(tweaks.GetBool("strength", true));
    EXPECT_EQ(tweaks.GetUInt("strength", 0x7FFFFFFF), 0x7FFFFFFFu);
    EXPECT_EQ(tweaks.GetInt64("strength", 0xFFFFFFFF), 0xFFFFFFFF);
}

TEST(TweakParameters, ReturnValuesSetByTheTweakTool) {
    const TweakParameters tweaks(LoadedSettings({{"TPActive", "1"}}));
    TweakTool tool;
    EXPECT_EQ(tweaks.GetFloat("strength", 0.5f), 0.5f);

    // The tool has a list of floats, which the library converts: fractions are cut off, numbers above 0 are
    // true, and those too large for an integer become its lowest value.
    tool.Set(0, "strength", 3.9f);
    tool.Set(1, "bias", -1.0f);
    tool.Set(2, "huge", 1e30f);
    tool.Set(4, "behind the end", 1.0f);  // entry 3 is empty and ends the list
    EXPECT_EQ(tweaks.GetFloat("strength", 0), 3.9f);
    EXPECT_EQ(tweaks.GetUInt("strength", 0), 3u);
    EXPECT_TRUE(tweaks.GetBool("strength", false));
    EXPECT_FALSE(tweaks.GetBool("bias", true));
    EXPECT_EQ(tweaks.GetUInt("bias", 0), 0xFFFFFFFFu);
    EXPECT_EQ(tweaks.GetInt64("bias", 0), -1);
    EXPECT_EQ(tweaks.GetUInt("huge", 0), 0x80000000u);
    EXPECT_EQ(tweaks.GetInt64("huge", 0), std::numeric_limits<int64_t>::min());
    EXPECT_EQ(tweaks.GetFloat("behind the end", 0), 0);
    EXPECT_EQ(tweaks.GetFloat("stre", 0), 0) << "only the beginning of a name";

    // The tool may change a value at any time.
    tool.Set(0, "strength", 0.0f);
    EXPECT_FALSE(tweaks.GetBool("strength", true));
}

TEST(TweakParameters, AreFoundInAListThatFillsTheSharedMemory) {
    constexpr size_t kMostEntries = 1024;  // then no empty entry ends the list
    const TweakParameters tweaks(LoadedSettings({{"TPActive", "1"}}));
    TweakTool tool;
    for (size_t entry = 0; entry < kMostEntries; ++entry) {
        tool.Set(entry, std::to_string(entry).c_str(), 1.0f);
    }
    EXPECT_EQ(tweaks.GetFloat("1023", 0), 1.0f);
    EXPECT_EQ(tweaks.GetFloat("1024", 0), 0);
}

}  // namespace
}  // namespace mmd::tweak_parameters_test
