#include "videoproc/features/blit_params.h"

#include <algorithm>
#include <utility>

#include "gpu/surface_layout_policy.h"
#include "platform/clock.h"
#include "services/trace.h"

namespace mmd {
namespace {

using enum HostSampleFormat;

/// The pictures that a deinterlacer needs, as bits.
enum Needs : uint32_t { kPrevious = 1, kPresent = 2, kNext = 4 };

/// The pictures that each `DeintMode` needs, from the simplest mode to the best.
constexpr std::array<uint32_t, 6> kNeeds{
    0,                             // None
    kPresent,                      // Bob
    kPrevious | kPresent,          // MA1
    kPrevious | kPresent | kNext,  // MA2
    kPrevious | kPresent | kNext,  // EdgeAdaptive
    kPrevious | kPresent | kNext,  // FiveFields, which does without the outermost fields
};

/// Whether the picture is reduced to the size that the application allows. That blurs its fields away.
bool IsConstricted(const BlitParams& params, const BlitSample& sample) {
    const auto& [width, height] = params.constriction;
    return width != 0 && height != 0 && sample.surface && width < sample.surface->GetWidth() &&
           height < sample.surface->GetHeight() &&
           sample.destination.right - sample.destination.left > static_cast<float>(width) &&
           sample.destination.bottom - sample.destination.top > static_cast<float>(height);
}

/// Whether both have the same format and size.
bool AreAlike(const VideoSurface& first, const VideoSurface& second) {
    return first.GetFormat() == second.GetFormat() && first.GetWidth() == second.GetWidth() &&
           first.GetHeight() == second.GetHeight();
}

bool AreAlike(const BlitSample& first, const BlitSample& second) {
    return first.surface && second.surface && AreAlike(*first.surface, *second.surface);
}

/// Whether deinterlacers can use the fields of `sample`, too.
bool CanBeNeighbour(const BlitParams& params, const BlitSample& present, const BlitSample& sample) {
    return sample.format.IsInterlaced() && !IsConstricted(params, sample) && AreAlike(present, sample) &&
           sample.surface->GetFormat() != SurfaceFormat::NV12Tiled;
}

/// Whether the last three pictures are continuous interlaced video. Then the last but one can be shown, and
/// the newest used as its next neighbour. One interlaced picture among them is enough, so that videos which
/// mix both kinds don't change their delay.
bool IsContinuous(const BlitParams& params) {
    const auto& pictures = params.pictures;
    if (pictures.size() < 3) return false;
    const BlitSample &last = pictures.back(), &middle = *(pictures.end() - 2), &first = *(pictures.end() - 3);
    const int64_t duration = last.end - last.start;
    // Up to two pictures may be missing between two others. Applications that don't tell times pass 0.
    const bool follows = last.start == 0 || (last.start - middle.start <= 3 * duration &&
                                             middle.start - first.start <= 3 * duration);
    const bool hasFields =
        last.format.IsInterlaced() || middle.format.IsInterlaced() || first.format.IsInterlaced();
    const bool areAlike = AreAlike(last, middle) && AreAlike(last, first);
    const bool areRecent = params.time - first.start <= 4 * duration;  // else the output has gone past them
    return follows && hasFields && areAlike && areRecent && !IsConstricted(params, last) &&
           !IsConstricted(params, middle) && !IsConstricted(params, first);
}

/// How much too early a picture may be shown, as displays' clocks vary: 1/20 of its duration, at most 4 ms.
int64_t ToleranceOf(const BlitSample& sample) {
    constexpr int64_t kMost = platform::kTicksPerSecond / 250;
    return std::min((sample.end - sample.start) / 2 / 10, kMost);
}

/// Returns the picture that is due at the output's time. Empty if times don't rise, or all are later.
std::optional<size_t> FindDue(const BlitParams& params) {
    const auto& pictures = params.pictures;
    const auto isLater = [](const BlitSample& first, const BlitSample& next) {
        return first.start >= next.start;
    };
    if (std::ranges::adjacent_find(pictures, isLater) != pictures.end()) return {};
    for (size_t i = pictures.size(); i > 0; --i)
        if (pictures[i - 1].start <= params.time + ToleranceOf(pictures[i - 1])) return i - 1;
    // After a seek the first one may be due a little later.
    if (pictures.size() > 1 && pictures[0].start - params.time < pictures[1].start - pictures[0].start)
        return 0;
    return {};
}

/// Returns the picture that is due, if the application doesn't tell how many follow it. Without usable times:
/// the last one, or in continuous video the one before, if deinterlacing needs the next.
size_t FindPresent(const BlitParams& params) {
    const size_t last = params.pictures.size() - 1;
    const bool isDelayed = params.wantedDeinterlacer >= DeintMode::MA2 && IsContinuous(params);
    return FindDue(params).value_or(isDelayed ? last - 1 : last);
}

/// Returns the best deinterlacer, up to the wanted one, whose neighbours are available and near in time.
DeintMode ChooseDeinterlacer(const BlitParams& params) {
    const auto& pictures = params.pictures;
    const size_t current = params.current, last = pictures.size() - 1;
    const BlitSample& present = pictures[current];
    const int64_t mostDistance = 3 * (present.end - present.start);
    uint32_t available = 0;
    if (current > 0 && CanBeNeighbour(params, present, pictures[current - 1]) &&
        present.start - pictures[current - 1].start <= mostDistance)
        available |= kPrevious;
    if (present.format.IsInterlaced() && !IsConstricted(params, present)) available |= kPresent;
    if (current < last && CanBeNeighbour(params, present, pictures[current + 1]) &&
        pictures[current + 1].start - present.start <= mostDistance)
        available |= current == 0 ? kNext | kPrevious : kNext;  // for the first one, the next is both
    auto mode = static_cast<size_t>(params.wantedDeinterlacer);
    while ((kNeeds[mode] & ~available) != 0) --mode;
    return static_cast<DeintMode>(mode);
}

/// Limits a time so that sums don't overflow. Applications may count from any time, as from 1601.
void LimitTime(int64_t& time) {
    constexpr int64_t kLatest = int64_t{1} << 59;
    time = std::clamp(time, -kLatest, kLatest);
}

/// Whether the surface can be read field by field. Each field needs a line of chroma, and twice the pitch of
/// the frame, which GPUs only support for NV12 if the picture is wide.
bool CanHaveFields(const BlitSample& sample) {
    constexpr uint32_t kLeast = 4, kWidest = SurfaceLayoutPolicy::kLargestSide / 2;
    const VideoSurface* const picture = sample.surface;
    if (sample.format.fields == Overlay || !picture) return true;
    return picture->GetHeight() >= kLeast &&
           (picture->GetWidth() <= kWidest || picture->GetFormat() == SurfaceFormat::NV12);
}

/// Whether the field with the odd lines is due. The second field stays until the next picture comes.
bool IsOddFieldDue(const BlitParams& params) {
    const BlitSample& sample = params.Current();
    if (!sample.format.IsInterlaced()) return false;
    const bool startsOdd = !sample.format.StartsEven();
    const int64_t half = (sample.end - sample.start) / 2;
    if (half <= 0) return startsOdd;
    const bool isSecond = ToleranceOf(sample) + params.time - sample.start >= half;
    return isSecond != startsOdd;
}

}  // namespace

/// The lowest byte is the `HostSampleFormat`; bits 12 to 14 are the range, bits 15 to 17 the matrix.
PictureFormat::PictureFormat(uint32_t formatWord) : fields(static_cast<HostSampleFormat>(formatWord & 0xFF)) {
    const uint32_t rangeCode = formatWord >> 12 & 7, matrixCode = formatWord >> 15 & 7;
    if (rangeCode <= 2) range = static_cast<RgbRange>(rangeCode);
    // 1: BT.709, 2: BT.601. Others have no conversion: the output's matrix or the picture's size decides.
    if (matrixCode == 1 || matrixCode == 2) matrix = static_cast<TransferMatrix>(matrixCode);
}

/// The last field stays if output became delayed while this picture was shown.
bool DelayWatch::StaysOnLastField(Ticket picture, int64_t start, bool isDelayed) {
    const bool isSame = picture == picture_ && start == start_;
    staysOnLastField_ = isSame && (staysOnLastField_ || (isDelayed && !wasDelayed_));
    picture_ = picture;
    start_ = start;
    wasDelayed_ = isDelayed;
    return staysOnLastField_;
}

void DelayWatch::ChooseField(BlitParams& params) {
    const BlitSample& sample = params.Current();
    const Ticket picture = sample.surface ? sample.surface->GetTicket() : Ticket::None;
    const bool isDelayed = params.current + 1 < params.pictures.size();
    if (StaysOnLastField(picture, sample.start, isDelayed) && sample.format.IsInterlaced())
        params.showsOddField = sample.format.StartsEven();
}

/// Takes the first field at the first blit of each picture that directly follows the one before. Blits have
/// to come at least every 3/4 of a picture, or output is too slow to show both fields.
void FieldWatch::ChooseField(BlitParams& params) {
    const BlitSample& sample = params.Current();
    const int64_t duration = sample.end - sample.start, step = sample.start - start_,
                  sinceLast = params.time - std::exchange(lastTime_, params.time);
    if (step != 0 || params.time < firstShown_) {
        start_ = sample.start;
        firstShown_ = params.time;
        const bool followsLast = step > 0 && 2 * step < 3 * duration;  // within 1.5 pictures
        isContinuous_ = followsLast && 4 * sinceLast < 3 * duration;
    }
    // `ToleranceOf` lets the second field begin a little early. A new picture still begins with its first.
    const bool isInFirstHalf = params.time - sample.start < duration / 2;
    if (sample.format.IsInterlaced() && isContinuous_ && isInFirstHalf && params.time == firstShown_)
        params.showsOddField = !sample.format.StartsEven();
}

void AddSamples(BlitParams& params, const std::vector<BlitSample>& samples,
                std::optional<uint32_t> futureSamples) {
    LimitTime(params.time);
    for (BlitSample sample : samples) {
        LimitTime(sample.start);
        LimitTime(sample.end);
        if (sample.format.IsInterlaced() && !CanHaveFields(sample)) sample.format.fields = Progressive;
        const HostSampleFormat fields = sample.format.fields;
        if (fields == Overlay)
            params.overlays.push_back(sample);
        else if (fields == Unknown || (fields >= Progressive && fields < Overlay))
            params.pictures.push_back(sample);
        else
            TraceFailure(TraceCategory::VideoProcessing);
    }
    if (params.pictures.empty()) return;
    const size_t last = params.pictures.size() - 1;
    params.current = futureSamples ? last - std::min<size_t>(*futureSamples, last) : FindPresent(params);
    params.deinterlacer = ChooseDeinterlacer(params);
    params.showsOddField = IsOddFieldDue(params);
}

}  // namespace mmd
