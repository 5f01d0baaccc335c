#include "kernels/shader/fetch_subroutine.h"

#include <algorithm>
#include <array>
#include <bit>
#include <initializer_list>

#include "services/trace.h"

// Machine code that loads a vertex program's inputs. Scalar registers are shared by a wave's threads, vector
// registers have a value for each thread. Loads take a buffer's descriptor from four scalar ones.

namespace mmd {
namespace {

constexpr uint32_t kVertexLimits = 0x2C4B;  // register that tells which scalars are filled at the start
constexpr uint32_t kMostVectorRegisters = 256;
constexpr uint32_t kMostInlineOffset = 64;  // larger ones need a register

// Instructions that wait until loads into registers of either kind are done.
constexpr uint32_t kWaitForScalars = 0xBF8C007F;
constexpr uint32_t kWaitForVectors = 0xBF8C1F70;

constexpr VertexType kNoType{0xFF};

/// How the components of a vertex type arrive in registers. Only floats can stay as they are.
enum class Components : uint8_t { Floats, Unsigned, Signed, BlueFirst };

/// How load instructions name a vertex type.
struct VertexFormat {
    uint8_t data;     // up to family 142: code for the size of the components
    uint8_t number;   // up to family 142: code for their kind of number
    uint8_t unified;  // later families: one code for both
    uint8_t count;    // components
    Components kind = Components::Floats;
    // What to load for programs that want one, two or three components fewer: the type that has just these,
    // as Float2 for a Float3; or with `kNoType` this type, of which instructions can load less.
    std::array<VertexType, 3> shorter = {kNoType, kNoType, kNoType};
};

/// By `VertexType`. Columns: data, number, unified, count, kind, shorter.
constexpr VertexFormat kFormats[] = {
    {4, 7, 22, 1},                                                                          // Float1
    {11, 7, 64, 2, Components::Floats, {VertexType::Float1, kNoType, kNoType}},             // Float2
    {13, 7, 74, 3, Components::Floats, {VertexType::Float2, VertexType::Float1, kNoType}},  // Float3
    {14, 7, 77, 4, Components::Floats, {VertexType::Float3, VertexType::Float2, VertexType::Float1}},
    {10, 0, 56, 4, Components::BlueFirst},                                         // Color
    {10, 4, 60, 4, Components::Unsigned},                                          // UByte4
    {5, 5, 28, 2, Components::Signed},                                             // Short2
    {12, 5, 70, 4, Components::Signed, {kNoType, VertexType::Short2, kNoType}},    // Short4
    {10, 0, 56, 4},                                                                // UByte4N
    {5, 1, 24, 2},                                                                 // Short2N
    {12, 1, 66, 4, Components::Floats, {kNoType, VertexType::Short2N, kNoType}},   // Short4N
    {5, 0, 23, 2},                                                                 // UShort2N
    {12, 0, 65, 4, Components::Floats, {kNoType, VertexType::UShort2N, kNoType}},  // UShort4N
    {9, 4, 54, 3, Components::Unsigned},                                           // UDec3
    {9, 1, 51, 3},                                                                 // Dec3N
    {5, 7, 29, 2},                                                                 // Half2
    {12, 7, 71, 4, Components::Floats, {kNoType, VertexType::Half2, kNoType}},     // Half4
};

const VertexFormat& FormatOf(VertexType type) { return kFormats[static_cast<size_t>(type)]; }

/// What the stage finds in its user-data registers for `kind`; null if nothing.
const UserDataEntry* FindUserData(const ShaderStage& stage, UserDataKind kind) {
    const auto entry = std::ranges::find(stage.userData, kind, &UserDataEntry::kind);
    return entry != stage.userData.end() ? &*entry : nullptr;
}

/// How many scalar registers are filled before the program starts. Those after them are free.
uint32_t CountScalarInputs(const ShaderStage& vertexProgram) {
    const auto limits =
        std::ranges::find(vertexProgram.shaderRegisters, kVertexLimits, &RegisterValue::number);
    if (limits == vertexProgram.shaderRegisters.end()) {
        TraceFailure(TraceCategory::Bindings);
        return 0;
    }
    // Fields of the register: how many user-data registers there are, and flags for other inputs, each with a
    // register of its own. The two inputs of `kPair` need another one, which they share. Which inputs the
    // flags stand for isn't known.
    constexpr uint32_t kUserRegisters = 31, kExtras = 0x1F81, kPair = 0x1080;
    const uint32_t value = limits->value;
    return (value >> 1 & kUserRegisters) + static_cast<uint32_t>(std::popcount(value & kExtras)) +
           (value & kPair ? 1 : 0);
}

uint32_t CountVectorInputs(std::span<const FetchTarget> inputs) {
    uint32_t count = 1;  // the vertex number
    for (const FetchTarget& input : inputs) count = std::max(count, input.firstRegister + input.components);
    return count;
}

/// Writes code with registers that no input needs. With too few, the code is wrong, which is only logged.
class Generator {
public:
    Generator(InstructionSet set, const ShaderStage& program, std::span<const FetchTarget> inputs)
        : set_(set), nextScalar_(CountScalarInputs(program)), nextVector_(CountVectorInputs(inputs)) {
        if (nextScalar_ >= MostScalarRegisters() || nextVector_ >= kMostVectorRegisters)
            TraceFailure(TraceCategory::Bindings);
        fetch_.lastScalarRegister = nextScalar_ - 1;
        fetch_.lastVectorRegister = nextVector_ - 1;
    }

