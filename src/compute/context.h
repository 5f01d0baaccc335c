#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>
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

/// Everything that works together on one GPU. Each dispatch reads its constants from blocks of GPU memory
/// that the context keeps. One thread at a time records dispatches.
class Context final : public Object {
public:
    /// Who has the context. The device's kernel library keeps the built-in kernels of its own one, too.
    enum class Owner : uint8_t { Application, KernelLibrary };
    static Result<Context> Create(Device& device, Owner owner = Owner::Application);

    GpuDevice& HostDevice() const { return device_.HostDevice(); }

    /// Those that work on a copy of a surface: one for each surface, whoever shows it. Only under the
    /// graphics lock.
    std::vector<MemObject*>& Copies() { return copies_; }

    /// One of those that the runtime itself copies and fills with. Null on GPUs that don't have them. Whoever
    /// sets their arguments holds the lock until the command has a copy.
    Ref<Kernel> GetBuiltInKernel(KernelName kernel);
    platform::Mutex& BuiltInLock() { return builtInLock_; }

    // Constants of dispatches. Room for all of a dispatch's constants is made before its commands begin,
    // since that may send those before it.

    static constexpr uint32_t kConstantAlignment = 256;

    /// `bytes` counts whole units of the alignment. False without memory for them.
    bool ReserveConstants(uint32_t bytes);
    /// Returns their place in the plane.
    uint32_t StoreConstants(std::span<const std::byte> data);
    const HwSurface& ConstantPlane() const { return *blocks_.back()->MainPlane(); }

private:
    Context(Device& device, Owner owner);
    ~Context() override;

    static constexpr uint32_t kSlots = 2048;  ///< per block, of `kConstantAlignment` bytes
    static constexpr size_t kBuiltInKernels = 10;

    bool AddBlock();
    /// Goes on in the oldest block, or in a new one while the GPU still reads that.
    bool TakeBlock();

    Device& device_;
    const Owner owner_;
    std::vector<MemObject*> copies_;
    platform::Mutex builtInLock_;
    Ref<Program> builtInProgram_;
    std::array<Ref<Kernel>, kBuiltInKernels> builtInKernels_;
    std::vector<OwnedSurface> blocks_;  ///< of constants; the present one is the last, and locked
    uint32_t nextSlot_ = 0;
};

}  // namespace mmd::compute
