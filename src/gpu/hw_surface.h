#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/gpu_variant.h"
#include "gpu/surface_format.h"
#include "mmd/host_interface.h"

namespace mmd {

class MmdDeviceBase;
class SurfaceView;

enum class PlaneRole : uint32_t { Frame = 0, TopField = 1, BottomField = 2 };
enum class ComponentSelect : uint32_t { X, Y, Z, W, Zero, One };
using ComponentSelects = std::array<ComponentSelect, 4>;

/// How a number is read from an element; 10 codes that the descriptors translate.
enum class NumberKind : uint32_t {
    UnsignedNormalised = 0,
    SignedNormalised = 1,
    UnsignedScaled = 2,
    SignedScaled = 3,
    UnsignedInteger = 4,
    SignedInteger = 5,
    Srgb = 6,
    Float = 7,
    Unset = 0xFFFFFFFF,
};

/// One plane of one view of a surface: how it lies in GPU memory, and how the GPU's programs and engines are
/// told. The descriptors and registers differ between GPUs; the plane picks those of the GPU that it was made
/// for.
class HwSurface {
public:
    explicit HwSurface(GpuVariant gpu) : gpu_(gpu) {}

    uint32_t width = 0;         ///< elements in a row
    uint32_t height = 0;        ///< rows
    uint32_t paddedHeight = 0;  ///< rows that are allocated
    uint32_t bytesPerElement = 0;
    uint32_t pitch = 0;  ///< elements from one row to the next
    uint32_t tileSwizzle = 0;
    uint32_t hostTileMode = kNoTileMode;
    uint32_t hostSwizzleMode = kNoSwizzleMode;
    uint32_t tileMode = 0;
    uint32_t swizzleMode = 0;
    uint32_t layoutWordA = 0;
    uint32_t layoutWordB = 0;
    HwFormat format = HwFormat::None;
    HostHandle allocation = 0;
    uint64_t gpuBase = 0;
    uint64_t offset = 0;
    std::byte* cpuAddress = nullptr;  ///< while the surface is locked
    PlaneRole role = PlaneRole::Frame;
    SurfaceView* owner = nullptr;

    uint64_t GetGpuAddress() const { return (gpuBase + offset) | tileSwizzle << 8; }
    uint32_t GetWidthInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(width, target, format);
    }
    uint32_t GetPitchInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(pitch, target, format);
    }
    uint32_t GetSizeBytes() const { return height * pitch * bytesPerElement; }
    uint32_t GetAllocSizeBytes() const;

private:
    GpuVariant gpu_;
};

}  // namespace mmd
