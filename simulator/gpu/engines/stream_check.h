#pragma once

#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// A video engine that only checks its command buffers, and writes no memory.
class StreamCheck : public VideoEngine {
public:
    void Run(Work& work) override;
};

}  // namespace sim
