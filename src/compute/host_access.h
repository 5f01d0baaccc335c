#pragma once

#include <cstddef>
#include <cstdint>

#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd::compute {

// The CPU's access to memory objects: copies in a queue's order, or maps, which give an address for a while.

/// Memory of the application. A read has a destination, a write a source; the other one is null.
struct HostMemory {
    void* destination = nullptr;
    const void* source = nullptr;
};

/// A copy between the application's memory and a part of an image.
struct ImageTransfer {
    HostMemory host;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;  ///< in the application's memory; 0: no gaps between rows
    uint64_t slicePitch = 0;
};
CallStatus EnqueueImageTransfer(CommandQueue* queue, MemObject* image, const ImageTransfer& transfer,
                                bool blocking, const WaitList& wait);
/// Copies at once. The region must lie inside the image.
bool TransferImage(MemObject& image, const ImageTransfer& transfer);

/// A copy between the application's memory and a part of a buffer.
struct BufferTransfer {
    HostMemory host;
    uint64_t offset = 0;
    uint64_t size = 0;
};
CallStatus EnqueueBufferTransfer(CommandQueue* queue, MemObject* buffer, const BufferTransfer& transfer,
                                 bool blocking, const WaitList& wait);
bool TransferBuffer(MemObject& buffer, const BufferTransfer& transfer);

/// What an application does with mapped memory. Exactly one of them is set.
enum MapFlags : uint64_t { kMapRead = 0x1, kMapWrite = 0x2, kMapInvalidate = 0x4 };

/// The address of mapped memory. Null if the call fails.
struct Mapped {
    std::byte* address = nullptr;
    CallStatus status = CallStatus::Success;
};
/// The part of an image that an application wants to map, and where it wants the pitches.
struct ImageMap {
    uint64_t flags = 0;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t* rowPitchOut = nullptr;
    uint64_t* slicePitchOut = nullptr;  ///< may be null
};
Mapped EnqueueMapImage(CommandQueue* queue, MemObject& image, const ImageMap& map, bool blocking,
                       const WaitList& wait);
struct BufferMap {
    uint64_t flags = 0;
    uint64_t offset = 0;
    uint64_t size = 0;
};
Mapped EnqueueMapBuffer(CommandQueue* queue, MemObject& buffer, const BufferMap& map, bool blocking,
                        const WaitList& wait);
/// Ends the map at `address`, or the newest one for null.
CallStatus EnqueueUnmap(CommandQueue* queue, MemObject* object, const void* address, const WaitList& wait);

}  // namespace mmd::compute
