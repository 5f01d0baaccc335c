#pragma once

#include <cstdint>
#include <vector>

#include "capability/engine/stream_descriptions.h"
#include "videoproc/frames/stream_intake.h"

namespace mmd {

/// Measures how much of the main video and of all else is read for a frame, and how much of the frame shows
/// them.
class LoadMeter {
public:
    ComposingReport Measure(const ViewLayers& layers);

private:
    struct Part {
        const FrameLayer* layer;
        uint8_t group;        ///< the main video's, or that of all else
        int64_t visible = 0;  ///< pixels that nothing above hides
    };

    // They keep their memory for the next frame.
    std::vector<Part> parts_;
    std::vector<int32_t> columns_, lines_;  ///< where parts begin or end
    std::vector<uint8_t> open_;             ///< by column: what hasn't been met from above
};

}  // namespace mmd
