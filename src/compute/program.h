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

struct KernelArgInfo {
    std::string name{};
    ArgType type{};
    uint32_t access = 0;  ///< 2 for an image that is read, 3 for one that is written
    uint32_t width = 0;   ///< values in a vector
    uint32_t resource = 0;
    uint32_t constantBuffer = 0;
    uint32_t offset = 0;  ///< in the argument block
    MemoryKind memory{};
    uint32_t buffer = 0;  ///< slot of what a pointer names
    uint32_t alignment = 0;
    bool isVolatile = false;
    bool isRestrict = false;
    bool isPointer = false;
};

struct SamplerInfo {
    uint32_t index = 0;
    bool isArgument = false;  ///< the launcher passes it under this name
    bool isConstant = false;  ///< it always has this value
    uint32_t value = 0;
    std::string name{};
};

/// A kernel as its container describes it.
struct KernelInfo {
    std::string name{};
    uint32_t localBytes = 0;
    uint32_t privateBytes = 0;
    bool hasWorkGroupSize = false;
    std::array<uint32_t, 3> workGroupSize{};
    std::vector<KernelArgInfo> arguments{};
    std::vector<SamplerInfo> samplers{};
    uint32_t dataSlot = 0;                     ///< of the program's data
    bool sharesBuffer = false;                 ///< arguments name the same slot, which then covers all memory
    std::optional<ComputeProgramCode> code{};  ///< empty when there is none that the GPU can run
};

/// Data that all kernels of a program read.
struct DataSegment {
    enum class Binding : uint32_t { None = 0, Constants = 1, Buffer = 2 };

    Binding binding{};
    uint32_t slot = 0;  ///< of constants
    std::vector<std::byte> bytes;
};

/// What a container holds.
struct ProgramBinary {
    std::vector<KernelInfo> kernels;
    DataSegment data;
};

/// Reads a container. Contents that contradict each other answer a failed build.
CallStatus ReadContainer(std::span<const std::byte> container, ProgramBinary& binary);

/// The name of an argument's type in the kernel language.
std::string GetKernelArgTypeName(const KernelArgInfo& argument);

struct ProgramOptions {
    bool isText = false;      ///< of the kernel language; it can't be built
    bool isContexts = false;  ///< belongs to the context itself, which it therefore doesn't keep
};

/// A container with its kernels, which exist once it is built.
class Program final : public Object {
public:
    Program(Context& context, std::span<const std::byte> source, const ProgramOptions& options = {});

    Context& GetContext() const { return context_; }
    /// Kernels that were made before keep what they have.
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
    size_t builtBytes_ = 0;  ///< of the source, read by the last build
    std::shared_ptr<const ProgramBinary> binary_;
};

}  // namespace mmd::compute
