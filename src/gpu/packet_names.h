#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The commands of the GPU's command processor, which runs the graphics stream. `PacketWriter` writes them.
enum class Opcode : uint8_t {
    Nop = 0x10,             ///< is skipped, with the data that it contains
    ClearState = 0x12,      ///< sets context registers to the hardware's defaults
    DispatchDirect = 0x15,  ///< runs a compute program
    CondExec = 0x22,        ///< skips commands if a value is 0
    DrawIndex2 = 0x27,      ///< draws vertices by a list of indices
    ContextControl = 0x28,  ///< enables the loading and saving of context registers
    IndexType = 0x2A,       ///< says how long indices are
    DrawIndexAuto = 0x2D,   ///< draws vertices 0, 1, 2 and so on, without a list of indices
    NumInstances = 0x2F,    ///< says how often the next draws are repeated
    WriteData = 0x37,       ///< writes data to memory or registers
    WaitRegMem = 0x3C,      ///< waits until a value in memory or a register passes a comparison
    CopyData = 0x40,        ///< copies one or two dwords
    CpDma = 0x41,           ///< copies or fills memory, on family 110
    PfpSyncMe = 0x42,       ///< stops reading ahead until earlier commands have run
    SurfaceSync = 0x43,     ///< makes caches coherent, up to family 135
    CondWrite = 0x45,       ///< writes a value if another one passes a comparison
    EventWrite = 0x46,      ///< signals an event to the GPU's units
    EventWriteEop = 0x47,   ///< writes a value after all earlier work, up to family 135
    ReleaseMem = 0x49,      ///< writes a value after all earlier work, from family 141 on
    DmaData = 0x50,         ///< copies or fills memory, from family 120 on
    AcquireMem = 0x58,      ///< makes caches coherent, from family 141 on
    SetConfigReg = 0x68,    ///< sets registers of `kConfigSpace`
    SetContextReg = 0x69,   ///< sets registers of `kContextSpace`
    SetShReg = 0x76,        ///< sets registers of `kShaderSpace`
    SetShRegOffset = 0x77,  ///< sets two registers of `kShaderSpace` to an address in the stream
    SetUconfigReg = 0x79,   ///< sets registers of `kUserConfigSpace`
    SetShRegIndex = 0x9B,   ///< sets a register of `kShaderSpace` that needs an index
};

/// Dwords of the longest packet, with its header. The next length would be 0x3FFF in the header's field for
/// it, which marks a NOP without content.
inline constexpr size_t kMaxPacketDwords = 0x4000;
/// The event on which the GPU writes a value or its clock, once all work before it is done.
inline constexpr uint32_t kTimestampEvent = 40;

/// Returns the first dword of a packet of `dwords`. `compute` marks the packet for compute programs.
constexpr uint32_t PacketHeader(Opcode opcode, size_t dwords, bool compute = false) {
    constexpr uint32_t kIsPacket = 3u << 30, kIsForCompute = 1 << 1;
    const uint32_t lengthField = static_cast<uint32_t>(dwords - 2) & 0x3FFF;
    return kIsPacket | lengthField << 16 | static_cast<uint32_t>(opcode) << 8 | (compute ? kIsForCompute : 0);
}

/// The registers that one kind of packet sets. Packets name a register by its distance from `first`.
struct RegisterSpace {
    Opcode opcode;
    uint32_t first;
    uint32_t last;

    constexpr bool Holds(uint32_t number) const { return number >= first && number <= last; }
};
inline constexpr RegisterSpace kConfigSpace{Opcode::SetConfigReg, 0x2000, 0x2AFF};
inline constexpr RegisterSpace kShaderSpace{Opcode::SetShReg, 0x2C00, 0x2FFF};
inline constexpr RegisterSpace kContextSpace{Opcode::SetContextReg, 0xA000, 0xA3FF};
inline constexpr RegisterSpace kUserConfigSpace{Opcode::SetUconfigReg, 0xC000, 0xFFFF};

