// How the decode engine and the JPEG engines get a plane's memory. There are three generations of JPEG
// engines. Each decodes a picture in the same order: `SetBitstream` resets the engine and gives it the
// compressed picture, `Decode` describes the target and starts the engine, `SignalCompletion` has it write a
// flag. Some registers and values have no name here, as only their numbers are known.

#include <cstring>

#include "gpu/hw_surface.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_rules.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// The GPU address of a plane's memory in two halves, as the engines' registers take it.
struct EngineMemory {
    HostHandle allocation = 0;
    uint32_t low = 0;
    uint32_t high = 0;

    EngineMemory(HostHandle allocationHandle, uint64_t address)
        : allocation(allocationHandle),
          low(static_cast<uint32_t>(address)),
          high(static_cast<uint32_t>(address >> 32)) {}

    /// Tells the host that the next commands hold the address, in their dwords `lowDword` and `highDword`.
    void Announce(PacketWriter& writer, uint32_t lowDword, uint32_t highDword) const {
        writer.WriteRelocation({.allocation = allocation,
                                .lowValue = low,
                                .lowKind = field::kEngine.low,
                                .lowDword = lowDword,
                                .highValue = high,
                                .highKind = field::kEngine.high,
                                .highDword = highDword});
    }
};

/// Returns `count` bits of `word` from bit `first` on.
uint32_t Bits(uint32_t word, uint32_t first, uint32_t count) { return word >> first & ((1u << count) - 1); }

/// Converts the sizes of a plane's tiles from the form in decode messages to that in the engines' registers.
uint32_t TilingWord(uint32_t packed) {
    return Bits(packed, 0, 2) << 8 | Bits(packed, 3, 2) << 10 | Bits(packed, 6, 2) << 12 |
           Bits(packed, 9, 2) << 14 | Bits(packed, 20, 2) << 16 | Bits(packed, 12, 8) << 18;
}

/// The order of pixels in a tile: "standard" or "display" (S and D in `GetSwizzleModeName`), or another one.
uint32_t PixelOrder(uint32_t swizzleMode) {
    constexpr uint32_t kStandard = 3, kDisplay = 2;
    switch (swizzleMode) {
        case 1:
        case 5:
        case 9:
        case 21:
        case 25: return kStandard;
        case 2:
        case 6:
        case 10:
        case 22:
        case 26: return kDisplay;
        default: return 0;
    }
}

// Pitches in units of 16 bytes (a chroma element has two), and the length in dwords, as registers have them.
uint32_t LumaPitch(const JpegPicture& picture) { return picture.pitches[0] >> 4; }
uint32_t ChromaPitch(const JpegPicture& picture) { return picture.pitches[1] * 2 >> 4; }
uint32_t BitstreamDwords(const JpegPicture& picture) { return picture.bitstreamBytes >> 2; }

constexpr uint32_t kAllBits = 0xFFFFFFFF;

/// What an engine does with a register (`PacketWriter::WriteRawRegister`). For type 1, this isn't known.
enum AccessType : uint32_t { kWrite = 0, kType1 = 1, kWait = 3, kWriteFlag = 4 };

/// Has an engine write its flag to the address that it was given before. From register `number`, the engine
/// learns whether the picture is decoded.
void WriteFlag(PacketWriter& writer, uint32_t number) {
    constexpr uint32_t kCondition = 6;  // the engines' code for this use
    writer.WriteRawRegister(number, kCondition, kWriteFlag, kAllBits);
}

/// The JPEG engine of families 130 and 135, which takes packets like the graphics engine.
class PacketJpegEngine {
public:
    PacketJpegEngine(PacketWriter& writer, bool hasChromaRegisters)
        : writer_(writer), hasChromaRegisters_(hasChromaRegisters) {}

    void SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const;
    void Decode(const EngineMemory& memory, const JpegPicture& picture) const;
    void SignalCompletion(const EngineMemory& memory) const;

private:
    void Set(uint32_t number, uint32_t value) const { writer_.WriteComputeRegister(number, value); }
    void SetAddress(uint32_t highNumber, const EngineMemory& memory) const {
        // The next two packets have six dwords each, and in dword 2 a half of the address.
        memory.Announce(writer_, /*lowDword=*/8, /*highDword=*/2);
        writer_.CopyImmediateToRegister(highNumber, memory.high);
        writer_.CopyImmediateToRegister(highNumber + 1, memory.low);
    }

    PacketWriter& writer_;
    const bool hasChromaRegisters_;  ///< from 130c on; older engines lay chroma out like luma
};

