#pragma once

#include <cstdint>

#include "module/engine_kinds.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class PacketWriter;
class PerfMonitor;

/// Opens a sequence of commands for the device's graphics engine and ends it with the scope. It doesn't
/// submit: `CommandWriter::SubmitAndTime` sends what several scopes wrote. Scopes don't nest, and those of
/// other threads wait. The device's `PerfMonitor` sees each of them. One that an exception ends drops its
/// commands.
class CommandScope {
public:
    explicit CommandScope(GpuDevice& device);
    CommandScope(const CommandScope&) = delete;
    CommandScope& operator=(const CommandScope&) = delete;
    ~CommandScope();

    PacketWriter* operator->() const { return writer_.operator->(); }
    PacketWriter& operator*() const& { return *writer_; }

private:
    /// False if the commands must be dropped.
    bool Finish();

    const platform::Locked<PacketWriter> writer_;
    PerfMonitor& monitor_;
    const int exceptions_;  ///< on their way when it began
};

/// Before a surface goes: graphics commands that still wait for their submission may name it, and those of
/// any engine that the host has held back.
void SubmitRest(GpuDevice& device);

/// Lives on a thread that makes surfaces beside the host's. No commands name those that it gives back, and
/// what waits for its submission is the host's thread's.
class MakesSurfacesOnly {
public:
    MakesSurfacesOnly();
    MakesSurfacesOnly(const MakesSurfacesOnly&) = delete;
    MakesSurfacesOnly& operator=(const MakesSurfacesOnly&) = delete;
    ~MakesSurfacesOnly();
};

/// Watches this thread's sequences for an engine during a piece of work.
class SequenceWatch {
public:
    explicit SequenceWatch(EngineKind engine = EngineKind::Graphics);

    /// `Failed` also for work that went well but didn't get to the GPU as a whole.
    Status Judge(Status status) const;

private:
    const EngineKind engine_;
    const uint32_t before_;
};

}  // namespace mmd