/// Registers whose meaning the library knows. Others are written by their numbers.
namespace reg {
inline constexpr uint32_t kIdleSync = 0x2010;          // family 110: waits for all earlier work
inline constexpr uint32_t kOldPrimitiveType = 0x2256;  // family 110
inline constexpr uint32_t kComputeThreads = 0x2E07;    // in a group: x, y, z, in three registers
inline constexpr uint32_t kComputeScratch = 0x2E18;    // size of the threads' scratch memory
inline constexpr uint32_t kComputeUserData = 0x2E40;   // the first of 16 that hold a program's arguments
inline constexpr uint32_t kBorderColors = 0xA020;      // address divided by 256, in two registers
// Four bits for each colour target: the components that draws change.
inline constexpr uint32_t kTargetMask = 0xA08E;
inline constexpr uint32_t kFirstRasterState = 0xA0D4, kSecondRasterState = 0xA0D5;
inline constexpr uint32_t kPrimitiveType = 0xC242;
// These are set before each primitive type, on the families in their names. What they do isn't known.
inline constexpr uint32_t kPrimitiveSetupA120 = 0xA2AA, kPrimitiveSetupB120 = 0xA2D6;
inline constexpr uint32_t kPrimitiveSetup141 = 0xC258, kPrimitiveSetup143 = 0xC25B;
// A bit for each shader unit that may run the program.
inline constexpr uint32_t kPixelUnits = 0x2C07, kVertexUnits = 0x2C46;
inline constexpr uint32_t kPixelUserData = 0x2C0C, kVertexUserData = 0x2C4C;

/// Registers of colour target 0. A family at the end of a name is the first that has the register there.
namespace target {
inline constexpr uint32_t kBase = 0xA318;
inline constexpr uint32_t kBaseHigh141 = 0xA319, kBaseHigh143 = 0xA390;
inline constexpr uint32_t kSlice110 = 0xA31A, kPitch141 = 0xA1E8, kSize141 = 0xA31A, kSize143 = 0xA3B0;
inline constexpr uint32_t kView = 0xA31B;
inline constexpr uint32_t kInfo = 0xA31C;
inline constexpr uint32_t kAttributes = 0xA31D, kAttributes143 = 0xA3B8;
inline constexpr uint32_t kColorMask = 0xA31F, kColorMaskSlice = 0xA320, kColorMaskHigh = 0xA398;
inline constexpr uint32_t kFragmentMask = 0xA321, kFragmentMaskSlice = 0xA322, kFragmentMaskHigh = 0xA3A0;
inline constexpr uint32_t kClearWord0 = 0xA323, kClearWord1 = 0xA324;
inline constexpr uint32_t kMetadata = 0xA325, kMetadataHigh = 0xA3A8;
}  // namespace target
}  // namespace reg

/// The host's codes for a field of a packet that holds an address: one for each half of the address. For
/// every address in its commands, the library tells the host these codes (`Relocation`), so that the host can
/// correct the address if it moves the memory before the commands run.
struct AddressField {
    uint32_t low;
    uint32_t high;
};
namespace field {
inline constexpr AddressField kEndOfPipe{63, 103};
inline constexpr AddressField kWriteData{65, 105};
inline constexpr AddressField kWait{66, 106};
inline constexpr AddressField kCondition{69, 109};
inline constexpr AddressField kDmaSource{19, 110};
inline constexpr AddressField kDmaDestination{20, 111};
inline constexpr AddressField kCopyData{172, 173};
inline constexpr AddressField kBuffer{48, 98};
inline constexpr AddressField kWrittenBuffer{48, 111};  // up to family 142, in tables of descriptors
inline constexpr AddressField kImage{5, 170};           // a texture, or another image that is only read
inline constexpr AddressField kWrittenImage{1, 195};    // and colour targets
inline constexpr AddressField kPatchedProgram = kWrittenImage;
inline constexpr AddressField kPixelProgram{36, 163};
inline constexpr uint32_t kVertexProgram = 35;    // the low half; hosts aren't told about the high one
inline constexpr uint32_t kComputeProgram = 126;  // the same
inline constexpr AddressField kEngine{88, 113};   // of the engines that decode
inline constexpr AddressField kEncodeEngine{174, 175};
// The codes below stand for no address. They say why commands reference an allocation.
inline constexpr uint32_t kCacheSync = 52;  // caches are made coherent for it
// The display learns from these which flips the GPU has come to.
inline constexpr uint32_t kFlip = 70;
inline constexpr uint32_t kHostFlip = 74;
inline constexpr uint32_t kUnderlayFlip = 75;
inline constexpr uint32_t kFlipState = 177;  ///< the flip's data follow
inline constexpr uint32_t kFlipRecord = 182;
inline constexpr uint32_t kResident = 149;  // it only has to be in GPU memory
inline constexpr uint32_t kMarker = 222;    // for a marker that the host counts
inline constexpr uint32_t kEndOfJob = 181;  // the GPU reports there that a job has ended
}  // namespace field

}  // namespace mmd
