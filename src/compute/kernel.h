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

namespace mmd::compute {

/// What a dispatch binds for a kernel's arguments. The objects themselves aren't kept: whoever sets an
/// argument has them until the kernel is enqueued, and the command from there on.
struct Bindings {
    struct Image {
        MemObject* object = nullptr;  ///< null for a plane of the library's own
        const HwSurface* plane = nullptr;
        uint32_t slot = 0;
        ImageBinding binding{};
    };
    struct Buffer {
        MemObject* object = nullptr;  ///< the same, and for data that the kernel keeps
        const HwSurface* plane = nullptr;
        std::vector<std::byte> data{};
        uint32_t slot = 0;
        uint32_t alignment = 0;
        uint32_t elements = 0;  ///< of that size
        uint32_t start = 0;     ///< in the plane, in bytes
        MemoryKind memory{};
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
    std::vector<Ref<MemObject>> ShareObjects() const;
};

/// A kernel of a program together with its arguments. One thread at a time sets them and enqueues it.
class Kernel final : public Object {
public:
    /// `info` is one of the binary's kernels.
    Kernel(Program& program, std::shared_ptr<const ProgramBinary> binary, const KernelInfo& info);

    Context& GetContext() const { return context_; }
    const KernelInfo& Info() const { return info_; }
    const DataSegment& Data() const { return binary_->data; }

    /// `value` points to the value or, for an object, to its address. Of local memory only the size counts.
    CallStatus SetArg(uint32_t index, uint64_t size, const void* value);
    template <typename T>
    CallStatus SetArg(uint32_t index, const T& value) {
        return SetArg(index, sizeof(T), &value);
    }
    /// One plane of an object, with the format and size that `plane` tells.
    CallStatus SetArgPlaneImage(uint32_t index, MemObject* object, const ImagePlane& plane);
    /// The library's own planes need no object: they stay until the kernel is enqueued.
    CallStatus SetArgPlaneImage(uint32_t index, const ImagePlane& plane) {
        return SetArgPlaneImage(index, nullptr, plane);
    }
    /// From so many bytes on.
    CallStatus SetArgPlaneBuffer(uint32_t index, const HwSurface& plane, uint32_t start = 0);
    /// A copy of the bytes becomes what the argument points to.
    CallStatus SetArgData(uint32_t index, std::span<const std::byte> bytes);
    /// Applications may release what they have set for an argument.
    void KeepObject(uint32_t index);
    bool AreArgsSet() const;
    const Bindings& GetBindings() const { return bindings_; }

    /// By which tools know it: that of the device's own library. Kernels from elsewhere have it by their
    /// name; 0 for a name that the library doesn't know.
    uint32_t libraryId = 0;
    // What the first dispatch brings into GPU memory.
    OwnedSurface code;
    OwnedSurface data;
    /// Of the dispatch that is being recorded, as the program finds them.
    std::vector<const HwSurface*> images;

private:
    struct Slot {
        bool isSet = false;
        uint32_t binding = 0;  ///< index among the bindings of its kind
        uint64_t size = 0;     ///< given with the last setting
    };

    ~Kernel() override = default;

    /// False, and nothing written, when the value would reach behind the block.
    bool WriteValue(uint32_t offset, std::span<const std::byte> value);
    CallStatus SetMemObject(uint32_t index, const void* value);
    CallStatus SetBuffer(uint32_t index, MemObject* object, const HwSurface* plane, uint64_t bytes,
                         uint32_t start = 0);
    CallStatus SetSampler(uint32_t index, const void* value);
    CallStatus SetLocalMemory(uint32_t index);
    CallStatus SetValue(uint32_t index, uint64_t size, const void* value);
    /// The binding that the argument keeps from its first setting on.
    template <typename T>
    T& TakeBinding(uint32_t index, std::vector<T>& bindings);

    Context& context_;
    const std::shared_ptr<const ProgramBinary> binary_;
    const KernelInfo& info_;
    std::vector<Slot> slots_;  ///< by argument
    Bindings bindings_;
    std::vector<Ref<MemObject>> objects_;  ///< by argument
};

}  // namespace mmd::compute
