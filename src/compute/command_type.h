#pragma once

#include <cstdint>

namespace mmd::compute {

/// Kinds of commands, as events report them to applications. The numbers are OpenCL's.
enum CommandType : uint32_t {
    kRunKernel = 0x11F0,
    kReadBuffer = 0x11F3,
    kWriteBuffer = 0x11F4,
    kCopyBuffer = 0x11F5,
    kReadImage = 0x11F6,
    kWriteImage = 0x11F7,
    kCopyImage = 0x11F8,
    kCopyImageToBuffer = 0x11F9,
    kCopyBufferToImage = 0x11FA,
    kMapBuffer = 0x11FB,
    kMapImage = 0x11FC,
    kUnmap = 0x11FD,
    kCopyBufferRect = 0x1203,
    kFillBuffer = 0x1207,
    kFillImage = 0x1208,
    kTraceAction = 0x4501,  ///< the runtime's own
};

}  // namespace mmd::compute
