#include "videoproc/scaling/polyphase_scaler.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>
#include <string>
#include <tuple>
#include <vector>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "gpu/surface_lock.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "programs/scalers.h"
#include "services/bytes.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/debug_text.h"

// A polyphase filter has weights for a fixed number of positions (phases) between two source samples, and
// takes those of the phase next to each target pixel's position. Each `ScalerShader` describes a compute
// shader with such a filter, and its constants and tables. On newer GPUs, kernels scale one plane at a time.

namespace mmd {
namespace {

using programs::ScalerShader;
using programs::ScalerWord;

constexpr uint32_t kWeights = 1024;  ///< of a table: space for 128 phases with eight taps

/// Writes the filter's name into the picture, for developers.
void ShowFilter(VideoSurface& target, const std::string& filter, bool isRgb = false) {
    if (!ShowsDebugText(target.Device())) return;
    DrawDebugText(target, (isRgb ? "NV12toRGB " : "NV12toNV12 ") + filter, {.x = 10, .y = 10});
}

/// `mode` is a `ScalerFilter`.
std::string NameOfFilter(uint32_t mode) {
    constexpr uint32_t kFew = 100;  // below are the filters whose two digits are the taps
    return mode < kFew ? std::to_string(mode / 10) + "x" + std::to_string(mode % 10) : "ContentAdaptive";
}

/// Returns weights within 7 / 1024 of a cubic filter's (B = 1/4, C = 1/2). Chroma doesn't show its softness.
std::vector<float> ChromaTaps() {
    constexpr int kTaps = 4, kPhases = 32;
    constexpr float kSum = 1024;  // of the weights of a phase
    // Up to the middle between two samples. Later phases mirror these.
    constexpr int16_t kFirstPhases[kPhases / 2 + 1][kTaps] = {
        {44, 936, 44, 0},     {24, 935, 66, -1},    {6, 931, 90, -3},     {-10, 923, 116, -5},
        {-24, 912, 144, -8},  {-36, 898, 173, -11}, {-45, 879, 205, -15}, {-53, 858, 238, -19},
        {-60, 835, 272, -23}, {-64, 808, 308, -28}, {-67, 780, 344, -33}, {-69, 750, 381, -38},
        {-69, 717, 419, -43}, {-68, 682, 458, -48}, {-67, 647, 496, -52}, {-64, 610, 535, -57},
        {-61, 573, 573, -61},
    };
    std::vector<float> weights;
    for (int phase = 0; phase < kPhases; ++phase)
        for (int tap = 0; tap < kTaps; ++tap) {
            const bool isMirrored = phase > kPhases / 2;
            const int16_t weight =
                isMirrored ? kFirstPhases[kPhases - phase][kTaps - 1 - tap] : kFirstPhases[phase][tap];
            weights.push_back(static_cast<float>(weight) / kSum);
        }
    return weights;
}

/// Returns bilinear weights as four taps, for chroma that only moves, as the next program softens it again.
std::span<const float> LinearTaps() {
    constexpr uint32_t kTaps = 4, kPhases = 32;
    static const auto kAll = [] {
        std::array<float, size_t{kTaps} * kPhases> all{};
        for (uint32_t phase = 0; phase < kPhases; ++phase) {
            const float offset = static_cast<float>(phase) / kPhases;
            all[kTaps * phase + 1] = 1 - offset;
            all[kTaps * phase + 2] = offset;
        }
        return all;
    }();
    return kAll;
}

/// Returns the filter for a step of downscaling, which cuts off frequencies that would alias. Later steps get
/// softened pictures, and cut off less: by up to a sixth, unless `ratio`, old size by new, is 2 or more.
FilterShape ShapeForStep(float ratio, uint32_t taps, uint32_t phases, bool isFirst) {
    constexpr float kWindow = 0.97f;  // at 1, the outermost taps get weight 0; less is sharper, but rings
    const float exact = static_cast<float>(taps) / (2 * ratio);
    const float cutoff = isFirst ? exact : exact * (1 + std::max(2 - ratio, 0.0f) / 6);
    return {.response = kWindow / cutoff, .cutoff = cutoff, .taps = taps, .phases = phases};
}

/// Returns the filter for one direction. `ratio` is old size by new size. The weights are a sinc up to
/// `cutoff`, times a window that follows from `response`; `FilterWindow` has the formulas.
FilterShape ShapeFor(float ratio, uint32_t taps, uint32_t phases, DownscaleStep step) {
    const float x = 1 / ratio;  // new size by old size
    if (taps == 4) return {SelectFourTapResponse(x), /*cutoff=*/1, taps, phases, FilterWindow::GrowsWithTaps};
    if (step != DownscaleStep::None && ratio > 1)
        return ShapeForStep(ratio, taps, phases, step == DownscaleStep::First);
    const auto span = static_cast<float>(taps);
    const double square = double{x} * x;
    // The cutoff is a cubic function of the scale up to where the taps limit it.
    const auto cutoff =
        static_cast<float>(15.9062f * square * x - 20.3973f * square + 11.5964f * x - 0.7342f);
    const bool isDownscaled = ratio > 1;
    // The window falls to 0 at the outermost taps or, where these limit the cutoff, up to a tap further out.
    return {/*response=*/isDownscaled ? 1 / std::min(cutoff, (span + 2) / 2) : 1,
            /*cutoff=*/std::min(cutoff, span / 2), taps, phases,
            isDownscaled ? FilterWindow::ResponseIfNeeded : FilterWindow::Wide};
}

/// Returns the gain that weights need to convert between 8 and 10 bits. Shaders get white as 1 from NV12, but
/// as 0xFF00 / 0xFFFF from P010. The square root, as weights apply twice: horizontally and vertically.
float GainBetween(const VideoSurface& destination, const VideoSurface& source) {
    constexpr float kWhite = 65280.0f / 65535;
    const bool isDeep = !destination.HasWhiteAt255(), wasDeep = !source.HasWhiteAt255();
    return isDeep == wasDeep ? 1 : std::sqrt(isDeep ? kWhite : 1 / kWhite);
}

std::vector<float> WithGain(std::vector<float> weights, float gain) {
    for (float& weight : weights) weight *= gain;
    return weights;
}

constexpr uint32_t CountGroups(float pixels, uint32_t perGroup) {
    return DivideUp(static_cast<uint32_t>(std::max(pixels, 0.0f)), perGroup);
}

/// Returns for how many positions between two samples the shader expects weights.
uint32_t PhasesOf(const ScalerShader& shader) { return shader.across == 4 ? 128 : 32; }

/// How a dispatch is divided. Each group first loads the pixels that its threads need into shared memory.
struct WorkSizes {
    std::array<uint32_t, 2> groups{};
    std::array<uint16_t, 2> threads{};  ///< of a group
    uint32_t pixelsPerThread = 0;       ///< of the target
    uint32_t lineWidth = 0;             ///< source pixels in a row that a group loads
    float sourceRows = 0;               ///< source rows that a group loads
    uint32_t sharedBytes = 0;           ///< memory for these
    uint32_t extraBytes = 0;            ///< further shared memory, for the shader's own use
};

/// Returns the shader for a filter or, if the GPU lacks that, for the next best one. Null if there is none.
const ScalerShader* FindShader(GpuDevice& device, ScalerFilter wanted, bool toRgb) {
    const auto& shaders = device.Get<ShaderLibrary>();
    const auto find = [&](ScalerFilter filter) -> const ScalerShader* {
        for (const ScalerShader& shader : programs::kScalerShaders)
            if (shader.mode == static_cast<uint32_t>(filter) && shader.toRgb == toRgb)
                return shaders.HasProgram(shader.shader) ? &shader : nullptr;
        return nullptr;
    };
    using enum ScalerFilter;
    if (const ScalerShader* const shader = find(wanted)) return shader;
    if (wanted == Adaptive)
        if (const ScalerShader* const shader = find(Taps88)) return shader;
    return wanted == Taps22 ? nullptr : find(Taps44);
}

}  // namespace

ScalerFilter ToScalerFilter(uint32_t number) {
    using enum ScalerFilter;
    constexpr std::array kKnown{Taps22, Taps44, Taps84, Taps88};
    const auto filter = static_cast<ScalerFilter>(number);
    return std::ranges::find(kKnown, filter) != kKnown.end() ? filter : Adaptive;
}

/// What to scale, and what follows from that for shaders and kernels.
struct PolyphaseScaler::Request {
    VideoSurface& destination;
    VideoSurface& source;
    const SurfaceRect& to;
    const SurfaceRect& from;
    const ScalerShader* shader;  ///< null for kernels, or if the GPU has none
    std::array<float, 2> size{to.right - to.left, to.bottom - to.top};  ///< of the target rectangle
    std::array<float, 2> ratio{(from.right - from.left) / size[0], (from.bottom - from.top) / size[1]};
    float gamma = 1;  ///< of an RGB target
    DownscaleStep step = DownscaleStep::None;
    /// The source rectangle in whole pixels. If it begins within one, weights are computed for this `shift`.
    SurfaceRect pixels{std::round(from.left), std::round(from.top), EndOf(from.right), EndOf(from.bottom)};
    std::array<float, 2> shift{ShiftOf(from.left), ShiftOf(from.top)};

