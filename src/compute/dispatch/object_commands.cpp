#include "compute/compute_trace.h"
#include "compute/context.h"
#include "compute/device.h"
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/queue.h"
#include "compute/sampler.h"
#include "services/trace.h"

// Platform, device, context, queues, samplers and thread traces.

namespace mmd::compute {
namespace {

using enum CallStatus;

void TellVersion(void* block) { DispatchBlock(block, 0).Answer(uint64_t{0x60001}); }
void Accept(void*) {}
CallStatus Succeed() { return Success; }

CallStatus GetDeviceInfo(const Device* device, const InfoQuery& query) {
    return device ? device->GetInfo(query) : InvalidValue;
}

/// Devices belong to the host, however often applications release them.
CallStatus KeepDevice(const Device* device) { return device ? Success : InvalidDevice; }

/// Only the first device counts.
Result<Context> CreateContext(const void* properties, uint32_t count, Device* const* devices,
                              const void* callback, const void* userData) {
    for (const bool isIgnored : {properties != nullptr, count != 1, callback != nullptr})
        if (isIgnored) TracePoint(TraceCategory::Compute);
    if (!devices || count == 0 || (!callback && userData)) return InvalidValue;
    Device* const device = Resolve<Device>(devices[0]);
    if (!device) return InvalidDevice;
    return Context::Create(*device);
}

Result<CommandQueue> CreateQueue(Context* context, const void* /*device*/, uint64_t properties) {
    if (!context) return InvalidContext;
    return CommandQueue::Create(*context, properties);
}

/// Nobody may flush the queue later.
CallStatus ReleaseQueue(CommandQueue* queue) {
    if (!queue || !queue->TakeBack()) return InvalidCommandQueue;
    Sleeper self;
    try {
        self.push_back(Ref<CommandQueue>::Share(queue));
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::Compute);
    }
    queue->SendReady(self);
    queue->Release();
    return Success;
}

CallStatus Flush(CommandQueue* queue) { return queue ? SendReady(*queue) : InvalidCommandQueue; }
CallStatus Finish(CommandQueue* queue) { return queue ? queue->Finish() : InvalidCommandQueue; }

Result<Sampler> CreateSampler(Context* context, const Sampler::Modes& modes) {
    if (!context) {
        TracePoint(TraceCategory::Compute);
        return InvalidContext;
    }
    const bool isKnownFilter = modes.filter == Sampler::kNearest || modes.filter == Sampler::kLinear;
    if (modes.addressing != Sampler::kClampToEdge || !isKnownFilter) return InvalidValue;
    return Ref<Sampler>::Adopt(new Sampler(*context, modes));
}

CallStatus GetSamplerInfo(const Sampler* sampler, const InfoQuery& query) {
    enum : uint32_t { kReferenceCount = 0x1150, kContext, kNormalized, kAddressing, kFilter };
    if (!sampler) return InvalidSampler;
    const auto answer = [&](const auto& value) {
        return query.size < sizeof(value) ? InvalidValue : query.Answer(value);
    };
    switch (query.parameter) {
        case kReferenceCount:
            return InvalidOperation;
        case kContext:
            return answer(&sampler->GetContext());
        case kNormalized:
            return answer(sampler->GetModes().normalized);
        case kAddressing:
            return answer(sampler->GetModes().addressing);
        case kFilter:
            return answer(sampler->GetModes().filter);
        default:
            return InvalidValue;
    }
}

CallStatus SetTraceParameter(TraceObject* trace, uint32_t parameter, uint32_t value) {
    return trace ? trace->SetParameter(parameter, value) : InvalidValue;
}
CallStatus GetTraceInfo(TraceObject* trace, const InfoQuery& query) {
    return trace ? trace->GetInfo(query) : InvalidValue;
}
CallStatus SetTraceBuffers(TraceObject* trace, uint32_t count, MemObject* const* buffers, uint32_t bytes) {
    return trace ? trace->SetBuffers(count, buffers, bytes) : InvalidValue;
}
CallStatus EnqueueTraceCommand(CommandQueue* queue, TraceObject* trace, uint32_t command, uint32_t waitCount,
                               Event* const* events, Event** eventOut) {
    return trace ? trace->Enqueue(queue, command, {waitCount, events, eventOut}) : InvalidValue;
}

constexpr CommandRow kObjectCommands[] = {
    {0x0, TellVersion},
    {0x1, Accept},
    {0x110000, Call<&Succeed>::Run},
    {0x10000, Call<&GetPlatformIds>::Run},
    {0x10001, Call<&GetPlatformInfo>::Run},
    {0x20001, Call<&GetDeviceInfo>::Run},
    {0x30000, Refuse},
    {0x30001, Call<&KeepDevice>::Run},
    {0x30002, Call<&KeepDevice>::Run},
    {0x40000, Call<&CreateContext>::Run},
    {0x40001, MakeNothing},
    {0x40002, Call<&Retain<InvalidContext>>::Run},
    {0x40003, Call<&Release<InvalidContext>>::Run},
    {0x40004, Refuse},
    {0x50000, Call<&CreateQueue>::Run},
    {0x50001, Call<&Retain<InvalidCommandQueue>>::Run},
    {0x50002, Call<&ReleaseQueue>::Run},
    {0x50003, Refuse},
    {0xC0000, Call<&Flush>::Run},
    {0xC0001, Call<&Finish>::Run},
    {0x70000, Call<&CreateSampler>::Run},
    {0x70001, Call<&Retain<InvalidSampler>>::Run},
    {0x70002, Call<&Release<InvalidSampler>>::Run},
    {0x70003, Call<&GetSamplerInfo>::Run},
    {0x100000, Refuse},
    {0x13880008, Call<&TraceObject::Create>::Run},
    {0x13880009, Call<&Retain<InvalidValue>>::Run},
    {0x1388000A, Call<&Release<InvalidValue>>::Run},
    {0x1388000B, Call<&SetTraceParameter>::Run},
    {0x1388000C, Call<&GetTraceInfo>::Run},
    {0x1388000D, Call<&SetTraceBuffers>::Run},
    {0x1388000E, Call<&EnqueueTraceCommand>::Run},
};

}  // namespace

constinit const std::span<const CommandRow> kObjectRows = kObjectCommands;

}  // namespace mmd::compute
