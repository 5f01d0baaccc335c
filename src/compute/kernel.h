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

/// What a dispatch (run of a kernel) binds for the kernel's arguments. It doesn't keep the objects: these
/// belong to the caller that sets an argument until the kernel is enqueued, then to the command.
struct Bindings {
    /// A plane that the kernel reads or writes as an image.
    struct Image {
        MemObject* object = nullptr;  ///< null for a plane of the library itself
        const HwSurface* plane = nullptr;
        uint32_t slot = 0;
        ImageBinding binding{};
    };
    /// A pointer's memory: an object, a plane of the library (no object), or data the kernel keeps (neither).
    struct Buffer {
        MemObject* object = nullptr;
        const HwSurface* plane = nullptr;
        std::vector<std::byte> data{};
        uint32_t slot = 0;
        uint32_t elementBytes = 0;
        uint32_t elements = 0;
        uint32_t start = 0;  ///< offset in the plane, in bytes
        MemoryKind memory{};
        bool isOnlyRead = false;  ///< the kernel doesn't write it
    };
    /// Modes of a sampler, as GPU descriptors have them.
    struct Sampler {
        /// What the kernel gets outside an image: `kClampToEdge` the nearest pixel, `kClamp` a border colour.
        enum Addressing : uint32_t { kRepeat = 0, kMirroredRepeat = 1, kClampToEdge = 2, kClamp = 6 };

        uint32_t slot = 0;
        uint32_t addressMode = kClampToEdge;
        uint32_t filter = 0;  ///< 0: the nearest pixel; 1: linear
    };

    std::vector<Image> images;
    std::vector<Buffer> buffers;
    std::vector<Sampler> samplers;
    std::array<std::byte, 1024> values{};  ///< the argument block, with the values of all arguments
    uint32_t valueBytes = 0;               ///< bytes of it that are used
    uint32_t localBytes = 0;               ///< memory that each group of threads shares

    /// Adds a use of each object.
    std::vector<Ref<MemObject>> ShareObjects() const;
};

/// A kernel of a program, with its arguments. One thread at a time sets them and enqueues the kernel. Their
/// values go to an argument block, which the kernel reads; images, buffers and samplers are also bound to
/// slots. A dispatch (nd_range.cpp) passes all of these `Bindings` to the GPU.
class Kernel final : public Object {
public:
    /// `info` is one of the binary's kernels.
    Kernel(Program& program, std::shared_ptr<const ProgramBinary> binary, const KernelInfo& info);

    Context& GetContext() const { return context_; }
    const KernelInfo& Info() const { return info_; }
    const DataSegment& Data() const { return binary_->data; }

    /// `value` points to the value or, for an object, to its address. For local memory, only the size counts.
    CallStatus SetArg(uint32_t index, uint64_t size, const void* value);
    template <typename T>
    CallStatus SetArg(uint32_t index, const T& value) {
        return SetArg(index, sizeof(T), &value);
    }
    /// Sets an image: one plane of an object, in the format and size of `plane`.
    CallStatus SetArgPlaneImage(uint32_t index, MemObject* object, const ImagePlane& plane);
    /// The library's own planes need no object: they stay until the kernel is enqueued.
    CallStatus SetArgPlaneImage(uint32_t index, const ImagePlane& plane) {
        return SetArgPlaneImage(index, nullptr, plane);
    }
    /// Sets a buffer: a plane of the library itself, from byte `start` on.
    CallStatus SetArgPlaneBuffer(uint32_t index, const HwSurface& plane, uint32_t start = 0);
    /// Sets a buffer to a copy of `bytes`.
    CallStatus SetArgData(uint32_t index, std::span<const std::byte> bytes);
    /// Tells that the kernel only reads the buffer that was just set. Containers don't say which are written.
    void NoteOnlyRead(uint32_t index) { bindings_.buffers[slots_[index].binding].isOnlyRead = true; }
    /// Keeps the object of an argument, as applications may release it before they run the kernel.
    void RetainArgument(uint32_t index);
    bool AreArgsSet() const;
    const Bindings& GetBindings() const { return bindings_; }

    /// The kernel's number in the kernel library, by which performance tools name it. An application's kernel
    /// has the number of the library's kernel with the same name, or 0.
    uint32_t libraryId = 0;
    // Dispatches (nd_range.cpp) set these: the kernel's code and its program's data in GPU memory, since the
    // first one, and the images of the one that is being recorded, as the GPU program reads them.
    OwnedSurface code;
    OwnedSurface data;
    std::vector<const HwSurface*> images;

private:
    /// What is known about an argument besides its description.
    struct Slot {
        bool isSet = false;
        uint32_t binding = 0;  ///< index among the bindings of its kind
        uint64_t size = 0;     ///< given with the last setting
    };

    ~Kernel() override = default;

    bool WriteValue(uint32_t offset, std::span<const std::byte> value);
    // `SetArg` calls one of these five, by the argument's type.
    CallStatus SetImage(uint32_t index, const void* value);
    CallStatus SetMemObject(uint32_t index, const void* value);
    CallStatus SetSampler(uint32_t index, const void* value);
    CallStatus SetLocalMemory(uint32_t index);
    CallStatus SetValue(uint32_t index, uint64_t size, const void* value);

    CallStatus SetBuffer(uint32_t index, MemObject* object, const HwSurface* plane, uint64_t bytes,
                         uint32_t start = 0);
    template <typename T>
    T& TakeBinding(uint32_t index, std::vector<T>& bindings);

    Context& context_;
    const std::shared_ptr<const ProgramBinary> binary_;
    const KernelInfo& info_;
    std::vector<Slot> slots_;  ///< by argument
    Bindings bindings_;
    std::vector<Ref<MemObject>> objects_;  ///< by argument: what `RetainArgument` keeps
};

}  // namespace mmd::compute
