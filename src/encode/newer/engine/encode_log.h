#pragma once

#include <string>

#include "encode/newer/engine/encode_rings.h"
#include "encode/newer/engine/packet_dialect.h"

namespace mmd {

/// Writes what an engine tells about its work into a text file, a line for each piece of output.
class EncodeLog {
public:
    EncodeLog(std::string path, PacketEngine engine) : path_(std::move(path)), engine_(engine) {}

    void Write(const FeedbackRecord& record) const;

private:
    const std::string path_;
    const PacketEngine engine_;
};

}  // namespace mmd
