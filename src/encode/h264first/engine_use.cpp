#include "encode/h264first/engine_use.h"

#include "encode/h264first/encode_config.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"

namespace mmd {

EngineUse::~EngineUse() {
    if (!isOpen_) return;
    device_.GetEngineWriter(engine_)->Context().SetEngineWord(stream_.handle, stream_.syncObject);
    device_.Adapter().PowerQueue().Loads().Close(device_, engine_, stream_);
}

Status EngineUse::Open(EngineKind engine, uint32_t demand) {
    engine_ = engine;
    const auto& config = device_.Get<QorEncodeConfig>();
    if (config.submitsNothing) return device_.GetEngineWriter(engine) ? Status::Ok : Status::Failed;
    const Status status =
        device_.Adapter().PowerQueue().Loads().Open(device_, engine, demand, config.power, stream_);
    isOpen_ = status == Status::Ok;
    return status;
}

Status EngineUse::SetDemand(uint32_t demand) {
    return isOpen_ ? device_.Adapter().PowerQueue().Loads().SetDemand(device_, stream_, demand) : Status::Ok;
}

Status EngineUse::ReportLoad(uint32_t load) {
    if (!isOpen_) return Status::Ok;
    GpuJobContext& context = device_.GetEngineWriter(engine_)->Context();
    return context.SetEngineWords(load, stream_.handle, stream_.syncObject) == 0 ? Status::Ok
                                                                                 : Status::Failed;
}

}  // namespace mmd
