#include "container.h"

#include <array>
#include <string>

#include "chunk_writer.h"
#include "programs/code_words.h"
#include "programs/kernels/kernel_ids.h"
#include "resource_words.h"

namespace progpack {
namespace {

using programs::Argument;
using programs::ArgumentKind;
using programs::ArgumentPlace;
using programs::Kernel;
using programs::UserData;

/// Which descriptor tables a kernel reads, and the user registers that hold their addresses.
std::vector<programs::UserDataRange> UserDataOf(const Kernel& kernel) {
    bool readsImages = false, writes = false;
    for (const Argument& argument : kernel.arguments) {
        readsImages |= argument.kind == ArgumentKind::ReadImage;
        writes |= argument.kind == ArgumentKind::WriteImage || argument.kind == ArgumentKind::Buffer;
    }
    std::vector<programs::UserDataRange> ranges;
    if (readsImages) ranges.push_back({UserData::ResourceTable, 2});
    if (!kernel.samplers.empty()) ranges.push_back({UserData::SamplerTable, 4});
    ranges.push_back({UserData::BufferTable, 6});
    if (writes) ranges.push_back({UserData::WritableResourceTable, 8});
    return ranges;
}

uint32_t MemoryKindOf(ArgumentKind kind) {
    switch (kind) {
        case ArgumentKind::Buffer: return 4;
        case ArgumentKind::Local: return 7;
        case ArgumentKind::Constants: return 9;
        default: return 0;
    }
}

void WriteArgument(ChunkWriter& out, const Argument& argument, const ArgumentPlace& place) {
    const uint32_t memoryKind = MemoryKindOf(argument.kind);
    const bool isImage = argument.type == programs::ValueType::Image;
    const bool isBuffer = argument.kind == ArgumentKind::Buffer || argument.kind == ArgumentKind::Constants;
    const uint32_t access = argument.kind == ArgumentKind::ReadImage ? 2 : 3;
    out.Group("KARG", [&] {
        out.Text("ANAM", argument.name);
        out.Number("ATYP", uint32_t(argument.type));
        out.Number("AACC", isImage ? access : 0);
        out.Number("ASIZ", argument.width);
        out.Number("ASID", isImage ? place.slot : 0);
        out.Number("CBNU", 1);
        out.Number("CBOF", place.offset);
        out.Number("MEMT", memoryKind);
        out.Number("BUFN", isBuffer ? place.slot : 0);
        out.Number("DALG", memoryKind ? argument.width * SizeOf(argument.type) : 0);
        out.Number("VOLO", 0);
        out.Number("REST", 0);
        out.Number("POIN", memoryKind != 0);
    });
}

void WriteCode(ChunkWriter& out, const Kernel& kernel) {
    using programs::Code;
    constexpr uint32_t kTable = 2;  // user registers that hold its address
    const auto ranges = UserDataOf(kernel);
    std::vector<uint32_t> entries;
    std::vector<uint32_t> code{Word(Code::Program, uint32_t(programs::Stage::Compute)),
                               uint32_t(kernel.name)};
    for (const programs::UserDataRange& range : ranges) {
        entries.insert(entries.end(), {uint32_t(range.kind), 0, 0, 0, range.firstRegister, kTable});
        code.push_back(range.ToWord());
    }
    if (kernel.localBytes != 0) code.push_back(Word(Code::SharedMemory, kernel.localBytes));
    code.push_back(Word(Code::End));
    const uint32_t vectorRegisters = 4 * (uint32_t(ranges.size()) + 1);
    const auto& [across, down, deep] = kernel.groupSize;
    const std::array registers{ResourceWord(vectorRegisters),
                               ComputeLimitWord(ranges.back().firstRegister + kTable), across, down, deep};
    out.Group("CSDA", [&] {
        out.Number("SCRA", 0);
        out.Words("REGS", registers);
        out.Number("UECO", uint32_t(ranges.size()));
        out.Words("UETA", entries);
        out.Words("ISAB", code);
        out.Number("VGPR", vectorRegisters);
        for (const char* count : {"SGPR", "ALUI", "TFEI", "VFEI", "CFLI", "MEEI"}) out.Number(count, 0);
    });
}

void WriteSampler(ChunkWriter& out, uint32_t index, programs::KernelSampler sampler) {
    constexpr uint32_t kConstant = 1;
    const uint32_t value = uint32_t(sampler);
    out.Group("SAAI", [&] {
        out.Text("SANA", std::string("constant_").append(std::to_string(value)));
        out.Number("SAID", index);
        out.Number("SALO", kConstant);
        out.Number("SAVA", value);
    });
}

void WriteKernel(ChunkWriter& out, const Kernel& kernel, std::string_view name) {
    out.Group("KERN", [&] {
        out.Text("KNAM", name);
        WriteCode(out, kernel);
        out.Number("LDSS", kernel.localBytes);
        if (kernel.groupSize[0] != 0) out.Words("WGRO", kernel.groupSize);
        ForEachArgument(
            kernel, [&](const auto& argument, const auto& place) { WriteArgument(out, argument, place); });
        uint32_t index = 0;
        for (const auto sampler : kernel.samplers) WriteSampler(out, index++, sampler);
    });
}

}  // namespace

std::vector<uint32_t> PackContainer(std::span<const Kernel* const> kernels) {
    ChunkWriter out;
    out.Group("FILE", [&] {
        out.Group("PROG", [&] {
            for (const Kernel* kernel : kernels) WriteKernel(out, *kernel, TextOf(kernel->name));
        });
    });
    return out.GetWords();
}

std::vector<uint32_t> PackKernel(const Kernel& kernel, std::string_view name) {
    ChunkWriter out;
    out.Group("FILE", [&] { out.Group("PROG", [&] { WriteKernel(out, kernel, name); }); });
    return out.GetWords();
}

}  // namespace progpack
