#pragma once

#include <cstddef>
#include <cstdint>

#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd::compute {

// How an application's memory and that of the GPU meet: by copies in the order of a queue, and by maps.

/// One of the two pointers is null: a read has a destination, a write a source.
struct HostMemory {
    void* destination = nullptr;
    const void* source = nullptr;
};

struct ImageTransfer {
    HostMemory host;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;  ///< in the application's memory; 0: rows follow each other
    uint64_t slicePitch = 0;
};
CallStatus EnqueueImageTransfer(CommandQueue* queue, MemObject* image, const ImageTransfer& transfer,
                                bool blocking, const WaitList& wait);
/// At once. The region must lie inside the image.
bool TransferImage(MemObject& image, const ImageTransfer& transfer);

struct BufferTransfer {
    HostMemory host;
    uint64_t offset = 0;
    uint64_t size = 0;
};
CallStatus EnqueueBufferTransfer(CommandQueue* queue, MemObject* buffer, const BufferTransfer& transfer,
                                 bool blocking, const WaitList& wait);
bool TransferBuffer(MemObject& buffer, const BufferTransfer& transfer);

/// What an application does with mapped memory; exactly one of them.
enum MapFlags : uint64_t { kMapRead = 0x1, kMapWrite = 0x2, kMapInvalidate = 0x4 };

struct Mapped {
    std::byte* address = nullptr;  ///< null when the call fails
    CallStatus status = CallStatus::Success;
};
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
/// `address` is the map's; without one, the newest map ends.
CallStatus EnqueueUnmap(CommandQueue* queue, MemObject* object, const void* address, const WaitList& wait);

}  // namespace mmd::compute
