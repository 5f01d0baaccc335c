/*
 * Interprets a small set of GPU instructions to find the vector registers with which a vertex
 * program starts. `RunFetchCode` makes a `Subroutine` for one vertex, which copies the user
 * registers, takes the code's address from two of them and steps through the code until it
 * returns. Descriptor loads fill scalar registers, and element loads use those descriptors to fill
 * vector registers. Either kind sets a flag that its wait instruction clears, and an instruction
 * that checks the flag too early is refused. Any step that fails ends the run without a result.
 */
#include "simulator/gpu/shading/fetch_code.h"

#include <bit>
#include <cstring>

#include "simulator/gpu/shading/element.h"
#include "simulator/gpu/views/buffer.h"
#include "simulator/gpu/views/format.h"

namespace sim {
namespace {

/// Whether `word` is this instruction. `mask` leaves out the bits of its operands.
constexpr bool Is(uint32_t word, uint32_t mask, uint32_t form) { return (word & mask) == form; }

/// Interprets a fetch subroutine for one vertex. Instructions have other encodings from family 130 and from
/// 143 on. Loads are asynchronous on real GPUs, so reading a register before the wait instruction is a fault.
class Subroutine {
public:
    // Scalar registers after the 32 user registers start as zero, and so do the vector registers
    // except number 0, which holds the vertex number. `callRegister` and the register after it
    // must both exist, as `Pair` reads them without a check.
    Subroutine(const Work& work, const RegisterFile& registers, uint32_t callRegister, uint32_t vertex)
        : work_(work), family_(work.GetModel().family), callRegister_(callRegister) {
        constexpr uint32_t kUserRegisters = 32;
        for (uint32_t i = 0; i < kUserRegisters; ++i) scalars_[i] = registers[kVertexUserData + i];
        next_ = Pair(callRegister);
        vectors_[0] = vertex;
    }

    std::optional<VectorRegisters> Run() {
        constexpr uint32_t kMostWords = 1024;
        // Counts instructions, not words: some take two. The limit ends the run even if the code
        // never returns.
        for (uint32_t i = 0; i < kMostWords && !hasReturned_; ++i)
            if (!Step()) return std::nullopt;
        if (hasReturned_) return vectors_;
        work_.Report(FaultKind::UnknownProgram, next_, "a fetch subroutine without an end");
        return std::nullopt;
    }

private:
    bool Step() {
        // `Next` moves `next_` on, so the instruction's own address is kept for the fault.
        const uint64_t place = next_;
        const auto word = Next();
        if (!word) return false;
        const uint32_t w = *word;
        // The comma operator clears the flag first and then returns true.
        if (w == 0xBF8C007F) return scalarsLoad_ = false, true;
        if (w == 0xBF8C1F70) return vectorsLoad_ = false, true;
        if (Is(w, 0xFF800000, 0xB0000000)) return SetScalar(w);
        if (Is(w, 0xFC000000, 0xE8000000)) return LoadElement(w);
        if (Is(w, 0xFE000000, 0x7E000000)) return Convert(w);
        if (IsDescriptorLoad(w)) return LoadDescriptor(w);
        // The mask leaves out both register operands, which `Return` checks.
        if (Is(w, 0xFF80FF00, family_ < 130 || family_ >= 143 ? 0xBE802100 : 0xBE801E00)) return Return(w);
        return Refuse(FaultKind::UnknownProgram, place, "no instruction of a fetch subroutine", w);
    }

    // Moves on even if the load fails, which does no harm as the callers then give up.
    std::optional<uint32_t> Next() {
        const auto word = work_.Load<uint32_t>(next_);
        next_ += 4;
        return word;
    }
    bool Refuse(FaultKind kind, uint64_t place, const char* reason, uint32_t word) {
        work_.Report(kind, place, reason, ": ", Hex(word));
        return false;
    }
    uint64_t Pair(uint32_t index) const { return scalars_[index] | uint64_t{scalars_[index + 1]} << 32; }

    bool SetScalar(uint32_t w) {
        // The constant has 16 bits and a sign: 0xFFFF sets the register to 0xFFFFFFFF.
        scalars_[w >> 16 & 127] = uint32_t(int32_t(int16_t(w)));
        return true;
    }

    bool IsDescriptorLoad(uint32_t w) const {
        if (family_ < 130) return Is(w, 0xFFC00100, 0xC0800100);
        return Is(w, 0xFFFFE000, family_ < 143 ? 0xC00A0000 : 0xF40A0000);
    }
    // Loads four words from an address in a pair of scalar registers plus an offset. Before family
    // 130, the offset is in the instruction and counts words, so 4 means 16 bytes. Later it is in
    // a second word and counts bytes.
    bool LoadDescriptor(uint32_t w) {
        uint32_t target = w >> 6 & 127, table = 2 * (w & 63), offset = 4 * (w & 255);
        if (family_ < 130) {
            target = w >> 15 & 127;
            table = 2 * (w >> 9 & 63);
        } else {
            const auto second = Next();
            if (!second) return false;
            offset = *second & 0x1FFFFF;
        }
        const auto words = work_.Load<std::array<uint32_t, 4>>(Pair(table) + offset);
        // `target` can be up to 127, so the four registers might not fit behind it.
        if (!words || target + 4 > scalars_.size()) return false;
        std::memcpy(&scalars_[target], words->data(), sizeof(*words));
        scalarsLoad_ = true;
        return true;
    }

