#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// How applications reach the HEVC encoders: of the newer engines, and of the decode engine by itself.
extern const CodecHandler::Interface kKelHevcInterface;
extern const CodecHandler::Interface kHevcEncInterface;

}  // namespace mmd
