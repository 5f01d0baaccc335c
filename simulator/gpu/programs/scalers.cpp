/*
 * Runs scaling programs by filtering whole planes at once instead of thread by thread. Each
 * program reads its arguments, limits its rectangle to the part that the dispatch covers, and
 * hands FilterPlane a start, a step and a count for each axis. The float planes that come back are
 * stored as they are, or converted to RGB first. The shaders share PictureScaler, which is set up
 * from an entry of kScalerShaders, while the kernels fetch their arguments by name. DoubleLines
 * and DoubleColumns are two halves of one job: the first leaves its result transposed, and the
 * second relies on that.
 */
#include "programs/scalers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>
#include <string_view>
#include <utility>
#include <vector>

#include "programs/code_words.h"
#include "simulator/gpu/programs/filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/to_rgb.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Compute programs that scale whole pictures with tables of filter weights.

namespace sim {
namespace {

using programs::ScalerShader;
using programs::ScalerWord;

/// Crops to the source rectangle, so that pixels outside don't bleed in.
Texture CutTo(const Texture& picture, int32_t right, int32_t bottom) {
    // At least one texel is kept in each direction, even if the rectangle is empty or ends at or
    // before 0.
    return picture.CutTo(uint32_t(std::max(right, 1)), uint32_t(std::max(bottom, 1)));
}
// Takes the edges in luma pixels and rounds up, so that the chroma of an odd last pixel is kept: a
// right edge of 5 leaves 3 samples.
Texture CutToChroma(const Texture& chroma, int32_t right, int32_t bottom) {
    return CutTo(chroma, (right + 1) / 2, (bottom + 1) / 2);
}

/// Scales NV12 pictures: luma, and chroma of half the size.
class PictureScaler {
public:
    // If an argument is invalid, this returns before `to_` is set. Callers must therefore check
    // AreValid() on the same arguments before they scale.
    PictureScaler(const ScalerShader& shader, const Dispatch& dispatch, const ShaderArguments& arguments)
        : luma_(arguments.Loaded(shader.chromaFirst ? 1 : 0)),
          chroma_(arguments.Loaded(shader.chromaFirst ? 0 : 1)),
          from_(std::bit_cast<PixelRect>(arguments.Constant(shader.firstConstant, 1))),
          step_(arguments.Constant(shader.firstConstant + 1u + 1u, 1)) {
        // The number of phases isn't an argument. It follows from the taps across, and holds for
        // all tables of the shader.
        const uint32_t phases = shader.across == 4 ? 128 : 32;
        for (uint32_t i = 0; i < shader.tables; ++i) {
            const uint32_t taps = i == 0 ? shader.across : i == 1 ? shader.down : shader.chroma;
            tables_[i] = ReadFilterTable(arguments.Memory(kFirstTable + i), taps, phases);
        }
        // A single table serves both directions of luma, and chroma as well.
        if (shader.tables == 1) tables_[1] = tables_[2] = tables_[0];
        const auto to = std::bit_cast<PixelRect>(arguments.Constant(shader.firstConstant + 1u, 1));
        const uint32_t place = shader.ConstantOf(ScalerWord::PixelsPerThread);
        // Index 0 stands for a shader without this constant.
        const uint32_t pixels = place == 0 ? 2 : std::bit_cast<uint32_t>(arguments.Constant(place, 1)[0]);
        const bool isRow = shader.across == 8;  // a thread does a row of pixels; with four taps, a column
        if (!arguments.AreValid()) return;
        // The last two arguments are the pixels that one thread does. A constant of 8 means 8 x 1
        // for rows and 1 x 8 for columns. Without the constant, it is 2 x 1 for rows and 2 x 2
        // otherwise.
        to_ = ClipToReach(dispatch, to, isRow || place == 0 ? pixels : 1, isRow ? 1 : pixels);
        const int32_t right = from_.left + from_.width, bottom = from_.top + from_.height;
        luma_ = CutTo(luma_, right, bottom);
        chroma_ = CutToChroma(chroma_, right, bottom);
    }

    const PixelRect& To() const { return to_; }

