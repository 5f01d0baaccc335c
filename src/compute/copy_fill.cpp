#include "compute/copy_fill.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>
#include <utility>

#include "compute/create_object.h"
#include "compute/event.h"
#include "compute/kernel.h"
#include "compute/nd_range.h"
#include "programs/kernels/kernel_name.h"
#include "services/bytes.h"

namespace mmd::compute {
namespace {

/// x and y, as kernels take them.
using Pair = std::array<uint32_t, 2>;

constexpr uint32_t kSource = 0;  ///< The argument that copies between buffers read.

Pair MakePair(uint64_t x, uint64_t y) { return {static_cast<uint32_t>(x), static_cast<uint32_t>(y)}; }

/// Runs a built-in kernel. Threads share it, so others wait from construction until its arguments are copied.
class Launch {
public:
    Launch(CommandQueue& queue, KernelName kernel)
        : queue_(queue),
          lock_(queue.GetContext().BuiltInLock()),
          kernel_(queue.GetContext().GetBuiltInKernel(kernel)) {}

    explicit operator bool() const { return static_cast<bool>(kernel_); }
    Kernel* operator->() const { return kernel_.Get(); }
    /// Sets the arguments from number `first` on. Returns false if one is refused.
    template <typename... Values>
    bool SetArgs(uint32_t first, const Values&... values) {
        return ((kernel_->SetArg(first++, values) == CallStatus::Success) && ...);
    }

    // Run as many whole groups as needed. The kernels themselves skip what lies beyond the size.
    CallStatus RunLine(uint64_t count, const WaitList& wait, uint32_t commandType) {
        constexpr uint64_t kGroup = 64;
        const uint64_t items = AlignUp(count, kGroup);
        return Run({.dimensions = 1, .globalSize = &items, .localSize = &kGroup}, wait, commandType);
    }
    CallStatus RunRows(const Pair& size, const uint64_t* offset, const WaitList& wait, uint32_t commandType) {
        constexpr std::array<uint64_t, 2> kGroup{8, 8};
        const std::array items{AlignUp(size[0], kGroup[0]), AlignUp(size[1], kGroup[1])};
        return Run(
            {.dimensions = 2, .offset = offset, .globalSize = items.data(), .localSize = kGroup.data()}, wait,
            commandType);
    }

private:
    /// Makes the command, lets other threads have the kernel, and submits.
    CallStatus Run(const NDRange& range, const WaitList& wait, uint32_t commandType) {
        const Result<Command> command = PrepareNDRange(*kernel_, queue_, range, wait);
        lock_.unlock();
        if (!command.object) return command.status;
        if (command.object->GetEvent()) command.object->GetEvent()->SetCommandType(commandType);
        return Submit(queue_, *command.object, wait);
    }

