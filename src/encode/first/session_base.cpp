#include "encode/first/session_base.h"

namespace mmd::first {

SessionBase::~SessionBase() {
    if (stream_) stream_->ClearWorkload();
}

Status SessionBase::OpenStream(EngineKind engine, uint32_t demand) {
    stream_.emplace(device_, engine);
    // Test settings can keep everything from the engine, so the stream stays closed.
    if (!config_.submitsNothing) return stream_->Open(demand, config_.power);
    return device_.GetContext(engine) ? Status::Ok : Status::Failed;
}

}  // namespace mmd::first
