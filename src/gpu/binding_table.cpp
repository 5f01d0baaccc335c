/*
 * Gathers descriptors in fixed arrays, one group for each kind, until the `Write` functions put
 * them into the command stream. The setters copy what they are given and emit no packets, so their
 * order doesn't matter. Entries stay until `Reset`, which has to come between two draws that
 * shouldn't share them.
 */
#include "gpu/binding_table.h"

#include <algorithm>
#include <bit>

#include "gpu/border_color_table.h"
#include "gpu/gpu_variant.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {

BindingTable::BindingTable(PacketWriter& writer)
    : writer_(writer), isNewer_(VariantOf(writer.Device()) >= GpuVariant::Gpu143a) {}

// Clears just the first `count` entries, which is enough because `Set` raises `count` above each
// index it fills. `count` goes to zero last, as both fills depend on it.
template <size_t kWidth>
void BindingTable::Group<kWidth>::Reset() {
    std::fill_n(words.begin(), count * kWidth, 0);
    std::fill_n(allocations.begin(), count, 0);
    count = 0;
}

template <size_t kWidth>
void BindingTable::Group<kWidth>::Set(HostHandle allocation, const std::array<uint32_t, kWidth>& entry,
                                      uint32_t index) {
    if (index >= kEntries) return TraceFailure(TraceCategory::Bindings);
    // With eight dwords to an entry, index 5 fills words 40 to 47.
    std::ranges::copy(entry, words.begin() + index * kWidth);
    allocations[index] = allocation;
    // A table is written from entry 0 up to `count`, so gaps go along as zeros: setting only index
    // 5 makes `count` 6. Setting a lower index later doesn't shrink it.
    count = std::max(count, index + 1);
}

void BindingTable::Reset() {
    resources_.Reset();
    writableResources_.Reset();
    for (Buffers* const group :
         {&samplers_, &vertexStageBuffers_, &buffers_, &vertexBuffers_, &computeBuffers_})
        group->Reset();
    exportFormats_ = {};
    isRefused_ = false;
}

// The mark stays until `Reset`; setting other descriptors doesn't lift it.
void BindingTable::Refuse() {
    TraceFailure(TraceCategory::Bindings);
    isRefused_ = true;
}

void BindingTable::SetResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index) {
    resources_.Set(allocation, words, index);
}

void BindingTable::SetWritableResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index) {
    writableResources_.Set(allocation, words, index);
}

void BindingTable::SetVertexStageBuffer(HostHandle allocation, const BufferDescriptor& words,
                                        uint32_t index) {
    vertexStageBuffers_.Set(allocation, words, index);
}

void BindingTable::SetBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index) {
    buffers_.Set(allocation, words, index);
}

// These reach programs only through a table, by `WriteComputeBufferTable`; there is no function
// that puts one into registers.
void BindingTable::SetComputeBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index) {
    computeBuffers_.Set(allocation, words, index);
}

void BindingTable::SetVertexBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index) {
    vertexBuffers_.Set(allocation, words, index);
}

/// Makes a sampler's descriptor: its modes, its filters, and where to find the border colour, which goes to
/// entry `index` of the device's table. A developer's setting turns filters off.
void BindingTable::SetSampler(uint32_t index, const SamplerBinding& sampler) {
    // A bit that newer GPUs expect, and the code for the border colour in the table.
    constexpr uint32_t kNewerSampler = 1 << 29, kOwnBorder = 3u << 30;
    const auto [x, y, z] = sampler.addressModes;
    const bool samplesPoints =
        writer_.Device().GetBlitTestSettings().profiling & BlitTestSettings::kPointSampling;
    // Two bits each: minification 1 and magnification 2 give 0x900000.
    const uint32_t filters = (sampler.minification & 3) << 20 | (sampler.magnification & 3) << 22;
    const auto showsBorder = [](uint32_t mode) { return mode >= 4 && mode <= 7; };
    const bool hasBorder = (showsBorder(x) || showsBorder(y)) && sampler.borderColor;  // images are flat
    BorderColorTable* const borderColors = writer_.Device().GetBorderColors();
    if (hasBorder && borderColors)
        borderColors->WriteEntry(index, std::bit_cast<BorderColorTable::Entry>(*sampler.borderColor));
    // Samplers contain no memory address, hence no allocation. Three address modes of 2 pack into
    // 2 | 16 | 128 = 0x92.
    samplers_.Set(/*allocation=*/0,
                  {(x & 7) | (y & 7) << 3 | (z & 7) << 6, 0,
                   (samplesPoints ? 0 : filters) | (isNewer_ ? kNewerSampler : 0),
                   (index & 0xFFF) | (hasBorder ? kOwnBorder : 0)},
                  index);
}

// `GetExportFormat` doesn't check its index, so this check guards only the writing side. Targets
// that weren't set read as 0.
void BindingTable::SetExportFormat(uint32_t format, uint32_t target) {
    if (target >= exportFormats_.size()) return TraceFailure(TraceCategory::Bindings);
    exportFormats_[target] = format;
}

}  // namespace mmd
