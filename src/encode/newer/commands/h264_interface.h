#pragma once

#include "encode/newer/commands/packet_encode_extension.h"

namespace mmd {

/// How applications reach the H.264 encoders of the newer engines.
extern const PacketEncodeExtension::Interface kKelH264Interface;

}  // namespace mmd
