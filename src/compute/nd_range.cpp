#include "compute/nd_range.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <optional>

#include "compute/event.h"
#include "gpu/aligned_planes.h"
#include "gpu/binding_table.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "kernels/shader/compute_program.h"
#include "module/device_base.h"
#include "programs/dispatch_block.h"
#include "services/bytes.h"
#include "services/pooled_memory.h"

// Runs kernels. A dispatch is one run of a kernel by many threads, in groups that can share memory. The GPU
// runs them in waves of 64. What the kernel reads and writes is bound to slots first.

namespace mmd::compute {
namespace {

using Size = std::array<uint32_t, 3>;

/// The threads of a dispatch: `count` groups of `size` threads.
struct Groups {
    uint32_t dimensions = 1;
    Size offset{};
    Size count{1, 1, 1};
    Size size{1, 1, 1};  // threads of each
};

/// Constants that each kernel reads besides its arguments. Sizes and offsets are known to the kernels' code.
struct DispatchConstants {
    programs::DispatchBlock block{};
    Size offset{};  // of the first thread
    std::array<uint32_t, 9> unused1{};
    Size offsetAgain{};  // kernels expect it at both places
    uint32_t unused2 = 0;
    Size wave{64, 1, 1};  // threads of a wave
    uint32_t unused3 = 0;
    Size waves{};  // of the whole range, in each dimension
    uint32_t unused4 = 0;
    Size groupsPerWave{};  // in each dimension, rounded down
    std::array<uint32_t, 13> unused5{};
};
static_assert(sizeof(DispatchConstants) == 256 && offsetof(DispatchConstants, offsetAgain) == 144 &&
              offsetof(DispatchConstants, groupsPerWave) == 192);

/// The room that constants take: each part of them begins at a multiple of the alignment.
uint32_t RoundUp(size_t bytes) { return static_cast<uint32_t>(AlignUp(bytes, Context::kConstantAlignment)); }

/// The largest size of groups that divides `items` threads evenly: `most`, a power of two, or a smaller one.
uint32_t ChooseGroupSize(uint64_t items, uint32_t most) {
    uint32_t size = most;
    while (items % size != 0) size /= 2;
    return size;
}

/// Divides the threads into groups, of up to 256 threads if the caller doesn't say how.
CallStatus DivideIntoGroups(const NDRange& range, Groups& groups) {
    // Groups chosen here have up to 256 threads, 64 in a dimension. Callers may ask for 0xFFFF in each.
    constexpr uint32_t kThreads = 256, kMostAcross = 64, kMostThreads = 0xFFFF;
    uint32_t left = kThreads;  // threads that the group may still have in the next dimensions
    groups.dimensions = range.dimensions;
    for (uint32_t i = 0; i < range.dimensions; ++i) {
        const uint64_t items = range.globalSize[i];
        if (items == 0) return CallStatus::InvalidGlobalWorkSize;
        const uint64_t size =
            range.localSize ? range.localSize[i] : ChooseGroupSize(items, std::min(left, kMostAcross));
        if (!range.localSize) left /= static_cast<uint32_t>(size);
        if (size == 0 || size > kMostThreads || items % size != 0 || items > UINT32_MAX)
            return CallStatus::InvalidWorkGroupSize;
        groups.size[i] = static_cast<uint32_t>(size);
        groups.count[i] = static_cast<uint32_t>(items / size);
        if (range.offset) groups.offset[i] = static_cast<uint32_t>(range.offset[i]);
    }
    return CallStatus::Success;
}

/// The GPU's description of a sampler: one that the kernel always uses, or the one that was set for it.
SamplerBinding DescribeSampler(const SamplerInfo& sampler, const Bindings& bindings) {
    using GpuSampler = Bindings::Sampler;
    const auto describe = [](uint32_t mode, uint32_t filter) {
        return SamplerBinding{
            .addressModes = {mode, mode, mode}, .magnification = filter, .minification = filter};
    };
    if (!sampler.isConstant) {
        const auto bound = std::ranges::find(bindings.samplers, sampler.index, &Bindings::Sampler::slot);
        return bound == bindings.samplers.end() ? describe(GpuSampler::kClampToEdge, 0)
                                                : describe(bound->addressMode, bound->filter);
    }
    // A constant sampler has its addressing in bits 1 to 3, and its filter in bits 4 and 5 (2: linear).
    const uint32_t addressing = sampler.value & 0xE;
    uint32_t mode = GpuSampler::kClampToEdge;
    if (addressing == 2) mode = GpuSampler::kRepeat;
    if (addressing == 6) mode = GpuSampler::kClamp;
    if (addressing == 8) mode = GpuSampler::kMirroredRepeat;
    return describe(mode, (sampler.value & 0x30) == 0x20);
}

/// Writes the GPU commands for one run of a kernel. Only under the graphics lock.
class Dispatch {
public:
    Dispatch(Kernel& kernel, const Bindings& bindings, const Groups& groups)
        : kernel_(kernel), bindings_(bindings), groups_(groups) {}

