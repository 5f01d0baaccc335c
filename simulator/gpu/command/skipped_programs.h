#pragma once

namespace sim {

/// While it lives, the GPUs of this process read all commands, but draw and compute nothing: for benchmarks,
/// whose caches the programs would empty.
class SkippedPrograms {
public:
    SkippedPrograms();
    SkippedPrograms(const SkippedPrograms&) = delete;
    SkippedPrograms& operator=(const SkippedPrograms&) = delete;
    ~SkippedPrograms();
};

}  // namespace sim
