#pragma once

#include <cstdint>
#include <vector>

#include "compute/info_query.h"
#include "compute/mem_object.h"
#include "compute/queue.h"
#include "gpu/instruments/thread_trace.h"

namespace mmd::compute {

/// A thread trace of the kernels that an application enqueues. It starts, pauses and ends in the order of
/// their queue. One thread at a time uses it.
class TraceObject final : public Object {
public:
    enum class Action : uint32_t { Begin = 0, End = 1, Pause = 2, Resume = 3 };

    static Result<TraceObject> Create(Device* device);

    CallStatus SetParameter(uint32_t parameter, uint32_t value);
    /// One for each engine.
    CallStatus SetBuffers(uint32_t count, MemObject* const* buffers, uint32_t bytes);
    CallStatus GetInfo(const InfoQuery& query);
    CallStatus Enqueue(CommandQueue* queue, uint32_t action, const WaitList& wait);

private:
    class TraceCommand;
    enum class State : uint8_t { Idle, Running, Paused };

    explicit TraceObject(Device& device) : Object(&device), device_(device), trace_(device.HostDevice()) {}
    ~TraceObject() override;

    bool IsOfDevice(const Context& context) const { return &context.HostDevice() == &device_.HostDevice(); }
    /// Whether the command fits what was enqueued before.
    bool IsPossible(Action action) const;

    Device& device_;
    ThreadTrace trace_;
    ThreadTraceParameters parameters_;
    std::vector<Ref<MemObject>> buffers_;
    uint32_t bufferBytes_ = 0;
    std::vector<Ref<MemObject>> written_;  ///< the GPU writes here until the trace ends
    State state_ = State::Idle;            ///< after all that is enqueued
};

}  // namespace mmd::compute