    /// Makes room for data and constants. That may submit what was recorded before, so it comes before Write.
    bool Prepare();
    Status Write();

private:
    GpuDevice& HostDevice() const { return kernel_.GetContext().HostDevice(); }

    Status FindImages(AlignedPlanes& planes);
    bool PrepareData();
    uint32_t CountConstants() const;
    DispatchConstants DescribeDispatch() const;
    void BindConstants(BindingTable& table, std::span<const std::byte> data, uint32_t slot);
    void BindData(BindingTable& table) const;
    void BindArguments(BindingTable& table);
    void BindBuffer(BindingTable& table, const Bindings::Buffer& buffer);
    void SyncWritten(PacketWriter& writer) const;

    Kernel& kernel_;
    const Bindings& bindings_;
    const Groups& groups_;
};

/// Checks that the kernel can run, and makes room for its data and constants.
bool Dispatch::Prepare() {
    const bool hasPlanes = std::ranges::all_of(
        bindings_.buffers, [](const auto& buffer) { return buffer.plane || !buffer.data.empty(); });
    return kernel_.Info().code && hasPlanes && PrepareData() &&
           kernel_.GetContext().ReserveConstants(CountConstants());
}

Status Dispatch::Write() {
    GpuDevice& device = HostDevice();
    AlignedPlanes planes(device);
    Status status = FindImages(planes);
    if (status == Status::Ok) {
        const CommandScope scope(device);
        scope->SetComputeStream(true);
        device.GetPerfMonitor().OnKernel(kernel_.libraryId);
        scope->Bindings().Reset();
        BindArguments(scope->Bindings());
        status = RunComputeProgram(
            *scope, *kernel_.Info().code, kernel_.code,
            {.groups = groups_.count, .threads = groups_.size, .localBytes = bindings_.localBytes});
        if (status == Status::Ok) SyncWritten(*scope);
    }
    planes.WriteBack();
    return status;
}

/// Finds for each image a plane that the kernel can use: the image itself, or a copy.
Status Dispatch::FindImages(AlignedPlanes& planes) {
    kernel_.images.clear();
    for (const Bindings::Image& image : bindings_.images) {
        kernel_.images.push_back(planes.Take(*image.plane, image.binding.access));
        if (!kernel_.images.back()) return Status::OutOfMemory;
    }
    return Status::Ok;
}

/// Copies the data that all kernels of the program read to GPU memory, on the first run.
bool Dispatch::PrepareData() {
    const DataSegment& data = kernel_.Data();
    if (data.binding == DataSegment::Binding::None || data.bytes.empty() || kernel_.data) return true;
    OwnedSurface surface;
    if (CreateSurface(HostDevice(), surface, RoundUp(data.bytes.size()), 1, SurfaceFormat::X8,
                      kWrittenByCpu) != Status::Ok)
        return false;
    SurfaceLock lock(*surface);
    if (lock.Result() != Status::Ok) return false;
    std::ranges::copy(data.bytes, lock.Bytes().first(data.bytes.size()).begin());
    if (lock.Unlock() != Status::Ok) return false;
    kernel_.data = std::move(surface);
    return true;
}

/// Bytes that the constants of this run take: the dispatch's own, the argument block, and copied buffers.
uint32_t Dispatch::CountConstants() const {
    uint32_t bytes = sizeof(DispatchConstants) + RoundUp(bindings_.valueBytes);
    for (const Bindings::Buffer& buffer : bindings_.buffers) bytes += RoundUp(buffer.data.size());
    return bytes;
}

/// Tells the kernel the numbers of its threads, groups and waves.
DispatchConstants Dispatch::DescribeDispatch() const {
    DispatchConstants constants{.offset = groups_.offset, .offsetAgain = groups_.offset};
    programs::DispatchBlock& block = constants.block;
    block.dimensions = groups_.dimensions;
    block.localSize = groups_.size;
    block.groups = groups_.count;
    block.privateBytes = kernel_.Info().privateBytes;
    block.sharedBytes = bindings_.localBytes;
    for (size_t i = 0; i < 3; ++i) {
        block.globalSize[i] = groups_.count[i] * groups_.size[i];
        constants.waves[i] = block.globalSize[i] / constants.wave[i];
        constants.groupsPerWave[i] = constants.wave[i] / groups_.size[i];
    }
    return constants;
}

void Dispatch::BindConstants(BindingTable& table, std::span<const std::byte> data, uint32_t slot) {
    Context& context = kernel_.GetContext();
    const uint32_t place = context.StoreConstants(data);
    context.ConstantPlane().BindConstants(table, static_cast<uint32_t>(data.size()), place, slot);
}

/// Binds the data that all kernels of the program read.
void Dispatch::BindData(BindingTable& table) const {
    if (!kernel_.data) return;
    const DataSegment& data = kernel_.Data();
    const auto bytes = static_cast<uint32_t>(data.bytes.size());
    const HwSurface& plane = *kernel_.data->MainPlane();
    if (data.binding == DataSegment::Binding::Constants)
        plane.BindConstants(table, bytes, /*start=*/0, data.slot);
    else
        plane.BindWritableBuffer(table, kernel_.Info().dataSlot, /*elementSize=*/1, bytes, /*start=*/0);
}

void Dispatch::BindArguments(BindingTable& table) {
    const DispatchConstants constants = DescribeDispatch();
    BindConstants(table, std::as_bytes(std::span(&constants, 1)), /*slot=*/0);
    if (bindings_.valueBytes != 0)
        BindConstants(table, std::span(bindings_.values).first(bindings_.valueBytes), /*slot=*/1);
    BindData(table);
    for (size_t i = 0; i < kernel_.images.size(); ++i)
        kernel_.images[i]->BindImage(table, bindings_.images[i].slot, bindings_.images[i].binding);
    for (const SamplerInfo& sampler : kernel_.Info().samplers)
        table.SetSampler(sampler.index, DescribeSampler(sampler, bindings_));
    for (const Bindings::Buffer& buffer : bindings_.buffers) BindBuffer(table, buffer);
}

/// Binds memory to which a pointer points: an object, a plane, or data of the kernel itself.
void Dispatch::BindBuffer(BindingTable& table, const Bindings::Buffer& buffer) {
    const bool hasData = !buffer.data.empty();
    const uint32_t bytes = buffer.elementBytes * buffer.elements;
    if (hasData && buffer.memory == MemoryKind::Constants) {
        BindConstants(table, buffer.data, buffer.slot);
    } else if (hasData) {
        Context& context = kernel_.GetContext();
        const uint32_t place = context.StoreConstants(buffer.data);
        context.ConstantPlane().BindWritableBuffer(table, buffer.slot, buffer.elementBytes, buffer.elements,
                                                   place);
    } else if (buffer.memory == MemoryKind::Constants) {
        buffer.plane->BindConstants(table, bytes, buffer.start, buffer.slot);
    } else {
        // If some pointers share a slot, all slots cover all memory, as arguments are addresses then.
        const bool hasSharedSlot = kernel_.Info().hasSharedSlot;
        buffer.plane->BindWritableBuffer(table, buffer.slot, buffer.elementBytes, buffer.elements,
                                         hasSharedSlot ? 0 : buffer.start, /*absolute=*/hasSharedSlot);
    }
}

/// Writes the caches back that hold what the kernel has written.
void Dispatch::SyncWritten(PacketWriter& writer) const {
    for (size_t i = 0; i < kernel_.images.size(); ++i)
        if (bindings_.images[i].binding.access == ImageAccess::Write) kernel_.images[i]->SyncCaches(writer);
    for (const Bindings::Buffer& buffer : bindings_.buffers)
        if (buffer.plane) buffer.plane->SyncCaches(writer);
}

/// A run of a kernel, as a command. If its queue defers, it copies the arguments, as callers may change them.
/// It takes surfaces that it shares with the host's applications before the kernel runs, and returns them
/// afterwards. Kernels use a copy of some, which has to be updated first, and written back in the end.
class NDRangeCommand final : public Command, public PooledMemory {
public:
    explicit NDRangeCommand(Kernel& kernel) : Command(kernel), kernel_(kernel) {}

