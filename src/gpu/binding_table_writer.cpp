// How a `BindingTable` brings its descriptors into the command stream. The host is told about every address
// in them, since it may move the memory until the commands run.

#include <algorithm>

#include "gpu/binding_table.h"
#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Logs the caller's place unless the condition holds.
void TraceBindingUnless(bool condition, const std::source_location& place = std::source_location::current()) {
    if (!condition) TraceFailure(TraceCategory::Bindings, place);
}

/// Tells images from buffers, which use the first half of an image's entry: only images have a type there.
bool IsImage(std::span<const uint32_t> entry) { return entry[3] >> 30 != 0; }

}  // namespace

/// Describes the address in a descriptor to the host. The descriptor's first dword is dword `dword` of what
/// is written next; `inTable` says that it goes into a table, not into registers. Only there, hosts of older
/// GPUs have a code of their own for buffers that programs write.
Relocation BindingTable::AddressOf(std::span<const uint32_t> entry, HostHandle allocation, Use use,
                                   bool inTable, uint32_t dword) const {
    const bool isImage = IsImage(entry), isWritten = use == Use::Written;
    AddressField kinds = isWritten ? field::kWrittenImage : field::kImage;
    if (!isImage) kinds = isWritten && inTable && !isNewer_ ? field::kWrittenBuffer : field::kBuffer;
    Relocation address{
        .allocation = allocation, .lowValue = entry[0], .lowKind = kinds.low, .lowDword = dword};
    // Of images, older GPUs' hosts only want the low half.
    if (!isImage || isNewer_) {
        address.highValue = entry[1];
        address.highKind = kinds.high;
        address.highDword = dword + 1;
    }
    return address;
}

/// Writes one descriptor into registers, or its beginning if the program has fewer registers for it.
template <size_t kWidth>
void BindingTable::WriteEntry(const Group<kWidth>& group, Use use, uint32_t firstRegister, uint32_t count,
                              uint32_t index) const {
    constexpr uint32_t kHead = 2, kAddressWords = 2;  // a packet's header and register number; an address
    if (index >= kEntries || count < kAddressWords) return TraceFailure(TraceCategory::Bindings);
    const auto entry = group.Entry(index);
    // Only entries of eight dwords can be images. Samplers may have the bits by which `IsImage` tells these.
    const bool isImage = kWidth == 8 && IsImage(entry);
    TraceBindingUnless(count == (isImage ? 8u : 4u));
    const auto words = std::span<const uint32_t>(entry).first(std::min<size_t>(count, kWidth));

    if (!writer_.EnsureRoom(kHead + words.size())) return;
    if (use != Use::NoAddress)
        writer_.WriteRelocation(AddressOf(entry, group.allocations[index], use, /*inTable=*/false, kHead));
    writer_.SetShRegRange(firstRegister, words);
}

/// Writes a whole kind of descriptors into the stream, in a packet that the GPU skips, and has it load their
/// address into two registers.
template <size_t kWidth>
void BindingTable::WriteTable(const Group<kWidth>& group, Use use, uint32_t firstRegister,
                              uint32_t count) const {
    constexpr uint32_t kDword = sizeof(uint32_t), kHeader = 1, kAddressPacket = 4;  // bytes, dwords, dwords
    TraceBindingUnless(count == 2);
    if (!writer_.EnsureStreamOpen()) return;

    const uint32_t alignment = use == Use::NoAddress ? 4 : 8;  // of the table, in dwords
    const uint32_t start = writer_.Context().NextOffset() + kHeader * kDword;
    const uint32_t padding = (alignment - start / kDword % alignment) % alignment;
    const auto words = std::span(group.words).first(group.count * kWidth);
    if (!writer_.EnsureRoom(kHeader + padding + words.size() + kAddressPacket)) return;
    for (uint32_t i = 0; use != Use::NoAddress && i < group.count; ++i) {
        const HostHandle allocation = group.allocations[i];
        // Older GPUs' hosts aren't told of unset entries of written images.
        if (allocation == 0 && use == Use::Written && !isNewer_) continue;
        writer_.WriteRelocation(AddressOf(group.Entry(i), allocation, use, /*inTable=*/true,
                                          kHeader + padding + i * uint32_t{kWidth}));
    }
    writer_.WriteNopData(padding, words);
    writer_.SetShRegOffset(firstRegister, start + padding * kDword, /*index=*/0);
}

void BindingTable::WriteResource(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(resources_, Use::Read, firstRegister, count, index);
}

void BindingTable::WriteWritableResource(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(writableResources_, Use::Written, firstRegister, count, index);
}

void BindingTable::WriteSampler(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(samplers_, Use::NoAddress, firstRegister, count, index);
}

void BindingTable::WriteVertexStageBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(vertexStageBuffers_, Use::Read, firstRegister, count, index);
}

void BindingTable::WriteBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(buffers_, Use::Read, firstRegister, count, index);
}

void BindingTable::WriteVertexBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const {
    WriteEntry(vertexBuffers_, Use::Read, firstRegister, count, index);
}

void BindingTable::WriteResourceTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(resources_, Use::Read, firstRegister, count);
}

void BindingTable::WriteWritableResourceTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(writableResources_, Use::Written, firstRegister, count);
}

void BindingTable::WriteSamplerTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(samplers_, Use::NoAddress, firstRegister, count);
}

void BindingTable::WriteVertexStageBufferTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(vertexStageBuffers_, Use::Read, firstRegister, count);
}

void BindingTable::WriteBufferTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(buffers_, Use::Read, firstRegister, count);
}

void BindingTable::WriteVertexBufferTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(vertexBuffers_, Use::Read, firstRegister, count);
}

void BindingTable::WriteComputeBufferTable(uint32_t firstRegister, uint32_t count) const {
    WriteTable(computeBuffers_, Use::Read, firstRegister, count);
}

}  // namespace mmd
