#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "simulator/gpu/clock.h"
#include "simulator/gpu/command/packet.h"
#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/command/thread_trace.h"
#include "simulator/gpu/gpu_model.h"
#include "simulator/gpu/work.h"

namespace sim {

/// A draw or a dispatch that is about to run, with the state of all registers.
struct ProgramStart {
    const Work& work;
    const RegisterFile& registers;
    std::array<uint32_t, 3> groups{};  ///< thread groups of a dispatch; zeros for a draw
};

/// The front end of the graphics engine: it reads a command buffer packet by packet, and executes register
/// writes, copies, waits, draws and dispatches. Packets with a fault are reported and skipped.
class CommandProcessor {
public:
    CommandProcessor(const GpuModel& model, Clock& clock)
        : family_(model.family), clock_(clock), trace_(model.family, clock) {}

    void Run(Work& work);

    /// Called before each draw and dispatch; may be empty.
    std::function<void(const ProgramStart&)> watch;

private:
    struct Command;
    static const Command kCommands[];

    void Execute(Work& work, const Packet& packet);
    void WriteRegisters(const Work& work, uint64_t first, std::span<const uint32_t> values);
    std::optional<uint32_t> ReadRegister(const Work& work, uint64_t number) const;
    void SetRegisters(const Work& work, const Packet& packet, RegisterSpace space);

    void Skip(Work&, const Packet&) {}
    void ClearState(Work&, const Packet&) { registers_.ClearContext(); }
    void Dispatch(Work& work, const Packet& packet);
    void DrawIndexed(Work& work, const Packet& packet);
    void DrawAuto(Work& work, const Packet& packet);
    void Draw(Work& work, std::span<const uint32_t> vertices);
    void SendEvent(Work&, const Packet& packet) { trace_.OnEvent(packet.words[1] & 63); }
    void ExpectOne(Work& work, const Packet& packet);
    void CondExec(Work& work, const Packet& packet);
    void WriteData(Work& work, const Packet& packet);
    void WaitRegMem(Work& work, const Packet& packet);
    void CopyData(Work& work, const Packet& packet);
    void CopyBytes(Work& work, const Packet& packet);
    void CondWrite(Work& work, const Packet& packet);
    void EndOfPipe(Work& work, const Packet& packet);
    void SetConfigReg(Work& work, const Packet& packet) { SetRegisters(work, packet, kConfigSpace); }
    void SetContextReg(Work& work, const Packet& packet) { SetRegisters(work, packet, kContextSpace); }
    void SetShReg(Work& work, const Packet& packet) { SetRegisters(work, packet, kShaderSpace); }
    void SetUconfigReg(Work& work, const Packet& packet) { SetRegisters(work, packet, kUserConfigSpace); }
    void SetShRegOffset(Work& work, const Packet& packet);

    const uint32_t family_;
    Clock& clock_;
    RegisterFile registers_;
    ThreadTrace trace_;
    uint32_t skipped_ = 0;  // dwords after the current packet that a condition skips
};

}  // namespace sim
