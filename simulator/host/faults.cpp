/*
 * Keeps the failures that a test plans and hands them out when the host asks. Where a plan is
 * stored by callback, surface or code, a later one for the same key replaces the earlier. Checking
 * for a planned failure and using it up happen under one lock, so that two threads can't both take
 * the last one. The lock isn't recursive, so no function here may call another locking one while
 * it holds it.
 */
#include "simulator/host/faults.h"

#include <algorithm>
#include <array>
#include <execinfo.h>
#include <mutex>
#include <utility>

namespace sim {
namespace {

/// One mutex for all plans, so that they can be copied.
constinit std::mutex planLock;

/// A hash of the call stack that has led to the callback.
uint64_t FindPlace(Callback which) {
    // Only the innermost 12 return addresses count, so paths that differ further out are one
    // place.
    constexpr size_t kDepth = 12;
    std::array<void*, kDepth> calls{};
    const int count = backtrace(calls.data(), kDepth);
    // Starting from the callback keeps two callbacks apart even if their stacks are equal.
    uint64_t place = static_cast<uint64_t>(which);
    for (int i = 0; i < count; ++i)
        place = place * 0x100000001B3 ^ reinterpret_cast<uintptr_t>(calls[static_cast<size_t>(i)]);
    return place;
}

}  // namespace

bool MayRefuse(Callback which) {
    using enum Callback;
    // What isn't listed may be refused, so a new callback that releases something has to be added
    // here.
    constexpr std::array kNever{
        CommitCommandBuffer,  DestroyResource,     UnlockAllocation,  ReleaseCommandBuffer,    DestroyOverlay,
        DestroyContext,       DestroyObject,       ReleaseObject,     DestroySyncObject,       DxxFreeMemory,
        DxxDestroyResource,   DxxUnlockAllocation, DxxDestroyContext, DxxReleaseCommandBuffer, DxxEvict,
        DxxDestroySyncObject, DxxUnregisterEngine};
    return std::ranges::find(kNever, which) == kNever.end();
}

FaultPlan::FaultPlan() = default;
FaultPlan::FaultPlan(const FaultPlan&) = default;
FaultPlan::FaultPlan(FaultPlan&&) noexcept = default;
// The copy is made before the move assignment takes the lock, so the lock is held only for the
// swap.
FaultPlan& FaultPlan::operator=(const FaultPlan& other) { return *this = FaultPlan(other); }
FaultPlan& FaultPlan::operator=(FaultPlan&& other) noexcept {
    // The library's threads may be calling meanwhile.
    const std::scoped_lock lock(planLock);
    // The old plan ends up in `other`, and is thus destroyed after the lock is released.
    std::swap(plan_, other.plan_);
    return *this;
}
FaultPlan::~FaultPlan() = default;

FaultPlan& FaultPlan::Without(Callback which) {
    const std::scoped_lock lock(planLock);
    plan_.missing.insert(which);
    return *this;
}

FaultPlan& FaultPlan::Fail(Callback which, int times, int after) {
    const std::scoped_lock lock(planLock);
    plan_.failures[which] = {times, after};
    return *this;
}

FaultPlan& FaultPlan::FailHere(Callback which, int times, int after) {
    const std::scoped_lock lock(planLock);
    // Shares its slot with Fail, so a callback has either a plan for one thread or one for all
    // threads.
    plan_.failures[which] = {times, after, std::this_thread::get_id()};
    return *this;
}

FaultPlan& FaultPlan::RefuseEverywhere(bool refuses) {
    const std::scoped_lock lock(planLock);
    // The places already refused are kept, so switching this off and on again doesn't refuse them
    // a second time.
    plan_.refusesEverywhere = refuses;
    return *this;
}

size_t FaultPlan::RefusedPlaces() const {
    const std::scoped_lock lock(planLock);
    return plan_.refusedPlaces.size();
}

FaultPlan& FaultPlan::FailAllocation(int nth) {
    const std::scoped_lock lock(planLock);
    plan_.allocationsToFailure = nth;
    return *this;
}

FaultPlan& FaultPlan::Busy(SurfaceHandle surface, int locks) {
    const std::scoped_lock lock(planLock);
    plan_.busy[surface] = locks;
    return *this;
}

FaultPlan& FaultPlan::Hang(Engine engine) {
    const std::scoped_lock lock(planLock);
    plan_.hung.insert(engine);
    return *this;
}

FaultPlan& FaultPlan::FailEscape(uint32_t codeOrCommand, uint32_t status, int times) {
    const std::scoped_lock lock(planLock);
    plan_.escapeFailures[codeOrCommand] = {status, times};
    return *this;
}

FaultPlan& FaultPlan::Reply(uint32_t codeOrCommand, EscapeReply reply) {
    const std::scoped_lock lock(planLock);
    plan_.replies[codeOrCommand] = std::move(reply);
    return *this;
}

bool FaultPlan::IsMissing(Callback which) const {
    const std::scoped_lock lock(planLock);
    return plan_.missing.contains(which);
}

bool FaultPlan::TakeFailure(Callback which) {
    const std::scoped_lock lock(planLock);
    // The insertion succeeds only for a new place, so the first call from there fails and a retry
    // passes. Meanwhile, plans made by Fail for these callbacks are neither consulted nor used up.
    if (plan_.refusesEverywhere && MayRefuse(which))
        return plan_.refusedPlaces.insert(FindPlace(which)).second;
    const auto failure = plan_.failures.find(which);
    // The thread is compared before `after` is decremented, so that calls on other threads don't
    // use up the plan. With times 2 and after 1, the first call passes, the second and third fail,
    // and the entry is then erased.
    if (failure == plan_.failures.end() ||
        failure->second.thread.value_or(std::this_thread::get_id()) != std::this_thread::get_id() ||
        failure->second.after-- > 0)
        return false;
    if (--failure->second.times <= 0) plan_.failures.erase(failure);
    return true;
}

bool FaultPlan::TakeAllocationFailure() {
    const std::scoped_lock lock(planLock);
    // With 3 planned, the count goes to 2, 1 and 0, and the third allocation fails. At 0 it stays,
    // so later ones succeed.
    return plan_.allocationsToFailure > 0 && --plan_.allocationsToFailure == 0;
}

bool FaultPlan::TakeBusy(SurfaceHandle surface) {
    const std::scoped_lock lock(planLock);
    const auto busy = plan_.busy.find(surface);
    if (busy == plan_.busy.end()) return false;
    if (--busy->second <= 0) plan_.busy.erase(busy);
    return true;
}

FaultPlan& FaultPlan::GiveUpWaiting(bool gives) {
    const std::scoped_lock lock(planLock);
    plan_.givesUpWaiting = gives;
    return *this;
}

size_t FaultPlan::WaitsInVain() const {
    const std::scoped_lock lock(planLock);
    return plan_.waitsInVain;
}

bool FaultPlan::GivesUpWaiting() const {
    const std::scoped_lock lock(planLock);
    return plan_.givesUpWaiting;
}

bool FaultPlan::TakeWait() {
    const std::scoped_lock lock(planLock);
    // Adds 1 for a wait that is given up, and 0 otherwise.
    plan_.waitsInVain += plan_.givesUpWaiting;
    return plan_.givesUpWaiting;
}

bool FaultPlan::Hangs(Engine engine) const {
    const std::scoped_lock lock(planLock);
    return plan_.hung.contains(engine);
}

void FaultPlan::EndHang(Engine engine) {
    const std::scoped_lock lock(planLock);
    plan_.hung.erase(engine);
}

std::optional<uint32_t> FaultPlan::TakeEscapeFailure(uint32_t codeOrCommand) {
    const std::scoped_lock lock(planLock);
    const auto failure = plan_.escapeFailures.find(codeOrCommand);
    // Used-up entries stay in the map with a count of 0, so finding one isn't enough.
    if (failure == plan_.escapeFailures.end() || failure->second.times <= 0) return {};
    --failure->second.times;
    return failure->second.status;
}

FaultPlan::EscapeReply FaultPlan::FindEscapeReply(uint32_t codeOrCommand) const {
    const std::scoped_lock lock(planLock);
    const auto reply = plan_.replies.find(codeOrCommand);
    // Returns a copy, so that the caller runs the reply without the lock, and the reply may itself
    // use the plan.
    return reply == plan_.replies.end() ? nullptr : reply->second;
}

}  // namespace sim