void PacketJpegEngine::SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const {
    // Reset the engine. Then tell it where the compressed picture is, and how long.
    Set(0x3A00, 1);
    Set(0x3A00, 0);
    SetAddress(0x3C5A, memory);
    Set(0x3A01, 0);
    Set(0x3A04, 0x400000);
    Set(0x3A02, BitstreamDwords(picture));
}

void PacketJpegEngine::Decode(const EngineMemory& memory, const JpegPicture& picture) const {
    // Pitches and tiling, then the target's address, and where in it each plane begins.
    const uint32_t tiling = (picture.tileMode & 3) | (picture.tilingKind & 15) << 4;
    Set(0x3A22, LumaPitch(picture));
    if (hasChromaRegisters_) Set(0x3A2B, ChromaPitch(picture));
    Set(0x3A1E, tiling | TilingWord(picture.tiling[0]));
    if (hasChromaRegisters_) Set(0x3A1C, tiling | TilingWord(picture.tiling[1]));
    SetAddress(0x3C38, memory);
    for (const uint32_t plane : {0, 1}) {
        Set(0x3A3E, plane);
        Set(0x3A3F, picture.offsets[plane]);
    }
    // Start decoding, and stop the engine once it's done.
    Set(0x3A20, 0);
    Set(0x3A29, 0xFFFFFFFE);
    Set(0x3A00, 6);
    writer_.WaitRegisterEqual(0x3A21, 1, kAllBits);
    Set(0x3A00, 4);
}

/// Has the engine write 1 to memory once it's done.
void PacketJpegEngine::SignalCompletion(const EngineMemory& memory) const {
    memory.Announce(writer_, /*lowDword=*/6, /*highDword=*/7);
    writer_.WriteCondWriteRegister(0x3A2A, /*pollHigh=*/0, /*reference=*/0, kAllBits, MemorySpace::Memory,
                                   memory.low | uint64_t{memory.high} << 32, 1);
}

/// The JPEG engine of families 141 and 142a. Its registers follow those of the decode engine. Some can only
/// be written indirectly: first their number, then the value.
class BlockJpegEngine {
public:
    BlockJpegEngine(PacketWriter& writer, bool is142) : writer_(writer), is142_(is142) {}

    void SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const;
    void Decode(const EngineMemory& memory, const JpegPicture& picture) const {
        SetTarget(memory, picture);
        RunDecoder(picture);
        StopAndReset();
    }
    void SignalCompletion(const EngineMemory& memory) const;

private:
    static constexpr uint32_t kControl = 0x200, kIndirectNumber = 0x528, kIndirectValue = 0x529;

    void SetTarget(const EngineMemory& memory, const JpegPicture& picture) const;
    void RunDecoder(const JpegPicture& picture) const;
    void StopAndReset() const;
    void FinishReset() const;

    void Set(uint32_t number, uint32_t value) const {
        writer_.WriteRawRegister(writer_.EngineBase() + number, /*condition=*/0, kWrite, value);
    }
    /// Waits until the register, under a mask, has the value that is in indirect register 451.
    void Wait(uint32_t number, uint32_t mask) const {
        writer_.WriteRawRegister(writer_.EngineBase() + number, /*condition=*/0, kWait, mask);
    }
    void SetIndirect(uint32_t number, uint32_t value) const {
        Set(kIndirectNumber, number);
        Set(kIndirectValue, value);
    }
    void SetAddress(uint32_t highNumber, const EngineMemory& memory) const {
        memory.Announce(writer_, /*lowDword=*/3, /*highDword=*/1);
        Set(highNumber, memory.high);
        Set(highNumber + 1, memory.low);
    }

    PacketWriter& writer_;
    const bool is142_;
};

void BlockJpegEngine::SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const {
    // Reset the engine. Then tell it where the compressed picture is, and how long.
    Set(kControl, 1);
    SetIndirect(450, 0x1400200);
    FinishReset();
    SetAddress(0x45A, memory);
    Set(0x201, 0);
    Set(0x204, 0xFFFFFFF0);
    Set(0x202, BitstreamDwords(picture));
}

