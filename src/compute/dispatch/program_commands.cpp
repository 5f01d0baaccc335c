#include <algorithm>
#include <cstring>
#include <string_view>

#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/kernel.h"
#include "compute/nd_range.h"
#include "compute/program.h"

// Programs and kernels.

namespace mmd {
namespace {

using enum ZupStatus;

/// A text without a length ends with a zero; the others may end earlier.
std::string_view TextAt(const char* text, uint64_t length) {
    return length != 0 ? std::string_view(text, strnlen(text, length)) : std::string_view(text);
}

ZupResult<ZupProgram> CreateWithSource(ZupContext* context, uint32_t count, const char* const* texts,
                                       const uint64_t* lengths) {
    if (!texts || count == 0 || std::find(texts, texts + count, nullptr) != texts + count)
        return InvalidValue;
    if (!context) return ZupRef<ZupProgram>{};
    std::string source;
    for (uint32_t i = 0; i < count; ++i) source += TextAt(texts[i], lengths ? lengths[i] : 0);
    const auto bytes = std::as_bytes(std::span(source.c_str(), source.size() + 1));
    return ZupRef<ZupProgram>::Adopt(new ZupProgram(*context, bytes, {.isText = true}));
}

/// Only the first binary counts, since there is one device.
ZupResult<ZupProgram> CreateWithBinary(ZupContext* context, uint32_t /*count*/, const void* /*devices*/,
                                       const uint64_t* lengths, const std::byte* const* binaries,
                                       const void* /*binaryStatus*/) {
    if (!context) return InvalidContext;
    if (!lengths || !binaries || !binaries[0]) return InvalidValue;
    if (lengths[0] == 0) return ZupRef<ZupProgram>{};
    return ZupRef<ZupProgram>::Adopt(new ZupProgram(*context, std::span(binaries[0], lengths[0])));
}

ZupStatus Build(ZupProgram* program) { return program ? program->Build() : InvalidProgram; }

ZupStatus GetProgramInfo(const ZupProgram* program, const ZupInfoQuery& query) {
    return program ? program->GetInfo(query) : InvalidProgram;
}

ZupResult<ZupKernel> CreateKernel(ZupProgram* program, const char* name) {
    if (!program) return InvalidProgram;
    if (!name) return InvalidValue;
    return program->CreateKernel(name);
}

ZupStatus CreateKernelsInProgram(ZupProgram* program, uint32_t room, ZupKernel** kernels,
                                 uint32_t* countOut) {
    if (!program) return InvalidProgram;
    const std::span<const ZupKernelInfo> all = program->Kernels();
    if (countOut) *countOut = static_cast<uint32_t>(all.size());
    if (!kernels) return Success;
    if (room < all.size()) return InvalidValue;
    std::vector<ZupRef<ZupKernel>> made;
    for (const ZupKernelInfo& info : all) made.push_back(program->CreateKernel(info));
    for (ZupRef<ZupKernel>& kernel : made) *kernels++ = kernel.Lend();
    return Success;
}

ZupStatus SetKernelArg(ZupKernel* kernel, uint32_t index, uint64_t size, const void* value) {
    if (!kernel) return InvalidKernel;
    const ZupStatus status = kernel->SetArg(index, size, value);
    kernel->KeepObjects();
    return status;
}

ZupStatus GetKernelInfo(const ZupKernel* kernel, const ZupInfoQuery& query) {
    constexpr uint32_t kArgumentCount = 0x1191;
    if (!kernel) return InvalidKernel;
    if (query.parameter != kArgumentCount) return InvalidValue;
    return query.Answer(static_cast<uint32_t>(kernel->Info().arguments.size()));
}

/// How the kernel language calls the memory that a pointer names.
uint32_t AddressQualifierOf(ZupMemoryKind kind) {
    enum : uint32_t { kGlobal = 0x119B, kLocal, kConstant, kPrivate };
    switch (static_cast<uint32_t>(kind)) {
        case 1:
        case 4:
            return kGlobal;
        case 3:
        case 7:
            return kLocal;
        case 5:
        case 9:
        case 12:
            return kConstant;
        default:
            return kPrivate;
    }
}

ZupStatus GetKernelArgInfo(const ZupKernel* kernel, uint32_t index, uint32_t parameter, uint64_t size,
                           void* value, uint64_t* sizeOut) {
    constexpr uint32_t kAddressQualifier = 0x1196, kTypeName = 0x1198;
    if (!kernel) return InvalidKernel;
    if (index >= kernel->Info().arguments.size()) return InvalidArgIndex;
    const ZupKernelArgInfo& argument = kernel->Info().arguments[index];
    const ZupInfoQuery query{parameter, size, value, sizeOut};
    if (parameter == kAddressQualifier) return query.Answer(AddressQualifierOf(argument.memory));
    if (parameter != kTypeName) return InvalidValue;
    const std::string name = ZupGetKernelArgTypeName(argument);
    return query.AnswerBytes(std::as_bytes(std::span(name.c_str(), name.size() + 1)));
}

ZupStatus GetWorkGroupInfo(const ZupKernel* kernel, const void* /*device*/, const ZupInfoQuery& query) {
    constexpr uint32_t kMostThreads = 0x11B0, kRequiredSize = 0x11B1;
    if (!kernel) return InvalidKernel;
    if (query.parameter == kMostThreads) return query.Answer(uint64_t{256});
    if (query.parameter != kRequiredSize) return InvalidValue;
    const auto& [x, y, z] = kernel->Info().workGroupSize;
    return query.Answer(std::array<uint64_t, 3>{x, y, z});
}

ZupStatus EnqueueKernel(ZupCommandQueue* queue, ZupKernel* kernel, const ZupNDRange& range,
                        const ZupWaitList& wait) {
    return kernel ? ZupEnqueueNDRangeKernel(*kernel, queue, range, wait) : InvalidKernel;
}

constexpr ZupCommandRow kProgramCommands[] = {
    {0x80000, ZupCall<&CreateWithSource>::Run},
    {0x80001, ZupCall<&CreateWithBinary>::Run},
    {0x80002, ZupMakeNothing},
    {0x80003, ZupCall<&ZupRetain<InvalidProgram>>::Run},
    {0x80004, ZupCall<&ZupRelease<InvalidProgram>>::Run},
    {0x80005, ZupCall<&Build>::Run},
    {0x80006, ZupCall<&Build>::Run},
    {0x80007, ZupMakeNothing},
    {0x80008, ZupRefuse},
    {0x80009, ZupCall<&GetProgramInfo>::Run},
    {0x8000A, ZupRefuse},
    {0x90000, ZupCall<&CreateKernel>::Run},
    {0x90001, ZupCall<&CreateKernelsInProgram>::Run},
    {0x90002, ZupCall<&ZupRetain<InvalidKernel>>::Run},
    {0x90003, ZupCall<&ZupRelease<InvalidKernel>>::Run},
    {0x90004, ZupCall<&SetKernelArg>::Run},
    {0x90005, ZupCall<&GetKernelInfo>::Run},
    {0x90006, ZupCall<&GetKernelArgInfo>::Run},
    {0x90007, ZupCall<&GetWorkGroupInfo>::Run},
    {0xE0000, ZupCall<&EnqueueKernel>::Run},
    {0xE0001, ZupRefuse},
    {0xE0002, ZupRefuse},
};

}  // namespace

constinit const std::span<const ZupCommandRow> kZupProgramCommands = kProgramCommands;

}  // namespace mmd
