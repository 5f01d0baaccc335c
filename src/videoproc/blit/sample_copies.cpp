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

bool IsTiled(SurfaceFormat format) { return format == NV12Tiled || format == NV12Stacked; }

/// Programs that improve pictures take four bytes of a row at once. Where it ends within them, they would mix
/// what lies beside the picture into it.
bool EndsInWord(const VideoSurface& picture) {
    return picture.GetFormat() == NV12 && picture.GetWidth() % sizeof(uint32_t) != 0;
}

/// Whether features may read the picture before it is scaled.
bool IsImproved(GpuDevice& device, const BlitParams& params, VideoSurface& picture) {
    if (params.ShowsField()) return true;
    const FeatureSettings settings(device);
    return !ComesFromBlit(picture) &&
           (params.rates.IsWanted() || LooksForFilm(settings, device) || IsAnyStageWanted(settings));
}

/// The last pixel of an odd width has chroma of its own, which is only copied with both pixels of its pair.
float EndOfPairs(const VideoSurface& picture) { return static_cast<float>(AlignUp(picture.GetWidth(), 2)); }

/// Where rows of a copy go on behind the picture's, they repeat its last column.
Status ExtendRows(VideoSurface& copy, uint32_t width) {
    if (copy.GetWidth() == width) return Status::Ok;
    const HwSurface &luma = *FindPlane(copy, 0), &chroma = *FindPlane(copy, 1);
    const Status status = ExtendPicture(luma, width, luma.height);
    return status == Status::Ok
               ? ExtendPicture(chroma, static_cast<uint32_t>(DivideUp(width, 2)), chroma.height)
               : status;
}

/// Lines of one field share their chroma, but not with those of the other one.
Status Unpack(VideoSurface& copy, VideoSurface& packed, bool hasFields) {
    struct Part {
        PlaneRole role;
        FrameLines lines;
    };
    constexpr std::array<Part, 3> kParts{{{PlaneRole::Frame, FrameLines::All},
                                          {PlaneRole::TopField, FrameLines::Even},
                                          {PlaneRole::BottomField, FrameLines::Odd}}};
    const bool leavesLines = packed.GetHeight() % 4 != 0;  // which belong to neither
    for (const auto& [role, lines] : kParts) {
        const bool isFrame = role == PlaneRole::Frame;
        if (isFrame ? hasFields && !leavesLines : !hasFields) continue;
        SurfaceView *const target = copy.GetPlane(role), *const source = packed.GetPlane(role);
        // Not every slice of a host's comes with a layout.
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

Status SampleCopies::Replace(BlitParams& params, bool wantsPlanes) {
    std::swap(copies_, last_);
    copies_.clear();
    const Status status = ReplaceAll(params, wantsPlanes);
    last_.clear();
    BlitSample& shown = params.pictures[params.current];
    return status == Status::Ok && shown.format.IsSingleField() ? SpreadField(shown) : status;
}

Status SampleCopies::ReplaceAll(BlitParams& params, bool wantsPlanes) {
    constexpr uint32_t kTenBits = 2;
    const uint32_t wanted = TweaksOf(device_).GetUInt("DetiledFormat", 0);
    const auto isKnown = [&](SurfaceFormat format) {  // newer GPUs have no program for UYVY
        return format == YUY2 || (format == UYVY && VariantOf(device_) < GpuVariant::Gpu143a);
    };
    const auto needsCopy = [&](const BlitSample& sample) {
        const SurfaceFormat format = sample.surface->GetFormat();
        return IsTiled(format) || (wantsPlanes && isKnown(format)) || (wanted != 0 && format == NV12) ||
               (EndsInWord(*sample.surface) && IsImproved(device_, params, *sample.surface));
    };
    copies_.reserve(params.pictures.size());
    for (size_t i = 0; i < params.pictures.size(); ++i) {
        BlitSample& sample = params.pictures[i];
        // One field alone needs no neighbours, others none that lie further away than `FindFields` looks.
        const bool isNear = i + 1 >= params.current && i <= params.current + 1;
        if ((i != params.current && (params.deinterlacer < DeintMode::MA1 || !isNear)) || !needsCopy(sample))
            continue;
        const bool hasFields = params.ShowsField() && sample.format.IsInterlaced();
        // Others may name any time. They have packed pictures, or rows of any length.
        const VideoSurface& source = *sample.surface;
        const bool isPacked = IsPacked(source.GetFormat()), isDecoded = IsOfDecoder(*sample.surface),
                   tellsTime = !isPacked && !EndsInWord(source) && !params.playback.isDiscontinuous &&
                               sample.start != 0;
        auto copy = std::ranges::find_if(last_, [&](const Copy& made) {
            return made.surface && made.source.Get() == &source && made.version == source.Version() &&
                   made.hasFields == hasFields && (isDecoded || (tellsTime && made.start == sample.start));
        });
        const bool isReady = copy != last_.end();
        if (!isReady) copy = std::ranges::find_if(last_, [](const Copy& made) { return !!made.surface; });
        copies_.push_back(copy != last_.end() ? std::move(*copy) : Copy{});
        if (!isReady) {
            copies_.back().hasFields = hasFields;
            const Status status = Fill(copies_.back(), sample, wanted == kTenBits && !isPacked ? P010 : NV12);
            if (status != Status::Ok) {
                // Commands that wait to be sent may name its memory.
                copies_.back().source = {};
                return status;
            }
        }
        VideoSurface& shown = *copies_.back().surface;
        shown.SetCoding(source.Coding());  // which applications may tell anew
        sample.surface = &shown;
    }
    return Status::Ok;
}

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
    // Nobody may take it for the picture that was there before.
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
    // Neighbours carry it, too: their copies are shown next.
    if (status == Status::Ok && !UsesKernels(device_) && !EndsInWord(source))
        DrawDebugText(*copy.surface, "DeTiling", {.x = 10, .y = 30});
    return status;
}

Status SampleCopies::SpreadField(BlitSample& sample) {
    VideoSurface& field = *sample.surface;
    Status status = EnsureSurface(frame_, field, field.GetWidth(), 2 * field.GetHeight(), field.GetFormat(),
                                  field.IsProtected());
    if (status != Status::Ok) return status;
    frame_->SetOriginal(field);
    CopyBlitRecord(*frame_, field);
    // In lines of the field.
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
