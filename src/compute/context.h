#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "compute/device.h"
#include "gpu/video_surface.h"

namespace mmd {

class ZupKernel;
class ZupMemObject;
class ZupProgram;

/// The kernels that the runtime itself copies and fills with.
enum class ZupBuiltIn : uint32_t {
    CopyImage,
    CopyBuffer,
    CopyBufferRect,
    CopyBufferRectToBuffer,
    CopyBufferToBufferRect,
    FillImageFloat,
    FillImageInt,
    FillImageUint,
    FillBufferUchar,
    FillBufferUint,
};

/// Everything that works together on one GPU. Each dispatch reads its constants from a ring in GPU memory
/// that the context keeps. One thread at a time records dispatches.
class ZupContext final : public ZupObject {
public:
    /// Who has the context. The device's kernel library keeps the built-in kernels of its own one, too.
    enum class Owner : uint8_t { Application, KernelLibrary };
    static ZupResult<ZupContext> Create(ZupDevice& device, Owner owner = Owner::Application);

    ZupDevice& Device() const { return device_; }
    MmdDeviceBase& HostDevice() const { return device_.HostDevice(); }
    platform::Mutex& RecordingLock() const { return device_.RecordingLock(); }

    /// Those that work on a copy of a surface: one for each surface, whoever shows it. Only under the
    /// recording lock.
    std::vector<ZupMemObject*>& Copies() { return copies_; }

    /// Null on GPUs that don't have them. Whoever sets their arguments holds the lock until the command has a
    /// copy.
    ZupRef<ZupKernel> GetBuiltInKernel(ZupBuiltIn kernel);
    platform::Mutex& BuiltInLock() { return builtInLock_; }

    // Constants of dispatches. Room for all of a dispatch's constants is made before its commands begin,
    // since it may have to wait for the GPU.

    static constexpr uint32_t kConstantAlignment = 256;

    /// `bytes` counts whole units of the alignment. False when the GPU doesn't give the memory back.
    bool ReserveConstants(uint32_t bytes);
    /// Returns their place in the plane.
    uint32_t StoreConstants(std::span<const std::byte> data);
    const HwSurface& ConstantPlane() const { return *ring_->MainPlane(); }
    /// The commands that read what was stored are complete.
    void EndDispatch();
    /// Sends all dispatches and returns when the GPU has run them.
    bool WaitForDispatches();

private:
    ZupContext(ZupDevice& device, Owner owner);
    ~ZupContext() override;

    static constexpr uint32_t kSlots = 2048;  ///< of the ring, each as long as the alignment

    bool CreateRing();

    ZupDevice& device_;
    const Owner owner_;
    std::vector<ZupMemObject*> copies_;
    platform::Mutex builtInLock_;
    ZupRef<ZupProgram> builtInProgram_;
    std::array<ZupRef<ZupKernel>, 10> builtInKernels_;
    OwnedSurface ring_;                      ///< locked all the time
    std::array<uint64_t, kSlots> stamps_{};  ///< the batch of GPU commands that reads each slot
    bool hasUnstamped_ = false;              ///< there are dispatches that nobody can wait for one by one
    uint32_t nextSlot_ = 0;
    uint32_t firstOfDispatch_ = 0;
};

}  // namespace mmd