/// Sets pitches and tiling, then the target's address, and where in it each plane begins.
void BlockJpegEngine::SetTarget(const EngineMemory& memory, const JpegPicture& picture) const {
    const uint32_t tiling = is142_ ? PixelOrder(picture.swizzleMode) | (picture.swizzleMode & 31) << 3
                                   : (picture.tileMode & 3) | (picture.tilingKind & 31) << 3;
    Set(0x222, LumaPitch(picture));
    Set(0x22B, ChromaPitch(picture));
    Set(0x21E, tiling | TilingWord(picture.tiling[0]));
    Set(0x21C, tiling | TilingWord(picture.tiling[1]));
    SetAddress(0x438, memory);
    for (const uint32_t plane : {0, 1}) {
        Set(0x23E, plane);
        Set(0x23F, picture.offsets[plane]);
    }
}

/// Starts decoding. Waits until all of the bitstream was read, and then until the picture is complete.
void BlockJpegEngine::RunDecoder(const JpegPicture& picture) const {
    Set(0x21A, 0);
    Set(0x220, 0);
    Set(0x229, 0xFFFFFFFE);
    Set(kControl, 6);
    SetIndirect(451, BitstreamDwords(picture));
    SetIndirect(450, 0x1400200);
    Wait(0x203, kAllBits);
    SetIndirect(451, kAllBits);
    if (is142_) SetIndirect(450, 0x400800);
    Wait(0x221, 1);
    if (is142_) {
        SetIndirect(451, kAllBits);
        SetIndirect(450, 0x1400200);
        Wait(0x567, 0x8000);
    }
}

void BlockJpegEngine::StopAndReset() const {
    Set(kControl, 4);
    SetIndirect(5, 0x800001);
    writer_.WriteRawRegister(writer_.EngineBase() + kIndirectValue, 0, kType1, 0);
    Set(kControl, 1);
    FinishReset();
    SetIndirect(5, 0);
}

/// Waits until the engine is idle, ends the reset, and waits until the engine is ready.
void BlockJpegEngine::FinishReset() const {
    SetIndirect(451, 512);
    Wait(0x5A0, 512);
    Set(kControl, 0);
    SetIndirect(451, 0);
    Wait(0x5A0, 512);
}

/// Has the engine write its flag to memory once it's done.
void BlockJpegEngine::SignalCompletion(const EngineMemory& memory) const {
    memory.Announce(writer_, /*lowDword=*/3, /*highDword=*/7);
    SetIndirect(452, memory.low);
    SetIndirect(453, memory.high);
    SetIndirect(451, 0);
    WriteFlag(writer_, writer_.EngineBase() + 0x22A);
}

/// The JPEG engine of all later GPUs, whose registers have numbers of their own. 0x408F is set before each
/// wait, and before the flag is written: it holds the value that the register in question has to reach.
class OwnJpegEngine {
public:
    explicit OwnJpegEngine(PacketWriter& writer) : writer_(writer) {}

    void SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const;
    void Decode(const EngineMemory& memory, const JpegPicture& picture) const {
        SetTarget(memory, picture);
        RunDecoder(picture);
    }
    void SignalCompletion(const EngineMemory& memory) const;

private:
    void SetTarget(const EngineMemory& memory, const JpegPicture& picture) const;
    void RunDecoder(const JpegPicture& picture) const;

    void Set(uint32_t number, uint32_t value) const {
        writer_.WriteRawRegister(number, /*condition=*/0, kWrite, value);
    }
    /// Waits until the register, under a mask, has the value that is in register 0x408F.
    void Wait(uint32_t number, uint32_t mask) const {
        constexpr uint32_t kCondition = 3;  // older engines want 0
        writer_.WriteRawRegister(number, kCondition, kWait, mask);
    }
    void SetAddress(uint32_t highNumber, const EngineMemory& memory) const {
        memory.Announce(writer_, /*lowDword=*/3, /*highDword=*/1);
        Set(highNumber, memory.high);
        Set(highNumber - 1, memory.low);  // older engines have it after the high half
    }

    PacketWriter& writer_;
};

void OwnJpegEngine::SetBitstream(const EngineMemory& memory, const JpegPicture& picture) const {
    // Reset the engine. Then tell it where the compressed picture is, and how long.
    Set(0x402F, 1);
    Set(0x408E, 0x1400200);
    Set(0x408F, 0x10000);
    Wait(0x402F, 0x10000);
    Set(0x402F, 0);
    Set(0x408F, 0);
    Wait(0x402F, 0x10000);
    SetAddress(0x40E1, memory);
    Set(0x4001, 0);
    Set(0x4004, 0xFFFFFFF0);
    Set(0x4002, BitstreamDwords(picture));
}

