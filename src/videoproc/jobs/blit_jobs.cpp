#include <algorithm>
#include <array>
#include <cstring>

#include "kernels/library/kernel_library.h"
#include "kernels/shader/shader_library.h"
#include "mmd/video_jobs.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/frames/stream_intake.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/stereo_output.h"
#include "videoproc/scaling/substream_blend.h"

// Jobs that copy, convert, scale and compose pictures: single steps that developers' tools run by number,
// with surfaces and words, which are 32-bit arguments. By default, `job[0]` is the target, others are read.

namespace mmd {
namespace {

/// Writes the matrix that a job has used to its first 12 words, as an answer to the tool.
void StoreMatrix(const Job& job, const CscMatrix& matrix) {
    std::memcpy(job.words.data(), matrix.Rows().data(), sizeof(matrix.Rows()));
}

/// Whether the job's surfaces have these planes, each given as {surface, plane}.
bool HavePlanes(const Job& job, std::initializer_list<std::array<size_t, 2>> planes) {
    return std::ranges::all_of(planes, [&](const auto& plane) { return FindPlane(job[plane[0]], plane[1]); });
}

/// Draws the whole first image onto the whole first target.
Status DrawWhole(const Job& job, const ShaderPass& pass, PassWork work) {
    work.to = WholeRect(*work.targets[0]);
    work.from = WholeRect(*work.images[0]);
    return RunPass(job.device, pass, work);
}
/// Draws a picture of the size of `size` unscaled. Fails if a target is smaller.
Status DrawUnscaled(const Job& job, const ShaderPass& pass, const VideoSurface& size, PassWork work) {
    const SurfaceRect all = WholeRect(size);
    work.to = work.targets[0]->ScaleRectToSurface(all);
    work.from = work.images[0]->ScaleRectToSurface(all);
    for (const HwSurface* const target : work.targets)
        if (!HoldsRect(*target, work.to)) return Status::Failed;
    return RunPass(job.device, pass, work);
}

/// Returns the integer part of a word that is a float, or `end` if that isn't between 0 and `end`.
uint32_t WholePart(const Job& job, size_t word, uint32_t end) {
    const float number = job.Number(word);
    return number > -1 && number < static_cast<float>(end) ? static_cast<uint32_t>(std::max(number, 0.0f))
                                                           : end;
}

/// Returns the clockwise rotation in degrees. Kernels refuse any but 0.
uint32_t AngleAt(const Job& job, size_t word) { return WholePart(job, word, 360) % 360; }

constexpr size_t kFrom = 0, kTo = 5;  ///< words with rectangles of floats; the one after each is reserved

/// Copies or scales luma, and chroma of NV12.
Status Copy(const Job& job) {
    constexpr size_t kRotation = 10;
    const SurfaceRect from = job.NumberRect(kFrom), to = job.NumberRect(kTo);
    if (!HoldsRect(job.Plane(0), to)) return Status::Failed;
    const BlitOptions options{.rotation = job.words.size() > kRotation ? AngleAt(job, kRotation) : 0};
    const auto copy = [&](const HwSurface& target, const HwSurface& source, const SurfaceRect& out,
                          const SurfaceRect& in) {
        // Unlike `ScalePlane`, the shader can be drawn between planes of any two formats.
        if (target.format == source.format || UsesKernels(job.device))
            return ScalePlane(target, source, out, in, options);
        return RunPass(
            job.device, passes::Copy(),
            {.targets = {&target}, .images = {&source}, .to = out, .from = in, .rotation = options.rotation});
    };
    const Status status = copy(job.Plane(0), job.Plane(1), to, from);
    if (status != Status::Ok || job[1].GetFormat() != SurfaceFormat::NV12 || !FindPlane(job[0], 1))
        return status;
    const HwSurface &target = job.Plane(0, 1), &source = job.Plane(1, 1);
    return copy(target, source, target.ScaleRectToSurface(to), source.ScaleRectToSurface(from));
}

/// Blends an AYUV picture over a video.
Status Blend(const Job& job) {
    const SurfaceRect all = WholeRect(job[1]);
    return BlendSubstream(job[0], job[1], all, all);
}

/// The same as `Blend`, with the older one of two shaders.
Status BlendDrawn(const Job& job) {
    const SurfaceRect all = WholeRect(job[1]);
    return DrawSubstream(job[0], job.Plane(1), all, all, Shader::OverlayOnPlaneOld);
}

/// Words for RGB after both rectangles, by their numbers. The four from `kColors` on are colour controls, and
/// `kConversion` is a `ColorConversion`. Words without a name are reserved.
struct RgbWords {
    enum : size_t { kRotation = 10, kColors = 12, kGamma = 16, kConversion = 17, kFilter = 19 };

