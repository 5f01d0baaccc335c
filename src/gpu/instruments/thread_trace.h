#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class HwSurface;
class GpuDevice;

/// What a trace records, as words with these indices. Words 4 and 10 aren't used.
struct ThreadTraceParameters {
    enum Word : size_t {
        kTargetUnit = 0,     ///< the shader unit that is recorded in detail
        kTargetArray = 1,    ///< the shader array with that unit
        kSelection = 2,      ///< not 0: the trace can be paused
        kCounterStages = 9,  ///< a bit for each shader stage whose work is counted
        // Parts of registers with these names. The GPU expects the initial values; what they say isn't known.
        kConfigurationLow = 3,
        kConfigurationHigh = 5,
        kTokenMaskLow = 6,
        kTokenMaskHigh = 7,
        kTraceMaskHalf = 8,  ///< is written to both halves
    };

    std::array<uint32_t, 11> words{0, 0, 0, 15, 0, 0xFFFF, 0xFFFF, 0xFF, 0xFFFF, 31, 0xFFFF};
};

/// A trace of the GPU's shader engines: the GPU records what each engine does in a buffer of its own,
/// together with markers from the command stream and up to 16 counters. All commands for it go into the
/// device's graphics stream: into the open sequence if there is one, or else into a new one.
class ThreadTrace {
public:
    explicit ThreadTrace(GpuDevice& device);

    static constexpr uint32_t kMostEngines = 16, kCounters = 16;

    /// Creates the memory to which the GPU writes how much it has recorded. The object must be destroyed
    /// while surfaces can still be released, and after all commands that reference it were submitted.
    Status CreateResultSurface();
    /// How many shader engines there are. Each needs a buffer.
    uint32_t GetEngineCount() const;

    /// Sets the parameters of the next trace. Changes nothing and returns false if the GPU lacks their units.
    bool SetParameters(const ThreadTraceParameters& parameters);
    const ThreadTraceParameters& GetParameters() const { return parameters_; }
    /// Selects a GPU counter by its number, instead of the one that `slot` had. Returns false if the GPU
    /// doesn't have it. Slots from `kCounters` on have no effect.
    bool AddCounter(uint32_t id, size_t slot);

    // These return false, and write nothing, if the trace isn't in the state for it.

    /// Starts a trace into `buffers`, one for each engine, each with space for `bytes`.
    bool Start(std::span<const HwSurface* const> buffers, uint32_t bytes);
    bool Pause();
    bool Resume();
    bool Stop();
    /// Adds a number to the record, where the GPU is when it gets there.
    bool WriteMarker(uint32_t value);

    bool IsIdle() const { return state_ == State::Idle; }
    bool IsPaused() const { return state_ == State::Paused; }
    /// How many bytes the GPU has recorded for an engine in the last trace. Waits for the GPU.
    uint32_t GetEngineDataSize(uint32_t engine);

private:
    enum class State { Idle, Running, Paused };
    struct Registers;
    class Sequence;

    static const Registers& RegistersOf(uint32_t family);

    /// Whether the trace only records selected work, for which it is resumed, and paused after it.
    bool HasSelection() const { return parameters_.words[ThreadTraceParameters::kSelection] != 0; }
    bool HasCounters() const;
    uint32_t TraceMode() const;
    bool Change(State from, State to, uint32_t event);

    void WriteRegister(uint32_t number, uint32_t value);
    void SelectEngine(uint32_t engine);
    void SelectAllEngines();
    void WriteExtraControl(uint32_t value);
    void ProgramBuffers(std::span<const HwSurface* const> buffers, uint32_t bytes);
    void SelectCounters();
    void EmitStart();
    void EmitStop();

    GpuDevice& device_;
    const Registers& registers_;
    ThreadTraceParameters parameters_;
    std::array<std::optional<uint32_t>, kCounters> counters_;
    State state_ = State::Idle;
    OwnedSurface result_;
};

}  // namespace mmd
