#include "services/debug_print.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

#include "platform/machine.h"

namespace mmd::debug_print_test {
namespace {

TEST(DebugPrint, WritesLinesToDebuggerAndFileIfSwitchedOn) {
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "debug_print_test";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    std::vector<std::string> lines;
    platform::ScopedMachine machine({});
    machine->temporaryDirectory = folder;
    machine->process = platform::ProcessInfo{.id = 0x2b0};
    machine->onDebugOutput = [&lines](std::string_view line) { lines.emplace_back(line); };

    DebugPrint("printing is switched off\n");
    SetDebugPrintFlags(kPrintToDebugger | kPrintToFile);
    DebugPrint("%s %d\n", "100%s", 5);
    DebugPrint("%s", std::string(3000, 'x').c_str());
    SetDebugPrintFlags(0);

    // Each line begins with the time, the thread and the process, and is cut after 2,047 characters.
    ASSERT_EQ(lines.size(), 2u);
    double seconds = 0;
    unsigned thread = 0;
    int length = 0;
    ASSERT_EQ(std::sscanf(lines[0].c_str(), "<<[TIME] %lfs [THREAD] %4x [PID] 02b0>>%n", &seconds, &thread,
                          &length),
              2);
    EXPECT_EQ(lines[0].substr(static_cast<size_t>(length)), "    100%s 5\n");
    EXPECT_EQ(lines[1].size(), 2047u);

    // Each thread has a file of its own, with the lines that the debugger got.
    char name[64];
    std::snprintf(name, sizeof(name), "RIRDebugPrintT%04xP02b0.txt", thread);
    std::stringstream written;
    written << std::ifstream(folder / name).rdbuf();
    EXPECT_EQ(written.str(), lines[0] + lines[1]);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace mmd::debug_print_test
