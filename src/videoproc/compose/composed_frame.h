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

/// A video, picture or graphic, and how a frame shows it. `FactsOf` and `ColorsOf` fill in empty members.
struct FrameStream {
    /// A picture before or after the current one, for deinterlacing and features.
    struct Picture {
        VideoSurface* surface = nullptr;
        int64_t start = 0;  ///< when it is due, in units of 100 ns; `end`: when the next one is
        int64_t end = 0;
    };
    /// What is left to do for the compositor once `StreamProcess` has scaled, improved or converted a
    /// picture.
    struct Processed {
        SurfaceRect destination{};
        PictureColors colors{};
        ColorControls controls{};  ///< still to be applied
        StreamPlan::Range range{};
    };
    /// What one eye sees of the stream: its current picture and the ones around it.
    struct View {
        VideoSurface* surface = nullptr;  ///< null: the stream has nothing for this eye
        SurfaceRect source{};
        int64_t start = 0;  ///< as in `Picture`
        int64_t end = 0;
        VideoSurface* matte = nullptr;  ///< the original, if `surface` lacks its alpha or luma key; else null
        std::optional<Processed> processed{};  ///< empty: `surface` is the application's own
        PooledVector<Picture> past{};          ///< the oldest first
        PooledVector<Picture> future{};
    };

    std::array<View, 2> views{};  ///< a second one for the other eye
    SurfaceRect destination{};
    std::optional<PictureColors> colors{};
    std::optional<HdrMetadata> hdrMetadata{};
    ColorControls controls{};      ///< on RGB frames, the user's replace them, if there are any
    std::optional<float> alpha{};  ///< of the whole stream; empty: opaque, whatever alpha its pixels have
    std::optional<std::array<float, 2>> key{};  ///< pixels with luma between these are transparent
    uint32_t rotation = 0;                      ///< clockwise, in degrees
    HostSampleFormat fields = HostSampleFormat::Progressive;
    bool showsOddField = false;  ///< of interlaced video: the field with the odd lines is due
    DeintMode deinterlacer{};    ///< which the application asks for
    RateConversion rates{};      ///< frame rate conversion that it asks for, and which frame of that is due
    std::optional<int64_t> lastNewPictureTime{};  ///< in `platform::Ticks()`; empty: not known
    bool isMain = true;  ///< demo modes, which show a feature's effect, apply to this stream

    bool IsVideo() const;
    bool IsProtected() const { return views[0].surface && views[0].surface->IsProtected(); }
};

/// A frame that an application wants to have composed of streams.
struct ComposedFrame {
    struct Background {
        std::array<float, 3> color{};  ///< red, green, blue or Y, Cb, Cr, from 0 to 1
        float alpha = 1;
        bool isYuv = false;
    };

    std::array<VideoSurface*, 2> outputs{};  ///< a second one for the other eye
    SurfaceRect target{};                    ///< pixels of the outputs outside of it don't change
    std::optional<PictureColors> colors{};   ///< of the outputs
    std::optional<HdrMetadata> display{};  ///< what the display can show; empty: the application doesn't say
    std::optional<Background> background{};
    std::span<const FrameStream> streams{};  ///< the lowest first
    bool tenBitsBeginWithRed = false;        ///< 10-bit RGB has red in the lowest bits

    /// Whether the frame's commands have to be protected ones, which can only write protected surfaces.
    bool IsProtected() const {
        const auto isOutput = [](const VideoSurface* output) { return output && output->IsProtected(); };
        return std::ranges::any_of(outputs, isOutput) ||
               std::ranges::any_of(streams, &FrameStream::IsProtected);
    }
};

}  // namespace mmd
