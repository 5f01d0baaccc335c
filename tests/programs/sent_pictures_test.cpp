#include <gtest/gtest.h>
#include <vector>

#include "support/raw_programs.h"
#include "support/tweak_tool.h"
#include "videoproc/compositor/compose_plan.h"
#include "videoproc/compositor/shader_compositor.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/format_converter.h"
#include "videoproc/scaling/polyphase_scaler.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/stereo_output.h"

// The order in which the programs of real GPUs expect pictures, and the description of colours that they get.
// Constants of the vertex shader hold the corners of a draw: the texture coordinates at 2 and 3 (left, top)
// and at 10 and 11 (right, bottom), as fractions of the picture, and further values from 16 on.

namespace mmd::sent_pictures_test {
namespace {

// Numbers of the GPU programs, which are the same on all GPUs: those of kernels, and those of shaders plus
// 1000.
constexpr uint32_t kCopyRectKernel = 61, kHdrToRgbByTablesKernel = 148, kHdrToYuvByTablesKernel = 149,
                   kHdrLightToYuvByTablesKernel = 150, kHdrTenBitsToYuvByTablesKernel = 151,
                   kScaleChromaKernel = 165;
constexpr uint32_t kDeintMotionShader = 1001, kCopyShader = 1021, kAdjustYuy2Shader = 1038,
                   kVideoToRgbShader = 1039, kPlanesToAyuvShader = 1043, kDivideChromaShader = 1050,
                   kPlanesToRgbShader = 1061, kInterleaveViewsShader = 1068, kMakeAnaglyphShader = 1069,
                   kUpdateFrameMotionMapShader = 1071, kHalvePlaneShader = 1188, kComposeVideoShader = 1204,
                   kComposeColorUnder3Shader = 1223, kComposePlaneUnder3Shader = 1227,
                   kComposeVideoToNv12Shader = 1255, kComposeVideoUnder1ToNv12Shader = 1256,
                   kComposeVideoOverPlaneToNv12Shader = 1258, kComposeVideoOverColorToNv12Shader = 1259,
                   kComposeColorToNv12Shader = 1260, kComposeColorUnder1ToNv12Shader = 1261,
                   kComposePlaneToNv12Shader = 1262, kComposePlaneUnder1ToNv12Shader = 1263,
                   kComposeVideosUnder1UnbentShader = 1269, kComposeVideoOverPlaneUnder2UnbentShader = 1274,
                   kConvertVideoToNv12Shader = 1280, kConvertVideoToOtherShader = 1281;

/// A GPU with pictures of 320 x 192 pixels, if no other size is given.
struct DrawBed : FeatureBed {
    using FeatureBed::FeatureBed;

