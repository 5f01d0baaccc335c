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

namespace mmd::sent_pictures_test {
namespace {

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
uint32_t PlaceOf(const HwSurface& plane) { return static_cast<uint32_t>(plane.GetGpuAddress() >> 8); }
uint32_t PlaceOf(VideoSurface& picture, size_t plane = 0) { return PlaceOf(*FindPlane(picture, plane)); }

/// In YV12, the V plane comes before the U plane.
TEST(SentPictures, HaveChromaPlanesAsTheyLieInMemory) {
    constexpr uint32_t kTargets = 0xA318, kNextTarget = 15;
    DrawBed bed(sim::kChip130);
    const OwnedSurface planes = bed.Make(320, 192, SurfaceFormat::YV12),
                       rgb = bed.Make(320, 192, SurfaceFormat::ARGB8888), pairs = bed.Target();
    const SurfaceRect all = WholeRect(*rgb);
    const auto toRgb = bed.Watch(
        1061, [&] { return ConvertToRgb(*rgb, *planes, all, all); },
        [&](const RawProgram& got) {
            for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(got.Image(i).at(0), PlaceOf(*planes, i)) << i;
        });
    EXPECT_EQ(toRgb, (std::vector<uint32_t>{1061}));
    FormatConverter converter(bed.device);
    const auto toPlanes = bed.Watch(
        1050, [&] { return converter.Convert(*planes, *pairs, all, all); },
        [&](const RawProgram& got) {
            for (uint32_t i = 0; i < 2; ++i)
                EXPECT_EQ(got.Register(kTargets + i * kNextTarget), PlaceOf(*planes, 1 + i)) << i;
        });
    EXPECT_EQ(toPlanes.back(), 1050u);
}

/// Where a program reads with a filter, texture coordinates start in the centre of the first texel. For
/// planar pictures they always start at its corner.
TEST(SentPictures, BeginWhereTheirProgramsExpectIt) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface rgb = bed.Make(320, 192, SurfaceFormat::ARGB8888);
    const SurfaceRect all = WholeRect(*rgb), part{0, 0, 160, 96};
    struct Case {
        SurfaceFormat format;
        uint32_t program;
        SurfaceRect from;
        std::array<float, 4> corners;  ///< left, top, right, bottom
        uint32_t filter;
    };
    constexpr float kX = 0.5f / 320, kY = 0.5f / 192;
    for (const auto& [format, program, from, corners, filter] :
         {Case{SurfaceFormat::YV12, 1061, all, {0, 0, 1, 1}, 0},
          {SurfaceFormat::YV12, 1061, part, {0, 0, 1, 1}, 1},
          {SurfaceFormat::YUY2, 1039, all, {kX, kY, 1 + kX, 1 + kY}, 1},
          {SurfaceFormat::UYVY, 1039, all, {kX, kY, 1 + kX, 1 + kY}, 1}}) {
        const OwnedSurface film = bed.Make(320, 192, format);
        const auto numbers = bed.Watch(
            program, [&, from = from] { return ConvertToRgb(*rgb, *film, all, from); },
            [&, corners = corners, filter = filter](const RawProgram& got) {
                const std::vector<uint32_t> words = got.CornerConstants();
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
TEST(SentPictures, AreReadByTheSamplerWhereYv12BecomesPixels) {
    DrawBed bed(sim::kChip120);
    const OwnedSurface planes = bed.Make(160, 96, SurfaceFormat::YV12),
                       pixels = bed.Make(320, 192, SurfaceFormat::AYUV8888);
    FormatConverter converter(bed.device);
    EXPECT_EQ(
        bed.Watch(
            1043, [&] { return converter.Convert(*pixels, *planes, WholeRect(*pixels), WholeRect(*planes)); },
            [](const RawProgram& got) { EXPECT_EQ(got.Sampler(0).at(2) >> 20 & 3, 1u); }),
        (std::vector<uint32_t>{1043}));
}

/// In UYVY, luma is the second and the fourth component. It must stay at its pixel.
TEST(SentPictures, AreAdjustedByTheOrderOfTheirBytes) {
    DrawBed bed(sim::kChip130);
    const ColorControls brighter{.brightness = 51};
    using Rows = std::array<std::array<float, 4>, 3>;
    for (const auto& [format, rows] :
         {std::pair{SurfaceFormat::YUY2, Rows{{{1, 1, 1, 1}, {0.2f, 0, 0.2f, 0}, {}}}},
          {SurfaceFormat::UYVY, Rows{{{1, 1, 1, 1}, {0, 0.2f, 0, 0.2f}, {}}}}}) {
        const OwnedSurface film = bed.Make(320, 192, format), target = bed.Make(320, 192, format);
        const SurfaceRect all = WholeRect(*film);
        bed.Watch(
            1038, [&] { return AdjustColors(*target, *film, all, all, brighter); },
            [&, rows = rows](const RawProgram& got) {
                const std::vector<uint32_t> words = got.Constants(0);
                for (size_t i = 0; i < 12; ++i)
                    EXPECT_NEAR(AsFloat(words.at(i)), rows[i / 4][i % 4], 1e-6f) << i;
            });
    }
}

TEST(SentPictures, BeginWithTheRightViewWhereBothMeetInTurns) {
    DrawBed bed(sim::kChip130);
    const auto make = [&] { return bed.Make(320, 192, SurfaceFormat::XRGB8888); };
    const OwnedSurface left = make(), right = make(), target = make();
    const StereoPicture picture{*target, *left, *right, {0, 0, 300, 190}, {}, {4, 2}};
    const auto order = [&](VideoSurface& first, VideoSurface& second, float way) {
        return [&, way](const RawProgram& got) {
            EXPECT_EQ(got.Image(0).at(0), PlaceOf(first));
            EXPECT_EQ(got.Image(1).at(0), PlaceOf(second));
            EXPECT_EQ(AsFloat(got.CornerConstants().at(16)), way);
        };
    };
    EXPECT_EQ(bed.Watch(
                  1068, [&] { return InterleaveViews(picture, ViewLayout::Rows); },
                  order(*right, *left, -4.0f / 320)),
              (std::vector<uint32_t>{1068}));
    EXPECT_EQ(bed.Watch(
                  1069, [&] { return MakeAnaglyph(picture); }, order(*left, *right, 4.0f / 320)),
              (std::vector<uint32_t>{1069}));
}

/// Copies without scaling start at the corner of the first texel.
TEST(SentPictures, BeginAtTheirCornerWhereNothingIsFiltered) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface from = bed.Dull(90, 150), to = bed.Target();
    const SurfaceRect all = WholeRect(*from);
    EXPECT_EQ(bed.Watch(
                  1021, [&] { return ScalePlane(*to->MainPlane(), *from->MainPlane(), all, all); },
                  [](const RawProgram& got) {
                      const std::vector<uint32_t> corners = got.CornerConstants();
                      EXPECT_EQ(AsFloat(corners.at(2)), 0);
                      EXPECT_EQ(AsFloat(corners.at(3)), 0);
                      EXPECT_EQ(AsFloat(corners.at(10)), 1);
                  }),
              (std::vector<uint32_t>{1021}));
}

/// If a frame is made of a single field, its lines must stay in place.
TEST(SentPictures, BeginWhereTheFieldDoesInItsFrame) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.Dull(90, 150), frame = bed.Target();
    for (const bool isOdd : {false, true}) {
        const HwSurface& field =
            *film->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField)->GetPlaneResource(0);
        const DeintPlanes planes{.present = &field, .frame = frame->MainPlane()};
        EXPECT_EQ(bed.Watch(
                      1021,
                      [&] {
                          return DrawDeintProgram(bed.device, DeintProgram::Bob, planes, {WholeRect(field)},
                                                  isOdd);
                      },
                      [&](const RawProgram& got) {
                          const std::vector<uint32_t> corners = got.CornerConstants();
                          EXPECT_EQ(AsFloat(corners.at(2)), 0.5f / 80);
                          EXPECT_EQ(AsFloat(corners.at(3)), (isOdd ? 0.25f : 0.75f) / 96);
                          EXPECT_EQ(AsFloat(corners.at(11)), (isOdd ? 96.25f : 96.75f) / 96);
                      }),
                  (std::vector<uint32_t>{1021}));
    }
}

/// Kernels get the field as an argument.
TEST(SentPictures, AreNamedAsFieldsToKernels) {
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
            EXPECT_EQ(at(7), static_cast<uint32_t>(lines / 2));
            EXPECT_FLOAT_EQ(AsFloat(at(9)), 0.5f / lines);
            EXPECT_EQ(at(11), static_cast<uint32_t>(lines));
            EXPECT_EQ(at(12), field);
            EXPECT_EQ(at(13), 0u);
            lines /= 2;
        };
        EXPECT_EQ(bed.Watch(61, run, look), (std::vector<uint32_t>{61, 61}));
    }
}

