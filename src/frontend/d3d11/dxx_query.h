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

/// Queries have no trace category of their own, and use that of JPEG decoding.
inline constexpr TraceCategory kQueryTraces = TraceCategory::JpegDecoding;

/// Memory for the queries of a device (`DxxQuery`): a 32-bit value in GPU memory for each, which is 1 while
/// the GPU works. Hosts never get a query, so nothing writes that 1. The memory is allocated for the first
/// query.
class QuerySlots : public ForAnyThread {
public:
    static constexpr size_t kSlots = 1024;

    explicit QuerySlots(GpuDevice& device);

    /// Reserves a slot. Empty if all are taken, or there is no memory.
    std::optional<uint32_t> Take();
    void GiveBack(uint32_t slot);
    /// Mark the slot's query as running or ended. `Stop` returns how many still run.
    void Start(uint32_t slot);
    uint32_t Stop(uint32_t slot);

    /// Whether the GPU has finished the slot's work. Returns `Status::Busy` while the GPU uses the memory.
    Status IsDone(uint32_t slot, bool& isDone);

private:
    Status EnsureMemory();

    GpuDevice& device_;
    platform::Mutex lock_;  ///< guards everything below
    OwnedSurface memory_;
    std::vector<uint32_t> free_;     ///< slots that can be taken
    std::vector<uint32_t> running_;  ///< slots whose query has begun
};

/// An application's query whether earlier GPU work is done: it begins, ends, and then has a result.
class DxxQuery final : public HostedObject {
public:
    explicit DxxQuery(QuerySlots& slots) : slots_(slots) {}
    ~DxxQuery() override;

    /// Fails if the query runs already, or the device has no free slot.
    Status Begin();
    /// Returns how many queries of the device still run. Only the host knows what it needs the number for.
    uint32_t End();
    /// Only valid after `End`.
    Status GetResult(bool& isDone);

private:
    enum class State : uint8_t { Idle, Begun, Ended };

    QuerySlots& slots_;
    State state_ = State::Idle;
    std::optional<uint32_t> slot_;  ///< empty before the first `Begin`
};

}  // namespace mmd
