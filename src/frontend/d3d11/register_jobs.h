#pragma once

#include <array>
#include <memory>
#include <vector>

#include "encode/framework/encode_extension.h"

namespace mmd {

class DxxDevice;
class EncodeStream;

/// Jobs of an engine that is programmed register by register. Each is done when its command returns.
class RegisterJobExtension final : public EncodeExtension {
public:
    explicit RegisterJobExtension(DxxDevice& device);
    ~RegisterJobExtension() override;

    bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) override;

private:
    enum Result : uint32_t;
    using Streams = std::vector<std::unique_ptr<EncodeStream>>;

    Result Run(ClientRecord command, std::span<VideoSurface* const> surfaces);
    Result OpenStream(ClientRecord command);
    Streams::iterator Find(uint64_t handle);

    DxxDevice& device_;
    Streams streams_;
};

}  // namespace mmd
