#include "encode/framework/encode_stream.h"

#include <utility>

#include "encode/framework/encode_submitter.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/decode_power_queue.h"
#include "services/trace.h"

namespace mmd {

const GpuJobContext& EncodeStream::Context() const { return *device_.GetContext(engine_); }

VideoLoadTracker& EncodeStream::Loads() const { return LoadsOf(device_); }

Status EncodeStream::Open() {
    constexpr EngineRequest kRequest{
        .commandSize = EncodeSubmitter::kMostDwords * sizeof(uint32_t),
        .allocationCount = EncodeSubmitter::kMostReferences,
    };
    return Open(kRequest);
}

Status EncodeStream::Open(const EngineRequest& request) {
    if (isOpen_) return Status::Ok;
    const Status status = device_.GetEngineWriter(engine_)->Context().Open(request, stream_);
    if (status != Status::Ok) return status;
    isOpen_ = true;
    // 0 is no valid number of a stream, but is only logged.
    if (stream_.handle == 0) TraceFailure(TraceCategory::Encoders);
    return Status::Ok;
}

/// Has the `VideoLoadTracker` open the stream, as it requests the clocks for all streams with a demand.
Status EncodeStream::Open(uint32_t demand, const LoadPolicy& policy) {
    if (isOpen_) return Status::Ok;
    const Status status = Loads().Open(device_, engine_, demand, policy, stream_);
    isOpen_ = hasDemand_ = status == Status::Ok;
    return status;
}

Status EncodeStream::SetDemand(uint32_t demand) {
    return hasDemand_ ? Loads().SetDemand(device_, stream_, demand) : Status::Ok;
}

void EncodeStream::Close() {
    if (!isOpen_) return;
    isOpen_ = false;
    if (std::exchange(hasDemand_, false)) {
        Loads().Close(device_, engine_, stream_);
    } else {
        device_.GetEngineWriter(engine_)->Context().Close(stream_);
    }
}

Status EncodeStream::SetWorkload(uint32_t macroblocks) {
    if (!isOpen_) return Status::Failed;
    return Context().SetWorkload(stream_, macroblocks) == 0 ? Status::Ok : Status::Failed;
}

Status EncodeStream::ClearWorkload() {
    if (!isOpen_) return Status::Failed;
    return Context().ClearWorkload(stream_) == 0 ? Status::Ok : Status::Failed;
}

void EncodeStream::SetBusy(bool busy) { device_.GetEngineWriter(engine_)->Context().SetBusyHint(busy); }

/// Has the engine signal a fence after all work submitted so far, and returns its value.
Status EncodeStream::SignalFence(uint32_t& value) {
    if (!isOpen_) return Status::Failed;
    const auto writer = device_.GetEngineWriter(engine_);
    uint32_t next = 0;
    Status status = writer->Context().GetFenceValue(next);
    if (status == Status::Ok) status = writer->Context().SignalSyncObject();
    if (status == Status::Ok) value = next;
    return status;
}

Status EncodeStream::WaitForFence(uint32_t value) { return Context().WaitSyncObject(value); }

}  // namespace mmd
