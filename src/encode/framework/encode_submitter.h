#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "gpu/packet_names.h"
#include "gpu/surface_fences.h"
#include "gpu/video_surface.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

/// Where packets name memory: in two neighbouring dwords.
struct PacketAddress {
    const HwSurface* plane = nullptr;
    uint32_t dword = 0;
    uint32_t offset = 0;  ///< from the plane's start, in bytes
};

/// Hands packets to an encode engine. Whoever builds them only fills memory.
class EncodeSubmitter {
public:
    /// What a submission can hold at most. It also names a mark of its own.
    static constexpr size_t kMostDwords = 4096, kMostAddresses = 64, kMostReferences = kMostAddresses + 1;

    /// `lowFirst`: the order of an address's halves.
    EncodeSubmitter(GpuDevice& device, EngineKind engine, AddressField address = field::kEncodeEngine,
                    bool lowFirst = false)
        : device_(device), engine_(engine), address_(address), lowFirst_(lowFirst) {}

    /// Fills the addresses in and sends everything, or nothing. Other engines keep off `surfaces` meanwhile.
    /// `isReported` tells whether the engine has said something about the work, where it will.
    Status Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                std::span<VideoSurface* const> surfaces, const std::function<bool()>& isReported = {});
    /// Whether the engine hasn't got what was sent last, or has lost it at once: hosts can drop commands
    /// without a word. Known only where the engine reports about the work.
    bool MissesLast() const { return missesLast_; }
    /// Whether the engine has done all that it got from here, or lost it. Any thread may ask.
    bool IsEngineIdle() const;

private:
    /// Whether the engine got the work that references `fence`. Once that is finished, only the engine's
    /// report can tell.
    static bool HasArrived(const SurfaceFences::Fence& fence, const std::function<bool()>& isReported);

    GpuDevice& device_;
    const EngineKind engine_;
    const AddressField address_;
    const bool lowFirst_;
    /// One for each submission. What packets need themselves is the engine's alone, and hosts don't let the
    /// CPU at it.
    SurfaceFences fences_;
    bool missesLast_ = false;
    mutable platform::Mutex fenceLock_;
};

}  // namespace mmd
