#pragma once

#include <cstdint>
#include <vector>

#include "capability/engine/stream_descriptions.h"
#include "videoproc/frames/stream_intake.h"

namespace mmd {

/// Measures GPU load: the pixels read for a frame and covered on it, by the main video and by all others.
class LoadMeter {
public:
    ComposingReport Measure(const ViewLayers& layers);

private:
    void CutIntoCells(const ViewLayers& layers);

    struct Part {
        const FrameLayer* layer;
        uint8_t group;        ///< the main video, or all others; a bit of `open_`
        int64_t visible = 0;  ///< pixels that nothing above hides
    };

    // Members, so that their memory is reused for the next frame.
    std::vector<Part> parts_;
    std::vector<int32_t> columns_, lines_;  ///< where layers begin or end
    std::vector<uint8_t> open_;             ///< for each column, bits for what layers above haven't covered
};

}  // namespace mmd
