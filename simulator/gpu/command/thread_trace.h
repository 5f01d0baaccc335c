#pragma once

#include <cstdint>
#include <map>

#include "simulator/gpu/clock.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/work.h"

namespace sim {

/// The trace that each shader engine writes into a buffer of its own. Real GPUs record all that their threads
/// do; here there are only the markers of the command buffer, in records of 32 bytes: {marker, clock}, as
/// 64-bit values.
class ThreadTrace {
public:
    static constexpr uint32_t kStatus1 = 0x238C;  // returns the number of the selected engine's records
    static constexpr uint32_t kRecordBytes = 32;

    ThreadTrace(uint32_t family, Clock& clock) : family_(family), clock_(clock) {}

    /// Called for each register write: some configure the trace, and one writes a marker.
    void OnRegister(const Work& work, uint32_t number, uint32_t value);
    void OnEvent(uint32_t event);
    uint32_t CountRecords() const;

private:
    struct ShaderEngine {
        uint64_t address = 0;
        uint64_t bytes = 0;
        Memory::Pin buffer;  // kept alive, since later submissions write here without a reference
        uint32_t records = 0;
    };

    template <typename Action>
    void ForSelected(Action action);
    void Append(ShaderEngine& engine, uint32_t marker);

    const uint32_t family_;
    Clock& clock_;
    std::map<uint32_t, ShaderEngine> engines_;  // by number; those that were selected individually so far
    uint32_t selected_ = 0;
    bool allSelected_ = true;
    bool isEnabled_ = false;
    bool isPaused_ = false;
};

}  // namespace sim
