#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "capability/engine/deinterlacing.h"
#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "mmd/extension_records.h"
#include "services/pooled_memory.h"
#include "videoproc/compose/frame_plan.h"
#include "videoproc/features/frc/rate_conversion.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// A picture of an application on its way into a frame.
struct FrameStream {
    struct Picture {
        VideoSurface* surface = nullptr;
        int64_t start = 0;
        int64_t end = 0;
    };
    /// How a picture is composed that the library has made.
    struct Processed {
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
        std::optional<Processed> processed{};  ///< without it, all is as the stream says
        PooledVector<Picture> past{};          ///< the oldest first
        PooledVector<Picture> future{};
    };

    std::array<View, 2> views{};  ///< a second one for the other eye
    SurfaceRect destination{};
    std::optional<PictureColors> colors{};
    std::optional<HdrMetadata> hdrMetadata{};
    ColorControls controls{};  ///< in whose place RGB frames get the user's, if he has chosen some
    std::optional<float> alpha{};
    std::optional<std::array<float, 2>> key{};  ///< luma between these lets through what lies below
    uint32_t rotation = 0;                      ///< clockwise, in degrees
    HostSampleFormat fields = HostSampleFormat::Progressive;
    bool showsOddField = false;
    DeintMode deinterlacer{};
    RateConversion rates{};
    std::optional<int64_t> wentOn{};  ///< as in `BlitParams`
    bool isMain = true;               ///< demonstrations show what is done for it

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

    /// Whether it is drawn by work that writes to protected surfaces only.
    bool IsProtected() const {
        const auto isOutput = [](const VideoSurface* output) { return output && output->IsProtected(); };
        return std::ranges::any_of(outputs, isOutput) ||
               std::ranges::any_of(streams, &FrameStream::IsProtected);
    }
};

}  // namespace mmd
