#include "compute/program.h"

#include "compute/compute_bed.h"
#include "compute/container.h"

namespace mmd::compute::program_test {
namespace {

// A container is the file with compiled kernels that applications load. It consists of nested chunks: FILE,
// PROG, KERN for each kernel (with its name, KNAM), KARG for each argument (ANAM its name, ATYP its type),
// SAAI for each sampler (SANA its name, SALO 1 if its value is constant, 0 if an argument sets it), CSDA for
// its code, LDSS for the size of its local memory, and WGRO for the size of its groups.

using progpack::ChunkWriter;

std::vector<std::byte> BytesOf(const ChunkWriter& out) {
    const auto bytes = std::as_bytes(std::span(out.GetWords()));
    return {bytes.begin(), bytes.end()};
}

/// Packs a program whose only kernel has the chunks that `fill` writes.
template <typename Fill>
std::vector<std::byte> PackKernel(Fill fill) {
    ChunkWriter out;
    out.Group("FILE", [&] { out.Group("PROG", [&] { out.Group("KERN", [&] { fill(out); }); }); });
    return BytesOf(out);
}

/// Returns whether the library accepts the container.
CallStatus Read(std::span<const std::byte> container) {
    ProgramBinary binary;
    return ReadContainer(container, binary);
}

TEST(KernelContainer, IsRefusedIfTruncatedAtAnyByte) {
    ComputeBed bed;
    const std::span<const std::byte> whole = KernelsOf(bed.device).GetContainer(1);
    ASSERT_EQ(Read(whole), CallStatus::Success);
    for (size_t size = 0; size < whole.size(); ++size) {
        // A separate copy, so that the address sanitizer notices each read past its end.
        const std::vector<std::byte> cut(whole.begin(), whole.begin() + ptrdiff_t(size));
        // Without the four letters of the first tag, the data isn't even known as a container.
        ASSERT_EQ(Read(cut), size < 4 ? CallStatus::CompileProgramFailure : CallStatus::BuildProgramFailure)
            << size;
    }
    std::vector<std::byte> wrapped(whole.begin(), whole.end());
    for (size_t at = 4; at + 4 <= wrapped.size(); at += 4) {
        const std::vector<std::byte> saved = wrapped;
        std::memset(&wrapped[at], 0xFF, 4);  // if this is a size field, the sum overflows
        Read(wrapped);                       // whatever the answer is, it mustn't read beyond the container
        wrapped = saved;
    }
}

/// The chunks of a kernel, and whether the library accepts them.
struct Rule {
    const char* what;
    void (*write)(ChunkWriter&);
    CallStatus status;
};

constexpr CallStatus kGood = CallStatus::Success, kBad = CallStatus::BuildProgramFailure;

const Rule kRules[] = {
    {"only a name", [](ChunkWriter& out) { out.Text("KNAM", "k"); }, kGood},
    {"unknown chunks",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Text("VERS", "12345");
     },
     kGood},
    {"something before the name", [](ChunkWriter& out) { out.Number("LDSS", 4); }, kBad},
    {"a name with a zero inside", [](ChunkWriter& out) { out.Text("KNAM", std::string_view("a\0b", 3)); },
     kBad},
    {"a size of local memory that has two numbers",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Words("LDSS", std::array<uint32_t, 2>{});
     },
     kBad},
    {"a group size of two numbers",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Words("WGRO", std::array<uint32_t, 2>{});
     },
     kBad},
    {"an argument without a name",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("KARG", [&] { out.Number("ATYP", 4); });
     },
     kBad},
    {"an argument type that doesn't exist",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("KARG", [&] {
             out.Text("ANAM", "a");
             out.Number("ATYP", 23);  // the last type is 22
         });
     },
     kBad},
    {"65 arguments",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         for (int i = 0; i < 65; ++i) out.Group("KARG", [&] { out.Text("ANAM", "a"); });
     },
     kBad},
    {"17 samplers",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         for (int i = 0; i < 17; ++i)
             out.Group("SAAI", [&] {
                 out.Text("SANA", "s");
                 out.Number("SALO", 1);
             });
     },
     kBad},
    {"a constant sampler with an empty name",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("SAAI", [&] {
             out.Text("SANA", "");
             out.Number("SALO", 1);
         });
     },
     kGood},
    {"a constant sampler without a name",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("SAAI", [&] { out.Number("SALO", 1); });
     },
     kBad},
    {"a sampler that no argument passes",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("KARG", [&] {
             out.Text("ANAM", "s");
             out.Number("ATYP", 10);  // a float: only integers and samplers can set a sampler
         });
         out.Group("SAAI", [&] { out.Text("SANA", "s"); });
     },
     kBad},
    // What the GPU's registers for the program hold (UETA). Without its number of entries (UECO), it's
    // ignored.
    {"user data before their count",
     [](ChunkWriter& out) {
         out.Text("KNAM", "k");
         out.Group("CSDA", [&] {
             out.Words("UETA", std::array<uint32_t, 6>{});
             out.Number("UECO", 1);
         });
     },
     kGood},
};

