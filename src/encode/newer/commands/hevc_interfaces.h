#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// How applications reach the HEVC encoders: of the newer engines, and of the decode engine by itself.
extern const CodecHandler::Interface kHevc102Interface;
extern const CodecHandler::Interface kHevc106Interface;

}  // namespace mmd
