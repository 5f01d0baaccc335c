#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "compute/context.h"
#include "compute/info_query.h"
#include "kernels/shader/compute_program.h"
#include "mmd/compute_container.h"

namespace mmd::compute {

class Kernel;

using MemoryKind = ComputeArgumentMemory;
using ArgType = ComputeArgumentType;

/// An argument of a kernel, as its container describes it.
struct KernelArgInfo {
    std::string name{};
    ArgType type{};
    enum Access : uint32_t { kReads = 2, kWrites = 3 };
    uint32_t access = 0;          ///< of an image: an `Access`
    uint32_t width = 0;           ///< values in a vector; bytes of a structure
    uint32_t resource = 0;        ///< slot of an image or a sampler
    uint32_t constantBuffer = 0;  ///< the constants that hold the argument block
    uint32_t offset = 0;          ///< in the argument block, which has the values of all arguments
    MemoryKind memory{};
    uint32_t bufferSlot = 0;    ///< of the memory that a pointer points to
    uint32_t elementBytes = 0;  ///< of what a pointer points to
    bool isVolatile = false;
    bool isRestrict = false;
    bool isPointer = false;
};

/// A sampler of a kernel: how it reads images.
struct SamplerInfo {
    uint32_t index = 0;
    bool isArgument = false;  ///< the launcher passes it as the argument with this name
    bool isConstant = false;  ///< the kernel always uses `value`
    uint32_t value = 0;
    std::string name{};
};

/// A kernel, as its container describes it.
struct KernelInfo {
    std::string name{};
    uint32_t localBytes = 0;    ///< memory that each group of threads shares
    uint32_t privateBytes = 0;  ///< memory that each thread has for itself
    bool hasWorkGroupSize = false;
    std::array<uint32_t, 3> workGroupSize{};
    std::vector<KernelArgInfo> arguments{};
    std::vector<SamplerInfo> samplers{};
    uint32_t dataSlot = 0;       ///< slot of the program's data, if that is bound as a buffer
    bool hasSharedSlot = false;  ///< pointers share a slot, so kernels get them all as GPU addresses
    std::optional<ComputeProgramCode> code{};  ///< empty if the GPU can't run it
};

/// Data that all kernels of a program read: as constants, or as a buffer.
struct DataSegment {
    enum class Binding : uint32_t { None = 0, Constants = 1, Buffer = 2 };

    Binding binding{};
    uint32_t slot = 0;  ///< if it is constants
    std::vector<std::byte> bytes;
};

/// The contents of a container.
struct ProgramBinary {
    std::vector<KernelInfo> kernels;
    DataSegment data;
};

/// Reads a container of kernels. Returns `CompileProgramFailure` if `container` is something else, and
/// `BuildProgramFailure` if its contents are damaged or contradict each other.
CallStatus ReadContainer(std::span<const std::byte> container, ProgramBinary& binary);

/// The name of the argument's type in the kernel language, such as "float4*".
std::string GetKernelArgTypeName(const KernelArgInfo& argument);

/// What is special about a program.
struct ProgramOptions {
    bool isText = false;            ///< source text in the kernel language, which can't be built here
    bool isOwnedByContext = false;  ///< so it mustn't keep the context, or neither would ever end
};

/// A container with kernels, which exist once it is built.
class Program final : public Object {
public:
    Program(Context& context, std::span<const std::byte> source, const ProgramOptions& options = {});

    Context& GetContext() const { return context_; }
    /// Reads the container. Kernels that were made before keep what they have.
    CallStatus Build();

    std::span<const KernelInfo> Kernels() const;
    Result<Kernel> CreateKernel(std::string_view name);
    Ref<Kernel> CreateKernel(const KernelInfo& info);
    CallStatus GetInfo(const InfoQuery& query) const;

private:
    ~Program() override = default;

    Context& context_;
    const std::vector<std::byte> source_;
    const bool isText_;
    size_t builtBytes_ = 0;  ///< of the source that the last build has read
    std::shared_ptr<const ProgramBinary> binary_;
};

}  // namespace mmd::compute
