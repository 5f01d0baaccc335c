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

/// A GPU address in a command: which allocation it lies in, and which dwords of the command hold its halves,
/// counted from the next dword written. Kinds tell the host what field it patches; a high kind of 0 means
/// that there is no high half.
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

/// One use of an engine's context, from its opening to its closing.
struct EngineStream {
    uint32_t handle = 0;        ///< its fence value; the engine's jobs carry it
    HostHandle syncObject = 0;  ///< of a fence that the library tracks
};

/// What the opener of an engine's context wants. The Direct3D 9 host decides about the sizes itself.
struct EngineRequest {
    uint32_t commandSize = 0;
    uint32_t allocationCount = 0;
    uint32_t powerLevel = 0;  ///< the handle of the opener's own power state; encoders only
};

/// What a submission tells about itself where jobs are tagged.
struct SubmissionTag {
    std::array<uint32_t, 16> words{};
    uint64_t lastWord = 0;
};
static_assert(sizeof(SubmissionTag) == 72);

/// Graphics and the engines that decode and encode take turns at surfaces which both use. Such a surface has
/// an object of the host for either side. Whose work is sent acquires his own; the next turn begins by
/// releasing that, whosever it is, and the host lets its work wait for the work before. Graphics takes its
/// turn by itself, at every such surface that its commands name. On Direct3D 11 the host sees to all this, as
/// far as it has heard which engine uses which surfaces.
enum class SyncSide : uint8_t { Graphics, VideoEngines };

/// A context on one of the GPU's engines, as the host gives it: command buffers, the allocations that they
/// name, and fences. Who has the engine's writer uses it; any thread may ask what is `const`.
class GpuJobContext {
public:
    /// What an engine is told about the work that it gets; the first value is not used.
    using EngineValues = std::array<uint32_t, 15>;

    GpuJobContext(GpuDevice& device, EngineKind kind) : device_(device), kind_(kind) {}
    GpuJobContext(const GpuJobContext&) = delete;
    GpuJobContext& operator=(const GpuJobContext&) = delete;
    virtual ~GpuJobContext() = default;

    EngineKind Kind() const { return kind_; }
    /// The host's context; 0 for graphics, which uses the host's own stream.
    HostHandle GetContext() const { return context_.load(std::memory_order_relaxed); }

    /// Each successful opening is one use, until it is closed with the stream that it gave. The first one
    /// makes the host's context, the last closing ends it. Graphics needs neither.
    virtual Status Open(const EngineRequest& request, EngineStream& stream) = 0;
    virtual void Close(const EngineStream& stream) = 0;
    /// One use more, for which the host's context is made anew, in case the engine hung. The uses that there
    /// are go on with it. Only for the engines that decode JPEG.
    Status Reopen(const EngineRequest& request, EngineStream& stream);
    /// Whether the host has contexts for the engine at all.
    virtual bool IsReachable() const { return true; }
    /// False once the host reports the context as hung.
    virtual bool IsContextHealthy() { return true; }

    /// Takes a fresh command buffer. What was written into the last one and not committed is lost.
    virtual Status AcquireBuffer(uint32_t dwords, uint32_t allocations) = 0;
    /// Hands what was written since the last commit to the host; nothing runs yet.
    virtual void Commit() = 0;
    /// Lets the host run what was committed. False when it refuses.
    virtual bool ReleaseBuffer() = 0;
    /// Forgets the command buffer with what was written since the last commit.
    void DropBuffer();