    CommandQueue& queue_;
    std::unique_lock<platform::Mutex> lock_;
    const Ref<Kernel> kernel_;
};

/// Whether two ranges of the same size overlap or touch. Copies refuse both, OpenCL only the former.
bool Overlap(uint64_t first, uint64_t second, uint64_t size) {
    return first <= second + size && second <= first + size;
}

/// The format in which a copy moves elements without a change of their bits: unsigned integers of the same
/// size. 10-10-10 becomes a single number. Kernels can't read other packed formats (5-6-5).
ImageFormat BitsOf(const ImageFormat& format) {
    const ChannelOrder order = format.type == ChannelType::UnormInt101010 ? ChannelOrder::R : format.order;
    switch (ChannelTypeSize(format.type)) {
        case 1: return {order, ChannelType::UnsignedInt8};
        case 2: return {order, ChannelType::UnsignedInt16};
        case 4: return {order, ChannelType::UnsignedInt32};
        default: return format;
    }
}

struct PlaneRegion {
    Pair source;
    Pair target;
    Pair size;
};

CallStatus CopyImagePlane(CommandQueue& queue, MemObject& source, ImagePlane from, MemObject& target,
                          ImagePlane to, const PlaneRegion& region, const WaitList& wait) {
    if (from.format != to.format) return CallStatus::ImageFormatMismatch;
    Launch kernel(queue, KernelName::CopyImage);
    if (!kernel) return CallStatus::OutOfResources;
    from.format = to.format = BitsOf(from.format);
    if (kernel->SetArgPlaneImage(0, &source, from) != CallStatus::Success ||
        kernel->SetArgPlaneImage(1, &target, to) != CallStatus::Success ||
        !kernel.SetArgs(2, region.source, region.target, region.size))
        return CallStatus::OutOfResources;
    return kernel.RunRows(region.size, nullptr, wait, kCopyImage);
}

KernelName FillOf(ChannelType type) {
    switch (type) {
        case ChannelType::UnsignedInt8:
        case ChannelType::UnsignedInt16:
        case ChannelType::UnsignedInt32: return KernelName::FillImageUint;
        case ChannelType::SignedInt8:
        case ChannelType::SignedInt16:
        case ChannelType::SignedInt32: return KernelName::FillImageInt;
        default: return KernelName::FillImageFloat;
    }
}

/// Fills in missing pitches. Returns false if the rectangle doesn't lie inside its buffer.
bool CheckRect(BufferRect& rect, const uint64_t* region) {
    if (rect.rowPitch == 0) rect.rowPitch = region[0];
    if (rect.slicePitch == 0) rect.slicePitch = region[1] * rect.rowPitch;
    const std::array<uint64_t, 3> steps{1, rect.rowPitch, rect.slicePitch};
    uint64_t last = 0;
    for (size_t i = 0; i < steps.size(); ++i) {
        uint64_t index, distance;
        if (__builtin_add_overflow(rect.origin[i], region[i] - 1, &index) ||
            __builtin_mul_overflow(index, steps[i], &distance) ||
            __builtin_add_overflow(last, distance, &last))
            return false;
    }
    return last < rect.buffer->byteSize;
}

/// Makes a linear image with the same size and format. Null without memory.
Ref<MemObject> MakeLinear(const MemObject& image) {
    const auto width = static_cast<uint32_t>(image.desc.width * ImageElementSize(image.format)),
               height = static_cast<uint32_t>(image.desc.height);
    OwnedSurface surface;
    if (CreateSurface(image.GetContext().HostDevice(), surface, width, height, SurfaceFormat::X8,
                      {.heapType = HeapType::Visible, .cpuUse = CpuUse::Reads}) != Status::Ok)
        return {};
    auto linear = Ref<MemObject>::Adopt(new MemObject(image.GetContext(), std::move(surface)));
    if (linear->AttachSurfacePlanes() != CallStatus::Success) return {};
    ImagePlane plane = linear->Planes().front();
    plane.desc = DescribePlane(*plane.plane, image.desc.width, height);
    plane.format = image.format;
    linear->SetPlane(plane);
    return linear;
}

/// A copy between an image and a buffer that holds its rows one after the other.
struct RowCopy {
    CommandQueue& queue;
    bool toBuffer = false;
    MemObject& buffer;
    uint64_t offset = 0;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;

    CallStatus Run(MemObject& image, const WaitList& wait) const;
    CallStatus RunThroughRows(MemObject& image, const WaitList& wait) const;
};

/// Copies a linear image. The kernel copies dwords, so all sizes and offsets must be whole ones. Whatever the
/// region, the width of the whole image has to be, too.
CallStatus RowCopy::Run(MemObject& image, const WaitList& wait) const {
    const auto view = Ref<MemObject>::Adopt(new MemObject(image));
    view->BecomeBuffer();
    Launch kernel(queue, toBuffer ? KernelName::CopyBufferRectToBuffer : KernelName::CopyBufferToBufferRect);
    if (!kernel) return CallStatus::OutOfResources;
    const uint64_t element = ImageElementSize(image.format);
    const uint64_t width = region[0] * element, x = origin[0] * element;
    if (!Fits(offset, width * region[1], buffer.byteSize)) return CallStatus::InvalidValue;
    if ((image.desc.rowPitch | image.desc.width * element | width | x | offset) % 4 != 0)
        return CallStatus::InvalidValue;
    MemObject* source = view.Get();
    MemObject* target = &buffer;
    if (!toBuffer) std::swap(source, target);
    const Pair size = MakePair(width / 4, region[1]);
    if (!kernel.SetArgs(0, source, target, static_cast<uint32_t>(offset / 4), MakePair(x / 4, origin[1]),
                        static_cast<uint32_t>(image.desc.rowPitch / 4), size))
        return CallStatus::OutOfResources;
    kernel->NoteOnlyRead(kSource);
    return kernel.RunRows(size, nullptr, wait, toBuffer ? kCopyImageToBuffer : kCopyBufferToImage);
}

/// Copies a tiled image by way of a linear one, since a buffer has no tiles.
CallStatus RowCopy::RunThroughRows(MemObject& image, const WaitList& wait) const {
    const Ref<MemObject> tiles = CreatePlaneImage(nullptr, &image, 0).object, rows = MakeLinear(*tiles);
    if (!rows) return CallStatus::OutOfResources;
    const WaitList first{.count = wait.count, .events = wait.events}, last{.eventOut = wait.eventOut};
    if (toBuffer) {
        const CallStatus status =
            EnqueueCopyImage(&queue, tiles.Get(), rows.Get(), origin, origin, region, first);
        return status == CallStatus::Success ? Run(*rows, last) : status;
    }
    CallStatus status = Run(*rows, first);
    if (status == CallStatus::Success)
        status = EnqueueCopyImage(&queue, rows.Get(), tiles.Get(), origin, origin, region, last);
    // The event comes from the second step, which has called it a copy between images.
    if (status == CallStatus::Success && last.eventOut) (*last.eventOut)->SetCommandType(kCopyBufferToImage);
    return status;
}

CallStatus CopyRows(CommandQueue* queue, bool toBuffer, MemObject* image, MemObject* buffer,
                    const uint64_t* origin, const uint64_t* region, uint64_t offset, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!image || !buffer) return CallStatus::InvalidMemObject;
    if (!IsInside(*image, origin, region)) return CallStatus::InvalidValue;
    const RowCopy copy{*queue, toBuffer, *buffer, offset, origin, region};
    SurfaceUse use = image->Use();
    if (!use) return CallStatus::InvalidMemObject;
    const bool isLinear = image->Planes().front().plane->IsLinear();
    use.reset();  // the copy may wait for events
    return isLinear ? copy.Run(*image, wait) : copy.RunThroughRows(*image, wait);
}

}  // namespace

