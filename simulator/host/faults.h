#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <thread>

#include "simulator/gpu/submission.h"
#include "simulator/host/callback.h"
#include "simulator/host/handles.h"

namespace sim {

/// Whether tests may let this callback fail: not those that release something, nor `CommitCommandBuffer`,
/// whose failure the library can't see.
bool MayRefuse(Callback which);

/// Failures that a test plans for the host: callbacks that are missing or fail, memory that runs out, engines
/// that hang. Can be changed at any time, from any thread, except for missing callbacks.
class FaultPlan {
public:
    using EscapeReply =
        std::function<uint32_t(std::span<const std::byte> input, std::span<std::byte> output)>;

    FaultPlan();  // Not inline, as those of `Machine`.
    FaultPlan(const FaultPlan&);
    FaultPlan(FaultPlan&&) noexcept;
    FaultPlan& operator=(const FaultPlan&);
    FaultPlan& operator=(FaultPlan&&) noexcept;
    ~FaultPlan();

    /// The library doesn't get this callback. Only has an effect before the host passes its callbacks on.
    FaultPlan& Without(Callback which);
    /// The callback fails `times` times, after `after` more successful calls.
    FaultPlan& Fail(Callback which, int times = 1, int after = 0);
    /// The same, but only for calls on this thread.
    FaultPlan& FailHere(Callback which, int times = 1, int after = 0);
    /// While it is on, each callback that may fail does so once for each place in the library that calls it.
    FaultPlan& RefuseEverywhere(bool refuses = true);
    /// In how many places callbacks have failed by `RefuseEverywhere`.
    size_t RefusedPlaces() const;
    /// The nth allocation of GPU memory from now on fails; 1 is the next.
    FaultPlan& FailAllocation(int nth);
    /// The next `locks` locks of this surface that don't want to wait find it busy.
    FaultPlan& Busy(SurfaceHandle surface, int locks);
    /// While it is on, locks fail that would have to wait for the GPU, as if it hung and the host had timed
    /// out.
    FaultPlan& GiveUpWaiting(bool gives);
    /// How many locks have failed by `GiveUpWaiting`.
    size_t WaitsInVain() const;
    /// Contexts of this engine report that it hangs, until one of them is destroyed.
    FaultPlan& Hang(Engine engine);
    /// The next `times` escapes with this code or command fail with `status`.
    FaultPlan& FailEscape(uint32_t codeOrCommand, uint32_t status = 1, int times = 1);
    /// `reply` answers escapes with this code or command instead of the simulated driver. Its output still
    /// has what the library has written there.
    FaultPlan& Reply(uint32_t codeOrCommand, EscapeReply reply);

    // Called by the host. Functions that begin with `Take` use up a planned failure.
    bool IsMissing(Callback which) const;
    bool TakeFailure(Callback which);
    bool TakeAllocationFailure();
    bool TakeBusy(SurfaceHandle surface);
    bool GivesUpWaiting() const;
    /// Whether a lock that would have to wait fails instead.
    bool TakeWait();
    bool Hangs(Engine engine) const;
    void EndHang(Engine engine);
    /// The status of a planned failure; empty if there is none.
    std::optional<uint32_t> TakeEscapeFailure(uint32_t codeOrCommand);
    /// Empty if the simulated driver is to answer.
    EscapeReply FindEscapeReply(uint32_t codeOrCommand) const;

private:
    struct Failure {
        int times = 0;
        int after = 0;
        std::optional<std::thread::id> thread{};  ///< empty: on all threads
    };
    struct EscapeFailure {
        uint32_t status = 1;
        int times = 0;
    };

    struct Plan {
        std::set<Callback> missing;
        std::map<Callback, Failure> failures;
        bool refusesEverywhere = false;
        std::set<uint64_t> refusedPlaces;  ///< hashes of the call stacks
        int allocationsToFailure = 0;
        std::map<SurfaceHandle, int> busy;
        bool givesUpWaiting = false;
        size_t waitsInVain = 0;
        std::set<Engine> hung;
        std::map<uint32_t, EscapeFailure> escapeFailures;
        std::map<uint32_t, EscapeReply> replies;
    };

    Plan plan_;
};

}  // namespace sim
