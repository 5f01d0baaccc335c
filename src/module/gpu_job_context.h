#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "mmd/host_interface.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

/// The engines that a device has a command writer for. Which of the host's engines serves a kind differs by
/// GPU
/// (`EngineIdTable`).
enum class EngineKind : uint32_t {
    Graphics = 0,
    Decode = 1,
    Jpeg = 8,
    NewDecode = 18,
    NewJpeg = 19,
};
inline constexpr uint32_t kEngineKindCount = 24;

/// A GPU address in a command: which allocation it lies in, and which dwords of the command hold its halves.
/// Kinds tell the host what field it patches.
struct Relocation {
    HostHandle allocation = 0;
    uint32_t lowValue = 0;
    uint32_t lowKind = 0;
    uint32_t lowDword = 0;
    uint32_t highValue = 0;
    uint32_t highKind = 0;
    uint32_t highDword = 0;
    uint32_t lastValue = 0;
};

/// A context on one of the GPU's engines, as the host gives it: command buffers, the allocations that they
/// name, and fences. One command writer uses it at a time.
class GpuJobContext {
public:
    GpuJobContext(MmdDeviceBase& device, EngineKind kind) : device_(device), kind_(kind) {}
    GpuJobContext(const GpuJobContext&) = delete;
    GpuJobContext& operator=(const GpuJobContext&) = delete;
    virtual ~GpuJobContext() = default;

    EngineKind Kind() const { return kind_; }
    /// The host's context; 0 for graphics, which uses the host's own stream.
    HostHandle GetContext() const { return context_; }

    virtual Status AcquireBuffer(uint32_t dwords, uint32_t allocations) = 0;
    /// Hands what was written since the last commit to the host; nothing runs yet.
    virtual void Commit() = 0;
    /// Lets the host run what was committed.
    virtual void ReleaseBuffer() = 0;
    /// Forgets what was written since the last commit.
    void DropBuffer();

    /// Copies `dwords` behind what is written, if they fit.
    bool Append(std::span<const uint32_t> dwords);
    bool HasRoomFor(size_t dwords) const { return buffer_ && committed_ + pending_ + dwords <= capacity_; }
    uint32_t Written() const { return committed_ + pending_; }

    /// Names the allocation behind an address in the dwords that are appended next.
    virtual void AddAllocation(const Relocation& relocation) = 0;

protected:
    MmdDeviceBase& device_;
    const EngineKind kind_;
    HostHandle context_ = 0;
    uint32_t* buffer_ = nullptr;
    uint32_t pending_ = 0;
    uint32_t committed_ = 0;
    uint32_t capacity_ = 0;
};

}  // namespace mmd
