#pragma once

#include <cstdint>

#include "compute/mem_object.h"

namespace mmd::compute {

/// What an application wants of a new memory object.
struct MemRequest {
    uint64_t flags = 0;           ///< flags of `MemObject`
    uint32_t surfaceOptions = 0;  ///< bit 0: a layout that suits the GPU
    const void* data = nullptr;   ///< initial contents, if the flags say so
};

/// Makes an image or a buffer with a surface of its own.
Result<MemObject> CreateImage(Context* context, const MemRequest& request, const ImageFormat* format,
                              const ImageDesc* desc);
Result<MemObject> CreateBuffer(Context* context, const MemRequest& request, uint64_t size);

// Views show an object in another way: one plane, another format, or as bytes. `context`: its own, or null.
Result<MemObject> CreatePlaneImage(const Context* context, MemObject* image, uint32_t plane);
Result<MemObject> CreateFormatView(const Context* context, MemObject* object, const ImageFormat* format);
Result<MemObject> CreateBufferView(const Context* context, MemObject* object);
/// Changes the format in which the object itself is seen.
CallStatus ChangeFormat(MemObject* object, const ImageFormat* format);

}  // namespace mmd::compute
