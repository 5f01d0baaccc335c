#include "compute/compute_trace.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

/// Keeps the buffers of a beginning trace. Kernels don't wait for a trace that the GPU refuses: the queue
/// tells it once and goes on.
class ZupThreadTrace::TraceCommand final : public ZupCommand {
public:
    TraceCommand(ZupThreadTrace& trace, Command command)
        : ZupCommand(trace), trace_(trace), command_(command), bytes_(trace.bufferBytes_) {
        if (command == Command::Begin) buffers_ = trace.buffers_;
    }

    bool Execute() override {
        const std::scoped_lock recording(trace_.device_.RecordingLock());
        isRefused_ = !Run(trace_.trace_);
        return !isRefused_;
    }
    bool IsLost() const override { return isRefused_; }

private:
    bool Run(ThreadTrace& trace) {
        switch (command_) {
            case Command::Begin:
                return Begin(trace);
            case Command::End:
                return trace.Stop();
            case Command::Pause:
                return trace.IsPaused() || trace.Pause();
            case Command::Resume:
                return trace.Resume();
        }
        return false;
    }
    bool Begin(ThreadTrace& trace) {
        std::vector<const HwSurface*> planes;
        for (const auto& buffer : buffers_)
            planes.push_back(buffer->IsUsable() && !buffer->Planes().empty() ? buffer->Planes().front().plane
                                                                             : nullptr);
        ThreadTraceParameters parameters = trace_.parameters_;
        parameters.words[ThreadTraceParameters::kSelection] = 1;  // or it couldn't pause
        if (!trace.SetParameters(parameters) || !trace.Start(planes, bytes_)) return false;
        trace_.written_.swap(buffers_);
        return true;
    }

    ZupThreadTrace& trace_;
    const Command command_;
    const uint32_t bytes_;
    std::vector<ZupRef<ZupMemObject>> buffers_;
    bool isRefused_ = false;
};

/// Commands that name the trace's memory go first.
ZupThreadTrace::~ZupThreadTrace() {
    const std::scoped_lock recording(device_.RecordingLock());
    trace_.Stop();
    device_.HostDevice().MainWriter()->SubmitAndTime();
}

ZupResult<ZupThreadTrace> ZupThreadTrace::Create(ZupDevice* device) {
    if (!device) return ZupStatus::InvalidDevice;
    auto trace = ZupRef<ZupThreadTrace>::Adopt(new ZupThreadTrace(*device));
    const uint32_t engines = trace->trace_.GetEngineCount();
    if (engines > ThreadTrace::kMostEngines) return ZupStatus::OutOfHostMemory;
    if (trace->trace_.CreateResultSurface() != Status::Ok) return ZupStatus::OutOfResources;
    trace->buffers_.resize(engines);
    return trace;
}

ZupStatus ZupThreadTrace::SetParameter(uint32_t parameter, uint32_t value) {
    struct Row {
        uint32_t parameter;
        size_t word;
        uint64_t end;  // of the values
    };
    constexpr uint64_t kAny = uint64_t{1} << 32;
    constexpr Row kRows[] = {{0, 6, 0x10000}, {1, 7, 0x100},
                             {2, 0, kAny},    {3, 1, kAny},
                             {4, 3, kAny},    {11, ThreadTraceParameters::kCounterStages, kAny}};
    constexpr uint32_t kFirstCounter = 12, kLastCounter = 27;
    if (parameter >= kFirstCounter && parameter <= kLastCounter)
        return trace_.AddCounter(value, parameter - kFirstCounter) ? ZupStatus::Success
                                                                   : ZupStatus::InvalidValue;
    const auto row = std::ranges::find(kRows, parameter, &Row::parameter);
    if (row == std::end(kRows) || value >= row->end) return ZupStatus::InvalidValue;
    parameters_.words[row->word] = value;
    return ZupStatus::Success;
}

ZupStatus ZupThreadTrace::SetBuffers(uint32_t count, ZupMemObject* const* buffers, uint32_t bytes) {
    if (count != buffers_.size()) return ZupStatus::InvalidOperation;
    if (!buffers || !std::all_of(buffers, buffers + count, ZupResolve<ZupMemObject>))
        return ZupStatus::InvalidMemObject;
    if (bytes == 0) return ZupStatus::InvalidValue;
    for (uint32_t i = 0; i < count; ++i) buffers_[i] = ZupRef<ZupMemObject>::Share(buffers[i]);
    bufferBytes_ = bytes;
    return ZupStatus::Success;
}

ZupStatus ZupThreadTrace::GetInfo(const ZupInfoQuery& query) {
    constexpr uint32_t kBufferCount = 0, kDataSizes = 2;
    if (query.parameter == kBufferCount) return query.Answer(static_cast<uint32_t>(buffers_.size()));
    if (query.parameter != kDataSizes) return ZupStatus::InvalidValue;
    const std::scoped_lock recording(device_.RecordingLock());
    const size_t wanted =
        query.value ? std::min<uint64_t>(query.size / sizeof(uint64_t), buffers_.size()) : 0;
    for (size_t i = 0; i < wanted; ++i) {
        const uint64_t size = trace_.GetEngineDataSize(static_cast<uint32_t>(i));
        std::memcpy(static_cast<std::byte*>(query.value) + i * sizeof(size), &size, sizeof(size));
    }
    if (query.sizeOut) *query.sizeOut = buffers_.size() * sizeof(uint64_t);
    return ZupStatus::Success;
}

bool ZupThreadTrace::IsPossible(Command command) const {
    switch (command) {
        case Command::Begin:
            return std::ranges::all_of(buffers_, [](const auto& buffer) { return bool(buffer); });
        case Command::End:
        case Command::Pause:
            return state_ != State::Idle;
        case Command::Resume:
            return state_ == State::Paused;
    }
    return false;
}

ZupStatus ZupThreadTrace::Enqueue(ZupCommandQueue* queue, uint32_t number, const ZupWaitList& wait) {
    constexpr uint32_t kCommandType = 0x4501;
    if (!queue) return ZupStatus::InvalidCommandQueue;
    const auto command = static_cast<Command>(number);
    const auto step = ZupRef<TraceCommand>::Adopt(new TraceCommand(*this, command));
    ZupStatus status = step->Init(*queue, wait, kCommandType);
    if (status != ZupStatus::Success) return status;
    if (command > Command::Resume) return ZupStatus::InvalidValue;
    if (!IsPossible(command)) return ZupStatus::InvalidOperation;
    status = ZupSubmit(*queue, *step, wait);
    if (status != ZupStatus::Success) return status;
    if (command == Command::End) state_ = State::Idle;
    if (command == Command::Pause) state_ = State::Paused;
    if (command == Command::Begin || command == Command::Resume) state_ = State::Running;
    return status;
}

}  // namespace mmd
