#pragma once

#include <cstdint>
#include <vector>

#include "compute/info_query.h"
#include "compute/mem_object.h"
#include "compute/queue.h"
#include "gpu/instruments/thread_trace.h"

namespace mmd::compute {

/// A thread trace: the GPU records what the threads of an application's kernels do, into buffers of the
/// application. Commands in the order of a queue start, pause and end it. One thread at a time uses it.
class TraceObject final : public Object {
public:
    enum class Action : uint32_t { Begin = 0, End = 1, Pause = 2, Resume = 3 };

    static Result<TraceObject> Create(Device* device);

    /// Sets what is traced. `parameter` is the application's number for it.
    CallStatus SetParameter(uint32_t parameter, uint32_t value);
    /// Sets the buffers for the trace: one of `bytes` for each shader engine of the GPU.
    CallStatus SetBuffers(uint32_t count, MemObject* const* buffers, uint32_t bytes);
    /// Answers how many buffers there are, or how many bytes the GPU has recorded in each.
    CallStatus GetInfo(const InfoQuery& query);
    /// Starts, ends, pauses or resumes the trace when its turn comes. `action` is one of Action.
    CallStatus Enqueue(CommandQueue* queue, uint32_t action, const WaitList& wait);

private:
    class TraceCommand;
    enum class State : uint8_t { Idle, Running, Paused };

    explicit TraceObject(Device& device) : Object(&device), device_(device), trace_(device.HostDevice()) {}
    ~TraceObject() override;

    bool IsOfDevice(const Context& context) const { return &context.HostDevice() == &device_.HostDevice(); }
    bool IsPossible(Action action) const;

    Device& device_;
    ThreadTrace trace_;
    ThreadTraceParameters parameters_;
    std::vector<Ref<MemObject>> buffers_;  ///< for the next trace
    uint32_t bufferBytes_ = 0;
    std::vector<Ref<MemObject>> written_;  ///< the GPU writes these until the trace ends
    State state_ = State::Idle;            ///< after all actions that are enqueued
};

}  // namespace mmd::compute
