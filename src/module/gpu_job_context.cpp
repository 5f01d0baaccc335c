#include "module/gpu_job_context.h"

#include <algorithm>
#include <mutex>

#include "services/trace.h"

namespace mmd {

/// Closes the context completely and opens it again, in case the engine hung. Only for JPEG.
Status GpuJobContext::Reopen(const EngineRequest& request, EngineStream& stream) {
    if (kind_ != EngineKind::Jpeg && kind_ != EngineKind::NewJpeg) {
        TraceFailure(TraceCategory::Commands);
        return Status::NotSupported;
    }
    const uint32_t uses = useCount_;
    while (useCount_ != 0) Close(stream);
    Status status = Open(request, stream);
    // The earlier uses need a context, too. So try twice.
    if (status != Status::Ok && uses != 0) status = Open(request, stream);
    useCount_ += uses;  // also without a context, as each of them will call `Close`
    return status;
}

void GpuJobContext::DropBuffer() {
    buffer_ = nullptr;
    pending_ = committed_ = capacity_ = 0;
    streamStart_ = 0;
}

bool GpuJobContext::Append(std::span<const uint32_t> dwords) {
    uint32_t* const place = Reserve(dwords.size());
    if (place) std::copy(dwords.begin(), dwords.end(), place);  // faster than std::ranges::copy
    return place != nullptr;
}

uint32_t GpuJobContext::NextOffset() const {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(NextDword()) - streamStart_) & ~3u;
}

/// Keeps the values for the next flush, except for those that were 0 and still are.
void GpuJobContext::SetEngineValues(const EngineValues& values) {
    const std::scoped_lock lock(valuesLock_);
    for (size_t i = 1; i < values.size(); ++i) {
        if (values[i] == 0 && engineValues_[i] == 0) continue;
        engineValues_[i] = values[i];
        changedValues_ |= 1u << (i - 1);  // value 0 isn't used, and has no bit
    }
}

/// Tells the engine that it has, or hasn't, got much to do.
void GpuJobContext::SetBusyHint(bool busy) {
    constexpr size_t kBusyHint = 7;  // its place among the hints
    EngineValues values{};
    values[kBusyHint] = busy;
    SetEngineValues(values);
}

}  // namespace mmd