/// A scaled video without graphics layers. One program has a fixed matrix for BT.709 and doesn't convert it;
/// the other one gets both matrices. For packed targets, the first one is the program for RGB, which has a
/// number for the conversion.
TEST(SentPictures, KeepTheColorsOfTheirTarget) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.Dull(90, 150, 160, 96), deep = bed.Make(160, 96, SurfaceFormat::P010),
                       planes = bed.Target(), pixels = bed.Make(320, 192, SurfaceFormat::AYUV8888);
    using enum ColorConversion;
    struct Case {
        VideoSurface& film;
        CscMatrix matrix;
        VideoSurface& target;
        uint32_t program;
        float number;
    };
    const Case kCases[] = {
        {*film, CscMatrix(Bt709ToRgb), *planes, 1255, 52},
        {*film, CscMatrix(Bt601ToRgb), *planes, 1280, 77},
        {*film, CscMatrix(Bt709ToRgb, {.brightness = 9}), *planes, 1280, 77},
        {*deep, CscMatrix(Bt709ToRgb), *planes, 1280, 77},
        {*film, CscMatrix(Bt709ToRgb), *pixels, 1204, 28},
        {*film, CscMatrix(Bt601ToRgb), *pixels, 1281, 78},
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
TEST(SentPictures, LieOverEachOtherByTheirNumber) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface film = bed.Dull(90, 150), text = bed.Make(160, 96, SurfaceFormat::ARGB8888),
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
        float number;  ///< the number that the program gets
        std::vector<float> alphas;
        float keyedAlpha;
        std::vector<float> steps;  ///< for each picture: horizontal and vertical step
    };
    constexpr float kLow = 51.0f / 255, kHigh = 102.0f / 255, kThird = 153.0f / 255, kFourth = 204.0f / 255;
    const Case kCases[] = {
        {{Video, Graphics}, 1256, 53, {kLow, kHigh}, 0, {1 / 320.0f, 1 / 192.0f, .5f / 320, .5f / 192}},
        {{Graphics, Video}, 1258, 55, {kLow}, kHigh, {.5f / 320, .5f / 192, 1 / 320.0f, 1 / 192.0f}},
        {{Color, Video}, 1259, 56, {}, kHigh, {1 / 320.0f, 1 / 192.0f}},
        {{Color}, 1260, 57, {}, 0, {}},
        {{Color, Graphics}, 1261, 58, {kHigh}, 0, {.5f / 320, .5f / 192}},
        {{Graphics}, 1262, 59, {kLow}, 0, {.5f / 320, .5f / 192}},
        {{Graphics, Graphics}, 1263, 60, {kLow, kHigh}, 0, {.5f / 320, .5f / 192, .5f / 320, .5f / 192}},
        {{Video, Video, Graphics}, 1269, 6, {kLow, kThird}, kHigh, {}},
        {{Graphics, Video, Graphics, Graphics}, 1274, 11, {kLow, kThird, kFourth}, kHigh, {}},
        {{Color, Graphics, Graphics, Graphics}, 1223, 20, {kHigh, kThird, kFourth}, 0, {}},
        {{Graphics, Graphics, Graphics, Graphics}, 1227, 24, {kLow, kHigh, kThird, kFourth}, 0, {}}};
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
TEST(SentPictures, TellWhatMovedInAFrame) {
    DrawBed bed(sim::kChip120);
    const OwnedSurface last = bed.Dull(90, 150), present = bed.Dull(90, 150), next = bed.Dull(90, 150),
                       frame = bed.Target(), map = bed.Make(80, 192, SurfaceFormat::XRGB8888);
    const auto fieldOf = [](const OwnedSurface& film) {
        return film->GetPlane(PlaneRole::BottomField)->GetPlaneResource(0);
    };
    const DeintPlanes planes{.present = fieldOf(present),
                             .previous = fieldOf(last),
                             .next = fieldOf(next),
                             .newMap = map->MainPlane(),
                             .frame = frame->MainPlane()};
    EXPECT_EQ(bed.Watch(
                  1071,
                  [&] {
                      return DrawDeintProgram(bed.device, DeintProgram::UpdateMotion, planes,
                                              {WholeRect(*planes.present)}, true);
                  },
                  [&](const RawProgram& got) {
                      EXPECT_EQ(got.Image(0).at(0), PlaceOf(*map));
                      EXPECT_EQ(got.Image(1).at(0), PlaceOf(*planes.previous));
                      EXPECT_EQ(got.Image(2).at(0), PlaceOf(*planes.next));
                      const std::vector<uint32_t> words = got.Constants(0);
                      constexpr uint32_t kLevels[] = {0x3F000000, 0x3D20A0A4, 0x3E20A0B2, 0x3880807F};
                      for (size_t i = 0; i < 16; ++i) EXPECT_EQ(words.at(i), kLevels[i / 4]) << i;
                      EXPECT_EQ(AsFloat(words.at(16)), -0.5f / 96);
                      EXPECT_EQ(AsFloat(words.at(17)), 1);
                  }),
              (std::vector<uint32_t>{1071}));
}

