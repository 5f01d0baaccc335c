#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <string>

#include "platform/machine.h"
#include "platform/process.h"
#include "services/logger.h"
#include "services/settings.h"
#include "support/loaded_settings.h"

extern const unsigned mmdSourcesChecksum;

namespace mmd::explain_events_test {
namespace {

const std::string kExplainEvents = "'" MMD_SCRIPTS "/explain-events' ";

std::string OutputOf(const std::string& command) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> pipe(popen(command.c_str(), "r"), pclose);
    std::string text;
    std::array<char, 256> part;
    while (pipe && std::fgets(part.data(), part.size(), pipe.get())) text += part.data();
    return text;
}

std::string MakeFolder() {
    const std::string folder = std::filesystem::temp_directory_path() /
                               ("mmd_events_" + std::to_string(platform::CurrentThreadId()) + "/");
    std::filesystem::create_directories(folder);
    return folder;
}

TEST(ExplainEvents, ShowsTheSourceThatHasNoticedSomething) {
    const std::string folder = MakeFolder();
    {
        platform::ScopedMachine machine({});
        machine->temporaryDirectory = folder;
        Logger logger;
        logger.ApplySettings(LoadedSettings({{"DebugLogLevels", std::string(44, 'F').c_str()}}));
        for (int i = 0; i < 2; ++i) Settings().GetValue(Setting{Settings::kIdCount});
    }
    const std::string log = folder + "mmd-events.log", text = OutputOf(kExplainEvents + log);
    EXPECT_NE(text.find("src/services/settings.h:"), std::string::npos) << text;
    EXPECT_NE(text.find(", 2 times\n"), std::string::npos) << text;
    EXPECT_NE(text.find("  TraceFailure(TraceCategory::Settings);\n"), std::string::npos) << text;
    // It warns if the sources have changed since this program was built.
    const std::string generated = folder + "new/sources.cpp";  // not all build tools make the folder before
    const std::string checksum =
        OutputOf(kExplainEvents + "--checksum " + generated + " && cat " + generated);
    EXPECT_NE(checksum, "");
    const bool isSame = checksum.find(std::to_string(mmdSourcesChecksum)) != std::string::npos;
    EXPECT_EQ(text.find("other sources") == std::string::npos, isSame) << text;
    OutputOf("sed -i 's/.$//' " + log);  // now the log has another checksum
    EXPECT_NE(OutputOf(kExplainEvents + log).find("other sources"), std::string::npos);
    std::filesystem::remove_all(folder);
}

/// Some editors put a broken link beside a header while it is edited. The build mustn't fail then.
TEST(ExplainEvents, CountsSourcesWhileOneIsEdited) {
    const std::string folder = MakeFolder();
    for (const char* const part : {"scripts", "src"}) std::filesystem::create_directories(folder + part);
    std::filesystem::copy(MMD_SCRIPTS "/explain-events", folder + "scripts");
    std::ofstream(folder + "src/edited.h") << "int edited;\n";
    std::filesystem::create_symlink("editor@computer", folder + "src/.#edited.h");
    OutputOf(folder + "scripts/explain-events --checksum " + folder + "sources.cpp");
    EXPECT_TRUE(std::filesystem::exists(folder + "sources.cpp"));
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::explain_events_test
