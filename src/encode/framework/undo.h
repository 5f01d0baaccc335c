#pragma once

#include <concepts>

#include "services/status.h"

namespace mmd {

/// Takes a step back at the end of its scope, unless all went well until then.
template <std::invocable Step>
class Undo {
public:
    explicit Undo(Step step) : step_(step) {}
    Undo(const Undo&) = delete;
    Undo& operator=(const Undo&) = delete;
    ~Undo() {
        if (isNeeded_) step_();
    }

    Status Judge(Status status) {
        isNeeded_ = status != Status::Ok;
        return status;
    }

private:
    const Step step_;
    bool isNeeded_ = true;
};

}  // namespace mmd