    const HwSurface& Source(size_t plane) const { return *FindPlane(source, plane); }
    const HwSurface& Target(size_t plane) const { return *FindPlane(destination, plane); }
    /// Whether the rectangles are valid. Filters with few taps have no weights to begin within a pixel.
    bool IsValid(bool hasFewTaps) const {
        if (hasFewTaps && shift != std::array{0.0f, 0.0f}) return false;
        const auto isRatio = [](float value) { return value > 0 && std::isfinite(value); };
        return size[0] >= 1 && size[1] >= 1 && std::ranges::all_of(ratio, isRatio);
    }
    /// Returns luma's size for shaders: it ends with the source rectangle, or later pixels would be mixed in.
    TextureSize LumaSize() const {
        const auto endAt = [](float end, uint32_t most) {
            return static_cast<uint32_t>(std::clamp(end, 0.0f, static_cast<float>(most)));
        };
        return {endAt(pixels.right, Source(0).width), endAt(pixels.bottom, Source(0).height)};
    }
    /// Returns how far chroma is off for shaders, which take it for centred in 2x2 pixels, without a `shift`.
    ChromaSiting ChromaOffset(bool toRgb) const {
        const ChromaSiting had = source.GetChromaSiting(),
                           wanted = toRgb ? ChromaSiting::Middle : destination.GetChromaSiting();
        return {had.right - wanted.right * ratio[0] - shift[0],
                had.below - wanted.below * ratio[1] - shift[1]};
    }
    WorkSizes GetWorkSizes() const;
    ConstantList GetConstants(const WorkSizes& work, uint32_t sharpness) const;

private:
    static constexpr float kExact = 1.0f / 32;  // smaller differences to whole pixels come from rounding
    static float EndOf(float edge) { return std::ceil(edge - kExact); }
    static float ShiftOf(float edge) {
        const float shift = edge - std::round(edge);
        return std::fabs(shift) < kExact ? 0 : shift;
    }
};

/// Returns how the shader divides the work, by its taps. Shared memory follows the shaders' own formulas.
WorkSizes PolyphaseScaler::Request::GetWorkSizes() const {
    const auto [width, height] = size;
    const float largest = std::max({1.0f, ratio[0], ratio[1]});
    WorkSizes work{.threads = {32, 2}};
    const auto [threadsAcross, threadsDown] = work.threads;
    if (shader->across == 2) {
        // Each thread does one chroma sample and the luma around it.
        work.groups = {CountGroups((width + 1) / 2, threadsAcross),
                       CountGroups((height + 1) / 2, threadsDown)};
        return work;
    }
    if (shader->across == 4) {
        // Each thread does four pixels of a column. The group shares the source rows that its 64 rows need.
        constexpr uint32_t kColumns = 8, kThreadsDown = 16, kPixels = 4, kRows = kThreadsDown * kPixels;
        work.threads = {kColumns, kThreadsDown};
        work.pixelsPerThread = kPixels;
        work.groups = {CountGroups(width, kColumns), CountGroups(height, kRows)};
        work.sourceRows = kRows * ratio[1] + static_cast<float>(shader->across - 1);
        work.sharedBytes = kColumns * static_cast<uint32_t>(work.sourceRows + 0.9999f) * sizeof(float);
        return work;
    }
    // Each thread does some pixels of a row. The group shares the source pixels that its two rows need.
    work.pixelsPerThread = largest > 1 ? 4 : 8;
    const uint32_t columns = threadsAcross * work.pixelsPerThread;
    work.groups = {CountGroups(width, columns), CountGroups(height, threadsDown)};
    const float sourceColumns = static_cast<float>(columns) * std::max(1.0f, ratio[0]);
    work.lineWidth = static_cast<uint32_t>(sourceColumns) + shader->across + threadsAcross;
    work.sharedBytes = work.lineWidth * threadsDown * sizeof(float);
    // Shaders that are told the size of this memory use some more of it.
    if (shader->ConstantOf(ScalerWord::SharedBytes) != 0) work.extraBytes = columns * sizeof(float);
    return work;
}

/// Returns the shader's constants: source and target rectangle, ratios, then its own values in its own order.
ConstantList PolyphaseScaler::Request::GetConstants(const WorkSizes& work, uint32_t sharpness) const {
    // Returns position and size, by way of signed numbers, as positions may be negative.
    const auto whole = [](const SurfaceRect& rect) -> std::array<uint32_t, 4> {
        const auto number = [](float value) { return static_cast<uint32_t>(static_cast<int32_t>(value)); };
        return {number(rect.left), number(rect.top), number(rect.right - rect.left),
                number(rect.bottom - rect.top)};
    };
    const std::array<uint32_t, 9> values{
        std::bit_cast<uint32_t>(gamma),            // ScalerWord::Gamma
        shader->across,                            // Taps
        sharpness,                                 // Sharpness
        work.lineWidth,                            // LineWidth
        work.pixelsPerThread,                      // PixelsPerThread
        static_cast<uint32_t>(work.sourceRows),    // SourceRows
        std::bit_cast<uint32_t>(work.sourceRows),  // ExactSourceRows
        0,                                         // Offset: shaders take one, but it is always 0
        work.sharedBytes,                          // SharedBytes
    };
    uint32_t next = shader->firstConstant;
    ConstantList constants{
        {next, whole(pixels)},
        {next + 1, whole(to)},
        {next + 2, {std::bit_cast<uint32_t>(ratio[0]), std::bit_cast<uint32_t>(ratio[1])}},
    };
    next += 3;
    for (const ScalerWord word : shader->words)
        constants.push_back({next++, {values[static_cast<size_t>(word)]}});
    return constants;
}

/// Scales luma and chroma. Between 8 and 10 bits, the weights also convert the samples.
Status PolyphaseScaler::Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                              const SurfaceRect& from, ScalerFilter filter, DownscaleStep step) {
    // `Adaptive` has no weights for chroma, which the sampler scales.
    const bool changesDepth = GainBetween(destination, source) != 1;
    if (changesDepth && filter == ScalerFilter::Adaptive) filter = ScalerFilter::Taps88;
    Request request{destination, source, to, from, FindShader(device_, filter, /*toRgb=*/false)};
    if (changesDepth && request.shader && request.shader->tables == 0) return Status::NotSupported;
    request.step = step;
    return Run(request, /*matrix=*/nullptr);
}

