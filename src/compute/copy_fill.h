#pragma once

#include <cstdint>

#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd::compute {

// Copies and fills memory objects on the GPU, with the runtime's own kernels. Origins and regions have three
// values: elements, rows and slices of an image, or bytes, rows and slices of a buffer. Null is refused.

CallStatus EnqueueCopyImage(CommandQueue* queue, MemObject* source, MemObject* target,
                            const uint64_t* sourceOrigin, const uint64_t* targetOrigin,
                            const uint64_t* region, const WaitList& wait);
/// `color`: four numbers of the image's kind.
CallStatus EnqueueFillImage(MemObject& image, CommandQueue* queue, const void* color, const uint64_t* origin,
                            const uint64_t* region, const WaitList& wait);
CallStatus EnqueueCopyBuffer(CommandQueue* queue, MemObject* source, MemObject* target, uint64_t sourceOffset,
                             uint64_t targetOffset, uint64_t size, const WaitList& wait);

/// A rectangle of a buffer that is seen as rows and slices. Pitches of 0 mean no gaps.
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

/// Copies between an image and a buffer, which holds the rows one after the other from `offset` on.
CallStatus EnqueueCopyImageToBuffer(CommandQueue* queue, MemObject* image, MemObject* buffer,
                                    const uint64_t* origin, const uint64_t* region, uint64_t offset,
                                    const WaitList& wait);
CallStatus EnqueueCopyBufferToImage(CommandQueue* queue, MemObject* buffer, MemObject* image, uint64_t offset,
                                    const uint64_t* origin, const uint64_t* region, const WaitList& wait);

/// Whether the region is a part of one slice inside the image.
bool IsInside(const MemObject& image, const uint64_t* origin, const uint64_t* region);

}  // namespace mmd::compute
