#pragma once

#include "encode/framework/interface_handler.h"

namespace mmd {

/// Executes the only command of `EncoderInterface::Libraries`, which loads an encoder library.
class LibraryLoader final : public InterfaceHandler {
public:
    explicit LibraryLoader(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    GpuDevice& device_;
};

}  // namespace mmd
