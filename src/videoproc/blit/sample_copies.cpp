#include "videoproc/blit/sample_copies.h"

#include <algorithm>
#include <array>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

/// Whether the picture is in a layout of the decode engine.
bool IsTiled(SurfaceFormat format) { return format == NV12Tiled || format == NV12Stacked; }

/// Whether the rows of an NV12 picture end within a 32-bit value. Features read four pixels at once, so
/// pixels outside the picture would bleed into it.
bool EndsWithinDword(const VideoSurface& picture) {
    return picture.GetFormat() == NV12 && picture.GetWidth() % sizeof(uint32_t) != 0;
}

/// Whether features may read the picture before it is scaled.
bool MayFeaturesRead(GpuDevice& device, const BlitParams& params, VideoSurface& picture) {
    if (params.ShowsField()) return true;
    const FeatureSettings settings(device);
    return !ComesFromBlit(picture) &&
           (params.rates.IsWanted() || LooksForPulldown(settings, device) || IsAnyStageWanted(settings));
}

/// Returns the width up to which NV12 has to be copied: the last pixel of an odd width has a chroma sample of
/// its own, which is only copied with both pixels of its pair.
float EndOfPairs(const VideoSurface& picture) { return static_cast<float>(AlignUp(picture.GetWidth(), 2)); }

/// Fills columns of a copy beyond the picture's width with its last column.
Status ExtendRows(VideoSurface& copy, uint32_t width) {
    if (copy.GetWidth() == width) return Status::Ok;
    const HwSurface &luma = *FindPlane(copy, 0), &chroma = *FindPlane(copy, 1);
    const Status status = ExtendPicture(luma, width, luma.height);
    return status == Status::Ok
               ? ExtendPicture(chroma, static_cast<uint32_t>(DivideUp(width, 2)), chroma.height)
               : status;
}

