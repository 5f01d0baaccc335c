#include "module/gpu_job_fence.h"

#include <algorithm>
#include <mutex>

#include "module/adapter_info.h"

namespace mmd {
namespace {

/// Whether this is one of the older encode engines, whose fence values this class can provide. False for
/// newer encode engines, which get theirs from the driver.
bool IsEncoder(EngineKind kind) {
    return (kind >= EngineKind::FirstEncode && kind <= EngineKind::OldDisplayEncode) ||
           (kind >= EngineKind::DisplayEncode && kind <= EngineKind::Encode11);
}

}  // namespace

/// Whether the library numbers the engine's fences. Decoders need driver requests for that.
bool GpuJobFence::IsTracked(EngineKind kind) const {
    if (kind == EngineKind::Decode) return !info_.Hardware().forbidsDriverRequests;
    return IsEncoder(kind) && info_.Hardware().hasEncoderFences;
}

GpuJobFence::Values* GpuJobFence::ValuesOf(EngineKind kind) {
    if (kind == EngineKind::Decode) return &decode_;
    return IsEncoder(kind) ? &encode_ : nullptr;
}

/// Counts on to the next value that is neither 0 nor in use.
uint32_t GpuJobFence::NextValue(EngineKind kind) {
    const std::scoped_lock lock(lock_);
    Values* const values = ValuesOf(kind);
    if (!values) return last_;  // not reached: callers check `IsTracked` first
    do {
        ++last_;
    } while (last_ == 0 || std::ranges::find(*values, last_) != values->end());
    // If there are more streams than entries, the newest values aren't listed. They are still unique, as it
    // takes a whole round of 32 bits until they come again.
    if (const auto free = std::ranges::find(*values, 0u); free != values->end()) *free = last_;
    return last_;
}

void GpuJobFence::Release(EngineKind kind, uint32_t value) {
    const std::scoped_lock lock(lock_);
    if (Values* const values = ValuesOf(kind)) std::ranges::replace(*values, value, 0u);
}

}  // namespace mmd
