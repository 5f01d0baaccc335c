#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "compute/device.h"
#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "platform/sync.h"

namespace mmd::compute {

class Kernel;
class MemObject;
class Program;

/// The objects of an application that work together on one GPU, and blocks of GPU memory for constants, of
/// which each dispatch (run of a kernel) takes a part. One thread at a time records dispatches.
class Context final : public Object {
public:
    /// An application, or the device's kernel library: its kernels need a context to run in, too.
    enum class Owner : uint8_t { Application, KernelLibrary };
    static Result<Context> Create(Device& device, Owner owner = Owner::Application);

    GpuDevice& HostDevice() const { return device_.HostDevice(); }

    /// Memory objects that work on a linear copy of a tiled surface (sharing.cpp), until they end.
    /// Applications that share the surface again find their object here, as there is one copy. Only under the
    /// graphics lock.
    std::vector<MemObject*>& Copies() { return copies_; }

    /// One of the kernels with which the runtime itself copies and fills. Null on GPUs that lack it. The
    /// caller holds BuiltInLock from setting its arguments until its command has a copy of them.
    Ref<Kernel> GetBuiltInKernel(KernelName kernel);
    platform::Mutex& BuiltInLock() { return builtInLock_; }

    // Constants of dispatches, reserved before a dispatch's commands begin, as this may submit earlier ones.

    static constexpr uint32_t kConstantAlignment = 256;

    /// Makes room for `bytes`, in whole units of the alignment. Returns false without memory.
    bool ReserveConstants(uint32_t bytes);
    /// Stores constants in the reserved room, and returns their offset in ConstantPlane.
    uint32_t StoreConstants(std::span<const std::byte> data);
    const HwSurface& ConstantPlane() const { return *blocks_.back()->MainPlane(); }

private:
    Context(Device& device, Owner owner);
    ~Context() override;

    static constexpr uint32_t kSlots = 2048;  ///< units of `kConstantAlignment` bytes in a block
    static constexpr size_t kBuiltInKernels = 10;

    bool AddBlock();
    bool TakeBlock();

    Device& device_;
    const Owner owner_;
    std::vector<MemObject*> copies_;
    platform::Mutex builtInLock_;
    Ref<Program> builtInProgram_;
    std::array<Ref<Kernel>, kBuiltInKernels> builtInKernels_;
    /// Blocks of constants, oldest first. The last one is in use, and locked unless `TakeBlock` has failed.
    std::vector<OwnedSurface> blocks_;
    uint32_t nextSlot_ = 0;
};

}  // namespace mmd::compute