bool IsInside(const MemObject& image, const uint64_t* origin, const uint64_t* region) {
    if (!origin || !region || region[2] != 1) return false;
    const std::array<uint64_t, 3> size{image.desc.width, image.desc.height, image.desc.depth};
    for (size_t i = 0; i < size.size(); ++i) {
        if (region[i] == 0 || !Fits(origin[i], region[i], size[i])) return false;
    }
    return true;
}

/// Copies a region plane by plane. The event follows the last of them.
CallStatus EnqueueCopyImage(CommandQueue* queue, MemObject* source, MemObject* target,
                            const uint64_t* sourceOrigin, const uint64_t* targetOrigin,
                            const uint64_t* region, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!source || !target) return CallStatus::InvalidMemObject;
    if (source->format != target->format || source->Planes().size() != target->Planes().size())
        return CallStatus::ImageFormatMismatch;
    if (!IsInside(*source, sourceOrigin, region) || !IsInside(*target, targetOrigin, region))
        return CallStatus::InvalidValue;
    if (source == target && Overlap(sourceOrigin[0], targetOrigin[0], region[0]) &&
        Overlap(sourceOrigin[1], targetOrigin[1], region[1]))
        return CallStatus::MemCopyOverlap;
    const size_t planes = source->Planes().size();
    for (size_t i = 0; i < planes; ++i) {
        const ImagePlane& from = source->Planes()[i];
        // Planes of YUY2 are called RGBA in images, but Yuy2 in surfaces of the host. The bits are equal.
        ImagePlane to = target->Planes()[i];
        if (source->format.order == ChannelOrder::Yuy2) to.format = from.format;
        const PlaneRect read = source->ScaleRectToPlane(from, sourceOrigin, region);
        const PlaneRect write = target->ScaleRectToPlane(to, targetOrigin, region);
        const CallStatus status = CopyImagePlane(*queue, *source, from, *target, to,
                                                 {.source = MakePair(read.origin[0], read.origin[1]),
                                                  .target = MakePair(write.origin[0], write.origin[1]),
                                                  .size = MakePair(read.region[0], read.region[1])},
                                                 {.count = wait.count,
                                                  .events = wait.events,
                                                  .eventOut = i + 1 == planes ? wait.eventOut : nullptr});
        if (status != CallStatus::Success) return status;
    }
    return CallStatus::Success;
}

CallStatus EnqueueFillImage(MemObject& image, CommandQueue* queue, const void* color, const uint64_t* origin,
                            const uint64_t* region, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!color || !IsInside(image, origin, region)) return CallStatus::InvalidValue;
    Launch kernel(*queue, FillOf(image.format.type));
    std::array<uint32_t, 4> numbers;
    std::memcpy(numbers.data(), color, sizeof(numbers));
    const Pair end = MakePair(origin[0] + region[0], origin[1] + region[1]);
    if (!kernel || !kernel.SetArgs(0, &image, end, numbers)) return CallStatus::OutOfResources;
    return kernel.RunRows(MakePair(region[0], region[1]), origin, wait, kFillImage);
}

