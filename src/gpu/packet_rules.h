#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "gpu/gpu_variant.h"

namespace mmd {

/// Generations of the command processor, which have different packets, by their first GPU family.
enum class PacketSet : uint8_t { From110, From120, From141, From143 };

/// Numbers of the decode engine's registers. The engine gets a command as an address in `data0` and `data1`,
/// and then its code in `command`.
struct EngineRegisters {
    uint16_t data0 = 0;  ///< the low half of the address
    uint16_t data1 = 0;  ///< the high half
    uint16_t command = 0;
    uint16_t control = 0;  ///< starts the engine
    uint32_t start = 0;    ///< the value for `control`
    uint16_t padding = 0;  ///< writes to it do nothing and pad the stream; 0 on GPUs without padding
};

/// How packets name a register of an engine other than graphics, such as the JPEG engine.
enum class EngineRegisterForm : uint8_t {
    None,        ///< the GPU has no packets for these registers
    InAddress,   ///< the number is the low half of a 64-bit address
    NumberOnly,  ///< the number has a dword of its own
};

/// A step of the initial state that each stream sets: the values of neighbouring registers, or how many
/// instances each draw has.
struct StateWrite {
    /// The kind of register, by the packet that sets it.
    enum class Kind : uint8_t { Context, Shader, ShaderIndexed, UserConfig, Instances };
    /// `Fixed`: the value is in `values`. The others depend on the adapter or the device;
    /// `PacketWriter::StateValue` finds them.
    enum class Value : uint8_t { Fixed, FirstRasterState, SecondRasterState, TargetMask, WaveLimit };

    Kind kind = Kind::Context;
    Value value = Value::Fixed;
    uint8_t count = 0;   ///< how many registers
    uint16_t first = 0;  ///< the first one's number
    std::array<uint32_t, 7> values{};
};

/// How the packets of one GPU variant differ from those of others.
struct PacketRules {
    PacketSet packets = PacketSet::From110;
    EngineRegisters decodeEngine;
    /// There are two decode engines, of which a device may get the second.
    bool hasTwoDecodeEngines = false;
    EngineRegisterForm engineRegisterForm = EngineRegisterForm::None;
    uint32_t flushControl = 0;                   ///< the GPU's bits for all caches, for a full flush
    std::span<const StateWrite> graphicsState;   ///< what graphics streams begin with
    std::span<const StateWrite> computeState;    ///< what streams begin with that only compute
    std::span<const StateWrite> primitiveState;  ///< what is set before each primitive type

    /// Numbers of the first register of the first and the second decode engine, from family 141 on.
    static constexpr uint32_t kEngineBase = 0x7E00, kSecondEngineBase = 0x9000;

    static const PacketRules& Of(GpuVariant gpu);
};

}  // namespace mmd
