#pragma once

#include <cstdint>
#include <span>

namespace sim {

enum class Opcode : uint8_t {
    Nop = 0x10,
    ClearState = 0x12,
    DispatchDirect = 0x15,
    CondExec = 0x22,
    DrawIndex2 = 0x27,
    ContextControl = 0x28,
    IndexType = 0x2A,
    DrawIndexAuto = 0x2D,
    NumInstances = 0x2F,
    WriteData = 0x37,
    WaitRegMem = 0x3C,
    CopyData = 0x40,
    CpDma = 0x41,
    PfpSyncMe = 0x42,
    SurfaceSync = 0x43,
    CondWrite = 0x45,
    EventWrite = 0x46,
    EventWriteEop = 0x47,
    ReleaseMem = 0x49,
    DmaData = 0x50,
    AcquireMem = 0x58,
    SetConfigReg = 0x68,
    SetContextReg = 0x69,
    SetShReg = 0x76,
    SetShRegOffset = 0x77,
    SetUconfigReg = 0x79,
    SetShRegIndex = 0x9B,
};

/// A command: a header and its operands.
struct Packet {
    enum class Type : uint8_t { RegisterRun, Reserved, Filler, Command };

    std::span<const uint32_t> words;  // `words[0]` is the header

    Type GetType() const { return Type(words[0] >> 30); }
    Opcode GetOpcode() const { return Opcode(words[0] >> 8 & 0xFF); }
    bool IsCompute() const { return (words[0] & 2) != 0; }
    /// The first register of a register run, whose values follow.
    uint32_t GetRegister() const { return words[0] & 0xFFFF; }

    /// A 48-bit address whose lower half is `words[low]`.
    uint64_t Address(size_t low) const { return words[low] | uint64_t{words[low + 1] & 0xFFFF} << 32; }
};

constexpr uint32_t kNopOfOneDword = 0xFFFF1000;

/// Length of a packet in dwords, including the header.
constexpr uint32_t PacketLength(uint32_t header) {
    const bool single = header == kNopOfOneDword || header >> 30 == 1 || header >> 30 == 2;
    return single ? 1 : (header >> 16 & 0x3FFF) + 2;
}

}  // namespace sim
