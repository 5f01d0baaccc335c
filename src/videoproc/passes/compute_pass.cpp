/*
 * Collects the constants and planes of a compute shader through chained calls, then binds them and
 * dispatches the shader. The order of the calls matters, since positions in the lists decide the
 * slots. `Run` and `RunOver` lead to `Dispatch`, which writes the commands for the planes
 * themselves or, if the shader can't address one of them, for a copy of the pass that points to
 * linear planes. Those are written back after a successful dispatch. The lists hold pointers to
 * the planes, so the surfaces must outlive the run.
 */
#include "videoproc/passes/compute_pass.h"

#include <algorithm>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "services/traced.h"
#include "videoproc/passes/linear_planes.h"
#include "videoproc/passes/plane_part.h"

namespace mmd {

ComputePass& ComputePass::Constants(std::initializer_list<ConstantRegister> registers) {
    return Constants(ConstantList(registers));
}

// The size in use depends on the registers' indices, and a block has room for indices 0 to 19. The
// pass holds at most two such blocks, besides the one for the dispatch.
ComputePass& ComputePass::Constants(const ConstantList& registers) {
    Block& block = constants_.emplace_back();
    WriteConstantRegisters(block.bytes, registers);
    block.size = CountConstantRegisters(registers) * kRegister;
    return *this;
}

// Copies the bytes, so the caller's record may be gone by the time of `Run`. It must fit into the
// 20 registers of a block.
ComputePass& ComputePass::AddBlock(std::span<const std::byte> bytes) {
    Block& block = constants_.emplace_back();
    std::ranges::copy(bytes, block.bytes.begin());
    block.size = bytes.size();
    return *this;
}

ComputePass& ComputePass::Image(const HwSurface& plane, const PassImage& image, const TextureSize& size) {
    images_.push_back({&plane, image, size});
    return *this;
}

ComputePass& ComputePass::Reads(const HwSurface& plane, uint32_t elementBytes, uint32_t elements) {
    // Rounds down, so a rest smaller than one element is out of reach: 1000 bytes hold 62 elements
    // of 16 bytes. A larger `elements` is cut to this count.
    const uint32_t all = plane.GetSizeBytes() / elementBytes;  // if `elements` is 0
    buffers_.push_back(
        {&plane, elementBytes, elements != 0 ? std::min(elements, all) : all, /*isWritten=*/false});
    return *this;
}

ComputePass& ComputePass::Writes(const HwSurface& plane, uint32_t elementBytes) {
    buffers_.push_back({&plane, elementBytes, plane.GetSizeBytes() / elementBytes, /*isWritten=*/true});
    return *this;
}

// Replaces `None` by the plane's format at once, because `Dispatch` takes `None` from
// `VisitPlanes` as the sign of a buffer. Images keep their `None` until they are visited.
ComputePass& ComputePass::Target(const HwSurface& plane, ChannelOrder order, HwFormat format) {
    targets_.push_back({&plane, order, format == HwFormat::None ? plane.format : format});
    return *this;
}

// Changes what `DescribeDispatch` tells the shader, not how many groups run.
ComputePass& ComputePass::ReportsSize(const std::array<uint32_t, 2>& size) {
    reportedSize_ = size;
    return *this;
}

// Without `ReportsSize`, this also changes the reported size of the whole dispatch, which is the
// groups times these threads.
ComputePass& ComputePass::ReportsGroupSize(const std::array<uint32_t, 2>& threads) {
    reportedGroup_ = threads;
    return *this;
}

ComputePass& ComputePass::ReportsOneDimension() {
    isOneDimension_ = true;
    return *this;
}

ComputePass& ComputePass::ReportsSizesOnly() {
    hasNumbers_ = false;
    return *this;
}

ComputePass& ComputePass::SharedBytes(uint32_t bytes) {
    sharedBytes_ = bytes;
    return *this;
}

Status ComputePass::Run(const std::array<uint32_t, 2>& groups, const std::array<uint16_t, 2>& threads,
                        uint32_t layers, const std::source_location& place) {
    return Traced(TraceCategory::VideoProcessing, Dispatch({groups[0], groups[1], layers}, threads), place);
}

// Hands `place` on, so that a failure is logged with the caller's position instead of this one.
Status ComputePass::RunOver(const std::array<uint32_t, 2>& area, const std::array<uint16_t, 2>& threads,
                            const std::array<uint32_t, 2>& perThread, const std::source_location& place) {
    return Run(CountGroups(area, threads, perThread), threads, 1, place);
}

/// Calls `visit` for each plane, with the format in which the shader accesses it (`None` for buffers) and
/// whether it writes it. Stops and returns false once a call does.
template <typename Pass, typename Visit>
bool ComputePass::VisitPlanes(Pass& pass, Visit visit) {
    // The bindings are references into the pass. With a pass that isn't const, `visit` can
    // therefore replace the plane pointers, as `Dispatch` does for its copy.
    for (auto& [plane, image, size] : pass.images_)
        if (!visit(plane, image.format == HwFormat::None ? plane->format : image.format, ImageAccess::Read))
            return false;
    for (auto& buffer : pass.buffers_)
        if (!visit(buffer.plane, HwFormat::None, buffer.isWritten ? ImageAccess::Write : ImageAccess::Read))
            return false;
    for (auto& target : pass.targets_)
        if (!visit(target.plane, target.format, ImageAccess::Write)) return false;
    return true;
}

/// Runs the shader on the planes or, where it can't address their tiles, linear copies that are written back.
Status ComputePass::Dispatch(const std::array<uint32_t, 3>& groups,
                             const std::array<uint16_t, 2>& threads) const {
    const bool canUseAll = VisitPlanes(*this, [](const HwSurface* plane, HwFormat format, ImageAccess) {
        return LinearPlanes::CanAddress(*plane, format);
    });
    // The planes are used directly only if all of them can be addressed. Otherwise each one goes
    // through `linear`.
    if (canUseAll) return WriteCommands(groups, threads);
    LinearPlanes linear(device_);
    // The planes are exchanged in a copy of the pass, so this one keeps pointing to the originals.
    ComputePass onCopies = *this;
    const bool hasCopies =
        VisitPlanes(onCopies, [&linear](const HwSurface*& plane, HwFormat format, ImageAccess access) {
            plane = format == HwFormat::None ? linear.TakeBuffer(*plane, access)
                                             : linear.Take(*plane, format, access);
            return plane != nullptr;
        });
    // A null plane ended the visit early, so nothing is dispatched with a mix of originals and
    // copies.
    const Status status = hasCopies ? onCopies.WriteCommands(groups, threads) : Status::OutOfMemory;
    // After a failure, the copies aren't written back over the original planes.
    return status == Status::Ok ? linear.WriteBack() : status;
}

/// Writes the commands that bind everything and dispatch the shader, in a scope of their own.
Status ComputePass::WriteCommands(const std::array<uint32_t, 3>& groups,
                                  const std::array<uint16_t, 2>& threads) const {
    auto& shaders = device_.Get<ShaderLibrary>();
    const CommandScope scope(device_);
    // The shader comes first: if it can't be bound, the function returns before it writes
    // constants or binds planes.
    Status status = shaders.BindShader(*scope, shader_);
    if (status != Status::Ok) return status;
    if (tag_ != 0) scope->TagPass(tag_);
    status = WriteConstants(*scope->ConstantBlocks(), DescribeDispatch(groups, threads));
    if (status != Status::Ok) return status;
    BindPlanes(*scope, shaders);
    status = shaders.Dispatch(*scope, groups, threads, sharedBytes_);
    // Runs whether or not the dispatch succeeded; `status` still carries the dispatch's result.
    SyncWritten(*scope);
    return status;
}

/// Makes what the shader wrote visible to later work, once for each plane, even if two buffers are the same.
void ComputePass::SyncWritten(PacketWriter& writer) const {
    for (const Buffer* buffer = buffers_.begin(); buffer != buffers_.end(); ++buffer) {
        // Looks for the same plane among the earlier buffers, but counts written ones only. If a
        // plane is added by `Reads`, `Writes` and `Writes` again, the read doesn't hide the first
        // write, which syncs it, and the second write is skipped.
        const bool isDone = std::any_of(buffers_.begin(), buffer, [&](const Buffer& other) {
            return other.isWritten && other.plane == buffer->plane;
        });
        if (buffer->isWritten && !isDone) buffer->plane->SyncCaches(writer);
    }
    for (const TargetPlane& target : targets_) target.plane->SyncCaches(writer);
}

/// Returns what the shader is told about its dispatch: the first constants of every compute shader.
programs::DispatchBlock ComputePass::DescribeDispatch(const std::array<uint32_t, 3>& groups,
                                                      const std::array<uint16_t, 2>& threads) const {
    const auto [across, down] = reportedGroup_.value_or(std::array<uint32_t, 2>{threads[0], threads[1]});
    // By default, 60 by 135 groups of 32 by 8 threads report 1920 by 1080. The group counts below
    // are derived from the reported size and round down: if that is 1900 by 1070, the shader is
    // told 59 by 133 groups, whatever number runs. Neither reported thread count may be 0, as both
    // are divisors.
    const auto [width, height] = reportedSize_.value_or(std::array{groups[0] * across, groups[1] * down});
    programs::DispatchBlock block{.globalSize = {width, height, groups[2]},
                                  .dimensions = isOneDimension_  ? 1u
                                                : groups[2] == 1 ? 2u
                                                                 : 3u,
                                  .localSize = {across, down, 1},
                                  .groups = {width / across, height / down, groups[2]}};
    if (!hasNumbers_) block.numbers = {};
    return block;
}

/// Writes `dispatch` and the caller's blocks to the shader's slots, from 0 on.
Status ComputePass::WriteConstants(GpuBlockList& blocks, const programs::DispatchBlock& dispatch) const {
    Status status = blocks.Write(0, std::as_bytes(std::span(&dispatch, 1)));
    uint32_t slot = 1;
    // Slots follow the order in which the blocks were added. After a failed write, the remaining
    // blocks are skipped and the first error is returned.
    for (const auto& [bytes, size] : constants_)
        if (status == Status::Ok) status = blocks.Write(slot++, std::span(bytes).first(size));
    return status;
}

void ComputePass::BindPlanes(PacketWriter& writer, const ShaderLibrary& shaders) const {
    // Images and targets each count their slots from 0 in the order of their calls, while buffers
    // get theirs from the shader library.
    for (uint32_t i = 0; i < images_.size(); ++i) {
        const auto& [plane, image, size] = images_[i];
        BindPassImage(writer.Bindings(), *plane, i, image, size);
    }
    for (size_t i = 0; i < buffers_.size(); ++i) {
        const Buffer& buffer = buffers_[i];  // has a slot that depends on the shader
        // Buffers that are only read are bound as writable too. `isWritten` matters for the linear
        // copies and for `SyncWritten`, not here.
        buffer.plane->BindWritableBuffer(writer.Bindings(), shaders.GetBindingSlot(shader_, i),
                                         buffer.elementBytes, buffer.elements, 0);
    }
    for (uint32_t i = 0; i < targets_.size(); ++i)
        targets_[i].plane->BindRenderTarget(writer, i, targets_[i].format, NumberKind::Unset,
                                            targets_[i].order);
}

}  // namespace mmd
