#include "compute/host_access.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "compute/command_type.h"
#include "compute/copy_fill.h"

namespace mmd::compute {
namespace {

void Move(const HostMemory& host, uint64_t hostOffset, std::byte* gpu, uint64_t bytes) {
    if (host.destination)
        std::memcpy(static_cast<std::byte*>(host.destination) + hostOffset, gpu, bytes);
    else
        std::memcpy(gpu, static_cast<const std::byte*>(host.source) + hostOffset, bytes);
}

/// A transfer in its turn. What the application's pointers name must stay until then.
class TransferCommand final : public Command {
public:
    TransferCommand(MemObject& image, const ImageTransfer& transfer)
        : Command(image), object_(image), image_(transfer) {
        std::copy_n(transfer.origin, 3, origin_.begin());
        std::copy_n(transfer.region, 3, region_.begin());
        image_.origin = origin_.data();
        image_.region = region_.data();
    }
    TransferCommand(MemObject& buffer, const BufferTransfer& transfer)
        : Command(buffer), object_(buffer), buffer_(transfer) {}

    bool Execute() override {
        return image_.origin ? TransferImage(object_, image_) : TransferBuffer(object_, buffer_);
    }
    bool IsLost() const override { return !object_.IsUsable(); }

private:
    MemObject& object_;
    ImageTransfer image_;
    std::array<uint64_t, 3> origin_{}, region_{};
    BufferTransfer buffer_;
};

/// Maps and unmaps reach the surface at once, and only their events follow the queue. Contents that others
/// have yet to write come in their turn.
class MapCommand final : public Command {
public:
    explicit MapCommand(MemObject& object) : Command(object), object_(object) {}

    void FetchLater(bool writes) { fetches_ = true, writes_ = writes; }

    bool Execute() override { return !fetches_ || object_.FetchForHost(writes_); }
    bool IsLost() const override { return fetches_ && !object_.IsUsable(); }

private:
    MemObject& object_;
    bool fetches_ = false;
    bool writes_ = false;
};

/// Checks what both kinds of transfers have in common.
CallStatus CheckTransfer(const CommandQueue* queue, const MemObject* object, const HostMemory& host) {
    if (!object) return CallStatus::InvalidMemObject;
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (!host.destination && !host.source) return CallStatus::InvalidValue;
    const uint64_t refused = host.destination ? MemObject::kHostWriteOnly : MemObject::kHostReadOnly;
    if (object->flags & (refused | MemObject::kHostNoAccess)) return CallStatus::InvalidOperation;
    return CallStatus::Success;
}

template <typename Transfer>
CallStatus EnqueueTransfer(CommandQueue& queue, MemObject& object, const Transfer& transfer, bool blocking,
                           const WaitList& wait, uint32_t commandType) {
    const auto command = Ref<TransferCommand>::Adopt(new TransferCommand(object, transfer));
    const CallStatus status = command->Init(queue, wait, commandType);
    return status == CallStatus::Success ? Submit(queue, *command, wait, blocking) : status;
}

CallStatus CheckMap(const MemObject& object, uint64_t flags) {
    if (flags != kMapRead && flags != kMapWrite && flags != kMapInvalidate)
        return CallStatus::InvalidOperation;
    const uint64_t refused = flags == kMapRead ? MemObject::kHostWriteOnly : MemObject::kHostReadOnly;
    const bool isRefused = object.flags & (refused | MemObject::kHostNoAccess);
    return isRefused ? CallStatus::InvalidOperation : CallStatus::Success;
}

/// Lets the CPU at an object until the scope ends, or for as long as a map lasts.
class HostLock {
public:
    HostLock(MemObject& object, bool isHeld) : object_(object), isHeld_(isHeld) {}
    HostLock(const HostLock&) = delete;
    HostLock& operator=(const HostLock&) = delete;
    ~HostLock() {
        if (isHeld_) object_.UnlockForHost();
    }

