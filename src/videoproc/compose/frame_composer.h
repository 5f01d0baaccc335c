#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "capability/engine/deinterlacing.h"
#include "gpu/video_surface.h"
#include "mmd/extension_records.h"
#include "services/kept_memory.h"
#include "videoproc/compose/compose_plan.h"
#include "videoproc/features/frc/rate_conversion.h"
#include "videoproc/features/hdr/hdr_metadata.h"
#include "videoproc/frames/frame_plan.h"

namespace mmd {

class AdapterCore;

/// A picture of an application on its way into a frame.
struct FrameStream {
    struct Picture {
        VideoSurface* surface = nullptr;
        int64_t start = 0;
        int64_t end = 0;
    };
    /// How a picture is composed that the library has made.
    struct Made {
        SurfaceRect destination{};
        PictureColors colors{};
        ColorControls controls{};  ///< that it still gets
        StreamPlan::Range range{};
    };
    struct View {
        VideoSurface* surface = nullptr;
        SurfaceRect source{};
        int64_t start = 0;
        int64_t end = 0;
        /// The picture as it was before its light changed, if its luma or its own alpha tells where the
        /// surface shows.
        VideoSurface* shape = nullptr;
        std::optional<Made> made{};  ///< without it, all is as the stream says
        KeptList<Picture> past{};    ///< the oldest first
        KeptList<Picture> future{};
    };

    std::array<View, 2> views{};  ///< a second one for the other eye
    SurfaceRect destination{};
    std::optional<PictureColors> colors{};
    std::optional<HdrMetadata> light{};
    ColorControls controls{};  ///< they hold whatever the user chose
    std::optional<float> alpha{};
    std::optional<std::array<float, 2>> key{};  ///< luma between these lets through what lies below
    uint32_t rotation = 0;                      ///< clockwise, in degrees
    HostSampleFormat fields = HostSampleFormat::Progressive;
    bool showsOddField = false;
    DeintMode deinterlacer{};
    RateConversion rates{};
    bool isMain = true;  ///< demonstrations show what is done for it

    bool IsVideo() const;
    bool IsProtected() const { return views[0].surface && views[0].surface->IsProtected(); }
};

struct ComposedFrame {
    struct Background {
        std::array<float, 3> color{};  ///< red, green, blue or Y, Cb, Cr, from 0 to 1
        float alpha = 1;
        bool isYuv = false;
    };

    std::array<VideoSurface*, 2> outputs{};  ///< a second one for the other eye
    SurfaceRect target{};                    ///< nothing else of the outputs changes
    std::optional<PictureColors> colors{};   ///< of the outputs
    std::optional<HdrMetadata> display{};
    std::optional<Background> background{};
    std::span<const FrameStream> streams{};  ///< the lowest first
    bool tenBitsBeginWithRed = false;        ///< in RGB of ten bits
};

/// Others draw with shaders.
bool ComposesByKernels(const AdapterCore& adapter);

/// Lays pictures over each other.
class FrameComposer {
public:
    explicit FrameComposer(GpuDevice& device);
    FrameComposer(GpuDevice& device, bool usesKernels);

    Status PrepareFrame(const ComposedFrame& frame);
    Status PrepareFrame(const ComposedFrame& frame, const FrameFacts& facts);
    /// Draws ready layers.
    Status Compose(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors = {});
    /// Draws an opaque picture whose black and white lie inside of its range as usual RGB.
    Status TakeOffBias(VideoSurface& target, VideoSurface& picture, const TargetColors& colors);

private:
    /// Adds a stream's layer, and what brings it into its range.
    Status AddStream(const FrameStream::View& view, FrameLayer layer, StreamPlan::Range range,
                     VideoSurface& target, const TargetColors& colors);
    /// A layer may take several.
    Status AddLayers(const FrameStream::View& view, const FrameLayer& layer, VideoSurface& target,
                     const TargetColors& colors);
    /// Shaders don't know light. Where the GPU has kernels that do, these draw frames that need it.
    Compositor& CompositorFor(std::span<const FrameLayer> layers, const PictureLight& light);
    Status Draw(std::span<const FrameLayer> layers, ComposeOutput output);
    Status ComposeOnto(std::span<const FrameLayer> layers, VideoSurface& target, const TargetColors& colors);
    /// For targets whose black and white lie inside of their range.
    Status ComposeWithBias(std::span<const FrameLayer> layers, VideoSurface& target,
                           const TargetColors& colors);
    /// Layers that no program reads as they are become pictures: decode targets whose fields lie apart,
    /// colours that blend with what lies below, and scaled parts of which programs can't be told the edges.
    /// `place` is the first one's in the frame.
    Status MakePictures(std::span<FrameLayer> layers, size_t place, bool areProtected);
    Status CutOutPart(FrameLayer& layer, OwnedSurface& part, bool isProtected) const;

    GpuDevice& device_;
    const bool usesKernels_;
    const std::unique_ptr<Compositor> compositor_;
    std::unique_ptr<Compositor> lightCompositor_;  ///< once it is needed
    ComposePlan plan_;
    // Of the frame at hand. The next one takes their memory.
    std::vector<FrameLayer> layers_;    ///< as the streams show them
    std::vector<FrameLayer> biased_;    ///< for targets whose black and white lie inside of their range
    std::vector<FrameLayer> composed_;  ///< as programs can read them
    std::vector<FrameLayer> given_;     ///< before some of them became pictures
    std::vector<VideoSurface*> read_;
    OwnedSurface intermediate_;
    OwnedSurface unbiased_;
    // By layer.
    std::vector<OwnedSurface> pictures_;
    std::vector<OwnedSurface> parts_;
    std::vector<OwnedSurface> shapes_;
};

}  // namespace mmd
