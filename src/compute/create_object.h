#pragma once

#include <cstdint>

#include "compute/mem_object.h"

namespace mmd::compute {

/// What an application wants for a new object.
struct MemRequest {
    uint64_t flags = 0;           ///< of `MemObject`
    uint32_t surfaceOptions = 0;  ///< bit 0: a layout that suits the GPU
    const void* data = nullptr;   ///< copied, if the flags say so
};

/// Both make an object with a surface of its own.
Result<MemObject> CreateImage(Context* context, const MemRequest& request, const ImageFormat* format,
                              const ImageDesc* desc);
Result<MemObject> CreateBuffer(Context* context, const MemRequest& request, uint64_t size);

// Views: other ways to see an object that stays as it is. A given context must be the object's.
Result<MemObject> CreatePlaneImage(const Context* context, MemObject* image, uint32_t plane);
Result<MemObject> CreateFormatView(const Context* context, MemObject* object, const ImageFormat* format);
Result<MemObject> CreateBufferView(const Context* context, MemObject* object);
/// The object itself is seen in another format from now on.
CallStatus ChangeFormat(MemObject* object, const ImageFormat* format);

}  // namespace mmd::compute
