#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/plane_descriptors.h"
#include "gpu/surface_format.h"
#include "mmd/host_handle.h"

namespace mmd {

class BindingTable;
class GpuDevice;
class PacketWriter;
class SurfaceView;
struct PlaneRules;
struct SurfaceRect;

enum class PlaneRole : uint32_t { Frame = 0, TopField = 1, BottomField = 2 };

struct SurfacePoint {
    float x = 0;
    float y = 0;
};

/// In elements of a plane; 0 stands for the plane's own.
struct TextureSize {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// How a program samples a plane. A width or height of 0 stands for the plane's own.
struct TextureBinding {
    ComponentSelects selects = kAllComponents;
    HwFormat format = HwFormat::None;
    uint32_t addressMode = 2;  ///< what lies outside: 0 repeats, 1 mirrors, 2 the edge, 4 to 7 the border
    uint32_t filter = 0;       ///< 0 nearest, 1 linear, 2 the taps that were loaded
    NumberClass numberClass = NumberClass::Normalized;
    NumberSign sign = NumberSign::Unsigned;
    const std::array<float, 4>* borderColor = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
};

enum class ImageAccess : uint32_t { Read = 1, Write = 2 };

/// An image that a compute program reads or writes without sampling.
struct ImageBinding {
    HwFormat format = HwFormat::None;
    NumberKind number = NumberKind::UnsignedNormalized;
    ComponentSelects selects = kAllComponents;
    ImageAccess access = ImageAccess::Read;
    uint32_t width = 0;
    uint32_t height = 0;
};

/// What the JPEG engine is told about a picture. The words stand in the picture's decode message.
struct JpegPicture {
    uint32_t bitstreamBytes = 0;
    std::array<uint32_t, 2> pitches{};  ///< of luma and chroma, in elements
    std::array<uint32_t, 2> offsets{};  ///< of the planes in the surface
    std::array<uint32_t, 2> tiling{};
    uint32_t tileMode = 0;
    uint32_t tilingKind = 0;
    uint32_t swizzleMode = 0;

    /// What lies behind the message's end is 0.
    static JpegPicture FromMessage(std::span<const std::byte> message);
};

/// What a plane is to the JPEG engine.
enum class JpegUse : uint32_t { Picture = 1, Completion = 2, Bitstream = 3 };

/// One plane of one view of a surface: how it lies in GPU memory, and how the GPU's programs and engines are
/// told. The descriptors and registers differ between GPUs; callers needn't know.
class HwSurface {
public:
    explicit HwSurface(GpuDevice& device);

    uint32_t width = 0;           ///< elements in a row
    uint32_t height = 0;          ///< rows
    uint8_t columnsOfPixels = 1;  ///< that an element covers
    uint8_t rowsOfPixels = 1;
    uint32_t paddedHeight = 0;  ///< rows that are allocated
    uint32_t bytesPerElement = 0;
    uint32_t pitch = 0;  ///< elements from one row to the next
    uint32_t tileSwizzle = 0;
    uint32_t hostTileMode = kNoTileMode;
    uint32_t hostSwizzleMode = kNoSwizzleMode;
    uint32_t tileMode = 0;     ///< as descriptors carry it, on GPUs up to family 135
    uint32_t swizzleMode = 0;  ///< the same on later ones
    uint32_t layoutWordA = 0;
    uint32_t layoutWordB = 0;
    HwFormat format = HwFormat::None;
    HostHandle allocation = 0;
    uint64_t gpuBase = 0;
    uint64_t offset = 0;
    std::byte* cpuAddress = nullptr;  ///< while the surface is locked
    PlaneRole role = PlaneRole::Frame;
    SurfaceView* owner = nullptr;

    /// As the surface that it is a plane of.
    bool IsProtected() const;
    uint64_t GetGpuAddress() const { return (gpuBase + offset) | tileSwizzle << 8; }
    uint32_t GetWidthInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(width, target, format);
    }
    uint32_t GetPitchInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(pitch, target, format);
    }
    uint32_t GetSizeBytes() const { return height * pitch * bytesPerElement; }
    uint32_t GetAllocSizeBytes() const;
    /// The host's codes; a GPU knows one of the two.
    uint32_t GetHostTileMode() const;
    uint32_t GetHostSwizzleMode() const;
    /// Else the host keeps it in tiles, whose places depend on the size of elements and on the pitch.
    bool IsLinear() const;

    /// From the pixels of the view that the plane belongs to into the plane's own elements.
    SurfaceRect ScaleRectToSurface(const SurfaceRect& rect) const;
    SurfacePoint ScalePointToSurface(const SurfacePoint& point) const;
    /// Counts columns in elements of `target` in place of `source`, which is the plane's own if `None`.
    SurfaceRect ScaleRectToFormatWidth(const SurfaceRect& rect, HwFormat target,
                                       HwFormat source = HwFormat::None) const;
    /// Whether the rectangle's rows can be copied as whole dwords.
    bool IsRectDwordAligned(const SurfaceRect& rect) const;

    // For the next draw or dispatch. Slots are those of the program that will run.
    void BindTexture(BindingTable& table, uint32_t slot, const TextureBinding& texture) const;
    void BindImage(BindingTable& table, uint32_t slot, const ImageBinding& image) const;
    /// Empty if the image is larger than the GPU can be told, or its rows are longer.
    std::optional<ImageDescriptor> DescribeImage(const ImageBinding& image) const;
    /// Elements to read and write, from `start` on. That is the address itself if `absolute`, and the buffer
    /// then has no end.
    void BindWritableBuffer(BindingTable& table, uint32_t slot, uint32_t elementSize, uint32_t elements,
                            uint64_t start, bool absolute = false) const;
    /// Of pixel and compute programs.
    void BindConstants(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const;
    void BindVertexConstants(BindingTable& table, uint32_t bytes, uint32_t start) const;
    /// Memory that each thread of a compute program has a share of.
    void BindThreadMemory(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const;
    void BindVertices(BindingTable& table, uint32_t elements, uint32_t dwordsPerElement) const;
    /// A number kind of `Unset` is chosen by the plane's own format.
    void BindRenderTarget(PacketWriter& writer, uint32_t target, HwFormat targetFormat,
                          NumberKind number = NumberKind::Unset,
                          ChannelOrder order = ChannelOrder::Rgba) const;

    /// What programs wrote into the plane is there for whatever runs later.
    void SyncCaches(PacketWriter& writer) const;
    /// Names the plane's memory to the graphics stream.
    void EmitSync(uint32_t value, uint32_t kind, uint32_t lastValue) const;

    /// Gives the decode engine the plane's memory from `start` on, for the use that `command` names.
    void SendDecodeCommand(uint32_t command, uint32_t start) const;
    /// The same for the JPEG engine. The bitstream comes first; the engine starts with the picture.
    void ProgramJpegEngine(JpegUse use, uint32_t start, const JpegPicture& picture) const;

private:
    GpuDevice& device_;
    const PlaneRules& rules_;
};

}  // namespace mmd
