/*
 * Describes H.264 encoding to a `CodecHandler`: commands, version, outputs and session factory.
 */
#pragma once

#include "encode/newer/commands/codec_handler.h"

namespace mmd {

// Constant-initialized, so static initializers elsewhere can already read it.
extern const CodecHandler::Interface kH264Interface;

}  // namespace mmd
