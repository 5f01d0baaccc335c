#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <source_location>
#include <span>
#include <type_traits>

#include "gpu/gpu_block_list.h"
#include "programs/dispatch_block.h"
#include "programs/shaders/constants.h"
#include "services/fixed_list.h"
#include "videoproc/passes/shader_pass.h"

namespace mmd {

class GpuBlockList;
class PacketWriter;
class ShaderLibrary;

namespace records = programs::records;

/// A picture whose channels are whole numbers.
constexpr PassImage IntegerImage(HwFormat format, bool hasBorder = false) {
    return {format, Reading::Nearest, kAllComponents, NumberClass::Integer, hasBorder};
}

/// One run of a compute shader. Whatever it reads and writes is named in the program's order; `Run` does the
/// rest:
///
///     ComputePass(device, Shader::CountLumas, 40).Constants(record).Image(luma).Writes(counts)
///         .Run(groups, {32, 8});
class ComputePass {
    static constexpr size_t kRegister = sizeof(ConstantRegister::value);

public:
    /// `tag` tells tools what kind of pass a submission holds; 0 for none.
    ComputePass(GpuDevice& device, Shader shader, uint32_t tag = 0)
        : device_(device), shader_(shader), tag_(tag) {}

    /// A block of parameters, as the shader's record in `programs/shaders/` says. The program's first block
    /// tells it about its dispatch; `Run` writes that.
    template <typename Record>
    requires(std::is_trivially_copyable_v<Record> &&
             alignof(Record) >= kRegister) ComputePass& Constants(const Record& record) {
        return AddBlock(std::as_bytes(std::span(&record, 1)));
    }
    ComputePass& Constants(std::initializer_list<ConstantRegister> registers);
    ComputePass& Constants(const ConstantList& registers);
    /// A picture that is sampled. A size ends it before its plane does.
    ComputePass& Image(const HwSurface& plane, const PassImage& image = kWords, const TextureSize& size = {});
    /// Planes as memory, by elements of so many bytes. Where a program knows their number, it sees no more.
    ComputePass& Reads(const HwSurface& plane, uint32_t elementBytes = 4, uint32_t elements = 0);
    ComputePass& Writes(const HwSurface& plane, uint32_t elementBytes = 4);
    /// A picture that is written by elements: the plane's own, or larger ones.
    ComputePass& Target(const HwSurface& plane, ChannelOrder order = ChannelOrder::Rgba,
                        HwFormat format = HwFormat::None);
    /// For programs that are told another size than that of their threads.
    ComputePass& Tells(const std::array<uint32_t, 2>& size);
    /// For programs that are told another size of their groups than they have.
    ComputePass& TellsGroups(const std::array<uint32_t, 2>& threads);
    /// The threads count as a line. Those of other programs count as a plane, even if that has one row.
    ComputePass& InLine();
    /// The program learns nothing but sizes of its dispatch, not the numbers that others find behind them.
    ComputePass& TellsSizesOnly();
    /// Memory that a group of threads shares, if the pass chooses its size.
    ComputePass& SharedBytes(uint32_t bytes);

    /// `layers` of groups lie behind each other. The log tells of failures by the caller's place.
    Status Run(const std::array<uint32_t, 2>& groups, const std::array<uint16_t, 2>& threads,
               uint32_t layers = 1, const std::source_location& place = std::source_location::current());
    /// As many groups as an area needs, if each thread does so much of it.
    Status RunOver(const std::array<uint32_t, 2>& area, const std::array<uint16_t, 2>& threads,
                   const std::array<uint32_t, 2>& perThread = {1, 1},
                   const std::source_location& place = std::source_location::current());

    /// Four bytes of a plane as one number.
    static constexpr PassImage kWords = IntegerImage(HwFormat::R32);

private:
    /// Whole registers.
    struct Block {
        std::array<std::byte, 20 * kRegister> bytes{};
        size_t size = 0;
    };
    struct Picture {
        const HwSurface* plane;
        PassImage image;
        TextureSize size;
    };
    struct Buffer {
        const HwSurface* plane;
        uint32_t elementBytes;
        uint32_t elements;
        bool isWritten;
    };
    struct TargetPlane {
        const HwSurface* plane;
        ChannelOrder order;
        HwFormat format;
    };

    ComputePass& AddBlock(std::span<const std::byte> bytes);
    Status Dispatch(const std::array<uint32_t, 3>& groups, const std::array<uint16_t, 2>& threads) const;
    Status Write(const std::array<uint32_t, 3>& groups, const std::array<uint16_t, 2>& threads) const;
    programs::DispatchBlock Describe(const std::array<uint32_t, 3>& groups,
                                     const std::array<uint16_t, 2>& threads) const;
    Status WriteConstants(GpuBlockList& blocks, const programs::DispatchBlock& dispatch) const;
    /// Whether `find` does with each plane, the format that the program sees, and its use.
    template <typename Pass, typename Find>
    static bool FindAll(Pass& pass, Find find);
    void BindPlanes(PacketWriter& writer, const ShaderLibrary& shaders) const;
    void SyncWritten(PacketWriter& writer) const;

    GpuDevice& device_;
    const Shader shader_;
    const uint32_t tag_;
    FixedList<Block, 2> constants_;
    FixedList<Picture, 8> images_;
    FixedList<Buffer, 16> buffers_;
    FixedList<TargetPlane, 4> targets_;
    std::optional<std::array<uint32_t, 2>> toldSize_, toldThreads_;
    bool isInLine_ = false;
    bool hasNumbers_ = true;  ///< behind the sizes
    uint32_t sharedBytes_ = 0;
};

}  // namespace mmd
