#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "capability/control_panel.h"
#include "capability/engine/deinterlacing.h"
#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "mmd/extension_records.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/frc/rate_conversion.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// How a picture is interlaced and encoded, which applications describe by one 32-bit value.
struct PictureFormat {
    HostSampleFormat fields{};
    RgbRange range{};
    TransferMatrix matrix{};

    PictureFormat() = default;
    explicit PictureFormat(uint32_t formatWord);
    /// Pictures without a description count as interlaced, too.
    bool IsInterlaced() const { return fields != HostSampleFormat::Progressive && !IsSingleField(); }
    /// Whether the picture only has the lines of one field.
    bool IsSingleField() const {
        return fields == HostSampleFormat::EvenField || fields == HostSampleFormat::OddField;
    }
    /// Whether the field with the even lines comes first.
    bool StartsEven() const { return fields == HostSampleFormat::EvenFieldFirst; }
};

/// One input picture of a blit. All times of a blit are ticks of 100 ns.
struct BlitSample {
    int64_t start = 0;  ///< when the picture is due
    int64_t end = 0;    ///< when the next one is due
    VideoSurface* surface = nullptr;
    SurfaceRect source{};
    SurfaceRect destination{};
    PictureFormat format{};
};

/// The source rectangle of a picture, and its rectangle in the target.
struct PicturePlace {
    SurfaceRect source{};
    SurfaceRect destination{};
};

/// How playback came from the last picture that features worked on to this one.
struct PlaybackStep {
    int64_t time = 0;         ///< from the start of that picture to the start of this one
    bool isRepeated = false;  ///< it is the same picture: for another target, or because the player is paused
    bool isDiscontinuous = false;  ///< a seek back, or ahead by more than a second; or another video
    bool keepsPace = false;        ///< `time` is about that of the step before, also in reverse
    /// The picture must show without delay: a still, or the first one after a still, a pause or a seek.
    bool isImmediate = false;
};

/// Everything that a video processor is told about one picture of its output.
struct BlitParams {
    SurfaceRect target{};     ///< the part of the target that is written
    int64_t time = 0;         ///< of the output, by which the due picture is found
    uint32_t background = 0;  ///< alpha, Y, U and V from the highest byte down
    ColorControls colors{.contrast = 0, .saturation = 0};  ///< all 0: none were given
    std::array<uint32_t, 2> constriction{};  ///< size beyond which pictures are reduced; 0 if there is none
    PictureFormat format{};                  ///< of the output
    HdrDescriptions hdr{};                   ///< where it says more about colours than the formats, it counts
    bool isOpaque = false;                   ///< ignores the alpha of RGB pictures
    float gamma = 0;  ///< the power that RGB of the picture is raised to; 0 for the display's
    RateConversion rates{};
    std::vector<BlitSample> pictures{};  ///< of the video, in the order of time
    std::vector<BlitSample> overlays{};
    DeintMode wantedDeinterlacer{};  ///< that the application has chosen with the kind of the processor

    // `AddSamples` finds these from the above.

    size_t current = 0;        ///< index of the picture that is shown
    DeintMode deinterlacer{};  ///< the best one up to `wantedDeinterlacer` for which the neighbours are there
    bool showsOddField = false;  ///< which field of the picture is due

    // In relation to the last blit.

    PlaybackStep playback{};
    /// When the last new picture came, in ticks, if known. Delayed output still changes for a while after it.
    std::optional<int64_t> lastNewPictureTime{};
    bool isAhead = false;  ///< the picture isn't due yet, and the caller has set `playback` itself

    const BlitSample& Current() const { return pictures[current]; }
    RgbRange CurrentRange() const {
        if (!hdr.source) return Current().format.range;
        return hdr.source->HasFullYuv() ? RgbRange::Full : RgbRange::Studio;
    }
    TransferMatrix CurrentMatrix() const {
        const TransferMatrix own = pictures.empty() ? TransferMatrix{} : Current().format.matrix;
        return own != TransferMatrix::Unspecified ? own : format.matrix;
    }
    /// Tells features how much the picture is scaled.
    PicturePlace ShownPlace() const { return {Current().source, Current().destination}; }
    /// Whether a field is due, which has to be deinterlaced, and not the whole picture.
    bool ShowsField() const { return deinterlacer != DeintMode::None; }
};

/// Corrects the field when the output of interlaced video begins to be delayed. Once there is a next picture,
/// deinterlacers show the one before it: after the pictures 1 and 2, number 2 is due again when 3 comes. It
/// was already shown up to its second field, and mustn't go back to the first.
class DelayWatch {
public:
    /// Takes the due picture, and returns whether its last field stays. `isDelayed`: a later one has come.
    bool StaysOnLastField(Ticket picture, int64_t start, bool isDelayed);
    void ChooseField(BlitParams& params);  ///< corrects `params.showsOddField`
    bool IsDelayed() const { return wasDelayed_; }

private:
    // All of the last picture.
    Ticket picture_ = Ticket::None;
    int64_t start_ = 0;
    bool wasDelayed_ = false;
    bool staysOnLastField_ = false;
};

/// Lets each picture of continuous playback begin with its first field, even if it is shown so late that the
/// second is due. Otherwise video of 29.97 pictures a second would lose half of its fields at 60 Hz.
class FieldWatch {
public:
    void ChooseField(BlitParams& params);  ///< corrects `params.showsOddField`

private:
    int64_t start_ = 0;       ///< start of the last picture
    int64_t firstShown_ = 0;  ///< output time at which that was first shown
    int64_t lastTime_ = 0;    ///< output time of the last blit
    /// The picture directly followed the one before, and output is fast enough for all fields.
    bool isContinuous_ = false;
};

/// Sorts the samples into pictures and overlays of `params`, then finds the due picture, the deinterlacer and
/// the due field. `futureSamples`: how many pictures follow the due one, if the application tells.
void AddSamples(BlitParams& params, const std::vector<BlitSample>& samples,
                std::optional<uint32_t> futureSamples = {});

}  // namespace mmd
