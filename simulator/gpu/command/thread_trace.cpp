/*
 * Turns register writes and events into a trace of markers, one 32-byte record each, for the
 * shader engines that are selected at that moment. OnRegister keeps the selection and the enabled
 * and paused states, and sets an engine's address and size. The write to the control register then
 * pins the memory and restarts the count, so it has to come after those two; until it does, Append
 * drops the markers.
 */
#include "simulator/gpu/command/thread_trace.h"

#include <cstring>

namespace sim {
namespace {

constexpr uint32_t kBufferBase = 0x2380, kBufferSize = 0x2381,
                   kBufferControl = 0x238F;  // the first two: in units of 4 KiB
constexpr uint32_t kMode = 0x238E, kEnable = 1 << 21, kSelective = 3 << 23;

}  // namespace

template <typename Action>
void ThreadTrace::ForSelected(Action action) {
    // A single engine gets its entry here on first use. Selecting all reaches just the entries
    // that exist, so before the first single selection the action runs nowhere.
    if (!allSelected_) return action(engines_[selected_]);
    for (auto& [number, engine] : engines_) action(engine);
}

void ThreadTrace::OnRegister(const Work& work, uint32_t number, uint32_t value) {
    const uint32_t select = family_ == 110 ? 0x200B : 0xC200, marker = family_ == 110 ? 0x238B : 0xC343;
    if (number == select) {
        allSelected_ = value >> 31 != 0;
        selected_ = value >> 16 & 0xFF;
    } else if (number == marker) {
        if (isEnabled_ && !isPaused_) ForSelected([&](ShaderEngine& engine) { Append(engine, value); });
    } else if (number == kMode) {
        isEnabled_ = value & kEnable;
        isPaused_ = value & kSelective;  // records nothing until the first resume event
    } else if (number == kBufferBase) {
        ForSelected([&](ShaderEngine& engine) { engine.address = uint64_t{value} << 12; });
    } else if (number == kBufferSize) {
        ForSelected([&](ShaderEngine& engine) { engine.bytes = uint64_t{value} << 12; });
    } else if (number == kBufferControl) {
        ForSelected([&](ShaderEngine& engine) {
            // A range that doesn't resolve in full leaves the engine without a buffer.
            const bool isUsable = work.Resolve(engine.address, engine.bytes).size() == engine.bytes;
            engine.buffer = isUsable ? work.FindBlock(engine.address) : nullptr;
            engine.records = 0;
        });
    }
}

void ThreadTrace::OnEvent(uint32_t event) {
    constexpr uint32_t kResume = 51, kPause = 52;
    if (event == kResume) isPaused_ = false;
    if (event == kPause) isPaused_ = true;
}

/// Writes a record, unless the buffer is full.
void ThreadTrace::Append(ShaderEngine& engine, uint32_t marker) {
    const uint64_t end = uint64_t{kRecordBytes} * (engine.records + 1);
    if (!engine.buffer || end > engine.bytes) return;
    const struct { uint64_t marker, clock, unused[2]; } record{marker, clock_.Read(), {}};
    static_assert(sizeof(record) == kRecordBytes);
    // The block may begin before the engine's address, so the offset counts from the block. The
    // third record has `end` 96 and starts 64 bytes after the address.
    const uint64_t offset = engine.address - engine.buffer->address + end - kRecordBytes;
    std::memcpy(engine.buffer->bytes.data() + offset, &record, sizeof(record));
    ++engine.records;
}

uint32_t ThreadTrace::CountRecords() const {
    const auto engine = engines_.find(selected_);
    return allSelected_ || engine == engines_.end() ? 0 : engine->second.records;
}

}  // namespace sim
