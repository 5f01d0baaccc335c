#pragma once

#include <cstdint>
#include <vector>

#include "simulator/player/clip.h"
#include "simulator/player/frame.h"
#include "simulator/player/video_decoder.h"

namespace sim {

/// An application that plays a clip with a decoder of its device. The clip must outlive it.
class ClipPlayer {
public:
    ClipPlayer(std::unique_ptr<VideoPath> path, const Clip& clip);
    /// The device is one of either host.
    template <typename Device>
    ClipPlayer(Device& device, const Clip& clip) : ClipPlayer(MakeVideoPath(device), clip) {}
    ClipPlayer(const ClipPlayer&) = delete;
    ClipPlayer& operator=(const ClipPlayer&) = delete;
    ~ClipPlayer();

    /// The rest of the film in output order. Ends early when a picture is refused.
    std::vector<Frame> Play();

    // Or picture by picture.

    bool HasNext() const { return next_ < clip_.pictures.size(); }
    const Clip::Picture& Next() const { return clip_.pictures[next_]; }
    /// By which the decoder reports on it.
    uint32_t NextNumber() const { return static_cast<uint32_t>(next_ + 1); }
    /// Where the next picture goes.
    SurfaceHandle NextTarget();
    /// 0 or the host's error code. Either way the picture's turn is over.
    uint32_t DecodeNext();
    /// With other buffers than the clip's own.
    uint32_t DecodeNext(std::span<const PictureBuffers> calls);
    /// The next pictures to be shown, as far as they are decoded. Waits for the GPU.
    std::vector<Frame> Show();
    /// What is in the surface of a decoded picture by now.
    Frame Read(const Clip::Picture& picture);
    /// From the first picture again.
    void Rewind();

    VideoDecoder& Decoder() { return decoder_; }

private:
    struct Target {
        SurfaceHandle surface;
        uint32_t width = 0, height = 0;
    };

    const Clip& clip_;
    VideoDecoder decoder_;
    std::vector<Target> targets_;
    size_t next_ = 0;
    size_t shown_ = 0;
};

}  // namespace sim