Status PolyphaseScaler::ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                   const SurfaceRect& from, ScalerFilter filter, const RgbColors& colors) {
    Request request{destination, source, to, from, FindShader(device_, filter, /*toRgb=*/true)};
    request.gamma = colors.GammaFor(device_);
    const CscMatrix scaled = colors.matrix.For(source, destination);
    return Run(request, &scaled);
}

/// Writes the values of `makeValues` to the table, unless it has those for `key` already.
template <typename Key, typename MakeValues>
Status PolyphaseScaler::Update(Table<Key>& table, const Key& key, const MakeValues& makeValues) {
    if (table.key == key) return Status::Ok;
    table.key.reset();
    Status status = Status::Ok;
    // Try twice, as without weights this frame would alias.
    for (int attempt = 0; !table.surface && attempt < 2; ++attempt)
        status = CreateSurface(device_, table.surface, kWeights, 1, SurfaceFormat::XRGB8888, kWrittenByCpu);
    if (status != Status::Ok) return status;
    // `kDiscard` replaces the memory, so the host doesn't wait for programs that still read the old values.
    SurfaceLock lock(*table.surface, VideoSurface::kDiscard);
    if (lock.Result() != Status::Ok) return lock.Result();
    const std::vector<float> values = makeValues();
    std::ranges::copy(std::as_bytes(std::span(values)), lock.Bytes().begin());
    status = lock.Unlock();
    if (status == Status::Ok) table.key = key;
    return status;
}