/// Copies a range of bytes, in whole dwords.
CallStatus EnqueueCopyBuffer(CommandQueue* queue, MemObject* source, MemObject* target, uint64_t sourceOffset,
                             uint64_t targetOffset, uint64_t size, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!source || !target) return CallStatus::InvalidMemObject;
    if (size == 0 || !Fits(sourceOffset, size, source->byteSize) ||
        !Fits(targetOffset, size, target->byteSize))
        return CallStatus::InvalidValue;
    if (source == target && Overlap(sourceOffset, targetOffset, size)) return CallStatus::MemCopyOverlap;
    Launch kernel(*queue, KernelName::CopyBuffer);
    if (!kernel) return CallStatus::OutOfResources;
    if ((sourceOffset | targetOffset | size) % 4 != 0) return CallStatus::InvalidValue;
    const auto from = static_cast<uint32_t>(sourceOffset / 4), to = static_cast<uint32_t>(targetOffset / 4);
    const auto count = static_cast<uint32_t>(size / 4);
    if (!kernel.SetArgs(0, source, target, from, to, count)) return CallStatus::OutOfResources;
    kernel->NoteOnlyRead(kSource);
    return kernel.RunLine(count, wait, kCopyBuffer);
}

/// Copies a rectangle of one slice, in whole dwords.
CallStatus EnqueueCopyBufferRect(CommandQueue* queue, BufferRect source, BufferRect target,
                                 const uint64_t* region, const WaitList& wait) {
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!source.buffer || !target.buffer) return CallStatus::InvalidMemObject;
    if (!source.origin || !target.origin || !region) return CallStatus::InvalidValue;
    const bool isEmpty = region[0] == 0 || region[1] == 0 || region[2] == 0;
    if (isEmpty || !CheckRect(source, region) || !CheckRect(target, region)) return CallStatus::InvalidValue;
    Launch kernel(*queue, KernelName::CopyBufferRect);
    if (!kernel) return CallStatus::OutOfResources;
    const uint64_t inDwords =
        source.origin[0] | target.origin[0] | source.rowPitch | target.rowPitch | region[0];
    if (region[2] != 1 || source.origin[2] != 0 || target.origin[2] != 0 || inDwords % 4 != 0)
        return CallStatus::InvalidValue;
    const Pair size = MakePair(region[0] / 4, region[1]);
    if (!kernel.SetArgs(0, source.buffer, target.buffer, MakePair(source.origin[0] / 4, source.origin[1]),
                        MakePair(target.origin[0] / 4, target.origin[1]), size,
                        static_cast<uint32_t>(source.rowPitch / 4),
                        static_cast<uint32_t>(target.rowPitch / 4)))
        return CallStatus::OutOfResources;
    kernel->NoteOnlyRead(kSource);
    return kernel.RunRows(size, nullptr, wait, kCopyBufferRect);
}

/// Repeats a pattern of 1 to 128 bytes, as dwords where that is possible. Each thread writes it once.
CallStatus EnqueueFillBuffer(MemObject& buffer, CommandQueue* queue, const void* pattern,
                             uint64_t patternSize, uint64_t offset, uint64_t size, const WaitList& wait) {
    constexpr size_t kBlock = 128;
    if (!queue) return CallStatus::InvalidCommandQueue;
    const bool isPattern = pattern && std::has_single_bit(patternSize) && patternSize <= kBlock;
    if (!isPattern || !Fits(offset, size, buffer.byteSize) || (size | offset) % patternSize != 0)
        return CallStatus::InvalidValue;
    const bool inDwords = (offset | size) % 4 == 0;
    Launch kernel(*queue, inDwords ? KernelName::FillBufferWords : KernelName::FillBufferBytes);
    if (!kernel) return CallStatus::OutOfResources;
    const uint32_t unit = inDwords ? 4 : 1;
    const auto patternUnits = static_cast<uint32_t>(std::max<uint64_t>(1, patternSize / unit));
    const auto count = static_cast<uint32_t>(size / unit);

    // A pattern that is shorter than a dword is repeated, so that it fills one.
    std::array<std::byte, kBlock> block{};
    for (size_t at = 0; at < kBlock; at += patternSize) std::memcpy(&block[at], pattern, patternSize);
    MemObject* const target = &buffer;
    if (!kernel.SetArgs(0, target) || kernel->SetArgData(1, block) != CallStatus::Success ||
        !kernel.SetArgs(2, static_cast<uint32_t>(offset / unit), patternUnits, count))
        return CallStatus::OutOfResources;
    return kernel.RunLine(count / patternUnits, wait, kFillBuffer);
}

CallStatus EnqueueCopyImageToBuffer(CommandQueue* queue, MemObject* image, MemObject* buffer,
                                    const uint64_t* origin, const uint64_t* region, uint64_t offset,
                                    const WaitList& wait) {
    return CopyRows(queue, /*toBuffer=*/true, image, buffer, origin, region, offset, wait);
}

CallStatus EnqueueCopyBufferToImage(CommandQueue* queue, MemObject* buffer, MemObject* image, uint64_t offset,
                                    const uint64_t* origin, const uint64_t* region, const WaitList& wait) {
    return CopyRows(queue, /*toBuffer=*/false, image, buffer, origin, region, offset, wait);
}

}  // namespace mmd::compute
