#include "videoproc/blit/picture_maker.h"

#include <algorithm>
#include <mutex>

#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/blit/blit_plan.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/scaling/copy_plan.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Whether the picture has two fields that are shown woven, on a target other than 4:2:0. Each field has
/// chroma of its own, so `PackedFields` has to upsample that for each field separately.
bool MixesFields(const VideoSurface& picture, const VideoSurface& target, const BlitParams& params) {
    const HostSampleFormat fields = params.Current().format.fields;
    const bool hasFields =
        fields == HostSampleFormat::EvenFieldFirst || fields == HostSampleFormat::OddFieldFirst;
    return hasFields && !params.ShowsField() && !params.hdr.NeedsHdrConversion() &&
           picture.GetFormat() == SurfaceFormat::NV12 && !IsTwoPlane420(target.GetFormat());
}

}  // namespace

/// Runs all features that are on, one after the other, and returns the result in `picture`.
Status PictureMaker::Make(ShownPart& picture, VideoSurface& target, const BlitParams& params,
                          ScalingBlit& scaler) {
    const BlitSample& sample = params.Current();
    const bool isImproved = ComesFromBlit(*sample.surface);  // an earlier blit has run the features
    RateConversion rates = params.rates;
    picture = {sample.surface, sample.source};
    Status status = MakeFrame(picture.surface, params, rates);
    // Frame rate conversion mixes pictures of which different parts may be shown, so it needs whole ones.
    const SurfaceRect part =
        rates.IsWanted() || rates.mayBegin ? WholeRect(*picture.surface) : picture.source;
    if (status == Status::Ok) status = enhancements_.Run(picture.surface, part, params, target);
    if (status == Status::Ok && !isImproved) status = rates_.Convert(picture.surface, params, rates);
    if (status == Status::Ok && MixesFields(*picture.surface, target, params))
        status = fields_.Copy(picture.surface);
    return status == Status::Ok && !isImproved ? Enlarge(picture, target, params, scaler) : status;
}

/// Deinterlaces the picture if it has fields, and denoises it. If the fields have pulldown, that is, carry
/// film of 24 or 30 pictures a second, `rates` gets the conversion from the film's rate to that of the video.
Status PictureMaker::MakeFrame(VideoSurface*& picture, const BlitParams& params, RateConversion& rates) {
    const FrameSettings settings = ReadFrameSettings(FeatureSettings(device_), device_, params);
    const Status status = frames_.Process(picture, params, settings);
    const std::optional<FilmCadence>& film = frames_.Pulldown();
    rates.mayBegin = settings.finds24 || settings.finds30;  // pulldown may still be found
    // Frames that would repeat a picture of the film can show motion between two pictures instead.
    if (film && rates.ratio == RateRatio::None) {
        rates.ratio = film->kind == FilmCadence::Kind::Film24 ? RateRatio::FiveForTwo : RateRatio::TwoForOne;
        rates.phase = film->phase;
    }
    return status;
}

/// If super resolution is on, scales the picture to its final size, and sharpens it there.
Status PictureMaker::Enlarge(ShownPart& picture, const VideoSurface& target, const BlitParams& params,
                             ScalingBlit& scaler) {
    const FeatureSettings settings(device_);
    const SurfaceRect &from = picture.source, &to = params.Current().destination;
    const float width = to.right - to.left, height = to.bottom - to.top;
    if (picture.surface->GetFormat() != SurfaceFormat::NV12 || !SuperResolution::IsWanted(settings))
        return Status::Ok;
    // For sizes beyond these, the details are added before scaling, in the picture's own size.
    constexpr float kWidest = 5376, kHighest = 3328;
    SurfaceRect all{0, 0, from.right - from.left, from.bottom - from.top};
    if (width <= std::max(all.right, kWidest) && height <= std::max(all.bottom, kHighest))
        all = {0, 0, width, height};
    if (all.right < 1 || all.bottom < 1) return Status::Ok;
    Status status = EnsureSurface(enlarged_, *picture.surface,
                                  static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(all.right), 4)),
                                  static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(all.bottom), 2)),
                                  SurfaceFormat::NV12, NeedsProtection(target, *picture.surface));
    if (status != Status::Ok) return status;
    VideoSurface& enlarged = *enlarged_;
    const std::scoped_lock turn(device_.GraphicsLock());
    const VideoScaler videoScaler{scaler, {ChooseFilter(device_, params).filter}};
    const BlitOptions options{.videoScaler = &videoScaler};
    // The detail filter needs the original size, so the picture is read for a target of that size, `from`.
    const ReadPicture read = device_.Get<BlitResources>()->reader.Read(
        *picture.surface, from, from, PlanCopy(enlarged, *picture.surface, all, from, options).use);
    status = BlitRead(enlarged, read, all, options);
    // Repeat the last pixels up to the surface's aligned size, for filters that read beyond them.
    const float ratio = std::max(width / (from.right - from.left), height / (from.bottom - from.top));
    for (uint32_t i = 0; i < 2 && status == Status::Ok; ++i)
        status = ExtendPicture(*FindPlane(enlarged, i), static_cast<uint32_t>(all.right) >> i,
                               static_cast<uint32_t>(all.bottom) >> i);
    if (status == Status::Ok)
        status = superResolution_.Enhance(
            enlarged, ReadSuperResolution(settings, enlarged.GetWidth(), ratio, params.CurrentRange()));
    picture = {&enlarged, all};
    return status;
}

}  // namespace mmd