/// Makes the shader's tables: weights for luma horizontally and vertically, those for chroma, and the matrix.
Status PolyphaseScaler::UpdateTables(const Request& request, const CscMatrix* matrix) {
    const ScalerShader& shader = *request.shader;
    const uint8_t taps[] = {shader.across, shader.down};
    const float gain = matrix ? 1 : GainBetween(request.destination, request.source);
    Status status = Status::Ok;
    for (size_t i = 0; i < std::min<size_t>(shader.tables, luma_.size()) && status == Status::Ok; ++i) {
        FilterShape shape = ShapeFor(request.ratio[i], taps[i], PhasesOf(shader), request.step);
        shape.shift = request.shift[i];
        status = Update(luma_[i], std::pair(shape, gain), [&] { return WithGain(ScalerTaps(shape), gain); });
    }
    if (shader.tables == 3 && status == Status::Ok)
        status = Update(chroma_, gain, [&] { return WithGain(ChromaTaps(), gain); });
    if (matrix && status == Status::Ok)
        status = Update(colors_, matrix->Rows(), [&] {
            std::vector<float> values;
            for (const CscMatrix::Row& row : matrix->Rows())
                values.insert(values.end(), row.begin(), row.end());
            return values;
        });
    return status;
}

/// Runs the request's shader. `matrix` converts to RGB; null for YUV targets.
Status PolyphaseScaler::Run(const Request& request, const CscMatrix* matrix) {
    const PerfScope section(device_, perf_section::kPolyphaseScaler);
    const auto isPicture = [](VideoSurface& surface) {
        return IsTwoPlane420(surface.GetFormat()) && FindPlane(surface, 1);
    };
    const bool fits = matrix ? request.destination.MainPlane() != nullptr : isPicture(request.destination);
    if (!request.shader || !fits || !isPicture(request.source)) return Status::Failed;
    const bool hasFewTaps = request.shader->down < 8;  // 8x4 has few vertically
    if (!request.IsValid(hasFewTaps)) return Status::Failed;
    if (!matrix && CanHalveExactly(request)) return Halve(request);
    const std::scoped_lock turn(device_.GraphicsLock());
    const Status status = UpdateTables(request, matrix);
    if (status != Status::Ok) return status;
    const ScalerShader& shader = *request.shader;
    const auto sharpness = static_cast<uint32_t>(TweaksOf(device_).GetInt64("ScalerSharpness", 2));
    const WorkSizes work = request.GetWorkSizes();
    const auto chromas = device_.Get<ChromaResampler>();
    const HwSurface& chroma = chromas->Centered(request.source, request.LumaSize(),
                                                request.ChromaOffset(matrix != nullptr), request.destination);
    ComputePass pass(device_, shader.shader, pass_tag::kPhases);  // tag: tells tools what runs
    pass.Constants(request.GetConstants(work, sharpness));
    AddPlanes(pass, request, chroma, matrix != nullptr);
    const Status scaled = pass.SharedBytes(work.sharedBytes + work.extraBytes).Run(work.groups, work.threads);
    if (scaled == Status::Ok) ShowFilter(request.destination, NameOfFilter(shader.mode), matrix != nullptr);
    return scaled;
}

