#pragma once

#include <cstdint>

#include "compute/context.h"
#include "compute/mem_object.h"
#include "compute/queue.h"

namespace mmd {

// Copies and fills that the GPU does with the runtime's own kernels. Origins and regions count elements of an
// image, or bytes and rows of a buffer; null ones are refused.

ZupStatus ZupEnqueueCopyImage(ZupCommandQueue* queue, ZupMemObject* source, ZupMemObject* target,
                              const uint64_t* sourceOrigin, const uint64_t* targetOrigin,
                              const uint64_t* region, const ZupWaitList& wait);
/// `color` has four numbers of the image's kind.
ZupStatus ZupEnqueueFillImage(ZupMemObject& image, ZupCommandQueue* queue, const void* color,
                              const uint64_t* origin, const uint64_t* region, const ZupWaitList& wait);
ZupStatus ZupEnqueueCopyBuffer(ZupCommandQueue* queue, ZupMemObject* source, ZupMemObject* target,
                               uint64_t sourceOffset, uint64_t targetOffset, uint64_t size,
                               const ZupWaitList& wait);

/// Pitches of 0 follow from the region.
struct ZupBufferRect {
    ZupMemObject* buffer = nullptr;
    const uint64_t* origin = nullptr;
    uint64_t rowPitch = 0;
    uint64_t slicePitch = 0;
};
ZupStatus ZupEnqueueCopyBufferRect(ZupCommandQueue* queue, ZupBufferRect source, ZupBufferRect target,
                                   const uint64_t* region, const ZupWaitList& wait);
ZupStatus ZupEnqueueFillBuffer(ZupMemObject& buffer, ZupCommandQueue* queue, const void* pattern,
                               uint64_t patternSize, uint64_t offset, uint64_t size, const ZupWaitList& wait);

/// Between an image and a buffer that holds its rows one after the other. `view` shows the image as a buffer.
struct ZupImageRows {
    ZupMemObject& image;
    ZupMemObject& view;
    const uint64_t* origin = nullptr;
    const uint64_t* region = nullptr;
};
ZupStatus ZupRunBufferRectKernel(ZupCommandQueue& queue, ZupBuiltIn kernel, const ZupImageRows& rows,
                                 ZupMemObject& buffer, uint64_t offset, const ZupWaitList& wait);

/// Whether the region is one slice inside the image.
bool ZupIsInside(const ZupMemObject& image, const uint64_t* origin, const uint64_t* region);

}  // namespace mmd
