#pragma once

namespace mmd {

/// Keeps the `ProcessState` alive, for an adapter or for a call of the host that needs it without one.
class ProcessUse {
public:
    ProcessUse();
    ~ProcessUse();
    ProcessUse(const ProcessUse&) = delete;
    ProcessUse& operator=(const ProcessUse&) = delete;

    /// False if the library isn't attached: then there is no state.
    explicit operator bool() const { return isTaken_; }

private:
    bool isTaken_;
};

}  // namespace mmd
