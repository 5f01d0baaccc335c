#pragma once

#include <algorithm>
#include <array>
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

/// A GPU address in a packet, which takes two neighbouring dwords.
struct PacketAddress {
    const HwSurface* plane = nullptr;
    uint32_t dword = 0;   ///< the first of the two, counted from the first packet
    uint32_t offset = 0;  ///< from the plane's start, in bytes
};

/// Lists the surfaces that a submission uses, each once.
template <size_t kMost>
class SurfaceList {
public:
    /// Adds a surface, unless it is null.
    void Add(VideoSurface* surface) {
        const auto end = surfaces_.begin() + count_;
        if (surface && std::find(surfaces_.begin(), end, surface) == end) surfaces_[count_++] = surface;
    }
    std::span<VideoSurface* const> All() const { return std::span(surfaces_).first(count_); }

private:
    std::array<VideoSurface*, kMost> surfaces_{};
    size_t count_ = 0;
};

/// Submits packets to an encode engine. Callers build the packets in their own memory and list the addresses
/// in them; `Send` fills these in, copies the packets into a command buffer of the host and has it run.
class EncodeSubmitter {
public:
    /// The most that a submission can hold. It references one allocation besides the packets' own: a fence.
    static constexpr size_t kMostDwords = 4096, kMostAddresses = 64, kMostReferences = kMostAddresses + 1;

    /// `address`: the code by which the host patches addresses. `lowFirst`: their low half comes first.
    EncodeSubmitter(GpuDevice& device, EngineKind engine, AddressField address = field::kEncodeEngine,
                    bool lowFirst = false)
        : device_(device), engine_(engine), address_(address), lowFirst_(lowFirst) {}

    /// Submits all packets or nothing. Graphics doesn't use `surfaces` until the engine has finished with
    /// them. `isReported` returns whether the engine has reported about this work yet, if it does that.
    Status Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                std::span<VideoSurface* const> surfaces, const std::function<bool()>& isReported = {});
    /// Whether the last submission got lost, as Direct3D 9 hosts may drop it. False without `isReported`.
    bool MissesLast() const { return missesLast_; }
    /// Whether the engine has finished everything submitted here, or has lost it. Any thread may ask.
    bool IsEngineIdle() const;

private:
    static bool HasArrived(const SurfaceFences::Fence& fence, const std::function<bool()>& isReported);

    GpuDevice& device_;
    const EngineKind engine_;
    const AddressField address_;
    const bool lowFirst_;
    /// A fence for each submission: a small surface that it references, and that the host keeps busy as long
    /// as the work runs. The packets' own buffers can't tell, as hosts don't let the CPU lock them.
    SurfaceFences fences_;
    bool missesLast_ = false;
    mutable platform::Mutex fenceLock_;  ///< guards `fences_`
};

}  // namespace mmd
