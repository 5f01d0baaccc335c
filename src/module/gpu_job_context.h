#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "mmd/host_handle.h"
#include "module/engine_kinds.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class VideoSurface;

/// Says that the next commands contain a GPU address: in which allocation it lies, and which dwords have its
/// two halves, counted from the next one that is written. The host changes these dwords if it moves the
/// allocation. Kinds are its codes for the field (`field` in gpu/packet_names.h); a `highKind` of 0 means
/// that it only wants the low half.
struct Relocation {
    HostHandle allocation = 0;
    uint32_t lowValue = 0;  ///< the low half, as it is written
    uint32_t lowKind = 0;
    uint32_t lowDword = 0;
    uint32_t highValue = 0;  ///< the high half
    uint32_t highKind = 0;
    uint32_t highDword = 0;
    uint32_t lastValue = 0;  ///< a further number for some kinds, such as that of a colour target
};

/// One use of an engine's context, from `Open` to `Close`.
struct EngineStream {
    uint32_t handle = 0;        ///< the number by which the engine's jobs name the stream: its fence value
    HostHandle syncObject = 0;  ///< the host's fence object, if the library tracks the engine's fences
};

/// What a caller needs when it opens an engine's context. On Direct3D 9, the host chooses the sizes.
struct EngineRequest {
    uint32_t commandSize = 0;      ///< size of a command buffer, as in `DxxContextRequest`
    uint32_t allocationCount = 0;  ///< allocations that a command buffer can reference
    uint32_t powerState = 0;       ///< encoders only: the handle of the caller's own power state
};

/// Data about a submission, for tools that list the GPU's jobs: the first eight words have a bit for each
/// shader that it uses. The others stay 0.
struct SubmissionTag {
    std::array<uint32_t, 16> words{};
    uint64_t lastWord = 0;
};
static_assert(sizeof(SubmissionTag) == 72);

/// The two sides of the GPU that use surfaces in turn: graphics, and the engines that decode and encode. On
/// Direct3D 9, a shared surface has a synchronisation object of the host's for either side. A side acquires
/// its object after its commands. Whichever side uses the surface next releases that object first, and the
/// host has its commands wait for the earlier ones. Graphics does so automatically, for all shared surfaces
/// in its commands. Direct3D 11 hosts synchronise engines themselves, for surfaces that they were told of.
enum class SyncSide : uint8_t { Graphics, VideoEngines };

/// An engine's context, as the host provides it: command buffers, the allocations that they reference, and
/// fences. Commands are written by an engine's `CommandWriter`, which owns the context; other threads may
/// only call `const` functions.
class GpuJobContext {
public:
    /// Hints for the engine about the work that it gets; the first value isn't used.
    using EngineValues = std::array<uint32_t, 15>;

    GpuJobContext(GpuDevice& device, EngineKind kind) : device_(device), kind_(kind) {}
    GpuJobContext(const GpuJobContext&) = delete;
    GpuJobContext& operator=(const GpuJobContext&) = delete;
    virtual ~GpuJobContext() = default;

    EngineKind Kind() const { return kind_; }
    /// The host's handle of the context. 0 for graphics, which has the device's own context.
    HostHandle GetContext() const { return context_.load(std::memory_order_relaxed); }

    /// Begin and end a use. The first one creates the host's context, the last one destroys it at its end.
    virtual Status Open(const EngineRequest& request, EngineStream& stream) = 0;
    virtual void Close(const EngineStream& stream) = 0;
    /// Begins another use, for which the host's context is created again, in case the engine hung. The
    /// existing uses continue with the new context. Only for the engines that decode JPEG.
    Status Reopen(const EngineRequest& request, EngineStream& stream);
    /// Whether the host has contexts for this engine.
    virtual bool IsReachable() const { return true; }
    /// Whether the host hasn't reported the context as hung.
    virtual bool IsContextHealthy() { return true; }

    /// Gets a new command buffer from the host. What wasn't committed of the last one is lost.
    virtual Status AcquireBuffer(uint32_t dwords, uint32_t allocations) = 0;
    /// Passes what was written since the last commit to the host, which doesn't run it yet.
    virtual void Commit() = 0;
    /// Has the host run everything that was committed. Returns false if it refuses.
    virtual bool ReleaseBuffer() = 0;
    /// Gives up the command buffer, which is the host's, with everything that wasn't committed.
    void DropBuffer();