/// Adds the source's luma and `chroma`, the tables and the target to the pass, in the shader's order.
void PolyphaseScaler::AddPlanes(ComputePass& pass, const Request& request, const HwSurface& chroma,
                                bool toRgb) const {
    const ScalerShader& shader = *request.shader;
    const TextureSize lumaSize = request.LumaSize(), chromaSize = ChromaSize(request.Source(1), lumaSize);
    const auto addImage = [&](const HwSurface& plane, Reading reading, TextureSize size) {
        if (shader.across == 4) size.width = 0;  // the whole plane's: these shaders also address what follows
        pass.Image(plane, {.reading = reading}, size);
    };
    if (shader.chromaFirst) addImage(chroma, Reading::Linear, chromaSize);
    addImage(request.Source(0), shader.across == 2 ? Reading::Linear : Reading::Nearest, lumaSize);
    if (!shader.chromaFirst) addImage(chroma, Reading::Linear, chromaSize);
    const auto addTable = [&](const OwnedSurface& table, uint32_t values) {
        pass.Reads(*table->MainPlane(), sizeof(float), values);
    };
    const uint32_t weights = shader.across * PhasesOf(shader);
    for (size_t i = 0; i < std::min<size_t>(shader.tables, luma_.size()); ++i)
        addTable(luma_[i].surface, weights);
    if (shader.tables == 3) addTable(chroma_.surface, weights);
    constexpr uint32_t kMatrixValues = 16;  // three rows of four, and padding
    if (toRgb) addTable(colors_.surface, kMatrixValues);
    pass.Target(request.Target(0));
    if (!toRgb) pass.Target(request.Target(1));
}

