#include "compute/host_access.h"

#include <cstring>
#include <memory>
#include <utility>

#include "compute/copy_fill.h"
#include "compute/event.h"
#include "compute/host_map.h"
#include "services/pooled_memory.h"

namespace mmd::compute {
namespace {

void Move(const HostMemory& host, uint64_t hostOffset, std::byte* gpu, uint64_t bytes) {
    if (host.destination)
        std::memcpy(static_cast<std::byte*>(host.destination) + hostOffset, gpu, bytes);
    else
        std::memcpy(gpu, static_cast<const std::byte*>(host.source) + hostOffset, bytes);
}

/// Copies `part` at once. The region of `transfer` isn't used, as the image's format may have changed since.
bool TransferPart(MemObject& image, const ImageTransfer& transfer, const ObjectPart& part);

/// A copy that waits for its turn in a queue. The application's memory has to exist until then.
class TransferCommand final : public Command {
public:
    TransferCommand(MemObject& image, const ImageTransfer& transfer)
        : Command(image),
          object_(image),
          image_(transfer),
          part_(PartOf(image, transfer.origin, transfer.region)) {
        image_.origin = image_.region = nullptr;  // they belong to the caller
    }
    TransferCommand(MemObject& buffer, const BufferTransfer& transfer)
        : Command(buffer), object_(buffer), buffer_(transfer) {}

    bool Execute() override {
        return buffer_.size == 0 ? TransferPart(object_, image_, part_) : TransferBuffer(object_, buffer_);
    }
    /// The queue drops the command if the host has ended the object's surface, or laid it out anew.
    bool IsLost() const override { return !object_.Use(); }

private:
    MemObject& object_;
    ImageTransfer image_;
    ObjectPart part_;  ///< of the image
    BufferTransfer buffer_;
};

/// What a map or an unmap does when its turn in the queue comes. If it needn't wait for events, the call
/// itself has done all, and the command is just there for its event.
class MapCommand final : public Command {
public:
    using Step = bool (HostMap::*)();

    explicit MapCommand(MemObject& object, std::shared_ptr<HostMap> map = {}, Step step = nullptr)
        : Command(object), object_(object), map_(std::move(map)), step_(step) {}

