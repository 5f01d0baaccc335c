// How planes are described to a `BindingTable`, so that programs can read or write them.

#include <algorithm>

#include "gpu/binding_table.h"
#include "gpu/hw_surface.h"
#include "gpu/plane_rules.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kBufferAlignment = 256;  // of constants and threads' memory, in bytes
constexpr uint32_t kConstantStride = 16;    // bytes of a constant: four values of 32 bits
constexpr uint32_t kWord = sizeof(uint32_t);

/// Returns the address, and logs one at which such a buffer can't begin.
uint64_t TraceUnlessAligned(uint64_t address) {
    if (address % kBufferAlignment != 0) TraceFailure(TraceCategory::Surfaces);
    return address;
}

/// Describes a buffer of constants. Its size is rounded up to `kBufferAlignment`.
BufferDescriptor DescribeConstants(uint64_t address, uint32_t bytes, const BufferForm& form) {
    const uint32_t size = AlignUp(bytes, kBufferAlignment);
    return DescribeBuffer(TraceUnlessAligned(address), kConstantStride,
                          form.countsStrides ? size / kConstantStride : size, form.lastWord);
}

}  // namespace

/// Binds the plane as an image, and a sampler of that slot. `texture.width` counts elements of the plane.
void HwSurface::BindTexture(BindingTable& table, uint32_t slot, const TextureBinding& texture) const {
    const NumberKind number = TextureNumber(texture.format, texture.numberClass, texture.sign);
    if (number == NumberKind::Unset) TraceFailure(TraceCategory::Surfaces);
    BindImage(table, slot,
              {.format = texture.format,
               .number = number,
               .selects = texture.selects,
               .access = ImageAccess::Read,
               .width = ConvertCountBetweenFormats(texture.width, texture.format, format),
               .height = texture.height});
    const uint32_t mode = texture.addressMode;
    table.SetSampler(slot, {.addressModes = {mode, mode, mode},
                            .magnification = texture.filter,
                            .minification = texture.filter,
                            .borderColor = texture.borderColor});
}

/// If the binding's format has another element size than the plane, width and pitch are converted.
std::optional<ImageDescriptor> HwSurface::DescribeImage(const ImageBinding& image) const {
    ImageShape shape{.address = GetGpuAddress(),
                     .width = image.width != 0 ? image.width : GetWidthInFormat(image.format),
                     .height = image.height != 0 ? image.height : height,
                     .pitch = GetPitchInFormat(image.format),
                     .tiling = rules_.descriptors == DescriptorSet::From110 ? tileMode : swizzleMode,
                     .format = image.format,
                     .number = image.number,
                     .selects = image.selects};
    // Developers measure programs without the time that it takes to read and write images.
    if (device_.GetBlitTestSettings().profiling & BlitTestSettings::kTinyImages) {
        shape.width = std::min(shape.width, 2u);
        shape.height = std::min(shape.height, 2u);
    }
    return mmd::DescribeImage(rules_.descriptors, shape);
}

/// Binds the plane for reading or writing. If it's too large, the whole table becomes unusable.
void HwSurface::BindImage(BindingTable& table, uint32_t slot, const ImageBinding& image) const {
    const std::optional<ImageDescriptor> words = DescribeImage(image);
    if (!words)
        table.Refuse();
    else if (image.access == ImageAccess::Read)
        table.SetResource(allocation, *words, slot);
    else
        table.SetWritableResource(allocation, *words, slot);
}

/// Describes a buffer of dwords, whatever the size of the program's elements.
void HwSurface::BindWritableBuffer(BindingTable& table, uint32_t slot, uint32_t elementSize,
                                   uint32_t elements, uint64_t start, bool absolute) const {
    constexpr uint32_t kNoEnd = 0xFFFFFFFF;
    const uint32_t bytes = elementSize * elements;
    // Some GPUs want the length in strides, here dwords, and others in bytes. The last dword may be needed
    // for fewer than four bytes. Of the element size, the descriptor has the lowest two bits: 4 becomes 0.
    const uint32_t records = rules_.writable.countsStrides ? (bytes + kWord - 1) / kWord : bytes;
    const uint32_t elementBits = rules_.tellsElementSize ? (elementSize & 3) << 19 : 0;
    const BufferDescriptor words =
        DescribeBuffer(absolute ? start : GetGpuAddress() + start, kWord, absolute ? kNoEnd : records,
                       rules_.writable.lastWord | elementBits);
    ImageDescriptor entry{};
    std::ranges::copy(words, entry.begin());
    table.SetWritableResource(allocation, entry, slot);
}

void HwSurface::BindConstants(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const {
    table.SetBuffer(allocation, DescribeConstants(GetGpuAddress() + start, bytes, rules_.constants), slot);
}

void HwSurface::BindVertexConstants(BindingTable& table, uint32_t bytes, uint32_t start) const {
    table.SetVertexStageBuffer(allocation,
                               DescribeConstants(GetGpuAddress() + start, bytes, rules_.vertexConstants), 0);
}

/// Binds memory that a compute program's threads share out among each other.
void HwSurface::BindThreadMemory(BindingTable& table, uint32_t bytes, uint32_t start, uint32_t slot) const {
    table.SetComputeBuffer(allocation,
                           DescribeBuffer(TraceUnlessAligned(GetGpuAddress() + start), /*stride=*/0,
                                          AlignUp(bytes, kBufferAlignment), rules_.threadMemoryLastWord),
                           slot);
}

/// Binds vertices, each of `dwordsPerElement` dwords.
void HwSurface::BindVertices(BindingTable& table, uint32_t elements, uint32_t dwordsPerElement) const {
    const uint32_t stride = dwordsPerElement * kWord;
    table.SetVertexBuffer(
        allocation, DescribeBuffer(GetGpuAddress(), stride, stride * elements, rules_.verticesLastWord), 0);
}

}  // namespace mmd