/// Whether both sides are exactly halved, and the tweak `ScalerHalvesExactly` asks for the program for that.
bool PolyphaseScaler::WantsExactHalving(const Request& request) const {
    const auto isDouble = [](float had, float wanted) {
        return static_cast<int32_t>(had) == 2 * static_cast<int32_t>(wanted);
    };
    return isDouble(request.from.right - request.from.left, request.size[0]) &&
           isDouble(request.from.bottom - request.from.top, request.size[1]) &&
           TweaksOf(device_).GetBool("ScalerHalvesExactly", false);
}

/// Whether `Halve` can do the request: its shader has 4x4 taps, begins at the corners, and keeps the depth.
bool PolyphaseScaler::CanHalveExactly(const Request& request) const {
    const auto& [to, from] = std::tie(request.to, request.from);
    return request.shader->mode == static_cast<uint32_t>(ScalerFilter::Taps44) &&
           GainBetween(request.destination, request.source) == 1 && to.left == 0 && to.top == 0 &&
           from.left == 0 && from.top == 0 && WantsExactHalving(request) &&
           device_.Get<ShaderLibrary>().HasProgram(Shader::HalvePlane);
}

/// Downscales luma exactly 2:1 with a shader of its own, and chroma bilinearly.
Status PolyphaseScaler::Halve(const Request& request) {
    const auto width = static_cast<uint32_t>(request.size[0]),
               height = static_cast<uint32_t>(request.size[1]);
    Status status = ComputePass(device_, Shader::HalvePlane, pass_tag::kPhases)
                        .Constants({{0, {width, height}}})
                        .Image(request.Source(0), {}, {2 * width, 2 * height})
                        .Target(request.Target(0))
                        .Run({(width + 15) / 16, (height + 3) / 4}, {16, 4});
    if (status != Status::Ok) return status;
    status = ScalePart(request.Target(1), request.Source(1), request.to, request.from);
    if (status == Status::Ok) ShowFilter(request.destination, "4x4 2:1");
    return status;
}

Status PolyphaseScaler::ScaleByKernel(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                      const SurfaceRect& from, size_t plane, DownscaleStep step) {
    const HwSurface* const target = FindPlane(destination, plane);
    if (!target || !FindPlane(source, plane)) return Status::Failed;
    Request request{destination, source, to, from, /*shader=*/nullptr};
    request.step = step;
    const Status status =
        RunKernel(request, plane, *target, source.GetChromaSiting(), destination.GetChromaSiting());
    if (status == Status::Ok) ShowFilter(destination, plane == 0 ? "Y 8x8" : "UV 4x4");
    return status;
}

