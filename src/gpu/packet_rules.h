#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

/// The generations of the command processor, each named after its first family.
enum class PacketSet : uint8_t { From110, From120, From141, From143 };

/// Registers of the decode engine that take a command.
struct EngineRegisters {
    uint16_t data0 = 0;
    uint16_t data1 = 0;
    uint16_t command = 0;
    uint16_t control = 0;
    uint32_t start = 0;  ///< what the control register gets
    uint16_t clear = 0;  ///< 0 where there is none
};

/// How engines that take packets name a register: not at all, in an address field, or by itself.
enum class QueueForm : uint8_t { None, InAddress, Alone };

/// Neighbouring registers and their first values. A few values depend on the adapter or the device.
struct StateWrite {
    enum class Kind : uint8_t { Context, Shader, ShaderIndexed, UserConfig, Instances };
    enum class Value : uint8_t { Fixed, FirstRasterState, SecondRasterState, TargetMask, WaveLimit };

    Kind kind = Kind::Context;
    Value value = Value::Fixed;
    uint8_t count = 0;
    uint16_t first = 0;
    std::array<uint32_t, 7> values{};
};

/// What tells the packet writer of one GPU from that of another.
struct PacketRules {
    PacketSet packets = PacketSet::From110;
    EngineRegisters engine;
    /// The device may get the second of two decode engines, whose registers begin at kSecondEngineBase.
    bool twoEngines = false;
    QueueForm queue = QueueForm::None;
    uint32_t flushControl = 0;  ///< of all caches
    std::span<const StateWrite> graphicsState;
    std::span<const StateWrite> computeState;
    std::span<const StateWrite> primitiveState;  ///< goes before each primitive type

    static constexpr uint32_t kEngineBase = 0x7E00;
    static constexpr uint32_t kSecondEngineBase = 0x9000;

    static const PacketRules& Of(GpuVariant gpu);
};

}  // namespace mmd
