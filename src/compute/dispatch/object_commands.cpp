#include "compute/compute_trace.h"
#include "compute/context.h"
#include "compute/device.h"
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/queue.h"
#include "compute/sampler.h"
#include "services/trace.h"

// Platform, device, context, queues, samplers and thread traces.

namespace mmd {
namespace {

using enum ZupStatus;

void TellVersion(void* block) { ZupDispatchBlock(block, 0).Answer(uint64_t{0x60001}); }
void Accept(void*) {}
ZupStatus Succeed() { return Success; }

ZupStatus GetDeviceInfo(const ZupDevice* device, const ZupInfoQuery& query) {
    return device ? device->GetInfo(query) : InvalidValue;
}

/// Devices belong to the host, however often applications release them.
ZupStatus KeepDevice(const ZupDevice* device) { return device ? Success : InvalidDevice; }

/// Only the first device counts.
ZupResult<ZupContext> CreateContext(const void* properties, uint32_t count, ZupDevice* const* devices,
                                    const void* callback, const void* userData) {
    for (const bool isIgnored : {properties != nullptr, count != 1, callback != nullptr})
        if (isIgnored) TracePoint(TraceCategory::Compute);
    if (!devices || count == 0 || (!callback && userData)) return InvalidValue;
    ZupDevice* const device = ZupResolve<ZupDevice>(devices[0]);
    if (!device) return InvalidDevice;
    return ZupContext::Create(*device);
}

ZupResult<ZupCommandQueue> CreateQueue(ZupContext* context, const void* /*device*/, uint64_t properties) {
    if (!context) return InvalidContext;
    return ZupCommandQueue::Create(*context, properties);
}

/// Nobody may flush the queue later.
ZupStatus ReleaseQueue(ZupCommandQueue* queue) {
    if (!queue || !queue->TakeBack()) return InvalidCommandQueue;
    ZupSleeper self;
    try {
        self.push_back(ZupRef<ZupCommandQueue>::Share(queue));
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::Compute);
    }
    queue->SendReady(self);
    queue->Release();
    return Success;
}

ZupStatus Flush(ZupCommandQueue* queue) { return queue ? queue->Flush() : InvalidCommandQueue; }
ZupStatus Finish(ZupCommandQueue* queue) { return queue ? queue->Finish() : InvalidCommandQueue; }

ZupResult<ZupSampler> CreateSampler(ZupContext* context, const ZupSampler::Modes& modes) {
    if (!context) {
        TracePoint(TraceCategory::Compute);
        return InvalidContext;
    }
    const bool isKnownFilter = modes.filter == ZupSampler::kNearest || modes.filter == ZupSampler::kLinear;
    if (modes.addressing != ZupSampler::kClampToEdge || !isKnownFilter) return InvalidValue;
    return ZupRef<ZupSampler>::Adopt(new ZupSampler(*context, modes));
}

ZupStatus GetSamplerInfo(const ZupSampler* sampler, const ZupInfoQuery& query) {
    enum : uint32_t { kReferenceCount = 0x1150, kContext, kNormalized, kAddressing, kFilter };
    if (!sampler) return InvalidSampler;
    const auto answer = [&](const auto& value) {
        return query.size < sizeof(value) ? InvalidValue : query.Answer(value);
    };
    switch (query.parameter) {
        case kReferenceCount:
            return InvalidOperation;
        case kContext:
            return answer(&sampler->Context());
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

ZupStatus SetTraceParameter(ZupThreadTrace* trace, uint32_t parameter, uint32_t value) {
    return trace ? trace->SetParameter(parameter, value) : InvalidValue;
}
ZupStatus GetTraceInfo(ZupThreadTrace* trace, const ZupInfoQuery& query) {
    return trace ? trace->GetInfo(query) : InvalidValue;
}
ZupStatus SetTraceBuffers(ZupThreadTrace* trace, uint32_t count, ZupMemObject* const* buffers,
                          uint32_t bytes) {
    return trace ? trace->SetBuffers(count, buffers, bytes) : InvalidValue;
}
ZupStatus EnqueueTraceCommand(ZupCommandQueue* queue, ZupThreadTrace* trace, uint32_t command,
                              uint32_t waitCount, ZupEvent* const* events, ZupEvent** eventOut) {
    return trace ? trace->Enqueue(queue, command, {waitCount, events, eventOut}) : InvalidValue;
}

constexpr ZupCommandRow kObjectCommands[] = {
    {0x0, TellVersion},
    {0x1, Accept},
    {0x110000, ZupCall<&Succeed>::Run},
    {0x10000, ZupCall<&ZupGetPlatformIds>::Run},
    {0x10001, ZupCall<&ZupGetPlatformInfo>::Run},
    {0x20001, ZupCall<&GetDeviceInfo>::Run},
    {0x30000, ZupRefuse},
    {0x30001, ZupCall<&KeepDevice>::Run},
    {0x30002, ZupCall<&KeepDevice>::Run},
    {0x40000, ZupCall<&CreateContext>::Run},
    {0x40001, ZupMakeNothing},
    {0x40002, ZupCall<&ZupRetain<InvalidContext>>::Run},
    {0x40003, ZupCall<&ZupRelease<InvalidContext>>::Run},
    {0x40004, ZupRefuse},
    {0x50000, ZupCall<&CreateQueue>::Run},
    {0x50001, ZupCall<&ZupRetain<InvalidCommandQueue>>::Run},
    {0x50002, ZupCall<&ReleaseQueue>::Run},
    {0x50003, ZupRefuse},
    {0xC0000, ZupCall<&Flush>::Run},
    {0xC0001, ZupCall<&Finish>::Run},
    {0x70000, ZupCall<&CreateSampler>::Run},
    {0x70001, ZupCall<&ZupRetain<InvalidSampler>>::Run},
    {0x70002, ZupCall<&ZupRelease<InvalidSampler>>::Run},
    {0x70003, ZupCall<&GetSamplerInfo>::Run},
    {0x100000, ZupRefuse},
    {0x13880008, ZupCall<&ZupThreadTrace::Create>::Run},
    {0x13880009, ZupCall<&ZupRetain<InvalidValue>>::Run},
    {0x1388000A, ZupCall<&ZupRelease<InvalidValue>>::Run},
    {0x1388000B, ZupCall<&SetTraceParameter>::Run},
    {0x1388000C, ZupCall<&GetTraceInfo>::Run},
    {0x1388000D, ZupCall<&SetTraceBuffers>::Run},
    {0x1388000E, ZupCall<&EnqueueTraceCommand>::Run},
};

}  // namespace

constinit const std::span<const ZupCommandRow> kZupObjectCommands = kObjectCommands;

}  // namespace mmd
