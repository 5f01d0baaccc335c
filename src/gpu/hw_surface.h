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

/// Which lines of a picture a plane has: all of them, or those of one field.
enum class PlaneRole : uint32_t { Frame = 0, TopField = 1, BottomField = 2 };

struct SurfacePoint {
    float x = 0;
    float y = 0;
};

/// Width and height in elements of a plane; 0 stands for the plane's own.
struct TextureSize {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// How a program samples a plane.
struct TextureBinding {
    /// Which component of an element each component of the sample is.
    ComponentSelects selects = kAllComponents;
    /// How the plane's elements are read; it may differ from their own format.
    HwFormat format = HwFormat::None;
    /// Outside the plane: 0 repeats it, 1 mirrors it, 2 repeats its edge, 4 to 7 show the border colour.
    uint32_t addressMode = 2;
    uint32_t filter = 0;  ///< 0 nearest, 1 bilinear, 2 polyphase with coefficients that were loaded before
    NumberClass numberClass = NumberClass::Normalized;
    NumberSign sign = NumberSign::Unsigned;
    const std::array<float, 4>* borderColor = nullptr;  ///< null without a border; four floats
    uint32_t width = 0;   ///< in the plane's own elements, not in those of `format`; 0: all of them
    uint32_t height = 0;  ///< 0 stands for the plane's own height
};

enum class ImageAccess : uint32_t { Read = 1, Write = 2 };

/// How a program reads or writes a plane without sampling it.
struct ImageBinding {
    HwFormat format = HwFormat::None;                    ///< how the plane's elements are read or written
    NumberKind number = NumberKind::UnsignedNormalized;  ///< what their components count
    ComponentSelects selects = kAllComponents;
    ImageAccess access = ImageAccess::Read;
    uint32_t width = 0;   ///< in elements of `format`; 0 stands for the plane's own width
    uint32_t height = 0;  ///< 0 stands for the plane's own height
};

/// What the JPEG engine has to know about a picture. `FromMessage` reads it from a decode message.
struct JpegPicture {
    uint32_t bitstreamBytes = 0;        ///< length of the compressed picture
    std::array<uint32_t, 2> pitches{};  ///< of luma and chroma, in elements
    std::array<uint32_t, 2> offsets{};  ///< of the planes in the surface
    std::array<uint32_t, 2> tiling{};   ///< the sizes of each plane's tiles, packed as in decode messages
    uint32_t tileMode = 0;
    uint32_t tilingKind = 0;   ///< the surface's tiling, on families 130 to 141
    uint32_t swizzleMode = 0;  ///< the surface's tiling, on later ones

    /// Fields past the end of `message` are 0.
    static JpegPicture FromMessage(std::span<const std::byte> message);
};

/// What a plane's memory holds for the JPEG engine: the decoded picture, a flag that is set once it's
/// decoded, or the compressed picture.
enum class JpegUse : uint32_t { Picture = 1, Completion = 2, Bitstream = 3 };

/// One plane of a picture, such as the chroma of NV12, or every second line of it: where it is in GPU memory,
/// how it is laid out there, and how GPU programs and video engines get access to it. `VideoSurface` makes
/// the planes. Descriptors and registers differ between GPUs, but callers don't have to care.
///
/// An element is what the GPU reads at once. It may cover several pixels: two of packed YUY2, or a 2x2 block
/// in the chroma of NV12.
class HwSurface {
public:
    explicit HwSurface(GpuDevice& device);

    // Size.
    uint32_t width = 0;           ///< elements in a row
    uint32_t height = 0;          ///< rows with pixels
    uint8_t columnsOfPixels = 1;  ///< pixels that an element covers horizontally
    uint8_t rowsOfPixels = 1;     ///< and vertically
    uint32_t paddedHeight = 0;    ///< rows that have memory
    uint32_t bytesPerElement = 0;
    uint32_t pitch = 0;  ///< elements from one row to the next
    // Layout in tiles. GPUs up to family 135 have tile modes, later ones swizzle modes.
    uint32_t tileSwizzle = 0;             ///< combined with the address, to spread surfaces over the memory
    uint32_t hostTileMode = kNoTileMode;  ///< the host's code for the layout
    uint32_t hostSwizzleMode = kNoSwizzleMode;  ///< the same on later GPUs
    uint32_t tileMode = 0;                      ///< the host's mode, as descriptors have it
    uint32_t swizzleMode = 0;                   ///< the same on later GPUs
    /// Up to family 135, codes for the shape of tiles. From bit 0 on: number of banks, their width and
    /// height, and aspect ratio, three bits each; size at which tiles are split, 4 bits; from bit 20 on:
    /// pipes, 5 bits, and the tiles' type.
    uint32_t layoutWordA = 0;
    uint32_t layoutWordB = 0;  ///< further data, which the library doesn't read
    // Contents, and place in memory.
    HwFormat format = HwFormat::None;
    HostHandle allocation = 0;        ///< the host's allocation that the plane lies in
    uint64_t gpuBase = 0;             ///< GPU address of the allocation
    uint64_t offset = 0;              ///< of the plane in the allocation, in bytes
    std::byte* cpuAddress = nullptr;  ///< while the surface is locked
    PlaneRole role = PlaneRole::Frame;
    SurfaceView* owner = nullptr;  ///< the frame or field that the plane belongs to

