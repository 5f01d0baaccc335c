#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "frontend/d3d11/dxx_residency.h"
#include "frontend/d3d11/processor_view.h"
#include "frontend/d3d11/stream_histories.h"
#include "mmd/dxx_processor_records.h"
#include "module/tracked_object.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/frames/interim_frame.h"
#include "videoproc/frames/stream_process.h"

namespace mmd {

class DxxDevice;
class ObjectRegistry;

/// What an application says about colours: by bits, or by a number that names a colour space.
struct ProcessorColors {
    enum class Kind : uint8_t { None, Bits, Space };

    Kind kind = Kind::None;
    uint32_t value = 0;

    /// Empty if the application says nothing.
    std::optional<PictureColors> Find(bool isYuv) const;
    /// From 16 to 235.
    bool IsStudioRgb() const;
    bool IsPq() const;
    /// Where pictures with such colours have their chroma: at the left pixels, as most films do, if the
    /// application doesn't say.
    ChromaSiting Siting() const;
};

/// Shows an application's streams on a surface. What it sets holds for all blits to come.
class VideoProcessor final : public TrackedObject, public HostedObject {
public:
    static constexpr uint32_t kStreams = StreamHistories::kStreams, kFilters = 8;

    struct Stream {
        ProcessorColors colors{};
        std::optional<SurfaceRect> source{};
        std::optional<SurfaceRect> destination{};
        std::optional<float> alpha{};
        std::optional<std::array<float, 2>> key{};
        std::array<std::optional<int32_t>, kFilters> filters{};
        uint32_t rotation = 0;  ///< degrees
        /// How a picture holds the views of both eyes.
        enum StereoFormat : uint32_t { kSideBySide = 1, kTopAndBottom = 2, kSeparate = 3 };
        bool isStereo = false;
        uint32_t stereoFormat = 0;
        bool leftIsFirst = false;
        bool baseIsFirst = false;
        /// 0: whole frames; else two fields, and which one comes first.
        enum FrameFormat : uint32_t { kTopFirst = 1, kBottomFirst = 2 };
        uint32_t frameFormat = 0;
        bool isRepeated = false;   ///< frames show pictures again, in place of new ones between them
        bool isAutomatic = false;  ///< the driver may improve pictures as it likes
        std::optional<HdrMetadata> hdrMetadata{};
    };

    /// `rateConversion` is one of those that the enumerator tells.
    VideoProcessor(DxxDevice& device, uint32_t rateConversion);
    ~VideoProcessor() override;

    /// Processors of the process count from 0.
    uint32_t Number() const { return number_; }

    /// 0, or one of the host's error codes. `frame` counts the frames of the output.
    uint32_t Blit(const ProcessorView* output, uint32_t frame, std::span<const DxxProcessorStream> shown);

    /// While a processor works, the device's event for that is unset.
    void OnRegistryNotification(RegistryNotice& notice) override;

    std::optional<SurfaceRect> target{};
    ComposedFrame::Background background{};  ///< black unless the application names another one
    ProcessorColors colors{};
    std::optional<HdrMetadata> displayMetadata{};  ///< of the display
    std::optional<DxxSize> constriction{};
    bool isStereo = false;
    std::array<Stream, kStreams> streams{};

private:
    using Outputs = InterimFrame::Outputs;
    struct Input {
        const ProcessorView* view;
        VideoSurface* surface;  ///< null once it is gone, and on another device
    };

    Input FindInput(const Ticket* place) const;
    /// Null unless the settings have processors tell of their work.
    ObjectRegistry* FindRegistry() const;

    /// Shows the first stream as it is, for developers: by its rectangles, which the host does, or all of it.
    Status CopyFirst(VideoSurface& output, std::span<const DxxProcessorStream> shown, uint32_t mode);
    /// By an `InterimFrame`.
    Status ShowIndirectly(const Outputs& outputs, std::span<const DxxProcessorStream> shown);
    /// `all` is the part of the outputs that frames fill.
    Status Show(const Outputs& outputs, std::span<const DxxProcessorStream> shown, const SurfaceRect& all,
                const std::array<float, 2>& scale);
    /// Empty without a surface.
    std::optional<FrameStream> MakeStream(const Stream& stream, const DxxProcessorStream& shown,
                                          const SurfaceRect& all, const std::array<float, 2>& scale) const;
    /// One eye's picture with its neighbours; those without a surface are left out.
    std::optional<FrameStream::View> MakeView(const Stream& stream, const Ticket* input,
                                              std::span<const Ticket* const> past,
                                              std::span<const Ticket* const> future) const;
    /// Where an output shows the stream.
    SurfaceRect PlaceOf(const Stream& stream, const VideoSurface& output) const;
    /// The one whose features count: the largest film that was decoded, else the largest film, however large
    /// other pictures are. Empty without any stream.
    std::optional<uint32_t> FindMainStream(const VideoSurface& output,
                                           std::span<const DxxProcessorStream> shown) const;
    /// All that a blit reads and writes.
    std::span<const ResidentSurface> ListSurfaces(const ProcessorView& output,
                                                  std::span<const DxxProcessorStream> shown);
    /// Whether one of the pictures is protected.
    bool ShowsProtected(const Outputs& outputs, std::span<const DxxProcessorStream> shown) const;
    /// Whether the output only gets the finished frame, as some do that are made of bright streams.
    bool HidesSteps(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;
    /// Whether a packed picture fills an output of its kind, where it keeps all of its colours.
    bool IsPackedCopy(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;
    /// Whether the first stream's codes mean the same on the output. Untold colours are as usual.
    bool KeepsColors(const VideoSurface& input, const VideoSurface& output) const;
    void SplitViews(const Stream& stream, const FrameStream::View* other, FrameStream& made) const;
    /// Tells the capability manager what is shown.
    void Describe(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;

    DxxDevice& device_;
    const uint32_t number_;
    /// For streams with fields, whatever the processor was made for: the best one that was ever possible.
    DeintMode deinterlacer_{};
    const RateRatio rateRatio_;
    uint32_t frame_ = 0;
    uint32_t mainStream_ = 0;
    FrameComposer composer_;
    // Of the frame at hand. The next one takes their memory.
    std::vector<ResidentSurface> used_;
    std::vector<FrameStream> shown_;
    StreamHistories histories_;
    InterimFrame interim_;
};

}  // namespace mmd
