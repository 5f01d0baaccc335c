#pragma once

#include <cstdint>

#include "compute/context.h"
#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd::compute {

// Copies and fills that the GPU does with the runtime's own kernels. Origins and regions count elements of an
// image, or bytes and rows of a buffer; null ones are refused.

CallStatus EnqueueCopyImage(CommandQueue* queue, MemObject* source, MemObject* target,
                            const uint64_t* sourceOrigin, const uint64_t* targetOrigin,
                            const uint64_t* region, const WaitList& wait);
/// `color` has four numbers of the image's kind.
CallStatus EnqueueFillImage(MemObject& image, CommandQueue* queue, const void* color, const uint64_t* origin,
                            const uint64_t* region, const WaitList& wait);
CallStatus EnqueueCopyBuffer(CommandQueue* queue, MemObject* source, MemObject* target, uint64_t sourceOffset,
                             uint64_t targetOffset, uint64_t size, const WaitList& wait);

/// Pitches of 0 follow from the region.
struct BufferRect {
    MemObject* buffer = nullptr;
    const uint64_t* origin = nullptr;
    uint64_t rowPitch = 0;
    uint64_t slicePitch = 0;
};
CallStatus EnqueueCopyBufferRect(CommandQueue* queue, BufferRect source, BufferRect target,
                                 const uint64_t* region, const WaitList& wait);
CallStatus EnqueueFillBuffer(MemObject& buffer, CommandQueue* queue, const void* pattern,
                             uint64_t patternSize, uint64_t offset, uint64_t size, const WaitList& wait);

/// Between an image and a buffer that holds its rows one after the other.
CallStatus EnqueueCopyImageToBuffer(CommandQueue* queue, MemObject* image, MemObject* buffer,
                                    const uint64_t* origin, const uint64_t* region, uint64_t offset,
                                    const WaitList& wait);
CallStatus EnqueueCopyBufferToImage(CommandQueue* queue, MemObject* buffer, MemObject* image, uint64_t offset,
                                    const uint64_t* origin, const uint64_t* region, const WaitList& wait);

/// Whether the region is one slice inside the image.
bool IsInside(const MemObject& image, const uint64_t* origin, const uint64_t* region);

}  // namespace mmd::compute