    /// Whether the surface that the plane belongs to is protected.
    bool IsProtected() const;
    uint64_t GetGpuAddress() const { return (gpuBase + offset) | tileSwizzle << 8; }
    uint32_t GetWidthInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(width, target, format);
    }
    uint32_t GetPitchInFormat(HwFormat target) const {
        return ConvertCountBetweenFormats(pitch, target, format);
    }
    /// Bytes of the rows with pixels.
    uint32_t GetSizeBytes() const { return height * pitch * bytesPerElement; }
    /// Bytes of all rows that have memory.
    uint32_t GetAllocSizeBytes() const;
    /// The host's codes for the layout. A GPU has one; the other is `kNoTileMode` or `kNoSwizzleMode`.
    uint32_t GetHostTileMode() const;
    uint32_t GetHostSwizzleMode() const;
    /// Whether pixels are stored row by row. Else they are in tiles, and copies need the same layout.
    bool IsLinear() const;

    /// From pixels of the frame or field to elements of the plane.
    SurfaceRect ScaleRectToSurface(const SurfaceRect& rect) const;
    SurfacePoint ScalePointToSurface(const SurfacePoint& point) const;
    /// Converts the horizontal edges from elements of `source` to elements of `target`. If `source` is
    /// `None`, they count elements of the plane.
    SurfaceRect ScaleRectToFormatWidth(const SurfaceRect& rect, HwFormat target,
                                       HwFormat source = HwFormat::None) const;
    /// Whether the rows of the rectangle begin and end at whole dwords, so that they can be copied in dwords.
    bool IsRectDwordAligned(const SurfaceRect& rect) const;

    // Each binds the plane for the next draw or dispatch, through the device's `BindingTable`. `slot` is the
    // program's number for it; `start` is in bytes.
    void BindTexture(BindingTable& table, uint32_t slot, const TextureBinding& texture) const;
    void BindImage(BindingTable& table, uint32_t slot, const ImageBinding& image) const;
    /// Returns the plane's descriptor, or nothing if the plane is larger than a descriptor can say.
    std::optional<ImageDescriptor> DescribeImage(const ImageBinding& image) const;
    /// Binds `elements` of `elementSize` bytes that a program reads and writes, from `start` on. If
    /// `absolute` is set, `start` is a GPU address instead, and the buffer has no end.
    void BindWritableBuffer(BindingTable& table, uint32_t slot, uint32_t elementSize, uint32_t elements,
                            uint64_t start, bool absolute = false) const;
    /// Binds constants for pixel or compute programs.
    void BindConstants(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const;
    void BindVertexConstants(BindingTable& table, uint32_t bytes, uint32_t start) const;
    /// Binds memory of which each thread of a compute program has its own share.
    void BindThreadMemory(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const;
    void BindVertices(BindingTable& table, uint32_t elements, uint32_t dwordsPerElement) const;
    /// Binds the plane as colour target number `target`. If `number` is `Unset`, the plane's format decides.
    void BindRenderTarget(PacketWriter& writer, uint32_t target, HwFormat targetFormat,
                          NumberKind number = NumberKind::Unset,
                          ChannelOrder order = ChannelOrder::Rgba) const;

    /// Makes what programs wrote into the plane visible to all later work.
    void SyncCaches(PacketWriter& writer) const;
    /// Tells the host, at this point of the graphics stream, what `kind` says about the plane's memory: a
    /// constant of `field`, such as `kFlip`. `value` and `lastValue` are data for the host.
    void NotifyHost(uint32_t value, uint32_t kind, uint32_t lastValue) const;

    /// Gives the decode engine the address of the plane's memory from `start` on. `command` is the engine's
    /// code for what it finds there.
    void SendDecodeCommand(uint32_t command, uint32_t start) const;
    /// Gives the JPEG engine the plane's memory from `start` on. The compressed picture comes first; with the
    /// plane for the decoded picture, the engine starts.
    void ProgramJpegEngine(JpegUse use, uint32_t start, const JpegPicture& picture) const;

private:
    GpuDevice& device_;
    const PlaneRules& rules_;
};

}  // namespace mmd
