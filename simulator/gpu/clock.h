#pragma once

#include <cstdint>

namespace sim {

/// The GPU's own clock: real time, in ticks of its frequency. Each reading is larger than the one before.
class Clock {
public:
    explicit Clock(uint64_t hz) : hz_(hz) {}

    uint64_t Read();

private:
    const uint64_t hz_;
    uint64_t last_ = 0;
};

}  // namespace sim