    /// The numbers of all programs that run. `look` is called for those with the number `wanted`.
    template <typename Run>
    std::vector<uint32_t> Watch(uint32_t wanted, const Run& run,
                                const std::function<void(const RawProgram&)>& look) {
        std::vector<uint32_t> numbers;
        const ProgramWatch watch(bed, [&](const RawProgram& program) {
            numbers.push_back(program.Number());
            if (program.Number() == wanted) look(program);
        });
        EXPECT_EQ(run(), Status::Ok);
        device.MainWriter()->SubmitCommitted();
        return numbers;
    }
};

/// The address as in descriptors and registers, without its lowest eight bits.
uint32_t AddressOf(const HwSurface& plane) { return static_cast<uint32_t>(plane.GetGpuAddress() >> 8); }
uint32_t AddressOf(VideoSurface& picture, size_t plane = 0) { return AddressOf(*FindPlane(picture, plane)); }

/// In YV12, the V plane comes before the U plane.
TEST(GpuProgramInputs, Yv12PlanesAreBoundInTheOrderOfMemory) {
    // The register with the address of render target 0, and its distance from that of the next target.
    constexpr uint32_t kTargets = 0xA318, kNextTarget = 15;
    DrawBed bed(sim::kChip130);
    const OwnedSurface planes = bed.Make(320, 192, SurfaceFormat::YV12),
                       rgb = bed.Make(320, 192, SurfaceFormat::ARGB8888), pairs = bed.Target();
    const SurfaceRect all = WholeRect(*rgb);
    const auto toRgb = bed.Watch(
        kPlanesToRgbShader, [&] { return ConvertToRgb(*rgb, *planes, all, all); },
        [&](const RawProgram& got) {
            for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(got.Image(i).at(0), AddressOf(*planes, i)) << i;
        });
    EXPECT_EQ(toRgb, (std::vector<uint32_t>{kPlanesToRgbShader}));
    FormatConverter converter(bed.device);
    // This program writes V and U as render targets 0 and 1.
    const auto toPlanes = bed.Watch(
        kDivideChromaShader, [&] { return converter.Convert(*planes, *pairs, all, all); },
        [&](const RawProgram& got) {
            for (uint32_t i = 0; i < 2; ++i)
                EXPECT_EQ(got.Register(kTargets + i * kNextTarget), AddressOf(*planes, 1 + i)) << i;
        });
    EXPECT_EQ(toPlanes.back(), kDivideChromaShader);
}

/// Where a program reads with a filter, texture coordinates start in the centre of the first texel. For
/// planar pictures they always start at its corner.
TEST(GpuProgramInputs, PackedVideoStartsAtTheTexelCenterAndPlanarVideoAtItsCorner) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface rgb = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    const SurfaceRect all = WholeRect(*rgb), part{0, 0, 160, 96};
    struct Case {
        SurfaceFormat format;
        uint32_t program;
        SurfaceRect from;
        std::array<float, 4> corners;  ///< left, top, right, bottom
        uint32_t filter;               ///< of the sampler: 0 takes the nearest texel, 1 is bilinear
    };
    // Half a texel.
    constexpr float kX = 0.5f / 320, kY = 0.5f / 192;
    for (const auto& [format, program, from, corners, filter] :
         {Case{SurfaceFormat::YV12, kPlanesToRgbShader, all, {0, 0, 1, 1}, 0},
          {SurfaceFormat::YV12, kPlanesToRgbShader, part, {0, 0, 1, 1}, 1},
          {SurfaceFormat::YUY2, kVideoToRgbShader, all, {kX, kY, 1 + kX, 1 + kY}, 1},
          {SurfaceFormat::UYVY, kVideoToRgbShader, all, {kX, kY, 1 + kX, 1 + kY}, 1}}) {
        const OwnedSurface film = bed.Make(320, 192, format);
        const auto numbers = bed.Watch(
            program, [&, from = from] { return ConvertToRgb(*rgb, *film, all, from); },
            [&, corners = corners, filter = filter](const RawProgram& got) {
                const std::vector<uint32_t> words = got.VertexConstants();
                constexpr size_t kPlaces[] = {2, 3, 10, 11};
                for (size_t i = 0; i < 4; ++i)
                    EXPECT_FLOAT_EQ(AsFloat(words.at(kPlaces[i])), corners[i]) << i;
                EXPECT_EQ(got.Sampler(0).at(2) >> 20 & 3, filter);
            });
        EXPECT_EQ(numbers, (std::vector<uint32_t>{program}));
    }
}

/// YV12 is converted to packed pixels by the texture sampler, without a table of weights, also if it's
/// scaled.
TEST(GpuProgramInputs, Yv12ToAyuvScalesWithTheBilinearSampler) {
    DrawBed bed(sim::kChip120);
    const OwnedSurface planes = bed.Make(160, 96, SurfaceFormat::YV12),
                       pixels = bed.Make(320, 192, SurfaceFormat::AYUV8888);
    FormatConverter converter(bed.device);
    // The sampler's filter is bilinear (1).
    EXPECT_EQ(bed.Watch(
                  kPlanesToAyuvShader,
                  [&] { return converter.Convert(*pixels, *planes, WholeRect(*pixels), WholeRect(*planes)); },
                  [](const RawProgram& got) { EXPECT_EQ(got.Sampler(0).at(2) >> 20 & 3, 1u); }),
              (std::vector<uint32_t>{kPlanesToAyuvShader}));
}

/// In UYVY, luma is the second and the fourth component. It must stay at its pixel.
TEST(GpuProgramInputs, ColorControlsFollowTheByteOrderOfPackedVideo) {
    DrawBed bed(sim::kChip130);
    const ColorControls brighter{.brightness = 51};
    // Factors and offsets of the four components, then unused values. A brightness of 51 is 51 / 255.
    using Rows = std::array<std::array<float, 4>, 3>;  // constants
    for (const auto& [format, rows] :
         {std::pair{SurfaceFormat::YUY2, Rows{{{1, 1, 1, 1}, {0.2f, 0, 0.2f, 0}, {}}}},
          {SurfaceFormat::UYVY, Rows{{{1, 1, 1, 1}, {0, 0.2f, 0, 0.2f}, {}}}}}) {
        const OwnedSurface film = bed.Make(320, 192, format), target = bed.Make(320, 192, format);
        const SurfaceRect all = WholeRect(*film);
        bed.Watch(
            kAdjustYuy2Shader, [&] { return AdjustColors(*target, *film, all, all, brighter); },
            [&, rows = rows](const RawProgram& got) {
                const std::vector<uint32_t> words = got.Constants(0);
                for (size_t i = 0; i < 12; ++i)
                    EXPECT_NEAR(AsFloat(words.at(i)), rows[i / 4][i % 4], 1e-6f) << i;
            });
    }
}

TEST(GpuProgramInputs, InterleavedStereoBindsTheRightViewFirst) {
    DrawBed bed(sim::kChip130);
    const auto make = [&] { return bed.Make(320, 192, SurfaceFormat::XRGB8888); };
    const OwnedSurface left = make(), right = make(), target = make();
    // The right view begins at 4, 2 in its surface, so programs read it 4 pixels further right than the left
    // one. They get the shift of their second picture against the first.
    const StereoPicture picture{
        *target, *left, *right, /*to=*/{0, 0, 300, 190}, /*leftStart=*/{}, /*rightStart=*/{4, 2}};
    const auto order = [&](VideoSurface& first, VideoSurface& second, float shift) {
        return [&, shift](const RawProgram& got) {
            EXPECT_EQ(got.Image(0).at(0), AddressOf(first));
            EXPECT_EQ(got.Image(1).at(0), AddressOf(second));
            EXPECT_EQ(AsFloat(got.VertexConstants().at(16)), shift);
        };
    };
    EXPECT_EQ(bed.Watch(
                  kInterleaveViewsShader, [&] { return InterleaveViews(picture, ViewLayout::Rows); },
                  order(*right, *left, -4.0f / 320)),
              (std::vector<uint32_t>{kInterleaveViewsShader}));
    EXPECT_EQ(
        bed.Watch(
            kMakeAnaglyphShader, [&] { return MakeAnaglyph(picture); }, order(*left, *right, 4.0f / 320)),
        (std::vector<uint32_t>{kMakeAnaglyphShader}));
}

/// Copies without scaling start at the corner of the first texel.
TEST(GpuProgramInputs, UnscaledCopiesStartAtTheCornerOfTheFirstTexel) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface from = bed.MakeLowContrast(90, 150), to = bed.Target();
    const SurfaceRect all = WholeRect(*from);
    EXPECT_EQ(bed.Watch(
                  kCopyShader, [&] { return ScalePlane(*to->MainPlane(), *from->MainPlane(), all, all); },
                  [](const RawProgram& got) {
                      const std::vector<uint32_t> corners = got.VertexConstants();
                      EXPECT_EQ(AsFloat(corners.at(2)), 0);
                      EXPECT_EQ(AsFloat(corners.at(3)), 0);
                      EXPECT_EQ(AsFloat(corners.at(10)), 1);
                  }),
              (std::vector<uint32_t>{kCopyShader}));
}

