#include "compute/host_access.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "compute/command_type.h"
#include "compute/copy_fill.h"
#include "compute/create_object.h"

namespace mmd {
namespace {

void Move(const ZupHostMemory& host, uint64_t hostOffset, std::byte* gpu, uint64_t bytes) {
    if (host.destination)
        std::memcpy(static_cast<std::byte*>(host.destination) + hostOffset, gpu, bytes);
    else
        std::memcpy(gpu, static_cast<const std::byte*>(host.source) + hostOffset, bytes);
}

/// A transfer in its turn. What the application's pointers name must stay until then.
class TransferCommand final : public ZupCommand {
public:
    TransferCommand(ZupMemObject& image, const ZupImageTransfer& transfer)
        : ZupCommand(image), object_(image), image_(transfer) {
        std::copy_n(transfer.origin, 3, origin_.begin());
        std::copy_n(transfer.region, 3, region_.begin());
        image_.origin = origin_.data();
        image_.region = region_.data();
    }
    TransferCommand(ZupMemObject& buffer, const ZupBufferTransfer& transfer)
        : ZupCommand(buffer), object_(buffer), buffer_(transfer) {}

    bool Execute() override {
        return image_.origin ? ZupTransferImage(object_, image_) : ZupTransferBuffer(object_, buffer_);
    }
    bool IsLost() const override { return !object_.IsUsable(); }

private:
    ZupMemObject& object_;
    ZupImageTransfer image_;
    std::array<uint64_t, 3> origin_{}, region_{};
    ZupBufferTransfer buffer_;
};

/// Maps and unmaps reach the surface at once, and only their events follow the queue. Contents that others
/// have yet to write come in their turn.
class MapCommand final : public ZupCommand {
public:
    explicit MapCommand(ZupMemObject& object) : ZupCommand(object), object_(object) {}

    void FetchLater(bool writes) { fetches_ = true, writes_ = writes; }

    bool Execute() override { return !fetches_ || object_.FetchForHost(writes_); }
    bool IsLost() const override { return fetches_ && !object_.IsUsable(); }

private:
    ZupMemObject& object_;
    bool fetches_ = false;
    bool writes_ = false;
};

/// Checks what both kinds of transfers have in common.
ZupStatus CheckTransfer(const ZupCommandQueue* queue, const ZupMemObject* object, const ZupHostMemory& host) {
    if (!object) return ZupStatus::InvalidMemObject;
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!host.destination && !host.source) return ZupStatus::InvalidValue;
    const uint64_t refused = host.destination ? ZupMemObject::kHostWriteOnly : ZupMemObject::kHostReadOnly;
    if (object->flags & (refused | ZupMemObject::kHostNoAccess)) return ZupStatus::InvalidOperation;
    return ZupStatus::Success;
}

template <typename Transfer>
ZupStatus EnqueueTransfer(ZupCommandQueue& queue, ZupMemObject& object, const Transfer& transfer,
                          bool blocking, const ZupWaitList& wait, uint32_t commandType) {
    const auto command = ZupRef<TransferCommand>::Adopt(new TransferCommand(object, transfer));
    const ZupStatus status = command->Init(queue, wait, commandType);
    return status == ZupStatus::Success ? ZupSubmit(queue, *command, wait, blocking) : status;
}

ZupStatus CheckMap(const ZupMemObject& object, uint64_t flags) {
    if (flags != kZupMapRead && flags != kZupMapWrite && flags != kZupMapInvalidate)
        return ZupStatus::InvalidOperation;
    const uint64_t refused =
        flags == kZupMapRead ? ZupMemObject::kHostWriteOnly : ZupMemObject::kHostReadOnly;
    const bool isRefused = object.flags & (refused | ZupMemObject::kHostNoAccess);
    return isRefused ? ZupStatus::InvalidOperation : ZupStatus::Success;
}

/// Lets the CPU at an object until the scope ends, or for as long as a map lasts.
class HostLock {
public:
    HostLock(ZupMemObject& object, bool isHeld) : object_(object), isHeld_(isHeld) {}
    HostLock(const HostLock&) = delete;
    HostLock& operator=(const HostLock&) = delete;
    ~HostLock() {
        if (isHeld_) object_.UnlockForHost();
    }

