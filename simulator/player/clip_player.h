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
    /// `Device` is `Dx9Device` or `Dx11Device`.
    template <typename Device>
    ClipPlayer(Device& device, const Clip& clip) : ClipPlayer(MakeVideoPath(device), clip) {}
    ClipPlayer(const ClipPlayer&) = delete;
    ClipPlayer& operator=(const ClipPlayer&) = delete;
    ~ClipPlayer();

    /// Decodes the rest of the clip, and returns its pictures in output order. Stops when the library refuses
    /// one.
    std::vector<Frame> Play();

    // The following functions decode picture by picture.
    bool HasNext() const { return next_ < clip_.pictures.size(); }
    const Clip::Picture& Next() const { return clip_.pictures[next_]; }
    /// Number of the next picture in the decoder's status reports.
    uint32_t NextNumber() const { return static_cast<uint32_t>(next_ + 1); }
    /// The next picture's surface.
    SurfaceHandle NextTarget();
    /// Returns 0 or the host's error code. The next call decodes the next picture in either case.
    uint32_t DecodeNext();
    /// The same with other buffers than those of the clip, split into several calls.
    uint32_t DecodeNext(std::span<const PictureBuffers> calls);
    /// Returns the next pictures in output order, as far as they are decoded. Waits for the GPU.
    std::vector<Frame> Show();
    /// The current contents of a decoded picture's surface.
    Frame Read(const Clip::Picture& picture);
    /// Starts again with the first picture.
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