/// If a frame is made of a single field, its lines must stay in place: those of the top field a quarter of a
/// field line higher than its texels, those of the bottom field a quarter lower.
TEST(GpuProgramInputs, BobDeinterlacingShiftsEachFieldToItsLines) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeLowContrast(90, 150), frame = bed.Target();
    for (const bool isOdd : {false, true}) {
        const HwSurface& field =
            *film->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField)->GetPlaneResource(0);
        const DeintPlanes planes{.present = &field, .frame = frame->MainPlane()};
        EXPECT_EQ(bed.Watch(
                      kCopyShader,
                      [&] {
                          return DrawDeintProgram(bed.device, DeintProgram::Bob, planes, {WholeRect(field)},
                                                  isOdd);
                      },
                      [&](const RawProgram& got) {
                          const std::vector<uint32_t> corners = got.VertexConstants();
                          // Horizontally, draws begin in the centre of the first of 80 texels, which have
                          // four pixels each.
                          EXPECT_EQ(AsFloat(corners.at(2)), 0.5f / 80);
                          // Vertically, the centre of the first of 96 lines is at 0.5, and the frame's line a
                          // quarter beside it.
                          EXPECT_EQ(AsFloat(corners.at(3)), (isOdd ? 0.25f : 0.75f) / 96);
                          EXPECT_EQ(AsFloat(corners.at(11)), (isOdd ? 96.25f : 96.75f) / 96);
                      }),
                  (std::vector<uint32_t>{kCopyShader}));
    }
}

