#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// The description of `EncoderInterface::H264` for a `CodecHandler`.
extern const CodecHandler::Interface kH264Interface;

}  // namespace mmd