/// Scales luma (`plane` 0) or chroma with a kernel, which also converts between the two sitings.
Status PolyphaseScaler::RunKernel(const Request& request, size_t plane, const HwSurface& target,
                                  const ChromaSiting& sourceSiting, const ChromaSiting& targetSiting) {
    constexpr uint32_t kPhases = 32, kLumaTaps = 8, kChromaTaps = 4;
    constexpr float kMostRatio = 7;  // a group would need more shared memory than there is
    const PerfScope section(device_, perf_section::kPolyphaseScaler);
    const auto& [ratioX, ratioY] = request.ratio;
    if (!request.IsValid(/*hasFewTaps=*/false) || ratioX > kMostRatio || ratioY > kMostRatio)
        return Status::Failed;
    const bool isLuma = plane == 0;
    const uint32_t taps = isLuma ? kLumaTaps : kChromaTaps;
    const auto tapsFor = [&](size_t direction) {
        const float ratio = request.ratio[direction];
        if (!isLuma && ratio == 1) return LinearTaps();
        FilterShape shape = ShapeFor(ratio, taps, kPhases, request.step);
        if (isLuma) shape.shift = request.shift[direction];
        return kernelTaps_[plane][direction].For(shape);
    };
    // Each work item does `pixels` of a column. Groups of `across` by `down` items load the source pixels
    // that they need into shared memory. Its size, with `columnsEach`, follows the kernels' own formula.
    const bool isHalf = !isLuma && WantsExactHalving(request);
    const uint32_t across = isHalf ? 16 : 8, down = isHalf ? 4 : 16, columnsEach = isHalf ? 1 : 8;
    const uint32_t pixels = isHalf ? 1 : isLuma && std::max(ratioX, ratioY) <= 1 ? 8 : 4;
    const float sourceRows = static_cast<float>(down * pixels) * ratioY + static_cast<float>(taps - 1);
    const float sourceColumns = static_cast<float>(across * columnsEach) * std::max(ratioX, 1.0f);
    const uint32_t lineWidth = static_cast<uint32_t>(sourceColumns) + taps + across;
    const uint32_t sharedBytes = down * lineWidth * 4 + columnsEach / 4 * across * 16;
    const compute::ChannelOrder order = isLuma ? compute::ChannelOrder::R : compute::ChannelOrder::RG;
    std::array<std::array<float, size_t{kLumaTaps} * kPhases>, 2> weights;
    const float gain = GainBetween(request.destination, request.source);
    const auto weightsFor = [&](size_t direction) {
        const std::span<const float> taken = tapsFor(direction);
        std::ranges::transform(taken, weights[direction].begin(),
                               [&](float weight) { return weight * gain; });
        return std::span(weights[direction]).first(taken.size());
    };
    KernelLaunch launch(device_, isLuma ? KernelName::ScaleLuma : KernelName::ScaleChroma);
    launch.Image(request.Source(plane), order)
        .Data(weightsFor(0))
        .Data(weightsFor(1))
        .Set(WholeCorners(request.pixels), WholeCorners(request.to), request.ratio, taps, pixels, sourceRows)
        .Local(sharedBytes)
        // Chroma targets needn't belong to a picture, so their own format decides on the order of channels.
        .Image(target, isLuma ? order : compute::FindUsualChannelOrder(target.format).value_or(order));
    // The position of chroma samples in their 2x2 pixels, 0 to 1. The source's also has the part's shift.
    constexpr float kMiddle = 0.5f;
    const ChromaSiting shifted{sourceSiting.right - request.shift[0], sourceSiting.below - request.shift[1]};
    if (!isLuma)
        for (const ChromaSiting& siting : {shifted, targetSiting})
            launch.Set(std::array{kMiddle + siting.right, kMiddle + siting.below});
    const auto columns = static_cast<uint64_t>(request.size[0]);
    const auto items = DivideUp(static_cast<uint64_t>(request.size[1]), pixels);
    return launch.Run({AlignUp(columns, across), AlignUp(items, down)}, {across, down});
}

/// Scales chroma and centres it, by a kernel. If it is only moved, the GPU sampler's four taps do as well.
Status PolyphaseScaler::ScaleChroma(const HwSurface& target, VideoSurface& source, const SurfaceRect& to,
                                    const SurfaceRect& from, const ChromaSiting& siting) {
    const ShaderPass pass = passes::ScaleByTaps(/*hasBorder=*/false);
    const bool prefersKernel = UsesKernels(device_) || !to.HasSizeOf(from);
    if ((prefersKernel && KernelsOf(device_).Find(KernelName::ScaleChroma)) ||
        !device_.Get<ShaderLibrary>().HasProgram(pass.shader))
        return RunKernel({source, source, to, from, /*shader=*/nullptr}, /*plane=*/1, target, siting,
                         ChromaSiting::Middle);
    const HwSurface& chroma = *FindPlane(source, 1);
    const auto [x, y] = RatiosOf(to, from);
    float left = (from.left - siting.right) / 2, top = (from.top - siting.below) / 2;  // in chroma samples
    // The sampler's filter shifts pictures a little, which would be visible in those that aren't scaled.
    if (to.HasSizeOf(from)) left = PositionForTaps(left), top = PositionForTaps(top);
    const SurfaceRect all{0, 0, std::ceil(to.right / 2), std::ceil(to.bottom / 2)};
    return RunPass(device_, pass,
                   {.targets = {&target},
                    .images = {&chroma},
                    .to = all,
                    .from = {left, top, left + all.right * x, top + all.bottom * y},
                    .sizes = {SizeUpTo(chroma, chroma.ScaleRectToSurface(from))}});
}

}  // namespace mmd
