/*
 * Turns a container of kernels into kernel objects and answers questions about the program. The
 * constructor only copies the source; `Build` parses that copy into a new `ProgramBinary`, which
 * `Kernels`, both `CreateKernel` methods and the kernel queries then use. Until a build succeeds,
 * `Kernels` is empty, so lookups by name fail and the kernel count is 0. A type name for an
 * argument is put together from a table and the argument's sizes, without a program.
 */
#include "compute/program.h"

#include <algorithm>
#include <cstring>

#include "compute/kernel.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"

namespace mmd::compute {
namespace {

struct TypeName {
    std::string_view name;
    uint32_t bytes = 0;  // of an element that a pointer may point to; 0 if it can't
};

/// By the type's code in containers.
constexpr std::array<TypeName, 23> kTypes{{{},
                                           {"bool", 1},
                                           {"char", 1},
                                           {"short", 2},
                                           {"int", 4},
                                           {"long", 8},
                                           {"uchar", 1},
                                           {"ushort", 2},
                                           {"uint", 4},
                                           {"ulong", 8},
                                           {"float", 4},
                                           {"double", 8},
                                           {"struct"},
                                           {"union"},
                                           {"event"},
                                           {"opaque"},
                                           {"image1d_t"},
                                           {"image1d_array_t"},
                                           {"image1d_buffer_t"},
                                           {"image2d_t"},
                                           {"image2d_array_t"},
                                           {"image3d_t"},
                                           {"sampler_t"}}};

/// The names of all kernels, with semicolons between them.
std::string JoinNames(std::span<const KernelInfo> kernels) {
    std::string names;
    for (const KernelInfo& kernel : kernels) {
        if (!names.empty()) names += ';';
        names += kernel.name;
    }
    return names;
}

}  // namespace

/// The length of a vector follows the name. For a pointer to vectors, it comes from `elementBytes`.
std::string GetKernelArgTypeName(const KernelArgInfo& argument) {
    // A code beyond the table gets an empty name instead of reading past its end.
    const auto code = static_cast<size_t>(argument.type);
    const TypeName type = code < kTypes.size() ? kTypes[code] : TypeName{};
    std::string name(type.name);
    if (!argument.isPointer) return argument.width > 1 ? name.append(std::to_string(argument.width)) : name;
    // Types without a size have 0 here, which must not become a divisor; they get a plain "*". For
    // a float pointer, 16 bytes per element give 16 / 4 = 4 and "float4*", while 4 bytes give 1
    // and "float*".
    const uint32_t elements = type.bytes != 0 ? argument.elementBytes / type.bytes : 0;
    if (elements > 1) name.append(std::to_string(elements));
    return name.append("*");
}

// A program that its context owns has no parent, so it adds no use to the context. `context_` is
// set in both cases, but without the parent link nothing here keeps the context alive.
Program::Program(Context& context, std::span<const std::byte> source, const ProgramOptions& options)
    : Object(options.isOwnedByContext ? nullptr : &context),
      context_(context),
      source_(source.begin(), source.end()),
      isText_(options.isText) {}

/// Reads the whole dwords of the container. Applications can read these back, even if the container is
/// damaged, but not if the data is no container (`CompileProgramFailure`).
CallStatus Program::Build() {
    // The old result goes first, so a failed build leaves no kernels of an earlier one behind.
    binary_.reset();
    builtBytes_ = 0;
    if (isText_) return CallStatus::CompileProgramFailure;
    // Rounds down to a multiple of 4: of 4103 bytes, 4100 are read.
    const size_t wholeDwords = source_.size() / 4 * 4;
    const auto binary = std::make_shared<ProgramBinary>();
    const CallStatus status = ReadContainer(std::span(source_).first(wholeDwords), *binary);
    // A damaged container counts here too, so `builtBytes_` can be above 0 while there are no
    // kernels. `binary_` is set only on success, so a half-read result never shows.
    if (status != CallStatus::CompileProgramFailure) builtBytes_ = wholeDwords;
    if (status == CallStatus::Success) binary_ = binary;
    return status;
}

// The span points into `binary_`, so don't keep it across a `Build`, which lets go of that binary.
std::span<const KernelInfo> Program::Kernels() const {
    if (!binary_) return {};
    return binary_->kernels;
}

Result<Kernel> Program::CreateKernel(std::string_view name) {
    const auto kernels = Kernels();
    // The name must match exactly. If several kernels share it, the first one is taken.
    const auto info = std::ranges::find(kernels, name, &KernelInfo::name);
    if (info == kernels.end()) return CallStatus::InvalidKernelName;
    return CreateKernel(*info);
}

/// Makes a kernel, and looks for its number in the device's kernel library.
Ref<Kernel> Program::CreateKernel(const KernelInfo& info) {
    // `Adopt` takes over the use that a new object starts with; `Share` would add a second one
    // that nobody releases.
    auto kernel = Ref<Kernel>::Adopt(new Kernel(*this, binary_, info));
    kernel->libraryId = static_cast<uint32_t>(KernelsOf(context_.HostDevice()).NameOf(info.name));
    return kernel;
}

CallStatus Program::GetInfo(const InfoQuery& query) const {
    constexpr uint32_t kReferenceCount = 0x1160, kContext = 0x1161, kDeviceCount = 0x1162, kDevices = 0x1163,
                       kSource = 0x1164, kBinarySizes = 0x1165, kBinaries = 0x1166, kKernelCount = 0x1167,
                       kKernelNames = 0x1168;
    // The parameter numbers are those of OpenCL's program queries.
    switch (query.parameter) {
        case kReferenceCount: return query.Answer(GetRefCount());
        case kContext: return query.Answer(&context_);
        case kDeviceCount: return query.Answer(uint32_t{1});
        case kDevices:
            if (query.value) return CallStatus::InvalidValue;  // only the answer's size is told
            return query.Answer(uint64_t{});
        case kSource:
            if (source_.empty()) return CallStatus::InvalidValue;
            return query.AnswerBytes(source_);
        case kBinarySizes: return query.Answer(uint64_t{builtBytes_});
        case kBinaries: {  // the value points to a list with an address for the only device's binary
            if (query.value && query.size < sizeof(void*)) return CallStatus::InvalidValue;
            void* place = nullptr;
            if (query.value) std::memcpy(&place, query.value, sizeof(place));
            // The query has no size for `place`, so the caller must provide as many bytes as
            // `kBinarySizes` reports. A null `place` skips the copy and still succeeds.
            if (place && builtBytes_ != 0) std::memcpy(place, source_.data(), builtBytes_);
            if (query.sizeOut) *query.sizeOut = sizeof(place);
            return CallStatus::Success;
        }
        case kKernelCount: return query.Answer(uint64_t{Kernels().size()});
        case kKernelNames: {
            const std::string names = JoinNames(Kernels());
            if (Kernels().empty()) return CallStatus::InvalidValue;
            // The size includes the terminating zero: "a;b" is answered with 4 bytes.
            return query.AnswerBytes(std::as_bytes(std::span(names.c_str(), names.size() + 1)));
        }
        default: return CallStatus::InvalidValue;
    }
}

}  // namespace mmd::compute
