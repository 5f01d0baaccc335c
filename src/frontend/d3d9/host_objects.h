#pragma once

#include <memory>

#include "mmd/host_interface.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

/// An object of the host by which engines take turns, as `TurnOf` explains.
class HostObjectHolder {
public:
    /// Null when the host makes none.
    static std::unique_ptr<HostObjectHolder> Create(HostHandle device);
    ~HostObjectHolder();
    HostObjectHolder(const HostObjectHolder&) = delete;
    HostObjectHolder& operator=(const HostObjectHolder&) = delete;

    /// Gives an earlier acquisition back first: there is one at most.
    void Acquire(HostHandle context);
    /// False when there was none.
    bool Release(HostHandle context);

private:
    using PassCallback = decltype(MmdllHostRecord::HostAcquireObject);

    explicit HostObjectHolder(HostHandle device) : device_(device) {}
    /// Nothing else has engines wait for each other, so a host that refuses is asked twice.
    void Pass(PassCallback callback, HostHandle context);

    const HostHandle device_;
    HostHandle object_ = 0;
    bool acquired_ = false;
};

/// Those of a surface, one for each side.
class TurnObjects {
public:
    /// Null unless the host makes both.
    static std::shared_ptr<TurnObjects> Create(HostHandle device);

    void Begin(TurnOf side, HostHandle context);
    void End(TurnOf side, HostHandle context);

private:
    TurnObjects() = default;

    platform::Mutex lock_;  ///< engines have threads of their own
    std::unique_ptr<HostObjectHolder> videoEngines_;
    std::unique_ptr<HostObjectHolder> graphics_;
};

}  // namespace mmd
