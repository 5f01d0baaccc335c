#include "simulator/host/faults.h"

#include <mutex>
#include <utility>

namespace sim {
namespace {

/// One for all plans, so that they stay values.
constinit std::mutex planLock;

template <typename Key>
bool TakeOne(std::map<Key, int>& planned, const Key& key) {
    const auto found = planned.find(key);
    if (found == planned.end()) return false;
    if (--found->second <= 0) planned.erase(found);
    return true;
}

}  // namespace

FaultPlan& FaultPlan::Without(Callback which) {
    const std::scoped_lock lock(planLock);
    missing_.insert(which);
    return *this;
}

FaultPlan& FaultPlan::Fail(Callback which, int times) {
    const std::scoped_lock lock(planLock);
    failures_[which] = times;
    return *this;
}

FaultPlan& FaultPlan::FailAllocation(int nth) {
    const std::scoped_lock lock(planLock);
    allocationsToFailure_ = nth;
    return *this;
}

FaultPlan& FaultPlan::Busy(SurfaceHandle surface, int locks) {
    const std::scoped_lock lock(planLock);
    busy_[surface] = locks;
    return *this;
}

FaultPlan& FaultPlan::Hang(Engine engine) {
    const std::scoped_lock lock(planLock);
    hung_.insert(engine);
    return *this;
}

FaultPlan& FaultPlan::FailEscape(uint32_t codeOrCommand, uint32_t status, int times) {
    const std::scoped_lock lock(planLock);
    escapeFailures_[codeOrCommand] = {status, times};
    return *this;
}

FaultPlan& FaultPlan::Reply(uint32_t codeOrCommand, EscapeReply reply) {
    const std::scoped_lock lock(planLock);
    replies_[codeOrCommand] = std::move(reply);
    return *this;
}

bool FaultPlan::IsMissing(Callback which) const {
    const std::scoped_lock lock(planLock);
    return missing_.contains(which);
}

bool FaultPlan::TakeFailure(Callback which) {
    const std::scoped_lock lock(planLock);
    return TakeOne(failures_, which);
}

bool FaultPlan::TakeAllocationFailure() {
    const std::scoped_lock lock(planLock);
    return allocationsToFailure_ > 0 && --allocationsToFailure_ == 0;
}

bool FaultPlan::TakeBusy(SurfaceHandle surface) {
    const std::scoped_lock lock(planLock);
    return TakeOne(busy_, surface);
}

bool FaultPlan::Hangs(Engine engine) const {
    const std::scoped_lock lock(planLock);
    return hung_.contains(engine);
}

void FaultPlan::EndHang(Engine engine) {
    const std::scoped_lock lock(planLock);
    hung_.erase(engine);
}

std::optional<uint32_t> FaultPlan::TakeEscapeFailure(uint32_t codeOrCommand) {
    const std::scoped_lock lock(planLock);
    const auto failure = escapeFailures_.find(codeOrCommand);
    if (failure == escapeFailures_.end() || failure->second.times <= 0) return {};
    --failure->second.times;
    return failure->second.status;
}

FaultPlan::EscapeReply FaultPlan::FindEscapeReply(uint32_t codeOrCommand) const {
    const std::scoped_lock lock(planLock);
    const auto reply = replies_.find(codeOrCommand);
    return reply == replies_.end() ? nullptr : reply->second;
}

}  // namespace sim