/// Motion maps may have the lines of a whole frame, while a field has half of them.
TEST(SentPictures, HaveAsManyLinesAsTheirField) {
    DrawBed bed(sim::kChip130);
    const OwnedSurface last = bed.Dull(90, 150), present = bed.Dull(90, 150), next = bed.Dull(90, 150),
                       frame = bed.Target(),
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
                                false);
    };
    EXPECT_EQ(bed.Watch(1001, draw,
                        [](const RawProgram& got) {
                            for (uint32_t i = 0; i < 5; ++i)
                                EXPECT_EQ(got.Image(i).at(2) >> 14 & 0x3FFF, 95u) << i;
                        }),
              (std::vector<uint32_t>{1001}));
}

/// With this developer setting, pictures are downscaled exactly 2:1, by programs of their own for luma and
/// for the chroma that kernels scale.
TEST(SentPictures, AreHalvedPixelByPixel) {
    TweakTool tool;
    tool.Set(0, "ScalerHalvesExactly", 1);
    for (const auto& [chip, program] : {std::pair{sim::kChip130, 1188u}, {sim::kChip143, 165u}}) {
        DrawBed bed({.chip = chip, .settings = {{"TPActive", "1"}}});
        const OwnedSurface film = bed.Dull(90, 150), half = bed.Target(160, 96);
        const SurfaceRect to = WholeRect(*half), from = WholeRect(*film);
        PolyphaseScaler scaler(bed.device);
        const bool isKernel = chip.family == sim::kChip143.family;
        const std::vector<uint32_t> programs = bed.Watch(
            program,
            [&] {
                return isKernel ? scaler.ScaleByKernel(*half, *film, to, from, 1)
                                : scaler.Scale(*half, *film, to, from, ScalerFilter::Taps44);
            },
            [&](const RawProgram& got) {
                EXPECT_EQ(got.Threads(), (std::array<uint32_t, 3>{16, 4, 1}));
                EXPECT_EQ(got.Groups(), (std::array<uint32_t, 3>{10, 24, 1}));
                if (isKernel) return;
                EXPECT_EQ(got.Image(0).at(0), PlaceOf(*film));
                EXPECT_EQ(got.Written(0).at(0), PlaceOf(*half));
                const std::vector<uint32_t> words = got.Constants(1);
                EXPECT_EQ(words.at(0), 160u);
                EXPECT_EQ(words.at(1), 96u);
            });
        EXPECT_EQ(programs.at(0), program);
    }
}

