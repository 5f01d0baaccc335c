#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/plane_descriptors.h"
#include "mmd/host_handle.h"
#include "module/gpu_job_context.h"

namespace mmd {

class PacketWriter;

/// The address-mode codes go to all three coordinates as they are.
struct SamplerBinding {
    std::array<uint32_t, 3> addressModes{};
    uint32_t magnification = 0;
    uint32_t minification = 0;
    const std::array<float, 4>* borderColor = nullptr;  ///< of the modes 4 to 7
};

/// What the next draw or dispatch of a device reads and writes. Planes put their descriptors here; for each
/// register range that a program reserved, a write operation then brings them into the graphics stream: an
/// entry itself, or the address of a whole table.
class BindingTable {
public:
    static constexpr uint32_t kEntries = 32;

    explicit BindingTable(PacketWriter& writer);

    void Reset();

    /// What should be bound is larger than the GPU can be told, so that nothing may run with this table.
    void Refuse();
    bool IsRefused() const { return isRefused_; }

    // An index that the table doesn't have is traced, and the entry left out.
    void SetResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index);
    void SetWritableResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index);
    void SetVertexStageBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    /// For pixel and compute programs.
    void SetBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void SetComputeBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void SetVertexBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void SetSampler(uint32_t index, const SamplerBinding& sampler);
    /// How a pixel program has to write the colours of a target.
    void SetExportFormat(uint32_t format, uint32_t target);
    uint32_t GetExportFormat(uint32_t target) const { return exportFormats_[target]; }

    // The entry goes into `count` registers.
    void WriteResource(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteWritableResource(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteSampler(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteVertexStageBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteVertexBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;

    // The table goes into the stream, and its address into two registers.
    void WriteResourceTable(uint32_t firstRegister, uint32_t count) const;
    void WriteWritableResourceTable(uint32_t firstRegister, uint32_t count) const;
    void WriteSamplerTable(uint32_t firstRegister, uint32_t count) const;
    void WriteVertexStageBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteVertexBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteComputeBufferTable(uint32_t firstRegister, uint32_t count) const;

private:
    /// Entries below `count` that nobody set are zeros without an allocation.
    template <size_t kWidth>
    struct Group {
        std::array<uint32_t, kEntries * kWidth> words{};
        std::array<HostHandle, kEntries> allocations{};
        uint32_t count = 0;

        void Reset();
        void Set(HostHandle allocation, const std::array<uint32_t, kWidth>& entry, uint32_t index);
        std::span<const uint32_t, kWidth> Entry(uint32_t index) const {
            return std::span(words).subspan(index * kWidth).template first<kWidth>();
        }
    };
    using Resources = Group<8>;
    using Buffers = Group<4>;

    /// What the host has to know about the addresses in a group.
    enum class Use : uint8_t { Read, Written, NoAddress };

    Relocation AddressOf(std::span<const uint32_t> entry, HostHandle allocation, Use use, bool inTable,
                         uint32_t dword) const;
    template <size_t kWidth>
    void WriteEntry(const Group<kWidth>& group, Use use, uint32_t firstRegister, uint32_t count,
                    uint32_t index) const;
    template <size_t kWidth>
    void WriteTable(const Group<kWidth>& group, Use use, uint32_t firstRegister, uint32_t count) const;

    PacketWriter& writer_;
    const bool isNewer_;  ///< from family 143 on
    Resources resources_;
    Resources writableResources_;
    Buffers samplers_;
    Buffers vertexStageBuffers_;
    Buffers buffers_;
    Buffers vertexBuffers_;
    Buffers computeBuffers_;
    std::array<uint32_t, kEntries> exportFormats_{};
    bool isRefused_ = false;
};

}  // namespace mmd
