#include "videoproc/features/blit_params.h"

#include <vector>

#include "videoproc/blit/stream_description.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::blit_params_test {
namespace {

using enum HostSampleFormat;

/// What a player passes, and what must be shown.
struct Case {
    const char* name;
    std::vector<HostSampleFormat> fields;  ///< each picture has a duration of 400
    int64_t time;                          ///< of the frame
    size_t current;                        ///< expected: index of the picture that is due
    DeintMode deinterlacer;                ///< expected
    bool showsOddField = false;            ///< expected: its lower field is due
    bool changesSize = false;              ///< at the newest picture
    int64_t step = 400;                    ///< from one picture to the next
    int64_t begin = 0;                     ///< time of the first picture
};

/// Players pass several pictures and the time of the frame. From these, the library chooses the picture that
/// is due, its field, and a deinterlacer that can do with the other pictures.
TEST(PictureSelection, ChoosesPictureFieldAndDeinterlacerByTime) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12),
                       small = bed.Make(32, 32, SurfaceFormat::NV12);
    // Five fields need an interlaced picture before and after the one that is due; the first picture takes
    // the next one for both. With the one before alone, `MA1` weaves with the last field, and without
    // neighbours only bob is possible. Without times, the last picture is due, but the middle one of three
    // interlaced ones, which then has both neighbours.
    const Case cases[] = {
        {.name = "the middle one of three pictures",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 400,
         .current = 1,
         .deinterlacer = DeintMode::FiveFields},
        {.name = "half a picture later, its second field",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 600,
         .current = 1,
         .deinterlacer = DeintMode::FiveFields,
         .showsOddField = true},
        {.name = "the odd field first",
         .fields = {OddFieldFirst, OddFieldFirst, OddFieldFirst},
         .time = 400,
         .current = 1,
         .deinterlacer = DeintMode::FiveFields,
         .showsOddField = true},
        {.name = "the first picture, alone",
         .fields = {EvenFieldFirst},
         .time = 0,
         .current = 0,
         .deinterlacer = DeintMode::Bob},
        {.name = "the first of several",
         .fields = {EvenFieldFirst, EvenFieldFirst},
         .time = 0,
         .current = 0,
         .deinterlacer = DeintMode::FiveFields},
        {.name = "the last one without times",
         .fields = {EvenFieldFirst, EvenFieldFirst},
         .time = 0,
         .current = 1,
         .deinterlacer = DeintMode::MA1,
         .step = 0},
        {.name = "a seek to shortly before the first picture",
         .fields = {Progressive, Progressive},
         .time = -100,
         .current = 0,
         .deinterlacer = DeintMode::None},
        {.name = "pictures that say nothing of their end",
         .fields = {Progressive, Progressive},
         .time = -200,
         .current = 1,
         .deinterlacer = DeintMode::None,
         .step = 100},
        {.name = "a progressive picture follows",
         .fields = {EvenFieldFirst, EvenFieldFirst, Progressive},
         .time = 400,
         .current = 1,
         .deinterlacer = DeintMode::MA1},
        {.name = "progressive pictures after an interlaced one",
         .fields = {EvenFieldFirst, Progressive, Progressive},
         .time = 800,
         .current = 2,
         .deinterlacer = DeintMode::None},
        {.name = "an interlaced picture after progressive ones",
         .fields = {Progressive, Progressive, EvenFieldFirst},
         .time = 800,
         .current = 2,
         .deinterlacer = DeintMode::Bob},
        {.name = "the last picture, without the next one",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 800,
         .current = 2,
         .deinterlacer = DeintMode::MA1},
        {.name = "interlaced pictures without times",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 0,
         .current = 1,
         .deinterlacer = DeintMode::FiveFields,
         .step = 0},
        {.name = "a time long after the last picture",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 4000,
         .current = 2,
         .deinterlacer = DeintMode::MA1,
         .showsOddField = true},
        {.name = "the next picture is late",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 1190,
         .current = 2,
         .deinterlacer = DeintMode::MA1,
         .showsOddField = true},
        {.name = "progressive pictures without times",
         .fields = {Progressive, Progressive, Progressive},
         .time = 0,
         .current = 2,
         .deinterlacer = DeintMode::None,
         .step = 0},
        {.name = "times that count from 1601",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 400,
         .current = 1,
         .deinterlacer = DeintMode::FiveFields,
         .begin = 134'000'000'000'000'000},
        {.name = "the first picture of a video with another size",
         .fields = {EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         .time = 800,
         .current = 2,
         .deinterlacer = DeintMode::Bob,
         .changesSize = true},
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
        EXPECT_EQ(params.deinterlacer, c.deinterlacer);
        EXPECT_EQ(params.showsOddField, c.showsOddField);
    }
}

/// Range and matrix are three bits each of the host's word. Only the values 1 and 2 are known.
TEST(SampleFormat, DecodesRangeAndMatrixFromTheHostsFormatWord) {
    constexpr RgbRange kRanges[] = {{}, RgbRange::Full, RgbRange::Studio, {}, {}, {}, {}, {}};
    constexpr TransferMatrix kMatrices[] = {{}, TransferMatrix::Bt709, TransferMatrix::Bt601, {}, {}, {}, {},
                                            {}};
    constexpr uint32_t kProgressive = 2, kRangeShift = 12, kMatrixShift = 15;
    for (uint32_t code = 0; code < 8; ++code) {  // the matrix has the values in reverse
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
                // The time of this frame, a sixtieth of a second after the last, and the picture that is due.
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
            // In the 50 seconds of 3000 frames, there are 2997 fields (59.94 a second), so three are
            // repeated.
            EXPECT_LE(repeated, 3);
        }
}

TEST(StreamDescription, LimitsHugeSourceRectanglesToThePicture) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12);
    constexpr float kEnd = 0x80000000;  // no int32_t can hold it
    BlitParams params;
    AddSamples(params, {{.surface = surface.get(), .source = {-kEnd, -kEnd, kEnd, kEnd}}});
    const PictureDescription main = DescribeStreams(params, *surface).main;
    EXPECT_EQ(main.width, 64u);
    EXPECT_EQ(main.height, 32u);
}

}  // namespace
}  // namespace mmd::blit_params_test