/// Kernels get the field as an argument: 1 for the top field, 2 for the bottom field.
TEST(GpuProgramInputs, DeinterlacingKernelGetsTheParityOfTheField) {
    DrawBed bed(sim::kChip143);
    const OwnedSurface film = bed.Make(320, 192, SurfaceFormat::P010);
    for (const uint32_t field : {1u, 2u}) {
        BlitParams params{.wantedDeinterlacer = DeintMode::FiveFields};
        BlitSample sample{0, 1, film.get(), WholeRect(*film), WholeRect(*film)};
        sample.format.fields =
            field == 1 ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::OddFieldFirst;
        AddSamples(params, {sample});
        const auto run = [&] {
            VideoSurface* picture = film.get();
            return FrameMaker(bed.device).Process(picture, params, {.deinterlacing = DeintMode::Bob});
        };
        float lines = 192;  // lines of luma, then of chroma
        const auto look = [&](const RawProgram& got) {
            const std::vector<uint32_t> words = got.Constants(1);
            const auto at = [&](size_t argument) { return words.at(8 + 4 * argument); };  // after two images
            // Lines of the field, half a line of the frame, lines of the frame, the field, and the first
            // line.
            EXPECT_EQ(at(7), static_cast<uint32_t>(lines / 2));
            EXPECT_FLOAT_EQ(AsFloat(at(9)), 0.5f / lines);
            EXPECT_EQ(at(11), static_cast<uint32_t>(lines));
            EXPECT_EQ(at(12), field);
            EXPECT_EQ(at(13), 0u);
            lines /= 2;
        };
        EXPECT_EQ(bed.Watch(kCopyRectKernel, run, look),
                  (std::vector<uint32_t>{kCopyRectKernel, kCopyRectKernel}));
    }
}

/// A scaled video without graphics layers. One program has a fixed matrix for BT.709 and doesn't convert it;
/// the other one gets both matrices. Each program gets the number of its order of layers: its own number
/// minus 1203. For packed YUV targets, the first one is the program for RGB; there it gets 27 more, and
/// converts.
TEST(GpuProgramInputs, CompositionShaderDependsOnTheVideosColorMatrix) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeLowContrast(90, 150, 160, 96),
                       deep = bed.Make(160, 96, SurfaceFormat::P010), planes = bed.Target(),
                       pixels = bed.Make(320, 192, SurfaceFormat::AYUV8888);
    using enum ColorConversion;
    struct Case {
        VideoSurface& film;
        CscMatrix matrix;
        VideoSurface& target;
        uint32_t program;
        float number;  ///< of the order of layers, for the program
    };
    const Case kCases[] = {
        {*film, CscMatrix(Bt709ToRgb), *planes, kComposeVideoToNv12Shader, 52},
        {*film, CscMatrix(Bt601ToRgb), *planes, kConvertVideoToNv12Shader, 77},
        {*film, CscMatrix(Bt709ToRgb, {.brightness = 9}), *planes, kConvertVideoToNv12Shader, 77},
        {*deep, CscMatrix(Bt709ToRgb), *planes, kConvertVideoToNv12Shader, 77},
        {*film, CscMatrix(Bt709ToRgb), *pixels, kComposeVideoShader, 28},
        {*film, CscMatrix(Bt601ToRgb), *pixels, kConvertVideoToOtherShader, 78},
    };
    ShaderCompositor compositor(bed.device);
    for (const auto& [picture, matrix, target, program, number] : kCases) {
        const FrameLayer layer{.kind = FrameLayer::Kind::Video,
                               .surface = &picture,
                               .source = {0, 0, 160, 96},
                               .destination = {0, 0, 320, 192},
                               .matrix = matrix};
        ComposePlan plan;
        const auto draw = [&] {
            return compositor.Draw(plan.Make(std::array{layer}, {.target = target}, compositor));
        };
        EXPECT_EQ(
            bed.Watch(program, draw,
                      [&](const RawProgram& got) { EXPECT_EQ(AsFloat(got.Constants(0).at(4 * 9)), number); }),
            (std::vector<uint32_t>{program}));
    }
}

