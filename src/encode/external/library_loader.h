#pragma once

#include <cstdint>

#include "encode/framework/interface_handler.h"

namespace mmd {

class GpuDevice;

/// Loads a library that is installed beside the driver, for an application, which calls it and frees it by
/// the returned handle. 0: there is no such library.
uint64_t LoadEncoderLibrary(const GpuDevice& device, const char* name);

/// Executes the only command of `EncoderInterface::Libraries`, which loads an encoder library.
class LibraryLoader final : public InterfaceHandler {
public:
    explicit LibraryLoader(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    GpuDevice& device_;
};

}  // namespace mmd
