#pragma once

#include "encode/framework/encode_extension.h"

namespace mmd {

/// Loads an encoder library for the application, which calls it and frees it.
class KelLibraryExtension final : public EncodeExtension {
public:
    explicit KelLibraryExtension(MmdDeviceBase& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    MmdDeviceBase& device_;
};

}  // namespace mmd
