#include "capability/engine/system_csv.h"

#include <cstdio>
#include <span>
#include <string>

#include "platform/files.h"

namespace mmd {

/// Appends the inputs of a decision to a file in the temporary folder, for developers.
bool WriteSystemCsv(uint32_t family, uint32_t revision, uint32_t pciRevision, const BandwidthInputs& inputs) {
    constexpr uint32_t kHzPerMHz = 1'000'000;
    // Each line has the number of a value, from 2 on, and the value.
    const uint32_t values[] = {family,
                               revision,
                               pciRevision,
                               inputs.memWidthPerChannel,
                               inputs.memChannels,
                               inputs.memClockHz / kHzPerMHz,
                               inputs.memType,
                               inputs.memSizeMB,
                               inputs.gpuClockHz / kHzPerMHz,
                               inputs.gpuEngines,
                               inputs.actualDstWidth,
                               inputs.actualDstHeight,
                               inputs.dstFps};
    std::string text = "******************************************\r\n0000, 0001,\r\n";
    uint32_t number = 2;
    for (const uint32_t value : values) {
        char line[32];
        std::snprintf(line, sizeof(line), "%04X,%d,\r\n", number++, static_cast<int>(value));
        text += line;
    }
    text += " \r\n";
    auto file = platform::File::Open(platform::PathOf(platform::Place::Temporary) + "sys.csv",
                                     platform::Mode::Append);
    return file && file->Write(std::as_bytes(std::span(text)));
}

}  // namespace mmd
