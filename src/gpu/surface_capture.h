#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "module/hosted_object.h"
#include "services/status.h"

namespace mmd {

class VideoSurface;

/// Keeps pictures in CPU memory when their surfaces are needed for others.
class SurfaceCapture {
public:
    struct Element {
        Ref<VideoSurface> surface;
        uint64_t tag = 0;  ///< whose picture the surface holds; 0: nothing worth keeping
    };
    struct Captured {
        size_t index = 0;
        uint64_t tag = 0;
        std::vector<std::byte> data;  ///< the planes without gaps, rows as long as in the surface
    };

    bool enabled = false;
    std::vector<Element> elements;
    std::vector<Captured> captured;

    /// Copies the element's picture and forgets its tag. A surface that is gone or that the CPU has locked is
    /// skipped.
    Status CaptureElement(size_t index);
};

}  // namespace mmd
