#include "encode/first/session_base.h"

namespace mmd::first {

SessionBase::~SessionBase() {
    if (stream_) stream_->ClearWorkload();
}

Status SessionBase::OpenStream(EngineKind engine, uint32_t demand) {
    stream_.emplace(device_, engine);
    if (!config_.submitsNothing) return stream_->Open(demand, config_.power);
    // A test setting keeps everything from the engine, so only check that the stream could be opened.
    return device_.GetContext(engine) ? Status::Ok : Status::Failed;
}

}  // namespace mmd::first
