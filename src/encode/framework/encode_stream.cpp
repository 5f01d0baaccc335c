#include "encode/framework/encode_stream.h"

#include "encode/framework/encode_submitter.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {

GpuJobContext& EncodeStream::Context() const { return device_.GetEngineWriter(engine_)->Context(); }

Status EncodeStream::Open() {
    constexpr EngineRequest kRequest{
        .commandSize = EncodeSubmitter::kMostDwords * sizeof(uint32_t),
        .allocationCount = EncodeSubmitter::kMostAddresses,
    };
    return Open(kRequest);
}

Status EncodeStream::Open(const EngineRequest& request) {
    if (isOpen_) return Status::Ok;
    const Status status = Context().Open(request, stream_);
    if (status != Status::Ok) return status;
    isOpen_ = true;
    if (stream_.handle == 0) TracePoint(TraceCategory::Encoders);
    return Status::Ok;
}

void EncodeStream::Close() {
    if (!isOpen_) return;
    isOpen_ = false;
    Context().Close(stream_);
}

Status EncodeStream::SetWorkload(uint32_t load) {
    if (!isOpen_) return Status::Failed;
    return Context().SetEngineWords(load, stream_.handle, stream_.syncObject) == 0 ? Status::Ok
                                                                                   : Status::Failed;
}

Status EncodeStream::ClearWorkload() {
    if (!isOpen_) return Status::Failed;
    return Context().SetEngineWord(stream_.handle, stream_.syncObject) == 0 ? Status::Ok : Status::Failed;
}

void EncodeStream::SetBusy(bool busy) { Context().SetBusyHint(busy); }

Status EncodeStream::SignalFence(uint32_t& value) {
    const Status status = Context().GetFenceValue(value);
    return status == Status::Ok ? Context().SignalSyncObject() : status;
}

Status EncodeStream::WaitForFence(uint32_t value) { return Context().WaitSyncObject(value); }

}  // namespace mmd