    explicit operator bool() const { return isHeld_; }
    void Keep() { isHeld_ = false; }

private:
    ZupMemObject& object_;
    bool isHeld_;
};

/// The address is that of the part, or of an image's first plane.
ZupMapped Map(ZupCommandQueue& queue, ZupMemObject& object, const ZupBufferMap& part, bool blocking,
              const ZupWaitList& wait, uint32_t commandType) {
    if (const ZupStatus status = queue.Flush(); status != ZupStatus::Success) return {nullptr, status};
    if (object.Planes().empty()) return {nullptr, ZupStatus::OutOfResources};
    const bool writes = part.flags != kZupMapRead, isLater = wait.count != 0;
    HostLock lock(object, isLater ? object.LockPlaceForHost() : object.LockForHost(writes));
    if (!lock) return {nullptr, ZupStatus::OutOfResources};
    const std::span<std::byte> bytes = object.HostBytes(part.offset, part.size);
    if (bytes.size() < part.size) return {nullptr, ZupStatus::OutOfResources};
    const auto command = ZupRef<MapCommand>::Adopt(new MapCommand(object));
    if (isLater) command->FetchLater(writes);
    ZupStatus status = command->Init(queue, wait, commandType);
    if (status == ZupStatus::Success) status = ZupSubmit(queue, *command, wait, blocking);
    if (status != ZupStatus::Success) return {nullptr, status};
    lock.Keep();
    ++object.mapCount;
    return {bytes.data()};
}

/// An image of the same size and format whose rows lie one after the other. Null when there is no memory.
ZupRef<ZupMemObject> MakePlain(const ZupMemObject& image) {
    const auto width = static_cast<uint32_t>(image.desc.width * ZupImageElementSize(image.format)),
               height = static_cast<uint32_t>(image.desc.height);
    OwnedSurface surface;
    if (CreateSurface(image.Context().HostDevice(), surface, width, height, SurfaceFormat::X8,
                      {.heapType = HeapType::Visible}) != Status::Ok)
        return {};
    auto plain = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(image.Context(), std::move(surface)));
    if (plain->AttachSurfacePlanes() != ZupStatus::Success) return {};
    ZupImagePlane plane = plain->Planes().front();
    plane.desc = ZupDescribePlane(*plane.plane, image.desc.width, height);
    plane.format = image.format;
    plain->SetPlane(plane);
    return plain;
}

/// Between an image and a buffer that holds its rows one after the other.
struct RowCopy {
    ZupCommandQueue& queue;
    ZupBuiltIn kernel{};
    ZupMemObject& buffer;
    uint64_t offset = 0;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;

    ZupStatus Run(ZupMemObject& image, const ZupWaitList& wait) const {
        const auto view = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(image));
        view->BecomeBuffer();
        return ZupRunBufferRectKernel(queue, kernel, {image, *view, origin, region}, buffer, offset, wait);
    }
    /// A buffer's bytes are what lies in memory, so tiles become rows first, or rows tiles in the end.
    ZupStatus RunThroughRows(ZupMemObject& image, const ZupWaitList& wait) const {
        const ZupRef<ZupMemObject> tiles = ZupCreatePlaneImage(nullptr, &image, 0).object,
                                   rows = MakePlain(*tiles);
        if (!rows) return ZupStatus::OutOfResources;
        const ZupWaitList first{.count = wait.count, .events = wait.events}, last{.eventOut = wait.eventOut};
        if (kernel == ZupBuiltIn::CopyBufferRectToBuffer) {
            const ZupStatus status =
                ZupEnqueueCopyImage(&queue, tiles.Get(), rows.Get(), origin, origin, region, first);
            return status == ZupStatus::Success ? Run(*rows, last) : status;
        }
        ZupStatus status = Run(*rows, first);
        if (status == ZupStatus::Success)
            status = ZupEnqueueCopyImage(&queue, rows.Get(), tiles.Get(), origin, origin, region, last);
        if (status == ZupStatus::Success && last.eventOut)
            (*last.eventOut)->SetCommandType(kCopyBufferToImage);
        return status;
    }
};

ZupStatus CopyRows(ZupCommandQueue* queue, ZupBuiltIn kernel, ZupMemObject* image, ZupMemObject* buffer,
                   const uint64_t* origin, const uint64_t* region, uint64_t offset, const ZupWaitList& wait) {
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (!image || !buffer) return ZupStatus::InvalidMemObject;
    if (!ZupIsInside(*image, origin, region)) return ZupStatus::InvalidValue;
    const RowCopy copy{*queue, kernel, *buffer, offset, origin, region};
    const bool isPlain = ZupIsLinear(*image->Planes().front().plane);
    return isPlain ? copy.Run(*image, wait) : copy.RunThroughRows(*image, wait);
}

}  // namespace

bool ZupTransferImage(ZupMemObject& image, const ZupImageTransfer& transfer) {
    if (!image.LockForHost(transfer.host.source != nullptr)) return false;
    uint64_t planeStart = 0;  // in the application's memory
    for (const ZupImagePlane& plane : image.Planes()) {
        const ZupPlaneRect rect = image.ScaleRectToPlane(plane, transfer.origin, transfer.region);
        const uint64_t element = ZupImageElementSize(plane.format), bytes = element * rect.region[0];
        const uint64_t hostPitch = transfer.rowPitch != 0 ? transfer.rowPitch : bytes;
        const auto [data, pitch] = image.HostPlaneOf(plane);
        std::byte* const first = data + rect.origin[1] * pitch + rect.origin[0] * element;
        for (uint64_t y = 0; y < rect.region[1]; ++y)
            Move(transfer.host, planeStart + hostPitch * y, first + pitch * y, bytes);
        planeStart += transfer.slicePitch != 0 ? transfer.slicePitch : hostPitch * rect.region[1];
    }
    return image.UnlockForHost();
}

