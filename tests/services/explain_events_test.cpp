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

/// Runs a shell command and returns what it prints.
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

TEST(ExplainEventsScript, ShowsTheSourceLinesOfLoggedFailures) {
    const std::string folder = MakeFolder();
    // Reading a setting that doesn't exist logs a failure. It is done twice.
    {
        platform::ScopedMachine machine({});
        machine->temporaryDirectory = folder;
        Logger logger;
        const std::string allLevels(44, 'F');  // two digits for each of the 22 groups of categories
        logger.ApplySettings(LoadedSettings({{"DebugLogLevels", allLevels.c_str()}}));
        for (int i = 0; i < 2; ++i) Settings().GetValue(Setting{Settings::kIdCount});
    }
    const std::string log = folder + "mmd-events.log", text = OutputOf(kExplainEvents + log);
    EXPECT_NE(text.find("src/services/settings.h:"), std::string::npos) << text;
    EXPECT_NE(text.find(", 2 times\n"), std::string::npos) << text;
    EXPECT_NE(text.find("  TraceFailure(TraceCategory::Settings);\n"), std::string::npos) << text;
    // The script warns if the sources have changed since this program was built.
    const std::string generated = folder + "new/sources.cpp";  // not all build tools make the folder before
    const std::string checksum =
        OutputOf(kExplainEvents + "--checksum " + generated + " && cat " + generated);
    EXPECT_NE(checksum, "");
    const bool isSame = checksum.find(std::to_string(mmdSourcesChecksum)) != std::string::npos;
    EXPECT_EQ(text.find("other sources") == std::string::npos, isSame) << text;
    OutputOf("sed -i 's/.$//' " + log);  // changes the checksum at the end of the log's lines
    EXPECT_NE(OutputOf(kExplainEvents + log).find("other sources"), std::string::npos);
    std::filesystem::remove_all(folder);
}

/// While a file is edited, some editors put a broken link beside it. The build, which runs the script for the
/// checksum of all sources, mustn't fail then.
TEST(ExplainEventsScript, WritesTheChecksumDespiteAnEditorsBrokenLink) {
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