    // From family 143 on, one code of seven bits gives the whole format; before, there are two
    // codes of four and three bits.
    std::optional<Format> ElementFormat(uint32_t w) const {
        return family_ >= 143 ? FormatFromUnifiedCode(w >> 19 & 127)
                              : FormatFromCodes(w >> 19 & 15, w >> 23 & 7);
    }
    // The field contains the number of components less one. Some of the fields can express more
    // than four, so `LoadElement` has a limit of its own.
    uint32_t LoadedComponents(uint32_t w) const {
        if (family_ < 130) return (w >> 16 & 7) + 1;
        return family_ < 143 ? (w >> 15 & 15) + 1 : (w >> 17 & 3) + 1;
    }
    bool LoadElement(uint32_t w) {
        constexpr uint32_t kByVertex = 0x2000, kInline = 128, kLastInline = 192;
        const auto second = Next();
        if (!second) return false;
        if (scalarsLoad_) return Refuse(FaultKind::BadArgument, next_, "reads a descriptor too early", w);
        const uint32_t address = *second & 255, target = *second >> 8 & 255, operand = *second >> 24;
        const auto format = ElementFormat(w);
        if (!format || !(w & kByVertex)) return Refuse(FaultKind::BadArgument, next_, "loads no element", w);
        // The register number is stored divided by four. It is at most 4 * 31 = 124, so the four
        // registers of the descriptor always exist.
        const auto buffer =
            ReadBuffer(work_, std::span(scalars_).subspan(4 * (*second >> 16 & 31)).first<4>());
        if (!buffer) return false;
        // Operands from 128 to 192 are the constants 0 to 64, so 140 means 12 bytes. Others are
        // numbers of scalar registers.
        const uint32_t offset =
            operand >= kInline && operand <= kLastInline ? operand - kInline : scalars_[operand & 127];
        // Calculated with 64 bits, as the product of vertex number and stride can exceed 32. The
        // bounds check below relies on this.
        const uint64_t start = uint64_t{vectors_[address]} * buffer->stride + offset;
        if (start + format->bytes > buffer->memory.size())
            return Refuse(FaultKind::OutOfBounds, buffer->address + start, "behind the last vertex", w);

        const std::byte* const element = &buffer->memory[start];
        const bool isInteger =
            format->number == Number::UnsignedInteger || format->number == Number::SignedInteger;
        for (uint32_t i = 0; i < LoadedComponents(w) && i < 4; ++i) {
            float value = 0;
            // The span contains a single pointer, which selects the overload for scattered
            // elements.
            ReadComponent(*format, i, {&element, 1}, &value);
            // `ReadComponent` returns floats, but the program expects the bits of an integer.
            // Going through 64 bits suits both signs: -1 becomes 0xFFFFFFFF, and 3000000000 also
            // fits.
            vectors_[(target + i) & 255] =
                isInteger ? uint32_t(int64_t(value)) : std::bit_cast<uint32_t>(value);
        }
        vectorsLoad_ = true;
        return true;
    }

    /// Moves a register or a constant, or converts an integer to float.
    bool Convert(uint32_t w) {
        const uint32_t operation = w >> 9 & 255, source = w & 511;
        uint32_t value = 0;
        // Sources from 256 on are vector registers. Of the constants, only 242 (1.0) and 128
        // (zero, which `value` already is) are accepted.
        if (source >= 256) {
            if (vectorsLoad_) return Refuse(FaultKind::BadArgument, next_, "reads an element too early", w);
            value = vectors_[source - 256];
        } else if (source == 242) {
            value = std::bit_cast<uint32_t>(1.0f);
        } else if (source != 128) {
            return Refuse(FaultKind::UnknownProgram, next_, "an unknown constant", w);
        }
        // Operation 5 reads the bits as signed, 6 as unsigned, and 1 leaves them as they are:
        // 0xFFFFFFFF becomes -1.0 with 5, but 4294967296.0 with 6.
        if (operation == 5) value = std::bit_cast<uint32_t>(float(int32_t(value)));
        if (operation == 6) value = std::bit_cast<uint32_t>(float(value));
        if (operation != 1 && operation != 5 && operation != 6)
            return Refuse(FaultKind::UnknownProgram, next_, "an unknown operation", w);
        vectors_[w >> 17 & 255] = value;
        return true;
    }

    // Both operands must be the register pair of the call. The address in it isn't followed:
    // returning only ends the run.
    bool Return(uint32_t w) {
        if ((w & 255) != callRegister_ || (w >> 16 & 127) != callRegister_)
            return Refuse(FaultKind::UnknownProgram, next_, "returns to nowhere", w);
        if (vectorsLoad_) return Refuse(FaultKind::BadArgument, next_, "returns before its loads end", w);
        hasReturned_ = true;
        return true;
    }

    const Work& work_;
    const uint32_t family_;
    const uint32_t callRegister_;
    uint64_t next_ = 0;
    std::array<uint32_t, 128> scalars_{};
    VectorRegisters vectors_{};
    bool scalarsLoad_ = false;  // a load is pending until the wait instruction
    bool vectorsLoad_ = false;
    bool hasReturned_ = false;
};

}  // namespace

std::optional<VectorRegisters> RunFetchCode(const Work& work, const RegisterFile& registers,
                                            uint32_t callRegister, uint32_t vertex) {
    return Subroutine(work, registers, callRegister, vertex).Run();
}

}  // namespace sim
