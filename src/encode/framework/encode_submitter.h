#pragma once

#include <cstdint>
#include <span>

#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class HwSurface;
class GpuDevice;
class VideoSurface;

/// Where packets name memory: in two neighbouring dwords.
struct PacketAddress {
    const HwSurface* plane = nullptr;
    uint32_t dword = 0;
    uint32_t offset = 0;  ///< from the plane's start, in bytes
};

/// Hands packets to an encode engine. Whoever builds them only fills memory.
class EncodeSubmitter {
public:
    /// What a submission can hold at most.
    static constexpr size_t kMostDwords = 4096, kMostAddresses = 64;

    /// How the host is told of the halves of an address.
    struct AddressKinds {
        uint32_t low = 174, high = 175;
        bool lowFirst = false;  ///< the order of the halves
    };

    EncodeSubmitter(GpuDevice& device, EngineKind engine, AddressKinds kinds = {174, 175, false})
        : device_(device), engine_(engine), kinds_(kinds) {}

    /// Fills the addresses in and sends everything, or nothing. Other engines keep off `surfaces` meanwhile.
    Status Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                std::span<VideoSurface* const> surfaces);

private:
    GpuDevice& device_;
    const EngineKind engine_;
    const AddressKinds kinds_;
};

}  // namespace mmd
