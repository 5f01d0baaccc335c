#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// How applications reach the HEVC encoders: `EncoderInterface::Hevc`, whose number is 102, and
/// `DecodeEngineHevc`, which is 106. The code calls them by these numbers.
extern const CodecHandler::Interface kHevc102Interface;
extern const CodecHandler::Interface kHevc106Interface;

}  // namespace mmd
