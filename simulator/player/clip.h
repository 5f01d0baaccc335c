#pragma once

#include <string>
#include <vector>

#include "simulator/player/surface_plan.h"
#include "simulator/player/video_decoder.h"

namespace sim {

/// A film ready for a decoder: its pictures in decoding order, each with what an application hands over.
struct Clip {
    struct Picture : PlannedPicture {
        uint32_t width = 0, height = 0;            ///< as coded
        uint32_t shownWidth = 0, shownHeight = 0;  ///< without what only fills up the last blocks
        PictureBuffers buffers;
        uint32_t shownLeft = 0, shownTop = 0;
    };

    VideoStream stream;
    std::vector<Picture> pictures;
    std::vector<size_t> order;  ///< the pictures as they are shown: some never, some more than once
};

/// One of the clips that the build makes. Its name's ending tells the codec.
Clip OpenClip(const std::string& name);
/// The same of any stream. Throws std::runtime_error when it has nothing that an engine could decode.
Clip OpenClip(const std::string& name, ByteView stream);
/// An MPEG-4 clip for applications that describe its pictures in a private way.
Clip OpenPrivateMpeg4Clip(const std::string& name);

}  // namespace sim
