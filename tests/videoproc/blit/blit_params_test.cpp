#include "videoproc/features/blit_params.h"

#include <vector>

#include "videoproc/blit/stream_description.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::blit_params_test {
namespace {

using enum HostSampleFormat;

/// What a player passes, and what must be shown. `deinterlacer` is a number of `DeintMode`: 0 for none, 1 for
/// bob, 2 for the last field, 5 for five fields.
struct Case {
    const char* name;
    std::vector<HostSampleFormat> fields;  ///< each picture has a duration of 400
    int64_t time;
    size_t current;  ///< index of the picture that is due
    uint32_t deinterlacer;
    bool showsOddField;        ///< whether its lower field is due
    bool changesSize = false;  ///< at the newest picture
    int64_t step = 400;        ///< from one picture to the next
    int64_t begin = 0;         ///< time of the first picture
};

/// Players pass several pictures and the time of the frame. From these, the library chooses the picture that
/// is due, its field, and a deinterlacer that can do with the other pictures.
TEST(PictureSelection, ChoosesPictureFieldAndDeinterlacerByTime) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12),
                       small = bed.Make(32, 32, SurfaceFormat::NV12);
    // Five fields need an interlaced picture before and after the one that is due; the first picture takes
    // the next one for both. With the one before alone, the last field helps, and without neighbours only bob
    // is possible. Without times, the last picture is due, but the middle one of three interlaced ones, which
    // then has both neighbours.
    const Case cases[] = {
        {"the middle one of three pictures",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         400,
         1,
         5,
         false},
        {"half a picture later, its second field",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         600,
         1,
         5,
         true},
        {"the odd field first", {OddFieldFirst, OddFieldFirst, OddFieldFirst}, 400, 1, 5, true},
        {"the first picture, alone", {EvenFieldFirst}, 0, 0, 1, false},
        {"the first of several", {EvenFieldFirst, EvenFieldFirst}, 0, 0, 5, false},
        {"the last one without times", {EvenFieldFirst, EvenFieldFirst}, 0, 1, 2, false, false, 0},
        {"a seek to shortly before the first picture", {Progressive, Progressive}, -100, 0, 0, false},
        {"pictures that say nothing of their end", {Progressive, Progressive}, -200, 1, 0, false, false, 100},
        {"a progressive picture follows", {EvenFieldFirst, EvenFieldFirst, Progressive}, 400, 1, 2, false},
        {"progressive pictures after an interlaced one",
         {EvenFieldFirst, Progressive, Progressive},
         800,
         2,
         0,
         false},
        {"an interlaced picture after progressive ones",
         {Progressive, Progressive, EvenFieldFirst},
         800,
         2,
         1,
         false},
        {"the last picture, without the next one",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         800,
         2,
         2,
         false},
        {"interlaced pictures without times",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         0,
         1,
         5,
         false,
         false,
         0},
        {"a time long after the last picture",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         4000,
         2,
         2,
         true},
        {"the next picture is late", {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst}, 1190, 2, 2, true},
        {"progressive pictures without times",
         {Progressive, Progressive, Progressive},
         0,
         2,
         0,
         false,
         false,
         0},
        {"times that count from 1601",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         400,
         1,
         5,
         false,
         false,
         400,
         134'000'000'000'000'000},
        {"the first picture of a video with another size",
         {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         800,
         2,
         1,
         false,
         true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<BlitSample> samples;
        for (const HostSampleFormat fields : c.fields) {
            const auto start = c.begin + static_cast<int64_t>(samples.size()) * c.step;
            samples.push_back({.start = start, .end = start + 400, .surface = surface.get()});
            samples.back().format.fields = fields;
        }
        if (c.changesSize) samples.back().surface = small.get();
        BlitParams params{.time = c.begin + c.time, .wantedDeinterlacer = DeintMode::FiveFields};
        AddSamples(params, samples);
        EXPECT_EQ(params.current, c.current);
        EXPECT_EQ(static_cast<uint32_t>(params.deinterlacer), c.deinterlacer);
        EXPECT_EQ(params.showsOddField, c.showsOddField);
    }
}

TEST(SampleFormat, DecodesRangeAndMatrixFromTheHostsFormatWord) {
    constexpr RgbRange kRanges[] = {{}, RgbRange::Full, RgbRange::Studio, {}, {}, {}, {}, {}};
    constexpr TransferMatrix kMatrices[] = {{}, TransferMatrix::Bt709, TransferMatrix::Bt601, {}, {}, {}, {},
                                            {}};
    constexpr uint32_t kProgressive = 2, kRangeShift = 12, kMatrixShift = 15;
    for (uint32_t code = 0; code < 8; ++code) {
        const PictureFormat format(kProgressive | code << kRangeShift | (7 - code) << kMatrixShift);
        EXPECT_EQ(format.fields, Progressive);
        EXPECT_EQ(format.range, kRanges[code]) << code;
        EXPECT_EQ(format.matrix, kMatrices[7 - code]) << 7 - code;
    }
}

/// Videos of 29.97 pictures a second on 60 Hz displays. The players have the next picture only when it's due.
/// Their times count from the beginning of the video, from the start of the computer, or from the year 1601.
TEST(FieldSelection, ShowsEveryFieldInOrderOn60HzDisplays) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12);
    constexpr int64_t kPicture = 333'667, kFrames = 3000;  // a picture's duration, in units of 100 ns
    for (const int64_t clock : {int64_t{0}, int64_t{86'400'000'000}, int64_t{134'000'000'000'000'000}})
        for (const HostSampleFormat fields : {EvenFieldFirst, OddFieldFirst}) {
            FieldWatch watch;
            int64_t last = 0, repeated = 0;
            for (int64_t frame = 0; frame < kFrames; ++frame) {
                const int64_t time = frame * 1'000'000 / 6, present = time / kPicture;
                BlitParams params{.time = clock + time, .wantedDeinterlacer = DeintMode::Bob};
                BlitSample sample{.start = clock + present * kPicture,
                                  .end = clock + (present + 1) * kPicture,
                                  .surface = surface.get()};
                sample.format.fields = fields;
                AddSamples(params, {sample});
                watch.ChooseField(params);
                // The number of the field that is shown, counted from the beginning of the video.
                const int64_t field = 2 * present + (params.showsOddField == (fields == EvenFieldFirst));
                ASSERT_LE(field - last, 1) << "frame " << frame;
                ASSERT_GE(field, last) << "frame " << frame;
                repeated += frame != 0 && field == last;
                last = field;
            }
            // 3000 frames have time for three more fields than there are.
            EXPECT_LE(repeated, 3);
        }
}

TEST(StreamDescription, LimitsHugeSourceRectanglesToThePicture) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12);
    constexpr float kEnd = 0x80000000;
    BlitParams params;
    AddSamples(params, {{.surface = surface.get(), .source = {-kEnd, -kEnd, kEnd, kEnd}}});
    const PictureDescription main = DescribeStreams(params, *surface).main;
    EXPECT_EQ(main.width, 64u);
    EXPECT_EQ(main.height, 32u);
}

}  // namespace
}  // namespace mmd::blit_params_test
