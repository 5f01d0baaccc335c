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

/// Not those that take something back, nor the one whose refusal the library can't see.
bool MayRefuse(Callback which);

/// Where the host departs from what it usually does. A test may add to it at any time, apart from callbacks
/// that are missing.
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

    /// The library doesn't get this callback. Only before the host hands its record over.
    FaultPlan& Without(Callback which);
    /// The callback refuses the next calls, or those that follow `after` others.
    FaultPlan& Fail(Callback which, int times = 1, int after = 0);
    /// The same for calls on this thread only.
    FaultPlan& FailHere(Callback which, int times = 1, int after = 0);
    /// From now on, or no longer, each callback that may refuse does so once wherever the library calls it.
    FaultPlan& RefuseEverywhere(bool refuses = true);
    /// How often it has done so.
    size_t RefusedPlaces() const;
    /// The nth allocation of GPU memory from now on fails; 1 is the next.
    FaultPlan& FailAllocation(int nth);
    /// The next locks of this surface that don't wait find it busy.
    FaultPlan& Busy(SurfaceHandle surface, int locks);
    /// From now on, or no longer, the host gives up locks that would wait for the GPU, as it does after a
    /// while where that hangs.
    FaultPlan& GiveUpWaiting(bool gives);
    /// How many it has given up.
    size_t WaitsInVain() const;
    /// Contexts of this engine report that it hangs, until one of them is destroyed.
    FaultPlan& Hang(Engine engine);
    /// Refuses the next escapes that carry this code or command.
    FaultPlan& FailEscape(uint32_t codeOrCommand, uint32_t status = 1, int times = 1);
    /// Answers them in the driver's place from now on. The output arrives as the library preset it.
    FaultPlan& Reply(uint32_t codeOrCommand, EscapeReply reply);

    // What the host asks. Planned failures are used up by it.
    bool IsMissing(Callback which) const;
    bool TakeFailure(Callback which);
    bool TakeAllocationFailure();
    bool TakeBusy(SurfaceHandle surface);
    bool GivesUpWaiting() const;
    /// Whether this lock is given up.
    bool TakeWait();
    bool Hangs(Engine engine) const;
    void EndHang(Engine engine);
    /// The status of a planned refusal.
    std::optional<uint32_t> TakeEscapeFailure(uint32_t codeOrCommand);
    /// Empty without a planned answer.
    EscapeReply FindEscapeReply(uint32_t codeOrCommand) const;

private:
    struct Failure {
        int times = 0;
        int after = 0;
        std::optional<std::thread::id> thread{};  ///< none: on all
    };
    struct EscapeFailure {
        uint32_t status = 1;
        int times = 0;
    };

    struct Plan {
        std::set<Callback> missing;
        std::map<Callback, Failure> failures;
        bool refusesEverywhere = false;
        std::set<uint64_t> refusedPlaces;  ///< by the calls that led there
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
