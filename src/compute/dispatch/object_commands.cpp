#include "compute/compute_trace.h"
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/sampler.h"
#include "services/trace.h"

// OpenCL's calls for platform, devices, contexts, queues and samplers, and an extension for thread traces.

namespace mmd::compute {
namespace {

using enum ComputeStatus;

void AnswerFixedNumber(void* block) { DispatchBlock(block, 0).Answer(uint64_t{0x60001}); }
void Accept(void*) {}
CallStatus Succeed() { return Success; }

CallStatus GetDeviceInfo(const Device* device, const InfoQuery& query) {
    return device ? device->GetInfo(query) : InvalidValue;
}

/// Retains or releases a device, which does nothing, as devices belong to the host.
CallStatus KeepDevice(const Device* device) { return device ? Success : InvalidDevice; }

/// Makes a context for the first of the devices. Properties and callback are ignored.
Result<Context> CreateContext(const void* properties, uint32_t count, Device* const* devices,
                              const void* callback, const void* userData) {
    for (const bool isIgnored : {properties != nullptr, count != 1, callback != nullptr})
        if (isIgnored) TraceFailure(TraceCategory::Compute);
    if (!devices || count == 0 || (!callback && userData)) return InvalidValue;
    Device* const device = Resolve<Device>(devices[0]);
    if (!device) return InvalidDevice;
    return Context::Create(*device);
}

Result<CommandQueue> CreateQueue(Context* context, const void* /*device*/, uint64_t properties) {
    if (!context) return InvalidContext;
    return CommandQueue::Create(*context, properties);
}

/// Releases an application's use of a queue, after a flush, as the application can't flush it later. If
/// commands wait for an event of the application, that takes `self` to send them later. Without memory for
/// `self` they are dropped with the application's last use.
CallStatus ReleaseQueue(CommandQueue* queue) {
    if (!queue || !queue->TakeFromApplication()) return InvalidCommandQueue;
    WaitingQueue self;
    try {
        self.push_back(Ref<CommandQueue>::Share(queue));
    } catch (const std::bad_alloc&) {
        TraceFailure(TraceCategory::Compute);
    }
    queue->SubmitReady(self);
    queue->Release();
    return Success;
}

CallStatus Flush(CommandQueue* queue) { return queue ? SubmitReady(*queue) : InvalidCommandQueue; }
CallStatus Finish(CommandQueue* queue) { return queue ? queue->Finish() : InvalidCommandQueue; }

/// Makes a sampler. Others than those that clamp to the edge are refused.
Result<Sampler> CreateSampler(Context* context, const Sampler::Modes& modes) {
    if (!context) {
        TraceFailure(TraceCategory::Compute);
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
            return InvalidOperation;  // not supported, unlike for memory objects and programs
        case kContext: return answer(&sampler->GetContext());
        case kNormalized: return answer(sampler->GetModes().normalized);
        case kAddressing: return answer(sampler->GetModes().addressing);
        case kFilter: return answer(sampler->GetModes().filter);
        default: return InvalidValue;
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

// Of OpenCL's calls that the runtime lacks, `Refuse` returns an error, `AnswerWithNull` null for an object.
constexpr CommandRow kObjectCommands[] = {
    {0x0, AnswerFixedNumber},
    {0x1, Accept},
    {0x110000, Call<&Succeed>::Run},  // OpenCL lacks these three; what they ask isn't known
    RowOf<ComputePlatforms, &GetPlatformIds>(),
    RowOf<ComputePlatformInfo, &GetPlatformInfo>(),
    RowOf<ComputeDeviceInfo, &GetDeviceInfo>(),
    {0x30000, Refuse},                  // clCreateSubDevices
    {0x30001, Call<&KeepDevice>::Run},  // clRetainDevice
    {0x30002, Call<&KeepDevice>::Run},  // clReleaseDevice
    RowOf<ComputeCreateContext, &CreateContext>(),
    {0x40001, AnswerWithNull},  // clCreateContextFromType
    {ComputeUse::kRetainContext, Call<&Retain<InvalidContext>>::Run},
    {ComputeUse::kReleaseContext, Call<&Release<InvalidContext>>::Run},
    {0x40004, Refuse},  // clGetContextInfo
    RowOf<ComputeCreateQueue, &CreateQueue>(),
    {ComputeUse::kRetainQueue, Call<&Retain<InvalidCommandQueue>>::Run},
    {ComputeUse::kReleaseQueue, Call<&ReleaseQueue>::Run},
    {0x50003, Refuse},  // clGetCommandQueueInfo
    RowOf<ComputeFlush, &Flush>(),
    RowOf<ComputeFinish, &Finish>(),
    RowOf<ComputeCreateSampler, &CreateSampler>(),
    {ComputeUse::kRetainSampler, Call<&Retain<InvalidSampler>>::Run},
    {ComputeUse::kReleaseSampler, Call<&Release<InvalidSampler>>::Run},
    RowOf<ComputeSamplerInfo, &GetSamplerInfo>(),
    {0x100000, Refuse},  // clGetExtensionFunctionAddressForPlatform
    RowOf<ComputeCreateTrace, &TraceObject::Create>(),
    {ComputeUse::kRetainTrace, Call<&Retain<InvalidValue>>::Run},
    {ComputeUse::kReleaseTrace, Call<&Release<InvalidValue>>::Run},
    RowOf<ComputeSetTraceParameter, &SetTraceParameter>(),
    RowOf<ComputeTraceInfo, &GetTraceInfo>(),
    RowOf<ComputeSetTraceBuffers, &SetTraceBuffers>(),
    RowOf<ComputeTraceAction, &EnqueueTraceCommand>(),
};

}  // namespace

constinit const std::span<const CommandRow> kObjectRows = kObjectCommands;

}  // namespace mmd::compute
