#include <algorithm>
#include <cstring>
#include <string_view>

#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/nd_range.h"

namespace mmd::compute {
namespace {

using enum ComputeStatus;

/// A text of an application. Without a length it ends with a zero, else with a zero or its length.
std::string_view TextAt(const char* text, uint64_t length) {
    return length != 0 ? std::string_view(text, strnlen(text, length)) : std::string_view(text);
}

/// Makes a program of source text, which applications can read back, but not build: the library has no
/// compiler; kernels come in containers (`CreateWithBinary`). Returns null, but no error, without a context.
Result<Program> CreateWithSource(Context* context, uint32_t count, const char* const* texts,
                                 const uint64_t* lengths) {
    if (!texts || count == 0 || std::find(texts, texts + count, nullptr) != texts + count)
        return InvalidValue;
    if (!context) return Ref<Program>{};
    std::string source;
    for (uint32_t i = 0; i < count; ++i) source += TextAt(texts[i], lengths ? lengths[i] : 0);
    const auto bytes = std::as_bytes(std::span(source.c_str(), source.size() + 1));
    return Ref<Program>::Adopt(new Program(*context, bytes, {.isText = true}));
}

/// Makes a program of the first container, as there is one device. An empty one gives null, but no error.
Result<Program> CreateWithBinary(Context* context, uint32_t /*count*/, const void* /*devices*/,
                                 const uint64_t* lengths, const std::byte* const* binaries,
                                 const void* /*binaryStatus*/) {
    if (!context) return InvalidContext;
    if (!lengths || !binaries || !binaries[0]) return InvalidValue;
    if (lengths[0] == 0) return Ref<Program>{};
    return Ref<Program>::Adopt(new Program(*context, std::span(binaries[0], lengths[0])));
}

CallStatus Build(Program* program) { return program ? program->Build() : InvalidProgram; }

CallStatus GetProgramInfo(const Program* program, const InfoQuery& query) {
    return program ? program->GetInfo(query) : InvalidProgram;
}

Result<Kernel> CreateKernel(Program* program, const char* name) {
    if (!program) return InvalidProgram;
    if (!name) return InvalidValue;
    return program->CreateKernel(name);
}

CallStatus CreateKernelsInProgram(Program* program, uint32_t room, Kernel** kernels, uint32_t* countOut) {
    if (!program) return InvalidProgram;
    const std::span<const KernelInfo> all = program->Kernels();
    if (countOut) *countOut = static_cast<uint32_t>(all.size());
    if (!kernels) return Success;
    if (room < all.size()) return InvalidValue;
    std::vector<Ref<Kernel>> made;
    for (const KernelInfo& info : all) made.push_back(program->CreateKernel(info));
    for (Ref<Kernel>& kernel : made) *kernels++ = kernel.GiveToApplication();
    return Success;
}

/// Sets an argument, and keeps its object until the argument changes. `RetainArgument` keeps the earlier
/// object if the value is refused, and ignores an unknown `index`.
CallStatus SetKernelArg(Kernel* kernel, uint32_t index, uint64_t size, const void* value) {
    if (!kernel) return InvalidKernel;
    const CallStatus status = kernel->SetArg(index, size, value);
    kernel->RetainArgument(index);
    return status;
}

/// Answers how many arguments a kernel has, the only question that is known.
CallStatus GetKernelInfo(const Kernel* kernel, const InfoQuery& query) {
    constexpr uint32_t kArgumentCount = 0x1191;
    if (!kernel) return InvalidKernel;
    if (query.parameter != kArgumentCount) return InvalidValue;
    return query.Answer(static_cast<uint32_t>(kernel->Info().arguments.size()));
}

/// OpenCL's number for a pointer's kind of memory. Of the kinds that aren't named here, only this is known.
uint32_t AddressQualifierOf(MemoryKind kind) {
    enum : uint32_t { kGlobal = 0x119B, kLocal, kConstant, kPrivate };
    switch (static_cast<uint32_t>(kind)) {
        case 1:
        case 4:  // MemoryKind::Global
            return kGlobal;
        case 3:
        case 7:  // MemoryKind::Local
            return kLocal;
        case 5:  // MemoryKind::TypedConstants
        case 9:  // MemoryKind::Constants
        case 12: return kConstant;
        default: return kPrivate;
    }
}

/// Answers a question about an argument: its kind of memory, or its type.
CallStatus GetKernelArgInfo(const Kernel* kernel, uint32_t index, uint32_t parameter, uint64_t size,
                            void* value, uint64_t* sizeOut) {
    constexpr uint32_t kAddressQualifier = 0x1196, kTypeName = 0x1198;
    if (!kernel) return InvalidKernel;
    if (index >= kernel->Info().arguments.size()) return InvalidArgIndex;
    const KernelArgInfo& argument = kernel->Info().arguments[index];
    const InfoQuery query{parameter, size, value, sizeOut};
    if (parameter == kAddressQualifier) return query.Answer(AddressQualifierOf(argument.memory));
    if (parameter != kTypeName) return InvalidValue;
    const std::string name = GetKernelArgTypeName(argument);
    return query.AnswerBytes(std::as_bytes(std::span(name.c_str(), name.size() + 1)));
}

/// Answers how many threads a group of the kernel can have, or has to have.
CallStatus GetWorkGroupInfo(const Kernel* kernel, const void* /*device*/, const InfoQuery& query) {
    constexpr uint32_t kMostThreads = 0x11B0, kRequiredSize = 0x11B1;
    if (!kernel) return InvalidKernel;
    if (query.parameter == kMostThreads) return query.Answer(uint64_t{256});
    if (query.parameter != kRequiredSize) return InvalidValue;
    const auto& [x, y, z] = kernel->Info().workGroupSize;
    return query.Answer(std::array<uint64_t, 3>{x, y, z});
}

CallStatus EnqueueKernel(CommandQueue* queue, Kernel* kernel, const NDRange& range, const WaitList& wait) {
    return kernel ? EnqueueNDRangeKernel(*kernel, queue, range, wait) : InvalidKernel;
}

// Of OpenCL's calls that the runtime lacks, `Refuse` returns an error, `AnswerWithNull` null for an object.
constexpr CommandRow kProgramCommands[] = {
    {0x80000, Call<&CreateWithSource>::Run},  // clCreateProgramWithSource
    RowOf<ComputeCreateProgram, &CreateWithBinary>(),
    {0x80002, AnswerWithNull},  // clCreateProgramWithBuiltInKernels
    {ComputeUse::kRetainProgram, Call<&Retain<InvalidProgram>>::Run},
    {ComputeUse::kReleaseProgram, Call<&Release<InvalidProgram>>::Run},
    RowOf<ComputeBuildProgram, &Build>(),
    {0x80006, Call<&Build>::Run},  // clCompileProgram
    {0x80007, AnswerWithNull},     // clLinkProgram
    {0x80008, Refuse},             // clUnloadPlatformCompiler
    RowOf<ComputeProgramInfo, &GetProgramInfo>(),
    {0x8000A, Refuse},  // clGetProgramBuildInfo
    RowOf<ComputeCreateKernel, &CreateKernel>(),
    RowOf<ComputeCreateKernels, &CreateKernelsInProgram>(),
    {ComputeUse::kRetainKernel, Call<&Retain<InvalidKernel>>::Run},
    {ComputeUse::kReleaseKernel, Call<&Release<InvalidKernel>>::Run},
    RowOf<ComputeSetArgument, &SetKernelArg>(),
    RowOf<ComputeKernelInfo, &GetKernelInfo>(),
    RowOf<ComputeArgumentInfo, &GetKernelArgInfo>(),
    RowOf<ComputeGroupInfo, &GetWorkGroupInfo>(),
    RowOf<ComputeRunKernel, &EnqueueKernel>(),
    {0xE0001, Refuse},  // clEnqueueTask
    {0xE0002, Refuse},  // clEnqueueNativeKernel
};

}  // namespace

constinit const std::span<const CommandRow> kProgramRows = kProgramCommands;

}  // namespace mmd::compute
