#pragma once

#include "simulator/gpu/engines/jpeg_picture.h"
#include "simulator/gpu/engines/video_engine.h"

namespace sim {

/// The JPEG engine. The driver writes the image's address, the target and its layout into registers, and
/// starts it.
class JpegEngine : public VideoEngine {
public:
    void Run(Work& work) override;

private:
    JpegPicture decoder_;
};

}  // namespace sim
