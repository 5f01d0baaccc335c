#pragma once

#include <cstddef>
#include <cstdint>

#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd {

// How an application's memory and that of the GPU meet: by copies in the order of a queue, and by maps.

/// One of the two pointers is null: a read has a destination, a write a source.
struct ZupHostMemory {
    void* destination = nullptr;
    const void* source = nullptr;
};

struct ZupImageTransfer {
    ZupHostMemory host;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t rowPitch = 0;  ///< in the application's memory; 0: rows follow each other
    uint64_t slicePitch = 0;
};
ZupStatus ZupEnqueueImageTransfer(ZupCommandQueue* queue, ZupMemObject* image,
                                  const ZupImageTransfer& transfer, bool blocking, const ZupWaitList& wait);
/// At once. The region must lie inside the image.
bool ZupTransferImage(ZupMemObject& image, const ZupImageTransfer& transfer);

struct ZupBufferTransfer {
    ZupHostMemory host;
    uint64_t offset = 0;
    uint64_t size = 0;
};
ZupStatus ZupEnqueueBufferTransfer(ZupCommandQueue* queue, ZupMemObject* buffer,
                                   const ZupBufferTransfer& transfer, bool blocking, const ZupWaitList& wait);
bool ZupTransferBuffer(ZupMemObject& buffer, const ZupBufferTransfer& transfer);

/// Copies between an image and a buffer by the GPU.
ZupStatus ZupEnqueueCopyImageToBuffer(ZupCommandQueue* queue, ZupMemObject* image, ZupMemObject* buffer,
                                      const uint64_t* origin, const uint64_t* region, uint64_t offset,
                                      const ZupWaitList& wait);
ZupStatus ZupEnqueueCopyBufferToImage(ZupCommandQueue* queue, ZupMemObject* buffer, ZupMemObject* image,
                                      uint64_t offset, const uint64_t* origin, const uint64_t* region,
                                      const ZupWaitList& wait);

/// What an application does with mapped memory; exactly one of them.
enum ZupMapFlags : uint64_t { kZupMapRead = 0x1, kZupMapWrite = 0x2, kZupMapInvalidate = 0x4 };

struct ZupMapped {
    std::byte* address = nullptr;  ///< null when the call fails
    ZupStatus status = ZupStatus::Success;
};
struct ZupImageMap {
    uint64_t flags = 0;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
    uint64_t* rowPitchOut = nullptr;
    uint64_t* slicePitchOut = nullptr;  ///< may be null
};
ZupMapped ZupEnqueueMapImage(ZupCommandQueue* queue, ZupMemObject& image, const ZupImageMap& map,
                             bool blocking, const ZupWaitList& wait);
struct ZupBufferMap {
    uint64_t flags = 0;
    uint64_t offset = 0;
    uint64_t size = 0;
};
ZupMapped ZupEnqueueMapBuffer(ZupCommandQueue* queue, ZupMemObject& buffer, const ZupBufferMap& map,
                              bool blocking, const ZupWaitList& wait);
ZupStatus ZupEnqueueUnmap(ZupCommandQueue* queue, ZupMemObject* object, const ZupWaitList& wait);

}  // namespace mmd