TEST(KernelContainer, IsAcceptedOnlyIfAllItsChunksAreValid) {
    for (const Rule& rule : kRules) EXPECT_EQ(Read(PackKernel(rule.write)), rule.status) << rule.what;
    ChunkWriter empty;
    empty.Group("FILE", [] {});
    EXPECT_EQ(Read(BytesOf(empty)), kGood);
}

TEST(KernelContainer, MergesKernelsOfTheSameName) {
    ChunkWriter out;
    out.Group("FILE", [&] {
        out.Group("PROG", [&] {
            for (const char* argument : {"first", "second"}) {
                out.Group("KERN", [&] {
                    out.Text("KNAM", "Gamma");
                    out.Group("KARG", [&] {
                        out.Text("ANAM", argument);
                        out.Number("ATYP", 4);  // an integer, which the sampler below makes a sampler
                    });
                    out.Group("SAAI", [&] { out.Text("SANA", argument); });
                });
            }
        });
    });
    ProgramBinary binary;
    ASSERT_EQ(ReadContainer(BytesOf(out), binary), CallStatus::Success);
    ASSERT_EQ(binary.kernels.size(), 1u);
    ASSERT_EQ(binary.kernels[0].arguments.size(), 2u);
    EXPECT_EQ(binary.kernels[0].arguments[1].name, "second");
    EXPECT_EQ(binary.kernels[0].arguments[1].type, ArgType::Sampler);
}

TEST(KernelProgram, ReportsItsContainerAndKernelsOnceItIsBuilt) {
    ComputeBed bed;
    TestContainer container;
    container.arguments = {{.name = "a"}};
    std::vector<std::byte> bytes = container.Pack();
    bytes.resize(bytes.size() + 2);  // less than a dword, which is ignored
    const auto program = Ref<Program>::Adopt(new Program(bed.context, bytes));
    // Numbers of the questions that applications ask about a program.
    constexpr uint32_t kBinarySizes = 0x1165, kBinaries = 0x1166, kKernelCount = 0x1167,
                       kKernelNames = 0x1168, kUnknown = 0x1169;
    const auto ask = [&](uint32_t parameter, auto& value) {
        return program->GetInfo({.parameter = parameter, .size = sizeof(value), .value = &value});
    };
    uint64_t number = 1;
    EXPECT_EQ(ask(kBinarySizes, number), CallStatus::Success);
    EXPECT_EQ(number, 0u) << "nothing is built yet";
    ASSERT_EQ(program->Build(), CallStatus::Success);
    const auto kernel = program->CreateKernel("kernel").object;
    ASSERT_TRUE(kernel);
    EXPECT_EQ(program->CreateKernel("Kernel").status, CallStatus::InvalidKernelName);
    ASSERT_EQ(program->Build(), CallStatus::Success);
    EXPECT_EQ(kernel->Info().arguments[0].name, "a") << "the kernel must survive the second build";

    // Once the program is built, all questions have answers.
    EXPECT_EQ(ask(kBinarySizes, number), CallStatus::Success);
    EXPECT_EQ(number, bytes.size() - 2);
    std::array<char, 7> names{};
    EXPECT_EQ(ask(kKernelNames, names), CallStatus::Success);
    EXPECT_STREQ(names.data(), "kernel");
    std::vector<std::byte> copy(bytes.size());
    void* place = copy.data();
    EXPECT_EQ(ask(kBinaries, place), CallStatus::Success);
    EXPECT_TRUE(std::equal(copy.begin(), copy.end() - 2, bytes.begin()));
    uint8_t tooSmall;
    EXPECT_EQ(ask(kKernelCount, tooSmall), CallStatus::InvalidValue);
    EXPECT_EQ(ask(kUnknown, number), CallStatus::InvalidValue);

    // Source code isn't compiled.
    const auto text = Ref<Program>::Adopt(new Program(bed.context, bytes, {.isText = true}));
    EXPECT_EQ(text->Build(), CallStatus::CompileProgramFailure);
}

TEST(KernelProgram, NamesArgumentTypesAsInSourceCode) {
    // `size` is the bytes of what a pointer points to, or the elements of a vector.
    const auto name = [](ArgType type, bool isPointer, uint32_t size) {
        KernelArgInfo argument{.type = type, .isPointer = isPointer};
        (isPointer ? argument.elementBytes : argument.width) = size;
        return GetKernelArgTypeName(argument);
    };
    EXPECT_EQ(name(ArgType::Float, false, 4), "float4");
    EXPECT_EQ(name(ArgType::Int, false, 1), "int");
    EXPECT_EQ(name(ArgType::Uchar, true, 1), "uchar*");
    EXPECT_EQ(name(ArgType::Short, true, 8), "short4*");
    EXPECT_EQ(name(ArgType::Long, true, 16), "long2*");
    EXPECT_EQ(name(ArgType::Struct, true, 64), "struct*");
}

}  // namespace
}  // namespace mmd::compute::program_test