/// Layers are drawn from the lowest one up, to 4:2:0 or packed targets.
TEST(GpuProgramInputs, CompositionGetsNumberAlphaAndStepOfItsLayers) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.MakeLowContrast(90, 150), text = bed.Make(160, 96, SurfaceFormat::ARGB8888),
                       planes = bed.Target(), pixels = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    using enum FrameLayer::Kind;
    const auto layerOf = [&](FrameLayer::Kind kind, uint8_t alpha) {
        return FrameLayer{.kind = kind,
                          .surface = kind == Video      ? film.get()
                                     : kind == Graphics ? text.get()
                                                        : nullptr,
                          .source = {0, 0, kind == Graphics ? 80.0f : 320, kind == Graphics ? 48.0f : 192},
                          .destination = {0, 0, 320, 192},
                          .alpha = alpha,
                          .color = 0xFF336699,
                          .matrix = CscMatrix(ColorConversion::Bt709ToRgb)};
    };
    struct Case {
        std::vector<FrameLayer::Kind> layers;
        uint32_t program;
        float number;               ///< of the order of layers, for the program
        std::vector<float> alphas;  ///< of layers without a luma key
        float keyedAlpha;           ///< of a video above the lowest layer; 0: there is none
        std::vector<float> steps;   ///< for each picture: horizontal and vertical step
    };
    // The number of an order of layers is that of its program minus 1203. "Unbent" programs, which have no
    // gamma curve, share the number of those with one, whose own numbers are lower by 60. From the lowest
    // layer up, each layer has 51 / 255 more alpha.
    constexpr float kLow = 51.0f / 255, kHigh = 102.0f / 255, kThird = 153.0f / 255, kFourth = 204.0f / 255;
    // A step is the distance in the texture from one pixel of the target to the next. Videos are shown in
    // full, graphics layers only with half of their width and height.
    const Case kCases[] = {
        {{Video, Graphics},
         kComposeVideoUnder1ToNv12Shader,
         53,
         {kLow, kHigh},
         0,
         {1 / 320.0f, 1 / 192.0f, .5f / 320, .5f / 192}},
        {{Graphics, Video},
         kComposeVideoOverPlaneToNv12Shader,
         55,
         {kLow},
         kHigh,
         {.5f / 320, .5f / 192, 1 / 320.0f, 1 / 192.0f}},
        {{Color, Video}, kComposeVideoOverColorToNv12Shader, 56, {}, kHigh, {1 / 320.0f, 1 / 192.0f}},
        {{Color}, kComposeColorToNv12Shader, 57, {}, 0, {}},
        {{Color, Graphics}, kComposeColorUnder1ToNv12Shader, 58, {kHigh}, 0, {.5f / 320, .5f / 192}},
        {{Graphics}, kComposePlaneToNv12Shader, 59, {kLow}, 0, {.5f / 320, .5f / 192}},
        {{Graphics, Graphics},
         kComposePlaneUnder1ToNv12Shader,
         60,
         {kLow, kHigh},
         0,
         {.5f / 320, .5f / 192, .5f / 320, .5f / 192}},
        {{Video, Video, Graphics}, kComposeVideosUnder1UnbentShader, 6, {kLow, kThird}, kHigh, {}},
        {{Graphics, Video, Graphics, Graphics},
         kComposeVideoOverPlaneUnder2UnbentShader,
         11,
         {kLow, kThird, kFourth},
         kHigh,
         {}},
        {{Color, Graphics, Graphics, Graphics},
         kComposeColorUnder3Shader,
         20,
         {kHigh, kThird, kFourth},
         0,
         {}},
        {{Graphics, Graphics, Graphics, Graphics},
         kComposePlaneUnder3Shader,
         24,
         {kLow, kHigh, kThird, kFourth},
         0,
         {}}};
    ShaderCompositor compositor(bed.device);
    for (const auto& [kinds, program, number, alphas, keyedAlpha, steps] : kCases) {
        SCOPED_TRACE(program);
        std::vector<FrameLayer> layers;
        for (const FrameLayer::Kind kind : kinds)
            layers.push_back(layerOf(kind, static_cast<uint8_t>(51 * (layers.size() + 1))));
        layers[0].replaces = true;
        ComposePlan plan;
        const auto look = [&, number = number](const RawProgram& got) {
            const std::vector<uint32_t> words = got.Constants(0);
            // Constant 0 has the alphas, 1 the lowest colour, 2 the keyed video, 9 the number, and 13 and
            // later ones the steps.
            const auto at = [&](size_t constant, size_t lane) {
                return AsFloat(words.at(4 * constant + lane));
            };
            EXPECT_EQ(at(9, 0), number);
            for (size_t i = 0; i < alphas.size(); ++i) EXPECT_EQ(at(0, i), alphas[i]) << i;
            if (keyedAlpha != 0) {
                EXPECT_EQ(at(2, 0), 1);
                EXPECT_EQ(at(2, 3), keyedAlpha);
            }
            constexpr float kColor[] = {153 / 255.0f, 102 / 255.0f, 51 / 255.0f, 1};
            for (size_t i = 0; i < 4 && kinds[0] == Color; ++i) EXPECT_EQ(at(1, i), kColor[i]) << i;
            for (size_t i = 0; i < steps.size(); ++i) EXPECT_FLOAT_EQ(at(13 + i / 2, i % 2), steps[i]) << i;
        };
        VideoSurface& target = kinds.size() > 2 ? *pixels : *planes;
        const auto draw = [&] { return compositor.Draw(plan.Make(layers, {.target = target}, compositor)); };
        EXPECT_EQ(bed.Watch(program, draw, look), (std::vector<uint32_t>{program}));
    }
}

