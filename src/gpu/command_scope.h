#pragma once

#include <cstdint>
#include <memory>

#include "module/engine_kinds.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class PacketWriter;
class PerfMonitor;
class VideoSurface;

/// Writes one sequence of graphics commands: begins it with its construction, and ends it with its
/// destruction. The commands run after the next `CommandWriter::SubmitCommitted`, which submits those of
/// several scopes at once. Scopes don't nest; a scope on another thread waits for this one's end. If an
/// exception ends the scope, its commands are dropped. The device's `PerfMonitor` measures each scope.
class CommandScope {
public:
    explicit CommandScope(GpuDevice& device);
    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;
    ~CommandScope();

    PacketWriter* operator->() const { return writer_.operator->(); }
    PacketWriter& operator*() const& { return *writer_; }

private:
    bool Finish();

    const platform::Locked<PacketWriter> writer_;
    PerfMonitor& monitor_;
    const int exceptions_;  ///< that were being thrown when the scope began
};

/// Submits all graphics commands, and those of other engines that the host has refused to run so far. Called
/// before a surface is released, as these commands may still reference it.
void SubmitPendingWork(GpuDevice& device);

/// Destroys a surface for the host, after `SubmitPendingWork`; null: does nothing. The host keeps a surface
/// until the call to which it has passed the surface returns. Work that uses the surface later looks whether
/// its ticket still finds it, and keeps it from ending meanwhile: by the device's lock or, if the thread
/// waits for the GPU or the CPU accesses the memory, by a `SurfaceUse`. This function waits for both.
void EndSurface(std::unique_ptr<VideoSurface> surface);

/// While it lives, `SubmitPendingWork` does nothing on this thread. For a thread that makes and releases
/// surfaces in parallel to the host's own: no commands reference these surfaces, and only the host's thread
/// may submit.
class MakesSurfacesOnly {
public:
    MakesSurfacesOnly();
    MakesSurfacesOnly(const MakesSurfacesOnly&) = delete;
    MakesSurfacesOnly& operator=(const MakesSurfacesOnly&) = delete;
    ~MakesSurfacesOnly();
};

/// Notices if commands that this thread writes for an engine are lost, from its construction on.
class CommandLossWatch {
public:
    explicit CommandLossWatch(EngineKind engine = EngineKind::Graphics);

    /// Returns `status`, but `Failed` instead of `Ok` if some commands didn't get to the GPU.
    Status FailIfLost(Status status) const;

private:
    const EngineKind engine_;
    const uint32_t before_;  ///< `CommandWriter::LostSequences` at the beginning
};

}  // namespace mmd