/// Kernels for tone mapping convert to CIE XYZ themselves, so they get only the matrix from there to the
/// display.
TEST(SentPictures, ComeToTheDisplayFromXyz) {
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
                  148, [&] { return filter.Run(conversion); },
                  [](const RawProgram& got) {
                      constexpr float kToBt709[] = {3.24096632f,   -1.53737891f,  -0.498611718f, 0,
                                                    -0.969242036f, 1.87596524f,   0.0415557697f, 0,
                                                    0.0556295663f, -0.203976944f, 1.05697167f,   0};
                      const std::vector<uint32_t> rows = got.Constants(4);
                      for (size_t i = 0; i < std::size(kToBt709); ++i)
                          EXPECT_NEAR(AsFloat(rows.at(i)), kToBt709[i], 1e-4f) << i;
                      // The control bits for an SDR display, in ten bits.
                      EXPECT_EQ(got.Constants(1).at(132) & 0x87, 0x81u);
                  }),
              (std::vector<uint32_t>{148}));
}

/// Kernels for tone mapping get the range of a video either by a control bit or by the matrix, never by both.
TEST(SentPictures, TellTheRangeOfTheirCodesOnce) {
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
    constexpr std::array<float, 3> kFullWide{1, 0, 1.4746f};
    constexpr float kWhite = 65280.0f / 65535;  // white of an eight-bit format in 16 bits
    constexpr std::array<float, 3> kStudioToFull{1.1643835f / kWhite, 0, 1.7929994f / kWhite};
    // Control bits: 0 to 2 are the transfer function of the target, 5 and 6 that of the video, 7 is ten bits,
    // 8 another gamut, 9 eight bits, 10 and 11 are the ranges of video and target.
    const Case kCases[] = {
        {kPq, kPlain, XRGB8888, 148, 132, 0x421, kFullWide},
        {kPq, {.curve = TransferFunction::Pq}, ARGB8888, 148, 132, 0x421, kFullWide},
        {kPq, kPlain, RGB2101010, 148, 132, 0x5A1, kFullWide},
        {kPq, {.curve = TransferFunction::Linear}, R16G16B16A16F, 148, 132, 0x422, kFullWide},
        {kPlain, kPlain, RGB2101010, 148, 132, 0x081, kStudioToFull},
        {kPq, kStudio, NV12, 149, 152, 0xF20, kFullWide},
        {kPq, kPq, P010, 149, 152, 0xC20, kFullWide}};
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
TEST(SentPictures, AreScaledAsWideYuvWhereTheyAreRgb) {
    DrawBed bed(sim::kChip146);
    using programs::TransferFunction;
    constexpr float kToRgb[] = {1, 0, 1.4746f, -0.7402f},
                    kToYuv[] = {0.2627f, 0.678f, 0.0593f, 0, -0.1396f, -0.3604f, 0.5f, 0.5f},
                    kToWide[] = {0.6274f, 0.0691f, 0.0164f, 0, 0.3293f, 0.9195f, 0.088f, 0};
    struct Case {
        SurfaceFormat format;
        TransferFunction curve;
        uint32_t kernel;
    };
    for (const auto& [format, curve, kernel] :
         {Case{SurfaceFormat::R16G16B16A16F, TransferFunction::Linear, 150},
          {SurfaceFormat::RGB2101010, TransferFunction::Pq, 151}}) {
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
                          if (kernel != 150) return;  // the other kernel gets the colour space
                          const std::vector<uint32_t> toWide = got.Constants(9);
                          for (size_t i = 0; i < std::size(kToWide); ++i)
                              EXPECT_NEAR(AsFloat(toWide.at(i)), kToWide[i], 2e-3f) << i;
                      }),
                  (std::vector<uint32_t>{kernel}));
    }
}

}  // namespace
}  // namespace mmd::sent_pictures_test