    /// The place of the next dwords, which count as written from now on. Null, and without effect, when they
    /// don't fit.
    uint32_t* Reserve(size_t dwords) {
        if (!HasRoomFor(dwords)) return nullptr;
        uint32_t* const place = NextDword();
        pending_ += static_cast<uint32_t>(dwords);
        return place;
    }
    /// Copies `dwords` behind what is written. False, and without effect, when they don't fit.
    bool Append(std::span<const uint32_t> dwords);
    /// What the present command buffer holds behind its first dwords.
    std::span<const uint32_t> WrittenBehind(size_t first) const {
        return {buffer_ + first, Written() - first};
    }
    bool HasRoomFor(size_t dwords) const { return buffer_ && Written() + dwords <= capacity_; }
    /// Dwords in the present command buffer.
    size_t Written() const { return size_t{committed_} + pending_; }
    /// What the next command buffer will hold, in dwords; 0 when the host doesn't tell.
    virtual uint32_t Room() = 0;
    /// Where the next dword goes, in bytes from the start of the allocation that holds the command buffer.
    uint32_t NextOffset() const;
    /// The GPU's address of that allocation.
    uint64_t StreamAddress() const { return streamAddress_; }

    /// Names the allocation behind an address in the dwords that are appended next.
    virtual void AddAllocation(const Relocation& relocation) = 0;
    /// Marks this place of the stream as one that signals `value`.
    virtual void AddMarker(uint32_t value) = 0;

    /// The commands of a side's turn at a surface are sent between the two. `SurfaceAccess` sees to both.
    virtual void BeginAccess(SyncSide /*side*/, VideoSurface&) {}
    virtual void EndAccess(SyncSide /*side*/, VideoSurface&) {}

    /// Has the host keep surfaces in GPU memory until `Evict`, because this engine works with them. It only
    /// reads `read`.
    virtual Status MakeResident(std::span<VideoSurface* const> /*surfaces*/,
                                const VideoSurface* /*read*/ = nullptr) {
        return Status::Ok;
    }
    virtual void Evict() {}
    /// Tells the host whether the context works on protected surfaces. False when it refuses to hear it.
    virtual bool SetWorksOnProtected(bool works) {
        worksOnProtected_ = works;
        return true;
    }
    bool WorksOnProtected() const { return worksOnProtected_; }

    /// Keeps the values that are or were not 0 until the next flush sends them to the host.
    void SetEngineValues(const EngineValues& values);
    void SetBusyHint(bool busy);
    virtual void FlushEngineValues() = 0;

    /// Tells the kernel-mode driver how much an open stream has to do, and that there is nothing more. 0 is
    /// success.
    virtual uint32_t SetWorkload(const EngineStream& stream, uint32_t load) const = 0;
    virtual uint32_t ClearWorkload(const EngineStream& stream) const = 0;
    /// Both words that the driver keeps for the engine.
    virtual Status QueryEngineWords(uint32_t& first, uint32_t& second) const = 0;
    /// An escape on behalf of this engine; 0 is success.
    virtual uint32_t SendEscape(uint32_t code, std::span<const std::byte> input,
                                std::span<std::byte> output) const = 0;

    /// Fences of the host; 6 where it has none.
    virtual Status SignalSyncObject() { return Status::NotSupported; }
    virtual Status WaitSyncObject(uint32_t /*value*/) const { return Status::NotSupported; }
    virtual Status GetFenceValue(uint32_t& /*value*/) { return Status::NotSupported; }

    /// Tags of the next submission, for tools that tell jobs apart.
    virtual void SendPassTags(uint64_t /*tags*/) {}
    virtual void SendSubmissionTag(SubmissionTag&) {}

protected:
    uint32_t* NextDword() const { return buffer_ + Written(); }

    GpuDevice& device_;
    const EngineKind kind_;
    std::atomic<HostHandle> context_ = 0;  ///< any thread may ask
    uint32_t useCount_ = 0;
    bool worksOnProtected_ = false;

    uint32_t* buffer_ = nullptr;
    uint32_t pending_ = 0;
    uint32_t committed_ = 0;
    uint32_t capacity_ = 0;
    uint64_t streamStart_ = 0;  ///< CPU address of the allocation that holds the command buffer
    uint64_t streamAddress_ = 0;

    platform::Mutex valuesLock_;  ///< guards the two below
    EngineValues engineValues_{};
    uint32_t changedValues_ = 0;
};

}  // namespace mmd
