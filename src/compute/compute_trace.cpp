#include "compute/compute_trace.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "compute/event.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd::compute {

/// Starts, ends, pauses or resumes a trace, and keeps the buffers of one that starts. If `ThreadTrace`
/// refuses that, the command counts as lost: the queue reports a failure and drops it. Otherwise the queue
/// would keep the command and try it again with each flush, and the kernels after it would never run.
class TraceObject::TraceCommand final : public Command {
public:
    TraceCommand(TraceObject& trace, Action action)
        : Command(trace), trace_(trace), action_(action), bytes_(trace.bufferBytes_) {
        if (action == Action::Begin) buffers_ = trace.buffers_;
    }

    bool Execute() override {
        const std::scoped_lock recording(trace_.device_.HostDevice().GraphicsLock());
        isRefused_ = !Run(trace_.trace_);
        return !isRefused_;
    }
    bool IsLost() const override { return isRefused_; }

private:
    /// Does the action. Returns false if `ThreadTrace` refuses it.
    bool Run(ThreadTrace& trace) {
        switch (action_) {
            case Action::Begin: return Begin(trace);
            case Action::End: return trace.Stop();
            case Action::Pause: return trace.IsPaused() || trace.Pause();
            case Action::Resume: return trace.Resume();
        }
        return false;
    }
    /// Starts the trace with the application's parameters and buffers, and keeps the buffers until it ends.
    bool Begin(ThreadTrace& trace) {
        std::vector<const HwSurface*> planes;  // with null for an unusable buffer, `Start` refuses
        for (const auto& buffer : buffers_)
            planes.push_back(buffer->IsUsable() && !buffer->Planes().empty() ? buffer->Planes().front().plane
                                                                             : nullptr);
        ThreadTraceParameters parameters = trace_.parameters_;
        parameters.words[ThreadTraceParameters::kSelection] = 1;  // with 0 it couldn't be paused
        if (!trace.SetParameters(parameters) || !trace.Start(planes, bytes_)) return false;
        trace_.written_.swap(buffers_);
        return true;
    }

    TraceObject& trace_;
    const Action action_;
    const uint32_t bytes_;
    std::vector<Ref<MemObject>> buffers_;
    bool isRefused_ = false;
};

/// Ends the trace, and submits the commands that reference its memory, which is released next.
TraceObject::~TraceObject() {
    const std::scoped_lock recording(device_.HostDevice().GraphicsLock());
    trace_.Stop();
    device_.HostDevice().MainWriter()->SubmitCommitted();
}

Result<TraceObject> TraceObject::Create(Device* device) {
    if (!device) return CallStatus::InvalidDevice;
    auto trace = Ref<TraceObject>::Adopt(new TraceObject(*device));
    const uint32_t engines = trace->trace_.GetEngineCount();
    // Applications get this status for too many engines.
    if (engines > ThreadTrace::kMostEngines) return CallStatus::OutOfHostMemory;
    if (trace->trace_.CreateResultSurface() != Status::Ok) return CallStatus::OutOfResources;
    trace->buffers_.resize(engines);
    return trace;
}

CallStatus TraceObject::SetParameter(uint32_t parameter, uint32_t value) {
    using Parameters = ThreadTraceParameters;
    struct Row {
        uint32_t parameter;  // the application's number
        size_t word;         // of `ThreadTraceParameters`, which it sets
        uint64_t end;        // values must be less
    };
    constexpr uint64_t kAny = uint64_t{1} << 32;
    constexpr Row kRows[] = {
        {0, Parameters::kTokenMaskLow, 0x10000},  {1, Parameters::kTokenMaskHigh, 0x100},
        {2, Parameters::kTargetUnit, kAny},       {3, Parameters::kTargetArray, kAny},
        {4, Parameters::kConfigurationLow, kAny}, {11, Parameters::kCounterStages, kAny},
    };
    constexpr uint32_t kFirstCounter = 12, kLastCounter = 27;
    if (parameter >= kFirstCounter && parameter <= kLastCounter)
        return trace_.AddCounter(value, parameter - kFirstCounter) ? CallStatus::Success
                                                                   : CallStatus::InvalidValue;
    const auto row = std::ranges::find(kRows, parameter, &Row::parameter);
    if (row == std::end(kRows) || value >= row->end) return CallStatus::InvalidValue;
    parameters_.words[row->word] = value;
    return CallStatus::Success;
}

CallStatus TraceObject::SetBuffers(uint32_t count, MemObject* const* buffers, uint32_t bytes) {
    if (count != buffers_.size()) return CallStatus::InvalidOperation;
    if (!buffers || !std::all_of(buffers, buffers + count, Resolve<MemObject>))
        return CallStatus::InvalidMemObject;
    if (!std::all_of(buffers, buffers + count,
                     [this](const MemObject* buffer) { return IsOfDevice(buffer->GetContext()); }))
        return CallStatus::InvalidContext;
    if (bytes == 0) return CallStatus::InvalidValue;
    for (uint32_t i = 0; i < count; ++i) buffers_[i] = Ref<MemObject>::Share(buffers[i]);
    bufferBytes_ = bytes;
    return CallStatus::Success;
}

/// Answers a question. Of the recorded sizes, writes as many as the application has room for.
CallStatus TraceObject::GetInfo(const InfoQuery& query) {
    constexpr uint32_t kBufferCount = 0, kRecordedBytes = 2;
    if (query.parameter == kBufferCount) return query.Answer(static_cast<uint32_t>(buffers_.size()));
    if (query.parameter != kRecordedBytes) return CallStatus::InvalidValue;
    const std::scoped_lock recording(device_.HostDevice().GraphicsLock());
    const size_t wanted =
        query.value ? std::min<uint64_t>(query.size / sizeof(uint64_t), buffers_.size()) : 0;
    for (size_t i = 0; i < wanted; ++i) {
        const uint64_t size = trace_.GetEngineDataSize(static_cast<uint32_t>(i));
        std::memcpy(static_cast<std::byte*>(query.value) + i * sizeof(size), &size, sizeof(size));
    }
    if (query.sizeOut) *query.sizeOut = buffers_.size() * sizeof(uint64_t);
    return CallStatus::Success;
}

/// Whether the action is possible after those that were enqueued before.
bool TraceObject::IsPossible(Action action) const {
    switch (action) {
        case Action::Begin:
            return std::ranges::all_of(buffers_, [](const auto& buffer) { return bool(buffer); });
        case Action::End:
        case Action::Pause: return state_ != State::Idle;
        case Action::Resume: return state_ == State::Paused;
    }
    return false;
}

CallStatus TraceObject::Enqueue(CommandQueue* queue, uint32_t number, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!IsOfDevice(queue->GetContext())) return CallStatus::InvalidContext;
    const auto action = static_cast<Action>(number);
    const auto step = Ref<TraceCommand>::Adopt(new TraceCommand(*this, action));
    CallStatus status = step->Init(*queue, wait, kTraceAction);
    if (status != CallStatus::Success) return status;  // errors of `wait` come before those of the action
    if (action > Action::Resume) return CallStatus::InvalidValue;
    if (!IsPossible(action)) return CallStatus::InvalidOperation;
    status = Submit(*queue, *step, wait);
    if (status != CallStatus::Success) return status;
    if (action == Action::End) state_ = State::Idle;
    if (action == Action::Pause) state_ = State::Paused;
    if (action == Action::Begin || action == Action::Resume) state_ = State::Running;
    return status;
}

}  // namespace mmd::compute
