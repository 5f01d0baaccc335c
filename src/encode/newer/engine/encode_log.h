#pragma once

#include <string>

#include "encode/newer/engine/encode_rings.h"
#include "encode/newer/engine/packet_dialect.h"

namespace mmd {

/// Appends the statistics in an engine's reports to a text file, a line for each report. A setting switches
/// this on, to see how an engine's rate control works.
class EncodeLog {
public:
    EncodeLog(std::string path, PacketEngine engine) : path_(std::move(path)), engine_(engine) {}

    void Write(const FeedbackRecord& record) const;

private:
    const std::string path_;
    const PacketEngine engine_;
};

}  // namespace mmd
