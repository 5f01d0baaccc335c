#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <source_location>
#include <span>
#include <string_view>
#include <type_traits>

#include "compute/image_format.h"
#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "kernels/library/kernel_library.h"
#include "platform/sync.h"
#include "programs/kernels/kernel_name.h"
#include "services/status.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/linear_planes.h"

namespace mmd {

/// Runs a kernel of the device's `KernelLibrary` once. The arguments are added in the kernel's own order
/// (`programs/kernels/` declares them). If one of them can't be set, `Run` fails:
///
///     KernelLaunch(device, KernelName::CopyRect).Image(from).Image(to).Set(left, top).Run(width, height);
class KernelLaunch {
public:
    KernelLaunch(GpuDevice& device, KernelName kernel);

    /// From now on, an image of a field's plane has the lines of that field only. Without this call it has
    /// all lines of the frame, for kernels that choose the field's lines by an argument of their own.
    KernelLaunch& BindsFieldsOnly() {
        bindsFieldsOnly_ = true;
        return *this;
    }
    /// Adds an image whose elements the kernel gets as these channels. `size`: where it ends, in elements.
    KernelLaunch& Image(const HwSurface& plane, compute::ChannelOrder order, compute::ChannelType type,
                        const TextureSize& size = {});
    /// The same with channels of as many bits as the plane's format has.
    KernelLaunch& Image(const HwSurface& plane, compute::ChannelOrder order, const TextureSize& size = {});
    KernelLaunch& Image(const HwSurface& plane);  ///< with the plane's own channels
    /// Adds an image whose samples the kernel gets as integers, such as 0 to 255 instead of 0 to 1.
    KernelLaunch& IntegerImage(const HwSurface& plane, compute::ChannelOrder order,
                               const TextureSize& size = {});
    /// Adds a plane of the frame as a buffer that begins `start` bytes after the plane.
    KernelLaunch& Buffer(const HwSurface& plane, uint32_t start = 0);
    /// Adds a buffer with a copy of these values, which the kernel only reads.
    KernelLaunch& Data(std::span<const float> values);
    KernelLaunch& Local(uint32_t bytes);  ///< memory that the work items of a group share
    /// Adds arguments that are numbers, or arrays of them.
    template <typename... Values>
    requires(sizeof...(Values) > 0 &&
             (std::is_trivially_copyable_v<Values> && ...)) KernelLaunch& Set(const Values&... values) {
        (SetValue(&values, sizeof(values)), ...);
        return *this;
    }
    std::string_view Next() const;  ///< the name of the next argument; empty after the last one

    using Size = std::array<uint64_t, 3>;
    /// Runs at least `width` by `height` work items: as many whole groups of `group` by `group` as cover
    /// them. If `group` is 0, the runtime chooses the groups. With 3 `dimensions`, the third has a size of 1.
    /// Returns `NotSupported` only if the GPU lacks the kernel. Logs other failures with `place`.
    Status Run(uint64_t width, uint64_t height, uint32_t group = 0, uint32_t dimensions = 3,
               const std::source_location& place = std::source_location::current());
    /// Runs `size` work items from `offset` on, in groups of `group`. A third size of 0 means two dimensions.
    Status Run(const Size& size, const Size& group, const Size& offset = {},
               const std::source_location& place = std::source_location::current());

private:
    const HwSurface* Find(const HwSurface& plane, HwFormat format);
    void SetValue(const void* value, size_t bytes);
    void NoteFailure(compute::CallStatus status);
    Status Enqueue(uint32_t dimensions, const Size& size, const Size* group, const Size& offset,
                   const std::source_location& place);

    GpuDevice& device_;
    /// The graphics lock, held from the first argument to the start, as all threads share the kernels.
    std::unique_lock<platform::Mutex> lock_;
    ComputeObjects objects_;                ///< the kernel; null if it can't run
    std::optional<LinearPlanes> linear_{};  ///< copies of planes whose tiles the kernel can't address
    uint32_t next_ = 0;                     ///< number of the next argument
    bool bindsFieldsOnly_ = false;
    bool hasKernel_;  ///< the GPU has the kernel, even if there was no memory for it
    bool isReady_;    ///< the kernel can run, and all arguments so far are set
};

/// Where kernels that convert between colour models read and write, as their arguments say it: horizontally
/// and vertically, with positions in the source as a share of its `width` and `height`.
struct ConverterPosition {
    std::array<int32_t, 2> to{};     ///< the first pixel of the target
    std::array<float, 2> start{};    ///< the centre of the first pixel of the source
    std::array<float, 2> chroma{};   ///< the centre of its first chroma sample, which covers 2x2 pixels
    std::array<float, 2> step{};     ///< in the source, from one pixel of the target to the next
    std::array<uint64_t, 2> size{};  ///< of the target rectangle, in pixels

    ConverterPosition(const SurfaceRect& target, const SurfaceRect& source, uint32_t width, uint32_t height);
};

}  // namespace mmd
