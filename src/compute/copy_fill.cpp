#include "compute/copy_fill.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>

#include "compute/command_type.h"
#include "compute/kernel.h"
#include "compute/nd_range.h"
#include "services/bytes.h"

namespace mmd {
namespace {

using Pair = std::array<uint32_t, 2>;  // x, y

Pair MakePair(uint64_t x, uint64_t y) { return {static_cast<uint32_t>(x), static_cast<uint32_t>(y)}; }

/// A built-in kernel while its arguments are set. Others wait with theirs until the command has a copy.
class Launch {
public:
    Launch(ZupCommandQueue& queue, ZupBuiltIn kernel)
        : queue_(queue),
          lock_(queue.Context().BuiltInLock()),
          kernel_(queue.Context().GetBuiltInKernel(kernel)) {}

    explicit operator bool() const { return static_cast<bool>(kernel_); }
    ZupKernel* operator->() const { return kernel_.Get(); }
    /// Sets the arguments from `first` on; false when one of them is refused.
    template <typename... Values>
    bool SetArgs(uint32_t first, const Values&... values) {
        return ((kernel_->SetArg(first++, values) == ZupStatus::Success) && ...);
    }

    // Kernels leave out by themselves what is in the last groups, but beyond the size.
    ZupStatus RunLine(uint64_t count, const ZupWaitList& wait, uint32_t commandType) {
        constexpr uint64_t kGroup = 64;
        const uint64_t items = AlignUp(count, kGroup);
        return Run({.dimensions = 1, .globalSize = &items, .localSize = &kGroup}, wait, commandType);
    }
    ZupStatus RunRows(const Pair& size, const uint64_t* offset, const ZupWaitList& wait,
                      uint32_t commandType) {
        constexpr std::array<uint64_t, 2> kGroup{8, 8};
        const std::array items{AlignUp(size[0], kGroup[0]), AlignUp(size[1], kGroup[1])};
        return Run(
            {.dimensions = 2, .offset = offset, .globalSize = items.data(), .localSize = kGroup.data()}, wait,
            commandType);
    }

private:
    ZupStatus Run(const ZupNDRange& range, const ZupWaitList& wait, uint32_t commandType) {
        const ZupResult<ZupCommand> command = ZupPrepareNDRange(*kernel_, queue_, range, wait);
        lock_.unlock();
        if (!command.object) return command.status;
        if (command.object->Event()) command.object->Event()->SetCommandType(commandType);
        return ZupSubmit(queue_, *command.object, wait);
    }

