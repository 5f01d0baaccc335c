#pragma once

#include <array>
#include <cstdint>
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

namespace mmd {

class DxxDevice;
class ObjectRegistry;

/// Colours of a stream or output, as the application has set them: as bits, or as a DXGI colour space.
struct ProcessorColors {
    enum class Kind : uint8_t { None, Bits, Space };

    Kind kind = Kind::None;  ///< `None`: the application has set nothing
    uint32_t value = 0;      ///< the bits, or the number of the colour space

    /// Empty if the application has set no colours.
    std::optional<PictureColors> Find(bool isYuv) const;
    /// Whether RGB has studio range (16 to 235).
    bool IsStudioRgb() const;
    bool IsPq() const;
    /// Chroma siting of such YUV pictures. Left, as in most videos, if the application sets none.
    ChromaSiting Siting() const;
};

/// How the application has a stream shown. Optional values are empty if it has switched them off.
struct ProcessorStream {
    ProcessorColors colors{};
    std::optional<SurfaceRect> source{};        ///< part of the picture that is shown; empty: all of it
    std::optional<SurfaceRect> destination{};   ///< where it is shown on the output; empty: all of the target
    std::optional<float> alpha{};               ///< 0 to 1
    std::optional<std::array<float, 2>> key{};  ///< pixels with a luma between both are transparent
    std::array<std::optional<int32_t>, 8> filters{};  ///< steps of colour controls, by Direct3D 11's number
    uint32_t rotation = 0;                            ///< clockwise, in degrees
    /// How a picture holds the views of both eyes.
    enum StereoFormat : uint32_t { kSideBySide = 1, kTopAndBottom = 2, kSeparate = 3 };
    bool isStereo = false;  ///< pictures hold the views of both eyes, in the form of `stereoFormat`
    uint32_t stereoFormat = 0;
    bool leftIsFirst = false;  ///< the first view is that for the left eye
    bool baseIsFirst = false;  ///< the first view is the one for outputs without stereo
    /// Which field of an interlaced picture comes first.
    enum FrameFormat : uint32_t { kTopFirst = 1, kBottomFirst = 2 };
    uint32_t frameFormat = 0;  ///< 0: progressive; else a `FrameFormat`
    bool isRepeated = false;   ///< pictures are repeated, not interpolated, if there are more frames
    bool isAutomatic = false;  ///< features that the user has chosen may improve the stream
    std::optional<HdrMetadata> hdrMetadata{};
};

/// An application's video processor on Direct3D 11. The application sets the public state of processor and
/// streams, and then has up to 16 streams composed with `Blit`. The way of their pictures:
///   1. Each stream is described for the composition (`FrameStream`).
///   2. Features such as deinterlacing prepare its picture (`StreamProcess`).
///   3. All streams are drawn (`FrameComposer`): on the output, or on an `InterimFrame` that is copied there.
class VideoProcessor final : public TrackedObject, public HostedObject {
public:
    static constexpr uint32_t kStreams = StreamHistories::kStreams;
    using Stream = ProcessorStream;

    /// `rateConversion` is an index of `ProcessorEnumerator::GetRateConversion`.
    VideoProcessor(DxxDevice& device, uint32_t rateConversion);
    ~VideoProcessor() override;

    /// Number of the processor in the process, from 0 on.
    uint32_t Number() const { return number_; }

    /// Composes a frame on `output`. `frame` is the position in the video. Returns a code of host_result.h.
    uint32_t Blit(const ProcessorView* output, uint32_t frame, std::span<const DxxProcessorStream> shown);

    /// Keeps the device's event for video processing up to date, on which `ExclusiveWork` waits. The device
    /// itself doesn't register for these notices.
    void OnRegistryNotification(RegistryNotice& notice) override;

    std::optional<SurfaceRect> target{};           ///< part of the output that frames fill; empty: all of it
    ComposedFrame::Background background{};        ///< black, unless the application sets a colour
    ProcessorColors colors{};                      ///< of the output
    std::optional<HdrMetadata> displayMetadata{};  ///< of the display
    /// Size to which frames are reduced before they are scaled to the output, so that they show less detail.
    std::optional<DxxSize> constriction{};
    bool isStereo = false;  ///< the output has a picture for each eye, whatever the streams have
    std::array<Stream, kStreams> streams{};

private:
    using Outputs = InterimFrame::Outputs;
    /// An input view, and its surface.
    struct Input {
        const ProcessorView* view;
        VideoSurface* surface;  ///< null if it has ended, or belongs to another device
    };

    Input FindInput(const Ticket* place) const;
    ObjectRegistry* FindRegistry() const;

    // The ways to a frame. `all` is the part of the outputs that it fills, `scale` the outputs' size relative
    // to the application's output: an interim frame may be smaller.
    Status CopyFirst(VideoSurface& output, std::span<const DxxProcessorStream> shown, uint32_t mode);
    Status ShowIndirectly(const Outputs& outputs, std::span<const DxxProcessorStream> shown);
    Status Show(const Outputs& outputs, std::span<const DxxProcessorStream> shown, const SurfaceRect& all,
                const std::array<float, 2>& scale);
    std::optional<FrameStream> MakeStream(const Stream& stream, const DxxProcessorStream& shown,
                                          const SurfaceRect& all, const std::array<float, 2>& scale) const;
    std::optional<FrameStream::View> MakeView(const Stream& stream, const Ticket* input,
                                              std::span<const Ticket* const> past,
                                              std::span<const Ticket* const> future) const;
    /// Where the stream is shown on an output.
    SurfaceRect PlaceOf(const Stream& stream, const VideoSurface& output) const;
    bool Fades(size_t stream, const VideoSurface& output) const;
    std::optional<uint32_t> FindMainStream(const VideoSurface& output,
                                           std::span<const DxxProcessorStream> shown) const;
    std::span<const ResidentSurface> ListSurfaces(const ProcessorView& output,
                                                  std::span<const DxxProcessorStream> shown);
    bool ShowsProtected(const Outputs& outputs, std::span<const DxxProcessorStream> shown) const;
    bool NeedsInterimFrame(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;
    bool IsPackedCopy(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;
    bool KeepsColors(const VideoSurface& input, const VideoSurface& output) const;
    void SplitViews(const Stream& stream, const FrameStream::View* other, FrameStream& made) const;
    void Describe(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const;

    DxxDevice& device_;
    const uint32_t number_;
    /// The best deinterlacer that has been possible so far, for all interlaced streams.
    DeintMode deinterlacer_{};
    const RateRatio rateRatio_;  ///< frames per picture, chosen when the processor was created
    uint32_t frame_ = 0;         ///< position of the present frame
    uint32_t mainStream_ = 0;    ///< index; see `FindMainStream`
    FrameComposer composer_;
    // Lists of the present frame. They are members to reuse their memory.
    std::vector<ResidentSurface> used_;
    std::vector<FrameStream> shown_;
    StreamHistories histories_;
    InterimFrame interim_;
};

}  // namespace mmd