    explicit operator bool() const { return isHeld_; }
    void Keep() { isHeld_ = false; }

private:
    MemObject& object_;
    bool isHeld_;
};

/// The address is that of the part, or of an image's first plane.
Mapped Map(CommandQueue& queue, MemObject& object, const BufferMap& part, bool blocking, const WaitList& wait,
           uint32_t commandType) {
    Sleeper self{Ref<CommandQueue>::Share(&queue)};
    if (const CallStatus status = queue.SendReady(self); status != CallStatus::Success)
        return {nullptr, status};
    if (object.Planes().empty()) return {nullptr, CallStatus::OutOfResources};
    const bool writes = part.flags != kMapRead, isLater = wait.count != 0 || self.empty();
    HostLock lock(object, isLater ? object.LockPlaceForHost() : object.LockForHost(writes));
    if (!lock) return {nullptr, CallStatus::OutOfResources};
    const std::span<std::byte> bytes = object.HostBytes(part.offset, part.size);
    if (bytes.size() < part.size) return {nullptr, CallStatus::OutOfResources};
    const auto command = Ref<MapCommand>::Adopt(new MapCommand(object));
    if (isLater) command->FetchLater(writes);
    CallStatus status = command->Init(queue, wait, commandType);
    if (status == CallStatus::Success) status = Submit(queue, *command, wait, blocking);
    if (status != CallStatus::Success) return {nullptr, status};
    lock.Keep();
    ++object.mapCount;
    return {bytes.data()};
}

}  // namespace

bool TransferImage(MemObject& image, const ImageTransfer& transfer) {
    if (!image.LockForHost(transfer.host.source != nullptr)) return false;
    uint64_t planeStart = 0;  // in the application's memory
    for (const ImagePlane& plane : image.Planes()) {
        const PlaneRect rect = image.ScaleRectToPlane(plane, transfer.origin, transfer.region);
        const uint64_t element = ImageElementSize(plane.format), bytes = element * rect.region[0];
        const uint64_t hostPitch = transfer.rowPitch != 0 ? transfer.rowPitch : bytes;
        const auto [data, pitch] = image.HostPlaneOf(plane);
        std::byte* const first = data + rect.origin[1] * pitch + rect.origin[0] * element;
        for (uint64_t y = 0; y < rect.region[1]; ++y)
            Move(transfer.host, planeStart + hostPitch * y, first + pitch * y, bytes);
        planeStart += transfer.slicePitch != 0 ? transfer.slicePitch : hostPitch * rect.region[1];
    }
    return image.UnlockForHost();
}

bool TransferBuffer(MemObject& buffer, const BufferTransfer& transfer) {
    if (buffer.Planes().empty() || !buffer.LockForHost(transfer.host.source != nullptr)) return false;
    const std::span<std::byte> bytes = buffer.HostBytes(transfer.offset, transfer.size);
    Move(transfer.host, 0, bytes.data(), bytes.size());
    if (transfer.host.destination)
        std::memset(static_cast<std::byte*>(transfer.host.destination) + bytes.size(), 0,
                    transfer.size - bytes.size());
    return buffer.UnlockForHost();
}

CallStatus EnqueueImageTransfer(CommandQueue* queue, MemObject* image, const ImageTransfer& transfer,
                                bool blocking, const WaitList& wait) {
    if (const CallStatus status = CheckTransfer(queue, image, transfer.host); status != CallStatus::Success)
        return status;
    if (!IsInside(*image, transfer.origin, transfer.region)) return CallStatus::InvalidValue;
    return EnqueueTransfer(*queue, *image, transfer, blocking, wait,
                           transfer.host.destination ? kReadImage : kWriteImage);
}

CallStatus EnqueueBufferTransfer(CommandQueue* queue, MemObject* buffer, const BufferTransfer& transfer,
                                 bool blocking, const WaitList& wait) {
    if (const CallStatus status = CheckTransfer(queue, buffer, transfer.host); status != CallStatus::Success)
        return status;
    if (transfer.size == 0 || !Fits(transfer.offset, transfer.size, buffer->byteSize))
        return CallStatus::InvalidValue;
    return EnqueueTransfer(*queue, *buffer, transfer, blocking, wait,
                           transfer.host.destination ? kReadBuffer : kWriteBuffer);
}

Mapped EnqueueMapImage(CommandQueue* queue, MemObject& image, const ImageMap& map, bool blocking,
                       const WaitList& wait) {
    if (!queue) return {nullptr, CallStatus::InvalidCommandQueue};
    if (!IsInside(image, map.origin, map.region)) return {nullptr, CallStatus::InvalidValue};
    if (const CallStatus status = CheckMap(image, map.flags); status != CallStatus::Success)
        return {nullptr, status};
    if (!map.rowPitchOut || image.Planes().empty()) return {nullptr, CallStatus::InvalidValue};
    Mapped mapped = Map(*queue, image, {.flags = map.flags}, blocking, wait, kMapImage);
    if (mapped.address) {
        const uint64_t pitch = image.HostPlaneOf(image.Planes().front()).pitch;
        mapped.address += map.origin[1] * pitch + map.origin[0] * ImageElementSize(image.format);
        *map.rowPitchOut = pitch;
        if (map.slicePitchOut) *map.slicePitchOut = 0;
    }
    return mapped;
}

Mapped EnqueueMapBuffer(CommandQueue* queue, MemObject& buffer, const BufferMap& map, bool blocking,
                        const WaitList& wait) {
    if (!queue) return {nullptr, CallStatus::InvalidCommandQueue};
    if (map.size == 0 || !Fits(map.offset, map.size, buffer.byteSize))
        return {nullptr, CallStatus::InvalidValue};
    if (const CallStatus status = CheckMap(buffer, map.flags); status != CallStatus::Success)
        return {nullptr, status};
    return Map(*queue, buffer, map, blocking, wait, kMapBuffer);
}

CallStatus EnqueueUnmap(CommandQueue* queue, MemObject* object, const WaitList& wait) {
    if (!object) return CallStatus::InvalidMemObject;
    if (!queue) return CallStatus::InvalidCommandQueue;
    if (object->mapCount == 0) return CallStatus::InvalidValue;
    const auto command = Ref<MapCommand>::Adopt(new MapCommand(*object));
    CallStatus status = command->Init(*queue, wait, kUnmap);
    if (status == CallStatus::Success) status = Submit(*queue, *command, wait);
    if (status != CallStatus::Success) return status;
    --object->mapCount;
    return object->UnlockForHost() ? CallStatus::Success : CallStatus::InvalidOperation;
}

}  // namespace mmd::compute