    ZupCommandQueue& queue_;
    std::unique_lock<platform::Mutex> lock_;
    const ZupRef<ZupKernel> kernel_;
};

bool Overlap(uint64_t first, uint64_t second, uint64_t size) {
    return first <= second + size && second <= first + size;
}

/// A copy moves bits, whatever they mean.
ZupChannelType BitsOf(ZupChannelType type) {
    switch (ZupChannelTypeSize(type)) {
        case 1:
            return ZupChannelType::UnsignedInt8;
        case 2:
            return ZupChannelType::UnsignedInt16;
        case 4:
            return ZupChannelType::UnsignedInt32;
        default:
            return type;
    }
}

struct PlaneRegion {
    Pair source;
    Pair target;
    Pair size;
};

ZupStatus CopyImagePlane(ZupCommandQueue& queue, ZupMemObject& source, ZupImagePlane from,
                         ZupMemObject& target, ZupImagePlane to, const PlaneRegion& region,
                         const ZupWaitList& wait) {
    if (from.format != to.format) return ZupStatus::ImageFormatMismatch;
    Launch kernel(queue, ZupBuiltIn::CopyImage);
    if (!kernel) return ZupStatus::OutOfResources;
    from.format.type = to.format.type = BitsOf(from.format.type);
    if (kernel->SetArgPlaneImage(0, &source, from) != ZupStatus::Success ||
        kernel->SetArgPlaneImage(1, &target, to) != ZupStatus::Success ||
        !kernel.SetArgs(2, region.source, region.target, region.size))
        return ZupStatus::OutOfResources;
    return kernel.RunRows(region.size, nullptr, wait, kCopyImage);
}

ZupBuiltIn FillOf(ZupChannelType type) {
    switch (type) {
        case ZupChannelType::UnsignedInt8:
        case ZupChannelType::UnsignedInt16:
        case ZupChannelType::UnsignedInt32:
            return ZupBuiltIn::FillImageUint;
        case ZupChannelType::SignedInt8:
        case ZupChannelType::SignedInt16:
        case ZupChannelType::SignedInt32:
            return ZupBuiltIn::FillImageInt;
        default:
            return ZupBuiltIn::FillImageFloat;
    }
}

/// Takes missing pitches from the region. False when the rectangle doesn't lie in its buffer.
bool CheckRect(ZupBufferRect& rect, const uint64_t* region) {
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

}  // namespace

bool ZupIsInside(const ZupMemObject& image, const uint64_t* origin, const uint64_t* region) {
    if (!origin || !region || region[2] != 1) return false;
    const std::array<uint64_t, 3> size{image.desc.width, image.desc.height, image.desc.depth};
    for (size_t i = 0; i < size.size(); ++i) {
        if (region[i] == 0 || !ZupFits(origin[i], region[i], size[i])) return false;
    }
    return true;
}

ZupStatus ZupEnqueueCopyImage(ZupCommandQueue* queue, ZupMemObject* source, ZupMemObject* target,
                              const uint64_t* sourceOrigin, const uint64_t* targetOrigin,
                              const uint64_t* region, const ZupWaitList& wait) {
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!source || !target) return ZupStatus::InvalidMemObject;
    if (source->format != target->format || source->Planes().size() != target->Planes().size())
        return ZupStatus::ImageFormatMismatch;
    if (!ZupIsInside(*source, sourceOrigin, region) || !ZupIsInside(*target, targetOrigin, region))
        return ZupStatus::InvalidValue;
    if (source == target && Overlap(sourceOrigin[0], targetOrigin[0], region[0]) &&
        Overlap(sourceOrigin[1], targetOrigin[1], region[1]))
        return ZupStatus::MemCopyOverlap;
    ZupWaitList planeWait = wait;
    for (size_t i = 0; i < source->Planes().size(); ++i) {
        const ZupImagePlane &from = source->Planes()[i], &to = target->Planes()[i];
        const ZupPlaneRect read = source->ScaleRectToPlane(from, sourceOrigin, region);
        const ZupPlaneRect write = target->ScaleRectToPlane(to, targetOrigin, region);
        const ZupStatus status = CopyImagePlane(*queue, *source, from, *target, to,
                                                {.source = MakePair(read.origin[0], read.origin[1]),
                                                 .target = MakePair(write.origin[0], write.origin[1]),
                                                 .size = MakePair(read.region[0], read.region[1])},
                                                planeWait);
        if (status != ZupStatus::Success) return status;
        planeWait.eventOut = nullptr;
    }
    return ZupStatus::Success;
}

ZupStatus ZupEnqueueFillImage(ZupMemObject& image, ZupCommandQueue* queue, const void* color,
                              const uint64_t* origin, const uint64_t* region, const ZupWaitList& wait) {
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!color || !ZupIsInside(image, origin, region)) return ZupStatus::InvalidValue;
    Launch kernel(*queue, FillOf(image.format.type));
    std::array<uint32_t, 4> numbers;
    std::memcpy(numbers.data(), color, sizeof(numbers));
    const Pair end = MakePair(origin[0] + region[0], origin[1] + region[1]);
    if (!kernel || !kernel.SetArgs(0, &image, end, numbers)) return ZupStatus::OutOfResources;
    return kernel.RunRows(MakePair(region[0], region[1]), origin, wait, kFillImage);
}

ZupStatus ZupEnqueueCopyBuffer(ZupCommandQueue* queue, ZupMemObject* source, ZupMemObject* target,
                               uint64_t sourceOffset, uint64_t targetOffset, uint64_t size,
                               const ZupWaitList& wait) {
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!source || !target) return ZupStatus::InvalidMemObject;
    if (size == 0 || !ZupFits(sourceOffset, size, source->byteSize) ||
        !ZupFits(targetOffset, size, target->byteSize))
        return ZupStatus::InvalidValue;
    if (source == target && Overlap(sourceOffset, targetOffset, size)) return ZupStatus::MemCopyOverlap;
    Launch kernel(*queue, ZupBuiltIn::CopyBuffer);
    if (!kernel) return ZupStatus::OutOfResources;
    if ((sourceOffset | targetOffset | size) % 4 != 0) return ZupStatus::InvalidValue;
    const auto from = static_cast<uint32_t>(sourceOffset / 4), to = static_cast<uint32_t>(targetOffset / 4);
    const auto count = static_cast<uint32_t>(size / 4);
    if (!kernel.SetArgs(0, source, target, from, to, count)) return ZupStatus::OutOfResources;
    return kernel.RunLine(count, wait, kCopyBuffer);
}

