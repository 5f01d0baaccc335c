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

/// A stream of an application, and how the frame shows it.
struct FrameStream {
    struct Picture {
        VideoSurface* surface = nullptr;
        int64_t start = 0;
        int64_t end = 0;
    };
    /// How a picture that the library has made is composed.
    struct Processed {
        SurfaceRect destination{};
        PictureColors colors{};
        ColorControls controls{};  ///< still to be applied
        StreamPlan::Range range{};
    };
    struct View {
        VideoSurface* surface = nullptr;
        SurfaceRect source{};
        int64_t start = 0;
        int64_t end = 0;
        /// The picture before HDR conversion, if its luma key or its own alpha still masks the surface.
        VideoSurface* matte = nullptr;
        std::optional<Processed> processed{};  ///< if empty, the stream's values hold
        PooledVector<Picture> past{};          ///< the oldest first
        PooledVector<Picture> future{};
    };

    std::array<View, 2> views{};  ///< a second one for the other eye
    SurfaceRect destination{};
    std::optional<PictureColors> colors{};
    std::optional<HdrMetadata> hdrMetadata{};
    ColorControls controls{};  ///< on RGB frames, the user's replace them, if there are any
    std::optional<float> alpha{};
    std::optional<std::array<float, 2>> key{};  ///< pixels with luma between these are transparent
    uint32_t rotation = 0;                      ///< clockwise, in degrees
    HostSampleFormat fields = HostSampleFormat::Progressive;
    bool showsOddField = false;
    DeintMode deinterlacer{};
    RateConversion rates{};
    std::optional<int64_t> lastNewPictureTime{};  ///< as in `BlitParams`
    bool isMain = true;                           ///< the stream that demo modes apply to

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
    SurfaceRect target{};                    ///< pixels of the outputs outside of it don't change
    std::optional<PictureColors> colors{};   ///< of the outputs
    std::optional<HdrMetadata> display{};
    std::optional<Background> background{};
    std::span<const FrameStream> streams{};  ///< the lowest first
    bool tenBitsBeginWithRed = false;        ///< 10-bit RGB has red in the lowest bits

    /// Whether protected work draws it, which writes to protected surfaces only.
    bool IsProtected() const {
        const auto isOutput = [](const VideoSurface* output) { return output && output->IsProtected(); };
        return std::ranges::any_of(outputs, isOutput) ||
               std::ranges::any_of(streams, &FrameStream::IsProtected);
    }
};

}  // namespace mmd
