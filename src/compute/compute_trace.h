#pragma once

#include <cstdint>
#include <vector>

#include "compute/info_query.h"
#include "compute/mem_object.h"
#include "compute/queue.h"
#include "gpu/instruments/thread_trace.h"

namespace mmd {

/// A thread trace of the kernels that an application enqueues. It starts, pauses and ends in the order of
/// their queue. One thread at a time uses it.
class ZupThreadTrace final : public ZupObject {
public:
    enum class Command : uint32_t { Begin = 0, End = 1, Pause = 2, Resume = 3 };

    static ZupResult<ZupThreadTrace> Create(ZupDevice* device);

    ZupStatus SetParameter(uint32_t parameter, uint32_t value);
    /// One for each engine.
    ZupStatus SetBuffers(uint32_t count, ZupMemObject* const* buffers, uint32_t bytes);
    ZupStatus GetInfo(const ZupInfoQuery& query);
    ZupStatus Enqueue(ZupCommandQueue* queue, uint32_t command, const ZupWaitList& wait);

private:
    class TraceCommand;
    enum class State : uint8_t { Idle, Running, Paused };

    explicit ZupThreadTrace(ZupDevice& device)
        : ZupObject(&device), device_(device), trace_(device.HostDevice()) {}
    ~ZupThreadTrace() override;

    /// Whether the command fits what was enqueued before.
    bool IsPossible(Command command) const;

    ZupDevice& device_;
    ThreadTrace trace_;
    ThreadTraceParameters parameters_;
    std::vector<ZupRef<ZupMemObject>> buffers_;
    uint32_t bufferBytes_ = 0;
    std::vector<ZupRef<ZupMemObject>> written_;  ///< the GPU writes here until the trace ends
    State state_ = State::Idle;                  ///< after all that is enqueued
};

}  // namespace mmd
