#pragma once

#include <concepts>

#include "services/status.h"

namespace mmd {

/// Calls `step`, to undo something, at the scope's end, unless `UnlessOk` was last called with `Ok`.
template <std::invocable Step>
class Undo {
public:
    explicit Undo(Step step) : step_(step) {}
    Undo(const Undo&) = delete;
    Undo& operator=(const Undo&) = delete;
    ~Undo() {
        if (isNeeded_) step_();
    }

    /// Returns `status`.
    Status UnlessOk(Status status) {
        isNeeded_ = status != Status::Ok;
        return status;
    }

private:
    const Step step_;
    bool isNeeded_ = true;
};

}  // namespace mmd
