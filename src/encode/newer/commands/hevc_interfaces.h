#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// The descriptions of the two HEVC interfaces for a `CodecHandler`. The code calls them by their numbers:
/// 102 is `EncoderInterface::Hevc`, 106 is `DecodeEngineHevc`.
extern const CodecHandler::Interface kHevc102Interface;
extern const CodecHandler::Interface kHevc106Interface;

}  // namespace mmd
