#include "kernels/shader/fetch_subroutine.h"

#include <array>
#include <bit>
#include <cstring>
#include <gtest/gtest.h>

#include "simulator/gpu/gpu_stream.h"
#include "simulator/gpu/shading/fetch_code.h"

namespace mmd::fetch_subroutine_test {
namespace {

constexpr uint32_t kStride = 96;  // bytes from vertex to vertex

/// Vertex shaders call a small program, the fetch subroutine, that loads the vertex. The driver generates its
/// code for each layout of vertices. This class runs it, with a buffer of vertices and a table with the
/// buffer's descriptor.
class FetchRun {
public:
    FetchRun(uint32_t family) : stream_({.family = family, .revision = 0}) {
        // The descriptor of buffer 1, which follows the 16 bytes of buffer 0: address and stride, the size in
        // bytes, and the format.
        const uint32_t words[] = {Low(vertices_.address), High(vertices_.address) | kStride << 16,
                                  4 * kStride, 0};
        std::memcpy(&table_.bytes[16], words, sizeof(words));
        set_ = family < 130   ? InstructionSet::From110
               : family < 143 ? InstructionSet::From130
                              : InstructionSet::From143;
    }

    /// Writes an element into a vertex.
    void Put(uint32_t vertex, uint32_t offset, std::span<const std::byte> element) {
        std::memcpy(&vertices_.bytes[vertex * kStride + offset], element.data(), element.size());
    }
    FetchSubroutine Generate(std::span<const FetchTarget> inputs,
                             std::span<const VertexElement> layout) const {
        return GenerateFetch(set_, kProgram, inputs, layout);
    }
    /// Runs the code for a vertex, and returns the registers that it has filled.
    sim::VectorRegisters Run(const FetchSubroutine& fetch, uint32_t vertex) {
        // The vertex program passes the addresses of the code and of the table in scalar registers.
        std::memcpy(code_.bytes.data(), fetch.code.data(), 4 * fetch.code.size());
        sim::RegisterFile registers;
        uint32_t number = sim::kVertexUserData;
        for (const uint64_t address : {code_.address, table_.address}) {
            registers.Write(number++, Low(address));
            registers.Write(number++, High(address));
        }
        const auto result = sim::RunFetchCode(stream_.Touch(), registers, /*callRegister=*/0, vertex);
        EXPECT_EQ(stream_.faults.Take(), sim::NoFaults());
        return result.value_or(sim::VectorRegisters{});
    }

private:
    // A vertex program as the library has it: the GPU's registers for it (how many registers it gets, and
    // which of them are filled at the start), and where it expects both addresses.
    static constexpr RegisterValue kRegisters[] = {{0x2C4A, 0xC0041}, {0x2C4B, 0x18}};
    static constexpr UserDataEntry kUserData[] = {
        {UserDataKind::FetchAddress, {}, /*slot=*/0, /*firstRegister=*/0, /*registers=*/2},
        {UserDataKind::VertexBufferTable, {}, /*slot=*/0, /*firstRegister=*/2, /*registers=*/2}};
    static constexpr ShaderStage kProgram{{}, kRegisters, {}, kUserData};

    static uint32_t Low(uint64_t address) { return static_cast<uint32_t>(address); }
    static uint32_t High(uint64_t address) { return static_cast<uint32_t>(address >> 32); }

