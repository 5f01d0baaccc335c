#pragma once

#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// A video engine that reads its command buffers and leaves memory alone.
class StreamCheck : public VideoEngine {
public:
    void Run(Work& work) override;
};

}  // namespace sim
