#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "mmd/trace_file.h"

namespace mmd::platform {
class Connection;
}

namespace mmd {

/// The data of a thread trace, in the form in which they are saved or sent: a header, a record for each
/// engine, and then the engines' data (mmd/trace_file.h).
struct TraceDump {
    TraceFileHeader header;                         ///< sizes and counts are filled in later
    uint32_t targetUnit = 0;                        ///< the shader unit that was recorded in detail
    uint32_t targetArray = 0;                       ///< the shader array with that unit
    std::vector<std::vector<std::byte>> engines{};  ///< the data of each shader engine

    /// Write the trace to a new file, or send it to a trace host. Return false if a part of it is missing.
    bool Save(const std::string& path) const;
    bool Send(platform::Connection& traceHost) const;

private:
    std::vector<std::byte> MakeHeader() const;
};

/// Returns a file name for a trace: of one job, or of a whole frame if `job` is empty. It contains the time,
/// and is different for each trace of the process.
std::string MakeTraceFileName(uint32_t frame, std::optional<uint32_t> job);

}  // namespace mmd
