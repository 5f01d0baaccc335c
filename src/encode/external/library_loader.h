#pragma once

#include "encode/framework/interface_handler.h"

namespace mmd {

/// Loads an encoder library for the application, which calls it and frees it.
class LibraryLoader final : public InterfaceHandler {
public:
    explicit LibraryLoader(GpuDevice& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    GpuDevice& device_;
};

}  // namespace mmd