/// Converts a packed picture to the copy's NV12. With `hasFields`, lines only share chroma with others of the
/// same field, so each field is converted for itself.
Status Unpack(VideoSurface& copy, VideoSurface& packed, bool hasFields) {
    constexpr std::array<std::pair<PlaneRole, FrameLines>, 3> kParts{
        {{PlaneRole::Frame, FrameLines::All},
         {PlaneRole::TopField, FrameLines::Even},
         {PlaneRole::BottomField, FrameLines::Odd}}};
    // The planes of fields lack the last lines of such heights, so convert the whole frame first.
    const bool leavesLines = packed.GetHeight() % 4 != 0;
    for (const auto& [role, lines] : kParts) {
        const bool isFrame = role == PlaneRole::Frame;
        if (isFrame ? hasFields && !leavesLines : !hasFields) continue;
        SurfaceView *const target = copy.GetPlane(role), *const source = packed.GetPlane(role);
        // If a host's surface is a slice of an array, the layout of its fields may be unknown.
        if (!target || !source || !source->GetPlaneResource(0) || !target->GetPlaneResource(1))
            return Status::Failed;
        const HwSurface& luma = *target->GetPlaneResource(0);
        SurfaceRect all = WholeRect(luma);
        all.right = EndOfPairs(packed);
        const Status status = ConvertPackedToNv12(luma, *target->GetPlaneResource(1),
                                                  *source->GetPlaneResource(0), all, all, lines);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

}  // namespace

/// Whether the copy still has the sample's picture. Those of decoders are known by their version, others by
/// their time. But cameras and drawing applications write packed pictures, and those whose width isn't a
/// multiple of four, again without a new time, so these count as new.
bool SampleCopies::Copy::Shows(const BlitSample& sample, bool isDiscontinuous) const {
    VideoSurface& picture = *sample.surface;
    if (!surface || source != &picture || version != picture.Version()) return false;
    if (IsOfDecoder(picture)) return true;
    const bool tellsTime = !IsPacked(picture.GetFormat()) && !EndsWithinDword(picture) && sample.start != 0;
    return tellsTime && !isDiscontinuous && start == sample.start;
}

/// Replaces pictures that shaders can't read, such as tiled ones, by copies in NV12. `wantsNv12`: packed
/// ones, too. `ReplaceAll` uses the last blit's copies, `last_`, again.
Status SampleCopies::Replace(BlitParams& params, bool wantsNv12) {
    std::swap(copies_, last_);
    copies_.clear();
    const Status status = ReplaceAll(params, wantsNv12);
    last_.clear();
    BlitSample& shown = params.pictures[params.current];
    return status == Status::Ok && shown.format.IsSingleField() ? ExpandField(shown) : status;
}

/// Goes through the pictures that the blit reads: the present one and, for deinterlacing, its neighbours.
Status SampleCopies::ReplaceAll(BlitParams& params, bool wantsNv12) {
    // With this developer's setting, all NV12 is copied, too: to P010 if it is 2, else to NV12. 0: off.
    constexpr uint32_t kTenBits = 2;
    const uint32_t wanted = TweaksOf(device_).GetUInt("DetiledFormat", 0);
    const auto canBeConverted = [&](SurfaceFormat format) {  // newer GPUs have no program for UYVY
        return format == YUY2 || (format == UYVY && VariantOf(device_) < GpuVariant::Gpu143a);
    };
    const auto needsCopy = [&](const BlitSample& sample) {
        const SurfaceFormat format = sample.surface->GetFormat();
        return IsTiled(format) || (wantsNv12 && canBeConverted(format)) || (wanted != 0 && format == NV12) ||
               (EndsWithinDword(*sample.surface) && MayFeaturesRead(device_, params, *sample.surface));
    };
    copies_.reserve(params.pictures.size());
    for (size_t i = 0; i < params.pictures.size(); ++i) {
        BlitSample& sample = params.pictures[i];
        // Only deinterlacing by motion (`MA1` and better) reads neighbours, and only the nearest ones.
        const bool isNear = i + 1 >= params.current && i <= params.current + 1;
        if ((i != params.current && (params.deinterlacer < DeintMode::MA1 || !isNear)) || !needsCopy(sample))
            continue;
        const bool hasFields = params.ShowsField() && sample.format.IsInterlaced();
        const VideoSurface& source = *sample.surface;
        const SurfaceFormat format = wanted == kTenBits && !IsPacked(source.GetFormat()) ? P010 : NV12;
        const Status status = AddCopy(sample, hasFields, params.playback.isDiscontinuous, format);
        if (status != Status::Ok) return status;
        VideoSurface& shown = *copies_.back().surface;
        shown.SetCoding(source.Coding());  // the application may have changed it since the copy was made
        sample.surface = &shown;
    }
    return Status::Ok;
}

/// Adds the sample's copy to `copies_`: that of the last blit if it still has the picture, or else a new one.
Status SampleCopies::AddCopy(const BlitSample& sample, bool hasFields, bool isDiscontinuous,
                             SurfaceFormat format) {
    auto copy = std::ranges::find_if(last_, [&](const Copy& made) {
        return made.hasFields == hasFields && made.Shows(sample, isDiscontinuous);
    });
    const bool isReady = copy != last_.end();
    // Otherwise take any old copy, for its memory.
    if (!isReady) copy = std::ranges::find_if(last_, [](const Copy& made) { return !!made.surface; });
    copies_.push_back(copy != last_.end() ? std::move(*copy) : Copy{});
    if (isReady) return Status::Ok;
    copies_.back().hasFields = hasFields;
    const Status status = Fill(copies_.back(), sample, format);
    // After a failure, keep the surface, to which unsubmitted commands may refer, but not as a copy.
    if (status != Status::Ok) copies_.back().source = {};
    return status;
}

/// Fills the copy with the sample's picture in this format, with the same flags and history of features.
Status SampleCopies::Fill(Copy& copy, const BlitSample& sample, SurfaceFormat format) const {
    VideoSurface& source = *sample.surface;
    copy.source = &source;
    copy.version = source.Version();
    copy.start = sample.start;
    const HeapType heapType = IsPacked(source.GetFormat()) ? HeapType::Dynamic : HeapType::GpuOnly;
    const auto width = static_cast<uint32_t>(AlignUp(source.GetWidth(), sizeof(uint32_t)));
    Status status = EnsureSurface(device_, copy.surface, width, source.GetHeight(), format,
                                  PictureRequest(source.IsProtected(), heapType));
    if (status != Status::Ok) return status;
    copy.surface->SetCoding(source.Coding());
    // Features recognise pictures by their original surface, so the copy has to refer to it.
    copy.surface->SetOriginal(source);
    CopyBlitRecord(*copy.surface, source);
    if (IsPacked(source.GetFormat())) {
        const PerfScope section(device_, perf_section::kUnpackSample);
        status = Unpack(*copy.surface, source, copy.hasFields);
        return status == Status::Ok ? ExtendRows(*copy.surface, source.GetWidth()) : status;
    }
    SurfaceRect all = WholeRect(source);
    all.right = EndOfPairs(source);
    status = BlitSurface(*copy.surface, source, all, all);
    if (status == Status::Ok) status = ExtendRows(*copy.surface, source.GetWidth());
    // Shows developers that the picture was copied, unless that only extended its rows.
    if (status == Status::Ok && !UsesKernels(device_) && !EndsWithinDword(source))
        DrawDebugText(*copy.surface, "DeTiling", {.x = 10, .y = 30});
    return status;
}

/// Replaces a sample that only has the lines of one field by a frame of twice the height, scaled from it.
Status SampleCopies::ExpandField(BlitSample& sample) {
    VideoSurface& field = *sample.surface;
    Status status = EnsureSurface(frame_, field, field.GetWidth(), 2 * field.GetHeight(), field.GetFormat(),
                                  field.IsProtected());
    if (status != Status::Ok) return status;
    frame_->SetOriginal(field);
    CopyBlitRecord(*frame_, field);
    // Scaling centres each line of the field on two of the frame. Shift the source, in lines of the field, so
    // that even lines lie on the upper one of them and odd lines on the lower one.
    const float shift = sample.format.fields == HostSampleFormat::OddField ? -0.25f : 0.25f;
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface *const lines = FindPlane(field, i), *const plane = FindPlane(*frame_, i);
        if (!lines || !plane) break;
        const SurfaceRect all = WholeRect(*lines);
        status = ScalePlane(*plane, *lines, WholeRect(*plane), {0, shift, all.right, all.bottom + shift});
        if (status != Status::Ok) return status;
    }
    sample.surface = frame_.get();
    sample.source.top *= 2;
    sample.source.bottom *= 2;
    return Status::Ok;
}

}  // namespace mmd