    // Positions are in luma texels: the start is the corner of the source rectangle, and each
    // target pixel moves on by `step_`. Only the counts come from `to_`, so clipping it doesn't
    // change the scale.
    FilteredPlane ScaleLuma() const {
        return FilterPlane(luma_, 1, {float(from_.left), step_[0], uint32_t(to_.width)}, tables_[0],
                           {float(from_.top), step_[1], uint32_t(to_.height)}, tables_[1]);
    }
    /// `step`: 1 for 4:2:0, 0.5 for a value at each pixel.
    FilteredPlane ScaleChroma(float step, uint32_t width, uint32_t height) const {
        // At an odd position, the first chroma sample starts a pixel earlier.
        const bool sharesPixels = step == 1;
        // Chroma positions are half of the luma ones. With a source edge of 10, a step of 1.5 and
        // a target edge of 3, the first sample belongs to pixels 2 and 3, so it starts at 10 - 1.5
        // = 8.5 in luma, which is 4.25 in chroma.
        const float left = float(from_.left) - float(sharesPixels ? to_.left % 2 : 0) * step_[0];
        const float top = float(from_.top) - float(sharesPixels ? to_.top % 2 : 0) * step_[1];
        // A sample for two target pixels moves on by two luma steps, which is one step in chroma
        // texels. A value at each pixel needs half of that.
        return FilterPlane(chroma_, 2, {left / 2, step_[0] * step, width}, tables_[2],
                           {top / 2, step_[1] * step, height}, tables_[2]);
    }

private:
    static constexpr uint32_t kFirstTable = 12;