ZupStatus ZupEnqueueCopyBufferRect(ZupCommandQueue* queue, ZupBufferRect source, ZupBufferRect target,
                                   const uint64_t* region, const ZupWaitList& wait) {
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!source.buffer || !target.buffer) return ZupStatus::InvalidMemObject;
    if (!source.origin || !target.origin || !region || region[0] == 0 || region[1] == 0 || region[2] == 0 ||
        !CheckRect(source, region) || !CheckRect(target, region))
        return ZupStatus::InvalidValue;
    Launch kernel(*queue, ZupBuiltIn::CopyBufferRect);
    if (!kernel) return ZupStatus::OutOfResources;
    const uint64_t inDwords =
        source.origin[0] | target.origin[0] | source.rowPitch | target.rowPitch | region[0];
    if (region[2] != 1 || source.origin[2] != 0 || target.origin[2] != 0 || inDwords % 4 != 0)
        return ZupStatus::InvalidValue;
    const Pair size = MakePair(region[0] / 4, region[1]);
    if (!kernel.SetArgs(0, source.buffer, target.buffer, MakePair(source.origin[0] / 4, source.origin[1]),
                        MakePair(target.origin[0] / 4, target.origin[1]), size,
                        static_cast<uint32_t>(source.rowPitch / 4),
                        static_cast<uint32_t>(target.rowPitch / 4)))
        return ZupStatus::OutOfResources;
    return kernel.RunRows(size, nullptr, wait, kCopyBufferRect);
}

ZupStatus ZupEnqueueFillBuffer(ZupMemObject& buffer, ZupCommandQueue* queue, const void* pattern,
                               uint64_t patternSize, uint64_t offset, uint64_t size,
                               const ZupWaitList& wait) {
    constexpr size_t kBlock = 128;
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!pattern || !std::has_single_bit(patternSize) || patternSize > kBlock ||
        !ZupFits(offset, size, buffer.byteSize) || (size | offset) % patternSize != 0)
        return ZupStatus::InvalidValue;
    const bool inDwords = (offset | size) % 4 == 0;
    Launch kernel(*queue, inDwords ? ZupBuiltIn::FillBufferUint : ZupBuiltIn::FillBufferUchar);
    if (!kernel) return ZupStatus::OutOfResources;
    const uint32_t unit = inDwords ? 4 : 1;
    const auto units = static_cast<uint32_t>(std::max<uint64_t>(1, patternSize / unit));
    const auto count = static_cast<uint32_t>(size / unit);

    std::array<std::byte, kBlock> block{};
    for (size_t at = 0; at < kBlock; at += patternSize) std::memcpy(&block[at], pattern, patternSize);
    ZupMemObject* const target = &buffer;
    if (!kernel.SetArgs(0, target) || kernel->SetArgData(1, block) != ZupStatus::Success ||
        !kernel.SetArgs(2, static_cast<uint32_t>(offset / unit), units, count))
        return ZupStatus::OutOfResources;
    return kernel.RunLine(count / units, wait, kFillBuffer);
}

ZupStatus ZupRunBufferRectKernel(ZupCommandQueue& queue, ZupBuiltIn builtIn, const ZupImageRows& rows,
                                 ZupMemObject& buffer, uint64_t offset, const ZupWaitList& wait) {
    const ZupMemObject& image = rows.image;
    if (!ZupIsInside(image, rows.origin, rows.region)) return ZupStatus::InvalidValue;
    Launch kernel(queue, builtIn);
    if (!kernel) return ZupStatus::OutOfResources;
    const uint64_t element = ZupImageElementSize(image.format);
    const uint64_t width = rows.region[0] * element, x = rows.origin[0] * element;
    if (!ZupFits(offset, width * rows.region[1], buffer.byteSize)) return ZupStatus::InvalidValue;
    if ((image.desc.rowPitch | image.desc.width * element | width | x | offset) % 4 != 0)
        return ZupStatus::InvalidValue;
    const bool toBuffer = builtIn == ZupBuiltIn::CopyBufferRectToBuffer;
    ZupMemObject *const source = toBuffer ? &rows.view : &buffer, *const target =
                                                                      toBuffer ? &buffer : &rows.view;
    const Pair size = MakePair(width / 4, rows.region[1]);
    if (!kernel.SetArgs(0, source, target, static_cast<uint32_t>(offset / 4), MakePair(x / 4, rows.origin[1]),
                        static_cast<uint32_t>(image.desc.rowPitch / 4), size))
        return ZupStatus::OutOfResources;
    return kernel.RunRows(size, nullptr, wait, toBuffer ? kCopyImageToBuffer : kCopyBufferToImage);
}

}  // namespace mmd