    /// Returns the place for the next dwords, which count as written from now on. Null if they don't fit.
    uint32_t* Reserve(size_t dwords) {
        if (!HasRoomFor(dwords)) return nullptr;
        uint32_t* const place = NextDword();
        pending_ += static_cast<uint32_t>(dwords);
        return place;
    }
    /// Writes `dwords` into the command buffer. If they don't fit, returns false and writes none of them.
    bool Append(std::span<const uint32_t> dwords);
    /// The dwords in the current command buffer from number `first` on.
    std::span<const uint32_t> WrittenBehind(size_t first) const {
        return {buffer_ + first, Written() - first};
    }
    bool HasRoomFor(size_t dwords) const { return buffer_ && Written() + dwords <= capacity_; }
    /// How many dwords were written into the current command buffer.
    size_t Written() const { return size_t{committed_} + pending_; }
    /// How many dwords the next command buffer will have; 0 if the host doesn't say.
    virtual uint32_t Room() = 0;
    /// Where the next dword will be, in bytes from the beginning of the allocation with the command buffer.
    uint32_t NextOffset() const;
    /// The GPU address of that allocation.
    uint64_t StreamAddress() const { return streamAddress_; }

    /// Tells the host about an address in the dwords that are written next.
    virtual void AddAllocation(const Relocation& relocation) = 0;
    /// Has the host signal `value` once the engine gets here.
    virtual void AddMarker(uint32_t value) = 0;

    /// Begin and end one side's use of a surface, around the submission of its commands (`SurfaceAccess`).
    virtual void BeginAccess(SyncSide /*side*/, VideoSurface&) {}
    virtual void EndAccess(SyncSide /*side*/, VideoSurface&) {}

    /// Has the host keep `surfaces` in GPU memory until `Evict`. The engine only reads surface `read`.
    virtual Status MakeResident(std::span<VideoSurface* const> /*surfaces*/,
                                const VideoSurface* /*read*/ = nullptr) {
        return Status::Ok;
    }
    virtual void Evict() {}
    /// Tells the host whether the next commands work on protected surfaces. Returns false if it refuses.
    virtual bool SetWorksOnProtected(bool works) {
        worksOnProtected_ = works;
        return true;
    }
    bool WorksOnProtected() const { return worksOnProtected_; }

    /// Sets hints for the engine, which `FlushEngineValues` sends to the host, except those that stay 0.
    void SetEngineValues(const EngineValues& values);
    void SetBusyHint(bool busy);
    virtual void FlushEngineValues() = 0;

    /// Tell the kernel-mode driver how much work an open stream has, or that it has none. 0 means success.
    virtual uint32_t SetWorkload(const EngineStream& stream, uint32_t load) const = 0;
    virtual uint32_t ClearWorkload(const EngineStream& stream) const = 0;
    /// Reads two numbers that the driver stores for the engine. What they mean isn't known.
    virtual Status QueryEngineWords(uint32_t& first, uint32_t& second) const = 0;
    /// Sends the driver a request in the engine's name. Returns 0 if that succeeds.
    virtual uint32_t SendEscape(uint32_t code, std::span<const std::byte> input,
                                std::span<std::byte> output) const = 0;

    /// The host's fences. `NotSupported` if the host has none.
    virtual Status SignalSyncObject() { return Status::NotSupported; }
    virtual Status WaitSyncObject(uint32_t /*value*/) const { return Status::NotSupported; }
    virtual Status GetFenceValue(uint32_t& /*value*/) { return Status::NotSupported; }

    /// Tell tools what the next submission contains: passes (a bit of `tags` for each `pass_tag`), shaders.
    virtual void SendPassTags(uint64_t /*tags*/) {}
    virtual void SendSubmissionTag(SubmissionTag&) {}

protected:
    uint32_t* NextDword() const { return buffer_ + Written(); }

    GpuDevice& device_;
    const EngineKind kind_;
    std::atomic<HostHandle> context_ = 0;  ///< any thread may ask
    uint32_t useCount_ = 0;
    bool worksOnProtected_ = false;

    uint32_t* buffer_ = nullptr;  ///< the current command buffer; null without one
    uint32_t pending_ = 0;        ///< dwords that were written and not committed
    uint32_t committed_ = 0;      ///< dwords that were committed
    uint32_t capacity_ = 0;       ///< dwords of the whole buffer
    uint64_t streamStart_ = 0;    ///< CPU address of the allocation that holds the command buffer
    uint64_t streamAddress_ = 0;  ///< GPU address of that allocation

    platform::Mutex valuesLock_;  ///< guards the two below
    EngineValues engineValues_{};
    uint32_t changedValues_ = 0;  ///< a bit for each value from the second on, if it has to be sent
};

}  // namespace mmd
