#include <array>
#include <cstdio>
#include <filesystem>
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

TEST(ExplainEvents, ShowsTheSourceThatHasNoticedSomething) {
    const std::string folder = std::filesystem::temp_directory_path() /
                               ("mmd_events_" + std::to_string(platform::CurrentThreadId()) + "/");
    std::filesystem::create_directories(folder);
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

}  // namespace
}  // namespace mmd::explain_events_test
