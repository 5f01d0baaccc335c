#pragma once

namespace mmd {

/// Keeps the state that the process shares: each adapter has one, and each call that needs the state without
/// an adapter.
class ProcessUse {
public:
    ProcessUse();
    ~ProcessUse();
    ProcessUse(const ProcessUse&) = delete;
    ProcessUse& operator=(const ProcessUse&) = delete;

    /// False while the library is not attached.
    explicit operator bool() const { return isTaken_; }

private:
    bool isTaken_;
};

}  // namespace mmd