    bool Execute() override { return !step_ || (*map_.*step_)(); }
    bool IsLost() const override { return step_ && !object_.Use(); }

private:
    MemObject& object_;
    const std::shared_ptr<HostMap> map_;
    const Step step_;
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

/// Maps a part of an object. The contents arrive later if the command waits. Null, with `status`, on failure.
std::shared_ptr<HostMap> Map(CommandQueue& queue, MemObject& object, const ObjectPart& part, uint64_t flags,
                             bool blocking, const WaitList& wait, uint32_t commandType, CallStatus& status) {
    WaitingQueue self{Ref<CommandQueue>::Share(&queue)};
    status = queue.SubmitReady(self);  // sends the earlier commands
    if (status != CallStatus::Success) return {};
    status = CallStatus::OutOfResources;
    if (object.Planes().empty()) return {};
    const bool othersWait = self.empty();  // an event of the application has taken `self`, to send them later
    const bool isLater = wait.count != 0 || othersWait;
    auto map = std::allocate_shared<HostMap>(PooledAllocator<HostMap>(), object, part, flags != kMapRead);
    if (!map->Begin(isLater)) return {};
    const auto command = Ref<MapCommand>::Adopt(isLater ? new MapCommand(object, map, &HostMap::Fetch)
                                                        : new MapCommand(object));
    status = command->Init(queue, wait, commandType);
    if (status != CallStatus::Success) return {};
    status = Submit(queue, *command, wait, blocking);
    if (status != CallStatus::Success) return {};
    object.AddMap(map);
    return map;
}

bool TransferPart(MemObject& image, const ImageTransfer& transfer, const ObjectPart& part) {
    const SurfaceUse use = image.Use();
    HostWindow window(image);
    if (!use || !window.Open()) return false;
    // Offsets in the application's memory. Images have one slice, so `slicePitch` is the distance of planes.
    uint64_t planeStart = 0, planeEnd = 0;
    ForEachRow(image, part, [&](const PartRow& row) {
        const uint64_t pitch = transfer.rowPitch != 0 ? transfer.rowPitch : row.bytes;
        if (row.index == 0) planeStart = planeEnd;
        Move(transfer.host, planeStart + pitch * row.index, row.In(window.PlaneOf(row.plane)), row.bytes);
        planeEnd = planeStart + (transfer.slicePitch != 0 ? transfer.slicePitch : pitch * (row.index + 1));
    });
    return window.Close(transfer.host.source ? &part : nullptr);
}

}  // namespace

bool TransferImage(MemObject& image, const ImageTransfer& transfer) {
    return TransferPart(image, transfer, PartOf(image, transfer.origin, transfer.region));
}

/// Copies a part of a buffer. Where a tiled surface's linear copy is shorter than its tiles, reads get zeros.
bool TransferBuffer(MemObject& buffer, const BufferTransfer& transfer) {
    const SurfaceUse use = buffer.Use();
    HostWindow window(buffer);
    if (!use || buffer.Planes().empty() || !window.Open()) return false;
    const std::span<std::byte> bytes = window.Bytes(transfer.offset, transfer.size);
    Move(transfer.host, 0, bytes.data(), bytes.size());
    if (transfer.host.destination)
        std::memset(static_cast<std::byte*>(transfer.host.destination) + bytes.size(), 0,
                    transfer.size - bytes.size());
    const ObjectPart part{.offset = transfer.offset, .size = transfer.size};
    return window.Close(transfer.host.source ? &part : nullptr);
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
    CallStatus status{};
    const auto mapped = Map(*queue, image, PartOf(image, map.origin, map.region), map.flags, blocking, wait,
                            kMapImage, status);
    if (!mapped) return {nullptr, status};
    *map.rowPitchOut = mapped->Pitch();
    if (map.slicePitchOut) *map.slicePitchOut = 0;
    return {mapped->Address()};
}

Mapped EnqueueMapBuffer(CommandQueue* queue, MemObject& buffer, const BufferMap& map, bool blocking,
                        const WaitList& wait) {
    if (!queue) return {nullptr, CallStatus::InvalidCommandQueue};
    if (map.size == 0 || !Fits(map.offset, map.size, buffer.byteSize))
        return {nullptr, CallStatus::InvalidValue};
    if (const CallStatus status = CheckMap(buffer, map.flags); status != CallStatus::Success)
        return {nullptr, status};
    CallStatus status{};
    const auto mapped = Map(*queue, buffer, {.offset = map.offset, .size = map.size}, map.flags, blocking,
                            wait, kMapBuffer, status);
    return {mapped ? mapped->Address() : nullptr, status};
}

/// Ends a map: now, or after the events of `wait`, which may say when the application has written all.
CallStatus EnqueueUnmap(CommandQueue* queue, MemObject* object, const void* address, const WaitList& wait) {
    if (!object) return CallStatus::InvalidMemObject;
    if (!queue) return CallStatus::InvalidCommandQueue;
    std::shared_ptr<HostMap> map = object->TakeMap(address);
    if (!map) return CallStatus::InvalidValue;
    const bool isLater = wait.count != 0;
    const auto command = Ref<MapCommand>::Adopt(isLater ? new MapCommand(*object, map, &HostMap::End)
                                                        : new MapCommand(*object));
    CallStatus status = command->Init(*queue, wait, kUnmap);
    if (status == CallStatus::Success) status = Submit(*queue, *command, wait);
    if (status != CallStatus::Success) {
        object->AddMap(std::move(map));
        return status;
    }
    return isLater || map->End() ? CallStatus::Success : CallStatus::InvalidOperation;
}

}  // namespace mmd::compute
