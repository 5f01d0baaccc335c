#include <algorithm>
#include <cstring>
#include <utility>

#include "compute/program.h"
#include "gpu/surface_format.h"

// Reads applications' containers of compute programs (mmd/compute_container.h): chunks with a tag, a size and
// contents, which can be chunks again. Skips unknown tags. Fails if anything is cut off or out of range.

namespace mmd::compute {
namespace {

using Bytes = std::span<const std::byte>;

constexpr size_t kMostKernels = 128, kMostArguments = 64, kMostSamplers = 16, kMostSamplerName = 255;
// How many codes there are for the type, the access and the memory of arguments, and for the use of data.
constexpr uint32_t kArgTypes = 23, kArgAccesses = 4, kMemoryKinds = 14, kDataBindings = 3;

/// Calls `visit(tag, contents)` for each of the chunks. Returns false if one is cut off, or `visit` does.
template <typename Visit>
bool ForEachChunk(Bytes chunks, Visit visit) {
    while (!chunks.empty()) {
        std::array<uint32_t, 2> head;  // tag and size; the contents are padded to whole dwords
        if (chunks.size() < sizeof(head)) return false;
        std::memcpy(head.data(), chunks.data(), sizeof(head));
        const uint64_t whole = sizeof(head) + (uint64_t{head[1]} + 3) / 4 * 4;
        if (whole > chunks.size() || !visit(head[0], chunks.subspan(sizeof(head), head[1]))) return false;
        chunks = chunks.subspan(whole);
    }
    return true;
}

/// Reads a chunk that consists of just these dwords.
bool ReadWords(Bytes chunk, std::span<uint32_t> words) {
    if (chunk.size() != words.size_bytes()) return false;
    std::memcpy(words.data(), chunk.data(), chunk.size());
    return true;
}

/// Reads a chunk with one number below `end`.
template <typename T>
bool ReadNumber(Bytes chunk, T& value, uint64_t end = uint64_t{1} << 32) {
    uint32_t word = 0;
    if (!ReadWords(chunk, {&word, 1}) || word >= end) return false;
    value = static_cast<T>(word);
    return true;
}

/// Reads a chunk with a text and the zero that ends it.
bool ReadText(Bytes chunk, std::string& text) {
    const auto end = std::ranges::find(chunk, std::byte{});
    if (end == chunk.end() || end + 1 != chunk.end()) return false;
    text.assign(reinterpret_cast<const char*>(chunk.data()), chunk.size() - 1);
    return true;
}

bool ReadArgument(Bytes chunk, KernelInfo& kernel) {
    KernelArgInfo argument;
    bool hasName = false;
    const bool isWhole = ForEachChunk(chunk, [&](uint32_t tag, Bytes value) {
        switch (tag) {
            case Fourcc("ANAM"): return hasName = ReadText(value, argument.name);
            case Fourcc("ATYP"): return ReadNumber(value, argument.type, kArgTypes);
            case Fourcc("AACC"): return ReadNumber(value, argument.access, kArgAccesses);
            case Fourcc("ASIZ"): return ReadNumber(value, argument.width);
            case Fourcc("ASID"): return ReadNumber(value, argument.resource);
            case Fourcc("CBNU"): return ReadNumber(value, argument.constantBuffer);
            case Fourcc("CBOF"): return ReadNumber(value, argument.offset);
            case Fourcc("MEMT"): return ReadNumber(value, argument.memory, kMemoryKinds);
            case Fourcc("BUFN"): return ReadNumber(value, argument.bufferSlot);
            case Fourcc("DALG"): return ReadNumber(value, argument.elementBytes);
            case Fourcc("VOLO"): return ReadNumber(value, argument.isVolatile);
            case Fourcc("REST"): return ReadNumber(value, argument.isRestrict);
            case Fourcc("POIN"): return ReadNumber(value, argument.isPointer);
            default: return true;
        }
    });
    if (!isWhole || !hasName || kernel.arguments.size() == kMostArguments) return false;
    // If two pointers have the same slot, all pointers of the kernel are GPU addresses, and their slots cover
    // all memory.
    kernel.hasSharedSlot |=
        argument.memory == MemoryKind::Global &&
        std::ranges::any_of(kernel.arguments, [&](const KernelArgInfo& other) {
            return other.memory == MemoryKind::Global && other.bufferSlot == argument.bufferSlot;
        });
    kernel.arguments.push_back(std::move(argument));
    return true;
}

/// Reads the description of a sampler, which the launcher passes or the kernel has itself.
bool ReadSampler(Bytes chunk, KernelInfo& kernel) {
    enum : uint32_t { kArgument = 0, kConstant = 1 };  // locations; others are accepted, but not known
    SamplerInfo sampler;
    uint32_t location = 0;
    bool hasName = false;
    const bool isWhole = ForEachChunk(chunk, [&](uint32_t tag, Bytes value) {
        switch (tag) {
            case Fourcc("SANA"):
                return hasName = ReadText(value, sampler.name) && sampler.name.size() <= kMostSamplerName;
            case Fourcc("SAID"): return ReadNumber(value, sampler.index);
            case Fourcc("SALO"): return ReadNumber(value, location);
            case Fourcc("SAVA"): return ReadNumber(value, sampler.value);
            default: return true;
        }
    });
    if (!isWhole || !hasName || kernel.samplers.size() == kMostSamplers) return false;
    sampler.isArgument = location == kArgument;
    sampler.isConstant = location == kConstant;
    if (!sampler.isConstant) sampler.value = 0;
    kernel.samplers.push_back(std::move(sampler));
    return true;
}

/// Reads what a program finds in its user-data registers. Returns false unless each of the `count` entries
/// has the size that GPU stages use, in whole dwords. Ignores what is left at the chunk's end.
bool ReadUserData(Bytes chunk, uint32_t count, std::vector<UserDataEntry>& entries) {
    entries.clear();
    if (chunk.size() / 4 / count * 4 != sizeof(UserDataEntry)) return false;
    entries.resize(count);
    std::memcpy(entries.data(), chunk.data(), count * sizeof(UserDataEntry));
    return true;
}

/// Reads the machine code of a kernel, with its registers. Code that the GPU can't run is left out.
bool ReadCode(Bytes chunk, KernelInfo& kernel) {
    ComputeProgramCode code;
    Bytes registers;
    uint32_t userDataCount = 0;
    bool isRunnable = true;
    const bool isWhole = ForEachChunk(chunk, [&](uint32_t tag, Bytes value) {
        switch (tag) {
            case Fourcc("SCRA"): return ReadNumber(value, code.scratchDwords);
            case Fourcc("REGS"): registers = value; return true;
            case Fourcc("UECO"): return ReadNumber(value, userDataCount);
            case Fourcc("UETA"):  // ignored unless its count came before
                if (userDataCount != 0) isRunnable = ReadUserData(value, userDataCount, code.userData);
                return true;
            case Fourcc("ISAB"): code.code.assign(value.begin(), value.end()); return true;
            // Statistics for tools, of which only the size is checked.
            case Fourcc("VGPR"):
            case Fourcc("SGPR"):
            case Fourcc("ALUI"):
            case Fourcc("TFEI"):
            case Fourcc("VFEI"):
            case Fourcc("CFLI"):
            case Fourcc("MEEI"): return value.size() == sizeof(uint32_t);
            default: return true;
        }
    });
    if (!isWhole) return false;
    kernel.code.reset();
    if (!isRunnable || code.code.empty() || !ReadWords(registers, code.registers)) return true;
    kernel.code = std::move(code);
    return true;
}

/// Containers describe samplers that the launcher passes as plain numbers. Makes sampler arguments of these.
bool MarkSamplerArguments(KernelInfo& kernel) {
    return std::ranges::all_of(kernel.samplers, [&](const SamplerInfo& sampler) {
        if (!sampler.isArgument) return true;
        const auto argument = std::ranges::find_if(kernel.arguments, [&](const KernelArgInfo& candidate) {
            return candidate.name == sampler.name &&
                   (candidate.type == ArgType::Int || candidate.type == ArgType::Uint ||
                    candidate.type == ArgType::Sampler);
        });
        if (argument == kernel.arguments.end()) return false;
        argument->type = ArgType::Sampler;
        return true;
    });
}

/// The kernel with this name, which several chunks may describe. Null if there are too many kernels.
KernelInfo* FindOrAddKernel(ProgramBinary& binary, const std::string& name) {
    const auto known = std::ranges::find(binary.kernels, name, &KernelInfo::name);
    if (known != binary.kernels.end()) return &*known;
    if (binary.kernels.size() == kMostKernels) return nullptr;
    binary.kernels.push_back({.name = name});
    return &binary.kernels.back();
}

/// Reads a chunk of a kernel. Its name comes first.
bool ReadKernel(Bytes chunk, ProgramBinary& binary) {
    KernelInfo* kernel = nullptr;
    const bool isWhole = ForEachChunk(chunk, [&](uint32_t tag, Bytes value) {
        if (tag == Fourcc("KNAM")) {
            std::string name;
            kernel = ReadText(value, name) ? FindOrAddKernel(binary, name) : nullptr;
        }
        if (!kernel) return false;
        switch (tag) {
            case Fourcc("CSDA"): return ReadCode(value, *kernel);
            case Fourcc("KARG"): return ReadArgument(value, *kernel);
            case Fourcc("SAAI"): return ReadSampler(value, *kernel);
            case Fourcc("LDSS"): return ReadNumber(value, kernel->localBytes);
            case Fourcc("PRIS"): return ReadNumber(value, kernel->privateBytes);
            case Fourcc("DSUA"): return ReadNumber(value, kernel->dataSlot);
            case Fourcc("WGRO"):
            case Fourcc("WREG"):  // another tag for the same
                kernel->hasWorkGroupSize = true;
                return ReadWords(value, kernel->workGroupSize);
            default: return true;
        }
    });
    return isWhole && (!kernel || MarkSamplerArguments(*kernel));
}

bool ReadDataSegment(Bytes chunk, DataSegment& data) {
    data = {};
    return ForEachChunk(chunk, [&](uint32_t tag, Bytes value) {
        switch (tag) {
            case Fourcc("DSLO"): return ReadNumber(value, data.binding, kDataBindings);
            case Fourcc("DSCB"): return ReadNumber(value, data.slot);
            case Fourcc("DASE"): data.bytes.assign(value.begin(), value.end()); return true;
            default: return true;
        }
    });
}

}  // namespace

CallStatus ReadContainer(std::span<const std::byte> container, ProgramBinary& binary) {
    std::array<uint32_t, 2> head{};  // tag and size; zeros where the data ends early
    std::ranges::copy(container.first(std::min(container.size(), sizeof(head))),
                      std::as_writable_bytes(std::span(head)).begin());
    if (head[0] != Fourcc("FILE")) return CallStatus::CompileProgramFailure;      // not a container
    if (container.size() < sizeof(head)) return CallStatus::BuildProgramFailure;  // a damaged one
    const Bytes contents = container.subspan(sizeof(head));
    if (head[1] > contents.size()) return CallStatus::BuildProgramFailure;
    const bool isSound = ForEachChunk(contents.first(head[1]), [&](uint32_t tag, Bytes program) {
        if (tag != Fourcc("PROG")) return true;
        return ForEachChunk(program, [&](uint32_t part, Bytes value) {
            if (part == Fourcc("KERN")) return ReadKernel(value, binary);
            return part != Fourcc("DSIN") || ReadDataSegment(value, binary.data);
        });
    });
    return isSound ? CallStatus::Success : CallStatus::BuildProgramFailure;
}

}  // namespace mmd::compute