    sim::GpuStream stream_;
    const sim::Allocation vertices_ = stream_.Allocate(4 * kStride);
    const sim::Allocation table_ = stream_.Allocate(64);
    const sim::Allocation code_ = stream_.Allocate(4096);
    InstructionSet set_{};
};

using Element = std::array<std::byte, 16>;

/// The values, one after the other in memory.
template <typename... Parts>
Element Bytes(Parts... parts) {
    Element bytes{};
    size_t next = 0;
    (..., (std::memcpy(&bytes[next], &parts, sizeof(parts)), next += sizeof(parts)));
    return bytes;
}

struct TypeCase {
    VertexType type;
    Element element;
    std::array<float, 4> values;  // that a shader gets that reads four components
};

// Of components that a type lacks, the second and third are 0, and the fourth is 1. Types with an N are
// normalised: their largest value becomes 1. So are colours (ARGB), where 0x33 is 0.2, and 0x66 is 0.4.
const TypeCase kTypes[] = {
    {VertexType::Float1, Bytes(1.5f), {1.5f, 0, 0, 1}},
    {VertexType::Float2, Bytes(1.5f, -2.0f), {1.5f, -2, 0, 1}},
    {VertexType::Float3, Bytes(1.5f, -2.0f, 3.0f), {1.5f, -2, 3, 1}},
    {VertexType::Float4, Bytes(1.5f, -2.0f, 3.0f, 4.0f), {1.5f, -2, 3, 4}},
    {VertexType::Color, Bytes(uint32_t{0xFF336600}), {0.2f, 0.4f, 0, 1}},
    {VertexType::UByte4, Bytes(uint32_t{0xC8030201}), {1, 2, 3, 200}},
    {VertexType::Short2, Bytes(int16_t{-3}, int16_t{7}), {-3, 7, 0, 1}},
    {VertexType::Short4, Bytes(int16_t{-3}, int16_t{7}, int16_t{300}, int16_t{-9}), {-3, 7, 300, -9}},
    {VertexType::UByte4N, Bytes(uint32_t{0xFF336600}), {0, 0.4f, 0.2f, 1}},
    {VertexType::Short2N, Bytes(int16_t{-32767}, int16_t{0}), {-1, 0, 0, 1}},
    {VertexType::Short4N, Bytes(int16_t{32767}, int16_t{0}, int16_t{-32767}, int16_t{0}), {1, 0, -1, 0}},
    {VertexType::UShort2N, Bytes(uint16_t{65535}, uint16_t{0}), {1, 0, 0, 1}},
    {VertexType::UShort4N,
     Bytes(uint16_t{65535}, uint16_t{0}, uint16_t{13107}, uint16_t{0}),
     {1, 0, 0.2f, 0}},
    {VertexType::UDec3, Bytes(uint32_t{5 | 6 << 10 | 1023 << 20}), {5, 6, 1023, 1}},
    {VertexType::Dec3N, Bytes(uint32_t{511 | 0 << 10 | 513 << 20}), {1, 0, -1, 1}},
    {VertexType::Half2, Bytes(uint16_t{0x3C00}, uint16_t{0xC000}), {1, -2, 0, 1}},
    {VertexType::Half4,
     Bytes(uint16_t{0x3C00}, uint16_t{0xC000}, uint16_t{0x4200}, uint16_t{0}),
     {1, -2, 3, 0}},
};

TEST(VertexFetch, LoadsEachVertexTypeAtAnyOffset) {
    constexpr uint32_t kRegister = 4;  // the first one for the element
    constexpr uint32_t kBuffer = 1, kVertex = 2;
    for (const uint32_t family : {110, 130, 143}) {  // with different instruction sets
        FetchRun run(family);
        for (const TypeCase& item : kTypes) {
            for (const uint32_t offset : {0u, 64u, 68u}) {
                run.Put(kVertex, offset, item.element);
                for (uint32_t components = 1; components <= 4; ++components) {
                    SCOPED_TRACE(testing::Message()
                                 << "GPU " << family << ", type " << static_cast<uint32_t>(item.type)
                                 << " at offset " << offset << ", " << components << " components");
                    const FetchTarget input{kRegister, components};
                    const VertexElement element{kBuffer, item.type, offset};
                    const auto registers = run.Run(run.Generate({&input, 1}, {&element, 1}), kVertex);
                    for (uint32_t i = 0; i < components; ++i)
                        EXPECT_FLOAT_EQ(std::bit_cast<float>(registers[kRegister + i]), item.values[i]);
                }
            }
        }
    }
}

TEST(VertexFetch, LoadsEachBufferDescriptorOnceAndFillsMissingInputs) {
    FetchRun run(110);
    run.Put(/*vertex=*/0, /*offset=*/0, Bytes(1.0f, 2.0f));
    // The registers that the shader reads. The layout has no element for the third input.
    const FetchTarget inputs[] = {{.firstRegister = 4, .components = 1},
                                  {.firstRegister = 8, .components = 2},
                                  {.firstRegister = 12, .components = 4}};
    const VertexElement layout[] = {{.buffer = 1, .type = VertexType::Float1, .offset = 4},
                                    {.buffer = 1, .type = VertexType::Float2, .offset = 0}};
    const FetchSubroutine fetch = run.Generate(inputs, layout);
    // Load the descriptor, wait, two loads of two dwords each, four constants, wait, return.
    EXPECT_EQ(fetch.code.size(), 12u);
    // Both elements read the vertex {1, 2}: the first one its second value, at offset 4, into register 4, and
    // the second one both values, into the registers 8 and 9.
    const auto registers = run.Run(fetch, /*vertex=*/0);
    EXPECT_EQ(std::bit_cast<float>(registers[4]), 2);
    EXPECT_EQ(std::bit_cast<float>(registers[9]), 2);
    // Missing inputs are {0, 0, 0, 1}.
    EXPECT_EQ(std::bit_cast<float>(registers[12]), 0);
    EXPECT_EQ(std::bit_cast<float>(registers[15]), 1);

    // An input without components isn't loaded.
    const FetchTarget nothing{.firstRegister = 4, .components = 0};
    const VertexElement element{.buffer = 1, .type = VertexType::Float4, .offset = 0};
    EXPECT_EQ(run.Generate({&nothing, 1}, {&element, 1}).code.size(), 1u) << "only the return";
}

/// A register of the GPU grants scalar registers in eights, from bit 6 on, and vector registers in fours,
/// from bit 0 on, both less one. The subroutine uses registers up to 20 and 11; two more scalar ones are
/// granted. That is 23 scalar registers, or 3 eights, and 12 vector registers, or 3 fours.
TEST(VertexFetch, RaisesButNeverLowersTheRegisterCountsOfItsShader) {
    const FetchSubroutine fetch{.code = {0}, .lastScalarRegister = 20, .lastVectorRegister = 11};
    EXPECT_EQ(RaiseRegisterCounts(0xC0000, fetch), 0xC0000u | 2 << 6 | 2);
    // A shader that has more of both keeps them.
    EXPECT_EQ(RaiseRegisterCounts(0xC0000 | 9 << 6 | 30, fetch), 0xC0000u | 9 << 6 | 30);
    EXPECT_EQ(RaiseRegisterCounts(0xC0000, {}), 0xC0000u);
}

}  // namespace
}  // namespace mmd::fetch_subroutine_test
