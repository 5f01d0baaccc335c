#pragma once

#include <cstdint>
#include <span>

#include "gpu/packet_names.h"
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

    /// `lowFirst`: the order of an address's halves.
    EncodeSubmitter(GpuDevice& device, EngineKind engine, AddressField address = field::kEncodeEngine,
                    bool lowFirst = false)
        : device_(device), engine_(engine), address_(address), lowFirst_(lowFirst) {}

    /// Fills the addresses in and sends everything, or nothing. Other engines keep off `surfaces` meanwhile.
    Status Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                std::span<VideoSurface* const> surfaces);

private:
    GpuDevice& device_;
    const EngineKind engine_;
    const AddressField address_;
    const bool lowFirst_;
};

}  // namespace mmd
