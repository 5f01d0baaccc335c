#pragma once

namespace mmd {

/// Keeps the `ProcessState` from being destroyed. Each adapter has one, and so does each call of the host
/// that needs the state without an adapter.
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
