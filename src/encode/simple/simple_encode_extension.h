/*
 * Declares the command interface of the simple encoder, which owns the encoders that applications
 * create and keeps them until they are destroyed by command or together with it.
 */
#pragma once

#include <memory>
#include <vector>

#include "encode/framework/encode_extension.h"
#include "encode/simple/simple_encoder.h"

namespace mmd {

/// The interface through which applications reach the simple encoder.
class SimpleEncodeExtension final : public EncodeExtension {
public:
    explicit SimpleEncodeExtension(MmdDeviceBase& device) : device_(device) {}

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    // The fixed underlying type lets the methods below return it before its values are defined.
    enum Result : uint32_t;
    using Encoders = std::vector<std::unique_ptr<SimpleEncoder>>;

    static Result ResultOf(Status status);
    Result Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    Result CreateEncoder(ClientRecord command);
    Encoders::iterator Find(uint64_t handle);

    MmdDeviceBase& device_;
    // Pointers keep the encoders' addresses, and so the handles, unchanged when the vector grows.
    Encoders encoders_;
};

}  // namespace mmd
