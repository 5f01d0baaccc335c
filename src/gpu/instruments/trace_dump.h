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

/// A thread trace on its way out.
struct TraceDump {
    TraceFileHeader header;  ///< the sizes and counts follow from the data
    uint32_t targetUnit = 0;
    uint32_t targetArray = 0;
    std::vector<std::vector<std::byte>> engines{};

    /// False when not all could be written or sent.
    bool Save(const std::string& path) const;
    bool Send(platform::Connection& traceHost) const;

private:
    std::vector<std::byte> MakeHeader() const;
};

/// The name for a dump of this moment, of one job or else of a whole frame. No two dumps of the process get
/// the same name.
std::string MakeTraceFileName(uint32_t frame, std::optional<uint32_t> job);

}  // namespace mmd
