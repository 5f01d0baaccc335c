#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

/// How applications reach the H.264 encoders of the newer engines.
extern const CodecHandler::Interface kH264Interface;

}  // namespace mmd
