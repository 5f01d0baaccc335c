#include <gtest/gtest.h>
#include <set>
#include <string>

#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/film_bed.h"

namespace mmd::cadence_test {
namespace {

/// `fields` at the end, unclear ones before.
CadenceHistory HistoryOf(std::string_view fields) {
    CadenceHistory history;
    history.fill('x');
    std::ranges::copy(fields, history.end() - static_cast<ptrdiff_t>(fields.size()));
    return history;
}
std::string Repeated(std::string_view cycle, size_t fields) {
    std::string all;
    for (size_t i = 0; i < fields; ++i) all += cycle[i % cycle.size()];
    return all;
}

TEST(CadencePatterns, FindCycleAndRun) {
    EXPECT_EQ(MatchCadence(HistoryOf("")), CadenceMatch{});
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pn", 24))), (CadenceMatch{1, 1, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("np", 24))), (CadenceMatch{1, 2, 24}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 30))), (CadenceMatch{2, 1, 30}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 127))).runLength, 100u);
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("nooop", 20))), (CadenceMatch{6, 2, 20}));
    EXPECT_EQ(MatchCadence(HistoryOf(Repeated("pnopn", 14))), CadenceMatch{});
}

TEST(CadencePatterns, GoOnFromKnownWindowsAlone) {
    // All windows that the cycles hold, and what may follow them.
    constexpr std::string_view kCycles[] = {"pn",           "pnopn", "pnpnpnpnoo", "pnpnopnopn",
                                            "pnpnopnpnpno", "pnooo", "pnoooopnoo", "pnoooooopnooooo"};
    std::set<std::string> previous, next;
    for (const std::string_view cycle : kCycles)
        for (size_t start = 0; start < cycle.size(); ++start) {
            const std::string all = Repeated(cycle, 60).substr(start, 15);
            const CadenceHistory history = HistoryOf(all);
            if (AcceptsPreviousSymbol(history, 'p')) previous.insert(all.substr(5));
            if (AcceptsNextSymbol(history, 'n')) next.insert(all.substr(5));
            EXPECT_FALSE(AcceptsRepeatSymbol(history, 'x') || AcceptsPreviousSymbol(history, 'n'));
        }
    EXPECT_EQ(previous.size(), 18u);
    EXPECT_EQ(next.size(), 18u);
    EXPECT_TRUE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnpn"), 'o'));
    EXPECT_FALSE(AcceptsRepeatSymbol(HistoryOf("pnpnpnpnp"), 'o'));
}

constexpr float kSand = 120;
constexpr float kLeaves = 40;
constexpr float kMist = 2;  // all that is left of the stripes

