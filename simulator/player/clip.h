#pragma once

#include <string>
#include <vector>

#include "simulator/player/surface_plan.h"
#include "simulator/player/video_decoder.h"

namespace sim {

/// A video ready for decoding: its pictures in decoding order, each with the buffers that an application
/// passes to the decoder.
struct Clip {
    struct Picture : PlannedPicture {
        uint32_t width = 0, height = 0;            ///< as coded
        uint32_t shownWidth = 0, shownHeight = 0;  ///< without padding
        PictureBuffers buffers;
        uint32_t shownLeft = 0, shownTop = 0;
    };

    VideoStream stream;
    std::vector<Picture> pictures;
    std::vector<size_t> order;  ///< output order: indices of pictures, some missing, some repeated
};

/// Opens one of the clips that the build makes. The extension of its name determines the codec.
Clip OpenClip(const std::string& name);
/// The same for any stream. Throws std::runtime_error if it contains nothing that an engine can decode.
Clip OpenClip(const std::string& name, ByteView stream);
/// The same for applications that describe MPEG-4 pictures in a vendor's own layout.
Clip OpenPrivateMpeg4Clip(const std::string& name);

}  // namespace sim