bool ZupTransferBuffer(ZupMemObject& buffer, const ZupBufferTransfer& transfer) {
    if (buffer.Planes().empty() || !buffer.LockForHost(transfer.host.source != nullptr)) return false;
    const std::span<std::byte> bytes = buffer.HostBytes(transfer.offset, transfer.size);
    Move(transfer.host, 0, bytes.data(), bytes.size());
    if (transfer.host.destination)
        std::memset(static_cast<std::byte*>(transfer.host.destination) + bytes.size(), 0,
                    transfer.size - bytes.size());
    return buffer.UnlockForHost();
}

ZupStatus ZupEnqueueImageTransfer(ZupCommandQueue* queue, ZupMemObject* image,
                                  const ZupImageTransfer& transfer, bool blocking, const ZupWaitList& wait) {
    if (const ZupStatus status = CheckTransfer(queue, image, transfer.host); status != ZupStatus::Success)
        return status;
    if (!ZupIsInside(*image, transfer.origin, transfer.region)) return ZupStatus::InvalidValue;
    return EnqueueTransfer(*queue, *image, transfer, blocking, wait,
                           transfer.host.destination ? kReadImage : kWriteImage);
}

ZupStatus ZupEnqueueBufferTransfer(ZupCommandQueue* queue, ZupMemObject* buffer,
                                   const ZupBufferTransfer& transfer, bool blocking,
                                   const ZupWaitList& wait) {
    if (const ZupStatus status = CheckTransfer(queue, buffer, transfer.host); status != ZupStatus::Success)
        return status;
    if (transfer.size == 0 || !ZupFits(transfer.offset, transfer.size, buffer->byteSize))
        return ZupStatus::InvalidValue;
    return EnqueueTransfer(*queue, *buffer, transfer, blocking, wait,
                           transfer.host.destination ? kReadBuffer : kWriteBuffer);
}

ZupStatus ZupEnqueueCopyImageToBuffer(ZupCommandQueue* queue, ZupMemObject* image, ZupMemObject* buffer,
                                      const uint64_t* origin, const uint64_t* region, uint64_t offset,
                                      const ZupWaitList& wait) {
    return CopyRows(queue, ZupBuiltIn::CopyBufferRectToBuffer, image, buffer, origin, region, offset, wait);
}

ZupStatus ZupEnqueueCopyBufferToImage(ZupCommandQueue* queue, ZupMemObject* buffer, ZupMemObject* image,
                                      uint64_t offset, const uint64_t* origin, const uint64_t* region,
                                      const ZupWaitList& wait) {
    return CopyRows(queue, ZupBuiltIn::CopyBufferToBufferRect, image, buffer, origin, region, offset, wait);
}

ZupMapped ZupEnqueueMapImage(ZupCommandQueue* queue, ZupMemObject& image, const ZupImageMap& map,
                             bool blocking, const ZupWaitList& wait) {
    if (!queue) return {nullptr, ZupStatus::InvalidCommandQueue};
    if (!ZupIsInside(image, map.origin, map.region)) return {nullptr, ZupStatus::InvalidValue};
    if (const ZupStatus status = CheckMap(image, map.flags); status != ZupStatus::Success)
        return {nullptr, status};
    if (!map.rowPitchOut || image.Planes().empty()) return {nullptr, ZupStatus::InvalidValue};
    ZupMapped mapped = Map(*queue, image, {.flags = map.flags}, blocking, wait, kMapImage);
    if (mapped.address) {
        const uint64_t pitch = image.HostPlaneOf(image.Planes().front()).pitch;
        mapped.address += map.origin[1] * pitch + map.origin[0] * ZupImageElementSize(image.format);
        *map.rowPitchOut = pitch;
        if (map.slicePitchOut) *map.slicePitchOut = 0;
    }
    return mapped;
}

ZupMapped ZupEnqueueMapBuffer(ZupCommandQueue* queue, ZupMemObject& buffer, const ZupBufferMap& map,
                              bool blocking, const ZupWaitList& wait) {
    if (!queue) return {nullptr, ZupStatus::InvalidCommandQueue};
    if (map.size == 0 || !ZupFits(map.offset, map.size, buffer.byteSize))
        return {nullptr, ZupStatus::InvalidValue};
    if (const ZupStatus status = CheckMap(buffer, map.flags); status != ZupStatus::Success)
        return {nullptr, status};
    return Map(*queue, buffer, map, blocking, wait, kMapBuffer);
}

ZupStatus ZupEnqueueUnmap(ZupCommandQueue* queue, ZupMemObject* object, const ZupWaitList& wait) {
    if (!object) return ZupStatus::InvalidMemObject;
    if (!queue) return ZupStatus::InvalidCommandQueue;
    if (object->mapCount == 0) return ZupStatus::InvalidValue;
    const auto command = ZupRef<MapCommand>::Adopt(new MapCommand(*object));
    ZupStatus status = command->Init(*queue, wait, kUnmap);
    if (status == ZupStatus::Success) status = ZupSubmit(*queue, *command, wait);
    if (status != ZupStatus::Success) return status;
    --object->mapCount;
    return object->UnlockForHost() ? ZupStatus::Success : ZupStatus::InvalidOperation;
}

}  // namespace mmd