    /// Loads an input. `table`: the scalar register with the address of the table of buffer descriptors.
    void LoadInput(const FetchTarget& input, const VertexElement& element, uint32_t table);
    /// Sets the components from `first` on, which no buffer provides, to 0, and the fourth to 1.
    void SetConstants(const FetchTarget& input, uint32_t first);
    void WaitForLoads() {
        if (isLoading_) Write({kWaitForVectors});
        isLoading_ = false;
    }
    /// Jumps back to the program, whose address stands in two scalar registers.
    void Return(uint32_t addressRegister) {
        // Only the middle generation has another code for the jump. The instruction has a source (the lower
        // bits) and a destination, which has to be the same registers.
        const uint32_t opcode = set_ == InstructionSet::From130 ? 0xBE801E00 : 0xBE802100;
        Write({opcode | (addressRegister & 127) << 16 | (addressRegister & 255)});
    }
    FetchSubroutine Take() { return std::move(fetch_); }

private:
    void Write(std::initializer_list<uint32_t> words) {
        fetch_.code.insert(fetch_.code.end(), words.begin(), words.end());
    }
    uint32_t MostScalarRegisters() const { return set_ == InstructionSet::From110 ? 104 : 102; }
    /// Notes that the subroutine uses the registers before `end`. Reserves `end`, too.
    void UseScalars(uint32_t end) {
        if (end >= MostScalarRegisters()) TraceFailure(TraceCategory::Bindings);
        fetch_.lastScalarRegister = std::max(fetch_.lastScalarRegister, end);
    }
    void LoadDescriptor(uint32_t table, uint32_t buffer);
    /// Loads the offset of an element into a register. Instructions only take small ones themselves.
    void LoadOffset(uint32_t offset);
    void LoadElement(const VertexFormat& format, uint32_t loaded, uint32_t offset, uint32_t destination);
    void LoadColor(const FetchTarget& input, const VertexFormat& format, uint32_t offset);
    /// A vector instruction with one source: `kMove`, or one that converts.
    void Move(uint32_t opcode, uint32_t destination, uint32_t source) {
        Write({0x7E000000 | (destination & 255) << 17 | opcode << 9 | source});
    }

    // Opcodes, and what marks a vector register as the source.
    static constexpr uint32_t kMove = 1, kFromSigned = 5, kFromUnsigned = 6;
    static constexpr uint32_t kVectorSource = 0x100;
    static constexpr uint32_t kNone = ~0u;

