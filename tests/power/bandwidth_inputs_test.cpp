#include "power/bandwidth_inputs.h"

#include <gtest/gtest.h>

#include "platform/machine.h"
#include "services/debug_print.h"

namespace mmd::bandwidth_inputs_test {
namespace {

TEST(BandwidthInputs, ArePrintedToTheDebuggerWithTheirNames) {
    std::string printed;
    platform::ScopedMachine machine({});
    // Each line begins with a header such as "<<[TIME] 1.234s [THREAD] 0001 [PID] 0002>>" and four spaces.
    machine->onDebugOutput = [&](std::string_view line) { printed += line.substr(line.find(">>") + 6); };
    SetDebugPrintFlags(kPrintToDebugger);
    DebugPrintDecisionInputs({.memChannels = 4,
                              .srcFps = 60,
                              .scanType = 1,
                              .srcHeight = 1080,
                              .virtualResolutionEnabled = 1,
                              .forceLevel = 2});
    SetDebugPrintFlags(0);

    EXPECT_EQ(printed, R"(**************BEGIN decision inputs*************
SYS INFO
    mem width per channel        : 0
    mem channels                 : 4
    mem clock (Hz)               : 0
    mem type                     : 0
    mem size  (MB)               : 0
    gpu clk   (Hz)               : 0
    gpu engines                  : 0
SOURCE
    scan type                    : 1
    src width                    : 0
    src height                   : 1080
    src fps                      : 60
    src pixel depth              : 0
    src out width                : 0
    src out height               : 0
    dst pixel depth              : 0
    decode output format         : 0
DEST
    dst width                    : 0
    dst height                   : 0
    dst fps                      : 0
    horizontal frequency (Hz)    : 0
    monitor pixel depth          : 0
    virtual resolution enabled   : 1
    virtual resolution w shaders : 0
    actual dst width             : 0
    actual dst height            : 0
    wireless display enabled     : 0
OTHER
    use PCOM                     : 0
    multiple stream              : 0
    forceLevel                   : 2
**************END decision inputs*************
)");
}

}  // namespace
}  // namespace mmd::bandwidth_inputs_test
