#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "compute/mem_object.h"
#include "compute/program.h"
#include "gpu/hw_surface.h"

namespace mmd {

/// What a dispatch binds for a kernel's arguments. The objects themselves aren't kept: whoever sets an
/// argument has them until the kernel is enqueued, and the command from there on.
struct ZupBindings {
    struct Image {
        ZupMemObject* object = nullptr;
        const HwSurface* plane = nullptr;
        uint32_t slot = 0;
        ImageBinding binding{};
    };
    struct Buffer {
        ZupMemObject* object = nullptr;  ///< null when the data are the kernel's own
        const HwSurface* plane = nullptr;
        std::vector<std::byte> data{};
        uint32_t slot = 0;
        uint32_t alignment = 0;
        uint32_t elements = 0;  ///< of that size
        ZupMemoryKind memory{};
    };
    struct Sampler {
        uint32_t slot = 0;
        uint32_t addressMode = 2;
        uint32_t filter = 0;
    };

    std::vector<Image> images;
    std::vector<Buffer> buffers;
    std::vector<Sampler> samplers;
    std::array<std::byte, 1024> values{};  ///< the argument block
    uint32_t valueBytes = 0;               ///< used of it
    uint32_t localBytes = 0;               ///< that each group of threads shares

    /// A use of each object.
    std::vector<ZupRef<ZupMemObject>> ShareObjects() const;
};

/// A kernel of a program together with its arguments. One thread at a time sets them and enqueues it.
class ZupKernel final : public ZupObject {
public:
    /// `info` is one of the binary's kernels.
    ZupKernel(ZupProgram& program, std::shared_ptr<const ZupProgramBinary> binary, const ZupKernelInfo& info);

    ZupContext& Context() const { return context_; }
    const ZupKernelInfo& Info() const { return info_; }
    const ZupDataSegment& Data() const { return binary_->data; }

    /// `value` points to the value or, for an object, to its address. Of local memory only the size counts.
    ZupStatus SetArg(uint32_t index, uint64_t size, const void* value);
    template <typename T>
    ZupStatus SetArg(uint32_t index, const T& value) {
        return SetArg(index, sizeof(T), &value);
    }
    /// One plane of an object, with the format and size that `plane` tells.
    ZupStatus SetArgPlaneImage(uint32_t index, ZupMemObject* object, const ZupImagePlane& plane);
    /// A copy of the bytes becomes what the argument points to.
    ZupStatus SetArgData(uint32_t index, std::span<const std::byte> bytes);
    /// Applications may release what they have set.
    void KeepObjects() { objects_ = bindings_.ShareObjects(); }
    bool AreArgsSet() const;
    const ZupBindings& Bindings() const { return bindings_; }

    /// By which tools know it: that of the device's own library. Kernels from elsewhere have it by their
    /// name; 0 for a name that the library doesn't know.
    uint32_t libraryId = 0;
    // What the first dispatch brings into GPU memory.
    OwnedSurface code;
    OwnedSurface data;

private:
    struct Slot {
        bool isSet = false;
        uint32_t binding = 0;  ///< index among the bindings of its kind
        uint64_t size = 0;     ///< given with the last setting
    };

    ~ZupKernel() override = default;

    /// False, and nothing written, when the value would reach behind the block.
    bool WriteValue(uint32_t offset, std::span<const std::byte> value);
    ZupStatus SetMemObject(uint32_t index, const void* value);
    ZupStatus SetSampler(uint32_t index, const void* value);
    ZupStatus SetLocalMemory(uint32_t index);
    ZupStatus SetValue(uint32_t index, uint64_t size, const void* value);
    /// The binding that the argument keeps from its first setting on.
    template <typename T>
    T& TakeBinding(uint32_t index, std::vector<T>& bindings);

    ZupContext& context_;
    const std::shared_ptr<const ZupProgramBinary> binary_;
    const ZupKernelInfo& info_;
    std::vector<Slot> slots_;  ///< by argument
    ZupBindings bindings_;
    std::vector<ZupRef<ZupMemObject>> objects_;
};

}  // namespace mmd