/// The program that updates the motion of a whole frame gets the map first, then the previous and the next
/// field.
TEST(GpuProgramInputs, FrameMotionMapIsUpdatedFromPreviousAndNextField) {
    DrawBed bed(sim::kChip120);
    const OwnedSurface last = bed.MakeLowContrast(90, 150), present = bed.MakeLowContrast(90, 150),
                       next = bed.MakeLowContrast(90, 150), frame = bed.Target(),
                       map = bed.Make(80, 192, SurfaceFormat::XRGB8888);
    const auto fieldOf = [](const OwnedSurface& film) {
        return film->GetPlane(PlaneRole::BottomField)->GetPlaneResource(0);
    };
    const DeintPlanes planes{.present = fieldOf(present),
                             .previous = fieldOf(last),
                             .next = fieldOf(next),
                             .newMap = map->MainPlane(),
                             .frame = frame->MainPlane()};
    EXPECT_EQ(bed.Watch(
                  kUpdateFrameMotionMapShader,
                  [&] {
                      return DrawDeintProgram(bed.device, DeintProgram::UpdateMotion, planes,
                                              {WholeRect(*planes.present)}, /*isOdd=*/true);
                  },
                  [&](const RawProgram& got) {
                      EXPECT_EQ(got.Image(0).at(0), AddressOf(*map));
                      EXPECT_EQ(got.Image(1).at(0), AddressOf(*planes.previous));
                      EXPECT_EQ(got.Image(2).at(0), AddressOf(*planes.next));
                      const std::vector<uint32_t> words = got.Constants(0);
                      // Thresholds for motion, as floats, each in all four lanes: 0.5, 10 / 255, 40 / 255 and
                      // 1 / 16320. Then the shift by half a line.
                      constexpr uint32_t kLevels[] = {0x3F000000, 0x3D20A0A4, 0x3E20A0B2, 0x3880807F};
                      for (size_t i = 0; i < 16; ++i) EXPECT_EQ(words.at(i), kLevels[i / 4]) << i;
                      EXPECT_EQ(AsFloat(words.at(16)), -0.5f / 96);
                      EXPECT_EQ(AsFloat(words.at(17)), 1);
                  }),
              (std::vector<uint32_t>{kUpdateFrameMotionMapShader}));
}

/// Motion maps may have the lines of a whole frame, while a field has half of them.
TEST(GpuProgramInputs, MotionMapsAreBoundWithTheLinesOfAField) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface last = bed.MakeLowContrast(90, 150), present = bed.MakeLowContrast(90, 150),
                       next = bed.MakeLowContrast(90, 150), frame = bed.Target(),
                       maps[] = {bed.Make(80, 192, SurfaceFormat::XRGB8888),
                                 bed.Make(80, 192, SurfaceFormat::XRGB8888),
                                 bed.Make(80, 192, SurfaceFormat::XRGB8888)};
    const auto fieldOf = [](const OwnedSurface& film, PlaneRole role = PlaneRole::TopField) {
        return film->GetPlane(role)->GetPlaneResource(0);
    };
    const DeintPlanes planes{.present = fieldOf(present),
                             .previous = fieldOf(last),
                             .next = fieldOf(next),
                             .maps = {maps[0]->MainPlane(), maps[1]->MainPlane()},
                             .newMap = maps[2]->MainPlane(),
                             .missing = fieldOf(frame, PlaneRole::BottomField),
                             .own = fieldOf(frame)};
    const auto draw = [&] {
        return DrawDeintProgram(bed.device, DeintProgram::Motion, planes, {WholeRect(*planes.present)},
                                /*isOdd=*/false);
    };
    EXPECT_EQ(bed.Watch(kDeintMotionShader, draw,
                        [](const RawProgram& got) {
                            for (uint32_t i = 0; i < 5; ++i)
                                // The height minus 1: 192 / 2 lines.
                                EXPECT_EQ(got.Image(i).at(2) >> 14 & 0x3FFF, 95u) << i;
                        }),
              (std::vector<uint32_t>{kDeintMotionShader}));
}

/// With this developer setting, pictures are downscaled exactly 2:1, by programs of their own for luma and
/// for the chroma that kernels scale.
TEST(GpuProgramInputs, ExactHalvingRunsOneThreadForEachTargetPixel) {
    TweakTool tool;
    tool.Set(/*adapter=*/0, "ScalerHalvesExactly", 1);
    for (const auto& [chip, program] :
         {std::pair{sim::kChip130, kHalvePlaneShader}, {sim::kChip143, kScaleChromaKernel}}) {
        DrawBed bed({.chip = chip, .settings = {{"TPActive", "1"}}});
        const OwnedSurface film = bed.MakeLowContrast(90, 150), half = bed.Target(160, 96);
        const SurfaceRect to = WholeRect(*half), from = WholeRect(*film);
        PolyphaseScaler scaler(bed.device);
        const bool isKernel = chip.family == sim::kChip143.family;
        const std::vector<uint32_t> programs = bed.Watch(
            program,
            [&] {
                return isKernel ? scaler.ScaleByKernel(*half, *film, to, from, /*plane=*/1)
                                : scaler.Scale(*half, *film, to, from, ScalerFilter::Taps44);
            },
            [&](const RawProgram& got) {
                // 10 x 24 groups of 16 x 4 threads cover 160 x 96 pixels.
                EXPECT_EQ(got.Threads(), (std::array<uint32_t, 3>{16, 4, 1}));
                EXPECT_EQ(got.Groups(), (std::array<uint32_t, 3>{10, 24, 1}));
                if (isKernel) return;
                EXPECT_EQ(got.Image(0).at(0), AddressOf(*film));
                EXPECT_EQ(got.Written(0).at(0), AddressOf(*half));
                const std::vector<uint32_t> words = got.Constants(1);
                EXPECT_EQ(words.at(0), 160u);  // size of the target
                EXPECT_EQ(words.at(1), 96u);
            });
        EXPECT_EQ(programs.at(0), program);
    }
}

