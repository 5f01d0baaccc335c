#pragma once

#include "encode/newer/commands/packet_encode_extension.h"

namespace mmd {

/// How applications reach the HEVC encoders: of the newer engines, and of the decode engine by itself.
extern const PacketEncodeExtension::Interface kKelHevcInterface;
extern const PacketEncodeExtension::Interface kHevcEncInterface;

}  // namespace mmd
