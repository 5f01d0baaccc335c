#pragma once

#include <cstdint>

#include "compute/mem_object.h"

namespace mmd {

/// What an application wants for a new object.
struct ZupMemRequest {
    uint64_t flags = 0;           ///< of `ZupMemObject`
    uint32_t surfaceOptions = 0;  ///< bit 0: a layout that suits the GPU
    const void* data = nullptr;   ///< copied, if the flags say so
};

/// Both make an object with a surface of its own.
ZupResult<ZupMemObject> ZupCreateImage(ZupContext* context, const ZupMemRequest& request,
                                       const ZupImageFormat* format, const ZupImageDesc* desc);
ZupResult<ZupMemObject> ZupCreateBuffer(ZupContext* context, const ZupMemRequest& request, uint64_t size);

// Views: other ways to see an object that stays as it is. A given context must be the object's.
ZupResult<ZupMemObject> ZupCreatePlaneImage(const ZupContext* context, ZupMemObject* image, uint32_t plane);
ZupResult<ZupMemObject> ZupCreateFormatView(const ZupContext* context, ZupMemObject* object,
                                            const ZupImageFormat* format);
ZupResult<ZupMemObject> ZupCreateBufferView(const ZupContext* context, ZupMemObject* object);
/// The object itself is seen in another format from now on.
ZupStatus ZupChangeFormat(ZupMemObject* object, const ZupImageFormat* format);

}  // namespace mmd
