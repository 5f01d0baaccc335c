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
#include "module/hosted_object.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/frc/rate_conversion.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// What a format word tells about the values of a picture.
struct PictureFormat {
    HostSampleFormat fields{};
    RgbRange range{};
    TransferMatrix matrix{};

    PictureFormat() = default;
    explicit PictureFormat(uint32_t formatWord);
    /// Pictures of which nobody says anything count as interlaced, too.
    bool IsInterlaced() const { return fields != HostSampleFormat::Progressive && !IsSingleField(); }
    /// The picture has no other lines than those of one field.
    bool IsSingleField() const {
        return fields == HostSampleFormat::EvenField || fields == HostSampleFormat::OddField;
    }
    /// Whether the field with the even lines comes first.
    bool StartsEven() const { return fields == HostSampleFormat::EvenFieldFirst; }
};

/// One input picture of a blit.
struct BlitSample {
    int64_t start = 0;
    int64_t end = 0;
    VideoSurface* surface = nullptr;
    SurfaceRect source{};
    SurfaceRect destination{};
    PictureFormat format{};
};

/// A part of a picture, and where it is shown.
struct PicturePlace {
    SurfaceRect source{};
    SurfaceRect destination{};
};

/// How playback got here from the last picture that features worked on.
struct PlaybackStep {
    int64_t time = 0;         ///< from the start of that one
    bool isRepeated = false;  ///< it is the same one: on another target, or because the film stands still
    bool isDiscontinuous = false;  ///< a seek: back, or ahead by more than a second
    bool keepsPace = false;        ///< a seek as long as the last one: reverse or fast playback
    /// Show it without delay: it's a still, or the first picture after a still.
    bool isImmediate = false;
};

/// Everything that a video processor is told about one picture of its output.
struct BlitParams {
    SurfaceRect target{};
    int64_t time = 0;
    uint32_t background = 0;                               ///< alpha, Y, U and V from the highest byte down
    ColorControls colors{.contrast = 0, .saturation = 0};  ///< all 0: none were given
    std::array<uint32_t, 2> constriction{};
    PictureFormat format{};  ///< of the output
    /// What else is known about colours and light. It comes before what the format words say.
    HdrDescriptions hdr{};
    bool isOpaque = false;  ///< whatever the alpha of RGB says
    float gamma = 0;        ///< the power that RGB of the picture is raised to; 0 for the display's
    RateConversion rates{};
    std::vector<BlitSample> pictures{};
    std::vector<BlitSample> overlays{};
    DeintMode wantedDeinterlacer{};  ///< which applications choose with the kind of a processor

    // What follows from the above.

    size_t current = 0;        ///< the picture that is shown
    DeintMode deinterlacer{};  ///< the best up to the wanted one for the pictures that are there
    bool showsOddField = false;

    // Compared with the last blit.

    PlaybackStep playback{};
    /// When the application delivered its last new picture, in ticks; empty if the caller doesn't know.
    /// Delayed output still changes for a while after that, though playback is paused.
    std::optional<int64_t> wentOn{};
    bool isAhead = false;  ///< the picture isn't due yet, and whoever hands it on knows how the film goes on

    const BlitSample& Current() const { return pictures[current]; }
    /// Of the shown picture's YUV.
    RgbRange CurrentRange() const {
        if (!hdr.source) return Current().format.range;
        return hdr.source->HasFullYuv() ? RgbRange::Full : RgbRange::Studio;
    }
    /// By which it becomes RGB, if anybody tells.
    TransferMatrix CurrentMatrix() const {
        const TransferMatrix own = pictures.empty() ? TransferMatrix{} : Current().format.matrix;
        return own != TransferMatrix::Unspecified ? own : format.matrix;
    }
    /// By which features tell how large the picture gets.
    PicturePlace ShownPlace() const { return {Current().source, Current().destination}; }
    /// If not, the whole picture is shown, whatever it holds.
    bool ShowsField() const { return deinterlacer != DeintMode::None; }
};

/// Where only pictures are at hand that are there already, films come one picture late as soon as the next
/// one may help to join fields. The picture at which that begins is due twice.
class DelayWatch {
public:
    /// Whether it is this one. Then its last field stays, as the first one doesn't come back.
    bool StaysOnLastField(Ticket picture, int64_t start, bool isLate);
    void ChooseField(BlitParams& params);
    bool IsLate() const { return wasLate_; }

private:
    Ticket picture_ = Ticket::None;
    int64_t start_ = 0;
    bool wasLate_ = false;
    bool staysOnLast_ = false;
};

/// Second fields may be shown a little before they are due, as displays tell times that aren't exact. But
/// where a film goes on, its next picture begins with the first field, however late the player has it: films
/// of 29.97 pictures a second would lose half of their fields again and again at 60 Hz.
class FieldWatch {
public:
    void ChooseField(BlitParams& params);

private:
    int64_t start_ = 0;    ///< of the picture
    int64_t time_ = 0;     ///< when it was shown first
    int64_t last_ = 0;     ///< when any picture was shown last
    bool isNext_ = false;  ///< the film goes on with it, and shows all of its fields
};

/// Sorts the samples, then finds the present picture, its neighbours and its field. `futureSamples`: how many
/// pictures follow the present one, for players that tell.
void AddSamples(BlitParams& params, const std::vector<BlitSample>& samples,
                std::optional<uint32_t> futureSamples = {});

}  // namespace mmd