    void SetGroups(const Groups& groups) { groups_ = groups; }

    void KeepArguments() {
        kept_ = kernel_.GetBindings();
        objects_ = kept_->ShareObjects();
    }

    bool Execute() override;
    bool ReturnSurfaces() override;
    bool UsesSharedSurfaces() const override;
    bool IsLost() const override;

private:
    const Bindings& GetBindings() const { return kept_ ? *kept_ : kernel_.GetBindings(); }

    /// Calls `visit(object, uses)` for all shared objects that still exist. `uses`: kReadUse and kWriteUse.
    template <typename Visit>
    void ForEachShared(Visit visit) const {
        for (const Bindings::Image& image : GetBindings().images) {
            const bool isRead = image.binding.access == ImageAccess::Read;
            if (image.object && image.object->IsShared() && image.object->IsUsable())
                visit(*image.object, isRead ? VideoSurface::kReadUse : VideoSurface::kWriteUse);
        }
        for (const Bindings::Buffer& buffer : GetBindings().buffers) {
            if (buffer.object && buffer.object->IsShared() && buffer.object->IsUsable())
                visit(*buffer.object, VideoSurface::kReadUse | VideoSurface::kWriteUse);
        }
    }

    bool TakeShared() const;
    void NoteWritten() const;

    Kernel& kernel_;
    Groups groups_;
    std::optional<Bindings> kept_;         ///< the copied arguments; empty: those of the kernel count
    std::vector<Ref<MemObject>> objects_;  ///< keeps the objects among the copied arguments
    bool isBack_ = true;                   ///< all copies were written back
};

/// Takes the shared surfaces, writes the commands, and notes what they write.
bool NDRangeCommand::Execute() {
    const std::scoped_lock recording(kernel_.GetContext().HostDevice().GraphicsLock());
    Dispatch dispatch(kernel_, GetBindings(), groups_);
    if (IsLost() || !dispatch.Prepare()) return false;
    const CommandLossWatch watch;  // notices commands that don't get to the GPU
    ForEachShared([](const MemObject& object, uint32_t) { object.SharedSurface().BeginGraphicsUse(); });
    if (!TakeShared() || watch.FailIfLost(dispatch.Write()) != Status::Ok) {
        ReturnSurfaces();
        return false;
    }
    NoteWritten();
    // Before the command counts as done, as applications then read the surfaces.
    ForEachShared([&](const MemObject& object, uint32_t) {
        isBack_ = object.CopyToSharedSurface() == Status::Ok && isBack_;
    });
    NoteBatch(kernel_.GetContext().HostDevice());
    return true;
}

/// Returns all shared surfaces to the host's applications. Returns false if a copy that the kernel used
/// instead couldn't be written back: its contents are lost.
bool NDRangeCommand::ReturnSurfaces() {
    const std::scoped_lock recording(kernel_.GetContext().HostDevice().GraphicsLock());
    ForEachShared([](const MemObject& object, uint32_t) { object.SharedSurface().EndGraphicsUse(); });
    return isBack_;
}

bool NDRangeCommand::UsesSharedSurfaces() const {
    bool isAnyShared = false;
    ForEachShared([&](const MemObject&, uint32_t) { isAnyShared = true; });
    return isAnyShared;
}

/// Whether a bound object can't be used any more, as its shared surface has ended, or the host has laid it
/// out anew. The kernel can never run then, and the queue drops the command.
bool NDRangeCommand::IsLost() const {
    const auto isGone = [](const auto& binding) { return binding.object && !binding.object->IsUsable(); };
    return std::ranges::any_of(GetBindings().images, isGone) ||
           std::ranges::any_of(GetBindings().buffers, isGone);
}

/// Marks everything that the kernel can write as written.
void NDRangeCommand::NoteWritten() const {
    for (const Bindings::Image& image : GetBindings().images)
        if (image.object && image.binding.access != ImageAccess::Read) image.object->NoteWritten();
    for (const Bindings::Buffer& buffer : GetBindings().buffers)
        if (buffer.object && !buffer.isOnlyRead) buffer.object->NoteWritten();
}

/// Prepares the shared surfaces, and updates the copies that kernels use instead of them.
bool NDRangeCommand::TakeShared() const {
    bool isTaken = true;
    ForEachShared([&](const MemObject& object, uint32_t uses) {
        isTaken = object.PrepareShared(uses) == Status::Ok && isTaken;
        isTaken = isTaken && object.CopyFromSharedSurface() == Status::Ok;
    });
    return isTaken;
}

/// Checks the range as far as that is possible without its sizes.
CallStatus CheckRange(const Kernel& kernel, const NDRange& range) {
    if (range.dimensions < 1 || range.dimensions > 3) return CallStatus::InvalidWorkDimension;
    if (!range.globalSize) return CallStatus::InvalidGlobalWorkSize;
    const bool needsSize = kernel.Info().hasWorkGroupSize;
    return !range.localSize && needsSize ? CallStatus::InvalidWorkGroupSize : CallStatus::Success;
}

/// Divides a checked range into groups, and checks that the kernel can run with these.
CallStatus FindGroups(const Kernel& kernel, const NDRange& range, Groups& groups) {
    const KernelInfo& info = kernel.Info();
    if (const CallStatus status = DivideIntoGroups(range, groups); status != CallStatus::Success)
        return status;
    if (info.hasWorkGroupSize && groups.size != info.workGroupSize) return CallStatus::InvalidWorkGroupSize;
    if (!kernel.AreArgsSet()) return CallStatus::InvalidKernelArgs;
    const bool fits = kernel.GetBindings().localBytes <= MostLocalBytes(kernel.GetContext().HostDevice());
    return fits ? CallStatus::Success : CallStatus::OutOfResources;
}

/// Makes the command, without a copy of the arguments.
Result<NDRangeCommand> MakeCommand(Kernel& kernel, CommandQueue& queue, const NDRange& range,
                                   const WaitList& wait) {
    if (const CallStatus status = CheckRange(kernel, range); status != CallStatus::Success) return status;
    auto command = Ref<NDRangeCommand>::Adopt(new NDRangeCommand(kernel));
    if (const CallStatus status = command->Init(queue, wait, kRunKernel); status != CallStatus::Success)
        return status;
    Groups groups;
    if (const CallStatus status = FindGroups(kernel, range, groups); status != CallStatus::Success)
        return status;
    command->SetGroups(groups);
    return command;
}

}  // namespace

CallStatus RunAtOnce(Kernel& kernel, const NDRange& range) try {
    Groups groups;
    CallStatus status = CheckRange(kernel, range);
    if (status == CallStatus::Success) status = FindGroups(kernel, range, groups);
    if (status != CallStatus::Success) return status;
    Context& context = kernel.GetContext();
    const std::scoped_lock recording(context.HostDevice().GraphicsLock());
    Dispatch dispatch(kernel, kernel.GetBindings(), groups);
    if (!dispatch.Prepare()) return CallStatus::OutOfResources;
    const CommandLossWatch watch;  // notices commands that don't get to the GPU
    return watch.FailIfLost(dispatch.Write()) == Status::Ok ? CallStatus::Success
                                                            : CallStatus::OutOfResources;
} catch (const std::bad_alloc&) {
    return CallStatus::OutOfHostMemory;
}

CallStatus EnqueueNDRangeKernel(Kernel& kernel, CommandQueue* queue, const NDRange& range,
                                const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    const Result<NDRangeCommand> command = MakeCommand(kernel, *queue, range, wait);
    if (!command.object) return command.status;
    if (queue->Defers()) command.object->KeepArguments();
    return Submit(*queue, *command.object, wait);
}

Result<Command> PrepareNDRange(Kernel& kernel, CommandQueue& queue, const NDRange& range,
                               const WaitList& wait) {
    Result<NDRangeCommand> command = MakeCommand(kernel, queue, range, wait);
    if (!command.object) return command.status;
    command.object->KeepArguments();
    return std::move(command.object);
}

}  // namespace mmd::compute
