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

class PacketWriter;
class ShaderLibrary;

namespace records = programs::records;

/// Reads a plane as unfiltered integers. Outside of it, shaders get 0 with `hasBorder`, else the nearest one.
constexpr PassImage IntegerImage(HwFormat format, bool hasBorder = false) {
    return {format, Reading::Nearest, kAllComponents, NumberClass::Integer, hasBorder};
}

/// Runs a compute shader once. What the shader reads and writes is added in the order in which it numbers its
/// constants, images and buffers; `Run` then binds all of them and dispatches the shader:
///
///     ComputePass(device, Shader::CountLumas, 40).Constants(record).Image(luma).Writes(counts)
///         .Run(groups, {32, 8});
class ComputePass {
    static constexpr size_t kRegister = sizeof(ConstantRegister::value);  ///< in bytes

public:
    /// `tag`: one of `pass_tag`, by which tools recognise the pass in a submission; 0 for none.
    ComputePass(GpuDevice& device, Shader shader, uint32_t tag = 0)
        : device_(device), shader_(shader), tag_(tag) {}

    /// Adds a block of constants: a shader's own record from `programs/shaders/`, or registers by their
    /// index. The shader's first block, which describes the dispatch, isn't among them: `Run` writes it.
    template <typename Record>
    requires(std::is_trivially_copyable_v<Record> &&
             alignof(Record) >= kRegister) ComputePass& Constants(const Record& record) {
        return AddBlock(std::as_bytes(std::span(&record, 1)));
    }
    ComputePass& Constants(std::initializer_list<ConstantRegister> registers);
    ComputePass& Constants(const ConstantList& registers);
    /// Adds a plane that the shader samples. With a `size`, the shader takes the plane to end there.
    ComputePass& Image(const HwSurface& plane, const PassImage& image = kWords, const TextureSize& size = {});
    /// `Reads` and `Writes` add a buffer of elements of `elementBytes`. `elements`: how many to read; 0: all.
    ComputePass& Reads(const HwSurface& plane, uint32_t elementBytes = 4, uint32_t elements = 0);
    ComputePass& Writes(const HwSurface& plane, uint32_t elementBytes = 4);
    /// Adds a plane that the shader writes as an image, in elements of `format`. `None` stands for the
    /// plane's own format; in a larger one, the shader writes several elements of the plane at once.
    ComputePass& Target(const HwSurface& plane, ChannelOrder order = ChannelOrder::Rgba,
                        HwFormat format = HwFormat::None);
    // What the pass reports to the shader about its dispatch (`DispatchBlock`) instead of the real numbers:
    // some shaders expect, for example, the size of a picture instead of their number of threads.

    ComputePass& ReportsSize(const std::array<uint32_t, 2>& size);          ///< threads of the whole dispatch
    ComputePass& ReportsGroupSize(const std::array<uint32_t, 2>& threads);  ///< threads of each group
    /// Reports one dimension. Without this call, it is two, or three with several layers.
    ComputePass& ReportsOneDimension();
    /// Writes zeros for `DispatchBlock::numbers`, constants of compiled code, as some shaders expect.
    ComputePass& ReportsSizesOnly();
    /// Sets the memory that the threads of a group share. Without it, the shader has its usual size.
    ComputePass& SharedBytes(uint32_t bytes);

    /// Runs `groups` by `layers` groups of `threads`. Logs a failure, as without the shader, with `place`.
    Status Run(const std::array<uint32_t, 2>& groups, const std::array<uint16_t, 2>& threads,
               uint32_t layers = 1, const std::source_location& place = std::source_location::current());
    /// Runs as many groups as cover `area`, if each thread works on `perThread` elements of it.
    Status RunOver(const std::array<uint32_t, 2>& area, const std::array<uint16_t, 2>& threads,
                   const std::array<uint32_t, 2>& perThread = {1, 1},
                   const std::source_location& place = std::source_location::current());

    /// Reads four bytes of a plane as one integer, whatever they hold.
    static constexpr PassImage kWords = IntegerImage(HwFormat::R32);

private:
    /// Constants as they lie in memory, in up to 20 registers of 16 bytes.
    struct Block {
        std::array<std::byte, 20 * kRegister> bytes{};
        size_t size = 0;  ///< of `bytes` in use
    };
    struct Picture {
        const HwSurface* plane;
        PassImage image;   ///< how the shader reads it
        TextureSize size;  ///< where it ends for the shader; 0: with the plane
    };
    struct Buffer {
        const HwSurface* plane;
        uint32_t elementBytes;
        uint32_t elements;  ///< how many the shader can access
        bool isWritten;
    };
    struct TargetPlane {
        const HwSurface* plane;
        ChannelOrder order;
        HwFormat format;
    };

    ComputePass& AddBlock(std::span<const std::byte> bytes);
    Status Dispatch(const std::array<uint32_t, 3>& groups, const std::array<uint16_t, 2>& threads) const;
    Status WriteCommands(const std::array<uint32_t, 3>& groups, const std::array<uint16_t, 2>& threads) const;
    programs::DispatchBlock DescribeDispatch(const std::array<uint32_t, 3>& groups,
                                             const std::array<uint16_t, 2>& threads) const;
    Status WriteConstants(GpuBlockList& blocks, const programs::DispatchBlock& dispatch) const;
    template <typename Pass, typename Visit>
    static bool VisitPlanes(Pass& pass, Visit visit);
    void BindPlanes(PacketWriter& writer, const ShaderLibrary& shaders) const;
    void SyncWritten(PacketWriter& writer) const;

    GpuDevice& device_;
    const Shader shader_;
    const uint32_t tag_;
    FixedList<Block, 2> constants_;
    FixedList<Picture, 8> images_;
    FixedList<Buffer, 16> buffers_;
    FixedList<TargetPlane, 4> targets_;
    std::optional<std::array<uint32_t, 2>> reportedSize_, reportedGroup_;  ///< empty: the real ones
    bool isOneDimension_ = false;
    bool hasNumbers_ = true;    ///< see `ReportsSizesOnly`
    uint32_t sharedBytes_ = 0;  ///< 0: the shader's usual size
};

}  // namespace mmd
