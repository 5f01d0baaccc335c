#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "encode/first/engine/task.h"

namespace mmd::first {

/// What an engine has coded that goes before the application has taken it.
class KeptOutputs {
public:
    /// Copies all that the output shows.
    void Add(const Output& output);
    /// Writes as many as there is room for, the oldest first; without `outputs` they are only counted.
    size_t List(std::span<Output> outputs) const;
    /// The application is done with all up to this one. False when it is none of them.
    bool Release(uint32_t frameId);
    void Clear() { outputs_.clear(); }

private:
    struct Kept {
        Output output;
        std::vector<std::byte> data{}, secondRegion{}, feedback{};
    };

    std::deque<Kept> outputs_;
};

}  // namespace mmd::first
