#pragma once

namespace sim {

/// While it lives, the GPUs of this process read all commands, but don't run draws and dispatches. For
/// benchmarks, since those would empty the CPU's caches.
class SkippedPrograms {
public:
    SkippedPrograms();
    SkippedPrograms(const SkippedPrograms&) = delete;
    SkippedPrograms& operator=(const SkippedPrograms&) = delete;
    ~SkippedPrograms();
};

}  // namespace sim
