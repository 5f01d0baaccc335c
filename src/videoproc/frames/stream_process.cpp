#include "videoproc/frames/stream_process.h"

#include <algorithm>
#include <cmath>

#include "capability/quality_manager.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "gpu/surface_layout_policy.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "videoproc/blit/clip_params.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/compositor/compose_step.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/frc/frame_rate_converter.h"
#include "videoproc/features/frc/rate_converter.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/rgb_conversion.h"

namespace mmd {
namespace {

using programs::TransferFunction;

constexpr PictureColors kPqYuv{PictureColors::Matrix::Bt2020, /*isStudio=*/true, TransferFunction::Pq},
    kHlgYuv{PictureColors::Matrix::Bt2020, /*isStudio=*/true, TransferFunction::Hlg};
/// HDR programs only know HLG as YUV. RGB in HLG is converted to YUV or back as SDR, which keeps the curve.
constexpr PictureColors kAsSdr{PictureColors::Matrix::Bt2020, /*isStudio=*/true};

/// Returns the matrix from ten-bit RGB with XR bias, whose black is 384 and whose white is 894, to usual RGB.
constexpr std::array<CscMatrix::Row, 3> WithoutBias() {
    constexpr float kSteps = 1023, kBlack = 384, kWhite = 894;
    constexpr float kFactor = kSteps / (kWhite - kBlack), kAdded = -kBlack / (kWhite - kBlack);
    return {{{kFactor, 0, 0, kAdded}, {0, kFactor, 0, kAdded}, {0, 0, kFactor, kAdded}}};
}

/// Returns a width or height that 4:2:0 pictures can have: an even one.
uint32_t AlignToChroma(uint32_t size) { return size + size % 2; }

/// Returns what distinguishes a picture from the next one, even if both come in the same surface.
PhaseWatch::Picture IdentityOf(const BlitSample& picture) {
    return {picture.surface->GetTicket(), picture.surface->Version()};
}

/// Returns which part of a picture to draw, and where: the visible one, with a margin for filters. Clips the
/// source as it is after the rotation, like the destination, and rotates it back.
PicturePlace FindDrawn(const FrameStream& stream, const FrameStream::View& shown,
                       const ComposedFrame& frame) {
    const PicturePlace place = FindPlace(stream, shown, frame);
    if (IsEmpty(place.source)) return place;
    PicturePlace drawn{Turned(shown.source, stream.rotation), ToSurfaceRect(ToPixels(stream.destination))};
    ClipAround(drawn.destination, drawn.source, place.destination);
    drawn.source = Turned(drawn.source, 360 - stream.rotation);
    return drawn;
}

}  // namespace

bool StreamProcess::WorksOnProtected(const VideoSurface& picture, const ComposedFrame& frame) {
    const bool isVideo = FrameLayer::KindOf(picture) == FrameLayer::Kind::Video;
    return picture.IsProtected() || (!isVideo && frame.IsProtected());
}

/// Prepares a picture as `PlanStream` says: graphics by `ConvertRgb` and `Recode`, videos by blits.
Status StreamProcess::Prepare(FrameStream& stream, size_t view, const ComposedFrame& frame,
                              const FrameFacts& facts) {
    using enum StreamPlan::HdrState;
    FrameStream::View& shown = stream.views[view];
    if (shown.surface->GetFormat() == SurfaceFormat::RGB2101010_XR_BIAS) {
        const Status status =
            ConvertRgb(stream, view, unbiased_, SurfaceFormat::RGB2101010, WithoutBias(), frame);
        if (status != Status::Ok) return status;
    }
    const bool isVideo = FrameLayer::KindOf(*shown.surface) == FrameLayer::Kind::Video,
               hasFields = isVideo && stream.fields != HostSampleFormat::Progressive,
               isImproved = isVideo && WantsFeatures(stream, *shown.surface, facts);
    CheckHistory(stream, *shown.surface, isImproved);
    const StreamFacts known = FactsOf(stream, shown, frame, facts, isImproved || hasFields);
    const StreamPlan plan = PlanStream(known, facts);
    // The user's colour controls are for displays, so YUV frames only get the application's.
    const bool isForDisplay = facts.format != SurfaceFormat::Invalid && !IsYuv(facts.format);
    const ColorControls controls =
        isForDisplay ? ColorsOf(device_, {.application = &stream.controls, .usesUserColors = true})
                     : stream.controls;
    // What is left to do for the compositor. The steps below remove from it what they do themselves.
    shown.processed = {stream.destination, known.colors, controls, plan.range};
    if (plan.usesSource) return Status::Ok;         // the compositor reads the original
    if (picture_) picture_->SetWhiteAt1020(false);  // that was true of the last picture, if at all
    if (plan.hdrState != Unchanged) {
        shown.processed->colors = facts.colors;
        shown.processed->controls = {};
    }
    if (!known.isVideo && plan.range != StreamPlan::Range::Unchanged) {
        const CscMatrix matrix = plan.range == StreamPlan::Range::ExpandedToFull ? CscMatrix::FromStudioRgb()
                                                                                 : CscMatrix::ToStudioRgb();
        const Status status =
            ConvertRgb(stream, view, ranged_, SurfaceFormat::ARGB8888, matrix.Rows(), frame);
        if (status != Status::Ok || plan.hdrState == Unchanged) return status;
    }
    if (plan.hdrState == Recoded) return Recode(stream, view, frame, facts, plan.format);
    if (plan.hdrState == ConvertedKeyed)
        return ConvertKeyed(stream, view, frame, facts, plan.format, controls);
    BlitParams params;
    // The user's gamma depends on the modes of the main video, so take that of the frame.
    params.gamma = facts.colors.curve == TransferFunction::Sdr ? facts.gamma : 1;
    if (plan.hdrState == Converted) {
        params.hdr = HdrOf(stream, *shown.surface, frame, facts);
        params.colors = controls;
    } else if (!IsTwoPlane420(plan.format)) {
        params.hdr.source = known.colors.InRange(plan.range == StreamPlan::Range::LimitedByMatrix);
        params.colors = std::exchange(shown.processed->controls, {});
    }
    if (plan.isDrawnDirectly) {
        shown.processed->colors = facts.colors;  // the video is part of the frame from now on
        return DrawInPlace(stream, view, frame, std::move(params));
    }
    // 8-bit video that is stored in ten bits has its values times four, so that white is 1020.
    const Status status = Draw(stream, view, frame, facts, plan.format, std::move(params), picture_);
    if (status == Status::Ok)
        picture_->SetWhiteAt1020(plan.hdrState == Unchanged && plan.format == SurfaceFormat::P010 &&
                                 known.format != SurfaceFormat::P010);
    return status;
}

/// Drops the features' history if this picture doesn't continue it: features would show older pictures after
/// one that they don't get, and delayed ones with the colours and the rotation of this one.
void StreamProcess::CheckHistory(const FrameStream& stream, VideoSurface& picture, bool isImproved) {
    // Some pictures don't interrupt the video: those from an earlier blit and, in another place, RGB and packed
    // YUV without features: a logo or a button, which the application draws with a blit of its own.
    const bool isVideo = FrameLayer::KindOf(picture) == FrameLayer::Kind::Video,
               hasFields = stream.fields != HostSampleFormat::Progressive,
               mayBeLogo = !isVideo || (IsPacked(picture.GetFormat()) && !isImproved && !hasFields);
    if (ComesFromBlit(picture) || (mayBeLogo && stream.destination != place_)) return;
    place_ = stream.destination;
    // Packed pictures only get features on some targets, so they always count as improved.
    const Look look{isImproved || IsPacked(picture.GetFormat()), ColorsOf(stream, picture), stream.rotation};
    if (std::exchange(look_, look) != look) DropHistory();
}

/// Whether features or frame rate conversion have to work on the video.
bool StreamProcess::WantsFeatures(const FrameStream& stream, const VideoSurface& picture,
                                  const FrameFacts& facts) const {
    // Features need NV12. For RGB frames, packed video only becomes that if the capability engine says so.
    const bool staysPacked = picture.GetFormat() == SurfaceFormat::YUY2 &&
                             facts.format != SurfaceFormat::Invalid && !IsTwoPlane420(facts.format) &&
                             !QualityOf(device_).IsOn(VqFeature::YUY2ToNV12);
    const FeatureSettings settings(device_);
    return !staysPacked && (stream.rates.IsWanted() || LooksForPulldown(settings, device_) ||
                            IsAnyStageWanted(settings) || SuperResolution::IsWanted(settings));
}

/// Draws a video straight onto the frame, with features, where the stream shows it.
Status StreamProcess::DrawInPlace(FrameStream& stream, size_t view, const ComposedFrame& frame,
                                  BlitParams params) {
    FrameStream::View& shown = stream.views[view];
    const PicturePlace place = FindPlace(stream, shown, frame), drawn = FindDrawn(stream, shown, frame);
    params.target = place.destination;
    params.isOpaque = true;
    const Status status =
        Run(*frame.outputs[view], stream, view, std::move(params), drawn.source, drawn.destination);
    shown.surface = frame.outputs[view];
    shown.source = shown.processed->destination = place.destination;
    return status;
}

/// Draws the visible part of a video onto `kept`, in its final size and in this format, with features.
Status StreamProcess::Draw(FrameStream& stream, size_t view, const ComposedFrame& frame,
                           const FrameFacts& facts, SurfaceFormat format, BlitParams params,
                           OwnedSurface& kept) {
    FrameStream::View& shown = stream.views[view];
    const PicturePlace place = FindDrawn(stream, shown, frame);
    const bool hasPlace = !IsEmpty(place.source);  // else, as without an output, all of it is drawn unscaled
    const SurfaceRect from = hasPlace ? place.source : WholeRect(*shown.surface);
    const SurfaceRect& size = hasPlace ? place.destination : from;
    SurfaceRect to{0, 0, size.right - size.left, size.bottom - size.top};
    if (stream.rotation % 180 != 0 && hasPlace) std::swap(to.right, to.bottom);
    const Status status =
        EnsureScratch(kept, *shown.surface, static_cast<uint32_t>(to.right), static_cast<uint32_t>(to.bottom),
                      format, WorksOnProtected(*shown.surface, frame));
    if (status != Status::Ok) return status;
    MarkAsComposed(*kept);
    if (facts.siting) kept->SetChromaSiting(facts.siting->TurnedBack(stream.rotation));
    params.target = to;
    const Status drawn = Run(*kept, stream, view, std::move(params), from, to);
    if (drawn != Status::Ok) return drawn;
    shown.surface = kept.get();
    if (!hasPlace) return Status::Ok;
    shown.source = to;
    shown.processed->destination = place.destination;
    return Status::Ok;
}

/// Converts the HDR of a video with a luma key. The original stays, too, to be keyed.
Status StreamProcess::ConvertKeyed(FrameStream& stream, size_t view, const ComposedFrame& frame,
                                   const FrameFacts& facts, SurfaceFormat format,
                                   const ColorControls& controls) {
    FrameStream::View& shown = stream.views[view];
    const HdrDescriptions hdr = HdrOf(stream, *shown.surface, frame, facts);
    const SurfaceFormat had =
        shown.surface->GetFormat() == SurfaceFormat::P010 ? SurfaceFormat::P010 : SurfaceFormat::NV12;
    Status status = Draw(stream, view, frame, facts, had, {}, keyed_);
    if (status != Status::Ok) return status;
    VideoSurface* const matte = shown.surface;
    status =
        EnsureScratch(picture_, *matte, matte->GetWidth(), matte->GetHeight(), format, matte->IsProtected());
    if (status != Status::Ok) return status;
    if (!hdrBlit_) hdrBlit_.emplace(device_);
    const SurfaceRect all = WholeRect(*matte);
    status = hdrBlit_->Run(*picture_, *matte, all, all, hdr, controls);
    if (status != Status::Ok) {
        DropHdrBlit();
        return status;
    }
    shown.matte = matte;
    shown.surface = picture_.get();
    return Status::Ok;
}

/// Drops the HDR conversion after a failure, which may have left some of its tables unwritten.
void StreamProcess::DropHdrBlit() {
    device_.MainWriter()->SubmitCommitted();  // commands that read the tables may have been written already
    hdrBlit_.reset();
}

/// Converts RGB by a matrix with rows for red, green and blue (0 to 1). Pictures with alpha stay as mattes.
Status StreamProcess::ConvertRgb(FrameStream& stream, size_t view, OwnedSurface& kept, SurfaceFormat format,
                                 std::array<CscMatrix::Row, 3> rows, const ComposedFrame& frame) {
    FrameStream::View& shown = stream.views[view];
    VideoSurface& picture = *shown.surface;
    Status status = EnsureScratch(device_, kept, picture.GetWidth(), picture.GetHeight(), format,
                                  WorksOnProtected(picture, frame));
    if (status != Status::Ok) return status;
    const TargetColors order{.tenBitsBeginWithRed = frame.tenBitsBeginWithRed};
    if (IsRedFirst(order, picture.GetFormat()))
        for (CscMatrix::Row& row : rows) std::swap(row[0], row[2]);
    if (IsRedFirst(order, format)) std::swap(rows[0], rows[2]);
    const SurfaceRect all = WholeRect(picture);
    status = ApplyRgbMatrix(*kept, picture, all, all, rows);
    if (status != Status::Ok) return status;
    const bool hasAlpha = stream.alpha && picture.GetFormat() != SurfaceFormat::XRGB8888;
    if (hasAlpha && !shown.matte) shown.matte = &picture;
    shown.surface = kept.get();
    return status;
}

/// Converts RGB to the frame's transfer function and gamut, by way of YUV in P010.
Status StreamProcess::Recode(FrameStream& stream, size_t view, const ComposedFrame& frame,
                             const FrameFacts& facts, SurfaceFormat format) {
    FrameStream::View& shown = stream.views[view];
    const bool isProtected = WorksOnProtected(*shown.surface, frame);
    Status status = Status::Ok;
    const bool isPart = AlignToChroma(*shown.surface, shown.source) != WholeRect(*shown.surface);
    if (isPart && !shown.matte && IsInside(*shown.surface, shown.source)) {
        // Only convert what is shown, as each pixel takes several passes.
        shown.surface->AnnounceUse(VideoSurface::kReadUse);
        status = CropToCopy(shown.surface, shown.source, part_, isProtected);
        if (status != Status::Ok) return status;
    }
    VideoSurface& picture = *shown.surface;
    const auto sizeOf = [&](uint32_t size) { return IsTwoPlane420(format) ? AlignToChroma(size) : size; };
    status = EnsureScratch(device_, picture_, sizeOf(picture.GetWidth()), sizeOf(picture.GetHeight()), format,
                           isProtected);
    if (status != Status::Ok) return status;
    const bool hasPlanes = IsTwoPlane420(format);
    const bool hasAlpha = stream.alpha && picture.GetFormat() != SurfaceFormat::XRGB8888;
    // If the compositor adds the alpha again, the picture becomes RGB, which needs chroma in the middle.
    const ChromaSiting wantedSiting = hasPlanes && facts.siting && !hasAlpha && !shown.matte
                                          ? facts.siting->TurnedBack(stream.rotation)
                                          : ChromaSiting::Middle;
    // HDR conversion can't put chroma on the second column, which rotation by 180 degrees needs. `Place` can.
    const ChromaSiting writtenSiting = wantedSiting.right > 0 ? ChromaSiting::Middle : wantedSiting;
    picture_->SetChromaSiting(writtenSiting);
    if (!hdrBlit_) hdrBlit_.emplace(device_);
    PictureColors colors = ColorsOf(stream, picture);
    // For RGB targets, go by way of 4:2:0 of twice the size, which has a chroma sample for each pixel.
    const bool isTooLarge =
        2 * std::max(picture.GetWidth(), picture.GetHeight()) > SurfaceLayoutPolicy::kLargestSide;
    const uint32_t scale = hasPlanes || isTooLarge ? 1 : 2;
    const bool toHlg = facts.colors.curve == TransferFunction::Hlg && !IsTwoPlane420(facts.format);
    status = ConvertToP010(picture, colors, toHlg, scale);
    if (status == Status::Ok)
        status = hdrBlit_->Recode(*picture_, *asP010_, colors, toHlg ? kAsSdr : facts.colors,
                                  static_cast<float>(scale));
    if (status == Status::Ok && writtenSiting != wantedSiting) {
        status = device_.Get<ChromaResampler>()->Place(
            *picture_, {picture_->GetWidth(), picture_->GetHeight()}, wantedSiting);
        picture_->SetChromaSiting(wantedSiting);
    }
    if (status != Status::Ok) {
        DropHdrBlit();
        return status;
    }
    if (hasAlpha && !shown.matte) shown.matte = &picture;
    stream.key.reset();  // luma keys are for videos, and the picture may look like one now
    shown.surface = picture_.get();
    return Status::Ok;
}

/// Converts RGB to YUV in `asP010_`, `scale` times as large, and adapts `colors`. `toHlg`: the frame has HLG.
Status StreamProcess::ConvertToP010(VideoSurface& picture, PictureColors& colors, bool toHlg,
                                    uint32_t scale) {
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    const Status status =
        EnsureScratch(asP010_, *picture_, AlignToChroma(scale * width), AlignToChroma(scale * height),
                      SurfaceFormat::P010, picture_->IsProtected());
    if (status != Status::Ok) return status;
    // What programs are told of the RGB, of the YUV that they make, and of that when they read it.
    struct Told {
        PictureColors rgb, made, read;
    };
    const bool fromHlg = colors.curve == TransferFunction::Hlg;
    const Told told = fromHlg ? Told{kAsSdr, kAsSdr, kHlgYuv}
                      : toHlg ? Told{colors, kHlgYuv, kAsSdr}
                              : Told{colors, kPqYuv, kPqYuv};
    colors = told.read;
    return hdrBlit_->Recode(*asP010_, picture, told.rgb, told.made, 1 / static_cast<float>(scale));
}

/// Blits the part `from` of the view's picture to `to` of the target, with the pictures before and after it.
Status StreamProcess::Run(VideoSurface& target, const FrameStream& stream, size_t view, BlitParams params,
                          const SurfaceRect& from, const SurfaceRect& to) {
    const FrameStream::View& shown = stream.views[view];
    samples_.clear();
    pictures_.clear();
    const auto add = [&](const FrameStream::Picture& picture) {
        BlitSample sample{.start = picture.start,
                          .end = picture.end,
                          .surface = picture.surface,
                          .source = from,
                          .destination = to};
        sample.format.fields = stream.fields;
        if (ColorsOf(stream, *picture.surface).HasFullYuv()) sample.format.range = RgbRange::Full;
        samples_.push_back(sample);
    };
    for (const FrameStream::Picture& picture : shown.past) add(picture);
    add({shown.surface, shown.start, shown.end});
    for (const FrameStream::Picture& picture : shown.future) add(picture);
    params.time = shown.start;
    params.wantedDeinterlacer = stream.deinterlacer;
    params.rates = stream.rates;
    params.lastNewPictureTime = stream.lastNewPictureTime;
    params.pictures = std::move(pictures_);
    AddSamples(params, samples_, static_cast<uint32_t>(shown.future.size()));
    params.showsOddField = stream.showsOddField;
    const bool mayConvert =
        stream.rates.IsWanted() && FrameRateConverter::MayConvert(device_, *shown.surface);
    // Players may still fetch the next pictures when a video begins. Once there are enough for `RunAhead`,
    // forget the frames so far: this one counts as a jump, and `RunAhead` begins with it.
    const size_t enough = stream.rates.ratio == RateRatio::FiveForTwo ? 3 : 2;
    if (mayConvert && !lastAhead_ && shown.future.size() >= enough) phase_ = {};
    const PhaseWatch::Step step = FollowPlayback(params);
    const bool isNextKnown = !shown.future.empty() && step != PhaseWatch::Step::Stays,
               isAhead = mayConvert && (isNextKnown || lastAhead_);
    if (!isAhead || step == PhaseWatch::Step::Jumps) lastAhead_ = {};
    const Status status = isAhead ? RunAhead(target, stream, params, step == PhaseWatch::Step::Stays)
                                  : features_.Blit(target, params, stream.isMain);
    pictures_ = std::move(params.pictures);
    return status;
}

/// If the application wants another frame rate, finds which frame is due, and how playback came there.
PhaseWatch::Step StreamProcess::FollowPlayback(BlitParams& params) {
    if (!params.rates.IsWanted()) return PhaseWatch::Step::Jumps;  // a later conversion begins anew
    std::vector<PhaseWatch::Picture> pictures;
    for (const BlitSample& picture : params.pictures) pictures.push_back(IdentityOf(picture));
    const BlitSample& sample = params.Current();
    // Count frames by the time that has passed since the last one, as times are rounded.
    const auto duration = static_cast<double>(std::max<int64_t>(sample.end - sample.start, 1)),
               passed = static_cast<double>(sample.start) - static_cast<double>(time_);
    number_ += std::llround(std::clamp(passed / duration, -1e6, 1e6));
    time_ = sample.start;
    // Only decoders tell a new picture on the same surface by its version. Otherwise, its neighbours show it.
    const bool isKnown = pictures.size() > 1 || IsOfDecoder(*sample.surface);
    return phase_.Follow(params.rates, number_, std::move(pictures), static_cast<ptrdiff_t>(params.current),
                         isKnown);
}

/// Passes frames to the frame rate converter before they are due, as its output is late. The application says
/// which is due now; this finds the one due when the output appears, and passes on all up to it that are new.
Status StreamProcess::RunAhead(VideoSurface& target, const FrameStream& stream, BlitParams& params,
                               bool isRepeated) {
    // The converter's output is late by the frames of two pictures and, with five frames for two pictures, by
    // another frame. After a jump, it needs some frames before, to know what moves.
    const RateRatio ratio = params.rates.ratio;
    const int now = static_cast<int>(params.rates.phase), present = static_cast<int>(params.current);
    const bool isFiveForTwo = ratio == RateRatio::FiveForTwo;
    const int phases = isFiveForTwo ? 5 : 2, framesLate = isFiveForTwo ? 6 : 4,
              framesBefore = isFiveForTwo ? 11 : 8;
    // Frames are numbered from the one that is shown now, which is 0. With five frames for two pictures, the
    // converter gets frame 6 now, or frames -5 to 6 after a jump. Phases begin with 1.
    const auto phaseOf = [&](int frame) {
        return static_cast<uint32_t>((now - 1 + frame + framesBefore * phases) % phases + 1);  // from 1 on
    };
    // Returns the index of the picture for a frame, or the nearest one that the application has passed.
    const auto pictureAt = [&](int frame) {
        int picture = present;
        for (int i = 1; i <= frame; ++i) picture += RateConverter::IsNewInputPhase(ratio, phaseOf(i));
        for (int i = 0; i > frame; --i) picture -= RateConverter::IsNewInputPhase(ratio, phaseOf(i));
        return static_cast<size_t>(std::clamp(picture, 0, static_cast<int>(params.pictures.size()) - 1));
    };
    const auto frameAt = [&](int frame) {
        return CountedFrame{IdentityOf(params.pictures[pictureAt(frame)]), phaseOf(frame)};
    };
    // Go back to the last frame that the converter had. Without it, playback has jumped, and begins anew.
    int frame = framesLate;
    while (frame > framesLate - framesBefore && frameAt(frame) != lastAhead_) --frame;
    bool begins = frameAt(frame) != lastAhead_;
    const int last = isRepeated && !begins ? frame : framesLate;
    if (!begins && frame < last) ++frame;
    params.isAhead = true;
    for (; frame <= last; ++frame, begins = false) {
        const CountedFrame next = frameAt(frame);
        const auto before = std::exchange(lastAhead_, {});
        params.current = pictureAt(frame);
        params.rates.phase = next.second;
        params.playback = {.isRepeated = !begins && next.first == before->first,
                           .isDiscontinuous = begins,
                           .isImmediate = begins};
        const Status status = features_.Blit(target, params, stream.isMain);
        if (status != Status::Ok) return status;
        lastAhead_ = next;
    }
    return Status::Ok;
}

}  // namespace mmd