TEST(CadenceDetector, WeavesFilmToTheBit) {
    struct Film {
        sim::Chip chip;
        float grain = 0, stripes = 80, speed = 7, sway = 0, lift = 0;
    };
    for (const auto& [chip, grain, stripes, speed, sway, lift] : {Film{sim::kChip110},
                                                                  {sim::kChip130, kSand},
                                                                  {sim::kChip130, 0, kMist},
                                                                  {sim::kChip130, 0, kMist, 1.4f},
                                                                  {sim::kChip130, kLeaves, 60, 0, 1.5f},
                                                                  {sim::kChip130, kSand, 60, 0, 1.5f, 2},
                                                                  {sim::kChip141},
                                                                  {sim::kChip143, kSand}}) {
        FilmBed bed(chip);
        bed.grain = grain;
        bed.stripes = stripes;
        bed.speed = speed;
        bed.sway = sway;
        bed.lift = lift;
        CadenceDetector detector(bed.device);
        const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
        std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
        int woven = 0, wrong = 0, locked = 0;
        constexpr int kFields = 250;
        for (int field = 2; field < kFields; ++field) {
            const FieldWindow window =
                FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
            detector.Detect(window);
            const bool isLocked = detector.Match().runLength == kLongestRun;
            locked += isLocked ? 1 : 0;
            if (isLocked && detector.Partner() != FilmPartner::None) {
                ++woven;
                EXPECT_EQ(detector.WeaveFields(*frame, window), Status::Ok);
                wrong +=
                    bed.Likeness(*frame, *bed.Pan({FilmPictureOf(field), FilmPictureOf(field)})) < 99 ? 1 : 0;
            }
            if (field % 2 == 0) continue;
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = bed.Pair(field / 2 + 2);
        }
        EXPECT_GT(locked, 100) << chip.family;
        EXPECT_EQ(woven, locked);
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(detector.Match().type, kCadence32);
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

/// Fields that were left out or that couldn't be measured never put pictures of different times together.
TEST(CadenceDetector, WeavesNothingWrongAfterGaps) {
    for (const int skipped : {0, 1, 4})
        for (const int gap : {121, 123}) {
            SCOPED_TRACE(testing::Message() << skipped << " skipped at " << gap);
            FilmBed bed(sim::kChip130);
            CadenceDetector detector(bed.device);
            const OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
            std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
            int woven = 0;
            for (int field = 2; field < 170; ++field) {
                const FieldWindow window = FieldBed::Around(
                    {pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
                if (field == gap && skipped == 0) bed.bed.faults.Fail(sim::Callback::LockAllocation);
                if (field < gap || field >= gap + skipped) detector.Detect(window);
                bed.bed.faults = {};
                if (field >= gap + skipped && detector.WeaveFields(*frame, window) == Status::Ok) {
                    ++woven;
                    const int time = FilmPictureOf(field);
                    EXPECT_EQ(bed.Likeness(*frame, *bed.Pan({time, time})), 99) << field;
                }
                if (field % 2 == 0) continue;
                std::ranges::rotate(pictures, pictures.begin() + 1);
                pictures[2] = bed.Pair(field / 2 + 2);
            }
            EXPECT_GT(woven, 20);
        }
}

/// Such a text moves with each field, and would be torn where those of the film are put together.
TEST(CadenceDetector, LeavesFilmsAloneWhileNewsRunOverThem) {
    FilmBed bed(sim::kChip130);
    CadenceDetector detector(bed.device);
    constexpr int kNews = 130;  // the field that they begin with
    const auto film = [&](int index) {
        OwnedSurface picture = bed.Pan({index, index});  // 25 pictures a second
        for (uint32_t y = 72; y < 92; ++y) {
            const uint32_t field = 2 * static_cast<uint32_t>(index) + y % 2;
            if (field < kNews) continue;
            const std::span row = bed.Row(*picture, 0, y);
            for (uint32_t x = 0; x < FilmBed::kWidth; ++x)
                row[x] = (x + 2 * field) / 8 % 2 == 0 ? std::byte{30} : std::byte{220};
        }
        return picture;
    };
    std::array<OwnedSurface, 3> pictures{film(0), film(1), film(2)};
    int wovenBefore = 0, wovenAfter = 0;
    for (int field = 2; field < 190; ++field) {
        detector.Detect(
            FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0));
        constexpr int kLate = 2;  // counts come with the next field
        if (detector.Partner() != FilmPartner::None) ++(field < kNews + kLate ? wovenBefore : wovenAfter);
        if (field % 2 == 0) continue;
        std::ranges::rotate(pictures, pictures.begin() + 1);
        pictures[2] = film(field / 2 + 2);
    }
    EXPECT_GT(wovenBefore, 90);
    EXPECT_EQ(wovenAfter, 0);
}

/// A GPU that lags counts late, and never for two fields at once.
TEST(CadenceDetector, KnowsFilmsWhileTheGpuLags) {
    FilmBed bed(sim::kChip130);
    CadenceDetector detector(bed.device);
    std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
    std::vector<std::pair<OwnedSurface, int>> woven;
    for (int field = 2; field < 170; ++field) {
        if (field % 10 == 0) bed.bed.gpu.Hold();
        const FieldWindow window =
            FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
        detector.Detect(window);
        OwnedSurface frame = bed.Make(FilmBed::kWidth, FilmBed::kHeight, SurfaceFormat::NV12);
        if (detector.WeaveFields(*frame, window) == Status::Ok)
            woven.emplace_back(std::move(frame), FilmPictureOf(field));
        if (field % 10 == 4) bed.bed.gpu.Release();
        if (field % 2 == 0) continue;
        std::ranges::rotate(pictures, pictures.begin() + 1);
        pictures[2] = bed.Pair(field / 2 + 2);
    }
    bed.device.MainWriter()->SubmitAndTime();
    bed.bed.gpu.Release();
    EXPECT_GT(woven.size(), 50u);
    for (const auto& [frame, time] : woven) EXPECT_EQ(bed.Likeness(*frame, *bed.Pan({time, time})), 99);
}

/// Coders that take both fields of a picture for one bring each line nearer to those beside it.
void CodeAsOne(FilmBed& bed, const VideoSurface& picture, int quarters) {
    std::vector<std::byte> above(FilmBed::kWidth);
    for (uint32_t y = 1; y + 1 < FilmBed::kHeight; ++y) {
        const std::span row = bed.Row(picture, 0, y), below = bed.Row(picture, 0, y + 1);
        if (y == 1) std::ranges::copy(bed.Row(picture, 0, 0).first(above.size()), above.begin());
        for (size_t x = 0; x < above.size(); ++x) {
            const int own = std::to_integer<int>(row[x]),
                      others = (std::to_integer<int>(above[x]) + std::to_integer<int>(below[x])) / 2;
            above[x] = std::exchange(row[x], std::byte((own * (4 - quarters) + others * quarters + 2) / 4));
        }
    }
}

/// Coders may leave more than a third of the last picture in a field. That is no end of a film.
TEST(CadenceDetector, KeepsFilmsThroughStrongCoding) {
    constexpr int kCoded = 153;  // the first field of a picture
    FilmBed bed(sim::kChip130);
    bed.stripes = 10;
    CadenceDetector detector(bed.device);
    std::array<OwnedSurface, 3> pictures{bed.Pair(0), bed.Pair(1), bed.Pair(2)};
    for (int field = 2; field < 200; ++field) {
        detector.Detect(
            FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0));
        EXPECT_TRUE(field < 140 || detector.Partner() != FilmPartner::None) << field;
        if (field % 2 == 0) continue;
        std::ranges::rotate(pictures, pictures.begin() + 1);
        const int next = field / 2 + 2, last = FilmPictureOf(kCoded - 1);
        pictures[2] = bed.Pair(next);
        if (next != kCoded / 2) continue;
        const OwnedSurface before = bed.Pan({last, last});
        for (uint32_t y = 1; y < FilmBed::kHeight; y += 2)
            for (uint32_t x = 0; x < FilmBed::kWidth; ++x) {
                std::byte& pixel = bed.Row(*pictures[2], 0, y)[x];
                pixel = std::byte((62 * std::to_integer<int>(pixel) +
                                   38 * std::to_integer<int>(bed.Row(*before, 0, y)[x])) /
                                  100);
            }
    }
}

TEST(CadenceDetector, LeavesVideoAlone) {
    struct Video {
        float grain = 0, stripes = 80, speed = 7;
        int coding = 0;
    };
    for (const auto& [grain, stripes, speed, coding] :
         {Video{}, {kSand}, {0, kMist}, {.speed = 0.7f, .coding = 1}}) {
        FilmBed bed(sim::kChip130);
        bed.grain = grain;
        bed.stripes = stripes;
        bed.speed = speed;
        CadenceDetector detector(bed.device);
        const auto film = [&](int index) {
            OwnedSurface picture = bed.Pan({2 * index, 2 * index + 1});
            if (coding > 0) CodeAsOne(bed, *picture, coding);
            return picture;
        };
        std::array<OwnedSurface, 3> pictures{film(0), film(1), film(2)};
        for (int i = 3; i < 32; ++i) {
            for (const bool isOdd : {false, true})
                detector.Detect(
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd));
            EXPECT_EQ(detector.Match().type, 0u);
            EXPECT_EQ(detector.Partner(), FilmPartner::None);
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = film(i);
        }
    }
}

}  // namespace
}  // namespace mmd::cadence_test
