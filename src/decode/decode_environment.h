#pragma once

namespace mmd {

class DecodeCaps;
class MmdDeviceBase;
struct DecodeConfig;

/// What a session, its decoder and its submitter work with. All of it outlives them.
struct DecodeEnvironment {
    MmdDeviceBase& device;
    const DecodeCaps& caps;
    const DecodeConfig& config;
};

}  // namespace mmd
