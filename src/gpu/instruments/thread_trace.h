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

/// What the GPU records. Words without a name are the hardware's business.
struct ThreadTraceParameters {
    enum Word : size_t {
        kTargetUnit = 0,
        kTargetArray = 1,
        kSelection = 2,  ///< not 0: the trace may be paused
        kCounterStages = 9,
    };

    std::array<uint32_t, 11> words{0, 0, 0, 15, 0, 0xFFFF, 0xFFFF, 0xFF, 0xFFFF, 31, 0xFFFF};
};

/// The GPU's own record of what its shader engines do, each in a buffer of its own, with the markers of the
/// command stream and up to 16 counters. All goes through the device's graphics stream: into the open
/// sequence or, without one, into a sequence of its own.
class ThreadTrace {
public:
    explicit ThreadTrace(GpuDevice& device);

    static constexpr uint32_t kMostEngines = 16, kCounters = 16;

    /// Takes the memory in which the GPU tells how much it has recorded. It must go while surfaces can still
    /// be released, and after all commands that name it were submitted.
    Status CreateResultSurface();
    /// The trace needs so many buffers.
    uint32_t GetEngineCount() const;

    /// False, and nothing changes, when the GPU doesn't have what they ask for. They hold from the next
    /// start.
    bool SetParameters(const ThreadTraceParameters& parameters);
    const ThreadTraceParameters& GetParameters() const { return parameters_; }
    /// False when the GPU doesn't have the counter. It takes the place of what the slot had; there are
    /// `kCounters` of them, and what goes into others isn't recorded.
    bool AddCounter(uint32_t id, size_t slot);

    // Each answers false, and writes nothing, when the trace isn't in the state for it.

    /// A buffer for each engine, which takes `bytes`.
    bool Start(std::span<const HwSurface* const> buffers, uint32_t bytes);
    bool Pause();
    bool Resume();
    bool Stop();
    bool WriteMarker(uint32_t value);

    bool IsIdle() const { return state_ == State::Idle; }
    bool IsPaused() const { return state_ == State::Paused; }
    /// Bytes of the last trace, as the GPU tells. Waits until it has run.
    uint32_t GetEngineDataSize(uint32_t engine);

private:
    enum class State { Idle, Running, Paused };
    struct Registers;
    class Sequence;

    static const Registers& RegistersOf(uint32_t family);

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