    explicit RgbWords(const Job& job)
        : colors{job.Number(kColors), job.Number(kColors + 1), job.Number(kColors + 2),
                 job.Number(kColors + 3)},
          conversion(WholePart(job, kConversion, 255)) {}

    bool IsKnown() const {
        return conversion <= static_cast<uint32_t>(ColorConversion::StudioRgbToFullBt601);
    }
    CscMatrix Matrix(const Job& job) const {
        // With the cubic filter, the user's colour controls don't count, only the job's.
        return {job.device, static_cast<ColorConversion>(conversion),
                ColorAdjustment{.application = &colors, .usesUserColors = job.id != Shader::VideoToRgbCubic}};
    }

    ColorControls colors;
    uint32_t conversion;
};

void AnswerMatrix(const Job& job) {
    const RgbWords words(job);
    if (words.IsKnown()) StoreMatrix(job, words.Matrix(job));
}

/// Converts a picture to RGB, scaled and rotated as the words say. `weights`: of four taps; null: bilinearly.
Status ToRgbBy(const Job& job, const VideoSurface* weights) {
    const RgbWords words(job);
    if (!words.IsKnown()) return Status::Failed;
    const CscMatrix matrix = words.Matrix(job);
    return ConvertToRgb(job[0], job[1], job.NumberRect(kTo), job.NumberRect(kFrom),
                        {.fourTaps = weights != nullptr,
                         .rotation = AngleAt(job, RgbWords::kRotation),
                         .weights = weights,
                         .matrix = &matrix,
                         .gamma = job.Number(RgbWords::kGamma)});
}
Status ToRgb(const Job& job) { return ToRgbBy(job, /*weights=*/nullptr); }

/// Makes the filter weights that a job asks for. `kind` 1: cubic ones; 2: those that suit the scaling ratio.
Status MakeWeights(const Job& job, uint32_t kind, const SurfaceRect& to, const SurfaceRect& from,
                   OwnedSurface& weights) {
    if (kind == 1) return WriteCubicWeights(job.device, weights);
    const std::array ratios = RatiosOf(from, to);
    if (kind != 2 || !(ratios[0] > 0) || !(ratios[1] > 0)) return Status::Failed;
    return WriteFittedWeights(job.device, weights, ratios, /*sharpness=*/0);
}

// These jobs always run the shader that they are named after, even where a blit would choose a better one.

/// Converts NV12 or P010 to RGB, scaled with four taps. `kFilter` chooses weights: 1 or 2 exactly, or fails.
Status ToRgbByWeights(const Job& job) {
    if (!RgbWords(job).IsKnown() || !IsTwoPlane420(job[1].GetFormat()) ||
        !job.device.Get<ShaderLibrary>().HasProgram(passes::kNv12ToRgbCubic.shader))
        return Status::Failed;
    const float kind = job.Number(RgbWords::kFilter);
    OwnedSurface weights;
    const Status status = MakeWeights(job,
                                      kind == 1   ? 1
                                      : kind == 2 ? 2
                                                  : 0,
                                      job.NumberRect(kTo), job.NumberRect(kFrom), weights);
    return status == Status::Ok ? ToRgbBy(job, weights.get()) : status;
}

/// Scales one plane with four taps. `MakeWeights` gets the integer part of word `kFilter`; 0 and 3 fail.
Status ScaleByWeights(const Job& job) {
    constexpr size_t kFilter = 10;
    const SurfaceRect to = job.NumberRect(kTo), from = job.NumberRect(kFrom);
    OwnedSurface weights;
    const Status status = HoldsRect(job.Plane(0), to)
                              ? MakeWeights(job, WholePart(job, kFilter, 3), to, from, weights)
                              : Status::Failed;
    if (status != Status::Ok) return status;
    return DrawByWeights(job.device, passes::kScalePlane,
                         {.targets = {&job.Plane(0)},
                          .images = {&job.Plane(1), weights->MainPlane()},
                          .to = to,
                          .from = from});
}

/// Scales RGB, or NV12 to AYUV, to the whole target.
Status ScaleWhole(const Job& job) {
    const bool isRgb = job.id == Shader::ScaleRgbByWeights;
    OwnedSurface weights;
    const Status status = WriteCubicWeights(job.device, weights);
    if (status != Status::Ok) return status;
    const HwSurface &target = job.Plane(0), &source = job.Plane(1);
    PassWork work{.targets = {&target},
                  .images = {&source, weights->MainPlane()},
                  .to = WholeRect(target),
                  .from = WholeRect(source)};
    if (!isRgb) work.images = {&source, weights->MainPlane(), &job.Plane(1, 1)};
    return DrawByWeights(job.device, isRgb ? passes::kScaleRgb : passes::kNv12ToAyuvCubic, work);
}

// Conversions between YUV layouts. In YV12, V is plane 1 and U is plane 2.

Status Nv12ToAyuv(const Job& job) {
    return DrawUnscaled(job, passes::kNv12ToAyuv, job[1],
                        {.targets = {&job.Plane(0)}, .images = {&job.Plane(1), &job.Plane(1, 1)}});
}
Status PlanesToAyuv(const Job& job) {
    if (!HavePlanes(job, {{1, 1}, {1, 2}})) return Status::Failed;
    return DrawUnscaled(
        job, passes::kPlanesToAyuv, job[1],
        {.targets = {&job.Plane(0)}, .images = {&job.Plane(1), &job.Plane(1, 2), &job.Plane(1, 1)}});
}
Status DivideChroma(const Job& job) {
    if (!HavePlanes(job, {{0, 1}, {0, 2}, {1, 1}})) return Status::Failed;
    return DrawUnscaled(job, passes::kDivideChroma, job[1],
                        {.targets = {&job.Plane(0, 1), &job.Plane(0, 2)}, .images = {&job.Plane(1, 1)}});
}
Status ToYuy2(const Job& job) {
    if (job[0].GetFormat() != SurfaceFormat::YUY2 || job[1].GetFormat() != SurfaceFormat::NV12)
        return Status::Failed;
    return FormatConverter(job.device).Convert(job[0], job[1], WholeRect(job[1]), WholeRect(job[1]));
}

Status FromYuy2(const Job& job) {
    if (job[1].GetFormat() != SurfaceFormat::YUY2) return Status::Failed;
    const SurfaceRect all = WholeRect(job[1]);
    return ConvertPackedToNv12(job.Plane(0), job.Plane(0, 1), job.Plane(1), all, all);
}

/// Weaves two pictures, which hold the top and the bottom field, into a frame.
Status Weave(const Job& job) {
    const SurfaceRect all = WholeRect(job[0]);
    return WeaveFields(*job[0].GetPlane(PlaneRole::Frame), *job[1].GetPlane(PlaneRole::Frame),
                       *job[2].GetPlane(PlaneRole::Frame), all, all);
}

Status Fill(const Job& job) { return FillPlane(job.Plane(0), WholeRect(job.Plane(0)), job.words[0]); }

/// The matrix of jobs whose words don't name one.
CscMatrix StandardMatrix(const Job& job) {
    return CscMatrix(job.device, ColorConversion::Bt601ToRgb, {.usesUserColors = true});
}

void AnswerStandardMatrix(const Job& job) { StoreMatrix(job, StandardMatrix(job)); }

/// Converts a video (`job[1]`) to RGB with an AYUV picture (`job[2]`) over it. Shaders draw the size of the
/// video, and scale the AYUV picture to it. Kernels can't scale that, and fill the whole target. The first
/// word is gamma, until the job's answer, the matrix, replaces it.
Status BlendWithVideo(const Job& job) {
    if (!IsRgb(job[0].GetFormat())) return Status::Failed;
    const SurfaceRect video = WholeRect(job[1]), over = WholeRect(job[2]);
    const bool stretches = !UsesKernels(job.device);
    return BlendToRgb(job[0], stretches ? video : WholeRect(job[0]), {job[1], video, video},
                      {job[2], over, stretches ? video : over}, 0, StandardMatrix(job), job.Number(0));
}

Status PlanesToRgb(const Job& job) {
    const SurfaceRect all = WholeRect(job[1]);
    const CscMatrix matrix = StandardMatrix(job);
    return ConvertToRgb(job[0], job[1], all, all, {.matrix = &matrix, .gamma = job.Number(0)});
}

/// Blends a picture with the history, `job[2]`, which the result replaces. The word is the picture's share.
Status BlendHistory(const Job& job) {
    return DrawUnscaled(job, passes::kBlendHistory, job[1],
                        {.targets = {&job.Plane(0), &job.Plane(2)},
                         .images = {&job.Plane(2), &job.Plane(1)},
                         .constants = FloatConstants({{job.Number(0)}})});
}

/// Runs a pass of `VpScalePass`: scales with six taps, whose weights are `job[2]`. The constants are the size
/// of the source in samples, of which U and V together are one, and the size of a byte as a share of it.
Status ScalePhases(const Job& job) {
    const bool isChroma = job.id == Shader::ScaleChromaByPhases;
    const HwSurface& source = job.Plane(1, isChroma);
    const auto width = static_cast<float>(source.GetWidthInFormat(HwFormat::R8)),
               height = static_cast<float>(source.height);
    const auto constants = FloatConstants({{isChroma ? width / 2 : width, height}, {1 / width, 1 / height}});
    return DrawWhole(
        job, isChroma ? passes::kScaleChromaByPhases : passes::kScaleLumaByPhases,
        {.targets = {&job.Plane(0, isChroma)}, .images = {&source, &job.Plane(2)}, .constants = constants});
}

/// Sharpens luma, as the last pass of `VpScalePass`. The words are the strengths horizontally and vertically.
/// `Sharpen` draws as much as its target has, `SharpenToYuy2` as much as its source has.
Status Sharpen(const Job& job) {
    const HwSurface &target = job.Plane(0), &luma = job.Plane(1);
    const ConstantList constants =
        FloatConstants({{1 / static_cast<float>(luma.width), 1 / static_cast<float>(luma.height)},
                        {job.Number(0), job.Number(1)}});
    if (job.id != Shader::SharpenToYuy2)
        return DrawUnscaled(job, passes::kSharpen, job[0],
                            {.targets = {&target}, .images = {&luma}, .constants = constants});
    return DrawUnscaled(job, passes::kSharpenToYuy2, job[1],
                        {.targets = {&target}, .images = {&luma, &job.Plane(1, 1)}, .constants = constants});
}

/// `left` and `right` are the numbers of the surfaces with the view for each eye.
StereoPicture ViewsOf(const Job& job, size_t left, size_t right) {
    return {job[0], job[left], job[right], WholeRect(job.Plane(0))};
}

/// Interleaves two views. Tools give the surfaces in the program's order: shaders take the right view first.
Status Interleave(const Job& job) {
    if (job.words[0] > 2) return Status::Failed;
    return InterleaveViews(UsesKernels(job.device) ? ViewsOf(job, 1, 2) : ViewsOf(job, 2, 1),
                           static_cast<ViewLayout>(job.words[0]));
}
Status Anaglyph(const Job& job) { return MakeAnaglyph(ViewsOf(job, 1, 2)); }

/// The words after the rectangles are the filter, such as 84 for 8 and 4 taps, and whether the target is RGB.
Status ScaleByTaps(const Job& job) {
    const SurfaceRect from = job.WholeNumberRect(0), to = job.WholeNumberRect(4);
    if (!LiesIn(job[0], to)) return Status::Failed;
    const ScalerFilter filter = ToScalerFilter(job.words[8]);
    PolyphaseScaler scaler(job.device);
    if (job.words[9] == 0) return scaler.Scale(job[0], job[1], to, from, filter);
    return scaler.ScaleToRgb(job[0], job[1], to, from, filter, StandardMatrix(job));
}

/// Scales luma or chroma only, each with the one filter for which there is a kernel.
Status ScalePlaneByKernel(const Job& job) {
    const bool isLuma = job.id == KernelJob::ScaleLuma;
    if (ToScalerFilter(job.words[8]) != (isLuma ? ScalerFilter::Taps88 : ScalerFilter::Taps44))
        return Status::Failed;
    const SurfaceRect from = job.WholeNumberRect(0), to = job.WholeNumberRect(4);
    if (!LiesIn(job[0], to)) return Status::Failed;
    return PolyphaseScaler(job.device).ScaleByKernel(job[0], job[1], to, from, isLuma ? 0 : 1);
}

// The two passes of `DirectionalScaler`, which doubles pictures along edges.

constexpr EdgeRule kJobEdges{.slope = 33, .offset = 199.5f, .isBilinear = true};  // as tools expect

Status DoubleLinesOf(const Job& job) { return DoubleLines(job[0], job[1], job[1].GetHeight(), kJobEdges); }

/// The surfaces are the luma that the first pass has made, with columns as rows, the chroma, and the target.
Status DoubleColumnsOf(const Job& job) {
    const SurfaceRect all = WholeRect(job[0]);  // right: twice the picture's height; bottom: its width
    const SurfaceRect picture{0, 0, all.bottom, all.right / 2};
    return DoubleColumns(job[2], job[0], job[1], {0, 0, 2 * all.bottom, all.right}, picture,
                         {StandardMatrix(job), /*gamma=*/1, kJobEdges});
}

/// Answers which programs the GPU has: a `JobProgram` for each shader. Its `program` is the shader's number,
/// or 0 if the GPU lacks it. Tools may set `kernel` to one that does the same; then `isThere` is about that.
/// Up to GPU family 125, all shaders draw.
Status ReportPrograms(const Job& job) {
    const auto& shaders = job.device.Get<ShaderLibrary>();
    const KernelSet& kernels = KernelsOf(job.device);
    const bool knowsKinds = VariantOf(job.device) >= GpuVariant::Gpu130a;
    for (uint32_t i = 0; i < programs::kShaders; ++i) {
        const size_t place = i * sizeof(JobProgram);
        JobProgram report;
        ReadRecord(std::as_bytes(job.words).subspan(place), report);
        const Shader shader{static_cast<uint16_t>(i)};
        report.isThere = shaders.HasProgram(shader);
        report.computes = knowsKinds && shaders.IsComputeProgram(shader);
        report.draws = report.isThere && !report.computes;
        report.program = report.isThere ? i : 0;
        if (report.kernel != 0)
            report.isThere = report.isKernelThere =
                kernels.Find(static_cast<KernelName>(report.kernel)) != nullptr;
        Put(std::as_writable_bytes(job.words), place, report);
    }
    return Status::Ok;
}

/// Composes all other surfaces onto the target. Words: a reserved one, the number of these pictures, and a
/// `CompositionStream` for each, which says where it lies and how it is blended.
Status Compose(const Job& job) {
    if (ComposedTargetOf(job[0].GetFormat()) == programs::ComposedTarget::Other) return Status::NotSupported;
    constexpr size_t kFirst = 2;
    const std::span pictures = job.surfaces.subspan(1);
    const auto streams = std::as_bytes(job.words.subspan(kFirst));
    std::vector<FrameLayer> layers;
    for (size_t i = 0; i < pictures.size(); ++i) {
        CompositionStream stream;
        ReadRecord(streams.subspan(i * sizeof(stream)), stream);
        FrameLayer layer = MakeStreamLayer(stream, pictures[i]);
        if (layer.ClipTo(WholeOf(job[0]))) layers.push_back(layer);
    }
    return FrameComposer(job.device, UsesKernels(job.device)).Compose(layers, job[0]);
}

constexpr JobNeeds kByTaps{.moreSurfaces = MoreSurfaces::Ignored, .rects = JobRects::WholeNumbers};
constexpr JobNeeds kOverlay{.moreSurfaces = MoreSurfaces::IgnoredWithKernels};
constexpr JobNeeds kStreams{.streamWords = sizeof(CompositionStream) / sizeof(uint32_t)};
constexpr JobRow kRows[] = {
    // job, surfaces, words (1071: three for each of 357 shaders), function, needs, answer.
    // Jobs make their own filter weights, and ignore the surface that tools pass for these.
    {Shader::Copy, 2, 11, Copy, {.kernelWords = 9, .rects = JobRects::Numbers}},  // kernels don't rotate
    {Shader::OverlayOnPlaneOld, 2, 0, BlendDrawn, {.chroma = 0b1}},
    {Shader::OverlayOnPlane, 2, 0, Blend, kOverlay},
    {Shader::OverlayOnYuy2, 2, 0, Blend, kOverlay},
    {Shader::VideoToRgb, 2, 18, ToRgb, {.rects = JobRects::Numbers}, AnswerMatrix},
    {Shader::VideoToRgbCubic, 3, 20, ToRgbByWeights, {.rects = JobRects::Numbers}, AnswerMatrix},
    {Shader::ScalePlaneByWeights, 3, 11, ScaleByWeights, {.rects = JobRects::Numbers}},
    {Shader::VideoToAyuv, 2, 0, Nv12ToAyuv, {.chroma = 0b10}},
    {Shader::PlanesToAyuv, 2, 0, PlanesToAyuv},
    {Shader::Weave, 3, 0, Weave},
    {Shader::Fill, 1, 1, Fill},
    {Shader::VideoWithOverlay, 3, 12, BlendWithVideo, kOverlay, AnswerStandardMatrix},
    {Shader::ScaleRgbByWeights, 3, 0, ScaleWhole},
    {Shader::BlendHistory, 3, 1, BlendHistory},
    {Shader::VideoToAyuvCubic, 3, 0, ScaleWhole, {.chroma = 0b10}},
    {Shader::DivideChroma, 2, 0, DivideChroma},
    {Shader::Nv12ToYuy2, 2, 0, ToYuy2},
    {Shader::PlanesToRgb, 2, 12, PlanesToRgb, {}, AnswerStandardMatrix},
    {Shader::ScaleLumaByPhases, 3, 0, ScalePhases},
    {Shader::Sharpen, 2, 2, Sharpen},
    {Shader::SharpenToYuy2, 2, 2, Sharpen, {.chroma = 0b10}},
    {Shader::ScaleChromaByPhases, 3, 0, ScalePhases, {.chroma = 0b11}},
    {Shader::InterleaveViews, 3, 1, Interleave},
    {Shader::MakeAnaglyph, 3, 0, Anaglyph},
    {Shader::Yuy2ToNv12, 2, 0, FromYuy2, {.chroma = 0b1}},
    {Shader::ScaleByTaps8822, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleByTaps88, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleByTaps84, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleByTaps44, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleByTaps22, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleToRgbByTaps8822, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleToRgbByTaps88, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleToRgbByTaps84, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleToRgbByTaps44, 2, 10, ScaleByTaps, kByTaps},
    {Shader::ScaleToRgbByTaps22, 2, 10, ScaleByTaps, kByTaps},
    {KernelJob::DoubleLines, 2, 0, DoubleLinesOf},
    {KernelJob::DoubleColumns, 3, 0, DoubleColumnsOf},
    {KernelJob::ReportPrograms, 0, 1071, ReportPrograms, {.moreSurfaces = MoreSurfaces::Ignored}},
    {KernelJob::Compose, JobRow::kAny, 2, Compose, kStreams},
    {KernelJob::ScaleLuma, 2, 9, ScalePlaneByKernel, kByTaps},
    {KernelJob::ScaleChroma, 2, 9, ScalePlaneByKernel, kByTaps},
};

}  // namespace

const std::span<const JobRow> kBlitJobs = kRows;

}  // namespace mmd
