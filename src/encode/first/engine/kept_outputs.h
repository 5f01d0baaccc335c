#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "encode/first/engine/task.h"

namespace mmd::first {

/// Copies of outputs that outlive their engine object, for example because pictures get another size.
class KeptOutputs {
public:
    /// Copies the output with all data that it points to.
    void Add(const Output& output);
    /// Writes the oldest outputs that fit, and returns their number; without `outputs`, counts all of them.
    size_t List(std::span<Output> outputs) const;
    /// Drops the outputs up to this one. False if it isn't here.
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
