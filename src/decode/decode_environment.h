#pragma once

namespace mmd {

class DecodeCaps;
class GpuDevice;
struct DecodeConfig;

/// What a decode session, its decoder and its submitter work with. All of it outlives them.
struct DecodeEnvironment {
    GpuDevice& device;
    const DecodeCaps& caps;
    const DecodeConfig& config;
};

}  // namespace mmd