/// Sets pitches and tiling, then the target's address, and where in it each plane begins.
void OwnJpegEngine::SetTarget(const EngineMemory& memory, const JpegPicture& picture) const {
    const uint32_t order = PixelOrder(picture.swizzleMode);
    Set(0x401F, LumaPitch(picture));
    Set(0x4020, ChromaPitch(picture));
    Set(0x4027, order << 2 | order);
    Set(0x4024, picture.swizzleMode & 31);
    Set(0x4025, picture.swizzleMode & 31);
    SetAddress(0x40E3, memory);
    for (const uint32_t plane : {0, 1}) {
        Set(0x402C, plane);
        Set(0x402D, picture.offsets[plane]);
    }
}

/// Starts the engine (6), waits until it has read the bitstream and completed the picture, and stops it (4).
void OwnJpegEngine::RunDecoder(const JpegPicture& picture) const {
    Set(0x400F, 0);
    Set(0x401E, 0);
    Set(0x401C, 0x14C7);
    Set(0x400A, 0xFFFFFFFE);
    Set(0x4000, 6);
    Set(0x408F, BitstreamDwords(picture));
    Set(0x408E, 0x1400200);
    Wait(0x4003, kAllBits);
    Set(0x408F, kAllBits);
    Wait(0x401D, 1);
    Set(0x4000, 4);
}

/// Has the engine write its flag to memory once it's done.
void OwnJpegEngine::SignalCompletion(const EngineMemory& memory) const {
    memory.Announce(writer_, /*lowDword=*/1, /*highDword=*/3);
    Set(0x40EE, memory.low);
    Set(0x40EF, memory.high);
    Set(0x408F, 0);
    WriteFlag(writer_, 0x400B);
}

/// Has an engine do what `use` says.
template <typename Engine>
void Program(const Engine& engine, JpegUse use, const EngineMemory& memory, const JpegPicture& picture) {
    switch (use) {
        case JpegUse::Picture: return engine.Decode(memory, picture);
        case JpegUse::Completion: return engine.SignalCompletion(memory);
        case JpegUse::Bitstream: return engine.SetBitstream(memory, picture);
    }
}

}  // namespace

/// The numbers are offsets in the decode message of Motion JPEG.
JpegPicture JpegPicture::FromMessage(std::span<const std::byte> message) {
    const auto word = [&](size_t at) {
        uint32_t value = 0;
        if (at + sizeof(value) <= message.size()) std::memcpy(&value, message.data() + at, sizeof(value));
        return value;
    };
    return {.bitstreamBytes = word(88),
            .pitches = {word(112), word(152)},
            .offsets = {word(128), word(136)},
            .tiling = {word(144), word(148)},
            .tileMode = word(116),
            .tilingKind = word(120),
            .swizzleMode = word(160)};
}

/// Sends the decode engine the address of the plane's memory in two halves, then a command about it.
void HwSurface::SendDecodeCommand(uint32_t command, uint32_t start) const {
    constexpr size_t kDwords = 6;  // three pairs of a register's number and its value
    const auto writer =
        device_.GetEngineWriter(rules_.newEngines ? EngineKind::NewDecode : EngineKind::Decode);
    if (!writer->EnsureRoom(kDwords)) return;
    const EngineMemory memory(allocation, GetGpuAddress() + start);
    memory.Announce(*writer, /*lowDword=*/1, /*highDword=*/3);
    writer->WriteEngineData0(memory.low);
    writer->WriteEngineData1(memory.high);
    writer->WriteEngineCommand(command);
}

/// Does nothing on GPUs without a JPEG engine.
void HwSurface::ProgramJpegEngine(JpegUse use, uint32_t start, const JpegPicture& picture) const {
    constexpr size_t kMostDwords = 100;
    if (rules_.jpeg == JpegSet::None) return;
    const auto writer = device_.GetEngineWriter(rules_.newEngines ? EngineKind::NewJpeg : EngineKind::Jpeg);
    if (!writer->EnsureRoom(kMostDwords)) return;
    const EngineMemory memory(allocation, GetGpuAddress() + start);
    switch (rules_.jpeg) {
        case JpegSet::None: break;
        case JpegSet::From130:
        case JpegSet::From130c:
            return Program(PacketJpegEngine(*writer, rules_.jpeg == JpegSet::From130c), use, memory, picture);
        case JpegSet::From141:
        case JpegSet::From142a:
            return Program(BlockJpegEngine(*writer, rules_.jpeg == JpegSet::From142a), use, memory, picture);
        case JpegSet::From142b: return Program(OwnJpegEngine(*writer), use, memory, picture);
    }
}

}  // namespace mmd
