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

/// How a program samples an image, in codes of the GPU.
struct SamplerBinding {
    /// Horizontal, vertical, and in depth: 0 repeats the image, 1 mirrors it, 2 repeats its edge.
    std::array<uint32_t, 3> addressModes{};
    uint32_t magnification = 0;  ///< filter: 0 nearest, 1 bilinear, 2 polyphase; the next as well
    uint32_t minification = 0;
    const std::array<float, 4>* borderColor = nullptr;  ///< shown by address modes 4 to 7; else null
};

/// Collects what the next draw or dispatch reads and writes: descriptors of images and buffers, and samplers.
/// `HwSurface` describes its plane to the table with a `Set` function. A program says in which of its
/// registers it expects what; the `Write` functions then put descriptors there, or the address of a table of
/// them (`WriteUserData` calls them).
///
/// Descriptors of images have eight dwords, those of buffers four. Both begin with the GPU address.
class BindingTable {
public:
    static constexpr uint32_t kEntries = 32;  ///< descriptors of each kind

    explicit BindingTable(PacketWriter& writer);

    /// Removes everything, for the next draw or dispatch.
    void Reset();

    /// Notes that an image is larger than a descriptor can say. Programs don't run with such a table.
    void Refuse();
    bool IsRefused() const { return isRefused_; }

    // Each sets the descriptor at `index`. `allocation` is the memory that its address lies in. An index of
    // `kEntries` or more is logged, and ignored.
    void SetResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index);
    void SetWritableResource(HostHandle allocation, const ImageDescriptor& words, uint32_t index);
    void SetVertexStageBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    /// For pixel and compute programs. Vertex programs have `SetVertexStageBuffer`.
    void SetBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    /// Memory of which each thread of a compute program has its own share.
    void SetComputeBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void SetVertexBuffer(HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void SetSampler(uint32_t index, const SamplerBinding& sampler);
    /// Sets the form in which a pixel program outputs a target's colour, by the GPU's code (`ExportFormat`).
    void SetExportFormat(uint32_t format, uint32_t target);
    uint32_t GetExportFormat(uint32_t target) const { return exportFormats_[target]; }

    // Each writes the descriptor at `index` into `count` registers, from `firstRegister` on.
    void WriteResource(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteWritableResource(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteSampler(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteVertexStageBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;
    void WriteVertexBuffer(uint32_t firstRegister, uint32_t count, uint32_t index) const;

    // Each writes all descriptors of a kind into the command stream, and their GPU address into two registers
    // from `firstRegister` on. Any other `count` is logged.
    void WriteResourceTable(uint32_t firstRegister, uint32_t count) const;
    void WriteWritableResourceTable(uint32_t firstRegister, uint32_t count) const;
    void WriteSamplerTable(uint32_t firstRegister, uint32_t count) const;
    void WriteVertexStageBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteVertexBufferTable(uint32_t firstRegister, uint32_t count) const;
    void WriteComputeBufferTable(uint32_t firstRegister, uint32_t count) const;

private:
    /// The descriptors of one kind, and the allocations that their addresses lie in. Those below `count` that
    /// weren't set are zeros without an allocation.
    template <size_t kWidth>
    struct Group {
        std::array<uint32_t, kEntries * kWidth> words{};  ///< `kWidth` dwords for each descriptor
        std::array<HostHandle, kEntries> allocations{};
        uint32_t count = 0;

        void Reset();
        void Set(HostHandle allocation, const std::array<uint32_t, kWidth>& entry, uint32_t index);
        std::span<const uint32_t, kWidth> Entry(uint32_t index) const {
            return std::span(words).subspan(index * kWidth).template first<kWidth>();
        }
    };
    using Resources = Group<8>;  ///< images, or buffers in the first half of an entry
    using Buffers = Group<4>;    ///< buffers, or samplers, which have four dwords, too

    /// What programs do with the memory that a kind of descriptor addresses, as the host has to know it.
    /// Samplers have no address.
    enum class Use : uint8_t { Read, Written, NoAddress };

    /// Tells the host which address stands at `dword` of the next packet: that in the descriptor `entry`.
    Relocation AddressOf(std::span<const uint32_t> entry, HostHandle allocation, Use use, bool inTable,
                         uint32_t dword) const;
    template <size_t kWidth>
    void WriteEntry(const Group<kWidth>& group, Use use, uint32_t firstRegister, uint32_t count,
                    uint32_t index) const;
    template <size_t kWidth>
    void WriteTable(const Group<kWidth>& group, Use use, uint32_t firstRegister, uint32_t count) const;

    PacketWriter& writer_;
    const bool isNewer_;   ///< from GPU family 143 on, which has other descriptors
    Resources resources_;  ///< images that programs read
    Resources writableResources_;
    Buffers samplers_;
    Buffers vertexStageBuffers_;                      ///< constants of vertex programs
    Buffers buffers_;                                 ///< constants of pixel and compute programs
    Buffers vertexBuffers_;                           ///< vertices
    Buffers computeBuffers_;                          ///< memory of which each thread has its share
    std::array<uint32_t, kEntries> exportFormats_{};  ///< by colour target
    bool isRefused_ = false;                          ///< see `Refuse`
};

}  // namespace mmd