/// Kernels for tone mapping convert to CIE XYZ themselves, so they get only the matrix from there to the
/// display.
TEST(GpuProgramInputs, ToneMappingGetsTheMatrixFromXyzToTheDisplay) {
    DrawBed bed(sim::kChip141);
    const OwnedSurface film = bed.Make(320, 192, SurfaceFormat::P010),
                       deep = bed.Make(320, 192, SurfaceFormat::RGB2101010);
    HdrCombinedFilter filter(bed.device);
    constexpr PictureColors kPq{PictureColors::Matrix::Bt2020, true, programs::TransferFunction::Pq};
    const HdrConversion conversion{.target = deep.get(),
                                   .source = film.get(),
                                   .to = WholeRect(*deep),
                                   .from = WholeRect(*film),
                                   .sourceColors = kPq,
                                   .targetColors = {PictureColors::Matrix::Bt709},
                                   .stream = {PrimariesOf(Gamut::Bt2020), {0, 1000}},
                                   .display = {PrimariesOf(Gamut::Bt709), {0, 200}},
                                   .fitsColors = true,
                                   .keepsTones = false};
    EXPECT_EQ(bed.Watch(
                  kHdrToRgbByTablesKernel, [&] { return filter.Run(conversion); },
                  [](const RawProgram& got) {
                      constexpr float kToBt709[] = {3.24096632f,   -1.53737891f,  -0.498611718f, 0,
                                                    -0.969242036f, 1.87596524f,   0.0415557697f, 0,
                                                    0.0556295663f, -0.203976944f, 1.05697167f,   0};
                      const std::vector<uint32_t> rows = got.Constants(4);
                      for (size_t i = 0; i < std::size(kToBt709); ++i)
                          EXPECT_NEAR(AsFloat(rows.at(i)), kToBt709[i], 1e-4f) << i;
                      // Control bits: 0 to 2 are the target's transfer function (1: SDR), 7 is ten bits.
                      EXPECT_EQ(got.Constants(1).at(132) & 0x87, 0x81u);
                  }),
              (std::vector<uint32_t>{kHdrToRgbByTablesKernel}));
}

/// Kernels for tone mapping get the range of a video either by a control bit or by the matrix, never by both.
TEST(GpuProgramInputs, ToneMappingGetsTheVideosRangeByFlagOrMatrixNotBoth) {
    DrawBed bed(sim::kChip146);
    const OwnedSurface film = bed.Make(320, 192, SurfaceFormat::P010);
    using enum SurfaceFormat;
    using programs::TransferFunction;
    constexpr PictureColors kPq{PictureColors::Matrix::Bt2020, true, TransferFunction::Pq},
        kPlain{PictureColors::Matrix::Bt709}, kStudio{PictureColors::Matrix::Bt709, true};
    struct Case {
        PictureColors film, shown;
        SurfaceFormat format;
        uint32_t kernel;
        size_t control;  ///< index among the 32-bit values of the arguments
        uint32_t bits;
        std::array<float, 3> red;  ///< the first row of the matrix
    };
    // How much luma, U and V add to red: full-range BT.2020, and studio-range BT.709, stretched to full
    // range.
    constexpr std::array<float, 3> kFullWide{1, 0, 1.4746f};
    constexpr float kWhite = 65280.0f / 65535;  // white of an eight-bit format in 16 bits
    constexpr std::array<float, 3> kStudioToFull{1.1643835f / kWhite, 0, 1.7929994f / kWhite};
    // Control bits: 0 to 2 are the transfer function of the target, 5 and 6 that of the video, 7 is ten bits,
    // 8 another gamut (only for YUV and ten-bit targets), 9 eight bits, 10 and 11 are the ranges of video and
    // target.
    const Case kCases[] = {
        {kPq, kPlain, XRGB8888, kHdrToRgbByTablesKernel, 132, 0x421, kFullWide},
        {kPq, {.curve = TransferFunction::Pq}, ARGB8888, kHdrToRgbByTablesKernel, 132, 0x421, kFullWide},
        {kPq, kPlain, RGB2101010, kHdrToRgbByTablesKernel, 132, 0x5A1, kFullWide},
        {kPq,
         {.curve = TransferFunction::Linear},
         R16G16B16A16F,
         kHdrToRgbByTablesKernel,
         132,
         0x422,
         kFullWide},
        {kPlain, kPlain, RGB2101010, kHdrToRgbByTablesKernel, 132, 0x081, kStudioToFull},
        {kPq, kStudio, NV12, kHdrToYuvByTablesKernel, 152, 0xF20, kFullWide},
        {kPq, kPq, P010, kHdrToYuvByTablesKernel, 152, 0xC20, kFullWide}};
    HdrCombinedFilter filter(bed.device);
    for (const auto& [had, shown, format, kernel, control, bits, red] : kCases) {
        SCOPED_TRACE(testing::Message() << kernel << " to " << uint32_t(format) << ", bits " << bits);
        const OwnedSurface target = bed.Make(320, 192, format);
        const HdrConversion conversion{.target = target.get(),
                                       .source = film.get(),
                                       .to = WholeRect(*target),
                                       .from = WholeRect(*film),
                                       .sourceColors = had,
                                       .targetColors = shown,
                                       .stream = {PrimariesOf(Gamut::Bt2020), {0, 1000}},
                                       .display = {PrimariesOf(Gamut::Bt709), {0, 200}},
                                       .keepsTones = false};
        const auto look = [&, control = control, bits = bits, red = red](const RawProgram& got) {
            EXPECT_EQ(got.Constants(1).at(control), bits);
            const std::vector<uint32_t> rows = got.Constants(3);
            for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(AsFloat(rows.at(i)), red[i], 0.001f) << i;
        };
        EXPECT_EQ(bed.Watch(
                      kernel, [&] { return filter.Run(conversion); }, look),
                  (std::vector<uint32_t>{kernel}));
    }
}