    Texture luma_, chroma_;
    const PixelRect from_;
    const std::array<float, 4> step_;
    std::array<FilterTable, 3> tables_{};
    PixelRect to_;
};

/// Number of chroma samples to write: one for every two pixels, from the first one on. With an odd size, the
/// last sample belongs to a single pixel, and is also written if the rectangle starts at an odd position.
uint32_t CountChroma(int32_t begin, int32_t count, int32_t size) {
    // Example with pixels 1 to 4: in a picture of 5, the result is (4 + 1 + 1) / 2 = 3, as pixel 4
    // has a sample of its own. In a picture of 8, it is (4 + 1) / 2 = 2.
    const bool hasOwn = size % 2 != 0 && begin + count == size;
    return uint32_t(count + 1 + (hasOwn ? begin % 2 : 0)) / 2;
}

void ScaleToPlanes(const PictureScaler& scaler, const Texture& luma, const Texture& chroma) {
    const PixelRect& to = scaler.To();
    FilteredPlane plane = scaler.ScaleLuma();
    StorePlane(plane, 1, luma, uint32_t(to.left), uint32_t(to.top));
    // The size of the whole target, not of the rectangle, decides whether the last sample stands
    // alone.
    plane = scaler.ScaleChroma(1, CountChroma(to.left, to.width, int32_t(luma.Width())),
                               CountChroma(to.top, to.height, int32_t(luma.Height())));
    // An odd corner is rounded down to the sample shared with the pixel before. This matches the
    // earlier start in ScaleChroma.
    StorePlane(plane, 2, chroma, uint32_t(to.left) / 2, uint32_t(to.top) / 2);
}

/// Converts luma and chroma of the same size to RGB. The target has blue first, unless its channel order says
/// otherwise.
void StoreRgb(const FilteredPlane& luma, const FilteredPlane& chroma, const ToRgb& toRgb,
              const Texture& target, const PixelRect& to, bool blueFirst) {
    // `color` is local to a band, so bands don't write to a common buffer. The last span of a row
    // is shorter if the width isn't a multiple of kSpan.
    ForEachBand(uint32_t(to.height), luma.width, [&](uint32_t begin, uint32_t end) {
        Texels color;
        for (uint32_t y = begin; y < end; ++y)
            for (uint32_t x = 0; x < luma.width; x += kSpan) {
                const uint32_t count = std::min(kSpan, luma.width - x);
                toRgb(luma.Row(0, y) + x, chroma.Row(0, y) + x, chroma.Row(1, y) + x, count, color);
                if (blueFirst) std::swap(color.x, color.z);
                target.Store({uint32_t(to.left) + x, uint32_t(to.top) + y, count}, color);
            }
    });
}

void ScaleToRgb(const PictureScaler& scaler, const Texture& target, const ToRgb& toRgb) {
    const FilteredPlane luma = scaler.ScaleLuma();
    // The step of 0.5 and the size of luma give one chroma value for each pixel, because StoreRgb
    // reads both planes at the same x and y.
    const FilteredPlane chroma = scaler.ScaleChroma(0.5f, luma.width, uint32_t(scaler.To().height));
    StoreRgb(luma, chroma, toRgb, target, scaler.To(), true);
}

// A program takes nothing but the dispatch, so the entry of the table is a template argument. This
// also settles at compile time whether the output is RGB or two planes.
template <size_t kIndex>
void RunScaler(const Dispatch& dispatch) {
    constexpr const ScalerShader& kShader = programs::kScalerShaders[kIndex];
    const ShaderArguments arguments(dispatch.bindings);
    const PictureScaler scaler(kShader, dispatch, arguments);
    const Texture target = arguments.Written(0);
    if constexpr (kShader.toRgb) {
        // The rows for the conversion are bound right after the filter tables: at 13 with one
        // table, at 15 with three.
        const auto rows = FirstOf<ToRgb::Rows>(arguments.Memory(12u + kShader.tables));
        const float gamma = arguments.Constant(kShader.ConstantOf(ScalerWord::Gamma), 1)[0];
        if (arguments.AreValid()) ScaleToRgb(scaler, target, {rows, gamma});
    } else {
        const Texture chroma = arguments.Written(1);
        if (arguments.AreValid()) ScaleToPlanes(scaler, target, chroma);
    }
}

void HalvePlane(const Dispatch& dispatch) {
    // The weights add up to 1 (2 x 0.5625 - 2 x 0.0625), so flat areas keep their value.
    static constexpr float kWeights[] = {-0.0625f, 0.5625f, 0.5625f, -0.0625f};
    const ShaderArguments arguments(dispatch.bindings);
    const Texture source = arguments.Loaded(0), target = arguments.Written(0);
    const auto size = std::bit_cast<std::array<int32_t, 4>>(arguments.Constant(0, 1));
    if (!arguments.AreValid()) return;
    const PixelRect to = ClipToReach(dispatch, {0, 0, size[0], size[1]}, 1, 1);
    // Each pixel is centred between two texels. The filter's only phase is for that, so start half a texel
    // earlier.
    const FilterAxis across{-0.5f, 2, uint32_t(to.width)}, down{-0.5f, 2, uint32_t(to.height)};
    StorePlane(FilterPlane(source, 1, across, {kWeights, 4}, down, {kWeights, 4}), 1, target, 0, 0);
}

using KernelRect = std::array<int32_t, 4>;  // left, top, right, bottom

// Here the number of taps is an argument too, but the number of phases is fixed, unlike in
// PictureScaler.
FilterTable ReadFilterTable(const Arguments& a, std::string_view name, std::string_view taps) {
    const int32_t count = a[taps];
    return ReadFilterTable(Buffer(a[name]), uint32_t(count), 32);
}

/// Scales one plane. Each work item does several pixels of a column.
template <bool kIsChroma>
void ScalePlane(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const Texture whole = a[kIsChroma ? "dataSrcUV" : "dataSrc"],
                  target = a[kIsChroma ? "dataDstUV" : "dataDst"];
    const KernelRect from = a["rectSrc"], to = a["rectDst"];
    // The rectangles are in luma pixels for both planes, so the edges are halved for chroma.
    const Texture source = kIsChroma ? CutToChroma(whole, from[2], from[3]) : CutTo(whole, from[2], from[3]);
    const std::array<float, 2> step = a["scale"];
    const int32_t pixels = a["deltaDstY"];
    const std::string_view taps = kIsChroma ? "tapCountUV" : "tapCountLuma";
    const FilterTable across = ReadFilterTable(a, kIsChroma ? "pCoefUVH" : "pCoefWideH", taps);
    const FilterTable down = ReadFilterTable(a, kIsChroma ? "pCoefUVV" : "pCoefWideV", taps);
    std::array<float, 2> start{float(from[0]), float(from[1])};
    // Holds the size in luma pixels at first. For chroma it is replaced below, but only after its
    // width and height have been used to count the samples.
    PixelRect area{to[0], to[1], to[2] - to[0], to[3] - to[1]};
    if constexpr (kIsChroma) {
        const std::array<float, 2> sourceSite = a["srcCositing"], targetSite = a["dstCositing"];
        // Moves the start by the positions of the chroma samples within a pair of pixels. With
        // both sites at 0.5, this is the same start as in ScaleChroma. With both at 0, corners at
        // 0 and a step of 2, it is (0 - 1 + 0.5) / 2 = -0.25.
        for (size_t i = 0; i < 2; ++i)
            start[i] =
                (start[i] + (targetSite[i] - 0.5f - float(to[i] % 2)) * step[i] - (sourceSite[i] - 0.5f)) / 2;
        // The size of luma is unknown here, so assume an odd one.
        area = {to[0] / 2, to[1] / 2,
                int32_t(CountChroma(to[0], area.width, 2 * int32_t(target.Width()) - 1)),
                int32_t(CountChroma(to[1], area.height, 2 * int32_t(target.Height()) - 1))};
    }
    if (!a.AreValid()) return;
    // `area` is now in samples of the plane that is written, so for chroma this has to come after
    // the halving.
    const PixelRect reached = ClipToReach(dispatch, area, 1, uint32_t(pixels));
    constexpr uint32_t kComponents = kIsChroma ? 2 : 1;
    StorePlane(FilterPlane(source, kComponents, {start[0], step[0], uint32_t(reached.width)}, across,
                           {start[1], step[1], uint32_t(reached.height)}, down),
               kComponents, target, uint32_t(reached.left), uint32_t(reached.top));
}

/// Transposes a plane.
FilteredPlane Turned(const FilteredPlane& plane) {
    // Turns only the first component, which is enough for luma. Value x of row y becomes value y
    // of row x: with 2 rows of 3 values, index 1 moves to 1 * 2 + 0 = 2.
    const auto& values = plane.components[0];
    // A plane of width 0 gives 0 rows instead of a division by zero.
    const auto rows = uint32_t(values.size() / std::max(plane.width, 1u));
    FilteredPlane turned{.width = rows, .components = {std::vector<float>(values.size())}};
    for (uint32_t y = 0; y < rows; ++y)
        for (uint32_t x = 0; x < plane.width; ++x)
            turned.components[0][size_t{x} * rows + y] = values[size_t{y} * plane.width + x];
    return turned;
}

/// Doubles the height of a plane with four taps, at phases of 1/4 and 3/4. `isPlain`: bilinear.
FilteredPlane DoubleDown(const Texture& source, const FilterAxis& across, const FilterAxis& down,
                         bool isPlain = false) {
    // Both tables have four weights for each of the phases 0, 1/4, 1/2 and 3/4, and each four add
    // up to 1. The weights for 3/4 are those for 1/4 in reverse.
    static constexpr float kPlain[] = {0, 1, 0, 0, 0, 0.75f, 0.25f, 0, 0, 0.5f, 0.5f, 0, 0, 0.25f, 0.75f, 0};
    static constexpr float kWeights[] = {
        0,        1,       0,       0,        -0.0703125f, 0.8671875f, 0.2265625f, -0.0234375f,
        -0.0625f, 0.5625f, 0.5625f, -0.0625f, -0.0234375f, 0.2265625f, 0.8671875f, -0.0703125f};
    return FilterPlane(source, 1, across, {}, down, {isPlain ? kPlain : kWeights, 4});
}

/// Doubles the lines of luma, and stores it transposed. Each work item reads four columns.
void DoubleLines(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const Texture source = a["dataSrc"], target = a["dataDst"];
    const KernelRect from = a["rectSrc"], to = a["rectDst"];
    if (!a.AreValid()) return;
    // The rectangle is clipped in source pixels, as a work item is measured by what it reads. The
    // height is doubled only afterwards.
    const PixelRect read =
        ClipToReach(dispatch, {from[0], from[1], from[2] - from[0], from[3] - from[1]}, 4, 1);
    const FilterAxis across{float(read.left), 1, uint32_t(read.width)};
    const FilterAxis down{float(read.top), 0.5f, 2 * uint32_t(read.height)};
    // As the target is transposed, its x comes from `to[1]` and its y from `to[0]`. A source of
    // 1920 x 1080 is stored as 2160 x 1920.
    StorePlane(Turned(DoubleDown(CutTo(source, from[2], from[3]), across, down)), 1, target, uint32_t(to[1]),
               uint32_t(to[0]));
}

/// Doubles the columns of that result, and converts it to RGB with the chroma. In demonstrations, half of the
/// picture is bilinear. All rectangles have the upper edge first.
void DoubleColumns(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const Texture whole = a["dataSrc"], pairs = a.Sampled("dataSrcUV"), target = a["dataDst"];
    const auto rows = FirstOf<ToRgb::Rows>(a["pCSCMatrix"]);
    const KernelRect from = a["rectSrc"], to = a["rectDst"];
    // Luma is transposed here but chroma isn't, so the edges change places. The lines are already
    // doubled, hence half of `from[2]`: edges of 2160 and 1920 cut the chroma to 960 x 540.
    const Texture source = CutTo(whole, from[2], from[3]), chroma = CutToChroma(pairs, from[3], from[2] / 2);
    const float gamma = a["gamma"], convertsColors = a["doCSC"];
    const float isPlain = a["gbilinear"], showsBoth = a["demoSideBySide"];
    if (!a.AreValid()) return;
    const PixelRect read =
        ClipToReach(dispatch, {from[0], from[1], from[2] - from[0], from[3] - from[1]}, 4, 1);
    const FilterAxis across{float(read.left), 1, uint32_t(read.width)};
    const FilterAxis down{float(read.top), 0.5f, 2 * uint32_t(read.height)};
    // Doubling the lines of the transposed picture doubles its columns, and turning it makes it
    // upright again. The width is now twice `read.height`.
    FilteredPlane luma = Turned(DoubleDown(source, across, down, isPlain != 0));
    if (showsBoth != 0) {
        const FilteredPlane plain = Turned(DoubleDown(source, across, down, true));
        // The index modulo the width is the column, so the left half is replaced. For an empty
        // plane the loop doesn't run, and nothing is divided by a width of 0.
        for (size_t i = 0; i < luma.components[0].size(); ++i)
            if (i % luma.width < luma.width / 2) luma.components[0][i] = plain.components[0][i];
    }
    const PixelRect area{to[1], to[0], int32_t(luma.width), read.width};
    // Without conversion, luma is written as a single component, and the chroma isn't filtered at
    // all.
    if (convertsColors == 0) return StorePlane(luma, 1, target, uint32_t(area.left), uint32_t(area.top));
    // An output pixel is half a source pixel, and so a quarter of a chroma sample. `read.top`
    // counts source columns and is halved, while `read.left` counts lines that are already doubled
    // and is divided by 4.
    const FilterAxis columns{float(read.top) / 2, 0.25f, luma.width};
    const FilterAxis lines{float(read.left) / 4, 0.25f, uint32_t(read.width)};
    StoreRgb(luma, FilterPlane(chroma, 2, columns, {}, lines, {}), {rows, gamma}, target, area, false);
}

constexpr ComputeProgram kPlaneScalers[] = {
    {KernelName::DoubleLines, DoubleLines},
    {KernelName::DoubleColumns, DoubleColumns},
    {KernelName::ScaleLuma, ScalePlane<false>},
    {KernelName::ScaleChroma, ScalePlane<true>},
};

template <size_t... kIndices>
constexpr auto ListScalers(std::index_sequence<kIndices...>) {
    // The pack expands to one entry for each scaler, in the order of the table. HalvePlane follows
    // by itself, since its function doesn't use that table.
    return std::array{
        ComputeProgram{programs::kScalerShaders[kIndices].shader, RunScaler<kIndices>}...,
        ComputeProgram{programs::Shader::HalvePlane, HalvePlane},
    };
}

constexpr auto kScalers = ListScalers(std::make_index_sequence<std::size(programs::kScalerShaders)>());

}  // namespace

// The arrays have static storage, so the spans stay valid for the whole run.
const std::span<const ComputeProgram> kScalerPrograms = kScalers;
const std::span<const ComputeProgram> kScalerKernels = kPlaneScalers;

}  // namespace sim
