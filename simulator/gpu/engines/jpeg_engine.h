#pragma once

#include "simulator/gpu/engines/jpeg_picture.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The engine for JPEG images, which the driver programs register by register.
class JpegEngine : public VideoEngine {
public:
    void Run(Work& work) override;

private:
    JpegPicture decoder_;
};

}  // namespace sim