    const InstructionSet set_;
    FetchSubroutine fetch_;
    uint32_t nextScalar_;  // the first free registers
    uint32_t nextVector_;
    uint32_t descriptor_ = kNone;  // the first of four registers
    uint32_t buffer_ = kNone;      // whose descriptor they hold
    bool isLoading_ = false;
};

void Generator::SetConstants(const FetchTarget& input, uint32_t first) {
    // How instructions name the constants 0 and 1.
    constexpr uint32_t kZero = 128, kOne = 242;
    for (uint32_t i = first; i < input.components; ++i)
        Move(kMove, input.firstRegister + i, i == 3 ? kOne : kZero);
}

/// Loads the descriptor of a vertex buffer, four dwords, unless the registers hold it already.
void Generator::LoadDescriptor(uint32_t table, uint32_t buffer) {
    if (descriptor_ == kNone) {
        descriptor_ = (nextScalar_ + 3) & ~3u;
        nextScalar_ = descriptor_ + 4;
        UseScalars(nextScalar_);
    }
    if (buffer_ == buffer) return;
    buffer_ = buffer;
    const uint32_t target = descriptor_ & 127;
    // The table's address is in a pair of registers, which instructions name by half of its first number. The
    // offset in the table counts dwords on the oldest GPUs, and bytes on others. What the upper bits of the
    // last instruction's second dword mean isn't known.
    switch (set_) {
        case InstructionSet::From110:
            Write({0xC0800100 | target << 15 | (table & 126) << 8 | (4 * buffer & 255)});
            break;
        case InstructionSet::From130:
            Write({0xC00A0000 | target << 6 | (table / 2 & 63), 16 * buffer & 0xFFFFF});
            break;
        case InstructionSet::From143:
            Write({0xF40A0000 | target << 6 | (table / 2 & 63), 0xFA000000 | (16 * buffer & 0x1FFFFF)});
            break;
    }
    Write({kWaitForScalars});
}

void Generator::LoadOffset(uint32_t offset) {
    if (offset > INT16_MAX) TraceFailure(TraceCategory::Bindings);  // it would be read as negative
    UseScalars(nextScalar_ + 1);
    Write({0xB0000000 | (nextScalar_ & 127) << 16 | (offset & 0xFFFF)});
}

/// Loads `loaded` components of the element at `offset` into vector registers from `destination` on.
void Generator::LoadElement(const VertexFormat& format, uint32_t loaded, uint32_t offset,
                            uint32_t destination) {
    uint32_t word = 0xE8002000;  // loads from a buffer; the format and the number of components follow
    switch (set_) {
        case InstructionSet::From110:
            word |= format.number << 23 | format.data << 19 | (loaded - 1) << 16;
            break;
        case InstructionSet::From130:
            word |= format.number << 23 | format.data << 19 | (loaded - 1) << 15;
            break;
        case InstructionSet::From143: word |= format.unified << 19 | (loaded - 1) << 17; break;
    }
    // Operands from 128 on are the constants 0 to 64.
    const uint32_t offsetOperand = offset <= kMostInlineOffset ? 128 + offset : nextScalar_;
    Write({word, destination << 8 | (descriptor_ / 4 & 31) << 16 | offsetOperand << 24});
    isLoading_ = true;
}

/// Loads an input, converts integers to floats, and sets components that the element lacks.
void Generator::LoadInput(const FetchTarget& input, const VertexElement& element, uint32_t table) {
    LoadDescriptor(table, element.buffer);
    if (element.offset > kMostInlineOffset) LoadOffset(element.offset);

    const VertexFormat* format = &FormatOf(element.type);
    if (format->kind == Components::BlueFirst) return LoadColor(input, *format, element.offset);
    uint32_t loaded = format->count;
    if (format->count > input.components) {  // the program wants fewer
        const VertexType shorter = format->shorter[format->count - input.components - 1];
        if (shorter != kNoType) format = &FormatOf(shorter);
        loaded = input.components;
    }
    const uint32_t destination = input.firstRegister;
    LoadElement(*format, loaded, element.offset, destination);
    if (format->kind != Components::Floats) {
        WaitForLoads();
        const uint32_t convert = format->kind == Components::Unsigned ? kFromUnsigned : kFromSigned;
        for (uint32_t i = 0; i < loaded; ++i)
            Move(convert, destination + i, kVectorSource | (destination + i));
    }
    SetConstants(input, loaded);
}

/// Loads a colour, whose blue comes first, into spare registers, and moves it from there in the right order.
void Generator::LoadColor(const FetchTarget& input, const VertexFormat& format, uint32_t offset) {
    const uint32_t spare = nextVector_;
    if (spare + format.count >= kMostVectorRegisters) TraceFailure(TraceCategory::Bindings);
    fetch_.lastVectorRegister = std::max(fetch_.lastVectorRegister, spare + format.count);
    LoadElement(format, format.count, offset, spare);
    WaitForLoads();
    constexpr std::array<uint32_t, 4> kSources{2, 1, 0, 3};
    for (uint32_t i = 0; i < input.components; ++i)
        Move(kMove, input.firstRegister + i, kVectorSource | (spare + kSources[i]));
}

}  // namespace

FetchSubroutine GenerateFetch(InstructionSet set, const ShaderStage& vertexProgram,
                              std::span<const FetchTarget> inputs, std::span<const VertexElement> layout) {
    const UserDataEntry* const table = FindUserData(vertexProgram, UserDataKind::VertexBufferTable);
    const UserDataEntry* const address = FindUserData(vertexProgram, UserDataKind::FetchAddress);
    if (!table || !address) return {};

    Generator generator(set, vertexProgram, inputs);
    for (size_t i = 0; i < inputs.size(); ++i) {
        if (i < layout.size() && inputs[i].components != 0)
            generator.LoadInput(inputs[i], layout[i], table->firstRegister);
        else
            generator.SetConstants(inputs[i], /*first=*/0);
    }
    generator.WaitForLoads();
    generator.Return(address->firstRegister);
    return generator.Take();
}

uint32_t RaiseRegisterCounts(uint32_t resources, const FetchSubroutine& fetch) {
    if (fetch.code.empty()) return resources;
    // `resources` grants registers: vectors in fours and scalars in eights, each count less 1. Two scalars
    // more than the code uses are granted. No program should set bits of `kReserved`.
    constexpr uint32_t kVectorMask = 63, kScalarShift = 6, kScalarMask = 15, kReserved = 3 << 24;
    if (resources & kReserved) TraceFailure(TraceCategory::Bindings);
    const uint32_t vectors = (fetch.lastVectorRegister + 4) / 4 - 1;
    const uint32_t scalars = (fetch.lastScalarRegister + 10) / 8 - 1;
    const uint32_t ownVectors = resources & kVectorMask;
    const uint32_t ownScalars = resources >> kScalarShift & kScalarMask;
    return (resources & ~(kVectorMask | kScalarMask << kScalarShift)) | std::max(vectors, ownVectors) |
           std::max(scalars, ownScalars) << kScalarShift;
}

}  // namespace mmd
