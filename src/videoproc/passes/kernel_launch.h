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

/// One run of a kernel of the device's library. Its arguments are given in the kernel's order; if one of them
/// doesn't fit, it doesn't run:
///
///     KernelLaunch(device, KernelName::CopyRect).Image(from).Image(to).Set(left, top).Run(width, height);
class KernelLaunch {
public:
    KernelLaunch(GpuDevice& device, KernelName kernel);

    /// Kernels that aren't told which lines to take get images of those of a field alone.
    KernelLaunch& SeesFields() {
        seesFields_ = true;
        return *this;
    }
    /// The frame's plane, also for that of a field. With a size it ends earlier.
    KernelLaunch& Image(const HwSurface& plane, compute::ChannelOrder order, compute::ChannelType type,
                        const TextureSize& size = {});
    /// As many bits for each channel as the plane has.
    KernelLaunch& Image(const HwSurface& plane, compute::ChannelOrder order, const TextureSize& size = {});
    /// With the plane's own channels.
    KernelLaunch& Image(const HwSurface& plane);
    /// The same for kernels that read or write the numbers as they lie in memory, not parts of the largest
    /// one.
    KernelLaunch& Codes(const HwSurface& plane, compute::ChannelOrder order, const TextureSize& size = {});
    /// A plane as memory, from so many bytes on.
    KernelLaunch& Buffer(const HwSurface& plane, uint32_t start = 0);
    /// Numbers that go with the command, for a kernel that reads them only.
    KernelLaunch& Data(std::span<const float> values);
    /// Memory that a group shares.
    KernelLaunch& Local(uint32_t bytes);
    /// Numbers, and vectors of them.
    template <typename... Values>
    requires(sizeof...(Values) > 0 &&
             (std::is_trivially_copyable_v<Values> && ...)) KernelLaunch& Set(const Values&... values) {
        (SetValue(&values, sizeof(values)), ...);
        return *this;
    }
    /// The name of the argument whose turn it is; empty behind the last one.
    std::string_view Next() const;

    using Size = std::array<uint64_t, 3>;
    /// Whole groups of `group` by `group` items that cover the area; 0 leaves their size to the runtime.
    /// `NotSupported` only for a kernel that the GPU doesn't have. The log tells of other failures by the
    /// caller's place.
    Status Run(uint64_t width, uint64_t height, uint32_t group = 0, uint32_t dimensions = 3,
               const std::source_location& place = std::source_location::current());
    /// Without a depth there are two dimensions.
    Status Run(const Size& size, const Size& group, const Size& offset = {},
               const std::source_location& place = std::source_location::current());

private:
    /// The plane as the kernel's next argument can see it; null without memory for that.
    const HwSurface* Find(const HwSurface& plane, HwFormat format);
    void SetValue(const void* value, size_t bytes);
    void Note(compute::CallStatus status);
    Status Enqueue(uint32_t dimensions, const Size& size, const Size* group, const Size& offset,
                   const std::source_location& place);

    GpuDevice& device_;
    std::unique_lock<platform::Mutex> turn_;  ///< other threads give the same kernels other arguments
    ComputeObjects objects_;
    std::optional<LinearPlanes> linear_{};  ///< of planes in tiles
    uint32_t next_ = 0;                     ///< argument
    bool seesFields_ = false;
    bool isThere_;  ///< even if it can't run now
    bool isGood_;
};

/// How kernels that convert find a target's pixels in a source of this size, which they count as 1.
struct ConverterPlace {
    std::array<int32_t, 2> to{};     ///< the first pixel
    std::array<float, 2> start{};    ///< the middle of the first texel
    std::array<float, 2> chroma{};   ///< the same for chroma of half the size
    std::array<float, 2> step{};     ///< from one pixel to the next
    std::array<uint64_t, 2> size{};  ///< pixels

    ConverterPlace(const SurfaceRect& target, const SurfaceRect& source, uint32_t width, uint32_t height);
};

}  // namespace mmd
