/*
 * Tells whether a query's GPU work is done, from one 32-bit word per slot in a surface that the
 * device's queries share. A query takes its slot at the first successful `Begin`, keeps it through
 * later runs and gives it back when destroyed. `Begin` and `End` also maintain the list of running
 * slots, and `GetResult` reads the word once the query has ended. One mutex guards the memory and
 * both lists.
 */
#include "frontend/d3d11/dxx_query.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <numeric>

#include "gpu/surface_lock.h"

namespace mmd {

QuerySlots::QuerySlots(GpuDevice& device) : device_(device), free_(kSlots) {
    std::iota(free_.begin(), free_.end(), 0);
    running_.reserve(kSlots);
}

/// Allocates the slots for the first query. Each is 0, as the GPU doesn't work for it yet.
Status QuerySlots::EnsureMemory() {
    // `Take` calls this with `lock_` held, so two first queries can't both allocate.
    if (memory_) return Status::Ok;
    const SurfaceRequest request{.heapType = HeapType::Staging, .cpuUse = CpuUse::Reads};
    const Status status =
        CreateSurface(device_, memory_, kSlots * sizeof(uint32_t), 1, SurfaceFormat::X8, request);
    if (status != Status::Ok) return status;
    const SurfaceLock lock(*memory_);
    std::ranges::fill(lock.Bytes(), std::byte{});
    if (lock.Result() != Status::Ok) memory_.reset();
    return lock.Result();
}

std::optional<uint32_t> QuerySlots::Take() {
    const std::scoped_lock guard(lock_);
    if (EnsureMemory() != Status::Ok || free_.empty()) return {};
    const uint32_t slot = free_.back();
    free_.pop_back();
    return slot;
}

void QuerySlots::GiveBack(uint32_t slot) {
    const std::scoped_lock guard(lock_);
    free_.push_back(slot);
}

void QuerySlots::Start(uint32_t slot) {
    const std::scoped_lock guard(lock_);
    running_.push_back(slot);
}

uint32_t QuerySlots::Stop(uint32_t slot) {
    const std::scoped_lock guard(lock_);
    std::erase(running_, slot);
    return static_cast<uint32_t>(running_.size());
}

Status QuerySlots::IsDone(uint32_t slot, bool& isDone) {
    constexpr uint32_t kPending = 1;  // see `QuerySlots`: never written, so a query is done when it ends
    const std::scoped_lock guard(lock_);
    // Waiting here would hold `lock_` and stall the other queries, so a surface in use gives
    // `Status::Busy` at once.
    const SurfaceLock lock(*memory_, VideoSurface::kDoNotWait);
    if (lock.Result() != Status::Ok) return lock.Result();
    uint32_t word = 0;
    std::memcpy(&word, lock.Bytes().data() + slot * sizeof(word), sizeof(word));
    isDone = word != kPending;
    return Status::Ok;
}

DxxQuery::~DxxQuery() {
    // Ends first, so that the slot has left `running_` before another query can take it.
    if (state_ == State::Begun) End();
    if (slot_) slots_.GiveBack(*slot_);
}

Status DxxQuery::Begin() {
    if (state_ == State::Begun) return Status::Failed;
    if (!slot_) slot_ = slots_.Take();
    if (!slot_) {
        TraceFailure(kQueryTraces);
        return Status::Failed;
    }
    slots_.Start(*slot_);
    state_ = State::Begun;
    return Status::Ok;
}

uint32_t DxxQuery::End() {
    if (state_ != State::Begun) {
        TraceFailure(kQueryTraces);
        return 0;
    }
    state_ = State::Ended;
    return slots_.Stop(*slot_);
}

Status DxxQuery::GetResult(bool& isDone) {
    if (state_ != State::Ended) return Status::Failed;
    const Status status = slots_.IsDone(*slot_, isDone);
    // A busy surface is an answer, not an error: the work isn't done yet. Other failures reach the
    // caller.
    if (status != Status::Busy) return status;
    isDone = false;
    return Status::Ok;
}

}  // namespace mmd