/// Kernels that tone-map RGB to YUV targets scale it as full-range YUV of BT.2020.
TEST(GpuProgramInputs, ToneMappedRgbIsScaledAsBt2020Yuv) {
    DrawBed bed(sim::kChip146);
    using programs::TransferFunction;
    // Rows of matrices: from full-range YUV of BT.2020 to RGB and back, and from BT.709 to BT.2020.
    constexpr float kToRgb[] = {1, 0, 1.4746f, -0.7402f},
                    kToYuv[] = {0.2627f, 0.678f, 0.0593f, 0, -0.1396f, -0.3604f, 0.5f, 0.5f},
                    kToWide[] = {0.6274f, 0.0691f, 0.0164f, 0, 0.3293f, 0.9195f, 0.088f, 0};
    struct Case {
        SurfaceFormat format;
        TransferFunction curve;
        uint32_t kernel;
    };
    for (const auto& [format, curve, kernel] :
         {Case{SurfaceFormat::R16G16B16A16F, TransferFunction::Linear, kHdrLightToYuvByTablesKernel},
          {SurfaceFormat::RGB2101010, TransferFunction::Pq, kHdrTenBitsToYuvByTablesKernel}}) {
        const OwnedSurface picture = bed.Make(320, 192, format), target = bed.Target();
        HdrCombinedFilter filter(bed.device);
        const HdrConversion conversion{.target = target.get(),
                                       .source = picture.get(),
                                       .to = WholeRect(*target),
                                       .from = WholeRect(*picture),
                                       .sourceColors = {.curve = curve},
                                       .targetColors = {PictureColors::Matrix::Bt709, true},
                                       .stream = {PrimariesOf(Gamut::Bt709), {0, 1000}},
                                       .display = {PrimariesOf(Gamut::Bt709), {0, 200}}};
        EXPECT_EQ(bed.Watch(
                      kernel, [&] { return filter.Run(conversion); },
                      [&, kernel = kernel](const RawProgram& got) {
                          const std::vector<uint32_t> toRgb = got.Constants(2), toYuv = got.Constants(8);
                          for (size_t i = 0; i < std::size(kToRgb); ++i)
                              EXPECT_NEAR(AsFloat(toRgb.at(i)), kToRgb[i], 1e-4f) << i;
                          for (size_t i = 0; i < std::size(kToYuv); ++i)
                              EXPECT_NEAR(AsFloat(toYuv.at(i)), kToYuv[i], 1e-4f) << i;
                          if (kernel != kHdrLightToYuvByTablesKernel)
                              return;  // the other kernel gets the colour space
                          const std::vector<uint32_t> toWide = got.Constants(9);
                          for (size_t i = 0; i < std::size(kToWide); ++i)
                              EXPECT_NEAR(AsFloat(toWide.at(i)), kToWide[i], 2e-3f) << i;
                      }),
                  (std::vector<uint32_t>{kernel}));
    }
}

}  // namespace
}  // namespace mmd::sent_pictures_test
