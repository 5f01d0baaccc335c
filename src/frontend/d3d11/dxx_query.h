#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "gpu/video_surface.h"
#include "module/device_parts.h"
#include "module/hosted_object.h"
#include "platform/sync.h"
#include "services/status.h"
#include "services/trace.h"

namespace mmd {

/// Traces of queries are switched on with those of JPEG.
inline constexpr TraceCategory kQueryTraces = TraceCategory::JpegDecoding;

/// A word in GPU memory for each query of a device. The first query makes the memory.
class QuerySlots : public ForAnyThread {
public:
    static constexpr size_t kSlots = 1024;

    explicit QuerySlots(GpuDevice& device);

    /// Empty when all slots are taken or there is no memory.
    std::optional<uint32_t> Take();
    void GiveBack(uint32_t slot);
    /// Mark the slot's query as running or ended. `Stop` returns how many still run.
    void Start(uint32_t slot);
    uint32_t Stop(uint32_t slot);

    /// Whether the GPU has finished what the slot stands for. `Status::Busy` while it uses the memory.
    Status IsDone(uint32_t slot, bool& isDone);

private:
    Status EnsureMemory();

    GpuDevice& device_;
    platform::Mutex lock_;  ///< guards everything below
    OwnedSurface memory_;
    std::vector<uint32_t> free_;
    std::vector<uint32_t> running_;
};

/// An application's question whether earlier work is done.
class DxxQuery final : public HostedObject {
public:
    explicit DxxQuery(QuerySlots& slots) : slots_(slots) {}
    ~DxxQuery() override;

    /// Fails while the query runs, and when the device has no slot left.
    Status Begin();
    /// How many queries still run.
    uint32_t End();
    /// Only of a query that has ended.
    Status GetResult(bool& isDone);

private:
    enum class State : uint8_t { Idle, Begun, Ended };

    QuerySlots& slots_;
    State state_ = State::Idle;
    std::optional<uint32_t> slot_;
};

}  // namespace mmd
